/*
 * Builds the map of what an answer can cite and the links that lead from cite marks to web pages.
 * Memory refs go in first; pages from the tools' results follow, and repeats of one address are
 * merged. The links are then derived from the finished map, and a separate test tells which
 * sources can be opened.
 */
import type { ToolItem } from "#harness";
import { listOf, isObject } from "#text";
import { hasResult, resultOf, textIn, type Fields } from "#window/chats";
import type { WebLinks } from "#window/markdown";
import type { EvidenceRef } from "../evidence/turn-evidence.ts";

interface MemorySource {
  kind: "memory";
  id: string;
  ref: EvidenceRef;
}

export interface WebSource {
  kind: "web";
  id: string;
  /** Normalised. */
  url: string;
  title: string;
  excerpt?: string | undefined;
  /** How the web tool lets its agent cite the page. */
  citationIds: string[];
}

/** What an answer can cite, under the id of its marks. */
export type CitationSource = MemorySource | WebSource;
export type CitationSources = ReadonlyMap<string, CitationSource>;

/** A page's name for people. */
export const domainOf = (url: string) => new URL(url).hostname.replace(/^www\./, "");

function webPagesOf(item: ToolItem): unknown[] {
  if (!hasResult(item)) return [];
  const { output } = item;
  const structured = isObject(output) && output["structuredContent"];
  // Structured content wins over the parsed result when both are there.
  const data = isObject(structured) ? structured : resultOf(item).data;
  if (!data) return [];
  const results = listOf(data["results"]);
  switch (item.name) {
    case "WebFetch": {
      const { code, url } = data;
      // A fetched page counts only with a 2xx code, and brings nothing but its address.
      return typeof code === "number" && code >= 200 && code <= 299 ? [{ url }] : [];
    }
    case "WebSearch":
      return results.flatMap((result) =>
        isObject(result) && typeof result["tool_use_id"] === "string"
          ? listOf(result["content"])
          : [],
      );
    case "webSearch":
      return data["type"] === "webSearch" ? results : [];
    default:
      return [];
  }
}

/**
 * Null for what isn't a string, doesn't parse, isn't http or https, or carries a user name or
 * password.
 */
function pageAddress(value: unknown): URL | null {
  const url = typeof value === "string" ? URL.parse(value) : null;
  const isOpen = url && /^https?:$/.test(url.protocol) && !url.username && !url.password;
  return isOpen ? url : null;
}

function addPage(sources: Map<string, CitationSource>, page: Fields): void {
  const url = pageAddress(page["url"]);
  if (!url) return;
  // The prefix sets pages apart from memory refs, which are stored under their own ids.
  const id = `web:${url.href}`;
  const known = sources.get(id);
  const before = known?.kind === "web" ? known : undefined;
  const snippet = textIn(page["snippet"]);
  // A snippet that starts like "Total lines: 120" is no excerpt, so an earlier excerpt is kept
  // instead.
  const isReport = /^total lines:\s*\d+/i.test(snippet?.trim() ?? "");
  const refId = page["ref_id"];
  // Ids gather over repeats: a page found as "a1" and later as "b2" answers to both.
  const citationIds = new Set(before?.citationIds);
  if (typeof refId === "string" && /^[\w-]+$/.test(refId)) citationIds.add(refId);
  const title = textIn(page["title"]) ?? url.hostname;
  // Replacing an entry keeps its first place in the map. A title that is just the host name gives
  // way to an earlier one, so fetching a page after a search doesn't lose its real title.
  sources.set(id, {
    kind: "web",
    id,
    url: url.href,
    title: title === url.hostname ? (before?.title ?? title) : title,
    excerpt: (isReport ? undefined : snippet) ?? before?.excerpt,
    citationIds: [...citationIds],
  });
}

/** The evidence that the turn read, then the web pages that it found. */
export function citationSources(
  tools: readonly ToolItem[],
  refs: ReadonlyMap<string, EvidenceRef>,
): Map<string, CitationSource> {
  const sources = new Map<string, CitationSource>();
  for (const [id, ref] of refs) sources.set(id, { kind: "memory", id, ref });
  for (const page of tools.flatMap(webPagesOf)) if (isObject(page)) addPage(sources, page);
  return sources;
}

/** Maps addresses and cite markers to web sources. A marker that two pages claim is left out. */
export function citationWebLinks(sources: CitationSources): WebLinks {
  const links = new Map<string, string>();
  // Ambiguous markers are deleted only after the loop. Deleted at once, a marker claimed by three
  // pages would be free again for the third.
  const ambiguous = new Set<string>();
  for (const source of sources.values()) {
    if (source.kind !== "web") continue;
    links.set(source.url, source.id);
    for (const citationId of source.citationIds) {
      const key = `ref:${citationId}`;
      if (links.has(key) && links.get(key) !== source.id) ambiguous.add(key);
      links.set(key, source.id);
    }
  }
  for (const key of ambiguous) links.delete(key);
  return links;
}

/** Whether the quote can be shown at its place. */
function citationCanPreview(ref: EvidenceRef | undefined): boolean {
  if (!ref || ref.sourceDeleted) return false;
  const { kind, matchStatus, sourceId, chunkId, quote } = ref;
  return kind === "quote" && matchStatus === "matched" && Boolean(sourceId && chunkId && quote);
}

/**
 * A web page can be opened without further conditions; a memory needs a matched quote with its
 * source and chunk.
 */
export const citationSourceCanSelect = (source: CitationSource): boolean =>
  source.kind === "web" || citationCanPreview(source.ref);
