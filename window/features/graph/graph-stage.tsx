import { useEffect, useMemo, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import {
  GraphControls,
  queryState,
  StageCover,
  StageCursor,
  useCanvasPalette,
} from "#window/canvas";
import { GraphReviewPanel } from "#window/dictionary";
import { Store } from "#window/lib";
import { CardLink, graphIsEmpty } from "#window/memory";
import { EmptyBoxState } from "#window/states";
import { SelectionCard, type CardLinks } from "./cards/selection-card.tsx";
import { useGalaxy } from "./data/use-galaxy.ts";
import { useLevel } from "./data/use-level.ts";
import type { SceneOptions } from "./engine/graph-scene.ts";
import type { Hit } from "./engine/hits.ts";
import { useGraphScene } from "./engine/use-graph-scene.ts";
import { HoverTip } from "./hover-tip.tsx";
import { GraphLegend } from "./legend.tsx";
import { useGraphLink } from "./link/graph-link.ts";
import { LinkStatus } from "./link/link-status.tsx";

interface GraphStageProps extends CardLinks {
  /** False while something covers the stage: it then stands still, dimmed, and does not poll. */
  active: boolean;
  selectedNodeId: string | undefined;
  onSelectNode: (nodeId?: string) => void;
  reviewOpen: boolean;
  onReview: (isOpen: boolean) => void;
  onOpenActivity: () => void;
  /** For the empty state. */
  noRecords: boolean;
  onUpload: (files: File[]) => unknown;
}

/** Nodes and names take less room when there are many. */
function sizesFor(count: number): Pick<SceneOptions, "nodeScale" | "labelBudget"> {
  if (count > 150) return { nodeScale: 0.825, labelBudget: 48 };
  return { nodeScale: count > 60 ? 0.7 : 1 };
}

/** What the user knows and thinks, as a galaxy of topics. */
export function GraphStage(props: GraphStageProps) {
  const { active, onSelectNode, reviewOpen } = props;
  const { t } = useTranslation("graph", { keyPrefix: "graph.growth" });
  const stageName = useTranslation("workspace").t("workspace.views.graph");
  const selectedId = props.selectedNodeId ?? null;
  const galaxy = useGalaxy(selectedId, active);
  const { overview, scene } = galaxy;
  const { shown, levels } = useLevel(scene, selectedId);
  const run = useGraphLink();
  const palette = useCanvasPalette();
  const [hover] = useState(() => new Store<Hit | null>(null));
  // A clicked node has its card, so its tip stays away until the pointer has left it.
  const clickedId = useRef<string>(undefined);
  const [legend, setLegend] = useState<HTMLElement | null>(null);

  // The selected edge is no part of the address. A node that comes into the address takes its place.
  const [edgeId, setEdgeId] = useState<string>();
  const [lastSelectedId, setLastSelectedId] = useState(selectedId);
  if (selectedId !== lastSelectedId) {
    setLastSelectedId(selectedId);
    if (selectedId) setEdgeId(undefined);
  }

  const picks = useMemo(
    () => ({
      onSelect: (nodeId?: string) => {
        clickedId.current = nodeId;
        hover.set(null);
        setEdgeId(undefined);
        onSelectNode(nodeId);
      },
      onSelectEdge: (id: string) => {
        setEdgeId(id);
        onSelectNode();
      },
      // The tip stays where it first showed for an item.
      onHover: (hit: Hit | null) => {
        if (hit?.id !== clickedId.current) clickedId.current = undefined;
        const told = clickedId.current ? null : hit;
        if (told?.id !== hover.get()?.id) hover.set(told);
      },
    }),
    [onSelectNode, hover],
  );
  const [count, fitRadius, { highlight }] = [shown.nodes.length, scene?.radius, run];
  const options = useMemo(
    (): SceneOptions => ({
      palette,
      discreteZoom: levels,
      fitRadius,
      highlight,
      legend,
      ...sizesFor(count),
      ...(active ? { ...picks, selectedEdgeId: edgeId } : { dimAll: 0.3, noLabels: true }),
    }),
    [palette, levels, fitRadius, highlight, legend, count, active, picks, edgeId],
  );
  const canvas = useRef<HTMLCanvasElement>(null);
  const engine = useGraphScene(canvas, {
    ...shown,
    selected: active ? selectedId : null,
    reveal: run.revealing,
    options,
  });

  // The camera goes to a selected node once, as soon as the scene has it.
  const focusId = active && scene?.byId.has(selectedId ?? "") ? selectedId : null;
  useEffect(() => {
    if (focusId) engine.focusNode(focusId);
  }, [engine, focusId]);

  const state =
    queryState(overview) ??
    (overview.data && graphIsEmpty(overview.data) && (
      <EmptyBoxState noRecords={props.noRecords} onUpload={props.onUpload} />
    ));
  return (
    <div className="relative h-full overflow-hidden">
      <canvas
        ref={canvas}
        data-stage="graph"
        data-once
        className="absolute inset-0 size-full cursor-grab"
      />
      {/* Nodes fade out before they reach the top bar. */}
      <div className="pointer-events-none absolute inset-x-0 top-0 h-17 bg-linear-to-b from-background from-60%" />
      {active && state && <StageCover>{state}</StageCover>}
      {active && !state && (
        <>
          <StageCursor
            label={stageName}
            selectedId={props.selectedNodeId}
            spots={engine.spots}
            onPick={picks.onSelect}
          />
          {/* Tab leads from the stage into its card. */}
          {reviewOpen ? (
            <GraphReviewPanel
              onClose={() => props.onReview(false)}
              onOpenSource={props.onOpenSource}
            />
          ) : (
            <SelectionCard
              galaxy={galaxy}
              shown={shown.nodes}
              edgeId={edgeId}
              links={props}
              onOpenEdge={picks.onSelectEdge}
              onClose={() => picks.onSelect()}
            />
          )}
          <GraphLegend ref={setLegend} />
          <GraphControls
            levels={levels !== undefined}
            onZoomIn={engine.zoomIn}
            onZoomOut={engine.zoomOut}
            onReset={engine.reset}
            onLink={() => void run.start()}
            linking={run.running}
          />
          <LinkStatus run={run} onOpenActivity={props.onOpenActivity} />
          {overview.isError && (
            <CardLink
              className="absolute inset-x-0 top-26 mx-auto w-fit"
              onClick={() => void overview.refetch()}
            >
              {t("error")}
            </CardLink>
          )}
          {scene && !reviewOpen && !edgeId && <HoverTip hover={hover} scene={scene} />}
        </>
      )}
    </div>
  );
}
