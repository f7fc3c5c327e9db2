import type { VerifyAnswer, VerifyQuestion, VerifyRequest } from "#engine";

/** The questions whose "true" criterion names a fault, as the service reads it from the criteria. */
const ASKS_FOR_FAULT = /\.(unsupported|contradicted|duplicate|contradiction)$/;

/** The maker's verification service, with the risks that a test chooses. */
export class StandInVerifier {
  /** Every request for a verdict so far. */
  readonly requests: VerifyRequest[] = [];
  /** What the public status says. */
  isOffered = true;
  /** How likely the item of a question is wrong; `id` is "a2.evidence", say, and `instructions` name the item. */
  risk: (id: string, instructions: string) => number = () => 0;
  /** Answers in place of the verdict, while it is set. */
  instead: (() => Response | Promise<Response>) | null = null;

  status(): Response {
    return Response.json({ enabled: this.isOffered });
  }

  async verify(request: VerifyRequest): Promise<Response> {
    this.requests.push(request);
    if (this.instead) return this.instead();
    const answers = Object.entries(request.questions).map(([id, question]) => [
      id,
      this.#answer(id, question),
    ]);
    return Response.json({
      model: "judge",
      answers: Object.fromEntries(answers),
      usage: { input_tokens: 100, output_tokens: 0 },
    });
  }

  #answer(id: string, { type, instructions }: VerifyQuestion): VerifyAnswer {
    if (type === "score") return { type, score: 2, probabilities: { 0: 0, 1: 0, 2: 1 } };
    const risk = this.risk(id, instructions);
    return { type, noul: ASKS_FOR_FAULT.test(id) ? risk : 1 - risk };
  }
}
