export { anchorKeyOf } from "./anchor.ts";
