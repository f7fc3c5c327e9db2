import { EntityKind, isOneOf } from "#vocabulary";
import { useCanvasPalette } from "#window/canvas";
import { KindDot } from "#window/ui";
import type { EngineNode } from "../engine/items.ts";

export type NodeLook = Pick<EngineNode, "kind" | "dim" | "ring" | "opinionState" | "entityKind">;

/** A node in the shape and colour it has on the canvas; grey without a look, as for events. */
export function NodeDot({ look, size }: { look: NodeLook | undefined; size: 6 | 8 }) {
  const { dimc } = useCanvasPalette();
  const box = { width: size, height: size };
  if (!look) return <span aria-hidden className="shrink-0 rounded-full bg-ink/45" style={box} />;
  const { kind, dim, ring, opinionState, entityKind = "" } = look;
  if (ring)
    return (
      <span
        aria-hidden
        className="shrink-0 rounded-full bg-current/16"
        style={{ ...box, color: dimc[dim], borderWidth: size / 4 }}
      />
    );
  return (
    <KindDot
      kind={kind === "topic" ? "knowledge" : kind}
      dim={dim}
      size={size}
      opinionState={opinionState ?? "self"}
      entityKind={isOneOf(EntityKind, entityKind) ? entityKind : undefined}
    />
  );
}
