import { verifyRoutes, type VerifyStatus } from "#api";
import type { BackendClient } from "#backend";
import { log } from "#platform";
import { messageOf } from "#text";
import { changeDesktopState, readDesktopState } from "./desktop-state.ts";

/** How long the backend's answer holds, and its failure too. */
const VERIFY_OFFERED_TTL_MS = 300_000;
/** How long a silent backend is waited for. */
const STATUS_TIMEOUT_MS = 10_000;

/** The user's switch for result verification, and whether the maker's backend offers any. */
export function verifySwitch(
  userData: string,
  backend: Pick<BackendClient, "call"> | null | undefined,
) {
  let asked: { at: number; isOffered: Promise<boolean> } | undefined;

  function verifyOffered(): Promise<boolean> {
    if (!backend) return Promise.resolve(false);
    const now = Date.now();
    if (!asked || now - asked.at >= VERIFY_OFFERED_TTL_MS)
      asked = { at: now, isOffered: askBackend(backend) };
    return asked.isOffered;
  }

  async function verifyStatus(): Promise<VerifyStatus> {
    return { offered: await verifyOffered(), enabled: readDesktopState(userData).verifyEnabled };
  }

  function setVerifyEnabled(on: unknown): Promise<VerifyStatus> {
    changeDesktopState(userData, () => ({ verifyEnabled: on === true }));
    return verifyStatus();
  }

  return { verifyStatus, setVerifyEnabled };
}

async function askBackend(backend: Pick<BackendClient, "call">): Promise<boolean> {
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(), STATUS_TIMEOUT_MS);
  try {
    const answer = await backend.call(verifyRoutes.status, { signal: limit.signal });
    return verifyRoutes.status.response.parse(answer).enabled;
  } catch (error) {
    log(`问后台验证开关失败:${messageOf(error)}`);
    return false;
  } finally {
    clearTimeout(timer);
  }
}
