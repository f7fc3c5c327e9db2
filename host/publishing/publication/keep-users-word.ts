import { newId, type ContributionRecord } from "#store";
import { compatibilityKey } from "./merge-assertion.ts";
import type { WindowPublication } from "./window-publication.ts";

/**
 * Keeps what the user has said of a view when its record is read again: whose it is, whomever the model names,
 * and that the user has given it up since.
 */
export function keepUsersWord(window: WindowPublication, said: ContributionRecord): void {
  const { store, run, isReadAgain } = window.run;
  if (!isReadAgain) return;
  const ofNode = store.contributions.listByMemory("node", said.memoryId, ["active"]);
  const earlier = ofNode.filter(
    ({ origin, sourceId }) => origin === "extract" && sourceId === run.sourceId,
  );
  const key = compatibilityKey(said.assertion);
  const same = earlier.find(({ assertion }) => compatibilityKey(assertion) === key);
  const restated = same ?? (earlier.length === 1 ? earlier[0] : undefined);
  if (!restated) return;
  const { validTo, stance, attributes } = restated.assertion;
  if (validTo && attributes?.stancePeriod && stance === said.assertion.stance) {
    const { stancePeriod } = attributes;
    const ended = { ...said.assertion.attributes, stancePeriod };
    window.revise(said, { ...said.assertion, validTo, attributes: ended });
  }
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
