/** A server that sends nothing for this many ms is given up. */
const SILENCE_MS = 30_000;

interface Limits {
  /** Reading stops, and fails, beyond this many bytes. */
  maxBytes: number;
  signal: AbortSignal;
  onProgress?: (received: number) => void;
}

/** The bytes at an address. */
export async function fetchLimited(
  url: URL,
  { maxBytes, signal, onProgress }: Limits,
): Promise<Buffer> {
  const request = new AbortController();
  const silence = setTimeout(
    () => request.abort(new Error(`${url.host} does not answer`)),
    SILENCE_MS,
  );
  try {
    const answer = await fetch(url, {
      cache: "no-store",
      signal: AbortSignal.any([signal, request.signal]),
    });
    if (!answer.ok || !answer.body) throw new Error(`HTTP ${answer.status}`);
    const pieces: Uint8Array[] = [];
    let received = 0;
    for await (const piece of answer.body as AsyncIterable<Uint8Array>) {
      silence.refresh();
      received += piece.length;
      if (received > maxBytes) throw new Error(`The file is longer than ${maxBytes} bytes`);
      pieces.push(piece);
      onProgress?.(received);
    }
    return Buffer.concat(pieces);
  } catch (cause) {
    // The user reads this, and "terminated" is all that the client says of a lost connection.
    if (cause instanceof TypeError) throw new Error(`No connection to ${url.host}`, { cause });
    throw cause;
  } finally {
    clearTimeout(silence);
    request.abort();
  }
}
