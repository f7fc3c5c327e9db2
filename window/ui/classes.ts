import { extendTailwindMerge } from "tailwind-merge";

const merge = extendTailwindMerge({
  extend: { theme: { radius: ["card"], shadow: ["raised"], "inset-shadow": ["chosen"] } },
});

/** Joins classes; where two conflict, the later one wins. */
export function classes(...names: (string | false | null | undefined)[]): string {
  return merge(names);
}
