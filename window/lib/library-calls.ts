import { routes, type BodyOf } from "#api";
import { api } from "./api.ts";

const { cliSessions, sources } = routes;

export const startCliScan = () => api(cliSessions.scan, { body: {} });

export const cliScanProgress = (scanId: string) =>
  api(cliSessions.scanProgress, { params: { scanId } });

export const importCliSessions = (items: BodyOf<typeof cliSessions.import>["items"]) =>
  api(cliSessions.import, { body: { items } });

export const sourceActivity = () => api(sources.activity);

export async function wipeAllMemory() {
  const wiped = await api(sources.wipeAll, { body: { confirm: "清除" } });
  await window.kestrilon.clearHttpCache().catch(() => {});
  return wiped;
}
