import { cjk } from "@streamdown/cjk";
import { defaultRemarkPlugins, type StreamdownProps } from "streamdown/core";
import type { Processor } from "unified";
import { boundedMarks } from "./bound-marks.ts";

type Plugins = NonNullable<StreamdownProps["remarkPlugins"]>;

// One tilde stands between numbers far more often than around deleted words.
const noSingleTilde = { singleTilde: false };
const [gfm] = defaultRemarkPlugins["gfm"] as [Plugins[number]];
const [splitAddresses, strikethrough] = cjk.remarkPluginsAfter as [
  Plugins[number],
  Plugins[number],
];

interface SyntaxNode {
  type: string;
  value?: string;
  children?: SyntaxNode[];
}

/** Raw HTML is shown as text, but for the one tag without which a table's cell has no second line. */
function breakLines(node: SyntaxNode): void {
  for (const child of node.children ?? [])
    if (child.type === "html" && /^<br *\/?>$/i.test(child.value ?? "")) child.type = "break";
    else breakLines(child);
}

function boundMarks(this: Processor): void {
  const data = this.data() as { micromarkExtensions?: object[] };
  (data.micromarkExtensions ??= []).push(boundedMarks);
}

/** The dialect in which every text is read. */
export const remarkPlugins = [
  ...cjk.remarkPluginsBefore,
  [gfm, noSingleTilde],
  splitAddresses,
  [strikethrough, noSingleTilde],
  () => breakLines,
  boundMarks, // The parser asks the latest extension first.
] as Plugins;
