/** An answer as it goes over the wire. Made in a reading thread, it costs the host nothing to pass on. */
export function jsonBytes(answer: object): Uint8Array<ArrayBuffer> {
  return new TextEncoder().encode(JSON.stringify(answer));
}
