import { getRouteApi, type AnyRouter } from "@tanstack/react-router";
import { queryClient, queryKeys, Store } from "#window/lib";
import { workspaceSearchSchema, type WorkspaceSearch } from "../workspace-search.ts";
import { operations, type Step } from "./address-operations.ts";

const route = getRouteApi("/workspace");
let router: AnyRouter;

/** Hands the window's one router to the operations below. */
export function followRouter(made: AnyRouter): void {
  router = made;
}

/** A value of the address; the component renders again when that value changes. */
export function useAddress<Value>(select: (search: WorkspaceSearch) => Value): Value {
  return route.useSearch({ select, structuralSharing: false } as never) as Value;
}

/** The address as the last operation left it, even when nothing has been drawn since. */
export const currentAddress = (): WorkspaceSearch =>
  workspaceSearchSchema.parse(router.options.parseSearch(router.history.location.search));

/** Rises whenever a file is opened, so that one which is shown already goes back to its place. */
export const fileOpenRequest = new Store(0);

function take(step: Step): void {
  const { opensFile, ...change } = step(currentAddress());
  if (opensFile) fileOpenRequest.set(fileOpenRequest.get() + 1);
  // Scroll positions are restored by "back" alone: here they would be applied to what is being opened.
  void router.navigate({ to: "/workspace", resetScroll: false, ...change });
}

type Operations = typeof operations;

const bind =
  (operation: (...args: never[]) => Step) =>
  (...args: never[]) =>
    take(operation(...args));

const bound = Object.fromEntries(
  Object.entries(operations).map(([name, operation]) => [name, bind(operation)]),
) as { [Name in keyof Operations]: (...args: Parameters<Operations[Name]>) => void };

/** The operations, bound to the window's address. The object and its functions never change. */
export const go: typeof bound = {
  ...bound,
  setView(view) {
    if (view !== "memory") void queryClient.invalidateQueries({ queryKey: queryKeys.graph() });
    bound.setView(view);
  },
};

/** Leaves nothing of what was shown in the address. */
export const clearAddress = () => router.navigate({ to: "/workspace", search: {}, replace: true });
