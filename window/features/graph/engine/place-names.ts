import { clamp, overlap, type Box } from "#window/canvas";
import { isDeep, isOnScreen, LARGE_RADIUS, type Frame } from "./frame.ts";
import type { Body } from "./galaxy-model.ts";
import type { EngineNode } from "./items.ts";
import { LabelGrid } from "./label-grid.ts";

/** Weight and size of the names of each level, and of subtitles. */
const LVFONT = ["700 15px", "600 14px", "500 12px", "500 11px"];
export const SUBTITLE_FONT = "500 10px";
export const LABEL_LINE_HEIGHT = 14;
/** The most characters in one of a broken name's two lines. */
const LINE_LENGTH = 11;
/** A node counts as on screen up to this many pixels outside the canvas. */
export const VIEW_MARGIN = 40;
/** How many small, deep nodes get a name at zoom 1. */
const LEAF_LABEL_BUDGET = 18;
/** Names fade out between these distances from the canvas's top, where the top bar lies. */
const TOP_GUARD = 74;
const TOP_LIMIT = 44;

type Measure = (font: string, text: string) => number;

export interface Name {
  body: Body;
  lines: string[];
  font: string;
  /** The middle of the lines, and the baseline of the first. */
  x: number;
  y: number;
  /** The baseline of its subtitle, if there is room for one. */
  subtitleY?: number | undefined;
  /** Less than 1 near the canvas's top. */
  topFade: number;
  /** It collides with a more important name, but matters too much to be dropped. */
  isDimmed: boolean;
}

const zoomedLabelBudget = (base: number, zoom: number) =>
  Math.min(400, Math.round(base * Math.max(1, zoom)));

/** Wide characters: each takes the room of two letters, and a line may break between any two of them. */
const WIDE =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\p{Emoji_Presentation}\u3000-\u303f\uff00-\uffef]/u;
/** No line begins with the first, or ends with the second. */
const CLOSING = /[\p{Pe}\p{Pf}\p{Po}]/u;
const OPENING = /[\p{Ps}\p{Pi}]/u;

const lengthOf = (character: string) => (WIDE.test(character) ? 1 : 0.5);

function canBreakBefore(characters: readonly string[], at: number): boolean {
  const [last, next] = [characters[at - 1]!, characters[at]!];
  if (next === " " || last === " ") return next === " ";
  return (WIDE.test(last) || WIDE.test(next)) && !CLOSING.test(next) && !OPENING.test(last);
}

/** Breaks a long name in two, nearest to its middle, and cuts it. */
function breakName(name: string): string[] {
  const characters = Array.from(name);
  // How long the name is before each character, and at its end.
  const lengths = [0];
  for (const character of characters) lengths.push(lengths.at(-1)! + lengthOf(character));
  const length = lengths.at(-1)!;
  if (length <= LINE_LENGTH + 1) return [name];

  const wanted = Math.min(LINE_LENGTH, length / 2);
  // A line may be two letters longer or shorter to end with a comma.
  const distance = (at: number) =>
    Math.abs(lengths[at]! - wanted) - (CLOSING.test(characters[at - 1]!) ? 2 : 0);
  const fitting = characters.flatMap((_, at) => (at && lengths[at]! <= LINE_LENGTH ? [at] : []));
  const places = fitting.filter((at) => canBreakBefore(characters, at));
  const end = (places.length ? places : fitting).reduce((best, at) =>
    distance(at) <= distance(best) ? at : best,
  );
  const start = characters[end] === " " ? end + 1 : end;
  const isWhole = length - lengths[start]! <= LINE_LENGTH;
  const room = lengths[start]! + LINE_LENGTH - 1;
  const rest = characters.slice(
    start,
    isWhole ? undefined : lengths.findLastIndex((at) => at <= room),
  );
  const second = rest.join("");
  return [characters.slice(0, end).join(""), isWhole ? second : `${second.trimEnd()}…`];
}

/** Names are asked for at every frame. */
const brokenNames = new Map<string, string[]>();
const KEPT_NAMES = 20_000;

/** The lines of a name. That of a topic or of the selected node is never broken. */
export function labelLines(
  { name, lv }: Pick<EngineNode, "name" | "lv">,
  isSelected: boolean,
): string[] {
  if (lv < 2 || isSelected) return [name];
  const known = brokenNames.get(name);
  if (known) return known;
  if (brokenNames.size >= KEPT_NAMES) brokenNames.clear();
  const lines = breakName(name);
  brokenNames.set(name, lines);
  return lines;
}

const nearFirst = (a: Body, b: Body) => Number(b.isNear) - Number(a.isNear);

/** The nodes that may compete for a name, the most important first. */
function labelCandidates(frame: Frame): Body[] {
  const { bodies, selected } = frame.model;
  const certain: Body[] = [];
  const others: Body[] = [];
  for (const body of bodies)
    if (isOnScreen(frame, body, VIEW_MARGIN))
      (body === selected || body.r >= LARGE_RADIUS ? certain : others).push(body);
  const room = Math.max(0, zoomedLabelBudget(frame.labelBudget, frame.zoom) - certain.length);
  if (room && others.length > room)
    others.sort(
      (a, b) => nearFirst(a, b) || a.node.lv - b.node.lv || b.node.m - a.node.m || b.z - a.z,
    );
  return [...certain, ...others.slice(0, room)].toSorted(
    (a, b) =>
      Number(b === selected) - Number(a === selected) ||
      a.node.lv - b.node.lv ||
      nearFirst(a, b) ||
      b.z - a.z,
  );
}

const boxAround = (x: number, width: number, top: number, bottom: number): Box => ({
  left: x - width / 2,
  right: x + width / 2,
  top,
  bottom,
});

/** The middle of a member's name: another name that reaches so far runs into its letters. */
const coreOf = ({ left, right, top, bottom }: Box): Box =>
  boxAround((left + right) / 2, Math.max(2, right - left - 40), top + 9, bottom - 9);

/** A name stands above its node. A topic's or the selected one's moves below when it has no room there; a neighbour's only into free room. */
function spotOf(frame: Frame, body: Body, grid: LabelGrid, measure: Measure) {
  const isSelected = body === frame.model.selected;
  const font = `${LVFONT[body.node.lv]} ${frame.palette.font}`;
  const lines = labelLines(body.node, isSelected);
  const width = Math.max(...lines.map((line) => measure(font, line))) + (isDeep(body) ? 20 : 12);
  if (body.x < 0 || body.x > frame.width || width + 8 > frame.width) return null;
  const x = clamp(body.x, width / 2 + 4, frame.width - width / 2 - 4);
  const extra = (lines.length - 1) * LABEL_LINE_HEIGHT;
  const at = (y: number, isAbove: boolean) => ({
    lines,
    font,
    x,
    y,
    isAbove,
    box: boxAround(x, width, y - 16, y + 4 + extra),
  });
  const radius = Math.max(2, body.r);
  const above = at(body.y - radius - 10 - extra, true);
  if (above.box.top >= TOP_GUARD && !grid.hits(above.box)) return above;
  const below = at(body.y + radius + 18, false);
  const moves = !isDeep(body) || isSelected || (body.isNear && !grid.hits(below.box));
  return moves ? below : above;
}

/** Takes the room under a node for its subtitle; gives its baseline, or nothing when there is no room. */
function placeSubtitle(
  frame: Frame,
  body: Body,
  x: number,
  grid: LabelGrid,
  measure: Measure,
): number | undefined {
  const text = body.node.compositionLabel;
  if (!text) return undefined;
  const y = body.y + Math.max(2, body.r) + 15;
  const box = boxAround(
    x,
    measure(`${SUBTITLE_FONT} ${frame.palette.font}`, text) + 8,
    y - 11,
    y + 4,
  );
  if (box.top < TOP_GUARD || box.left < 0 || box.right > frame.width || grid.hits(box))
    return undefined;
  grid.add(box);
  return y;
}

/** The names of a frame, the most important first, and how many were given up because they collide. */
export function placeNames(frame: Frame, measure: Measure): { names: Name[]; dropped: number } {
  const { reserved } = frame;
  const grid = new LabelGrid();
  if (reserved) grid.add(reserved);
  const dimmed = new LabelGrid();
  const names: Name[] = [];
  let dropped = 0;
  let leafBudget = zoomedLabelBudget(LEAF_LABEL_BUDGET, frame.zoom);
  for (const body of frame.noLabels ? [] : labelCandidates(frame)) {
    const isMinor = isDeep(body) && !body.isNear;
    const isLimited = isMinor && body.r < LARGE_RADIUS;
    if (isLimited && (leafBudget <= 0 || (body.back ?? 0) >= 0.99)) continue;
    const spot = spotOf(frame, body, grid, measure);
    if (!spot || spot.box.top <= TOP_LIMIT) continue;
    const { lines, font, x, y, box, isAbove } = spot;
    const isDimmed = grid.hits(box);
    const isIllegible =
      isDimmed &&
      isDeep(body) &&
      body !== frame.model.selected &&
      [grid, dimmed].some((taken) => taken.hits(coreOf(box)));
    if (isDimmed && (isMinor || isIllegible || (reserved && overlap(box, reserved)))) {
      dropped++;
      continue;
    }
    (isDimmed ? dimmed : grid).add(box);
    const subtitleY = isAbove ? placeSubtitle(frame, body, x, grid, measure) : undefined;
    const topFade = Math.min(1, (box.top - TOP_LIMIT) / (TOP_GUARD - TOP_LIMIT));
    names.push({ body, lines, font, x, y, subtitleY, topFade, isDimmed });
    if (isLimited && !body.isAtBack) leafBudget--;
  }
  return { names, dropped };
}
