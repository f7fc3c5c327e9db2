import { z } from "zod";

export const ScopeLevel = ["task", "project", "domain", "global"] as const;
export type ScopeLevel = (typeof ScopeLevel)[number];

/** Where a memory holds: the smallest sufficient scope, wider only when the user says so. */
export const Scope = z.object({
  level: z.enum(ScopeLevel).default("task"),
  domain: z.string().optional(),
  project: z.string().optional(),
  validUntil: z.string().optional(),
  noGeneralize: z.boolean().optional(),
});
export type Scope = z.infer<typeof Scope>;

/**
 * The canonical form of a raw scope, or undefined when it is none: fixed order of fields, because
 * relation ids are digests of it; trimmed texts; nothing empty.
 */
export function normalizeScope(raw: unknown = {}): Scope | undefined {
  const { data } = Scope.safeParse(raw);
  if (!data) return undefined;
  const scope: Scope = { level: data.level };
  for (const field of ["domain", "project", "validUntil"] as const) {
    const text = data[field]?.trim();
    if (text) scope[field] = text;
  }
  if (data.noGeneralize !== undefined) scope.noGeneralize = data.noGeneralize;
  return scope;
}
