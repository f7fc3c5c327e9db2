import type { CSSProperties } from "react";
import type { EntityKind } from "#vocabulary";
import type { Theme } from "#window/lib";
import { classes } from "#window/ui";

/** The stage's own colours, as variables for all that lies in it. */
export const STAGE_COLORS: Record<Theme, CSSProperties & Record<`--${string}`, string>> = {
  dark: {
    "--person": "#44c8ff",
    "--org": "#79d7a6",
    "--project": "#5867d9",
    "--concept": "#e0b25c",
    "--ring": "rgb(108 150 255)",
    "--relation": "#9aa3b0",
    "--dimmed": "#7a8498",
    "--glow": "rgb(15 135 203 / 10%)",
  },
  light: {
    "--person": "#0b58bf",
    "--org": "#3f9e76",
    "--project": "#4e5bd0",
    "--concept": "#a97820",
    "--ring": "rgb(11 88 191)",
    "--relation": "#5f6b7a",
    "--dimmed": "#8793a5",
    "--glow": "rgb(30 72 135 / 8%)",
  },
};

export const ENTITY_COLOR: Record<EntityKind, string> = {
  person: "text-(--person)",
  org: "text-(--org)",
  project: "text-(--project)",
  concept: "text-(--concept)",
};

export function EntityDot({ kind, isLarge = false }: { kind: EntityKind; isLarge?: boolean }) {
  const size = isLarge ? "size-2.5 border-2" : "size-2 border-[1.5px]";
  return (
    <span aria-hidden className={classes("shrink-0 rounded-full", size, ENTITY_COLOR[kind])} />
  );
}
