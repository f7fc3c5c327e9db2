import {
  draggable,
  dropTargetForElements,
} from "@atlaskit/pragmatic-drag-and-drop/adapter/element-adapter";
import { combine } from "@atlaskit/pragmatic-drag-and-drop/utils/combine";
import { useEffect, useId, useRef, useState, type ReactNode } from "react";
import { classes } from "./classes.ts";

export type Edge = "top" | "bottom";

/** The items with one of them moved beside another; null when that changes nothing. */
export function reordered<Item>(
  items: readonly Item[],
  keyOf: (item: Item) => string,
  moved: string,
  target: string,
  edge: Edge,
): Item[] | null {
  const item = items.find((item) => keyOf(item) === moved);
  const others = items.filter((other) => other !== item);
  const at = others.findIndex((other) => keyOf(other) === target);
  if (item === undefined || at < 0) return null;
  const next = others.toSpliced(edge === "top" ? at : at + 1, 0, item);
  return next.some((item, index) => item !== items[index]) ? next : null;
}

function edgeAt(row: Element, { clientY }: { clientY: number }): Edge {
  const { top, height } = row.getBoundingClientRect();
  return clientY < top + height / 2 ? "top" : "bottom";
}

interface SortableRowProps {
  rowKey: string;
  /** Rows travel within their own list only. */
  listId: string;
  canDrag: boolean;
  edge: Edge | null;
  onDragStart: () => void;
  onDragEnd: () => void;
  onHover: (edge: Edge | null) => void;
  onDrop: (movedKey: string, edge: Edge) => void;
  children: ReactNode;
}

function SortableRow({ rowKey, listId, canDrag, edge, children, ...reports }: SortableRowProps) {
  const ref = useRef<HTMLDivElement>(null);
  const latest = useRef(reports);
  useEffect(() => {
    latest.current = reports;
  });
  useEffect(() => {
    const element = ref.current;
    if (!canDrag || !element) return undefined;
    return combine(
      draggable({
        element,
        getInitialData: () => ({ listId, rowKey }),
        onDragStart: () => latest.current.onDragStart(),
        onDrop: () => latest.current.onDragEnd(),
      }),
      dropTargetForElements({
        element,
        canDrop: ({ source: { data } }) => data["listId"] === listId && data["rowKey"] !== rowKey,
        onDrag: ({ location }) => latest.current.onHover(edgeAt(element, location.current.input)),
        onDragLeave: () => latest.current.onHover(null),
        onDrop: ({ source, location }) =>
          latest.current.onDrop(
            source.data["rowKey"] as string,
            edgeAt(element, location.current.input),
          ),
      }),
    );
  }, [rowKey, listId, canDrag]);

  return (
    <div ref={ref} className="relative">
      {children}
      {edge && (
        <div
          className={classes(
            "pointer-events-none absolute inset-x-3 h-0.5 rounded-full bg-accent-strong",
            edge === "top" ? "top-0" : "bottom-0",
          )}
        />
      )}
    </div>
  );
}

interface SortableListProps<Item> {
  items: readonly Item[];
  keyOf: (item: Item) => string;
  /** False for an item that keeps its place. */
  canDrag?: (item: Item) => boolean;
  /** Hears of a new order only. */
  onReorder: (items: Item[]) => void;
  children: (item: Item, isDragged: boolean) => ReactNode;
  className?: string;
}

/** A list that the user arranges by dragging its rows. */
export function SortableList<Item>({
  items,
  keyOf,
  canDrag = () => true,
  onReorder,
  children,
  className,
}: SortableListProps<Item>) {
  const listId = useId();
  const [dragged, setDragged] = useState<string | null>(null);
  const [hovered, setHovered] = useState<{ key: string; edge: Edge } | null>(null);

  function finish() {
    setDragged(null);
    setHovered(null);
  }

  return (
    <div className={className}>
      {items.map((item) => {
        const key = keyOf(item);
        return (
          <SortableRow
            key={key}
            rowKey={key}
            listId={listId}
            canDrag={canDrag(item)}
            edge={hovered?.key === key ? hovered.edge : null}
            onDragStart={() => setDragged(key)}
            onDragEnd={finish}
            onHover={(edge) => setHovered(edge && { key, edge })}
            onDrop={(moved, edge) => {
              finish();
              const next = reordered(items, keyOf, moved, key, edge);
              if (next) onReorder(next);
            }}
          >
            {children(item, key === dragged)}
          </SortableRow>
        );
      })}
    </div>
  );
}
