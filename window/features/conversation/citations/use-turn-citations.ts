import { useCallback, useId, useMemo, useRef, useState } from "react";
import type { ToolItem, TranscriptItem } from "#harness";
import { citationNumbers } from "#window/markdown";
import { evidenceOfRun } from "../evidence/turn-evidence.ts";
import { useTranscriptContext } from "../transcript/context.ts";
import { useSameItems } from "../transcript/same-items.ts";
import { citationSources, citationWebLinks } from "./citation-sources.ts";
import type { EvidenceLookup } from "./evidence-lookup.ts";
import type { CitationCheck } from "./load-citation.ts";

/** Which citation's card is open. Closing it gives the focus back to where it was. */
function useSelection() {
  const [activeId, setActiveId] = useState<string | null>(null);
  const opener = useRef<Element | null>(null);
  const onSelect = useCallback(
    (id: string) => {
      const isClosing = id === activeId;
      if (!isClosing) opener.current = document.activeElement;
      else if (opener.current instanceof HTMLElement) opener.current.focus({ preventScroll: true });
      setActiveId(isClosing ? null : id);
    },
    [activeId],
  );
  return { activeId, onSelect };
}

/** What the cards found out. Whether a citation is restricted is asked anew when the chat's switch changes. */
function useStatuses(allowSoftOnly: boolean) {
  const [statuses, setStatuses] = useState<ReadonlyMap<string, CitationCheck>>(new Map());
  const [checkedWith, setCheckedWith] = useState(allowSoftOnly);
  if (checkedWith !== allowSoftOnly) {
    setCheckedWith(allowSoftOnly);
    setStatuses(new Map([...statuses].filter(([, status]) => status !== "restricted")));
  }
  const onStatus = useCallback(
    (id: string, status: CitationCheck) =>
      setStatuses((known) => (known.get(id) === status ? known : new Map(known).set(id, status))),
    [],
  );
  return { statuses, onStatus };
}

const textsOf = (items: readonly TranscriptItem[]) =>
  items.flatMap((item) => (item.kind === "assistant" ? [item.text] : []));

/**
 * What a run read and how its answers cite it. `items` are the part of the run that is drawn as one turn.
 * The result changes when the evidence or the citations do, not with every word.
 */
export function useTurnCitations(items: readonly TranscriptItem[], run: readonly TranscriptItem[]) {
  const tools = useSameItems(run.filter((item): item is ToolItem => item.kind === "tool"));
  const { evidence, sources, webLinks } = useMemo(() => {
    const evidence = evidenceOfRun(tools);
    const sources = citationSources(tools, evidence.refs);
    return { evidence, sources, webLinks: citationWebLinks(sources) };
  }, [tools]);

  const citedIn = (part: readonly TranscriptItem[]) => [
    ...citationNumbers(textsOf(part), webLinks).keys(),
  ];
  const numbered = useSameItems(citedIn(run));
  const cited = useSameItems(items === run ? numbered : citedIn(items));
  const numbers = useMemo(() => new Map(numbered.map((id, index) => [id, index + 1])), [numbered]);

  const previewId = useId();
  const { activeId, onSelect } = useSelection();
  const { statuses, onStatus } = useStatuses(useTranscriptContext().allowSoftOnly);
  const lookup = useMemo<EvidenceLookup>(
    () => ({ sources, numbers, cited, previewId, activeId, onSelect, statuses, onStatus }),
    [sources, numbers, cited, previewId, activeId, onSelect, statuses, onStatus],
  );
  return { evidence, lookup, webLinks };
}
