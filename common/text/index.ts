export { canonicalJson } from "./canonical-json.ts";
export { normalizeForMatch, normalizeForMatch as normalizeName } from "./normal-form.ts";
export { shorten, sliceText } from "./shorten.ts";
export { oneLine } from "./white-space.ts";
