import { useMemo } from "react";
import type { TranscriptItem } from "#harness";
import { TurnCitationsContext } from "#window/markdown";
import { CitationSources } from "../evidence/citation-strip.tsx";
import { EvidenceContext } from "../evidence/evidence-lookup.ts";
import { EvidenceMark } from "../evidence/evidence-mark.tsx";
import { useTurnEvidence } from "../evidence/use-turn-evidence.ts";
import { AgentItem } from "./agent-item.tsx";
import { isCenteredNotice, isVisibleOutput } from "./groups.ts";
import { AgentMark } from "./marks.tsx";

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
  /** Nothing is under way, and the agent hasn't finished. */
  thinking: boolean;
}

/** All that the agent did and said after one request. */
export function AgentTurn({ items, thinking }: AgentTurnProps) {
  const notices = items.filter(isCenteredNotice);
  const body = items.filter((item) => !isCenteredNotice(item));
  const { lookup, webLinks } = useTurnEvidence(body);
  const citations = useMemo(() => ({ webLinks, Mark: EvidenceMark }), [webLinks]);
  const isVisible = thinking || items.some(isVisibleOutput);
  return (
    <>
      {isVisible && (
        <div className="flex gap-3">
          <AgentMark />
          <div className="max-w-190 min-w-0 flex-1 space-y-2.5 pt-0.5">
            <EvidenceContext value={lookup}>
              <TurnCitationsContext value={citations}>
                {body.map((item) => (
                  <AgentItem key={item.id} item={item} />
                ))}
              </TurnCitationsContext>
              <CitationSources />
            </EvidenceContext>
            {thinking && <ThinkingDots />}
          </div>
        </div>
      )}
      {notices.map((item) => (
        <AgentItem key={item.id} item={item} />
      ))}
    </>
  );
}
