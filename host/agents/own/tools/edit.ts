import { readFile } from "node:fs/promises";
import { z } from "zod";
import { escalationFields, refineEscalation } from "../policy/escalation.ts";
import { defineTool, failure } from "../runtime/tool.ts";
import { lineCount, notUtf8, pathField } from "./fields.ts";

export const editTool = defineTool({
  name: "edit",
  description:
    "在一个文件里做一处精确替换:oldText 必须与文件原文逐字一致(含空白和缩进),并且在文件里唯一;不唯一就多带几行上下文。必须先 read 过这个文件。工作目录内直接改,别处要用户审批。",
  input: z
    .object({
      path: pathField,
      oldText: z.string().min(1).describe("要替换掉的原文,必须唯一"),
      newText: z.string().describe("替换成的新文本"),
      ...escalationFields,
    })
    .superRefine(refineEscalation),
  access: "write",
  paths: ({ path }) => [path],
  async execute({ path: asked, oldText, newText }, { fs, sandbox }) {
    const path = fs.assertWritable(asked, sandbox.mode);
    const name = fs.display(path);
    const freshness = fs.freshness(path);
    if (freshness === "missing") return failure(`文件不存在:${name}(新建文件用 write)`);
    if (freshness === "unseen") return failure(`${name} 还没读过:先 read 再 edit`);
    if (freshness === "changed") {
      return failure(`${name} 在你读过之后被改动了:重新 read 再 edit`);
    }
    const text = decode(await readFile(path));
    // Written back, bytes of another encoding would be lost for good.
    if (text === null) {
      return failure(notUtf8(name));
    }

    const old = withLineFeeds(oldText);
    const [before = "", ...rest] = withLineFeeds(text).split(old);
    if (rest.length === 0) {
      return failure(
        `在 ${name} 里没找到 oldText。它必须与原文逐字一致(含空白);先 read 确认原文再试`,
      );
    }
    if (rest.length > 1) {
      return failure(`oldText 在 ${name} 里出现了 ${rest.length} 次,不唯一;多带几行上下文让它唯一`);
    }
    const start = positionIn(text, before.length);
    const end = positionIn(text, before.length + old.length);
    const replacement = withLineFeeds(newText).replaceAll("\n", lineEnd(text, start, end));
    await fs.replace(path, text.slice(0, start) + replacement + text.slice(end));
    const change = `${lineCount(oldText)} 行 → ${lineCount(newText)} 行`;
    return { output: `已修改 ${name}:第 ${before.split("\n").length} 行起,${change}` };
  },
});

/** The text of UTF-8 bytes, its byte-order mark included; null for other bytes. */
function decode(bytes: Uint8Array): string | null {
  try {
    return new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    return null;
  }
}

const withLineFeeds = (text: string) => text.replaceAll("\r\n", "\n");

/** Maps an index in the text whose line ends are all "\n" to the index in the text itself. */
function positionIn(text: string, position: number): number {
  let at = position;
  for (let i = text.indexOf("\r\n"); i >= 0 && i < at; i = text.indexOf("\r\n", i + 2)) at++;
  return at;
}

/** The line end of a stretch of the text, or of the whole text when the stretch is a single line. */
function lineEnd(text: string, start: number, end: number): "\n" | "\r\n" {
  const stretch = text.slice(start, end);
  return (stretch.includes("\n") ? stretch : text).includes("\r\n") ? "\r\n" : "\n";
}
