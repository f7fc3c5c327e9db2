import { FileUp } from "lucide-react";
import { useState, type DragEvent, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { toast } from "#window/ui";

interface DropZoneProps {
  onFiles: (files: File[]) => void;
  children: ReactNode;
}

const carriesFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes("Files");

function allow(event: DragEvent): void {
  event.preventDefault();
  event.dataTransfer.dropEffect = "copy";
}

/** Whether a drag goes on to another element of the zone. The page hears nothing of what happens in a frame. */
const staysInside = ({ currentTarget, relatedTarget: next }: DragEvent) =>
  next instanceof Node && currentTarget.contains(next) && !(next instanceof HTMLIFrameElement);

/** What was dropped without its folders, which come as files that nobody can read. */
function withoutFolders({ items, files }: DataTransfer): File[] {
  const entries = [...items].filter(({ kind }) => kind === "file");
  return [...files].filter((_, index) => !entries[index]?.webkitGetAsEntry()?.isDirectory);
}

/** Takes files that are dropped on it. The host stops the browser from opening any others in place of the page. */
export function DropZone({ onFiles, children }: DropZoneProps) {
  const { t } = useTranslation("upload");
  const [isOver, setIsOver] = useState(false);

  function drop(event: DragEvent) {
    event.preventDefault();
    setIsOver(false);
    const { dataTransfer } = event;
    const files = withoutFolders(dataTransfer);
    if (files.length < dataTransfer.files.length) toast(t("upload.noFolders"), "info", 5000);
    if (files.length) onFiles(files);
  }

  return (
    <div
      className="relative h-full overflow-clip"
      onDragEnter={(event) => carriesFiles(event) && setIsOver(true)}
      onDragLeave={(event) => staysInside(event) || setIsOver(false)}
      onDragOver={(event) => carriesFiles(event) && allow(event)}
      onDrop={(event) => carriesFiles(event) && drop(event)}
    >
      {children}
      {isOver && (
        // It takes the drop itself: the frame of a PDF beneath would swallow it.
        <div className="absolute inset-0 z-50 grid place-items-center bg-background/85 p-4 backdrop-blur-sm">
          <div className="flex size-full flex-col items-center justify-center gap-1.5 rounded-[18px] border border-dashed border-accent/60 text-center">
            <FileUp size={28} strokeWidth={1.5} className="mb-2 text-accent" aria-hidden />
            <p className="text-[15px] font-medium">{t("upload.dropTitle")}</p>
            <p className="max-w-100 text-[12px] text-hint">{t("upload.dropHint")}</p>
          </div>
        </div>
      )}
    </div>
  );
}
