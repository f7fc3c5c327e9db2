/**
 * A value as JSON in lines, for models. An indentation would be a quarter of what they read; the lines
 * stay, since long texts are cut between them.
 */
export const jsonLines = (value: unknown): string =>
  (JSON.stringify(value, null, 1) ?? "").replace(/\n +/g, "\n");
