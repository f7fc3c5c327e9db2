import { ImageOff } from "lucide-react";
import { useState, type ComponentProps } from "react";
import type { SourceListItem } from "#api";
import { sourceThumbUrl } from "#window/lib";
import { classes } from "#window/ui";

interface ThumbnailProps extends ComponentProps<"button"> {
  item: Pick<SourceListItem, "sourceId" | "title">;
  active: boolean;
}

/** A square button that shows a picture. It is loaded when it comes near, and after the window's other requests. */
export function Thumbnail({ item, active, className, children, ...button }: ThumbnailProps) {
  const [hasFailed, setHasFailed] = useState(false);
  return (
    <button
      type="button"
      title={item.title}
      aria-label={item.title}
      aria-current={active}
      className={classes(
        "focus-ring relative aspect-square cursor-pointer overflow-hidden rounded-card border bg-ink/5",
        active ? "border-accent ring-2 ring-accent/40" : "border-stone",
        className,
      )}
      {...button}
    >
      {hasFailed ? (
        <ImageOff size={18} strokeWidth={1.5} aria-hidden className="m-auto text-hint" />
      ) : (
        <img
          src={sourceThumbUrl(item.sourceId)}
          alt=""
          loading="lazy"
          fetchPriority="low"
          draggable={false}
          className="absolute inset-0 size-full object-cover"
          onError={() => setHasFailed(true)}
        />
      )}
      {children}
    </button>
  );
}
