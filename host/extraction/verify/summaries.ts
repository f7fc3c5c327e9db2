// What the verifier's answers amount to.
import type { VerifyAnswer } from "#engine";
import type { StagedWindow } from "#publishing";
import { riskOf } from "./questions.ts";
import type { Plan } from "./requests.ts";

/** From this risk on an item counts as wrong. */
const RISK_HIGH = 0.8;
/** From this risk on an item counts as doubtful. */
const RISK_GRAY = 0.35;

const BLOCKING_DIMENSIONS = ["unsupported", "contradicted", "attribution", "evidence"];
const BLOCKING_EVENT_DIMENSIONS = ["happened"];

export type Answers = Record<string, VerifyAnswer>;

type Band = "high_risk" | "gray" | "pass";
type Risks = { risks: Record<string, number>; max: number };
type Completeness = { probabilities: Record<string, number>; score: number } | null;

/** A risk that keeps an asset or event, named by its local id, from being published. */
export type Blocking = ({ asset: string } | { event: string }) & { dim: string; risk: number };

export type WindowSummary = {
  assets: number;
  perAsset: Record<string, Risks>;
  perEdge: Record<string, Risks>;
  perEvent: Record<string, Risks>;
  highRisk: string[];
  gray: string[];
  blocking: Blocking[];
  completeness: Completeness;
  duplicate: number | null;
  /** What the gate would decide if every risk counted, not only the blocking ones. */
  wouldBe: Band;
};

export type DocumentSummary = {
  windows: number;
  assets: number;
  duplicate: number | null;
  contradiction: number | null;
  completeness: Completeness;
  wouldBe: Band;
};

export function summarize(plans: readonly Plan[], answers: Answers): WindowSummary {
  // Maps, since a model chooses the ids: an object has a "constructor" already, and would sort "2" and "1".
  const per = {
    asset: new Map<string, Risks>(),
    edge: new Map<string, Risks>(),
    event: new Map<string, Risks>(),
  };
  for (const [questionId, { target, dim }] of plans.flatMap(({ refs }) => [...refs])) {
    const risk = riskOf(dim, answers[questionId]);
    if (risk === null || target.kind === "window") continue;
    const { risks = {}, max = 0 } = per[target.kind].get(target.id) ?? {};
    per[target.kind].set(target.id, { risks: { ...risks, [dim]: risk }, max: Math.max(max, risk) });
  }
  const assetsIn = (band: Band) =>
    [...per.asset].filter(([, { max }]) => bandOf([max]) === band).map(([id]) => id);
  return {
    assets: per.asset.size,
    perAsset: Object.fromEntries(per.asset),
    perEdge: Object.fromEntries(per.edge),
    perEvent: Object.fromEntries(per.event),
    highRisk: assetsIn("high_risk"),
    gray: assetsIn("gray"),
    blocking: [
      ...highRisks(per.asset, BLOCKING_DIMENSIONS).map(({ id, ...found }) => ({
        asset: id,
        ...found,
      })),
      ...highRisks(per.event, BLOCKING_EVENT_DIMENSIONS).map(({ id, ...found }) => ({
        event: id,
        ...found,
      })),
    ],
    completeness: completenessOf(answers["window.completeness"]),
    duplicate: riskOf("duplicate", answers["window.duplicate"]),
    wouldBe: bandOf(
      Object.values(per).flatMap((items) => [...items.values()].map(({ max }) => max)),
    ),
  };
}

export function summarizeDocument(
  windows: readonly StagedWindow[],
  answers: Answers,
): DocumentSummary {
  const duplicate = riskOf("duplicate", answers["doc.duplicate"]);
  const contradiction = riskOf("contradiction", answers["doc.contradiction"]);
  return {
    windows: windows.length,
    assets: windows.reduce((sum, { assets }) => sum + assets.length, 0),
    duplicate,
    contradiction,
    completeness: completenessOf(answers["doc.completeness"]),
    wouldBe: bandOf([duplicate ?? 0, contradiction ?? 0]),
  };
}

function highRisks(items: ReadonlyMap<string, Risks>, dimensions: readonly string[]) {
  return [...items].flatMap(([id, { risks }]) =>
    Object.entries(risks)
      .filter(([dim, risk]) => dimensions.includes(dim) && risk >= RISK_HIGH)
      .map(([dim, risk]) => ({ id, dim, risk })),
  );
}

function bandOf(risks: readonly number[]): Band {
  if (risks.some((risk) => risk >= RISK_HIGH)) return "high_risk";
  return risks.some((risk) => risk >= RISK_GRAY) ? "gray" : "pass";
}

function completenessOf(answer: VerifyAnswer | undefined): Completeness {
  return answer?.type === "score"
    ? { probabilities: answer.probabilities, score: answer.score }
    : null;
}
