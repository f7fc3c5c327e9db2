import { glowSprite, nodeColor } from "./colours.ts";
import { focusFactor, isDeep, isOnScreen, type Frame } from "./frame.ts";
import type { Body } from "./galaxy-model.ts";

/** How far a glow reaches, in radii of its node. */
const GLOW_REACH = 3.4;

/** The ring of a view: the less it is the user's own, the fainter. `core` is in radii. */
const OPINIONS = {
  self: { alpha: 0.95, dash: [], core: 0.35 },
  other: { alpha: 0.65, dash: [3, 3], core: 0.35 },
  unassigned: { alpha: 0.32, dash: [3, 3], core: 0.28 },
};

function fadeOf(frame: Frame, body: Body): number {
  const { node, depth, isNear } = body;
  const far = isDeep(body) ? 0.28 : 0.8;
  const heat = node.kind === "entity" ? 0.3 + 0.7 * node.m : 1;
  return frame.dimAll * focusFactor(frame, body) * (isNear ? 1 : far + (1 - far) * depth) * heat;
}

/** Draws the nodes from far to near: topics as rings, knowledge as glowing discs, views as rings with a core. */
export function drawNodes(context: CanvasRenderingContext2D, frame: Frame): void {
  const { model, palette } = frame;

  function disc({ x, y }: Body, radius: number, color: string, alpha: number): void {
    context.globalAlpha = alpha;
    context.fillStyle = color;
    context.beginPath();
    context.arc(x, y, radius, 0, 2 * Math.PI);
    context.fill();
  }

  function circle(
    { x, y }: Body,
    radius: number,
    color: string,
    alpha: number,
    width: number,
  ): void {
    context.globalAlpha = alpha;
    context.strokeStyle = color;
    context.lineWidth = width;
    context.beginPath();
    context.arc(x, y, radius, 0, 2 * Math.PI);
    context.stroke();
  }

  for (const body of model.bodies) {
    const { node } = body;
    const radius = Math.max(2, body.r);
    const reach = radius * GLOW_REACH;
    if (!isOnScreen(frame, body, reach)) continue;
    const color = nodeColor(node, palette);
    const fade = fadeOf(frame, body);
    if (node.ring) {
      disc(body, radius, color, 0.16 * fade);
      circle(body, radius, color, 0.95 * fade, 2);
    } else if (node.kind === "cognition") {
      const { alpha, dash, core } = OPINIONS[node.opinionState ?? "self"];
      context.setLineDash(dash);
      circle(body, radius, color, alpha * fade, 1.6);
      context.setLineDash([]);
      disc(body, radius * core, color, alpha * fade);
    } else if (node.kind === "entity") {
      circle(body, radius, color, 0.9 * fade, 1.8);
    } else {
      context.globalAlpha = (palette.mode === "light" ? 0.35 : 0.28) * fade;
      context.drawImage(
        glowSprite(color, palette.mode),
        body.x - reach,
        body.y - reach,
        2 * reach,
        2 * reach,
      );
      disc(body, radius, color, 0.95 * fade);
    }
    if (body === model.selected) circle(body, radius * 3.2, color, 0.45, 0.8);
  }
}
