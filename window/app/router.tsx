import { QueryClientProvider } from "@tanstack/react-query";
import {
  createHashHistory,
  createRootRoute,
  createRoute,
  createRouter,
  Outlet,
  redirect,
} from "@tanstack/react-router";

import { initTheme, queryClient } from "#window/lib";
import { AppError, ConfirmHost, TooltipProvider } from "#window/ui";
import { ProfileSwitchGate } from "./profile-switch-gate.ts";
import { WorkspacePage } from "./workspace/workspace-page.tsx";
import { workspaceSearchSchema } from "./workspace-search.ts";

function RootShell() {
  return (
    <QueryClientProvider client={queryClient}>
      <TooltipProvider>
        <ProfileSwitchGate />
        <Outlet />
        <ConfirmHost />
      </TooltipProvider>
    </QueryClientProvider>
  );
}

const root = createRootRoute({ beforeLoad: initTheme, component: RootShell });
const start = createRoute({
  getParentRoute: () => root,
  path: "/",
  beforeLoad: () => {
    throw redirect({ to: "/workspace" });
  },
});
const workspace = createRoute({
  getParentRoute: () => root,
  path: "/workspace",
  validateSearch: workspaceSearchSchema,
  component: WorkspacePage,
});

/** Paths stand behind the page's "#": the page itself has one fixed address. */
export function createAppRouter() {
  return createRouter({
    routeTree: root.addChildren([start, workspace]),
    history: createHashHistory(),
    defaultPreload: "intent",
    scrollRestoration: true,
    notFoundMode: "root",
    defaultErrorComponent: AppError,
  });
}

declare module "@tanstack/react-router" {
  interface Register {
    router: ReturnType<typeof createAppRouter>;
  }
}
