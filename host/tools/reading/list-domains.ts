import { implement } from "../implementation.ts";
import { readerOf } from "./reader.ts";

export const listDomainsImpl = implement("list_domains", (_, context) => {
  const { store, allowSoftOnly, external = false } = readerOf(context);
  const domains = store.graph.countDomains({ allowSoftOnly, withoutSensitive: external });
  return { domains: domains.map(({ domain, count }) => ({ name: domain || "未分类", count })) };
});
