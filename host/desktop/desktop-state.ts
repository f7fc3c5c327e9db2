import { join } from "node:path";
import type { CloseAction, DesktopState } from "#api";
import { isDesktopLocale, type DesktopLocale } from "#catalogue";
import { readTextIfPresent, replaceFile } from "#disk";
import { isObject, parseObject, shorten } from "#text";

const PURPOSES = ["personal", "work", "team"] as const;
const CLOSE_ACTIONS = ["tray", "quit"] as const;
const NAME_MAX = 40;
const AVATAR_MAX_CHARS = 120_000;

const fileOf = (userData: string) => join(userData, "desktop.json");

function oneOf<Value>(values: readonly Value[], value: unknown): Value | null {
  return values.find((one) => one === value) ?? null;
}

export function readIdentity(value: unknown): DesktopState["identity"] {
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

function stateOf(content: string | null): DesktopState {
  const stored = parseObject(content ?? "") ?? {};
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

/** What the program remembers about its user; a file that can't be read or used gives the defaults. */
export function readDesktopState(userData: string): DesktopState {
  try {
    return stateOf(readTextIfPresent(fileOf(userData)));
  } catch {
    return stateOf(null);
  }
}

export function writeDesktopState(userData: string, state: DesktopState): void {
  replaceFile(fileOf(userData), `${JSON.stringify(state, null, 2)}\n`);
}

/** Fails when the file can't be read just now: the defaults would otherwise be written over it. */
export function changeDesktopState(
  userData: string,
  change: (state: DesktopState) => Partial<DesktopState>,
): DesktopState {
  const stored = stateOf(readTextIfPresent(fileOf(userData)));
  const state = { ...stored, ...change(stored) };
  writeDesktopState(userData, state);
  return state;
}

export function setLocalePref(userData: string, locale: DesktopLocale): DesktopState {
  return changeDesktopState(userData, () => ({ locale }));
}

export function markOnboarded(userData: string, onboardingSkipped: boolean): DesktopState {
  const onboardedAt = new Date().toISOString();
  return changeDesktopState(userData, () => ({ onboardedAt, onboardingSkipped }));
}

export function setPurpose(userData: string, value: unknown): DesktopState {
  const purpose = oneOf(PURPOSES, value);
  if (!purpose) throw new Error(`用途不认识:${String(value)}`);
  return changeDesktopState(userData, () => ({ purpose }));
}

/** Null means that every closing asks. */
export function setCloseAction(userData: string, closeAction: CloseAction | null): DesktopState {
  return changeDesktopState(userData, () => ({ closeAction }));
}
