import { inUsersLanguage, type AgentEngine } from "#engine";
import { messages } from "#language";
import { pipelineMessages } from "#records";
import { messageOf, oneLine } from "#text";

const IMAGE_DESCRIBE_PROMPT = `把这张图片的全部内容写成中文文字,供以后整理记忆时使用。
1. 先用一句话说明它是什么:照片、截图、白板、文档扫描件、图表、海报等。
2. 逐字抄下图上每一处看得清的文字,保留原来的语言、换行和列表层级;表格写成 Markdown 表格。
3. 再描述画面:人物(有几个、在做什么、彼此什么关系,不要猜名字)、物品、场景、能看出时间的线索,以及图表的主要数据点。
4. 只写图上看得到的,不猜测、不评价,不写开场白和结束语。`;

export type ImageOutcome =
  | { ok: true; text: string }
  /** `unsupported`: another model may be able to see the image. */
  | { ok: false; error: string; unsupported: boolean };

/** Has a model write out what an image shows. */
export async function describeImage(
  engine: AgentEngine,
  image: Uint8Array,
  mediaType: string,
  signal?: AbortSignal,
): Promise<ImageOutcome> {
  const texts = messages(pipelineMessages);
  if (!engine.config.vision || !engine.describeImage) {
    return { ok: false, error: texts.visionUnsupported, unsupported: true };
  }
  try {
    const input = { image, mediaType, prompt: inUsersLanguage(IMAGE_DESCRIBE_PROMPT), signal };
    const { text } = await engine.describeImage(input);
    if (text.trim()) return { ok: true, text };
    return { ok: false, error: texts.noImageDescription, unsupported: false };
  } catch (error) {
    const message = messageOf(error);
    const unsupported = looksUnsupported(message);
    const say = unsupported ? texts.visionUnsupportedWith : texts.describeFailed;
    return { ok: false, error: say(message), unsupported };
  }
}

/** Each vendor words its refusal of images differently. */
function looksUnsupported(message: string): boolean {
  return /image|vision|visual|multi-?modal|不支持|unsupported|not support/i.test(message);
}

/** The text that stands for an image in its record; the chunks are filed under the heading. */
export function imageBody(fileName: string | undefined, description: string): string {
  const name = oneLine(fileName ?? "");
  return `# 图片${name && `:${name}`}\n\n${description.trim()}`;
}
