import type { ApprovalDecision, ApprovalId, ApprovalItem } from "#harness";

/** Resolves to whether the answer was taken; until then nothing more can be pressed. */
export type OnDecide = (id: ApprovalId, decision: ApprovalDecision) => Promise<boolean>;

export interface ApprovalDockProps {
  /** What waits for an answer, in the order asked; the first one is shown. */
  items: readonly ApprovalItem[];
  onDecide: OnDecide;
  /** Stops the turn. */
  onAbort?: (() => void) | undefined;
}

/** Asks the user what the agent wants to know, one question at a time. */
export function ApprovalDock({ items }: ApprovalDockProps) {
  return <p>{items[0]?.request.title}</p>;
}
