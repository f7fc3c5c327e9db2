import { RPC_ERROR, type RpcError } from "#harness";

/** Any HTTP answer that has no code of its own. */
const HTTP_FAILURE = -32000;

/** A request to the harness that was refused or failed. */
export class HarnessRpcError extends Error {
  override readonly name = "HarnessRpcError";
  readonly code: number;
  readonly data: unknown;
  /** The stable name of what was wrong, by which the window finds its own text. */
  readonly reason: string | undefined;

  constructor({ code, message, data }: RpcError) {
    super(message);
    this.code = code;
    this.data = data;
    const reason = (data as { code?: unknown } | null | undefined)?.code;
    this.reason = typeof reason === "string" ? reason : undefined;
  }
}

/** The error of an answer without success; each route gives some statuses a code. */
export async function httpError(
  response: Response,
  codes: Partial<Record<number, keyof typeof RPC_ERROR>>,
): Promise<HarnessRpcError> {
  const body = (await response.json().catch(() => null)) as {
    error?: unknown;
    code?: unknown;
  } | null;
  const code = codes[response.status];
  return new HarnessRpcError({
    code: code ? RPC_ERROR[code] : HTTP_FAILURE,
    message: typeof body?.error === "string" ? body.error : `HTTP ${response.status}`,
    ...(typeof body?.code === "string" && { data: { code: body.code } }),
  });
}
