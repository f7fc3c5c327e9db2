import {
  fileTabId,
  fileTabsOf,
  formatFileRef,
  sourceRef,
  withTab,
  type FileRef,
  type FileTab,
} from "#window/lib";
import type { WorkspaceSearch } from "../workspace-search.ts";

type Key = Exclude<keyof WorkspaceSearch, "view" | "side" | "zoom">;

/** A change of the address. A push is a step that "back" undoes. */
export type Step = (search: WorkspaceSearch) => {
  search: WorkspaceSearch;
  replace: boolean;
  /** The file that it leads to may be open already, and scrolled elsewhere. */
  opensFile?: boolean;
};

const OVERLAYS: Key[] = ["agent", "activity", "image", "source", "hit"];
const SELECTIONS: Key[] = ["node", "event", "review"];
const FILES: Key[] = ["file", "fileHit", "fileTabs"];

const step =
  (replace: boolean) =>
  (set: Partial<WorkspaceSearch>, remove: Key[] = []): Step =>
  (search) => ({
    search: { ...search, ...Object.fromEntries(remove.map((key) => [key, undefined])), ...set },
    replace,
  });
const push = step(false);
const replace = step(true);

const activate = ({ file, hit }: FileTab) => ({ file, fileHit: hit });
const placeOf = (tabs: FileTab[], id: string) =>
  tabs.findIndex(({ file }) => fileTabId(file) === id);

/** `fromCitation`: a record's page has handed its location over, and must not do so again. */
const openFile =
  (ref: FileRef, hit?: string, fromCitation = false): Step =>
  (search) => {
    const tab = { file: formatFileRef(ref), hit };
    const fileTabs = withTab(fileTabsOf(search), tab);
    const change = replace({ ...activate(tab), fileTabs }, fromCitation ? ["hit"] : []);
    return { ...change(search), opensFile: true };
  };

const openOriginal = (sourceId: string, hit?: string) => openFile(sourceRef(sourceId), hit, true);

const UNCOVERED: Key[] = [...OVERLAYS, ...SELECTIONS];
const BARE: Key[] = [...UNCOVERED, ...FILES, "reviewSource"];

/** Every way to show something else. */
export const operations = {
  setView: (view: WorkspaceSearch["view"]) => push({ view }, BARE),
  setSide: (side: WorkspaceSearch["side"]) => push({ side }),
  setZoom: (zoom: WorkspaceSearch["zoom"]) => replace({ zoom }),

  openRecords: () => push({ side: "record" }, BARE),
  openActivity: () => push({ activity: true }, [...UNCOVERED, "reviewSource"]),
  openReview: (reviewSource?: string) => push({ activity: true, reviewSource }, BARE),
  /** With a location, the record opens beside whatever is shown. */
  openSource: (source: string, hit?: string) =>
    hit
      ? openOriginal(source, hit)
      : push({ source, side: "record" }, [...UNCOVERED, "reviewSource"]),
  /** "new" is a chat still to be made. */
  openAgent: (agent: string) => push({ agent, side: "chat" }, UNCOVERED),
  openImage: (image: string, isPaging = false) =>
    step(isPaging)({ image, side: "record" }, UNCOVERED),
  closeStage: () => push({}, [...OVERLAYS, ...FILES, "reviewSource"]),

  openNode: (node: string) => push({ view: "graph", node }, [...UNCOVERED, ...FILES]),
  openEntity: (node: string) => push({ view: "relations", node }, [...UNCOVERED, ...FILES]),
  openEvent: (event: string) => push({ view: "memory", event }, [...UNCOVERED, ...FILES]),
  selectNode: (node?: string) => replace({ node }, SELECTIONS),
  selectEvent: (event?: string) => replace({ event }),
  setReview: (isOpen: boolean) => replace({ review: isOpen || undefined }, SELECTIONS),

  openFile,
  openOriginal,
  closeFile: () => replace({}, FILES),
  selectFile:
    (id: string): Step =>
    (search) => {
      const tabs = fileTabsOf(search);
      const tab = tabs[placeOf(tabs, id)];
      return replace(tab ? activate(tab) : {})(search);
    },
  closeFileTab:
    (id: string): Step =>
    (search) => {
      const tabs = fileTabsOf(search);
      const place = placeOf(tabs, id);
      if (place < 0) return replace({})(search);
      const fileTabs = tabs.toSpliced(place, 1);
      const next = fileTabs[place] ?? fileTabs.at(-1);
      if (!next) return replace({}, FILES)(search);
      const wasActive = fileTabId(search.file ?? "") === id;
      return replace({ fileTabs, ...(wasActive && activate(next)) })(search);
    },
};

export type Overlay = "agent" | "activity" | "image" | "record";

/** What covers the stage: at most one page, the first of those that the address names. */
export function overlayOf({ agent, activity, image, source }: WorkspaceSearch): Overlay | null {
  if (agent) return "agent";
  if (activity) return "activity";
  if (image) return "image";
  return source ? "record" : null;
}

/** The open chat, unless it is one still to be made. */
export const liveSessionOf = ({ agent }: WorkspaceSearch): string | null =>
  agent && agent !== "new" ? agent : null;
