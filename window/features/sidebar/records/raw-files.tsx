/*
 * Lists attachments from agent chats that aren't saved yet and lets the user choose some to
 * submit. The list is polled, while the choice is held separately as a set of keys; the two are
 * matched on each render. Submitting goes through the parent's `onSubmit`, and every control is
 * disabled until that settles.
 */
import { useQuery } from "@tanstack/react-query";
import { MessageSquare } from "lucide-react";
import { memo, useState } from "react";
import { useTranslation } from "react-i18next";
import type { UnsavedAttachment } from "#harness";
import { formatBytes, harness, queryKeys, useRelativeDay } from "#window/lib";
import { Button, Checkbox, classes, Spinner, useChange } from "#window/ui";

/**
 * Joins both ids, so an attachment id that occurs in two chats still gives two separate rows and
 * choices.
 */
const keyOf = ({ sessionId, attachment }: UnsavedAttachment) => `${sessionId}:${attachment.id}`;

function useUnsavedAttachments() {
  // Asks again every 30 seconds while in use; a result younger than 15 seconds is reused when the
  // component mounts again.
  return useQuery({
    queryKey: queryKeys.unsavedAttachments(),
    queryFn: async () => (await harness.rpc("attachments/unsaved")).items,
    staleTime: 15_000,
    refetchInterval: 30_000,
  });
}

interface RawFileProps {
  file: UnsavedAttachment;
  isChosen: boolean;
  disabled: boolean;
  onToggle: () => void;
  onOpenChat: () => void;
}

function RawFile({
  file: { attachment, sessionTitle, at },
  isChosen,
  disabled,
  onToggle,
  onOpenChat,
}: RawFileProps) {
  const { t } = useTranslation("sidebar");
  const given = useRelativeDay(new Date(at).toISOString());
  // `||` rather than `??`, so an empty title also gets the untitled wording.
  const from = t("rawFiles.from", { title: sessionTitle || t("rawFiles.untitledSession") });
  return (
    <li className={classes("rounded-card px-2.5 py-1.5", isChosen && "bg-accent/10")}>
      <label className="flex cursor-pointer items-center gap-2 text-[12.5px]">
        <Checkbox
          variant="round"
          checked={isChosen}
          disabled={disabled}
          onCheckedChange={onToggle}
        />
        <span className="min-w-0 flex-1 truncate" title={attachment.name}>
          {attachment.name}
        </span>
        <span className="shrink-0 text-[10.5px] text-hint">{formatBytes(attachment.size)}</span>
      </label>
      <Button
        variant="text-accent"
        size="inline"
        className="ml-5.5 flex max-w-[calc(100%-22px)] gap-1 text-[10.5px] text-hint"
        title={t("rawFiles.openChat")}
        disabled={disabled}
        onClick={onOpenChat}
      >
        <MessageSquare size={10} aria-hidden />
        <span className="truncate">{`${given} · ${from}`}</span>
      </Button>
    </li>
  );
}

interface RawFilesProps {
  onSubmit: (files: UnsavedAttachment[]) => Promise<unknown>;
  onOpenAgent: (sessionId: string) => void;
}

/** The files that the user gave to agents lately, but never to the memory. */
export const RawFiles = memo(function RawFiles({ onSubmit, onOpenAgent }: RawFilesProps) {
  const { t } = useTranslation("sidebar");
  const { data: files = [] } = useUnsavedAttachments();
  // Holds keys instead of file objects, because a poll may bring new objects for the same files.
  const [keys, setKeys] = useState<ReadonlySet<string>>(new Set());
  const { mutate: submit, isPending } = useChange(onSubmit);
  // Covers an empty result as well as a first load that is under way or has failed. It has to
  // stand below the hooks, which must run on each render.
  if (!files.length) return null;
  // Keys of files that have left the list stay in the set but count for nothing here. With keys A
  // and B and files B and C, just B is chosen and `isAll` is false.
  const chosen = files.filter((file) => keys.has(keyOf(file)));
  const isAll = chosen.length === files.length;
  // Select-all clears the choice when everything is chosen, else it takes all files. A row's
  // toggle uses `symmetricDifference`, which adds a missing key or removes a present one and
  // returns a new set, so React sees the change. The choice is cleared only on success; after a
  // failure it is still there to be sent again.
  return (
    <section
      aria-label={t("rawFiles.title")}
      className="flex max-h-[45%] shrink-0 flex-col gap-1 border-t border-stone p-2"
    >
      <div className="flex items-center justify-between px-2.5 py-1">
        <h2 className="text-[12px] text-hint">{t("rawFiles.title")}</h2>
        <Button
          variant="text-accent"
          size="inline"
          className="text-[11.5px] aria-pressed:text-accent"
          aria-pressed={isAll}
          disabled={isPending}
          onClick={() => setKeys(new Set(isAll ? [] : files.map(keyOf)))}
        >
          {t("rawFiles.selectAll")}
        </Button>
      </div>
      <ul className="min-h-0 space-y-0.5 overflow-y-auto">
        {files.map((file) => (
          <RawFile
            key={keyOf(file)}
            file={file}
            isChosen={keys.has(keyOf(file))}
            disabled={isPending}
            onToggle={() => setKeys(keys.symmetricDifference(new Set([keyOf(file)])))}
            onOpenChat={() => onOpenAgent(file.sessionId)}
          />
        ))}
      </ul>
      <Button
        variant="pill-primary"
        size="pill-lg"
        className="mt-1"
        disabled={isPending || !chosen.length}
        onClick={() => submit(chosen, { onSuccess: () => setKeys(new Set()) })}
      >
        {isPending && <Spinner />}
        {chosen.length ? t("rawFiles.submitCount", { count: chosen.length }) : t("rawFiles.submit")}
      </Button>
    </section>
  );
});
