import { readTextIfPresent, renameSyncWhenFree, replaceFile } from "#disk";
import { ModelPrefs, type ModelPrefsPatch } from "#harness";
import { parseObject } from "#text";

/** The user's choice of models and own endpoints, in one file; read once, then served from memory. */
export class PrefsStore {
  readonly #path: string;
  #prefs: ModelPrefs | undefined;

  constructor(path: string) {
    this.#path = path;
  }

  get(): ModelPrefs {
    return (this.#prefs ??= this.#read() ?? ModelPrefs.parse({}));
  }

  /** Absent keys keep their value; null clears one. An invalid patch changes nothing. */
  set(patch: ModelPrefsPatch): ModelPrefs {
    const given = Object.entries(patch).filter(([, value]) => value !== undefined);
    const prefs = ModelPrefs.parse({ ...this.get(), ...Object.fromEntries(given) });
    replaceFile(this.#path, JSON.stringify(prefs, null, 2));
    return (this.#prefs = prefs);
  }

  /** Content that can't be used is put aside: the next change would overwrite what is left of it. */
  #read(): ModelPrefs | undefined {
    const text = readTextIfPresent(this.#path);
    if (text === null) return undefined;
    const { data } = ModelPrefs.safeParse(parseObject(text));
    if (!data) {
      const aside = `${this.#path}.damaged-${Date.now()}`;
      renameSyncWhenFree(this.#path, aside);
      console.warn(`[harness] 偏好文件读不出来,按空处理,原文件保留在:${aside}`);
    }
    return data;
  }
}
