/*
 * Turns the data of a graph run into translated text: the question before it, its progress, its
 * result and its errors. Nothing here keeps state or shows anything; callers such as
 * `graph-link.ts` pass the texts on to dialogs and toasts.
 */
import type { GraphLinkPreview, GraphLinkResult } from "#api";
import { ApiError, errorText, i18n } from "#window/lib";
import type { ToastTone } from "#window/ui";

export interface LinkOutcome {
  text: string;
  tone: ToastTone;
}

/** The names that are the same in every language. */
const PROVIDERS: Record<string, string> = {
  kestrilon: "Kestrilon",
  claude: "Claude Code",
  codex: "Codex",
  deepseek: "DeepSeek",
  anthropic: "Anthropic",
  openai: "OpenAI",
  google: "Google",
  xai: "xAI",
  moonshotai: "Moonshot",
  "moonshotai-cn": "Moonshot",
  minimax: "MiniMax",
  "minimax-cn": "MiniMax",
};

/**
 * Keys given to the returned function are relative to `graphLink`; the progress texts lie outside
 * that prefix and use `i18n.t` with full keys.
 */
export const linkTexts = () => i18n.getFixedT(null, "graph", "graphLink");

/**
 * A translated name wins over the fixed one, and an id found in neither is shown as it is.
 */
function providerText(provider: string): string {
  const translated: Record<string, string> = linkTexts()("providers", { returnObjects: true });
  return translated[provider] ?? PROVIDERS[provider] ?? provider;
}

/** Says how many nodes would go to which model; one of the user's own servers has the name they gave it. */
export function linkConfirmCopy(
  { analyzed, engineKind, provider, model }: GraphLinkPreview,
  endpoints: readonly { id: string; name: string }[],
) {
  const t = linkTexts();
  const own = endpoints.find(({ id }) => id === provider);
  const engine = t(engineKind === "cli" ? "confirmModelCli" : "confirmModelApi", {
    provider: own?.name ?? providerText(provider),
    model,
  });
  return {
    title: t("confirmTitle"),
    description: t("confirmBody", { count: analyzed, model: engine }),
    confirmText: t("confirmText"),
  };
}

export function linkResultCopy({
  analyzed,
  clusters,
  assigned,
  linked,
  retired,
  error,
}: GraphLinkResult): LinkOutcome {
  const t = linkTexts();
  const topicCount = clusters.created + clusters.reused;
  // Reused topics are no change: with 3 reused and all else 0 the sum is 0 and the tone is `info`.
  const hasChanged = clusters.created + assigned + linked + retired > 0;

  function summary(): string {
    // "Nothing changed" needs at least one topic, all of them skipped, and no error. With 3 reused
    // and 0 skipped, or after an error, it says that no new links were found.
    if (!hasChanged)
      return t(
        !error && topicCount > 0 && clusters.skipped >= topicCount
          ? "nothingChanged"
          : "noNewLinks",
      );
    const counts = {
      nodes: t("nodeCount", { count: analyzed }),
      topics: t("topicCount", { count: topicCount }),
    };
    // `retired` also counts dissolved topics, so by itself it says nothing about links.
    if (!linked) return t("organizedNoLinks", counts);
    const links = t("linkCount", { count: linked });
    return t("organized", {
      ...counts,
      links,
      retired: retired ? t("retiredSuffix", { count: retired }) : "",
    });
  }

  // An error decides the tone even when links were made, but the summary still tells what was
  // done.
  if (error) return { text: t("partial", { text: summary(), error }), tone: "error" };
  return { text: summary(), tone: hasChanged ? "success" : "info" };
}

export function linkErrorCopy(error: unknown): string {
  const t = linkTexts();
  // Only an `ApiError` is checked for the codes below; anything else that was thrown gets the
  // general text.
  if (!(error instanceof ApiError)) return errorText(error);
  if (error.code === "graph_link_running") return t("running");
  if (error.code === "engine_unavailable") return t("engineUnavailable");
  if (error.code === "graph_link_preview_changed") return t("previewChanged");
  return error.isNetwork ? t("network") : errorText(error);
}

/**
 * Null means that no progress has arrived yet in this run. The check is for null itself, so 0
 * still reads as a percentage.
 */
export const linkProgressText = (percent: number | null): string =>
  percent === null
    ? i18n.t("graph:graph.running")
    : i18n.t("graph:graph.runningPercent", { percent });
