import { useEffect, useState } from "react";
import { i18n } from "#window/lib";
import { fetchOk } from "./file-data.ts";
import { ReadStatus } from "./parts.tsx";

/** An address of the file's bytes that holds no token; it is released when `signal` aborts. */
async function blobAddress(url: string, signal: AbortSignal): Promise<string> {
  const response = await fetchOk(url, signal, i18n.t("files:files.readOriginal"));
  // With any other type the frame could run the file as a page of the window's own origin.
  const pdf = new Blob([await response.blob()], { type: "application/pdf" });
  signal.throwIfAborted();
  const address = URL.createObjectURL(pdf);
  signal.addEventListener("abort", () => URL.revokeObjectURL(address));
  return address;
}

interface PdfViewerProps {
  url: string;
  name: string;
}

/** The browser's own viewer. It never gets the file's address: a form in a PDF can post that anywhere. */
export function PdfViewer(props: PdfViewerProps) {
  const [attempt, setAttempt] = useState(0);
  return <Attempt key={attempt} onRetry={() => setAttempt(attempt + 1)} {...props} />;
}

function Attempt({ url, name, onRetry }: PdfViewerProps & { onRetry: () => void }) {
  const [read, setRead] = useState<string | Error | null>(null);
  useEffect(() => {
    const leaving = new AbortController();
    const { signal } = leaving;
    blobAddress(url, signal).then(setRead, (error: Error) => signal.aborted || setRead(error));
    return () => leaving.abort();
  }, [url]);
  if (typeof read !== "string") return <ReadStatus error={read} onRetry={onRetry} />;
  // The browser's viewer doesn't start in a sandbox. Its page thumbnails would take half the pane.
  // oxlint-disable-next-line react/iframe-missing-sandbox
  return <iframe src={`${read}#navpanes=0`} title={name} className="block size-full bg-white" />;
}
