export type { KestrilonOptions } from "./options.ts";
export { KestrilonProvider } from "./provider.ts";
export { defaultRgPath } from "./tools/ripgrep.ts";
