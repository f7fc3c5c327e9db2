import { setTimeout as wait } from "node:timers/promises";
import {
  MAX_DURATION_MS,
  transcribeRoutes,
  type AnswerOf,
  type RouteDefinition,
  type TranscriptionState as Task,
} from "#api";
import type { HostTexts } from "#catalogue";
import type { Transcriber, Transcript } from "#records";
import { messageOf } from "#text";
import { readTranscriptionCheckpoint, transcriptionOwner, type Checkpoint } from "./checkpoint.ts";
import { BackendError, type BackendClient, type CallOptions } from "./client.ts";
import { upload } from "./upload.ts";

/** The pause between two questions about a running task; retries begin with it and double it. */
const POLL_MS = 3000;
const LONGEST_PAUSE_MS = 30_000;
/** After a minute without an answer, a request counts as lost. */
const REQUEST_TIMEOUT_MS = 60_000;

export interface TranscriberOptions {
  client: BackendClient;
  /** The user's access key at this moment. */
  accessKey: () => Promise<string | undefined>;
  t: HostTexts;
  log: (line: string) => void;
  /** Rejects when the signal aborts. */
  sleep?: (ms: number, signal: AbortSignal | undefined) => Promise<unknown>;
}

type Recording = Parameters<Transcriber["transcribe"]>[0];
type Run = Parameters<Transcriber["transcribe"]>[1];

/**
 * Has the maker's backend transcribe recordings. Each goes on from its checkpoint, and waits for a
 * network that is down until it is cancelled.
 */
export function createBackendTranscriber(options: TranscriberOptions): Transcriber {
  return {
    async transcribe(recording, run) {
      try {
        run.signal?.throwIfAborted();
        return await new Transcription(options, run).finish(recording);
      } catch (error) {
        if (!run.signal?.aborted) throw error;
        throw new DOMException(options.t("transcribe.cancelled"), "AbortError");
      }
    },
    release: (run) =>
      new Transcription(options, run)
        .releaseLeftover()
        .catch((error: unknown) => options.log(`转写 ack 失败:${messageOf(error)}`)),
  };
}

const isFinal = ({ status }: Task) => status === "succeeded" || status === "failed";

const isPassing = (error: unknown) =>
  error instanceof BackendError && ([0, 408, 429].includes(error.status) || error.status >= 500);

const isRefusal = (error: unknown, status: number, code: string) =>
  error instanceof BackendError && error.status === status && error.code === code;

/** The task is of no use any more: the backend has forgotten it, or its upload target has expired. */
class TaskLost extends Error {}

/** One attempt at one recording. */
class Transcription {
  readonly #options: TranscriberOptions;
  readonly #run: Run;
  #owner = "";
  #checkpoint: Checkpoint | null = null;
  #duration: { durationMs?: number } = {};

  constructor(options: TranscriberOptions, run: Run) {
    this.#options = options;
    this.#run = run;
  }

  async finish(recording: Recording): Promise<Transcript> {
    const { log } = this.#options;
    const { signal, onStatus } = this.#run;
    await this.#readCheckpoint();
    const durationMs = await recording.probeDurationMs();
    if (durationMs && durationMs <= MAX_DURATION_MS) this.#duration = { durationMs };

    let retries = 0;
    let lostTasks = 0;
    let hasUploadedAgain = false;
    for (;;) {
      signal?.throwIfAborted();
      try {
        return await this.#takeResult(await this.#advance(recording));
      } catch (error) {
        signal?.throwIfAborted();
        if (isRefusal(error, 409, "upload_incomplete") && !hasUploadedAgain) {
          hasUploadedAgain = true;
          log(
            `转写 ${this.#checkpoint?.id} 的录音已不在云端(upload_incomplete),收掉旧任务重新上传`,
          );
          await this.#release();
          continue;
        }
        if (!(error instanceof TaskLost) && !isPassing(error)) throw error;
        // Only the first restart comes without a pause: a backend that forgets every task must not be flooded.
        if (error instanceof TaskLost && lostTasks++ === 0) continue;
        onStatus?.("reconnecting");
        await this.#sleep(Math.min(POLL_MS * 2 ** retries++, LONGEST_PAUSE_MS));
      }
    }
  }

  /** Gives back the task that a finished transcription's checkpoint still names, if there is one. */
  async releaseLeftover(): Promise<void> {
    if ((await this.#run.state.read()) === null) return;
    await this.#readCheckpoint();
    await this.#release();
  }

  async #readCheckpoint(): Promise<void> {
    const { client, t } = this.#options;
    this.#owner = transcriptionOwner(client.baseUrl, await this.#key());
    this.#checkpoint = await readTranscriptionCheckpoint(this.#run.state, this.#owner, t);
  }

  /** Leads the task from where the checkpoint stands to its end. */
  async #advance(recording: Recording): Promise<Task> {
    const { onStatus } = this.#run;
    const checkpoint = this.#checkpoint ?? (await this.#create(recording));
    const { id } = checkpoint;
    let task = await this.#get(id);
    if (task.status === "created") {
      if (checkpoint.stage === "created") await this.#upload(checkpoint, recording.bytes);
      task = await this.#ask(transcribeRoutes.start, { params: { id }, body: this.#duration });
    }
    if (isFinal(task)) return task;

    await this.#remember({ ...checkpoint, stage: "submitted" });
    onStatus?.(task.status === "running" ? "running" : "submitted");
    while (!isFinal(task)) {
      await this.#sleep(POLL_MS);
      task = await this.#get(id);
      if (task.status === "running") onStatus?.("running");
    }
    return task;
  }

  async #create({ bytes, filename, mime, ref }: Recording): Promise<Checkpoint> {
    this.#run.onStatus?.("uploading");
    const file = { filename, mime: mime || "application/octet-stream", size: bytes.size };
    const body = { ...file, ...(ref && { ref }), ...this.#duration };
    const created = await this.#ask(transcribeRoutes.create, { body });
    return this.#remember({
      version: 1,
      owner: this.#owner,
      id: created.id,
      stage: "created",
      upload: created.upload,
      expiresAt: Date.now() + created.expiresIn * 1000,
    });
  }

  async #get(id: string): Promise<Task> {
    try {
      return await this.#ask(transcribeRoutes.get, { params: { id } });
    } catch (error) {
      if (!isRefusal(error, 404, "not_found")) throw error;
      await this.#forget();
      throw new TaskLost();
    }
  }

  async #upload(checkpoint: Checkpoint, bytes: Blob): Promise<void> {
    if (Date.now() >= checkpoint.expiresAt) {
      await this.#release();
      throw new TaskLost();
    }
    this.#run.onStatus?.("uploading");
    const status = await upload(checkpoint.upload, bytes, this.#run.signal);
    if (status < 200 || status > 299) {
      const text = this.#options.t("transcribe.uploadFailed", { status });
      throw new BackendError(status, "upload", text);
    }
    await this.#remember({ ...checkpoint, stage: "uploaded" });
  }

  async #takeResult({ id, status, transcript, error, errorCode }: Task): Promise<Transcript> {
    const { t, log } = this.#options;
    if (status === "succeeded" && transcript) {
      // The backend deletes its copy only when ours is safe.
      await this.#run.state.complete(transcript);
      await this.#release();
      return transcript;
    }
    await this.#forget();
    if (!errorCode) throw new Error(error || t("transcribe.failed.unknown"));
    if (error) log(`转写失败 ${id}:${error}`);
    throw new Error(t(`transcribe.failed.${errorCode}`));
  }

  /**
   * Tells the backend to delete the task, and forgets it whatever the answer. A stop that cuts the
   * request off leaves the checkpoint, so that the next attempt asks again.
   */
  async #release(): Promise<void> {
    const { id } = this.#checkpoint!;
    await this.#ask(transcribeRoutes.ack, { params: { id } }).catch((error: unknown) => {
      this.#run.signal?.throwIfAborted();
      this.#options.log(`转写 ack 失败 ${id}:${messageOf(error)}`);
    });
    await this.#forget();
  }

  async #remember(checkpoint: Checkpoint): Promise<Checkpoint> {
    await this.#run.state.write(checkpoint);
    return (this.#checkpoint = checkpoint);
  }

  async #forget(): Promise<void> {
    await this.#run.state.clear();
    this.#checkpoint = null;
  }

  /** One request under the key that owns the task; nothing is done with an answer of the wrong shape. */
  async #ask<Route extends RouteDefinition>(
    route: Route,
    request: CallOptions<Route>,
  ): Promise<AnswerOf<Route>> {
    const { client, t } = this.#options;
    const key = await this.#key();
    if (transcriptionOwner(client.baseUrl, key) !== this.#owner)
      throw new Error(t("transcribe.keyChanged"));
    const limit = AbortSignal.timeout(REQUEST_TIMEOUT_MS);
    const signal = this.#run.signal ? AbortSignal.any([this.#run.signal, limit]) : limit;
    const headers = { authorization: `Bearer ${key}` };
    try {
      const answer = await client.call(route, { ...request, headers, signal });
      return route.response.parse(answer) as AnswerOf<Route>;
    } catch (cause) {
      throw cause instanceof BackendError ? cause : new Error(t("transcribe.badAnswer"), { cause });
    }
  }

  async #key(): Promise<string> {
    const key = await this.#options.accessKey();
    if (!key) throw new Error(this.#options.t("transcribe.noKey"));
    return key;
  }

  #sleep(ms: number): Promise<unknown> {
    const { signal } = this.#run;
    return this.#options.sleep?.(ms, signal) ?? wait(ms, undefined, { signal });
  }
}
