/** A yes-or-no question, or one on a scale whose levels begin with the worst. */
export type VerifyQuestion =
  | { type: "noul"; instructions: string; criteria: { true: string; false: string } }
  | { type: "score"; instructions: string; criteria: string[] };

/** What was extracted from which text, and the questions about it by their ids. */
export type VerifyRequest = {
  state: Record<string, unknown>;
  questions: Record<string, VerifyQuestion>;
};

/** `noul`: the probability that the true criterion holds. */
export type VerifyAnswer =
  | { type: "noul"; noul: number }
  | { type: "choice"; choice: string; probabilities: Record<string, number> }
  | { type: "score"; score: number; probabilities: Record<string, number> };

export type VerifyOutcome =
  | {
      ok: true;
      model: string;
      answers: Record<string, VerifyAnswer>;
      inputTokens: number;
      latencyMs: number;
    }
  | { ok: false; reason: string; message: string; latencyMs: number };

/** An outside judge of extracted results; `name` is stored with each of its verdicts. */
export type Verifier = {
  name: string;
  ask(request: VerifyRequest, signal?: AbortSignal): Promise<VerifyOutcome>;
};

export type VerifierResolver = () => Verifier | null | Promise<Verifier | null>;

let installed: VerifierResolver = () => null;

/** Installs what gives the verifier; it is asked when a run starts. */
export function setVerifierResolver(resolver: VerifierResolver): void {
  installed = resolver;
}

/** The verifier, or null: runs then go unverified. */
export async function resolveVerifier(): Promise<Verifier | null> {
  try {
    return await installed();
  } catch (error) {
    console.warn("[verify] 取不到校验服务:", error);
    return null;
  }
}
