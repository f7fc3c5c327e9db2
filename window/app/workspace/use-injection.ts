import { useState } from "react";
import type { Injection } from "#window/features/conversation";

/** Text for the composer's field, and the way to put some there. */
export function useInjection() {
  const [injection, setInjection] = useState<Injection | null>(null);
  const inject = (text: string) =>
    setInjection((last) => (text ? { seq: (last?.seq ?? 0) + 1, text } : last));
  return [injection, inject] as const;
}
