/*
 * Lists the sources that a turn's texts cite, as a wrapping row of buttons that folds to a
 * measured height. The lookup's numbers are narrowed to the turn's own citations, and nothing is
 * drawn when none remain. The list then loads details for its memory sources and lets a measuring
 * hook tell how many items fit, which decides what is hidden and whether the total becomes a
 * toggle.
 */
import { ChevronDown, FileText, Globe } from "lucide-react";
import { memo, useState } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "#window/ui";
import { citationSourceCanSelect, type CitationSource } from "./citation-sources.ts";
import { useCardOpener, useEvidenceLookup } from "./evidence-lookup.ts";
import {
  citationSourceLabel,
  citationSourceTitle,
  useCitationSourceMeta,
  type CitationMeta,
} from "./source-labels.ts";
import { useTwoRows } from "./use-two-rows.ts";

interface Entry {
  number: number;
  source: CitationSource;
}

interface EntryCellProps extends Entry {
  meta: CitationMeta | undefined;
  hidden: boolean;
}

function EntryCell({ number, source, meta, hidden }: EntryCellProps) {
  const { t } = useTranslation("agent");
  const Icon = source.kind === "web" ? Globe : FileText;
  // An empty title counts as missing here, so the next fallback is taken.
  const title = meta?.title || citationSourceTitle(source) || t("evidence.source");
  const label = citationSourceLabel(source, meta) ?? t("evidence.source");
  return (
    // A hidden entry keeps its place, so that the rows stay as they were measured.
    <li className={`flex max-w-[min(220px,100%)] ${hidden ? "invisible" : ""}`}>
      <button
        {...useCardOpener(source.id)}
        disabled={!citationSourceCanSelect(source)}
        title={source.kind === "web" ? `${title}\n${source.url}` : title}
        aria-label={t("evidence.sourceLabel", { number, title: label })}
        className="group focus-ring flex min-w-0 items-center gap-1.5 rounded-sm [--ring-offset:-2px] enabled:cursor-pointer enabled:hover:text-ink aria-expanded:text-accent"
      >
        <span className="font-mono text-[10px] group-enabled:text-accent">[{number}]</span>
        <Icon size={11} strokeWidth={1.8} aria-hidden className="shrink-0" />
        <span className="truncate">{label}</span>
      </button>
    </li>
  );
}

function Strip({ entries }: { entries: readonly Entry[] }) {
  const { t } = useTranslation("agent");
  const [isExpanded, setIsExpanded] = useState(false);
  // A set, because several quotes may come from one source, whose details are then asked for once.
  // Refs without a source id add nothing.
  const sourceIds = new Set(
    entries.flatMap(({ source }) => (source.kind === "memory" ? (source.ref.sourceId ?? []) : [])),
  );
  const meta = useCitationSourceMeta([...sourceIds]);
  const { container, count, height } = useTwoRows();
  // The total is itself the first item of the list, hence the one added. With 5 entries there are
  // 6 items, so a count of 4 overflows.
  const overflows = count < entries.length + 1;
  // Folded, the list hides entries from the count on: with a count of 4, the total and the entries
  // at index 0 to 2 stay visible, and index 3 and up are hidden. The toggle depends on the
  // overflow alone, so it remains while expanded to fold the list again.
  const isCut = overflows && !isExpanded;
  const total = t("evidence.allSources", { count: entries.length });
  return (
    <nav aria-label={t("evidence.citations")} className="pt-1 text-[11.5px] text-hint">
      <ul
        ref={container}
        className="flex flex-wrap gap-x-4 gap-y-1.5 overflow-hidden"
        style={isCut ? { height } : undefined}
      >
        <li className="flex items-center">
          {overflows ? (
            <Button
              variant="text-ink"
              size="inline"
              className="gap-1 text-[11.5px]"
              title={t(isExpanded ? "evidence.collapseSources" : "evidence.expandSources")}
              aria-expanded={isExpanded}
              onClick={() => setIsExpanded(!isExpanded)}
            >
              {total}
              <ChevronDown
                size={11}
                className={`transition-transform ${isExpanded ? "rotate-180" : ""}`}
              />
            </Button>
          ) : (
            total
          )}
        </li>
        {entries.map((entry, index) => (
          <EntryCell
            key={entry.source.id}
            {...entry}
            meta={
              entry.source.kind === "memory" ? meta.get(entry.source.ref.sourceId ?? "") : undefined
            }
            hidden={isCut && index + 1 >= count}
          />
        ))}
      </ul>
    </nav>
  );
}

/** Lists what an answer cites, under the numbers of its marks. */
export const CitationSources = memo(function CitationSources() {
  const { sources, numbers, cited } = useEvidenceLookup();
  // Entries follow the order of the numbers map and keep their numbers, so the list can have gaps:
  // if this turn cites only the first and third of three citations, it shows [1] and [3]. An id
  // without a source is left out.
  const entries = [...numbers].flatMap(([id, number]) => {
    const source = sources.get(id);
    return source && cited.includes(id) ? [{ number, source }] : [];
  });
  return entries.length > 0 && <Strip entries={entries} />;
});
