import { z } from "zod";

export const pathField = z.string().min(1).describe("文件路径;相对路径基于工作目录");

export const lineCount = (text: string): number => (text === "" ? 0 : text.split("\n").length);

/** Why a file of another encoding stays as it is, and how the model can change it all the same. */
export const notUtf8 = (name: string): string =>
  `${name} 不是 UTF-8 编码,读到的 � 是没认出的字符,这样写会丢掉它们;文件没有改动。先认出原编码,用命令(如 iconv)转换或修改`;
