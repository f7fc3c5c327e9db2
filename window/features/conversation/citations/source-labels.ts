import { useQueries } from "@tanstack/react-query";
import { sourceRoutes } from "#api";
import { api, formatShortDate, queryKeys } from "#window/lib";
import { domainOf, type CitationSource } from "./citation-sources.ts";

/** What the library says of a cited record now. */
export interface CitationMeta {
  title: string;
  capturedAt: string;
  originalFilename: string | null;
}

const FILE_EXT =
  /\.(md|markdown|txt|text|pdf|docx?|xls[xm]?|[ct]sv|pptx?|key|pages|numbers|jsonl?|ya?ml|xml|html?|rtf|epub|srt|vtt|m4a|mp3|wav|aac|og[ga]|opus|flac|amr|wma|mp4|m4v|mov|webm|mkv|avi|png|jpe?g|gif|webp|hei[cf]|bmp|tiff?|svg)$/i;

/** A title without the ending of the file that it names; a version or a domain keeps its dot. */
export function stripFileExtension(title: string, originalFilename?: string | null): string {
  const [ending = ""] = /\.[^./\\\s]{1,8}$/.exec(originalFilename ?? "") ?? [];
  const isSame = ending && title.toLowerCase().endsWith(ending.toLowerCase());
  const name = isSame ? title.slice(0, -ending.length) : title.replace(FILE_EXT, "");
  return name.trim() || title;
}

/** "7/20", with the year when it is another one. */
function citationDatePrefix(capturedAt: string | undefined, now: Date): string {
  const day = formatShortDate(capturedAt);
  const year = day && new Date(capturedAt!).getFullYear();
  return !year || year === now.getFullYear() ? day : `${year}/${day}`;
}

/** The few words by which a source is listed; undefined when nothing names it. */
export function citationSourceLabel(
  source: CitationSource,
  meta: CitationMeta | undefined,
  now = new Date(),
): string | undefined {
  if (source.kind === "web") return domainOf(source.url);
  const title = meta?.title || source.ref.sourceTitle;
  if (!title) return undefined;
  const name = stripFileExtension(title, meta?.originalFilename);
  return `${citationDatePrefix(meta?.capturedAt, now)} ${name}`.trim();
}

export const citationSourceTitle = (source: CitationSource): string | undefined =>
  source.kind === "web" ? source.title : source.ref.sourceTitle;

/** A record that can't be read keeps the name that its evidence gave it. */
export function useCitationSourceMeta(sourceIds: readonly string[]) {
  return useQueries({
    queries: sourceIds.map((sourceId) => ({
      queryKey: queryKeys.sourceDetail(sourceId),
      queryFn: ({ signal }: { signal: AbortSignal }) =>
        api(sourceRoutes.detail, { params: { sourceId }, query: { bodyLimit: 0 }, signal }),
      staleTime: 5 * 60_000,
      retry: false,
    })),
    combine: metaById,
  });
}

const metaById = (results: { data?: (CitationMeta & { sourceId: string }) | undefined }[]) =>
  new Map<string, CitationMeta>(
    results.flatMap(({ data }) => (data ? [[data.sourceId, data]] : [])),
  );

/** A place in a recording: "01:05", "1:02:05". */
export function citationClock(offsetMs: number | null): string | null {
  if (offsetMs === null || offsetMs < 0) return null;
  const seconds = Math.floor(offsetMs / 1000);
  const hours = Math.floor(seconds / 3600);
  const rest = [Math.floor(seconds / 60) % 60, seconds % 60].map((part) =>
    String(part).padStart(2, "0"),
  );
  return [...(hours ? [hours] : []), ...rest].join(":");
}
