import { useMutation } from "@tanstack/react-query";
import { errorText } from "#window/lib";
import { toast } from "#window/ui";

export function tellFailure(error: unknown): void {
  toast(errorText(error), "error");
}

/**
 * A change that the user makes; its failure is told here. What `mutate` is given to do afterwards
 * happens only while the component that asked is still on the screen.
 */
export function useChange<Variables = void, Result = void>(
  change: (variables: Variables) => Promise<Result>,
) {
  // The variables may hold a key, so nothing is kept.
  return useMutation({ mutationFn: change, onError: tellFailure, gcTime: 0 });
}
