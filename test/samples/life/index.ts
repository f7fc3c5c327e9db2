// Three years of Lin Xia (林夏), a designer who learns pottery in Bristol, goes home to Hangzhou and
// makes teaware there. Everybody and everything in it is invented.
import { CHINESE_FILES } from "./files-chinese.ts";
import { ENGLISH_FILES } from "./files-english.ts";
import { PICTURES } from "./pictures.ts";
import type { LifeRecord } from "./record.ts";
import { TOLD_IN_CHINESE } from "./told-chinese.ts";
import { TOLD_IN_ENGLISH } from "./told-english.ts";

export { pictureOf } from "./pictures.ts";
export { daysBack, type LifeRecord } from "./record.ts";

const RECORDS = [
  ...TOLD_IN_ENGLISH,
  ...TOLD_IN_CHINESE,
  ...ENGLISH_FILES,
  ...CHINESE_FILES,
  ...PICTURES,
] as const;

export type RecordKey = (typeof RECORDS)[number]["key"];

/** The oldest first. */
export const LIFE: readonly LifeRecord[] = RECORDS.toSorted((a, b) => b.daysAgo - a.daysAgo);

/** What the model calls the two topics; the memories of each hold its keyword. */
export const TOPICS = [
  {
    keyword: "kiln",
    name: "Firing the kiln",
    description: "Loading, temperatures and what they do to a glaze.",
  },
  { keyword: "茶", name: "制茶与泡茶", description: "茶的采制、保存和冲泡，以及器物对茶的影响。" },
];
