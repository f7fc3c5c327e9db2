import { setImmediate as nextTurn } from "node:timers/promises";
import { afterEach, expect, test } from "vitest";
import { defineMessages, messages, setLocaleResolver, type Locale } from "#language";
import { localeFromHeader, withLocale } from "#requests";

const text = defineMessages(
  { found: (n: number) => `找到 ${n} 条`, group: { none: "没有" } },
  { found: (n) => `${n} found`, group: { none: "None" } },
);

afterEach(() => setLocaleResolver(() => "zh"));

const answer = (locale: Locale | null, turns: number) =>
  withLocale(locale, async () => {
    for (let i = 0; i < turns; i++) await nextTurn();
    return messages(text).found(2);
  });

test("requests that wait for each other keep their own language", async () => {
  expect(await Promise.all([answer("en", 2), answer("zh", 1), answer(null, 0)])).toEqual([
    "2 found",
    "找到 2 条",
    "找到 2 条",
  ]);
});

test("outside a request every text follows the interface", () => {
  let locale: Locale = "en";
  setLocaleResolver(() => locale);
  expect(messages(text).group.none).toBe("None");
  locale = "zh";
  expect(messages(text).group.none).toBe("没有");
  expect(withLocale("en", () => withLocale(null, () => messages(text).group.none))).toBe("None");
});

test.each([
  ["en-US,en;q=0.9", "en"],
  ["fr-FR, zh_CN;q=0.8", "zh"],
  ["en;q=0.1, zh;q=0.9", "en"],
  ["ZH-tw", "zh"],
  ["*", null],
  ["", null],
  [undefined, null],
])("Accept-Language %j", (header, locale) => {
  expect(localeFromHeader(header)).toBe(locale);
});
