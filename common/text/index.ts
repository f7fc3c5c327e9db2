export { canonicalJson } from "./canonical-json.ts";
export { decodeText } from "./decode-text.ts";
export { fieldsOf, isObject, listOf, parseObject, textOf } from "./json-object.ts";
export { messageOf } from "./message-of.ts";
export { normalizeForMatch, normalizeForMatch as normalizeName } from "./normal-form.ts";
export { isSecretVariable } from "./secret-variable.ts";
export { shorten, shortenTitle, sliceText } from "./shorten.ts";
export { uniqueNames } from "./unique-names.ts";
export { oneLine } from "./white-space.ts";
