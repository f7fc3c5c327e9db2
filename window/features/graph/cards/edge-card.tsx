import { useTranslation } from "react-i18next";
import type { GraphEdge } from "#api";
import { CardLink, FloatingCard, memoryManagementPrompt, relationText } from "#window/memory";
import { LabelChip, SectionLabel } from "#window/ui";

/** The keys of the button that hands a link to a chat, and of its request. */
function managementOf({ family }: GraphEdge) {
  if (family === "parent" || family === "aggregate")
    return ["manageTopic", "manageHierarchyPrompt"] as const;
  return [
    "manageEdge",
    family === "provenance" ? "manageProvenancePrompt" : "manageEdgePrompt",
  ] as const;
}

interface EdgeCardProps {
  edge: GraphEdge;
  fromName: string;
  toName: string;
  onClose: () => void;
  onOpenNode: (nodeId: string) => void;
  onOpenAgent: (sessionId: string) => void;
  onManagePrompt?: ((text: string) => void) | undefined;
}

/** What a relation is, and why it exists. */
export function GraphEdgeCard({
  edge,
  fromName,
  toName,
  onClose,
  onOpenNode,
  onOpenAgent,
  onManagePrompt,
}: EdgeCardProps) {
  const { t } = useTranslation("graph", { keyPrefix: "graph.growth" });
  const { edgeId, fromNodeId, toNodeId, discovery } = edge;
  const title = edge.family === "discovery" ? t("discovery") : relationText(edge.relation);
  const [button, request] = managementOf(edge);
  const target = { kind: "edge", id: edgeId, name: `${fromName} → ${toName}` } as const;
  return (
    <FloatingCard label={title} className="w-87.5" onClose={onClose}>
      <h2 className="pr-6 text-[15px] leading-5.5 font-semibold">{title}</h2>
      <div className="space-y-1">
        <SectionLabel className="tracking-wider">{t("why")}</SectionLabel>
        <p className="leading-5 text-paper wrap-anywhere">
          {edge.reason || discovery?.reason || "—"}
        </p>
      </div>
      {discovery && (
        <div className="space-y-1.5">
          <SectionLabel className="tracking-wider">{t("answerQuote")}</SectionLabel>
          <blockquote className="border-l-2 border-stone-strong pl-2.5 leading-5 text-paper wrap-anywhere">
            {discovery.answerQuote}
          </blockquote>
          <CardLink onClick={() => onOpenAgent(discovery.sessionId)}>
            {t("answerSource")} ↗
          </CardLink>
        </div>
      )}
      <div className="flex flex-wrap items-center gap-1.5">
        <LabelChip label={fromName} maxWidth={240} onClick={() => onOpenNode(fromNodeId)} />
        <span aria-hidden className="text-hint">
          →
        </span>
        <LabelChip label={toName} maxWidth={240} onClick={() => onOpenNode(toNodeId)} />
      </div>
      {onManagePrompt && (
        <footer className="border-t border-stone pt-3">
          <CardLink
            onClick={() =>
              onManagePrompt(memoryManagementPrompt(target, t(request), { fromNodeId, toNodeId }))
            }
          >
            {t(button)} ↗
          </CardLink>
        </footer>
      )}
    </FloatingCard>
  );
}
