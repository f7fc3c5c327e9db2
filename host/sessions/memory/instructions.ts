// What users say about saving a text, beside the text itself. The agent reads it too and decides what is saved: these
// rules only stop it where the user has plainly forbidden it. In doubt nothing is forbidden, and no line is left out.

const STOP = "\\s.,;:!?，。；：！？、";

const SAVING = `(?:保存|沉淀|入库|[储儲]?存(?![在放款货量折钱])|[记記](?![得性者忆账仇错混])|[写加放收][进入到][^${STOP}]{0,6}记忆)`;
const FORBIDDEN_ZH =
  `(?:先|暂时)?(?:不[要用必许准]|不需要|[别別勿]|无[需须]|暂不)[再先]?(?:帮我)?(?:把[^${STOP}]{0,20}?)?${SAVING}` +
  // A bare 不 forbids only at the end: 这个不存. Elsewhere it tells of a habit, as in 从来不存现金.
  `|不${SAVING}(?=了|[${STOP}]|$)`;

const TO_MEMORY = "(?:add|put|keep)\\b[^.\\r\\n]{0,30}\\b(?:memory|kestrilon)";
const FORBIDDEN_EN =
  // "I can never remember it" forbids nothing.
  "(?<!\\b(?:i|we|he|she|they|who)(?:['’]\\w+)? (?:(?:can|could|just|really) )?)" +
  "\\b(?:(?:don\\W?t|do not)(?: (?:need|have) to)?|no need to|without|never) " +
  `(?:save|(?:saving|stor(?:e|ing)|keep(?:ing)?|remember) (?:this|that|it|any|my|what)|${TO_MEMORY})\\b`;

/** "Don't save this", in both languages. */
export const FORBIDDEN = new RegExp(`${FORBIDDEN_ZH}|${FORBIDDEN_EN}`, "gi");

/** "Save this": not "I'll save it myself", nor "wait until I say save it". */
export const WANTED = new RegExp(
  `(?<!我[自会来说][^${STOP}]*)(?:保存|[储儲]存|沉淀|入库|[存记記](?:[下进入到住着]|一下|起来))` +
    "|(?:^|[\\r\\n.,;:!?，。；：！？]|\\b(?:please|pls|and|so|but|just|then|yes|ok|can you|could you)\\b)\\s*" +
    `(?:save|store|remember|${TO_MEMORY})\\b`,
  "i",
);

/** Whether a first line only asks to save what follows: not "Please remember Ada's sizes:", nor the heading "Store:". */
export const onlyAsks = (line: string): boolean =>
  /存|记[住下一进到]|沉淀|整理后|(?:save|store|remember) /i.test(line) &&
  /^(?:[请把将存的后到进入里]|帮我|麻烦|保存|沉淀|记忆|记[住下]?来?|整理|一下|下面|以下|这[些段]|内容|资料|要点|please|save|store|remember|this|these|the|following|\s)+[:：]$/i.test(
    line,
  );

const SKIPPING = new RegExp(
  `^(?:请?只回复|(?:(?:上面)?[这本][句条行段][话字]?|以上指令)(?:${FORBIDDEN_ZH}))`,
);

/** Whether a last paragraph only says not to save itself, or how to answer. */
export const asksToSkip = (paragraph: string): boolean =>
  paragraph.length <= 40 && !paragraph.includes("\n") && SKIPPING.test(paragraph);
