export { dimOf, engineKindOf, type EngineKind } from "./kinds.ts";
