import { useState } from "react";
import { EvidenceRow } from "../evidence/evidence-row.tsx";
import type { TurnEvidence } from "../evidence/turn-evidence.ts";
import { AgentItem } from "./agent-item.tsx";
import { Disclosure } from "./disclosure.tsx";
import type { Fold } from "./folds.ts";
import { Thought } from "./reasoning.tsx";

interface ProcessFoldProps {
  fold: Fold;
  /** What the whole turn recalled, for the one fold that shows it. */
  evidence: TurnEvidence | null;
}

export function ProcessFold({ fold: { label, process, reasoning }, evidence }: ProcessFoldProps) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <Disclosure label={label} isOpen={isOpen} onToggle={() => setIsOpen(!isOpen)}>
      {evidence && <EvidenceRow evidence={evidence} />}
      {isOpen && process.map((item) => <AgentItem key={item.id} item={item} />)}
      {reasoning && <Thought text={reasoning} />}
    </Disclosure>
  );
}
