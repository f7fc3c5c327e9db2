import { relative, sep } from "node:path";
import { z } from "zod";
import { globPattern } from "../files/glob-pattern.ts";
import { defineTool, failure, type ToolDefinition } from "../runtime/tool.ts";
import { search, type Ripgrep } from "./ripgrep.ts";

const MAX_FILES = 1000;

export function globTool(rg: Ripgrep): ToolDefinition {
  return defineTool({
    name: "glob",
    description: `按 glob 模式找文件,返回相对工作目录的路径,最近修改的在前,最多 ${MAX_FILES} 个。例:"**/*.ts"、"src/**/*.md"、"*.json"。遵守 .gitignore。`,
    input: z.object({
      pattern: z.string().min(1).describe('glob 模式,如 "**/*.ts"'),
      path: z.string().optional().describe("搜索的根目录;默认工作目录"),
    }),
    access: "read",
    concurrency: "parallel",
    async execute({ pattern, path: asked = "." }, context) {
      const { fs } = context;
      const isMatch = globPattern(pattern);
      const root = fs.resolve(asked).path;
      const args = ["--files", "--sortr=modified", "--glob=!**/.git", "--", root];
      const found = await search(rg, "glob", args, context);
      if ("error" in found) return failure(found.error);

      const files = found.output
        .split("\n")
        .filter((file) => file && isMatch(relative(root, file).split(sep).join("/")));
      if (files.length === 0) {
        const elsewhere = /^(?:\/|~|\.\.|[a-z]:)/i.test(pattern)
          ? ";模式只和根目录下的相对路径比较,别处的目录用 path 给出"
          : "";
        const note = found.cut ? ";目录太大,只扫了一部分" : elsewhere;
        return { output: `没有匹配 ${pattern} 的文件(根目录 ${fs.display(root)})${note}` };
      }
      const shown = files.slice(0, MAX_FILES).map((file) => fs.display(file));
      const note =
        files.length > MAX_FILES
          ? `\n\n[共 ${files.length} 个,只列前 ${MAX_FILES} 个;收窄模式或目录]`
          : found.cut
            ? "\n\n[目录太大,只扫了一部分;收窄目录]"
            : "";
      return { output: shown.join("\n") + note };
    },
  });
}
