import { canonicalJson, shorten } from "#text";

const REPEAT_THRESHOLDS: readonly number[] = [3, 5, 8];

/** Notices when a model makes the very same call again and again. */
export class RepeatGuard {
  #last = "";
  #count = 0;

  /** How often the call was made in a row, when the model should hear of it. */
  observe(name: string, args: unknown): number | undefined {
    const key = `${name} ${canonicalJson(args)}`;
    this.#count = key === this.#last ? this.#count + 1 : 1;
    this.#last = key;
    return REPEAT_THRESHOLDS.includes(this.#count) ? this.#count : undefined;
  }
}

export function repeatReminder(name: string, count: number, args: unknown): string {
  if (count === REPEAT_THRESHOLDS[0]) {
    return `你连续 ${count} 次用完全相同的参数调用了同一个工具。先仔细看上一次的结果:任务没完成就换一种做法或换参数,不要原样重复。`;
  }
  const shown = shorten(canonicalJson(args), 500, "...");
  return `重复调用检测:工具 ${name} 已连续 ${count} 次参数完全相同(${shown})。这些重复没有进展——不要再用这组参数调用它;根据最新结果换一种做法、换参数,或证据够了就直接收尾。`;
}
