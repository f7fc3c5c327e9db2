import type { UseQueryResult } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { ApiError, explanationOf } from "#window/lib";
import { OfflineState, WorkingState } from "#window/states";
import { ErrorState } from "#window/ui";

/** What a stage shows while its data is on the way or can't be had; null when there is an answer to show. */
export function queryState({ data, error, isPending, refetch }: UseQueryResult): ReactNode {
  if (isPending) return <WorkingState />;
  if (error instanceof ApiError && error.isNetwork)
    return <OfflineState onRetry={() => void refetch()} />;
  return !data || explanationOf(error) ? <ErrorState error={error} onRetry={refetch} /> : null;
}

/** Hides a stage's canvas behind one of the states, which stands in the middle. */
export function StageCover({ children }: { children: ReactNode }) {
  return (
    <div className="absolute inset-0 z-20 grid place-items-center bg-background px-6 pt-13.5">
      {children}
    </div>
  );
}
