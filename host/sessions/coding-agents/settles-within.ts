/** Whether something ends, well or badly, within a time. The wait doesn't keep the host alive. */
export async function settlesWithin(work: Promise<unknown>, ms: number): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  const timer = setTimeout(resolve, ms, false).unref();
  const settle = () => resolve(true);
  work.then(settle, settle);
  return promise.finally(() => clearTimeout(timer));
}
