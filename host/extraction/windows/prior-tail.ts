import type { AssetResult, DroppedAsset } from "#model-results";
import { sliceText } from "#text";
import type { ExtractWindow } from "./plan.ts";

const TAIL_CAP = 800;

/** The end of a window, from which the next one understands what its first words refer to. */
export function windowTail({ text, chunks }: ExtractWindow, cap = TAIL_CAP): string {
  const last = chunks.at(-1)?.content;
  if (last === undefined) return "";
  if (last.length <= cap) return last.trim();
  const tail = sliceText(text, Math.max(0, text.length - cap));
  const lineEnd = tail.indexOf("\n");
  return (lineEnd > 0 && lineEnd < cap / 4 ? tail.slice(lineEnd + 1) : tail).trim();
}

/** Models leave out emphasis and quotation marks when they quote. */
function quotable(text: string): string {
  return text.replace(/[\s*`_「」『』"'“”‘’]+/g, "");
}

/**
 * Removes what the model took from the end of the previous window, which it was only to read, and names
 * what it removed.
 */
export function dropPriorTailLeaks(
  result: AssetResult,
  windowText: string,
  previousTail: string,
): { result: AssetResult; dropped: string[] } {
  const [own, tail] = [quotable(windowText), quotable(previousTail)];
  const isFromTail = ({ evidence }: { evidence: { quote: string }[] }) => {
    const quotes = evidence.map(({ quote }) => quotable(quote)).filter(Boolean);
    return (
      quotes.length > 0 && quotes.every((quote) => !own.includes(quote) && tail.includes(quote))
    );
  };
  const assetIds = result.assets.filter(isFromTail).map(({ id }) => id);
  const events = result.memory_events.filter(isFromTail);
  if (assetIds.length === 0 && events.length === 0) return { result, dropped: [] };
  const kept = removeAssets(result, assetIds, "prior_tail");
  const isKeptEvent = (ref: string) => !events.some(({ id }) => id === ref);
  return {
    // Removing assets writes events anew, so they are told apart by the answer's own list.
    result: {
      ...kept,
      assets: kept.assets.map((asset) => ({
        ...asset,
        eventRefs: (asset.eventRefs ?? []).filter(isKeptEvent),
      })),
      memory_events: kept.memory_events.filter(
        (_, at) => !events.includes(result.memory_events[at]!),
      ),
    },
    dropped: [...assetIds, ...events.map(({ id, title }) => id ?? `event:${title}`)],
  };
}

/** The result without these assets and without what refers to them; they are listed as dropped. */
export function removeAssets(
  result: AssetResult,
  ids: readonly string[],
  reason: DroppedAsset["reason"],
): AssetResult {
  if (ids.length === 0) return result;
  const gone = new Set(ids);
  const kept = (ref: string | undefined) => (ref === undefined || gone.has(ref) ? undefined : ref);
  const isKept = (ref: string) => !gone.has(ref);
  const removed = result.assets.filter(({ id }) => gone.has(id));
  return {
    ...result,
    assets: result.assets
      .filter(({ id }) => isKept(id))
      .map((asset) => ({
        ...asset,
        aboutRefs: (asset.aboutRefs ?? []).filter(isKept),
        assertedRef: kept(asset.assertedRef),
      })),
    edges: result.edges.filter(({ from, to }) => isKept(from) && isKept(to)),
    memory_events: result.memory_events.map((event) => ({
      ...event,
      projectRef: kept(event.projectRef),
      ownerRef: kept(event.ownerRef),
      entityRef: kept(event.entityRef),
      subjectRef: kept(event.subjectRef),
      participants: event.participants.filter(isKept),
    })),
    dropped: [
      ...result.dropped,
      ...removed.map(({ id, name, kind }) => ({ id, name, kind, reason })),
    ],
  };
}
