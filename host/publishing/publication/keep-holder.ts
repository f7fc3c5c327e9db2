import { newId, type ContributionRecord } from "#store";
import type { RunPublication } from "./run-publication.ts";
import { compatibilityKey } from "./merge-assertion.ts";

/**
 * Keeps the holder whom the user has named for a statement when its record is read again, whomever the model
 * names.
 */
export function keepHolder(
  { store, run, isReadAgain }: RunPublication,
  said: ContributionRecord,
): void {
  if (!isReadAgain) return;
  const ofNode = store.contributions.listByMemory("node", said.memoryId, ["active"]);
  const earlier = ofNode.filter(
    ({ origin, sourceId }) => origin === "extract" && sourceId === run.sourceId,
  );
  const key = compatibilityKey(said.assertion);
  const same = earlier.find(({ assertion }) => compatibilityKey(assertion) === key);
  const restated = same ?? (earlier.length === 1 ? earlier[0] : undefined);
  if (!restated) return;
  const correction = ofNode.findLast((c) => correctedBy(c)?.contribId === restated.contribId);
  if (!correction) return;
  const { contribId } = said;
  const attributionCorrection = { ...correctedBy(correction), contribId };
  store.contributions.insert({
    ...correction,
    contribId: newId("contrib"),
    assertion: { ...correction.assertion, evidenceIds: [], attributes: { attributionCorrection } },
  });
}

function correctedBy({ assertion }: ContributionRecord): { contribId?: unknown } | undefined {
  return assertion.attributes?.attributionCorrection as { contribId?: unknown } | undefined;
}
