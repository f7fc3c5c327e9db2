import { useEffect, useRef } from "react";
import {
  ApiError,
  errorText,
  i18n,
  resetLibraryQueries,
  useIsSwitchingProfile,
  wipeAllMemory,
} from "#window/lib";
import { prompt, toast, useChange } from "#window/ui";
import { askAboutLibrary } from "./ask-about-library.ts";
import { stopImportsForErase } from "./import/cli-import.ts";
import { wipeWordMatches } from "./wipe-word.ts";

export interface Erase {
  /** Asks for the word, and erases when it is right. */
  start: () => void;
  isErasing: boolean;
  /** Another library is being opened. */
  isBlocked: boolean;
}

interface EraseListeners {
  onWiped: () => void;
  onClose: () => void;
}

/** Whether the user confirms it for the library that was open when the question came. */
async function isEraseConfirmed(): Promise<boolean> {
  const t = i18n.getFixedT(null, "settings", "shell");
  const typed = await askAboutLibrary((signal) =>
    prompt({
      title: t("wipeTitle"),
      description: t("wipeDesc"),
      placeholder: t("wipePlaceholder"),
      confirmText: t("wipeConfirm"),
      tone: "danger",
      signal,
    }),
  );
  if (typed === null) return false;
  if (wipeWordMatches(typed, t("wipeWord"))) return true;
  toast(t("wipeCancelled"));
  return false;
}

/** After these failures the memory is gone all the same, or may be. */
const mayBeErased = (error: unknown) =>
  error instanceof ApiError && (error.isNetwork || error.code === "wipe_compact_failed");

/** Erasing all memory, from the question to the window's own forgetting. */
export function useErase(listeners: EraseListeners): Erase {
  // An erase takes its time: it tells those who listen at its end.
  const latest = useRef(listeners);
  useEffect(() => void (latest.current = listeners));

  function forget(): void {
    latest.current.onWiped();
    void resetLibraryQueries();
  }

  const wipe = useChange(
    async () => {
      stopImportsForErase();
      const counts = await wipeAllMemory();
      forget();
      latest.current.onClose();
      toast(i18n.t("settings:shell.wiped", counts), "success", 5000);
    },
    (error) => {
      if (mayBeErased(error)) {
        window.kestrilon.clearHttpCache().catch(() => {});
        forget();
      }
      toast(errorText(error), "error", 6000);
    },
  );
  const question = useChange(async () => {
    if (await isEraseConfirmed()) wipe.mutate();
  });

  const isBlocked = useIsSwitchingProfile();
  return {
    start() {
      if (!wipe.isPending && !isBlocked) question.mutate();
    },
    isErasing: wipe.isPending,
    isBlocked,
  };
}
