export const pause = (ms: number) => new Promise<void>((elapsed) => setTimeout(elapsed, ms));
