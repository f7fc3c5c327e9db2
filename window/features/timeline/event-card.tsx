import { ChevronLeft } from "lucide-react";
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import type { TimelineDetail, TimelineItem } from "#api";
import {
  CardLink,
  FloatingCard,
  intervalRangeLabel,
  labelText,
  memoryManagementPrompt,
  MemoryPolicyActions,
  memorySources,
  occurredLabel,
  useEventDetail,
} from "#window/memory";
import { classes, LabelChip, NamedIconButton, SectionLabel, Skeleton } from "#window/ui";

/** How many of a memory's records the card offers. */
const SOURCES_SHOWN = 2;

/** The ways from a memory's card to the rest of the workspace. */
export interface EventLinks {
  onOpenSource: (sourceId: string) => void;
  onOpenNode: (nodeId: string) => void;
  onOpenEntity: (nodeId: string) => void;
  onManagePrompt: (text: string) => void;
}

interface EventCardProps {
  /** Shown until the memory's detail is there. */
  item: TimelineItem;
  links: EventLinks;
  onBack: () => void;
  onClose: () => void;
  onForgotten: () => void;
}

/** Who took part, then the nodes that grew out of the memory; each once. */
function relatedOf({ participants }: TimelineItem, detail?: TimelineDetail | null) {
  const all = [
    ...participants.map((node) => ({ ...node, assetClass: "entity" })),
    ...(detail?.derivedAssets ?? []),
  ];
  return [...Map.groupBy(all, ({ nodeId }) => nodeId).values()].map(([first]) => first!);
}

function Fact({ label, children }: { label: string; children: ReactNode }) {
  return (
    <>
      <dt className="text-[11px] text-hint">{label}</dt>
      <dd className="min-w-0 space-y-1 wrap-anywhere">{children}</dd>
    </>
  );
}

/** One memory: its time, its records, what it is related to, and who may recall it. */
export function EventCard({ item, links, onBack, onClose, onForgotten }: EventCardProps) {
  const { t } = useTranslation("memory", { keyPrefix: "memory" });
  const growth = useTranslation("graph", { keyPrefix: "graph.growth" }).t;
  const { data: detail, isPending } = useEventDetail(item.eventId);
  const memory = detail ?? item;
  const { eventId, title, eventType, actionStatus, body } = memory;
  const sources = [...memorySources(detail, t("untitledRecord"))].slice(0, SOURCES_SHOWN);
  const related = relatedOf(memory, detail);
  const markMaterial = () =>
    links.onManagePrompt(
      memoryManagementPrompt(
        { kind: "event", id: eventId, name: title },
        growth("manageMaterialPrompt"),
      ),
    );

  return (
    <FloatingCard label={title} isWaiting={isPending} aboveControls={false} onClose={onClose}>
      <header className="-mt-1.5 -ml-2 flex items-start gap-0.5 pr-6">
        <NamedIconButton icon={ChevronLeft} label={t("backToList")} onClick={onBack} />
        <h2 className="min-w-0 pt-1 text-[14px] leading-5 font-semibold wrap-anywhere">{title}</h2>
      </header>
      <div className="flex flex-wrap gap-1.5">
        <LabelChip
          label={labelText("eventType", eventType)}
          className={classes(eventType === "action" && "border-warning")}
        />
        {actionStatus && actionStatus !== "pending" && (
          <LabelChip label={t(`actionStatuses.${actionStatus}`)} />
        )}
      </div>
      <dl className="grid grid-cols-[auto_1fr] items-baseline gap-x-3 gap-y-2">
        <Fact label={t("time")}>
          {detail?.validFrom ? (
            intervalRangeLabel(detail.validFrom, detail.validTo)
          ) : (
            <span className={classes(!memory.occurredAt && !memory.dueAt && "text-hint")}>
              {occurredLabel(memory)}
            </span>
          )}
        </Fact>
        {sources.length > 0 && (
          <Fact label={t("sources")}>
            {sources.map(([sourceId, name]) => (
              <p key={sourceId}>
                <span className="mr-2">{name}</span>
                <CardLink title={t("openRecord")} onClick={() => links.onOpenSource(sourceId)}>
                  {t("openOriginal")}
                </CardLink>
              </p>
            ))}
          </Fact>
        )}
      </dl>
      {!body && isPending ? (
        <Skeleton className="h-3 w-2/3" />
      ) : (
        <p
          className={classes(
            "leading-5 whitespace-pre-wrap wrap-anywhere",
            body ? "text-paper" : "text-hint",
          )}
        >
          {body || t("noBody")}
        </p>
      )}
      {related.length > 0 && (
        <div className="flex flex-wrap gap-1.5">
          <SectionLabel className="w-full tracking-wider">{t("related")}</SectionLabel>
          {related.map(({ nodeId, name, assetClass }) => (
            <LabelChip
              key={nodeId}
              label={name}
              maxWidth={160}
              onClick={() => links[assetClass === "entity" ? "onOpenEntity" : "onOpenNode"](nodeId)}
            />
          ))}
        </div>
      )}
      {detail && (
        <MemoryPolicyActions
          kind="event"
          id={eventId}
          callPolicy={detail.callPolicy}
          onForgotten={onForgotten}
          onMarkMaterial={markMaterial}
        />
      )}
    </FloatingCard>
  );
}
