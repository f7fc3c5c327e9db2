import { ArrowDown } from "lucide-react";
import { useLayoutEffect, useMemo, useRef, useState, type ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { TranscriptItem } from "#harness";
import { useStore } from "#window/lib";
import { classes, ComposerFade, GlassIconButton, InfiniteSentinel, keepFocus } from "#window/ui";
import { AgentTurn } from "./agent-turn.tsx";
import { Group } from "./group.tsx";
import { groupId, GrowingGroups, isBusy, runItemsOf } from "./groups.ts";
import { ReadingPlace } from "./reading-place.ts";
import { useRecentGroups } from "./use-recent-groups.ts";

interface TranscriptProps {
  items: readonly TranscriptItem[];
  running: boolean;
  /** Stands in place of a chat that says nothing. */
  empty: ReactNode;
}

/** A chat from its last turns upwards, always at its newest words unless the user looks back. */
export function Transcript({ items, running, empty }: TranscriptProps) {
  const { t } = useTranslation("agent");
  const thinking = running && !items.some(isBusy);
  const [growing] = useState(() => new GrowingGroups());
  const groups = useMemo(() => growing.of(items), [growing, items]);
  const { recent, hasOlder, ahead, showOlder } = useRecentGroups(groups);
  const hidden = groups.length - recent.length;
  const atWork = running && groups.findLast(({ ingest }) => !ingest);
  const isEmpty = !groups.length && !thinking;

  const view = useRef<HTMLDivElement>(null);
  const end = useRef<HTMLDivElement>(null);
  const [place] = useState(() => new ReadingPlace());
  const isAway = useStore(place.isAway);
  useLayoutEffect(() => place.attach(view.current!, end.current!), [place]);
  useLayoutEffect(() => place.drawn(items.at(-1), thinking));
  return (
    <div className="relative min-h-0 flex-1">
      <div
        ref={view}
        // The scroll padding keeps what takes the focus clear of the header and the composer.
        className={classes(
          "h-full scroll-pt-6 scroll-pb-[calc(var(--composer-h,96px)+82px)] [scrollbar-gutter:stable_both-edges]",
          isEmpty ? "overflow-y-hidden" : "overflow-y-auto",
        )}
        onScroll={place.scrolled}
        onClick={place.pressed}
      >
        <div className="mx-auto flex min-h-full w-column flex-col pt-6">
          {hasOlder && (
            <InfiniteSentinel
              key={groupId(recent[0]!)}
              enabled
              rootMargin={ahead}
              onVisible={() => {
                place.hold();
                showOlder();
              }}
            />
          )}
          {isEmpty && empty}
          {recent.map((group, index) => (
            <section key={groupId(group)} className="space-y-4 pb-7 contain-layout">
              <Group
                group={group}
                run={runItemsOf(groups, hidden + index)}
                finished={group !== atWork}
                thinking={thinking && index === recent.length - 1}
              />
            </section>
          ))}
          {!groups.length && thinking && (
            <AgentTurn items={[]} run={[]} thinking finished={false} />
          )}
          <div ref={end} className="h-[calc(var(--composer-h,96px)+58px)] shrink-0" />
        </div>
      </div>
      <div className="pointer-events-none absolute inset-x-0 top-0 mx-auto h-5 w-column bg-linear-to-b from-background to-transparent" />
      <ComposerFade />
      {isAway && (
        <GlassIconButton
          size="control"
          title={t("chat.jumpBottom")}
          aria-label={t("chat.jumpBottom")}
          className="absolute bottom-[calc(var(--composer-h,96px)+48px)] left-1/2 -translate-x-1/2 shadow-raised"
          onMouseDown={keepFocus}
          onClick={place.jumpToEnd}
        >
          <ArrowDown size={15} />
        </GlassIconButton>
      )}
    </div>
  );
}
