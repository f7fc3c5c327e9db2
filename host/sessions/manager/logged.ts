/** Does what must not disturb whoever caused it: a failure is only logged. */
export function logged(failure: string, work: () => void): void {
  try {
    work();
  } catch (error) {
    console.error(`[harness] ${failure}:`, error);
  }
}
