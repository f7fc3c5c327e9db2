import type { ReactNode } from "react";

/** Hides a stage's canvas behind one of the states, which stands in the middle. */
export function StageCover({ children }: { children: ReactNode }) {
  return (
    <div className="absolute inset-0 z-20 grid place-items-center bg-background px-6 pt-13.5">
      {children}
    </div>
  );
}
