import { messages } from "#language";
import { pipelineMessages, type IngestTally } from "#records";

export type JobCounts = {
  dupCount: number;
  rejectedCount: number;
  failures: number;
  /** Entries that wait for a model. */
  held: number;
  succeeded: number;
};

/** What a finished job brought, in one line of the current language. */
export function summaryLine(tally: IngestTally, counts: JobCounts): string {
  const text = messages(pipelineMessages);
  const { dupCount, rejectedCount, failures, held, succeeded } = counts;
  const isAllHeld = held > 0 && succeeded === 0 && failures === 0;
  const parts = [
    tally.knowledge > 0 && text.knowledge(tally.knowledge),
    tally.cognition > 0 && text.cognition(tally.cognition),
    tally.entity > 0 && text.entity(tally.entity),
    tally.memories > 0 && text.memories(tally.memories),
  ].filter((part) => part !== false);
  const extras = [
    dupCount > 0 && text.duplicates(dupCount),
    rejectedCount > 0 && text.rejected(rejectedCount),
    failures > 0 && text.failures(failures),
    tally.dropped > 0 && text.dropped(tally.dropped),
    held > 0 && !isAllHeld && text.held(held),
  ].filter((extra) => extra !== false);

  const outcome = parts.length > 0 ? text.saved(parts) : text.finished;
  const body = isAllHeld ? text.allHeld(held) : outcome;
  return extras.length > 0 ? text.withExtras(body, extras) : body;
}
