/** From now on nothing that this process asks for leaves the computer. */
export function goOffline(): void {
  const { fetch } = globalThis;
  globalThis.fetch = (input, init) => {
    const { hostname } = new URL(input instanceof Request ? input.url : input);
    if (hostname === "127.0.0.1") return fetch(input, init);
    return Promise.reject(new TypeError(`No way to ${hostname} in a test`));
  };
}
