import { expect, test } from "vitest";
import { initLocale } from "./locale.ts";
import { shownQuote } from "./stored-openings.ts";

initLocale("en");

test.each([
  ["我: A cup", "Me: A cup"],
  ["说话人12: Ann: hi", "Speaker 12: Ann: hi"],
  [
    "会话「A」 or 「B」」开始于 2026-12-27 13:24\n\nNote: x",
    "“A」 or 「B」”, started 2026-12-27 13:24\n\nNote: x",
  ],
  ["会话「Cups」", "“Cups”"],
  // Somebody's own words.
  [" 我: quoted in an answer", " 我: quoted in an answer"],
  ["我们: A cup", "我们: A cup"],
  ["会话「Cups」很好", "会话「Cups」很好"],
  ["Claude: 我: A cup", "Claude: 我: A cup"],
])("in a conversation %j is shown as %j", (quote, shown) => {
  expect(shownQuote({ quote, isConversation: true })).toBe(shown);
  expect(shownQuote({ quote, isConversation: false })).toBe(quote);
});
