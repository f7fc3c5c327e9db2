import { useTranslation } from "react-i18next";
import type { ClaimItem, NodeDetail } from "#api";
import { formatDate } from "#window/lib";
import { CardLink, deletedSources, labelText, speakerLabel, type OpenSource } from "#window/memory";
import { SectionLabel } from "#window/ui";

const isOwn = ({ opinionState }: ClaimItem) => opinionState === "self";

/** Who held a view when. Shown only for a view that the user has held. */
export function Evolution({
  detail,
  onOpenSource,
}: {
  detail: NodeDetail;
  onOpenSource: OpenSource;
}) {
  const { t } = useTranslation("graph", { keyPrefix: "graph.growth" });
  if (detail.displayFamily !== "opinion" || !detail.evolution.some(isOwn)) return null;
  const deleted = deletedSources(detail.evidence);
  const periodOf = (claim: ClaimItem) =>
    isOwn(claim)
      ? `${formatDate(claim.validFrom ?? claim.createdAt)} — ${formatDate(claim.validTo) || t("currentStance")}`
      : formatDate(claim.createdAt);
  return (
    <section aria-label={t("evolution")} className="space-y-1.5">
      <SectionLabel className="tracking-wider">{t("evolution")}</SectionLabel>
      {detail.evolution.map((claim) => {
        const { contribId, assertedBy, assertedName, stance, description, sourceId, sourceTitle } =
          claim;
        return (
          <p
            key={contribId}
            className="border-l-2 border-stone-strong pl-2.5 text-[11px] leading-4.5 text-hint wrap-anywhere"
          >
            {[
              speakerLabel(assertedBy, assertedName),
              labelText("stance", stance),
              periodOf(claim),
            ].join(" · ")}
            {description && ` — ${description}`}{" "}
            {sourceId && !deleted.has(sourceId) && (
              <CardLink
                title={sourceTitle || t("why")}
                aria-label={sourceTitle || t("why")}
                onClick={() => onOpenSource(sourceId)}
              >
                ↗
              </CardLink>
            )}
          </p>
        );
      })}
    </section>
  );
}
