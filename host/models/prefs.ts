import { readFileSync } from "node:fs";
import { replaceFile } from "#disk";
import { ModelPrefs, type ModelPrefsPatch } from "#harness";

/** The user's choice of models and own endpoints, in one file; read once, then served from memory. */
export class PrefsStore {
  readonly #path: string;
  #prefs: ModelPrefs | undefined;

  constructor(path: string) {
    this.#path = path;
  }

  get(): ModelPrefs {
    return (this.#prefs ??= ModelPrefs.safeParse(this.#read()).data ?? ModelPrefs.parse({}));
  }

  /** Absent keys keep their value; null clears one. An invalid patch changes nothing. */
  set(patch: ModelPrefsPatch): ModelPrefs {
    const given = Object.entries(patch).filter(([, value]) => value !== undefined);
    const prefs = ModelPrefs.parse({ ...this.get(), ...Object.fromEntries(given) });
    replaceFile(this.#path, JSON.stringify(prefs, null, 2));
    return (this.#prefs = prefs);
  }

  #read(): unknown {
    try {
      return JSON.parse(readFileSync(this.#path, "utf8"));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") {
        console.warn(`[harness] 偏好文件读不出来,按空处理:${this.#path}`, error);
      }
      return {};
    }
  }
}
