import { memo } from "react";
import { useTranslation } from "react-i18next";
import { formatDate, sourceRef } from "#window/lib";
import { KindDot, LabelChip } from "#window/ui";
import { useTranscriptContext } from "../transcript/context.ts";
import type { TurnEvidence } from "./turn-evidence.ts";

function NodeDot({ assetClass }: { assetClass: string }) {
  if (assetClass === "cognition") return <KindDot kind="cognition" dim={2} size={6} />;
  return <KindDot kind={assetClass === "entity" ? "entity" : "knowledge"} size={6} />;
}

/** The records, nodes and events that a turn read; each chip leads to its place. */
export const EvidenceRow = memo(function EvidenceRow({
  evidence: { sources, nodes, events },
}: {
  evidence: TurnEvidence;
}) {
  const { t } = useTranslation("agent");
  const { onOpenFile, onOpenNode, onOpenMemory } = useTranscriptContext();
  const count = sources.size + nodes.size + events.size;
  if (!count) return null;
  const caption = t("evidence.row", { count });
  return (
    <div role="group" aria-label={caption} className="pb-1">
      <p className="mb-1.5 text-[11px] text-hint">{caption}</p>
      <div className="flex max-h-125 flex-wrap gap-1.5 overflow-y-auto [--ring-offset:-2px]">
        {[...sources.values()].map(({ sourceId, title }) => (
          <LabelChip
            key={sourceId}
            icon={<KindDot kind="source" size={6} />}
            label={title}
            hint={t("evidence.openSource")}
            onClick={() => onOpenFile(sourceRef(sourceId))}
          />
        ))}
        {[...nodes.values()].map(({ nodeId, name, assetClass }) => (
          <LabelChip
            key={nodeId}
            icon={<NodeDot assetClass={assetClass} />}
            label={name}
            hint={t("evidence.openNode")}
            onClick={() => onOpenNode(nodeId)}
          />
        ))}
        {[...events.values()].map(({ eventId, title, occurredAt }) => (
          <LabelChip
            key={eventId}
            icon={<KindDot kind="memory" dim={1} size={5} />}
            label={title}
            trailing={formatDate(occurredAt)}
            hint={t("evidence.openMemory")}
            onClick={() => onOpenMemory()}
          />
        ))}
      </div>
    </div>
  );
});
