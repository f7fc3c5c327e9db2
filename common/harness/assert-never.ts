/** Closes a switch over a closed set of kinds: the compiler proves it unreachable, and it throws if data disagrees. */
export function assertNever(value: never, what = "value"): never {
  throw new Error(`unexpected ${what}: ${JSON.stringify(value)}`);
}
