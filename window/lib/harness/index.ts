export { HarnessClient, type HarnessClientOptions } from "./client.ts";
export { HarnessRpcError } from "./errors.ts";
export type { FollowOptions } from "./follow.ts";
export { SnapshotStore } from "./snapshot-store.ts";
