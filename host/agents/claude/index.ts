export { ClaudeProvider } from "./provider.ts";
