import { setTimeout as wait } from "node:timers/promises";
import type { Page, Request } from "playwright-core";
import { loadAllTexts } from "#catalogue";
import { isObject } from "#text";

const resources = await loadAllTexts();

/** The page has come to rest when it has asked for nothing for so long. */
const QUIET_MS = 250;
/** Some screens never stop asking. */
const LONGEST_WAIT_MS = 8000;

/** The texts that stand for what is on its way, in every language. */
function loadingTexts(texts: object): string[] {
  return Object.entries(texts).flatMap(([key, value]: [string, unknown]) => {
    if (isObject(value)) return loadingTexts(value);
    return typeof value === "string" && /loading/i.test(key) ? [value] : [];
  });
}

/** Placeholders, pictures on their way, and words that say so. */
const LOADING = `{
  const words = new Set(${JSON.stringify(loadingTexts(resources))});
  const isLoading = (element) =>
    element.matches(".animate-sweep, [aria-busy=true]") ||
    (element.localName === "img" && !element.complete) ||
    (!element.childElementCount && words.has(element.textContent));
  [...document.body.querySelectorAll("*")].some((element) => isLoading(element) && element.checkVisibility());
}`;

const THIS_COMPUTER = /^(data:|blob:|https?:\/\/(127\.0\.0\.1|[\w.]*localhost)[:/])/;

/** The words with which keys begin: the namespaces, and the groups of texts in them. */
const KEY_BEGINNINGS = new Set(
  Object.entries(resources.en).flatMap(([namespace, texts]) => [namespace, ...Object.keys(texts)]),
);
const FILE_NAME = /\.(md|txt|csv|json|pdf|docx|xlsx|html|png|jpg)$/;

const SHOWN_TEXTS = `{
  const texts = [];
  const walker = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) texts.push(walker.currentNode.data);
  for (const name of ["title", "aria-label", "placeholder", "alt"])
    for (const element of document.querySelectorAll("[" + name + "]")) texts.push(element.getAttribute(name));
  texts;
}`;

function isKey(text: string): boolean {
  const beginning = /^([a-z]\w*)([.:][\w-]+)+$/.exec(text)?.[1];
  return beginning !== undefined && KEY_BEGINNINGS.has(beginning) && !FILE_NAME.test(text);
}

/** Without its query, which may hold the token. */
const nameOf = (request: Request) => `${request.method()} ${request.url().split("?", 1)[0]}`;

/** Notes what goes wrong in a page. */
export function watch(page: Page) {
  const faults = new Set<string>();
  const open = new Set<Request>();
  let lastRequestAt = 0;
  function onEnd(request: Request): void {
    if (open.delete(request)) lastRequestAt = performance.now();
  }

  page.on("pageerror", (error) => faults.add(`throws: ${error.message}`));
  page.on("console", (message) => {
    const isAboutRequest = message.text().startsWith("Failed to load resource");
    if (message.type() === "error" && !isAboutRequest) faults.add(`console: ${message.text()}`);
  });
  page.on("framenavigated", (frame) => frame === page.mainFrame() && open.clear());
  page.on("request", (request) => {
    open.add(request);
    if (!THIS_COMPUTER.test(request.url())) faults.add(`leaves the computer: ${nameOf(request)}`);
  });
  page.on("response", (response) => {
    onEnd(response.request());
    if (response.status() >= 400)
      faults.add(`answered ${response.status()}: ${nameOf(response.request())}`);
  });
  page.on("requestfailed", (request) => {
    onEnd(request);
    const reason = request.failure()?.errorText;
    if (reason !== "net::ERR_ABORTED") faults.add(`${reason}: ${nameOf(request)}`);
  });

  const isLoading = () => page.evaluate<boolean>(LOADING);

  return {
    isLoading,
    /** Resolves when the page has its data and has drawn it. */
    async rest(): Promise<void> {
      const start = (lastRequestAt = performance.now());
      const isBusy = () => open.size > 0 || performance.now() - lastRequestAt < QUIET_MS;
      // A busy machine may be slow to ask, so a placeholder on the screen counts as waiting too.
      while ((isBusy() || (await isLoading())) && performance.now() - start < LONGEST_WAIT_MS)
        await wait(25);
      await page.evaluate(
        "new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))",
      );
    },
    /** What went wrong since the last call, and the keys that show now in place of texts. */
    async takeFaults(): Promise<string[]> {
      const texts = await page.evaluate<string[]>(SHOWN_TEXTS);
      for (const key of texts.map((text) => text.trim()).filter(isKey))
        faults.add(`shows the key ${key}`);
      const taken = [...faults];
      faults.clear();
      return taken;
    },
  };
}
