import { createContext, use, type ReactNode } from "react";

const Sight = createContext(true);

/** Tells the pictures inside whether they can be seen. Covered pictures rest. */
export function InSight({ when, children }: { when: boolean; children: ReactNode }) {
  return <Sight value={use(Sight) && when}>{children}</Sight>;
}

export const useInSight = () => use(Sight);
