import { withSimplifiedWords } from "#text";

/** What the user did with somebody else's view in a conversation. */
export const SIGNAL_KINDS = [
  "discussion",
  "execution",
  "positive_reference",
  "opposition",
] as const;
export type SignalKind = (typeof SIGNAL_KINDS)[number];

const ENDORSED = "(?:认同|认可|赞同|采用|执行|实践|正面引用|支持)";

/** Words of others, questions and plans: not what the user says and does. */
const NOT_SAID = new RegExp(
  [
    "```|~~~",
    "^\\s*>",
    "[?？]",
    "转述|摘录|引用如下|以下引用|原文说|文中写道|文章里写|作者表示|作者认为|别人说|他说|她说|你说",
    "假如|如果|假设|要是|比如|例如|准备|计划|打算|将会|也许|可能",
    `[“「『"']\\s*(?:我们?|本人).{0,100}${ENDORSED}`,
    `\\b(?:if|suppose|for example|maybe|perhaps|might|would|will|plan(?:ning)? to|going to|according to)\\b`,
    `\\b(?:you|he|she|they|author|article|book) (?:say|said|write|wrote|think|thought|claim)`,
    `[“"]\\s*(?:I|we)\\b`,
  ].join("|"),
  "im",
);
const NEGATED = new RegExp(
  [
    "不认同|不认可|不赞同|不同意|不再|没采用|没有采用|未执行|并非|从未|不代表|不意味着",
    `(?:不要?|没|未|无|别).{0,8}${ENDORSED}`,
    "没有?(?:什么|啥)?[用效]|无[用效]|不(?:好|管|中)用|不(?:再)?使用|停止|停用|放弃|弃用",
    "\\b(?:not|never|no longer|nothing|disagree|stopped|gave up|given up|useless)\\b|n['’]t\\b",
  ].join("|"),
  "i",
);
const CARRIED_OUT =
  /(?:已经|实际|一直|持续|正在|我已).{0,25}(?:执行|实践|采用|落实|使用|照做|按)|我们?.{0,20}(?:照做了|执行了|采用了|实践了)|\b(?:I|we)(?:['’]ve| have)(?: already| been| now){0,2} (?:adopted|applied|applying|followed|following|used|using|practi[cs]ed|practi[cs]ing)\b/i;
const REFERRED_TO =
  /认同|认可|赞同|采纳|受益|有效|有用|正面引用|支持这个|好用|\b(?:agree|useful|helpful|helps|helped|works|worked)\b/i;

/** Whether the user's own words say in the first person that they carry out or value a view. */
export function directional({ kind, userQuote }: { kind: SignalKind; userQuote: string }): boolean {
  const said = withSimplifiedWords(userQuote);
  if (!/我|本人|\b(?:I|we|me|us)\b/i.test(said) || NOT_SAID.test(said) || NEGATED.test(said)) {
    return false;
  }
  if (kind === "execution") return CARRIED_OUT.test(said);
  return kind === "positive_reference" && REFERRED_TO.test(said);
}
