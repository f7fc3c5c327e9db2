/** Whether the user has asked the system that nothing should move by itself. */
export const reducedMotion = () => globalThis.matchMedia?.("(prefers-reduced-motion: reduce)");
