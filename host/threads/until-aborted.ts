/** The result, or the signal's reason as soon as it is aborted; the work behind the result goes on. */
export async function untilAborted<T>(result: Promise<T>, signal?: AbortSignal): Promise<T> {
  if (!signal) return result;
  const { promise: aborted, reject } = Promise.withResolvers<never>();
  const stop = () => reject(signal.reason as Error);
  if (signal.aborted) stop();
  signal.addEventListener("abort", stop);
  try {
    return await Promise.race([aborted, result]);
  } finally {
    signal.removeEventListener("abort", stop);
  }
}
