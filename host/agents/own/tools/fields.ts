import { z } from "zod";

export const pathField = z.string().min(1).describe("文件路径;相对路径基于工作目录");

export const lineCount = (text: string): number => (text === "" ? 0 : text.split("\n").length);
