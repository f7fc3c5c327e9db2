import type { MemoryHit } from "#memory-tools";

/** What a gate says about one memory or claim. */
export type GateVerdict = {
  allowed: boolean;
  /** A label for the reader, when it is admitted. */
  tag: string | null;
  /** The rule that decided; that of a refusal is reported, the refused thing never. */
  rule: string;
};

export function admit(rule: string, tag: string | null = null): GateVerdict {
  return { allowed: true, tag, rule };
}

export function refuse(rule: string): GateVerdict {
  return { allowed: false, tag: null, rule };
}

export type Refusal = { allowed: false; rule: string };

/** What a reader gets of one memory or passage. */
export type HitAdmission<Hit = MemoryHit> =
  | Refusal
  | {
      allowed: true;
      hit: Hit;
      /** Labels, each once. */
      tags: string[];
      /** The text that a filter by terms may look at. */
      visibleText: string;
    };

export function refused(rule: string): Refusal {
  return { allowed: false, rule };
}
