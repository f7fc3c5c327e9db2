import type { PlovikMeetingPackage } from "#api";

type Revision = Pick<PlovikMeetingPackage, "speakers" | "utterances">;
export type Speaker = Revision["speakers"][number];

const sameSpeaker = (a: Speaker, b: Speaker) =>
  (a.name ?? "") === (b.name ?? "") && a.isMe === b.isMe;

/** What a reader would find changed; times and the ids of persons don't count. */
export function diffPlovikRevisions(active: Revision, pending: Revision) {
  const labels = new Set([...active.speakers, ...pending.speakers].map(({ label }) => label));
  const speakers = [...labels]
    .map((label) => ({
      label,
      before: active.speakers.find((one) => one.label === label),
      after: pending.speakers.find((one) => one.label === label),
    }))
    .filter(({ before, after }) => !before || !after || !sameSpeaker(before, after));

  const earlier = new Map(active.utterances.map((said) => [said.id, said]));
  const kept = pending.utterances.filter(({ id }) => earlier.has(id));
  const edited = kept.filter(({ id, text, speaker }) => {
    const was = earlier.get(id)!;
    return was.text !== text || was.speaker !== speaker;
  }).length;
  const before = active.utterances.length;
  const after = pending.utterances.length;
  const changed = edited > 0 || kept.length < Math.max(before, after);
  return { speakers, utterances: { before, after, edited, changed } };
}
