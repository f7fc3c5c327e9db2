export { defaultRgPath } from "./tools/ripgrep.ts";
