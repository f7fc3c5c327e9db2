import type { SourceListItem } from "#api";
import { classes } from "#window/ui";
import { Thumbnail } from "./thumbnail.tsx";

/** The side of a thumbnail, and the distance from one to the next, in pixels. */
const THUMB = 56;
const STEP = 64;
/** So many thumbnails are drawn on either side of the current one: half of a very wide window. */
const NEIGHBOURS = 24;

interface FilmstripProps {
  items: SourceListItem[];
  /** The place of the current picture; -1 when it is not among the items. */
  index: number;
  total: number;
  onPick: (sourceId: string) => void;
}

/** The pictures in a row that slides, so that the current one stands in the middle. */
export function Filmstrip({ items, index, total, onPick }: FilmstripProps) {
  const centre = Math.max(index, 0);
  const first = Math.max(0, centre - NEIGHBOURS);
  return (
    <div className="relative h-21 shrink-0 overflow-clip">
      <div
        className="absolute top-3.5 left-1/2 transition-[translate] duration-200 motion-reduce:transition-none"
        style={{ translate: -(centre * STEP + THUMB / 2) }}
      >
        {items.slice(first, centre + NEIGHBOURS + 1).map((item, offset) => {
          const isCurrent = first + offset === index;
          return (
            <Thumbnail
              key={item.sourceId}
              item={item}
              active={isCurrent}
              // The arrow keys lead through the strip.
              tabIndex={-1}
              className={classes("absolute", !isCurrent && "opacity-50 hover:opacity-90")}
              style={{ left: (first + offset) * STEP, width: THUMB }}
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => onPick(item.sourceId)}
            />
          );
        })}
      </div>
      {items.length > 0 && (
        <span className="absolute top-1/2 right-4 -translate-y-1/2 rounded-full bg-background px-2.5 py-1 font-mono text-[11px] text-hint">
          {index + 1} / {total}
        </span>
      )}
    </div>
  );
}
