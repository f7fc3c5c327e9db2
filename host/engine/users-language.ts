import { currentLocale } from "#language";

/** Overrules what the instructions, all written for a Chinese reader, say about language and length. */
export const LANGUAGE_RULE =
  "这位用户的界面是英文:凡是用户会读到的文字(标题、摘要、名称、描述、标签、理由、主题的名字)都用材料本身的语言写,材料没有文字时用英文,英文的名称约四个词、标题约六个词、最多 40 个字符,这一条优先于上面关于中文和字数的规定。";

/** Instructions for a model whose answer the user will read; with a Chinese interface, as they are. */
export function inUsersLanguage(instructions: string): string {
  return currentLocale() === "en" ? `${instructions}\n\n${LANGUAGE_RULE}` : instructions;
}
