export { argumentsHash, canonicalJson } from "./canonical-json.ts";
export { realpathDeep } from "./real-path.ts";
