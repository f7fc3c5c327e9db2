import { routes } from "#api";
import { api } from "./api.ts";

const { sources } = routes;

export const sourceActivity = () => api(sources.activity);

export async function wipeAllMemory() {
  const wiped = await api(sources.wipeAll, { body: { confirm: "清除" } });
  await window.kestrilon.clearHttpCache().catch(() => {});
  return wiped;
}
