import { DEFAULT_API_URL, REGION } from "#api";
import { createBackendClient, type BackendClient } from "#backend";
import { getLocale, t } from "./translation.ts";

/** The root of the maker's backend; null when whoever published the program has named none. */
export function apiUrl(development: boolean): string | null {
  if (!development) return DEFAULT_API_URL[REGION];
  return process.env["KESTRILON_API_URL"] || "http://127.0.0.1:3000";
}

/** The program's one client of the backend. */
export function backendAt(url: string | null): BackendClient | null {
  return url ? createBackendClient(url, { region: REGION, locale: getLocale, t }) : null;
}
