import { MAKER_SITES, type Region } from "#api";
import type { DesktopLocale } from "#catalogue";

/** The maker's published documents, which open in the user's browser. */
export function websiteLegalLinks(
  region: Region,
  locale: DesktopLocale,
): { privacy: string; terms: string } {
  const elsewhere = locale === "en" ? "en" : "zh-hant";
  const section = `${MAKER_SITES[region]}/${region === "cn" ? "zh" : elsewhere}`;
  return { privacy: `${section}/privacy-policy`, terms: `${section}/terms-of-service` };
}
