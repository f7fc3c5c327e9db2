import { externalTarget, log, openExternal, PAGE_ADDRESS, type RefusedAs } from "#platform";
import { messageOf } from "#text";

const PAGE_ORIGIN = new URL(PAGE_ADDRESS).origin;

const WORDS: Record<RefusedAs, string> = {
  navigation: "导航",
  redirect: "重定向",
  "new window": "新窗口",
};

interface LinkOptions {
  /** The launch token, which no address may carry out of the program. */
  token: string;
  serverOrigin: () => string | undefined;
  platform: NodeJS.Platform;
  /** Web addresses are only logged. */
  isMuted: boolean;
}

/** A query may hold a token or what the user searched for. */
const forLog = (address: string) => address.split(/[?#]/, 1)[0]!.slice(0, 200);

export type OutsideLinks = ReturnType<typeof outsideLinks>;

/** Which addresses go to the user's browser: those of the web, and never the program's own. */
export function outsideLinks({ token, serverOrigin, platform, isMuted }: LinkOptions) {
  function webTarget(address: string): string | null {
    const target = externalTarget(address);
    if (!target || target.includes(token)) return null;
    return [PAGE_ORIGIN, serverOrigin()].includes(new URL(target).origin) ? null : target;
  }

  async function open(address: string): Promise<void> {
    if (isMuted) log(`(不开浏览器)${forLog(address)}`);
    else await openExternal(address, platform);
  }

  /** A web address that the window refused opens in the user's browser; a redirect opens nowhere. */
  function openBlocked(address: string, how: RefusedAs): void {
    const target = how === "redirect" ? null : webTarget(address);
    log(`拦下${WORDS[how]}:${forLog(target ?? address)}${target ? "(交给系统浏览器)" : ""}`);
    if (target) open(target).catch((error: unknown) => log(`系统浏览器打不开:${messageOf(error)}`));
  }

  return { webTarget, open, openBlocked };
}
