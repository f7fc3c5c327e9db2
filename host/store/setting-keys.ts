type SettingKind = {
  /** It was learned from memories, so erasing the whole memory erases it too. */
  isLearned?: true;
  /**
   * It goes with a record or a memory that its key or value names. A setting that outlives its record
   * keeps no quote of it.
   */
  goesWith?: ("record" | "memory")[];
  /** There are very many, and none names a record. */
  namesNoRecord?: true;
};

/** Every setting that a library keeps, by its key or, up to a colon, by the beginning of its keys. */
const SETTING_KINDS = {
  profile: {},
  "cognition-classification:thresholds": {},
  "staged-original:": {},
  "source-attribution:": { isLearned: true, goesWith: ["record"] },

  "attitude-current:": { isLearned: true, goesWith: ["memory"] },
  "cognition-signal:item:": { isLearned: true, goesWith: ["record", "memory"] },
  "cognition-signal:promotion:": { isLearned: true, goesWith: ["memory"] },
  "cognition-signal:block:": { isLearned: true, goesWith: ["memory"] },
  "cognition-signal:policy": { isLearned: true },
  "memory-presentation:": { isLearned: true, goesWith: ["memory"] },
  "memory-usage:": { isLearned: true, goesWith: ["memory"], namesNoRecord: true },

  "graph-link:rejected:": { isLearned: true },
  "graph-growth:attention:": { isLearned: true },
  "graph-growth:discovery:": { isLearned: true, goesWith: ["record"] },
  "graph-growth:discovery-staged:": { isLearned: true },
  "graph-growth:family:": { isLearned: true },
  "graph-growth:reference:": { isLearned: true },
  "graph-growth:rejected:": { isLearned: true },
  "graph-growth:semantic-candidates:": { isLearned: true },
  "graph-growth:semantic-fingerprint": { isLearned: true },
  "graph-growth:topic:": { isLearned: true },
} as const satisfies Record<string, SettingKind>;

type KeyOf<Beginning extends string> = Beginning extends `${string}:`
  ? `${Beginning}${string}`
  : Beginning;

export type SettingKey = KeyOf<keyof typeof SETTING_KINDS>;

/** The keys of all kinds of settings that the rule picks, or the beginnings of their keys. */
export function settingsThat(isMeant: (kind: SettingKind) => boolean): SettingKey[] {
  const kinds = Object.entries(SETTING_KINDS) as [SettingKey, SettingKind][];
  return kinds.filter(([, kind]) => isMeant(kind)).map(([key]) => key);
}
