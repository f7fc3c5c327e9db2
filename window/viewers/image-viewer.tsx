import { useState } from "react";
import { useTranslation } from "react-i18next";
import { classes } from "#window/ui";
import { Placeholder } from "./parts.tsx";

interface ImageViewerProps {
  url: string;
  name: string;
  /** Told the picture's natural size. */
  onLoad?: (width: number, height: number) => void;
  /** Offered when the picture can't be shown. */
  onDownload?: (() => void) | undefined;
}

/** A picture, fitted to its place or at its natural size. */
export function ImageViewer({ url, name, onLoad, onDownload }: ImageViewerProps) {
  const { t } = useTranslation("files");
  const [isFitted, setIsFitted] = useState(true);
  const [failedUrl, setFailedUrl] = useState<string>();
  // The browser would show a picture again as it was before, whatever the file holds now.
  const [opened] = useState(Date.now);
  if (failedUrl === url)
    return (
      <Placeholder
        name={name}
        family="image"
        reason={t("files.imageFailed")}
        onDownload={onDownload}
      />
    );
  return (
    <div className="flex h-full overflow-auto p-4">
      <img
        key={url}
        src={`${url}&opened=${opened}`}
        alt={name}
        title={t(isFitted ? "files.zoomActual" : "files.zoomFit")}
        draggable={false}
        tabIndex={0}
        className={classes(
          "focus-ring m-auto select-none",
          isFitted
            ? "max-h-full max-w-full cursor-zoom-in object-contain"
            : "max-w-none shrink-0 cursor-zoom-out",
        )}
        onClick={() => setIsFitted(!isFitted)}
        onKeyDown={({ key }) => key === "Enter" && setIsFitted(!isFitted)}
        onLoad={({ currentTarget }) =>
          onLoad?.(currentTarget.naturalWidth, currentTarget.naturalHeight)
        }
        onError={() => setFailedUrl(url)}
      />
    </div>
  );
}
