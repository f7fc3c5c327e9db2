import { useMemo } from "react";
import type { ToolItem, TranscriptItem } from "#harness";
import { citationNumbers } from "#window/markdown";
import { useSameItems } from "../transcript/same-items.ts";
import { citationSources, citationWebLinks } from "./citation-sources.ts";
import type { EvidenceLookup } from "./evidence-lookup.ts";
import { evidenceOfRun } from "./turn-evidence.ts";

/** What a turn read and how its answer cites it. Changes only when one of them does, not with every word. */
export function useTurnEvidence(items: readonly TranscriptItem[]) {
  const tools = useSameItems(items.filter((item): item is ToolItem => item.kind === "tool"));
  const { sources, webLinks } = useMemo(() => {
    const sources = citationSources(tools, evidenceOfRun(tools).refs);
    return { sources, webLinks: citationWebLinks(sources) };
  }, [tools]);

  const texts = items.flatMap((item) => (item.kind === "assistant" ? [item.text] : []));
  const cited = useSameItems([...citationNumbers(texts, webLinks).keys()]);
  const lookup = useMemo<EvidenceLookup>(
    () => ({ sources, numbers: new Map(cited.map((id, index) => [id, index + 1])) }),
    [sources, cited],
  );
  return { lookup, webLinks };
}
