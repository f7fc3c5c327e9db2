import { useTheme, type Theme } from "#window/lib";

/** A canvas can't read the theme's variables. `dimc`, the dimensions' colours, and the fonts agree with ui/theme.css. */
export interface CanvasPalette {
  text: string;
  mute: string;
  /** Axes and ticks. */
  stoneS: string;
  accent: string;
  /** The active point of the timeline. */
  info: string;
  dimc: readonly [string, string, string, string];
  font: string;
  mono: string;
  mode: Theme;
}

const SHARED = {
  accent: "#0F87CB",
  font: 'system-ui, "PingFang SC", "Microsoft YaHei UI", "Noto Sans CJK SC", sans-serif',
  mono: 'ui-monospace, Menlo, "Cascadia Mono", Consolas, "Liberation Mono", monospace',
};

export const PALETTES: Record<Theme, CanvasPalette> = {
  dark: {
    ...SHARED,
    text: "#F6F8FF",
    mute: "rgba(185,199,255,0.8)",
    stoneS: "rgba(185,199,255,0.28)",
    info: "#44C8FF",
    dimc: ["#44C8FF", "#79D7A6", "#5867D9", "#E0B25C"],
    mode: "dark",
  },
  light: {
    ...SHARED,
    text: "#111827",
    mute: "rgba(30,41,66,0.8)",
    stoneS: "rgba(107,130,161,0.32)",
    info: "#0B58BF",
    dimc: ["#2F6FB0", "#2E9E6B", "#7A5BC0", "#E8833A"],
    mode: "light",
  },
};

export const useCanvasPalette = (): CanvasPalette => PALETTES[useTheme()[0]];
