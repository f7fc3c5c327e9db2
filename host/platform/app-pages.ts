/** The built page's address. No server has it: the host answers the window's requests itself. */
export const PAGE_ADDRESS = "http://kestrilon.localhost/index.html";

/**
 * The address that the window opens with. It lies on the page's own site, so that the browser has a process
 * for it ready, and is never answered: the host shows the page instead. An answer would not count as the page.
 * Until the page has a title, the title bar shows "kestrilon.localhost_/waiting": the browser names an app window
 * after its first address before any page exists, always as host, "_" and path.
 */
export const WAITING_ADDRESS = new URL("/waiting", PAGE_ADDRESS).href;

/** The addresses at which the window shows the program's own page. */
export interface AppPages {
  indexUrl: string;
  /** Where a development server offers the page, with every path below it. */
  devOrigin: string | null;
}

function decodedPath(url: URL): string | null {
  try {
    return decodeURIComponent(url.pathname);
  } catch {
    return null;
  }
}

/** Whether an address is the program's own page, whatever its query and hash. */
export function isAppUrl(address: string, pages: AppPages): boolean {
  const url = URL.parse(address);
  // The origin of a blob: address is its maker's, whatever it shows.
  if (!url || url.protocol === "blob:") return false;
  const index = new URL(pages.indexUrl);
  if (url.origin !== index.origin)
    return pages.devOrigin !== null && url.origin === pages.devOrigin;
  const path = decodedPath(url);
  return path !== null && path === decodedPath(index);
}

/** The address in its normal form when the system's browser may open it, else null. */
export function externalTarget(address: string): string | null {
  const url = URL.parse(address);
  return url && (url.protocol === "http:" || url.protocol === "https:") ? url.href : null;
}
