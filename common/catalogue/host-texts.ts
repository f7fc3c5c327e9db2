import type { Texts } from "./texts.ts";

type Keys<Tree> = {
  [Key in keyof Tree & string]: Tree[Key] extends string ? Key : `${Key}.${Keys<Tree[Key]>}`;
}[keyof Tree & string];

export type HostTextKey = Keys<Texts["main"]>;

/** Looks up a text of the host in the language of the moment; the desktop lends it to other rooms. */
export type HostTexts = (key: HostTextKey, values?: Record<string, unknown>) => string;
