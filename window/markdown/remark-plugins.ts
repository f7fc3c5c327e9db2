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

/** The dialect in which every text is read. */
export const remarkPlugins = [
  ...cjk.remarkPluginsBefore,
  [gfm, noSingleTilde],
  splitAddresses,
  [strikethrough, noSingleTilde],
] as Plugins;
