import { statSync } from "node:fs";
import { z } from "zod";
import { readLines } from "../files/read-lines.ts";
import { defineTool, failure } from "../runtime/tool.ts";
import { MAX_OUTPUT_BYTES, MAX_OUTPUT_LINES } from "../runtime/truncate.ts";
import { pathField } from "./fields.ts";

// Both leave room for the note on what follows, which would otherwise be cut off.
const MAX_BYTES = MAX_OUTPUT_BYTES - 512;
const MAX_LINES = MAX_OUTPUT_LINES - 2;

export const readTool = defineTool({
  name: "read",
  description:
    "读一个文本文件的内容(不带行号)。默认最多 2000 行或 64KB,先到为准;大文件用 offset 和 limit 分段读。改文件之前必须先用它读过。不支持图片和其他非文本文件。",
  input: z.object({
    path: pathField,
    offset: z.int().min(1).optional().describe("从第几行开始读(1 起)"),
    limit: z.int().min(1).optional().describe("最多读多少行"),
  }),
  access: "read",
  concurrency: "parallel",
  async execute({ path: asked, offset = 1, limit = Infinity }, { fs, signal }) {
    const { path } = fs.resolve(asked);
    const name = fs.display(path);
    const stats = statSync(path, { throwIfNoEntry: false });
    if (!stats) return failure(`文件不存在:${name}`);
    if (stats.isDirectory()) {
      return failure(`${name} 是目录,不是文件;列目录用 glob 或 bash ls`);
    }
    // Devices and pipes have no end.
    if (!stats.isFile()) return failure(`${name} 不是普通文件,read 不支持`);
    const found = await readLines(path, {
      first: offset,
      most: Math.min(limit, MAX_LINES),
      maxBytes: MAX_BYTES,
      signal,
    });
    if (!found) return failure(`${name} 不是文本文件(含二进制内容),read 不支持`);
    fs.observe(path, stats);

    const { lines, total } = found;
    if (offset > total) return failure(`offset ${offset} 超出文件末尾(共 ${total} 行)`);
    const text = lines.join("\n");
    const next = offset + lines.length;
    if (next > total) return { output: text };
    const note = `[显示第 ${offset}-${next - 1} 行,共 ${total} 行;继续读用 offset=${next}]`;
    return { output: `${text}\n\n${note}` };
  },
});
