export { dimOf, engineKindOf, type EngineKind } from "./kinds.ts";
export {
  graphIsEmpty,
  graphOverviewQuery,
  graphQuery,
  useClusterQueries,
  useGraphOverview,
  useGraphQuery,
  useGraphSearch,
  useNodeDetail,
} from "./graph-queries.ts";
export { relationText } from "./relation-text.ts";
