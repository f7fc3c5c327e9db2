/*
 * Asks before a large import, carries it out and reports on it. The page calls `isImportWanted`
 * first and then `run`, which feeds `progress` during the work, refreshes the affected queries and
 * shows the tally as a toast. `run` also returns the tally, from which the caller marks the
 * sessions.
 */
import { useEffect, useRef, useState } from "react";
import { formatWordCount, i18n, invalidateAfterIngest, queryClient, queryKeys } from "#window/lib";
import type { DefaultModel } from "#window/models";
import { confirm, toast } from "#window/ui";
import { runCliImport, type ImportTally } from "./cli-import.ts";
import { charsOf, type Picks } from "./picks.ts";

/** The user is asked before an import of more sessions or characters than these. */
const UNASKED = { sessions: 50, chars: 1_000_000 };

/**
 * Called anew for each text, so it follows the language in use at that moment.
 */
const text = () => i18n.getFixedT(null, "settings", "importPage");

function cleanerSentence(cleaner: DefaultModel): string {
  const t = text();
  if (cleaner.status === "ok")
    return t("cleanerOk", { provider: cleaner.provider, model: cleaner.model });
  return t(cleaner.status === "loading" ? "cleanerLoading" : "cleanerNone");
}

export async function isImportWanted(picks: Picks, cleaner: DefaultModel): Promise<boolean> {
  const t = text();
  const chars = charsOf(picks);
  // Both limits are inclusive: 50 sessions with 1,000,000 characters start unasked, while one more
  // of either brings up the question.
  if (picks.size <= UNASKED.sessions && chars <= UNASKED.chars) return true;
  return confirm({
    tone: "primary",
    title: t("confirmTitle", { count: picks.size }),
    description: t("confirmDesc", {
      words: formatWordCount(chars),
      cleaner: cleanerSentence(cleaner),
    }),
    confirmText: t("confirmOk"),
  });
}

function tellTally({ imported, duplicates, rejected }: ImportTally): void {
  const t = text();
  // Zero duplicates or rejections drop out of the line, but the imported count is named even when
  // it is 0.
  const parts = [
    t("tallyImported", { count: imported }),
    duplicates && t("tallyDuplicates", { count: duplicates }),
    rejected && t("tallyRejected", { count: rejected }),
  ];
  toast(parts.filter(Boolean).join(" · "), rejected ? "error" : "success", 6000);
}

/** One import at a time. It goes on when the user leaves the page, but then leads them nowhere. */
export function useImport(profileId: string, onImported: () => void) {
  const [progress, setProgress] = useState<Pick<ImportTally, "done" | "total"> | null>(null);
  const [result, setResult] = useState<ImportTally | null>(null);
  const stop = useRef<AbortController>(null);
  // A ref, because `run` reads it after its awaits, when a state value from its closure would be
  // out of date.
  const isShown = useRef(true);
  useEffect(() => () => void (isShown.current = false), []);

  // Asks for the current profile on every call, since it can change while a run is under way.
  const isOpen = async () => (await window.kestrilon.profiles.list()).currentId === profileId;

  async function run(picks: Picks): Promise<ImportTally> {
    // An aborted signal stays aborted, so each run needs its own controller.
    stop.current = new AbortController();
    setResult(null);
    setProgress({ done: 0, total: picks.size });
    const items = [...picks.values()].map(({ kind, path }) => ({ kind, path }));
    const tally = await runCliImport(items, setProgress, stop.current.signal, isOpen);
    setProgress(null);
    setResult(tally);
    invalidateAfterIngest(queryClient);
    void queryClient.invalidateQueries({ queryKey: queryKeys.sourceActivity() });
    tellTally(tally);
    if (tally.imported > 0 && isShown.current) onImported();
    return tally;
  }
  return { progress, result, run, stop: () => stop.current?.abort() };
}
