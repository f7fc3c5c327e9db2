/*
 * Lists the received meetings and opens one at a time to show its versions. The polled list drives
 * everything: it names the revisions of each meeting, and Detail puts them in its query key, so a
 * changed revision in the list leads to a new fetch of the detail. Messages from the review of a
 * pending version travel up through onNotice and are held by PlovikMeetings, above the detail that
 * raised them.
 */
import { useQuery } from "@tanstack/react-query";
import { ChevronRight } from "lucide-react";
import { useState } from "react";
import { useTranslation } from "react-i18next";
import { plovikMeetingRoutes, type PlovikMeetingDetail, type PlovikMeetingListItem } from "#api";
import { api, formatDateTime, queryKeys, useFailure } from "#window/lib";
import { Button, classes, Section } from "#window/ui";
import { CARD, Failure, Hint } from "../page-parts.tsx";
import { PendingReview } from "./pending-review.tsx";
import { Fold, Snapshot } from "./snapshot.tsx";

const POLL_MS = 10_000;

interface MeetingsProps {
  profileId: string;
  onOpenSource: (sourceId: string) => void;
}

export function PlovikMeetings({ profileId, onOpenSource }: MeetingsProps) {
  const { t } = useTranslation("settings", { keyPrefix: "plovik" });
  // One id, so opening a row closes the one that was open; pressing the open row sets null.
  const [openId, setOpenId] = useState<string | null>(null);
  // Kept here because the review that raised it goes away once its pending version is gone. The
  // sourceId ties the text to its meeting, and a later notice replaces it.
  const [notice, setNotice] = useState<{ sourceId: string; text: string } | null>(null);
  const list = useQuery({
    queryKey: [...queryKeys.plovikMeetings(), profileId],
    queryFn: ({ signal }) => api(plovikMeetingRoutes.list, { signal }),
    refetchInterval: POLL_MS,
    staleTime: 0,
  });
  const items = list.data?.items;
  // The list and the failure are drawn independently, so meetings that were loaded before stay in
  // view above a failed poll.
  const failure = useFailure(list);

  return (
    <Section title={t("received")} hint={t("receivedHint")}>
      {!items && !failure && <Hint>{t("loading")}</Hint>}
      {failure && <Failure>{t("error")}</Failure>}
      {items?.length === 0 && (
        <div className="rounded-card border border-dashed border-stone-strong p-5 text-center">
          <Hint>{t("empty")}</Hint>
        </div>
      )}
      <ul aria-label={t("received")} className="space-y-2.5">
        {items?.map((item) => {
          // The source id is the key of the row, the mark of the open one and what onOpenSource
          // receives, so it must be unique in the list.
          const { sourceId } = item;
          const isOpen = sourceId === openId;
          return (
            <li key={sourceId} className={CARD}>
              <Row
                item={item}
                isOpen={isOpen}
                onPress={() => setOpenId(isOpen ? null : sourceId)}
              />
              {isOpen && (
                <div className="space-y-4 border-t border-stone p-4">
                  <Button size="sm" variant="outline" onClick={() => onOpenSource(sourceId)}>
                    {t("viewRecord")}
                  </Button>
                  {notice?.sourceId === sourceId && (
                    <p role="status" className="text-[12px] leading-5 text-accent-strong">
                      {notice.text}
                    </p>
                  )}
                  <Detail
                    item={item}
                    profileId={profileId}
                    onNotice={(text) => setNotice({ sourceId, text })}
                  />
                </div>
              )}
            </li>
          );
        })}
      </ul>
    </Section>
  );
}

function Row(props: { item: PlovikMeetingListItem; isOpen: boolean; onPress: () => void }) {
  const { t } = useTranslation("settings", { keyPrefix: "plovik" });
  // A missing or empty title gives way to the meeting id. A status other than current is drawn as
  // pending.
  const { item, isOpen, onPress } = props;
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={onPress}
      className="focus-ring flex w-full cursor-pointer items-center gap-3 rounded-card px-4 py-3 text-left hover:bg-ink/4"
    >
      <span className="min-w-0 flex-1">
        <span className="block truncate text-[13px] font-medium">
          {item.title || item.meetingId}
        </span>
        <span className="text-[11px] text-hint tabular-nums">
          {formatDateTime(item.recordedAt)}
        </span>
      </span>
      {item.status === "current" ? (
        <span className="text-[11px] text-hint">{t("current")}</span>
      ) : (
        <span className="rounded-full bg-accent/15 px-2.5 py-1 text-[11px]">{t("pending")}</span>
      )}
      <ChevronRight
        size={14}
        aria-hidden
        className={classes("shrink-0 text-hint transition-transform", isOpen && "rotate-90")}
      />
    </button>
  );
}

interface DetailProps {
  item: PlovikMeetingListItem;
  profileId: string;
  onNotice: (text: string) => void;
}

function Detail({ item, profileId, onNotice }: DetailProps) {
  // Mounted only while its row is open, so a closed meeting fetches no detail.
  const { t } = useTranslation("settings", { keyPrefix: "plovik" });
  const { sourceId, activeRevision, materialsRevision, pendingRevision } = item;
  // It holds up to three transcripts, so it is fetched again only when the list names other ones.
  const revisions = [activeRevision, materialsRevision, pendingRevision];
  const detail = useQuery<PlovikMeetingDetail>({
    queryKey: [...queryKeys.plovikMeeting(sourceId), profileId, ...revisions],
    queryFn: ({ signal }) => api(plovikMeetingRoutes.detail, { params: { sourceId }, signal }),
    // The former detail stays on screen while the new revisions load, so the open row does not
    // fall back to the loading text.
    placeholderData: (before) => before,
    // Polling runs only after a failure, every ten seconds until a fetch succeeds; otherwise this
    // is false and the list alone triggers fetches.
    refetchInterval: ({ state }) => state.status === "error" && POLL_MS,
    staleTime: Infinity,
    gcTime: 0,
  });
  const { data } = detail;
  const failure = useFailure(detail);
  // Data goes before failure: with something to show, a failed fetch does not replace it.
  if (!data) return failure ? <Failure>{t("error")}</Failure> : <Hint>{t("loading")}</Hint>;

  const { active, materials, pending } = data;
  // The materials get a fold of their own only if no other snapshot shows them. With active r1,
  // pending r3 and materials r2 the fold appears; with materials r1 or r3 it does not. Without a
  // pending version only the active one is compared.
  const hasOwnMaterials = ![active.revision, pending?.revision].includes(materials.revision);
  // The key gives each pending revision a new review, so nothing entered for one version carries
  // over to the next.
  return (
    <>
      {pending && (
        <PendingReview
          key={pending.revision}
          item={item}
          active={active}
          pending={pending}
          onNotice={onNotice}
        />
      )}
      <Snapshot snapshot={active} title={t("activeVersion")} />
      {hasOwnMaterials && (
        <Fold title={t("materialsVersion")}>
          <Snapshot snapshot={materials} title={t("materialsVersion")} />
        </Fold>
      )}
      {pending && (
        <Fold title={t("pendingVersion")}>
          <Snapshot snapshot={pending} title={t("pendingVersion")} />
        </Fold>
      )}
    </>
  );
}
