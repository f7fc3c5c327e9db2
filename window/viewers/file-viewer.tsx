/*
 * Picks the viewer by the target's `viewer` field and hands it a url or the id of a record. Kinds
 * that are read from a record are settled first; after them a target without a url ends in a
 * placeholder, so the later branches can rely on having one. Tables, Word documents and the strip
 * beside a conversation get their data through `useFilePreview`, while pictures, PDFs and texts
 * are given the bare url. What no branch takes ends in `Unsupported`.
 */
import { memo, useState } from "react";
import { useTranslation } from "react-i18next";
import { archiveNameOf, type SourceDetail } from "#api";
import { download, ErrorState, extensionOf } from "#window/ui";
import { UnreadFileError, useFilePreview } from "./file-data.ts";
import { HtmlViewer } from "./html/html-viewer.tsx";
import { ImageViewer } from "./image-viewer.tsx";
import { Column, Note, Placeholder, ReadStatus, ViewerStatus } from "./parts.tsx";
import { PdfViewer } from "./pdf-viewer.tsx";
import { ConversationViewer, RecordTextViewer, SegmentStrip } from "./record-viewers.tsx";
import { TableViewer } from "./table-viewer.tsx";
import type { FileTarget } from "./target.ts";
import { MarkdownViewer } from "./text/markdown-viewer.tsx";
import { TextViewer } from "./text/text-viewer.tsx";
import { isAudioFile, isWebPage } from "./viewer-kind.ts";

interface FileViewerProps {
  target: FileTarget;
  onOpenSource: (sourceId: string) => void;
}

/** Hands a file to the viewer of its kind. It fills its parent, which scrolls. */
export const FileViewer = memo(function FileViewer({ target, onOpenSource }: FileViewerProps) {
  const { t } = useTranslation("files");
  const { viewer, url, name, mime, source } = target;
  // The record branches must stay above the check of `url`: they need only the source's id, and so
  // also work for a target that has no url.
  if (source && viewer === "conversation")
    return <Conversation target={target} sourceId={source.sourceId} onOpenSource={onOpenSource} />;
  if (source && (viewer === "body-markdown" || viewer === "body-text")) {
    const note = isWebPage(name) ? t("files.htmlNote") : undefined;
    return (
      <RecordTextViewer
        sourceId={source.sourceId}
        markdown={viewer === "body-markdown"}
        note={note}
      />
    );
  }
  if (!url) return <Unsupported target={target} reason={t("files.notLocal")} />;

  if (viewer === "image")
    return <ImageViewer url={url} name={name} onDownload={downloadOf(target)} />;
  if (viewer === "pdf") return <PdfViewer url={url} name={name} />;
  if (viewer === "markdown") return <MarkdownViewer url={url} />;
  if (viewer === "text" || viewer === "json")
    return <TextViewer url={url} json={viewer === "json"} />;
  if (viewer === "table" || viewer === "docx") return <Converted target={target} />;
  if (viewer === "media") {
    // The record's media type is asked first; the name and MIME type decide for files without a
    // record, or whose record doesn't say audio.
    const isAudio = source?.mediaType === "audio" || isAudioFile(name, mime);
    if (isAudio) return <AudioViewer url={url} name={name} source={source} />;
    return <Unsupported target={target} reason={t("files.videoLater")} />;
  }
  // A name without an extension gets the general sentence, since the other one has to quote it.
  const ext = extensionOf(name);
  return (
    <Unsupported
      target={target}
      reason={ext ? t("files.extUnsupported", { ext }) : t("files.unsupported")}
    />
  );
});

/**
 * Gives undefined without a url, and `Placeholder` then leaves out its download button.
 */
const downloadOf = ({ url, name }: FileTarget) =>
  url ? () => void download(url, name) : undefined;

function Unsupported({ target, reason }: { target: FileTarget; reason: string }) {
  return (
    <Placeholder
      name={target.name}
      family={target.family}
      reason={reason}
      onDownload={downloadOf(target)}
    />
  );
}

/** A table or a Word document, as the server has converted it. */
function Converted({ target }: { target: FileTarget }) {
  const { t } = useTranslation("files");
  const { data: preview, error, refetch } = useFilePreview(target);
  // The message of an `UnreadFileError` is already written for the user and is shown as it is.
  // Other errors get a title of their own. Both are checked before the data, because a query whose
  // repeated read fails still holds its last answer.
  if (error instanceof UnreadFileError) return <ReadStatus error={error} onRetry={refetch} />;
  if (error) {
    const title = t("files.previewFailed");
    return (
      <ErrorState variant="inline" className="p-5" title={title} error={error} onRetry={refetch} />
    );
  }
  // Seen only while there is nothing at all to show: `useFilePreview` keeps the previous answer in
  // place while the next one loads.
  if (!preview) return <ViewerStatus kind="loading" />;
  if (preview.kind === "html")
    return (
      <Column>
        <Note>{t("files.docxNote")}</Note>
        <HtmlViewer html={preview.html} />
      </Column>
    );
  // From here on the preview must hold sheets for `TableViewer`; an answer of another kind, such
  // as segments, ends in the placeholder.
  if (preview.kind !== "sheets")
    return <Unsupported target={target} reason={t("files.unparsable")} />;
  return (
    <div className="flex h-full flex-col">
      {extensionOf(target.name).startsWith("xls") && (
        <div className="border-b border-stone px-5 pt-3">
          <Note>{t("files.spreadsheetNote")}</Note>
        </div>
      )}
      <TableViewer sheets={preview.sheets} />
    </div>
  );
}

/** A conversation; one that was cut out of an export has the strip of its other parts. */
function Conversation({ target, sourceId, onOpenSource }: FileViewerProps & { sourceId: string }) {
  const packageName = archiveNameOf(target.name);
  // A name that `archiveNameOf` returns unchanged belongs to no export, so the query stays
  // disabled and the server isn't asked.
  const { data: preview } = useFilePreview(target, packageName !== target.name);
  // While the preview loads, when it fails or when it is of another kind, the list is empty: the
  // conversation appears without the strip and doesn't wait for it.
  const segments = preview?.kind === "segments" ? preview.segments : [];
  return (
    <ConversationViewer sourceId={sourceId}>
      {segments.length > 0 && (
        <SegmentStrip
          current={sourceId}
          packageName={packageName}
          segments={segments}
          onOpen={onOpenSource}
        />
      )}
    </ConversationViewer>
  );
}

/** The player, and below it the transcript of a recording that is a record. */
function AudioViewer({
  url,
  name,
  source,
}: {
  url: string;
  name: string;
  /**
   * With null only the player is drawn, and the space below it stays empty.
   */
  source: SourceDetail | null;
}) {
  const { t } = useTranslation("files");
  // Holds the url that failed, not a mere flag, so the message goes away by itself when another
  // recording is opened in the same player.
  const [failedUrl, setFailedUrl] = useState<string>();
  return (
    <div className="flex h-full flex-col">
      <div className="px-5 pt-4 pb-2">
        <audio
          controls
          preload="metadata"
          src={url}
          title={name}
          className="w-full"
          onError={() => setFailedUrl(url)}
        />
        {failedUrl === url && (
          <p role="alert" className="pt-2 text-[12px] text-error">
            {t("files.audioFailed")}
          </p>
        )}
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto">
        {source?.docFormat === "conversation_md" ? (
          <ConversationViewer sourceId={source.sourceId} />
        ) : (
          source && <RecordTextViewer sourceId={source.sourceId} note={t("files.transcribed")} />
        )}
      </div>
    </div>
  );
}
