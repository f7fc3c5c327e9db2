import { useMemo } from "react";
import { useTranslation } from "react-i18next";
import type { SourceDetail } from "#api";
import type { Attachment, TranscriptItem } from "#harness";
import { uniqueOutputs, type WorkingFolder } from "#window/chats";
import {
  isNotFound,
  absolutePath,
  basenameOf,
  harness,
  relativeToCwd,
  sourceFileUrl,
  type FileRef,
} from "#window/lib";
import { fileLabelOf, useSourceDetail } from "#window/records";
import { fileFamilyOf, type FileFamily } from "#window/ui";
import { viewerForFile, viewerForSource, type ViewerKind } from "./viewer-kind.ts";

/** A file as a viewer gets it. */
export interface FileTarget {
  ref: FileRef;
  name: string;
  /** The name on its tab: a conversation that was cut out of an export goes by its title. */
  label: string;
  mime: string | null;
  family: FileFamily;
  /** Where its bytes are, with the token; null when there are none on this computer. */
  url: string | null;
  /** The record, for a file of the library. */
  source: SourceDetail | null;
  viewer: ViewerKind;
}

export type ResolvedTarget =
  | { status: "pending" }
  | { status: "error"; message: string; retry?: () => unknown }
  | { status: "ready"; target: FileTarget };

/** What a chat tells about its files. */
export interface ChatFiles extends WorkingFolder {
  cwdManaged: boolean;
  items: readonly TranscriptItem[];
}

export type SessionAttachment = Pick<Attachment, "id" | "name" | "mime" | "size" | "kind">;

/** The files that the user attached in a chat, each once, in the order of their first use. */
export function attachmentsOf(items: readonly TranscriptItem[]): SessionAttachment[] {
  const attached = items.flatMap((item): SessionAttachment[] => {
    if (item.kind === "user") return item.attachments;
    if (item.kind !== "ingest") return [];
    return item.attachments.flatMap(({ attachmentId: id, ...file }) => (id ? { ...file, id } : []));
  });
  return [...Map.groupBy(attached, ({ id }) => id).values()].map(([first]) => first!);
}

function sourceTarget(ref: FileRef, source: SourceDetail): FileTarget {
  const { sourceId, mediaType, mime, hasOriginal } = source;
  const name = source.originalFilename ?? source.title;
  return {
    ref,
    name,
    label: fileLabelOf(source),
    mime,
    family: mediaType === "image" || mediaType === "conversation" ? mediaType : fileFamilyOf(name),
    url: hasOriginal ? sourceFileUrl(sourceId, { disposition: "inline" }) : null,
    source,
    viewer: viewerForSource(source),
  };
}

function chatTarget(ref: FileRef, url: string, name: string, mime: string | null, kind?: string) {
  const [family, viewer] = [fileFamilyOf(name, kind), viewerForFile(name, mime, kind)];
  return ready({ ref, name, label: name, mime, family, url, source: null, viewer });
}

/** Changes with every call that writes, edits or reports a file of the chat; a deleted or untouched file has none. */
function lastCallOn(path: string, chat: ChatFiles): string {
  const output = uniqueOutputs(chat.items, chat).find((one) => one.path === path);
  return output ? `${output.itemId}:${output.status}` : "";
}

const PENDING: ResolvedTarget = { status: "pending" };
const ready = (target: FileTarget): ResolvedTarget => ({ status: "ready", target });
const failed = (message: string): ResolvedTarget => ({ status: "error", message });

/** What a reference leads to. The answer keeps its identity while its chat goes on, so viewers aren't redrawn. */
export function useFileTarget(ref: FileRef, chat: ChatFiles | null): ResolvedTarget {
  const { t } = useTranslation("files");
  const wanted = ref.kind === "source" ? ref.sourceId : null;
  const { data: source, error, refetch } = useSourceDetail(wanted);
  const cwd = chat?.cwd;
  const attachmentId = ref.kind === "attachment" && ref.attachmentId;
  const attachment = attachmentsOf((attachmentId && chat?.items) || []).find(
    ({ id }) => id === attachmentId,
  );
  const { name, mime = null, kind } = attachment ?? {};
  const path = ref.kind === "output" && ref.path;
  const version = useMemo(() => (chat && path ? lastCallOn(path, chat) : ""), [chat, path]);

  return useMemo(() => {
    if (ref.kind === "source") {
      if (isNotFound(error)) return failed(t("files.recordNotFound"));
      if (error) return { ...failed(t("files.recordLoadFailed")), retry: refetch };
      return source ? ready(sourceTarget(ref, source)) : PENDING;
    }
    if (cwd === undefined) return PENDING;
    if (ref.kind === "attachment") {
      if (name === undefined) return failed(t("files.attachmentNotInSession"));
      return chatTarget(
        ref,
        harness.attachmentUrl(ref.sessionId, ref.attachmentId),
        name,
        mime,
        kind,
      );
    }
    const absolute = absolutePath(cwd, ref.path);
    const inside = relativeToCwd(cwd, absolute);
    if (inside === null) return failed(t("files.outsideWorkspace"));
    return chatTarget(
      ref,
      // A new address makes every viewer read the file again.
      `${harness.workspaceFileUrl(ref.sessionId, inside)}&version=${version}`,
      basenameOf(absolute),
      null,
    );
  }, [ref, source, error, refetch, cwd, name, mime, kind, version, t]);
}
