/** What carries out every `fetch`, also through a proxy. */
type Dispatcher = NonNullable<RequestInit["dispatcher"]>;

/** Where Node keeps its own. */
const NODES_OWN = Symbol.for("undici.globalDispatcher.2");

/**
 * Takes from a `fetch` its limit of 300 seconds without a byte; how long to wait is the caller's affair. The
 * end of a connection is still noticed, also when the other computer has lost its power: Node probes it.
 */
export const unhurried = {
  dispatch(request, handler) {
    const own = (globalThis as unknown as Record<symbol, Dispatcher>)[NODES_OWN]!;
    return own.dispatch({ ...request, headersTimeout: 0, bodyTimeout: 0 }, handler);
  },
} satisfies Pick<Dispatcher, "dispatch"> as unknown as Dispatcher;
