import { routes, type CliImportItem } from "#api";
import { api } from "#window/lib";
import type { ImportMarks } from "./scan-rules.ts";

/** The most sessions that the route takes at once. */
const BATCH = 20;

export interface ImportTally {
  imported: number;
  /** Sessions without anything new. */
  duplicates: number;
  rejected: number;
  done: number;
  total: number;
  marks: ImportMarks;
}

/** Counts the erasures of this window; an import that began before one must not fill the library again. */
let erasures = 0;

export function stopImportsForErase(): void {
  erasures++;
}

/**
 * Imports sessions batch by batch, as long as the library that it began in `isOpen`. A failed batch counts
 * as refused; one that is stopped doesn't count.
 */
export async function runCliImport(
  items: readonly CliImportItem[],
  onProgress: (tally: ImportTally) => void,
  signal: AbortSignal,
  isOpen: () => Promise<boolean>,
): Promise<ImportTally> {
  let tally: ImportTally = {
    imported: 0,
    duplicates: 0,
    rejected: 0,
    done: 0,
    total: items.length,
    marks: new Map(),
  };
  const begunAfter = erasures;
  const mayGoOn = async () =>
    (await isOpen().catch(() => false)) && erasures === begunAfter && !signal.aborted;
  while (tally.done < tally.total && (await mayGoOn())) {
    const batch = items.slice(tally.done, tally.done + BATCH);
    const answer = await api(routes.cliSessions.import, { body: { items: batch }, signal }).catch(
      () => null,
    );
    if (!answer && signal.aborted) break;
    const { accepted = [], duplicates = [], rejected = batch } = answer ?? {};
    const marks = [...accepted, ...duplicates].map(
      ({ filename, sourceId }) => [filename ?? "", sourceId] as const,
    );
    tally = {
      imported: tally.imported + accepted.length,
      duplicates: tally.duplicates + duplicates.length,
      rejected: tally.rejected + rejected.length,
      done: tally.done + batch.length,
      total: tally.total,
      marks: new Map([...tally.marks, ...marks]),
    };
    onProgress(tally);
  }
  return tally;
}
