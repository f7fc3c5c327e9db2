import { threadId } from "node:worker_threads";
import { currentLocale } from "#language";
import type { SettingKey } from "#store";
import type { Questions } from "#threads";

/** What the tests of the reading thread ask. */
export const questions = {
  setting: (store, key: SettingKey) => store.settings.get(key),
  surroundings: () => ({ threadId, locale: currentLocale() }),
  write: (store) => store.settings.set("profile", "from the thread"),
  never: () => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0),
} satisfies Questions;
