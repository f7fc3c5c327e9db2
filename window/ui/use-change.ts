import { useMutation, type MutateOptions } from "@tanstack/react-query";
import { useRef } from "react";
import { toastError } from "./toasts.ts";

/**
 * A change that the user makes, one at a time: a second press while it runs does nothing. Its
 * failure is told in a toast. The callbacks given to `mutate` run only while the component that
 * asked is still on the screen.
 */
export function useChange<Variables = void, Result = void>(
  change: (variables: Variables) => Promise<Result>,
  onError: (error: unknown) => void = toastError,
) {
  // `isPending` changes with the next render, too late for a double click.
  const isRunning = useRef(false);
  const { mutate, isPending } = useMutation({
    mutationFn: change,
    onError,
    onSettled: () => void (isRunning.current = false),
    gcTime: 0, // The variables may hold a key.
  });
  return {
    isPending,
    mutate: (variables: Variables, afterwards?: MutateOptions<Result, unknown, Variables>) => {
      if (isRunning.current) return;
      isRunning.current = true;
      mutate(variables, afterwards);
    },
  };
}
