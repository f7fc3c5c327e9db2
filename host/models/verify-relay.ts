/*
 * Sends a verification request to the relay and turns whatever happens into an outcome, so that
 * failed requests come back as values and not as exceptions. The outer `ask` reads the key and
 * checks the cooldown, the inner `ask` sends and retries once, and `readReply` judges status and
 * shape. The cooldown is the only state kept between questions; it lives in the closure, so each
 * client has its own.
 */
import { setTimeout as wait } from "node:timers/promises";
import type { Verifier, VerifyAnswer, VerifyOutcome, VerifyRequest } from "#engine";
import { isObject, parseObject } from "#text";
import type { CredentialStore, Fetch } from "./client.ts";
import { redacted } from "./provider-errors.ts";
import { RELAY_PROVIDER_ID } from "./relay.ts";

/**
 * Holds for each try separately: a busy relay can keep a question for two limits and the pause,
 * about 241 seconds.
 */
const VERIFY_TIMEOUT_MS = 120_000;
const COOLDOWN_MS = 600_000;

export interface VerifyRelayOptions {
  baseUrl: string;
  credentials: CredentialStore;
  fetch?: Fetch;
  /** Milliseconds since the epoch. */
  now?: () => number;
  /** Waits before the second try; rejects when the signal aborts. */
  sleep?: (ms: number, signal?: AbortSignal) => Promise<unknown>;
}

const sleepFor = (ms: number, signal?: AbortSignal) =>
  wait(ms, undefined, { ...(signal && { signal }) });

/**
 * Only `busy` leads to a second try, and only `auth` and `unconfigured` start the cooldown.
 * `bad_response` is kept for a status of 200 with an unusable body.
 */
type Reason =
  | "auth"
  | "unconfigured"
  | "busy"
  | "bad_request"
  | "network"
  | "timeout"
  | "aborted"
  | "bad_response";

interface Refusal {
  reason: Reason;
  message: string;
}

/**
 * The body may be null, so whoever reads it has to allow for that, also when the status is 200.
 */
interface Reply {
  status: number;
  body: Record<string, unknown> | null;
}

/** The relay's judge of extracted results. After a refusal that won't pass soon, it isn't asked for a while. */
export function createVerifyRelayClient(options: VerifyRelayOptions): Verifier {
  const {
    baseUrl,
    credentials,
    fetch = globalThis.fetch,
    now = Date.now,
    sleep = sleepFor,
  } = options;
  const url = `${baseUrl.replace(/\/+$/, "")}/verify`;
  /** Holds for one key only: with another, the next question may succeed. */
  let cooldown: (Refusal & { key: string | undefined; until: number }) | null = null;

  // The time limit covers reading the body too, since the signal stays tied to the response after
  // its headers have come.
  async function send(body: string, key: string, signal?: AbortSignal): Promise<Reply> {
    const limit = AbortSignal.timeout(VERIFY_TIMEOUT_MS);
    const response = await fetch(url, {
      method: "POST",
      headers: { authorization: `Bearer ${key}`, "content-type": "application/json" },
      body,
      signal: signal ? AbortSignal.any([signal, limit]) : limit,
    });
    return { status: response.status, body: parseObject(await response.text()) };
  }

  async function ask(
    request: VerifyRequest,
    key: string | undefined,
    signal?: AbortSignal,
  ): Promise<Reply | Refusal> {
    if (!key) return { reason: "unconfigured", message: "没有保存 Kestrilon 中转的 key" };
    try {
      const body = JSON.stringify(request);
      const reply = await send(body, key, signal);
      // Any other status is final here, also a refusal; `readReply` sorts those out later.
      if (reasonOf(reply) !== "busy") return reply;
      // Waits from 800 to just under 1,500 ms, at random, so that clients turned away together
      // don't return together. A cancellation during the pause rejects and ends in the `catch`
      // below.
      await sleep(800 + Math.random() * 700, signal);
      // Without `await`, a failure of the second try would slip past the `catch` and reject the
      // whole question.
      return await send(body, key, signal);
    } catch (error) {
      // Has to come first: a caller's signal can itself abort with a `TimeoutError`, which would
      // otherwise pass for the limit of 120 seconds.
      if (signal?.aborted) return { reason: "aborted", message: "已取消" };
      const { name, message } = error as Error;
      if (name === "TimeoutError") return { reason: "timeout", message: "120s 没等到回复" };
      return { reason: "network", message };
    }
  }

  return {
    name: "kestrilon-relay",
    async ask(request, signal) {
      const startedAt = now();
      // Read anew for each question, so a changed key counts at once. A store that fails is
      // treated like one without a key.
      const credential = await credentials.read(RELAY_PROVIDER_ID).catch(() => undefined);
      const key = credential?.type === "api_key" ? credential.key : undefined;
      // An absent key is compared as well: after `unconfigured` for want of a key, storing one
      // ends the wait immediately.
      if (cooldown && cooldown.until > startedAt && cooldown.key === key) {
        const { reason, message } = cooldown;
        return { ok: false, reason, message: `${message}(冷却中)`, latencyMs: 0 };
      }

      const reply = await ask(request, key, signal);
      // Only a `Reply` has a `status`; a `Refusal` from the inner `ask` is already an outcome.
      const outcome = "status" in reply ? readReply(reply, key) : reply;
      const latencyMs = now() - startedAt;
      if (!("reason" in outcome)) return { ok: true, ...outcome, latencyMs };
      if (outcome.reason === "auth" || outcome.reason === "unconfigured") {
        // Counted from the end of the request, not from `startedAt`. There is one slot, so a
        // refusal of another key replaces the earlier cooldown.
        cooldown = { ...outcome, key, until: now() + COOLDOWN_MS };
      }
      return { ok: false, ...outcome, latencyMs };
    },
  };
}

/**
 * Examples: 403 gives `auth`, 404 `bad_request`, 500 `network`. A 200 also falls through to
 * `network`, which has no effect: the retry only asks whether it is `busy`, and `readReply` calls
 * this for other statuses alone.
 */
function reasonOf({ status, body }: Reply): Reason {
  if (status === 401 || status === 403) return "auth";
  // Must precede the general 503 below, or a relay without a verifier would be asked twice and
  // never cooled down.
  if (status === 503 && body?.code === "verifier_unconfigured") return "unconfigured";
  if (status === 429 || status === 503) return "busy";
  return status >= 400 && status < 500 ? "bad_request" : "network";
}

type Verdict = Omit<Extract<VerifyOutcome, { ok: true }>, "ok" | "latencyMs">;

function readReply(reply: Reply, key: string | undefined): Verdict | Refusal {
  const { status, body } = reply;
  if (status !== 200) {
    const message = typeof body?.error === "string" ? body.error : `HTTP ${status}`;
    // The relay's text may repeat the key, so it is redacted here, before it reaches the caller or
    // the cooldown.
    return { reason: reasonOf(reply), message: redacted(message, key) };
  }
  if (typeof body?.model !== "string" || !isObject(body.answers)) {
    return { reason: "bad_response", message: "回包形状认不出" };
  }
  const tokens = isObject(body.usage) ? body.usage.input_tokens : 0;
  // Malformed answers are left out one by one and don't spoil the rest, so a success may hold
  // fewer answers than questions, or none.
  return {
    model: body.model,
    answers: Object.fromEntries(
      Object.entries(body.answers).filter((entry): entry is [string, VerifyAnswer] =>
        isAnswer(entry[1]),
      ),
    ),
    inputTokens: typeof tokens === "number" ? tokens : 0,
  };
}

/**
 * A `noul` answer needs just its number; `choice` and `score` need `probabilities` as well, whose
 * contents are not checked.
 */
function isAnswer(answer: unknown): answer is VerifyAnswer {
  if (!isObject(answer)) return false;
  const { type, noul, choice, score, probabilities } = answer;
  if (type === "noul") return typeof noul === "number";
  if (!isObject(probabilities)) return false;
  return type === "choice"
    ? typeof choice === "string"
    : type === "score" && typeof score === "number";
}
