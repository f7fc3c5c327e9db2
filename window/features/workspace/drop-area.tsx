import { FileUp } from "lucide-react";
import { useState, type DragEvent } from "react";
import { useTranslation } from "react-i18next";
import { UPLOAD_ACCEPT } from "#window/lib";
import { addFiles, type Refusal } from "./add-files.ts";

/** Takes files by drop or choice, and names those that were refused. */
export function DropArea() {
  const { t } = useTranslation("upload");
  const [isOver, setIsOver] = useState(false);
  const [refused, setRefused] = useState<Refusal[]>([]);

  async function take(files: FileList | null) {
    setIsOver(false);
    if (files?.length) setRefused(await addFiles([...files]));
  }
  function over(event: DragEvent) {
    event.preventDefault();
    setIsOver(true);
  }

  return (
    <div>
      <label
        data-over={isOver}
        className="flex cursor-pointer items-center gap-4 rounded-[14px] border border-dashed border-stone-strong px-5 py-5 transition-colors focus-within:outline-2 focus-within:outline-offset-2 focus-within:outline-accent hover:border-accent data-[over=true]:border-accent data-[over=true]:bg-accent/8"
        onDragOver={over}
        onDragLeave={() => setIsOver(false)}
        onDrop={(event) => {
          event.preventDefault();
          void take(event.dataTransfer.files);
        }}
      >
        <span className="flex size-10 items-center justify-center rounded-full bg-accent/12 text-accent">
          <FileUp size={18} strokeWidth={1.8} aria-hidden />
        </span>
        <span>
          <span className="block text-[14px] font-medium">{t("upload.dropTitle")}</span>
          <span className="block text-[12px] text-hint">{t("upload.dropHint")}</span>
        </span>
        <input
          type="file"
          multiple
          accept={UPLOAD_ACCEPT}
          className="sr-only"
          onChange={(event) => {
            void take(event.target.files);
            event.target.value = "";
          }}
        />
      </label>
      {refused.length > 0 && (
        <ul role="alert" className="mt-3 space-y-1 px-1 text-[12px] text-error">
          {refused.map(({ name, reason }) => (
            <li key={name}>
              {name} · {reason}
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
