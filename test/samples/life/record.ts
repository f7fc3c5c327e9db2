import type { Asset, Event, Relation, Word } from "./answers.ts";

/** What a good model answers when it reads the record. */
interface Reading {
  /** Asked for where the record has no name of its own. */
  title?: string;
  summary: string;
  tags: string[];
  assets: Asset[];
  edges?: Relation[];
  memory_events?: Event[];
  dictionary?: Word[];
}

export type LifeRecord = {
  /** By which tests and the tour ask for the record. */
  key: string;
  daysAgo: number;
  /** Null: the model's answer is useless, and the record fails. */
  reading: Reading | null;
  /** Words of this record that the user explains afterwards, each with the entity that it means. */
  confirms?: Record<string, string>;
} & (
  | { /** Said to the agent, which saves it. */ told: string }
  | { file: string; content: string | Uint8Array }
  | { file: string; svg: string; /** What a model sees in the picture. */ shows: string }
);

/** The calendar day, as an ISO date. */
export function daysBack(days: number): string {
  return Temporal.Now.plainDateISO().subtract({ days }).toString();
}

/** The day as an English text writes it: "12 March 2025". */
export function inEnglish(days: number): string {
  return Temporal.PlainDate.from(daysBack(days)).toLocaleString("en-GB", { dateStyle: "long" });
}

/** The day as a Chinese text writes it: "2025年3月12日". */
export function inChinese(days: number): string {
  return Temporal.PlainDate.from(daysBack(days)).toLocaleString("zh-CN", { dateStyle: "long" });
}
