import type { AttachmentKind } from "#harness";
import { formatBytes } from "#window/lib";
import { hasPicture } from "#window/records";
import { FileTypeIcon, VideoMark } from "#window/ui";
import { Opener } from "./opener.tsx";
import { StateLine, type SaveState } from "./state-line.tsx";

export interface AttachmentCard extends SaveState {
  /** Unique within its bubble. */
  id: string;
  size: number;
  kind: AttachmentKind;
  /** Where the picture of an image or video is found. */
  url: string | null;
  onOpen: (() => void) | undefined;
}

const LINE = "flex flex-wrap items-center gap-x-2 text-[11px] leading-5 text-hint";

function FileCard({ card }: { card: AttachmentCard }) {
  const { name, kind, size, onOpen } = card;
  return (
    <li title={name} className="rounded-card border border-stone bg-surface px-3 py-2">
      <Opener onOpen={onOpen} className="flex max-w-full items-center gap-2 text-[12.5px]">
        <FileTypeIcon size="sm" name={name} kind={kind} />
        <span className="truncate">{name}</span>
      </Opener>
      <div className={`${LINE} mt-0.5`}>
        {size > 0 && <span>{formatBytes(size)} ·</span>}
        <StateLine {...card} />
      </div>
    </li>
  );
}

function Thumbnail({ name, kind, url }: AttachmentCard) {
  const look = "size-full object-cover";
  if (!url) return <FileTypeIcon name={name} kind={kind} />;
  if (kind === "video") return <video className={look} src={url} preload="metadata" muted />;
  return <img className={look} src={url} alt={name} loading="lazy" draggable={false} />;
}

function MediaCard({ card }: { card: AttachmentCard }) {
  return (
    <li title={card.name} className="w-40">
      <Opener
        onOpen={card.onOpen}
        className="relative flex h-28 w-full items-center justify-center overflow-hidden rounded-card border border-stone bg-surface"
      >
        <Thumbnail {...card} />
        {card.kind === "video" && <VideoMark />}
      </Opener>
      <div className={`${LINE} mt-0.5`}>
        <StateLine {...card} />
      </div>
    </li>
  );
}

/** The files of one bubble: documents and recordings one below the other, then pictures side by side. */
export function AttachmentCards({ cards }: { cards: readonly AttachmentCard[] }) {
  const files = cards.filter(({ kind }) => !hasPicture(kind));
  const media = cards.filter(({ kind }) => hasPicture(kind));
  return (
    <div className="space-y-2 py-1 whitespace-normal">
      {files.length > 0 && (
        <ul className="space-y-1.5">
          {files.map((card) => (
            <FileCard key={card.id} card={card} />
          ))}
        </ul>
      )}
      {media.length > 0 && (
        <ul className="flex flex-wrap gap-2">
          {media.map((card) => (
            <MediaCard key={card.id} card={card} />
          ))}
        </ul>
      )}
    </div>
  );
}
