// How users tell an agent what to do with the material in the same message.

const INSTRUCTION_VERB =
  /保存|沉淀|记住|记下|记录|存进|存入|存到|收进|入库|概括|总结|整理|归纳|分析|翻译|改写|润色|\b(?:save|store|remember|summari[sz]e)\b/i;
const INSTRUCTION_CUE =
  /请|帮我|帮忙|麻烦|把|将|给我|^(?:保存|沉淀|记住|记下|存|整理|概括|总结)|^(?:please|save|store|summari[sz]e|remember)\b/i;
const TRAILING_INSTRUCTION =
  /(?:这句|这条|这行|这段话|本句|以上指令|上面这句)[^。\r\n]{0,6}(?:不要|别|不用|无需|无须|不必)|(?:只|直接)回复|^(?:发送后|发完)/;

const isInstruction = (text: string) => INSTRUCTION_CUE.test(text) && INSTRUCTION_VERB.test(text);

/** Whether a first line only says what to do with what follows. */
export const introducesMaterial = (line: string): boolean =>
  line.length <= 40 && /[:：]$/.test(line) && isInstruction(line);

/** Whether a last paragraph only says what to leave out, or how to answer. */
export const asksToSkip = (paragraph: string): boolean =>
  paragraph !== "" &&
  paragraph.length <= 40 &&
  !paragraph.includes("\n") &&
  TRAILING_INSTRUCTION.test(paragraph);

export const looksLikeInstruction = (paragraph: string): boolean =>
  paragraph.length <= 80 && (isInstruction(paragraph) || TRAILING_INSTRUCTION.test(paragraph));

const NEGATOR = "(?:不要|别|不用|不必|无需|无须|不需要|请勿|勿|先别|暂时不要|暂不|不)";
const FILLER = "(?:再|先)?(?:帮我)?(?:把[^\\r\\n,，.。;；!！?？]{0,20}?)?";
const SAVE_VERB =
  "(?:保存|存(?![在款货量折])|沉淀|记下|记住|记录|记进|记到|记(?![得性者忆账])|写进记忆|写入记忆|收进|入库)";
const ENGLISH =
  "\\b(?:don['’]t|dont|do not|never|no need to|without)\\s+(?:save|saving|store|storing|remember|memori[sz]e|keep)\\b";

/** "Don't save this", in both languages. */
export const NEGATED_SAVE = new RegExp(`${NEGATOR}${FILLER}${SAVE_VERB}|${ENGLISH}`, "i");

export const AFFIRMED_SAVE =
  /沉淀|保存|存进|存入|存到|存下|存起来|存一下|记下|记住|记进|记到|记录下|写进记忆|写入记忆|收进记忆|入库|\b(?:save|store|add|put|keep)\b[^.\r\n]{0,30}\b(?:memory|kestrilon)\b|remember (?:this|that|it)|\bmemori[sz]e\b/i;
