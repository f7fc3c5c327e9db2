/** Invisible characters that can make a command look different from what will run; not line ends and tabs. */
const UNSEEN = /(?!\r?\n|\t)[\p{Bidi_Control}\p{Cc}\u2028\u2029]/gu;

/** Shows direction marks and control characters as their codes, so that a command reads as it will run. */
export const revealMarks = (text: string): string =>
  text.replace(UNSEEN, (mark) => `\\u${mark.charCodeAt(0).toString(16).padStart(4, "0")}`);
