import type { ToolItem } from "#harness";
import { isObject } from "#text";
import { resultOf, textIn, toolBaseName, type Fields } from "#window/chats";
import { i18n } from "#window/lib";

const fieldsIn = (value: unknown): Fields => (isObject(value) ? value : {});

/** An option that differs from its default, in words; an unknown value stays as it is. */
function optionText(
  option: "scope" | "purpose",
  value: unknown,
  usual: string,
): string | undefined {
  const chosen = textIn(value);
  if (!chosen || chosen === usual) return undefined;
  const words: Record<string, string> = i18n.t(`agent:evidence.${option}`, { returnObjects: true });
  return textIn(words[chosen]) ?? chosen;
}

function recallDetail({ query, scope, purpose }: Fields, { count, hits, meta }: Fields): string {
  const { t } = i18n;
  const found = typeof count === "number" ? count : Array.isArray(hits) ? hits.length : null;
  const { status, coverage } = fieldsIn(meta);
  const { unfinishedSourcesInScope: unfinished } = fieldsIn(coverage);
  return [
    textIn(query) && t("agent:evidence.query", { query }),
    optionText("scope", scope, "all"),
    optionText("purpose", purpose, "background"),
    found !== null &&
      (found > 0 ? t("agent:evidence.hits", { count: found }) : t("agent:evidence.noHits")),
    status === "truncated" && t("agent:evidence.truncated"),
    typeof unfinished === "number" &&
      unfinished > 0 &&
      t("agent:evidence.unfinished", { count: unfinished }),
  ]
    .filter(Boolean)
    .join(" · ");
}

const summary = (tool: "recall" | "getNode" | "getEvent" | "getChunk", ...details: unknown[]) => ({
  label: i18n.t(`agent:evidence.${tool}`),
  detail: details.map(textIn).find(Boolean) ?? "",
});

/** A call that reads the memory, in the user's words; null for every other tool. */
export function memoryToolSummary(item: ToolItem): { label: string; detail: string } | null {
  const input = fieldsIn(item.input);
  const result = () => resultOf(item).data ?? {};
  switch (toolBaseName(item.name)) {
    case "recall":
      return summary("recall", recallDetail(input, result()));
    case "get_node":
      return summary("getNode", fieldsIn(result()["node"])["name"], input["nodeId"]);
    case "get_event":
      return summary("getEvent", fieldsIn(result()["event"])["title"], input["eventId"]);
    case "get_chunk":
      return summary("getChunk", result()["sourceTitle"], input["chunkId"]);
    default:
      return null;
  }
}
