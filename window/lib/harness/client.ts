import {
  ATTACHMENTS_ROUTE,
  AttachmentUploadResult,
  FILES_ROUTE,
  FileTreeResult,
  methods,
  type Attachment,
  type RpcError,
  type RpcMethod,
  type RpcParamsInput,
  type RpcResult,
} from "#harness";
import { HarnessRpcError, httpError } from "./errors.ts";
import { follow, type FollowOptions } from "./follow.ts";

export interface HarnessClientOptions {
  baseUrl: string;
  token: string;
  fetch?: typeof fetch;
}

const byFile = { 404: "SESSION_NOT_FOUND" } as const;

/** The window's client for the chat service. Requests that fail throw a `HarnessRpcError`. */
export class HarnessClient {
  readonly #base: string;
  readonly #token: string;
  readonly #fetch: typeof fetch;
  #nextId = 1;

  constructor({ baseUrl, token, fetch: send }: HarnessClientOptions) {
    this.#base = baseUrl.replace(/\/$/, "");
    this.#token = token;
    this.#fetch = send ?? ((...request) => fetch(...request));
  }

  async rpc<Method extends RpcMethod>(
    method: Method,
    params?: RpcParamsInput<Method>,
  ): Promise<RpcResult<Method>> {
    const response = await this.#fetch(`${this.#base}/rpc`, {
      method: "POST",
      headers: { "content-type": "application/json", ...this.#authorization },
      body: JSON.stringify({ jsonrpc: "2.0", id: this.#nextId++, method, params }),
    });
    if (!response.ok) throw await httpError(response, { 401: "UNAUTHORIZED" });
    const { error, result } = (await response.json()) as { error?: RpcError; result?: unknown };
    if (error) throw new HarnessRpcError(error);
    return methods[method].result.parse(result) as RpcResult<Method>;
  }

  async uploadAttachments(
    sessionId: string,
    files: readonly (File | { blob: Blob; name: string })[],
  ): Promise<Attachment[]> {
    const form = new FormData();
    for (const file of files) form.append("files", "blob" in file ? file.blob : file, file.name);
    const response = await this.#fetch(this.#url(ATTACHMENTS_ROUTE, { sessionId }), {
      method: "POST",
      headers: this.#authorization,
      body: form,
    });
    if (!response.ok) throw await httpError(response, { 401: "UNAUTHORIZED", ...byFile });
    return AttachmentUploadResult.parse(await response.json()).attachments;
  }

  /** The address holds the token, since elements such as `<img>` send no headers. */
  attachmentUrl(sessionId: string, attachmentId: string): string {
    const path = `${ATTACHMENTS_ROUTE}/${encodeURIComponent(sessionId)}/${encodeURIComponent(attachmentId)}`;
    return this.#url(path, { token: this.#token });
  }

  fetchAttachment(sessionId: string, attachmentId: string): Promise<Blob> {
    return this.#bytes(this.attachmentUrl(sessionId, attachmentId));
  }

  /** `path` is relative to the working folder, or absolute. */
  workspaceFileUrl(sessionId: string, path: string): string {
    return this.#url(`${FILES_ROUTE}/${encodeURIComponent(sessionId)}`, {
      path,
      token: this.#token,
    });
  }

  fetchWorkspaceFile(sessionId: string, path: string): Promise<Blob> {
    return this.#bytes(this.workspaceFileUrl(sessionId, path));
  }

  /** One folder of the working folder, which itself is the empty text. */
  async fetchWorkspaceTree(sessionId: string, path = ""): Promise<FileTreeResult> {
    const url = this.#url(`${FILES_ROUTE}/${encodeURIComponent(sessionId)}/tree`, { path });
    const response = await this.#fetch(url, { headers: this.#authorization });
    if (!response.ok) throw await httpError(response, byFile);
    return FileTreeResult.parse(await response.json());
  }

  /** Follows a session, over broken connections too, until the returned function is called. */
  subscribe(sessionId: string, options: FollowOptions): () => void {
    return follow((from, signal) => {
      const query: Record<string, string> = { sessionId, token: this.#token };
      if (from !== undefined) query["from"] = String(from);
      return this.#fetch(this.#url("/events", query), {
        headers: { accept: "text/event-stream" },
        signal,
      });
    }, options);
  }

  get #authorization() {
    return { authorization: `Bearer ${this.#token}` };
  }

  #url(path: string, query: Record<string, string>): string {
    return `${this.#base}${path}?${new URLSearchParams(query)}`;
  }

  async #bytes(url: string): Promise<Blob> {
    const response = await this.#fetch(url);
    if (!response.ok) throw await httpError(response, byFile);
    return response.blob();
  }
}
