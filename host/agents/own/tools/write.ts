/*
 * Writes one whole file for the model. The asked path is resolved and checked first, and every
 * later step uses that result. The file's freshness then decides: an existing file that was never
 * read, or that changed since, ends in a failure before any folder or file is written.
 */
import { isUtf8 } from "node:buffer";
import { mkdir, readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { z } from "zod";
import { escalationFields, refineEscalation } from "../policy/escalation.ts";
import { defineTool, failure } from "../runtime/tool.ts";
import { lineCount, notUtf8, pathField } from "./fields.ts";

export const writeTool = defineTool({
  name: "write",
  description:
    "把完整内容写进一个文件:新建,或者整个替换;缺的上级目录会自动建好。工作目录(和临时目录)内直接写,别处要用户审批。覆盖已有文件之前必须先 read 过它;只改一部分用 edit。",
  input: z
    .object({
      path: pathField,
      content: z.string().describe("完整的文件内容"),
      ...escalationFields,
    })
    .superRefine(refineEscalation),
  access: "write",
  paths: ({ path }) => [path],
  async execute({ path: asked, content }, { fs, sandbox }) {
    const path = fs.assertWritable(asked, sandbox.mode);
    const name = fs.display(path);
    const freshness = fs.freshness(path);
    if (freshness === "unseen") {
      return failure(`${name} 已存在但你还没读过它:先 read 再覆盖,或者用 edit 做局部修改`);
    }
    if (freshness === "changed") {
      return failure(`${name} 在你读过之后被改动了:重新 read 再决定怎么写`);
    }
    // The replacement characters that "read" has shown must not overwrite what it could not decode.
    if (content.includes("\ufffd") && freshness === "fresh" && !isUtf8(await readFile(path))) {
      return failure(notUtf8(name));
    }
    await mkdir(dirname(path), { recursive: true });
    await fs.replace(path, content);
    // `freshness` was taken before the write, so "missing" still means that this call created the
    // file.
    const done = freshness === "missing" ? "已创建" : "已覆盖";
    const size = `${Buffer.byteLength(content)} 字节,${lineCount(content)} 行`;
    return { output: `${done} ${name}(${size})` };
  },
});
