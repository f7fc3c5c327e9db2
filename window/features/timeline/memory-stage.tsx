import { useRef, useState, type MouseEvent } from "react";
import type { TimelineItem } from "#api";
import type { Granularity } from "#vocabulary";
import { queryState, StageCover } from "#window/canvas";
import { GraphReviewPanel } from "#window/dictionary";
import { useEventDetail } from "#window/memory";
import { EmptyBoxState } from "#window/states";
import { BucketPanel } from "./bucket-panel.tsx";
import type { TimelineTarget } from "./engine/frame.ts";
import { EventCard, type EventLinks } from "./event-card.tsx";
import { useTimelineIsEmpty } from "./queries.ts";
import { MemoryLegend, UndatedButton, ZoomChips } from "./stage-controls.tsx";
import { TimelineCanvas } from "./timeline-canvas.tsx";
import { useTimeline } from "./use-timeline.ts";

interface MemoryStageProps extends EventLinks {
  /** False while something covers the stage. */
  active: boolean;
  zoom: Granularity;
  onZoomChange: (zoom: Granularity) => void;
  /** The memory that the workspace has selected; its card goes before every list. */
  selectedEventId: string | undefined;
  onSelectEvent: (eventId?: string) => void;
  /** The questions about words take the place of every card. */
  reviewOpen: boolean;
  onReview: (isOpen: boolean) => void;
  /** The sidebar shows the records, and the library has none. */
  noRecords: boolean;
  onUpload: (files: File[]) => unknown;
}

/** The open list: that of a period, or without a key that of the undated memories. */
interface OpenList {
  key?: string | undefined;
  /** The memory that was clicked on the canvas. */
  item?: TimelineItem;
  /** Every click opens a fresh panel, also a second click on the same memory. */
  opening: string;
}

export function MemoryStage(props: MemoryStageProps) {
  const {
    active,
    zoom,
    onZoomChange,
    selectedEventId,
    onSelectEvent,
    reviewOpen,
    onReview,
    noRecords,
    onUpload,
    ...links
  } = props;
  const selected = useEventDetail(selectedEventId).data;
  const timeline = useTimeline(zoom, onZoomChange, selected);
  const { query, data } = timeline;
  const isEmpty = useTimelineIsEmpty(zoom, active);
  const [list, setList] = useState<OpenList | null>(null);
  if (list && !active) setList(null);
  const clickedPoint = useRef<string>(null);

  const point = data.points[data.selIdx]!;
  const floatingCount = query.data?.floatingCount ?? 0;

  function close(): void {
    setList(null);
    if (reviewOpen) onReview(false);
    else if (selectedEventId) onSelectEvent();
  }
  function open(wanted: Omit<OpenList, "opening">): void {
    close();
    setList({ ...wanted, opening: wanted.item ? crypto.randomUUID() : (wanted.key ?? "") });
  }
  function drill(key: string): void {
    close();
    timeline.drillInto(key);
  }
  /** The list that a first click opens may cover its point, and so get the second half of a double click. */
  function catchSecondClick(event: MouseEvent): void {
    const key = clickedPoint.current;
    clickedPoint.current = null;
    if (!key || event.detail !== 2) return;
    event.stopPropagation();
    drill(key);
  }
  function pick(target: TimelineTarget): void {
    clickedPoint.current = target.type === "point" ? target.key : null;
    if (target.type === "direction") {
      close();
      timeline.leap(target.direction);
      return;
    }
    if (target.type !== "float") timeline.select(target.index);
    open(target);
  }
  /** From the selected memory's card to the list that holds it; an interval is in none. */
  function backToList(): void {
    if (selected?.occurredAt) open({ key: point.key });
    else if (selected?.validFrom) close();
    else open({});
  }

  function panel() {
    if (reviewOpen) return <GraphReviewPanel onClose={close} onOpenSource={links.onOpenSource} />;
    if (selected)
      return (
        <EventCard
          key={selected.eventId}
          item={selected}
          links={links}
          onBack={backToList}
          onClose={close}
          onForgotten={close}
        />
      );
    if (!list || selectedEventId || (list.key && (list.key !== point.key || !point.count)))
      return null;
    return (
      <BucketPanel
        key={list.opening}
        zoom={zoom}
        bucketKey={list.key}
        count={list.key ? point.count : floatingCount}
        initialEvent={list.item}
        links={links}
        onClose={close}
      />
    );
  }

  const card = panel();
  const state =
    active &&
    (queryState(query) ??
      (isEmpty && <EmptyBoxState variant="timeline" noRecords={noRecords} onUpload={onUpload} />));

  // While another granularity loads, the keyboard keeps its place behind the cover.
  const isShut = Boolean(state) && !query.isPending;

  return (
    <>
      <TimelineCanvas
        data={data}
        active={active && !state}
        takesKeys={active && !isShut}
        hasCard={active && card !== null}
        onPick={pick}
        onShift={(steps) => {
          // The list of undated memories has nothing to do with the window.
          if (!list || list.key || selectedEventId) close();
          timeline.shift(steps);
        }}
        onStep={(direction) => {
          close();
          timeline.step(direction);
        }}
        onDrill={drill}
        onClose={close}
      />
      {active && (
        <div inert={isShut} onClickCapture={catchSecondClick}>
          {/* Tab leads from the timeline into its card. */}
          {card}
          <ZoomChips
            zoom={zoom}
            onChoose={(gran) => {
              close();
              timeline.setZoom(gran);
            }}
          />
          {floatingCount > 0 && !selectedEventId && <UndatedButton onClick={() => open({})} />}
          <MemoryLegend />
        </div>
      )}
      {state && <StageCover>{state}</StageCover>}
    </>
  );
}
