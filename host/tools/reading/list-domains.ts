import { countDomains } from "#recall";
import { implement } from "../implementation.ts";
import { readerOf } from "./reader.ts";

export const listDomainsImpl = implement("list_domains", async (_, context) => {
  const domains = await countDomains(readerOf(context));
  return { domains: domains.map(({ domain, count }) => ({ name: domain || "未分类", count })) };
});
