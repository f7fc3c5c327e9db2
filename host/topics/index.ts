export { GraphLinkError } from "./graph-link-error.ts";
export { graphLinkOf, inferenceInfoOf } from "./graph-link.ts";
export {
  pairKeyOf,
  rejectInference,
  reprojectOrDropEdge,
  retireContributions,
} from "./reject-inference.ts";
