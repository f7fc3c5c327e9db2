/*
 * Draws the same sheet twice, once for each theme. A Sheet sets `data-theme` on its own section,
 * so dark and light stand on one page together. It shows the states and marks first, then one
 * Scene for each key of SCENE, so a scene added to that table appears by itself.
 */
import { useTranslation } from "react-i18next";
import type { Theme } from "#window/lib";
import { EmptyBoxState, KiteState, OfflineState, WorkingState } from "#window/states";
import { AgentIcon, Mascot, ProductIcon, SCENE, SectionLabel, type MascotScene } from "#window/ui";

/**
 * Passed where a handler is needed for the look alone: EmptyBoxState, for one, draws its button
 * only when it is given `onUpload`.
 */
const nothing = () => {};

/**
 * Four figures for each scene: moving and still, at 230 and at 64.
 */
function Scene({ variant }: { variant: MascotScene }) {
  return (
    <figure className="flex flex-col items-center gap-4 pt-14">
      <div className="flex gap-16">
        <Mascot variant={variant} size={230} />
        <Mascot variant={variant} size={230} still />
      </div>
      <div className="flex items-center gap-8">
        <Mascot variant={variant} size={64} />
        <Mascot variant={variant} size={64} still />
        <SectionLabel>{variant}</SectionLabel>
      </div>
    </figure>
  );
}

/**
 * The kite's texts are looked up once and spread into both the full and the compact version.
 * ProductIcon gets the theme as a prop as well.
 */
function Sheet({ theme }: { theme: Theme }) {
  const { t } = useTranslation("agent");
  const kite = { title: t("chat.emptyTitle"), subtitle: t("chat.emptySubtitle") };
  return (
    <section data-theme={theme} className="bg-background p-8 text-ink">
      <div data-sheet="states" className="grid grid-cols-4 place-items-center gap-6 bg-background">
        <KiteState {...kite} />
        <OfflineState onRetry={nothing} />
        <WorkingState />
        <EmptyBoxState onUpload={nothing} />
        <KiteState {...kite} compact />
        <EmptyBoxState noRecords />
        <EmptyBoxState variant="timeline" onUpload={nothing} />
        <div className="flex items-center gap-4">
          <ProductIcon theme={theme} />
          {[56, 26, 18, 14].map((size) => (
            <AgentIcon key={size} provider="kestrilon" size={size} />
          ))}
          <Mascot />
        </div>
      </div>
      <div data-sheet="scenes" className="grid grid-cols-3">
        {(Object.keys(SCENE) as MascotScene[]).map((variant) => (
          <Scene key={variant} variant={variant} />
        ))}
      </div>
    </section>
  );
}

/** Each scene moving and still, large and small; the states; the marks. */
export function PicturesPage() {
  return (
    <>
      <Sheet theme="dark" />
      <Sheet theme="light" />
    </>
  );
}
