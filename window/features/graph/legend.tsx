/*
 * Renders a legend with one block per kind of node: a heading with a plain dot, then a row for
 * each dimension with that dimension's dot and name. All text comes from the `graph` translations,
 * and the element ignores the pointer, so clicks and drags reach what lies beneath it.
 */
import type { Ref } from "react";
import { useTranslation } from "react-i18next";
import { KindDot } from "#window/ui";

/**
 * The order here sets both the order of the blocks and that of the names in the accessible label.
 */
const GROUPS = ["knowledge", "cognition"] as const;
/**
 * These index the `dimNames` array of each kind, so a locale needs four names per kind, in this
 * order.
 */
const DIMENSIONS = [0, 1, 2, 3] as const;

/** What the shapes and colours of the nodes mean. It stands above a composer that would cover it, and leaves a very narrow stage to the galaxy. */
export function GraphLegend({ ref }: { ref: Ref<HTMLDivElement> }) {
  const { t } = useTranslation("graph", { keyPrefix: "graph" });
  return (
    <div
      ref={ref}
      role="group"
      aria-label={GROUPS.map((group) => t(`legendGroups.${group}`)).join(" · ")}
      className="pointer-events-none absolute bottom-28 left-9 -m-3 max-w-51 space-y-3 rounded-[14px] bg-background p-3 text-[11px] shadow-[0_0_8px_4px_var(--background)] @max-[800px]:bottom-[calc(var(--composer-h,118px)+42px)] @max-[460px]:hidden"
    >
      {GROUPS.map((kind) => {
        const size = kind === "cognition" ? 8 : 7;
        return (
          <div key={kind} className="space-y-0.5 *:flex *:items-center *:gap-2">
            <p className="font-medium">
              <KindDot kind={kind} size={size} className="text-ink/85" />
              {t(`legendGroups.${kind}`)}
            </p>
            {DIMENSIONS.map((dim) => (
              <p key={dim} className="pl-3.5 text-hint">
                <KindDot kind={kind} dim={dim} size={size} />
                {t(`dimNames.${kind}`, { returnObjects: true })[dim]}
              </p>
            ))}
          </div>
        );
      })}
    </div>
  );
}
