import type { DesktopState } from "#api";
import { changeDesktopState, readIdentity } from "./desktop-state.ts";
import { t } from "./translation.ts";

/** Changes the user's name or picture: what is left out stays, and null clears. */
export function setIdentity(userData: string, change: Record<string, unknown>): DesktopState {
  return changeDesktopState(userData, (state) => {
    const identity = readIdentity({ ...state.identity, ...change });
    if (change["avatar"] && !identity.avatar) throw new Error(t("profile.badAvatar"));
    return { identity };
  });
}
