export { preloadRelationsStage, RelationsStage } from "./lazy-stage.ts";
