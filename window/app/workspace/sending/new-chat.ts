import { Store } from "#window/lib";

/** The mode and folder of the next new chat; null leaves each to its default. */
export const newModeId = new Store<string | null>(null);
export const newCwd = new Store<string | null>(null);
/** The skill of the next run alone. */
export const skill = new Store<string | null>(null);
