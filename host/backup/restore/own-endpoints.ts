import { randomBytes } from "node:crypto";
import type { CustomEndpoint, ModelPrefs } from "#harness";

/**
 * Keys stay on this machine and are found by their endpoint's id. An endpoint of a backup whose id may have
 * a key here gets a new one, unless it is the very address that the key was given for.
 * `keyedIds` is null when the keys can't be read.
 */
export function withoutForeignKeys(
  restored: ModelPrefs,
  ownEndpoints: readonly CustomEndpoint[],
  keyedIds: readonly string[] | null,
): ModelPrefs {
  let { defaultModel } = restored;
  const endpoints = restored.endpoints.map((endpoint) => {
    const { id, baseUrl } = endpoint;
    const isOwn = ownEndpoints.some((own) => own.id === id && own.baseUrl === baseUrl);
    if (isOwn || (keyedIds && !keyedIds.includes(id))) return endpoint;
    const newId = `custom-${randomBytes(6).toString("hex")}`;
    if (defaultModel?.startsWith(`${id}/`)) defaultModel = newId + defaultModel.slice(id.length);
    return { ...endpoint, id: newId };
  });
  return { ...restored, defaultModel, endpoints };
}
