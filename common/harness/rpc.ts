import { z } from "zod";

export const RpcId = z.union([z.number(), z.string()]);
export type RpcId = z.infer<typeof RpcId>;

export const RpcRequest = z.object({
  jsonrpc: z.literal("2.0"),
  id: RpcId,
  method: z.string(),
  params: z.unknown().optional(),
});
export type RpcRequest = z.infer<typeof RpcRequest>;

export const RpcError = z.object({
  code: z.int(),
  message: z.string(),
  data: z.unknown().optional(),
});
export type RpcError = z.infer<typeof RpcError>;

/** Told apart by the presence of `error`. */
export const RpcResponse = z.union([
  z.object({ jsonrpc: z.literal("2.0"), id: RpcId.nullable(), error: RpcError }),
  z.object({ jsonrpc: z.literal("2.0"), id: RpcId, result: z.unknown() }),
]);
export type RpcResponse = z.infer<typeof RpcResponse>;

export const RPC_ERROR = {
  PARSE: -32700,
  INVALID_REQUEST: -32600,
  METHOD_NOT_FOUND: -32601,
  INVALID_PARAMS: -32602,
  INTERNAL: -32603,
  UNAUTHORIZED: -32001,
  SESSION_NOT_FOUND: -32004,
  /** The session's state forbids the call; `data.code` says why. */
  RUN_STATE: -32005,
  PROVIDER_NOT_FOUND: -32006,
} as const;

/** The code of a message that has neither text nor attachments, and the failure message of that rule. */
export const EMPTY_MESSAGE = "empty_message";
