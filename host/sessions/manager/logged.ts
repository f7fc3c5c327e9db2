/** Does work whose failure must not reach the caller: it is only logged. */
export function logged(failure: string, work: () => void): void {
  try {
    work();
  } catch (error) {
    console.error(`[harness] ${failure}:`, error);
  }
}
