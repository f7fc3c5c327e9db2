import { useEffect, useState } from "react";
import type { ApprovalDecision, ApprovalId, ApprovalItem } from "#harness";

/** Resolves to whether the answer was taken; until then nothing more can be pressed. */
export type OnDecide = (id: ApprovalId, decision: ApprovalDecision) => Promise<boolean>;

export interface FormProps {
  item: ApprovalItem;
  onDecide: OnDecide;
}

/** The second press of a double click must not answer a request that nobody has seen yet. */
const UNSEEN_MS = 500;

/** Takes one answer at a time, and none before the request could be seen. */
export function usePresses(id: ApprovalId, onDecide: OnDecide) {
  const [isReady, setIsReady] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsReady(true), UNSEEN_MS);
    return () => clearTimeout(timer);
  }, []);

  async function decide(decision: ApprovalDecision) {
    if (!isReady) return;
    setIsReady(false);
    // An answer that was taken removes the request; until then nothing more can be said.
    if (!(await onDecide(id, decision))) setIsReady(true);
  }
  return { isReady, decide: (decision: ApprovalDecision) => void decide(decision) };
}
