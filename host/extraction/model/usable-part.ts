import type { z } from "zod";
import { fieldsOf, isObject, listOf } from "#text";

type Path = readonly PropertyKey[];

/**
 * What a schema accepts of a model's answer. Of each item in its lists a wrong field is left out, and the
 * whole item when it can't do without that. An answer comes back as it is when its own fields are wrong,
 * or when more would be lost than is allowed: by default nothing that becomes a memory.
 */
export function usablePart(schema: z.ZodType, answer: unknown, mayLoseFindings = false): unknown {
  const fewest = mayLoseFindings ? Math.min(1, countFindings(answer)) : countFindings(answer);
  for (let part = answer; ;) {
    const issues = schema.safeParse(part).error?.issues ?? [];
    if (issues.length === 0) return countFindings(part) < fewest ? answer : part;
    if (issues.some(({ path }) => path.length < 2)) return answer;
    // One fault of each item at a time, from the last item on: removing one moves those behind it.
    const faults = new Map(issues.map(({ path }) => [path.slice(0, 2).join(), path]));
    part = [...faults.values()].reduceRight(without, part);
  }
}

function countFindings(answer: unknown): number {
  const { assets, memory_events: events, edges } = fieldsOf(answer);
  return listOf(assets).length + listOf(events).length + listOf(edges).length;
}

/** The value without the field at the path; undefined when the path is empty or leads nowhere. */
function without(value: unknown, [step, ...deeper]: Path): unknown {
  if (Array.isArray(value) && typeof step === "number") {
    const kept = without(value[step], deeper);
    return kept === undefined ? value.toSpliced(step, 1) : value.with(step, kept);
  }
  if (!isObject(value) || typeof step !== "string" || value[step] === undefined) return undefined;
  const { [step]: child, ...others } = value;
  const kept = without(child, deeper);
  return kept === undefined ? others : { ...others, [step]: kept };
}
