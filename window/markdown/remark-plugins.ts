import { cjk } from "@streamdown/cjk";
import { defaultRemarkPlugins, type StreamdownProps } from "streamdown/core";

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

/** The dialect in which every text is read. */
export const remarkPlugins = [
  ...cjk.remarkPluginsBefore,
  [gfm, noSingleTilde],
  splitAddresses,
  [strikethrough, noSingleTilde],
  () => breakLines,
] as Plugins;
