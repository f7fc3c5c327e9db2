import {
  useEffect,
  useEffectEvent,
  useId,
  useRef,
  useState,
  type FocusEvent,
  type KeyboardEvent,
} from "react";
import { classes } from "#window/ui";
import { stageKeys } from "./card-keys.ts";
import type { Point } from "./pointer.ts";

/** Something on a stage that can be picked, in pixels from the stage's upper left corner. */
export interface Spot extends Point {
  id: string;
  name: string;
  r: number;
}

const ARROWS: Record<string, Point> = {
  ArrowRight: { x: 1, y: 0 },
  ArrowLeft: { x: -1, y: 0 },
  ArrowDown: { x: 0, y: 1 },
  ArrowUp: { x: 0, y: -1 },
};
/** The distance from a spot's edge to the ring around it, and the ring's least radius, in pixels. */
const RING_GAP = 5;
const LEAST_RING = 12;

const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y);

const nearest = (spots: Spot[], point: Point): Spot | undefined =>
  spots.toSorted((a, b) => distance(a, point) - distance(b, point))[0];

/** The nearest spot in the quarter of the stage that lies in an arrow's direction. */
export function spotTowards(spots: Spot[], from: Spot, { x, y }: Point): Spot | undefined {
  const isThere = (spot: Spot) => {
    const [dx, dy] = [spot.x - from.x, spot.y - from.y];
    const ahead = dx * x + dy * y;
    return spot.id !== from.id && ahead > 0 && Math.abs(dx * y - dy * x) <= ahead;
  };
  return nearest(spots.filter(isThere), from);
}

interface StageCursorProps {
  /** The stage's name. */
  label: string;
  selectedId: string | undefined;
  /** All that can be picked now. It is read at every frame while the cursor shows: a stage may move. */
  spots: () => Spot[];
  /** Without an id nothing is to be selected any more. */
  onPick: (id?: string) => void;
}

/**
 * Opens a drawn stage to the keyboard. It lies over the drawing and is one stop for Tab; the arrow
 * keys move a ring with a name from spot to spot, Enter picks, and Escape ends the selection.
 */
export function StageCursor({ label, selectedId, spots, onPick }: StageCursorProps) {
  /** Where the ring stands, or stood when the focus went on. */
  const [current, setCurrent] = useState<Spot>();
  const [hasFocus, setHasFocus] = useState(false);
  const mark = useRef<HTMLDivElement>(null);
  const ownId = useId();
  // Another id for each spot, since only then its name is read out.
  const markId = hasFocus && current ? `${ownId}${current.id}` : undefined;

  const place = useEffectEvent(() => {
    const spot = spots().find(({ id }) => id === current?.id);
    const { style, offsetParent } = mark.current!;
    style.opacity = spot ? "1" : "0";
    if (!spot) return;
    style.setProperty("--x", `${spot.x}px`);
    style.setProperty("--y", `${spot.y}px`);
    style.setProperty("--r", `${Math.max(LEAST_RING, spot.r + RING_GAP)}px`);
    // At the stage's left edge the name begins at the spot, and at its right edge it ends there.
    style.setProperty("--along", String(spot.x / (offsetParent?.clientWidth || 1)));
  });
  const isShown = hasFocus && current !== undefined;
  useEffect(() => {
    if (!isShown) return undefined;
    let request = 0;
    function follow(): void {
      place();
      request = requestAnimationFrame(follow);
    }
    follow();
    return () => cancelAnimationFrame(request);
  }, [isShown]);

  // Whoever selects by pointer and goes on by keyboard finds the ring there, also once the card is closed.
  const lastId = useRef<string>(undefined);
  useEffect(() => {
    if (selectedId) lastId.current = selectedId;
  }, [selectedId]);
  function stand(spot: Spot | undefined): void {
    lastId.current = spot?.id;
    setCurrent(spot);
  }

  function enter({ currentTarget }: FocusEvent<HTMLElement>): void {
    const all = spots();
    const middle = { x: currentTarget.clientWidth / 2, y: currentTarget.clientHeight / 2 };
    const find = (id?: string) => all.find((spot) => spot.id === id);
    stand(find(selectedId) ?? find(lastId.current) ?? nearest(all, middle));
    setHasFocus(true);
  }

  function move(from: Spot, arrow: Point): void {
    const all = spots();
    const here = all.find(({ id }) => id === from.id) ?? from;
    stand(spotTowards(all, here, arrow) ?? here);
  }

  function press(event: KeyboardEvent): void {
    const arrow = ARROWS[event.key];
    if (!current || event.altKey || event.ctrlKey || event.metaKey) return;
    if (!arrow && !["Enter", " ", "Escape"].includes(event.key)) return;
    event.preventDefault();
    if (arrow) move(current, arrow);
    else onPick(event.key === "Escape" ? undefined : current.id);
  }

  const isSelected = current !== undefined && current.id === selectedId;
  return (
    <div
      {...stageKeys}
      role="listbox"
      aria-label={label}
      aria-activedescendant={markId}
      tabIndex={0}
      className="pointer-events-none absolute inset-0 outline-none"
      onFocus={enter}
      onBlur={() => setHasFocus(false)}
      onKeyDown={press}
    >
      {isShown && (
        <div
          ref={mark}
          id={markId}
          role="option"
          aria-selected={isSelected}
          className="absolute top-(--y) left-(--x)"
        >
          <span className="absolute size-[calc(2*var(--r))] -translate-1/2 rounded-full border-2 border-accent" />
          <span
            className={classes(
              "absolute top-[calc(var(--r)+4px)] w-max max-w-60 translate-x-[calc(-100%*var(--along))] truncate rounded-[6px] border border-stone-strong bg-raised px-1.5 py-0.5 text-[11px]",
              // The stage itself names what is selected.
              isSelected && "opacity-0",
            )}
          >
            {current.name}
          </span>
        </div>
      )}
    </div>
  );
}
