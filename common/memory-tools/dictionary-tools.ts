/*
 * Describes to a model how to look up the user's own words and how to propose a new one. Both
 * contracts are plain data: `satisfies` checks their shape while `as const` keeps literal names
 * and tiers for type inference. A proposal ends as "pending" and affects lookups only after the
 * user confirms it.
 */
import { z } from "zod";
import {
  DictionaryEntryType,
  DictionaryReferentKind,
  REFERENT_KIND_DESCRIPTION,
} from "#vocabulary";
import { id, type MemoryToolContract } from "./contract.ts";
import { DictionaryEntryView } from "./views.ts";

export const dictionary_lookup = {
  name: "dictionary_lookup",
  title: "查用户词典",
  description:
    "查一个词、缩写或别名在某个范围内指向哪个已确认的节点，例如投资研究里的某个缩写指一项财务比率，某个昵称指一个人的全名。用户使用自己的简称、代号或昵称时先查这里；换同义词检索仍然落空时也来查。",
  input: z.object({
    term: id,
    scopeDomain: z.string().optional().describe("只查这个领域；不填则查所有范围。"),
  }),
  output: z.object({ entries: z.array(DictionaryEntryView) }),
  access: "read",
  shows: null,
} as const satisfies MemoryToolContract;

/**
 * Only `term` and `entryType` must be passed; parsing fills the other five fields, so code working
 * on the parsed input never meets `undefined`. An unknown target is therefore an explicit null.
 */
export const dictionary_propose = {
  name: "dictionary_propose",
  title: "提议词典映射",
  description:
    "为用户自己的用词提议一条词典映射。这个词必须出自用户的话或材料原文，不能取自生成的摘要或标题。先判断它指的是哪一类事物；没有可靠的目标就留空，由用户来填。提议不会立即生效：它进入待确认队列，用户在词典卡片上确认之后，才会影响检索和实体复用。",
  input: z.object({
    term: id,
    entryType: z
      .enum(DictionaryEntryType)
      .describe(
        "term：在该范围内指向某个节点的专有说法；abbr：缩写，展开为全称；alias：同一个人或事物的另一个名字。",
      ),
    referentKind: z
      .enum(DictionaryReferentKind)
      .default("unknown")
      .describe(REFERENT_KIND_DESCRIPTION),
    scopeDomain: z.string().default("").describe("在哪个领域内这样用；空字符串表示处处适用。"),
    targetNodeId: z
      .string()
      .nullable()
      .default(null)
      .describe("所指的节点；还没有对应节点时留空。"),
    exampleSpan: z
      .string()
      .default("")
      .describe("用户原话中出现这个词的片段，会显示在确认卡片上。"),
    confirmedFrom: z.string().nullable().default(null).describe("引出这条提议的记录 id。"),
  }),
  output: z.object({ entryId: z.string(), status: z.literal("pending") }),
  access: "write",
} as const satisfies MemoryToolContract;
