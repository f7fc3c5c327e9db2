import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { DesktopState } from "#api";
import { isDesktopLocale, type DesktopLocale } from "#catalogue";
import { replaceFile } from "#disk";
import { isObject, parseObject, shorten } from "#text";

const PURPOSES = ["personal", "work", "team"] as const;
const CLOSE_ACTIONS = ["tray", "quit"] as const;
const NAME_MAX = 40;
const AVATAR_MAX_CHARS = 120_000;

const fileOf = (userData: string) => join(userData, "desktop.json");

function oneOf<Value>(values: readonly Value[], value: unknown): Value | null {
  return values.find((one) => one === value) ?? null;
}

function readIdentity(value: unknown): DesktopState["identity"] {
  const { name, avatar } = isObject(value) ? value : {};
  return {
    name: typeof name === "string" && name.trim() ? shorten(name.trim(), NAME_MAX) : null,
    avatar:
      typeof avatar === "string" &&
      avatar.length <= AVATAR_MAX_CHARS &&
      /^data:image\/(webp|png|jpeg);base64,/.test(avatar)
        ? avatar
        : null,
  };
}

/** What the program remembers about its user; a missing or damaged file reads as the defaults. */
export function readDesktopState(userData: string): DesktopState {
  let stored: Record<string, unknown> = {};
  try {
    stored = parseObject(readFileSync(fileOf(userData), "utf8")) ?? {};
  } catch {
    // The defaults stand in.
  }
  const { onboardedAt, recentCwds, locale } = stored;
  return {
    onboardedAt: typeof onboardedAt === "string" ? onboardedAt : null,
    onboardingSkipped: stored["onboardingSkipped"] === true,
    recentCwds: Array.isArray(recentCwds)
      ? recentCwds.filter((path) => typeof path === "string")
      : [],
    purpose: oneOf(PURPOSES, stored["purpose"]),
    verifyEnabled: stored["verifyEnabled"] === true,
    identity: readIdentity(stored["identity"]),
    locale: isDesktopLocale(locale) ? locale : null,
    closeAction: oneOf(CLOSE_ACTIONS, stored["closeAction"]),
  };
}

export function writeDesktopState(userData: string, state: DesktopState): void {
  replaceFile(fileOf(userData), `${JSON.stringify(state, null, 2)}\n`);
}

function change(userData: string, changes: Partial<DesktopState>): DesktopState {
  const state = { ...readDesktopState(userData), ...changes };
  writeDesktopState(userData, state);
  return state;
}

export function setLocalePref(userData: string, locale: DesktopLocale): DesktopState {
  return change(userData, { locale });
}
