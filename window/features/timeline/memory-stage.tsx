import { useRef, type MouseEvent } from "react";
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
import { useOpenCard, type WorkspaceCards } from "./use-open-card.ts";
import { useTimeline } from "./use-timeline.ts";

interface MemoryStageProps extends EventLinks, WorkspaceCards {
  /** False while something covers the stage. */
  active: boolean;
  zoom: Granularity;
  onZoomChange: (zoom: Granularity) => void;
  /** The sidebar shows the records, and the library has none. */
  noRecords: boolean;
  onUpload: (files: File[]) => unknown;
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
  const workspace = { selectedEventId, onSelectEvent, reviewOpen, onReview };
  const { card, close, openList, closing } = useOpenCard(active, workspace);
  const drill = closing(timeline.drillInto);
  const leap = closing(timeline.leap);
  const clickedPoint = useRef<string>(null);

  const point = data.points[data.selIdx]!;
  const floatingCount = query.data?.floatingCount ?? 0;

  /** The list that a first click opens may cover its point, and so get the second half of a double click. */
  function catchSecondClick(event: MouseEvent): void {
    const key = clickedPoint.current;
    clickedPoint.current = null;
    if (key && event.detail === 2) drill(key);
  }
  function pick(target: TimelineTarget): void {
    clickedPoint.current = target.type === "point" ? target.key : null;
    if (target.type === "direction") {
      leap(target.direction);
      return;
    }
    if (target.type !== "float") timeline.select(target.index);
    openList(target);
  }
  /** From the selected memory's card to the list that holds it; an interval is in none. */
  function backToList(): void {
    if (selected?.occurredAt) openList({ key: point.key });
    else if (selected?.validFrom) close();
    else openList({});
  }

  function panel() {
    if (card?.type === "review")
      return <GraphReviewPanel onClose={close} onOpenSource={links.onOpenSource} />;
    if (card?.type === "memory")
      return (
        selected && (
          <EventCard
            key={selected.eventId}
            item={selected}
            links={links}
            onBack={backToList}
            onClose={close}
            onForgotten={close}
          />
        )
      );
    // The list of a period goes with its point.
    if (!card || (card.key && (card.key !== point.key || !point.count))) return null;
    return (
      <BucketPanel
        key={card.opening}
        zoom={zoom}
        bucketKey={card.key}
        count={card.key ? point.count : floatingCount}
        initialEvent={card.item}
        links={links}
        onClose={close}
      />
    );
  }

  const shownPanel = panel();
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
        hasCard={active && Boolean(shownPanel)}
        onPick={pick}
        onShift={(steps) => {
          // The list of undated memories has nothing to do with the window.
          const isUndatedList = card?.type === "list" && !card.key;
          if (!isUndatedList) close();
          timeline.shift(steps);
        }}
        onStep={closing(timeline.step)}
        onDrill={drill}
        onClose={close}
      />
      {active && (
        <div inert={isShut} onMouseUpCapture={catchSecondClick}>
          {/* Tab leads from the timeline into its card. */}
          {shownPanel}
          <ZoomChips zoom={zoom} onChoose={closing(timeline.setZoom)} />
          {floatingCount > 0 && (!selectedEventId || selected === null) && (
            <UndatedButton onClick={() => openList({})} />
          )}
          <MemoryLegend />
        </div>
      )}
      {state && <StageCover>{state}</StageCover>}
    </>
  );
}
