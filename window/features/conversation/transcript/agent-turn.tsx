import { useMemo, type KeyboardEvent } from "react";
import type { TranscriptItem } from "#harness";
import { useLocale } from "#window/lib";
import { TurnCitationsContext } from "#window/markdown";
import { CitationPreview } from "../citations/citation-preview.tsx";
import { CitationSources } from "../citations/citation-strip.tsx";
import { EvidenceContext } from "../citations/evidence-lookup.ts";
import { EvidenceMark } from "../citations/evidence-mark.tsx";
import { useTurnCitations } from "../citations/use-turn-citations.ts";
import { isMemoryRead } from "../evidence/turn-evidence.ts";
import { OutputBar } from "../files/output-bar.tsx";
import { AgentItem } from "./agent-item.tsx";
import { foldProcess } from "./folds.ts";
import { isCenteredNotice, isVisibleOutput } from "./groups.ts";
import { AgentMark } from "./marks.tsx";
import { ProcessFold } from "./process-fold.tsx";

/** Three small dots, one after another: the agent is about to say something. */
function ThinkingDots() {
  return (
    <span aria-hidden className="flex h-6 items-center gap-1">
      {[0, 140, 280].map((delay) => (
        <span
          key={delay}
          className="size-1.5 rounded-full bg-hint motion-safe:animate-bounce"
          style={{ animationDelay: `${delay}ms` }}
        />
      ))}
    </span>
  );
}

interface AgentTurnProps {
  items: readonly TranscriptItem[];
  /** The whole run, of which a card may have cut other parts off. */
  run: readonly TranscriptItem[];
  /** Nothing is under way, and the agent hasn't finished. */
  thinking: boolean;
  finished: boolean;
}

function TurnColumn({ items, run, thinking, finished }: AgentTurnProps) {
  useLocale(); // Renders again with the language, for the labels of the folds.
  const { evidence, lookup, webLinks } = useTurnCitations(items, run);
  const citations = useMemo(() => ({ webLinks, Mark: EvidenceMark }), [webLinks]);
  const body = items.filter((item) => !isCenteredNotice(item));
  const firstRead = run.find(isMemoryRead);
  const endsRun = body.includes(run.findLast(isVisibleOutput)!);

  function closeCitation(event: KeyboardEvent) {
    if (event.key !== "Escape" || !lookup.activeId) return;
    event.stopPropagation();
    lookup.onSelect(lookup.activeId);
  }
  return (
    <div className="max-w-190 min-w-0 flex-1 space-y-2.5 pt-1" onKeyDown={closeCitation}>
      <EvidenceContext value={lookup}>
        <TurnCitationsContext value={citations}>
          {foldProcess(body, finished).map((segment) =>
            segment.kind === "fold" ? (
              <ProcessFold
                key={`fold ${segment.id}`}
                fold={segment}
                evidence={segment.process.includes(firstRead!) ? evidence : null}
              />
            ) : (
              <AgentItem
                key={segment.item.id}
                item={segment.item}
                hideReasoning={segment.hideReasoning}
              />
            ),
          )}
        </TurnCitationsContext>
        <CitationSources />
        <CitationPreview />
      </EvidenceContext>
      {finished && endsRun && <OutputBar run={run} />}
      {thinking && <ThinkingDots />}
    </div>
  );
}

/** All that the agent did and said after one request. */
export function AgentTurn(props: AgentTurnProps) {
  const { items, thinking } = props;
  return (
    <>
      {(thinking || items.some(isVisibleOutput)) && (
        <div className="flex gap-3">
          <AgentMark />
          <TurnColumn {...props} />
        </div>
      )}
      {items.filter(isCenteredNotice).map((item) => (
        <AgentItem key={item.id} item={item} />
      ))}
    </>
  );
}
