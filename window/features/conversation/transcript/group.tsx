import { memo } from "react";
import type { IngestItem, TranscriptItem } from "#harness";
import { sourceRef } from "#window/lib";
import { IngestCard } from "#window/records";
import { IngestAttachments } from "../files/attachments.tsx";
import { AgentTurn } from "./agent-turn.tsx";
import { useTranscriptContext } from "./context.ts";
import { splitSteers, type TranscriptGroup } from "./groups.ts";
import { AgentMark } from "./marks.tsx";
import { sameItems } from "./same-items.ts";
import { UserBubble, UserRow } from "./user-row.tsx";

/** What the user gave to the memory, and what becomes of it. */
function IngestGroup({ item }: { item: IngestItem }) {
  const { onOpenSource, onOpenFile } = useTranscriptContext();
  return (
    <>
      <UserBubble>
        {item.note || item.title}
        {item.attachments.length > 0 && <IngestAttachments item={item} />}
      </UserBubble>
      <div className="flex gap-3">
        <AgentMark />
        <div className="min-w-0 flex-1">
          <IngestCard
            item={item}
            onOpenSource={onOpenSource}
            onPreview={(id) => onOpenFile(sourceRef(id))}
          />
        </div>
      </div>
    </>
  );
}

interface GroupProps {
  group: TranscriptGroup;
  run: readonly TranscriptItem[];
  thinking: boolean;
  finished: boolean;
}

const isUnchanged = (a: GroupProps, b: GroupProps) =>
  a.group === b.group &&
  a.thinking === b.thinking &&
  a.finished === b.finished &&
  sameItems(a.run, b.run);

export const Group = memo(function Group({ group, run, ...flags }: GroupProps) {
  const { prompt, ingest, items } = group;
  if (ingest) return <IngestGroup item={ingest} />;
  const { steers, turn } = splitSteers(items);
  return (
    <>
      {prompt && <UserRow item={prompt} />}
      {steers.map((item) => (
        <UserRow key={item.id} item={item} />
      ))}
      <AgentTurn items={turn} run={run === items ? turn : run} {...flags} />
    </>
  );
}, isUnchanged);
