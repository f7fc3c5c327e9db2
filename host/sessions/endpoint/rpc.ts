import { diskFullText } from "#disk";
import {
  EMPTY_MESSAGE,
  isRpcMethod,
  methods,
  RPC_ERROR,
  RpcRequest,
  type RpcError,
  type RpcId,
  type RpcResponse,
} from "#harness";
import { messages } from "#language";
import { messageOf } from "#text";
import { ProviderNotFoundError, refusal, RunStateError } from "../errors.ts";
import { SessionNotFoundError } from "../log/storage.ts";
import { httpText } from "./answers.ts";
import { InvalidParamsError, type Methods } from "./methods.ts";

/** Answers one call. A failure is an answer too. */
export async function answerCall(handlers: Methods, request: Request): Promise<RpcResponse> {
  const text = messages(httpText);

  let body: unknown;
  try {
    body = await request.json();
  } catch {
    return failed(null, RPC_ERROR.PARSE, text.parse);
  }
  const call = RpcRequest.safeParse(body);
  if (!call.success) {
    return failed(null, RPC_ERROR.INVALID_REQUEST, text.badRequest, call.error.issues);
  }
  const { id, method } = call.data;
  if (!isRpcMethod(method)) {
    return failed(id, RPC_ERROR.METHOD_NOT_FOUND, text.methodNotFound(method));
  }
  const params = methods[method].params.safeParse(call.data.params ?? {});
  if (!params.success) {
    const { issues } = params.error;
    return issues.some(({ message }) => message === EMPTY_MESSAGE)
      ? failed(id, RPC_ERROR.INVALID_PARAMS, refusal("emptyMessage").message, {
          code: EMPTY_MESSAGE,
          issues,
        })
      : failed(id, RPC_ERROR.INVALID_PARAMS, text.badParams, issues);
  }
  try {
    // The table pairs each method with its own parameters, which the compiler cannot follow here.
    const handler = handlers[method] as (params: unknown) => unknown;
    return { jsonrpc: "2.0", id, result: await handler(params.data) };
  } catch (error) {
    const { code, message, data } = errorOf(error);
    return failed(id, code, message, data);
  }
}

const failed = (id: RpcId | null, code: number, message: string, data?: unknown): RpcResponse => ({
  jsonrpc: "2.0",
  id,
  error: { code, message, ...(data === undefined ? {} : { data }) },
});

function errorOf(error: unknown): RpcError {
  if (error instanceof SessionNotFoundError) {
    return { code: RPC_ERROR.SESSION_NOT_FOUND, message: error.message };
  }
  if (error instanceof RunStateError) {
    return { code: RPC_ERROR.RUN_STATE, message: error.message, data: { code: error.code } };
  }
  if (error instanceof ProviderNotFoundError) {
    return { code: RPC_ERROR.PROVIDER_NOT_FOUND, message: error.message };
  }
  if (error instanceof InvalidParamsError) {
    return { code: RPC_ERROR.INVALID_PARAMS, message: error.message, data: { code: error.code } };
  }
  console.error("[harness] rpc failed:", error);
  return {
    code: RPC_ERROR.INTERNAL,
    message: diskFullText(error) ?? messageOf(error),
  };
}
