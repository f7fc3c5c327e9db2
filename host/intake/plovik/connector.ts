/*
 * Pairs a library with the delivery service, then keeps an event stream and a poll running that
 * both make a Receiver fetch deliveries. A pairing comes either from the stored credentials or
 * from a claim confirmed on the phone, and both ways end in the same launch step. Two abort
 * signals steer it: one for the work of the current pairing, one for closing for good. Background
 * work is tracked, so that unlinking and closing can abort it and wait until it has settled.
 */
import { once } from "node:events";
import { setTimeout as wait } from "node:timers/promises";
import type { PlovikConnectorStatus, PlovikOwner, PlovikPairing } from "#api";
import { followEvents } from "./event-stream.ts";
import { TIMES, type ImportDelivery, type PlovikOptions } from "./options.ts";
import { Claim, Stored, type Pair } from "./protocol.ts";
import { Receiver, type Reception } from "./receiver.ts";
import { PlovikService } from "./service.ts";

const PAIRING_PAUSE_MS = 30_000;
const NONE_GONE = { count: 0, lastId: null, lastAt: null };

type Options = PlovikOptions & { importDelivery: ImportDelivery };

function checkedEndpoint({ endpoint, tuning }: Options): string {
  const { protocol, hostname, username, password, search, hash } = new URL(endpoint);
  // Plain HTTP needs both the tuning flag and a literal loopback address; the name localhost is
  // refused.
  const mayBePlain = tuning?.allowLoopbackHttp && ["127.0.0.1", "[::1]"].includes(hostname);
  const isSafe = protocol === "https:" || (protocol === "http:" && mayBePlain);
  if (!isSafe || username || password || search || hash) {
    throw new Error("Explicit HTTPS endpoint required");
  }
  return endpoint.replace(/\/$/, "");
}

/** One library's connection to the Plovik delivery service. Unpaired, it sends nothing. */
export class PlovikConnector {
  readonly #options: Options;
  readonly #endpoint: string;
  readonly #times: typeof TIMES;
  /**
   * The Receiver gets this same object, so what it writes here shows in the next status.
   */
  readonly #reception: Reception = { lastReceivedAt: null, lastError: null, gone: NONE_GONE };
  readonly #jobs = new Set<Promise<unknown>>();
  readonly #closing = new AbortController();
  /** Aborts all work; after a successful unlink a new controller takes its place. */
  #work = new AbortController();
  #state: PlovikConnectorStatus["state"] = "unlinked";
  #stored: Stored | null = null;
  #owner: PlovikOwner | null = null;
  #pairedAt = 0;
  #isPairing = false;
  #started: Promise<void> | undefined;
  #unlinking: Promise<void> | undefined;

  constructor(options: Options) {
    this.#options = options;
    this.#endpoint = checkedEndpoint(options);
    this.#times = { ...TIMES, ...options.tuning };
  }

  status(): PlovikConnectorStatus {
    const { profileId, profileName } = this.#options;
    return {
      ...this.#reception,
      owner: this.#owner,
      configured: true,
      profileId,
      profileName,
      state: this.#closing.signal.aborted ? "closed" : this.#state,
      pendingAcks: this.#stored?.pendingAcks.length ?? 0,
    };
  }

  /** Takes up the stored pairing, if there is one. */
  start(): Promise<void> {
    // Later calls get the first promise, even if it failed; the credentials are read once per
    // connector.
    return (this.#started ??= this.#track(this.#start()));
  }

  /** Resolves with the code to show; waiting for the phone goes on in the background. */
  pair(): Promise<PlovikPairing> {
    return this.#track(this.#pair());
  }

  /** The pairing is forgotten only when the service has revoked it. */
  async unlink(): Promise<void> {
    if (this.#closing.signal.aborted) throw new Error("Closed");
    // Simultaneous calls share one attempt, and clearing the field afterwards lets a failed one be
    // repeated. It is not tracked as a job, because it waits for all jobs and would wait for
    // itself.
    await (this.#unlinking ??= this.#unlink().finally(() => (this.#unlinking = undefined)));
  }

  async close(): Promise<void> {
    // This comes first because it also ends a wait for the credentials and cancels the signal that
    // an unlink's revocation uses. Otherwise the waits below could last as long as those do.
    this.#closing.abort();
    await this.#stopWork();
    await this.#unlinking?.catch(() => {});
  }

  async #start(): Promise<void> {
    const { credentials, profileId } = this.#options;
    // The keychain may be asking the user, for whom a closing library does not wait.
    const closed = once(this.#closing.signal, "abort").then(() => null);
    const text = await Promise.race([credentials.read(), closed]);
    if (text === null) return;
    const stored = Stored.parse(JSON.parse(text));
    // A token saved for another endpoint or profile must not be used here.
    if (stored.endpoint !== this.#endpoint || stored.profileId !== profileId) {
      throw new Error("Credential scope mismatch");
    }
    this.#launch(stored);
  }

  async #pair(): Promise<PlovikPairing> {
    // A pairing that is still being read must not be replaced.
    await this.#started?.catch(() => {});
    const isTooSoon = Date.now() - this.#pairedAt < PAIRING_PAUSE_MS;
    // The pause counts from the start of the last attempt, even a failed one: after 10 seconds a
    // new one is refused, after 30 it may pass. A revoked connection still has its stored pairing,
    // so it needs an unlink first.
    if (this.#unlinking || this.#stored || this.#isPairing || isTooSoon) {
      throw new Error("Pairing rate limited");
    }
    this.#isPairing = true;
    this.#pairedAt = Date.now();
    const { deviceName, profileId, profileName } = this.#options;
    // Taken once, so that this pairing stays tied to its own controller after an unlink has put a
    // new one in place.
    const { signal } = this.#work;
    const service = new PlovikService(this.#endpoint, signal);
    try {
      const pair = await service.startPairing({ deviceName, profileId, profileName });
      signal.throwIfAborted();
      this.#state = "pairing";
      // From here the background job clears the pairing flag; the catch below does so only when no
      // job was started.
      void this.#track(this.#awaitPhone(service, pair, signal));
      return { code: pair.code, qrPayload: pair.qrPayload, expiresAt: pair.expiresAt };
    } catch (error) {
      this.#isPairing = false;
      throw error;
    }
  }

  async #awaitPhone(service: PlovikService, pair: Pair, signal: AbortSignal): Promise<void> {
    try {
      const stored = await this.#claim(service, pair, signal);
      if (stored) await this.#keep(stored, signal);
      else this.#state = "unlinked";
    } catch {
      // After an abort, the unlink or close that caused it decides the state and message.
      if (!signal.aborted) this.#unlinked("Pairing failed");
    } finally {
      this.#isPairing = false;
    }
  }

  /** Null when the code has expired. */
  async #claim(service: PlovikService, pair: Pair, signal: AbortSignal): Promise<Stored | null> {
    while (Date.now() < Date.parse(pair.expiresAt)) {
      await wait(this.#times.claimMs, null, { signal });
      const answer = await service.claim(pair).catch(() => undefined);
      if (answer === undefined) {
        // A failed call adds a random wait of two to four times retryBaseMs to the usual claim
        // pause. Only failed calls are retried: an answer that doesn't parse ends the pairing.
        await wait(2 * this.#times.retryBaseMs * (1 + Math.random()), null, { signal });
        continue;
      }
      const { status, connectionId, accessToken } = Claim.parse(answer);
      if (status === "pending") continue;
      if (!connectionId || !accessToken) throw new Error("Invalid claim");
      const scope = { endpoint: this.#endpoint, profileId: this.#options.profileId };
      return { version: 1, ...scope, connectionId, accessToken, pendingAcks: [] };
    }
    return null;
  }

  /** The service hands out a token once, so saving it is tried until it works. */
  async #keep(stored: Stored, signal: AbortSignal): Promise<void> {
    this.#stored = stored; // From here on an unlink revokes it.
    for (;;) {
      try {
        await this.#persist(stored);
        break;
      } catch {
        signal.throwIfAborted();
        this.#reception.lastError = "Credential storage unavailable; retrying";
        await wait(3 * this.#times.retryBaseMs, null, { signal });
      }
    }
    // The write may have succeeded after an abort, and then the connection must not start.
    signal.throwIfAborted();
    this.#reception.lastError = null;
    this.#launch(stored);
  }

  #launch(stored: Stored): void {
    // Set before the abort check: an unlink that comes while the credentials are being read waits
    // for that job and then finds the token to revoke.
    this.#stored = stored;
    const work = this.#work;
    const { signal } = work;
    if (signal.aborted) return;
    const service = new PlovikService(this.#endpoint, signal, {
      token: stored.accessToken,
      onRevoked: () => {
        // Only the first report counts, and one that arrives after an unlink doesn't overwrite its
        // message.
        if (signal.aborted) return;
        work.abort();
        this.#unlinked("Connection revoked; unlink before pairing again");
      },
    });
    const receiver = new Receiver({
      service,
      signal,
      stored,
      persist: () => this.#persist(stored),
      importDelivery: this.#options.importDelivery,
      reception: this.#reception,
    });
    const receive = () => void this.#track(receiver.reconcile());
    const poll = async (): Promise<never> => {
      for (;;) {
        receive();
        // Only for showing: a failure changes nothing.
        this.#owner = await service.owner().catch(() => this.#owner);
        // An abort rejects this wait, which is the way out of the endless loop.
        await wait(this.#times.pollMs, null, { signal });
      }
    };
    this.#state = "connecting";
    const onState = (state: "connected" | "retrying") => void (this.#state = state);
    const times = this.#times;
    void this.#track(followEvents({ service, signal, times, onState, onDeliveries: receive }));
    void this.#track(poll());
  }

  async #unlink(): Promise<void> {
    const { signal } = this.#closing;
    this.#unlinked("Unlink pending; retry if offline");
    await this.#stopWork();
    // Read only after the work has stopped, since a claim that was just finishing may still have
    // stored a token.
    const token = this.#stored?.accessToken;
    // The work signal is already aborted, so the revocation runs under the closing one. If it
    // throws, token and credentials stay for another try.
    if (token) await new PlovikService(this.#endpoint, signal, { token }).revoke();
    if (signal.aborted) return;
    await this.#options.credentials.clear();
    if (signal.aborted) return;
    this.#stored = null;
    this.#owner = null;
    this.#reception.gone = NONE_GONE;
    // An aborted controller can't be reset, and the next pairing needs a live signal.
    this.#work = new AbortController();
    this.#unlinked(null);
  }

  #unlinked(lastError: string | null): void {
    this.#state = "unlinked";
    this.#reception.lastError = lastError;
  }

  #persist(stored: Stored): Promise<void> {
    return this.#options.credentials.write(JSON.stringify(stored));
  }

  async #stopWork(): Promise<void> {
    this.#work.abort();
    await Promise.all(this.#jobs);
  }

  /** Unlink and close wait for the job. Its failure is the caller's to look at, or to leave. */
  #track<T>(job: Promise<T>): Promise<T> {
    // The stored promise never rejects, so waiting for all jobs isn't cut short by one failure.
    // The catch also handles the job's own rejection for callers that ignore it.
    const settled: Promise<unknown> = job.catch(() => {}).then(() => this.#jobs.delete(settled));
    this.#jobs.add(settled);
    return job;
  }
}
