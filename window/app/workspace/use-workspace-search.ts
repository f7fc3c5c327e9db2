import { getRouteApi } from "@tanstack/react-router";
import type { WorkspaceSearch } from "../workspace-search.ts";

const route = getRouteApi("/workspace");

/** What covers the stage, or is chosen on it. */
const UNCOVERED = {
  activity: undefined,
  source: undefined,
  hit: undefined,
  image: undefined,
} satisfies Partial<WorkspaceSearch>;

/** What the page shows, and the ways to show something else; each is a step that "back" undoes. */
export function useWorkspaceSearch() {
  const search = route.useSearch();
  const navigate = route.useNavigate();
  const change = (patch: Partial<WorkspaceSearch>) =>
    void navigate({ search: (now) => ({ ...now, ...patch }) });

  return {
    search,
    /** Opens a chat; "new" is one still to be made. */
    openAgent: (agent: string) =>
      change({
        ...UNCOVERED,
        node: undefined,
        event: undefined,
        review: undefined,
        agent,
        side: "chat",
      }),
    closeStage: () =>
      change({
        ...UNCOVERED,
        reviewSource: undefined,
        agent: undefined,
        file: undefined,
        fileHit: undefined,
        fileTabs: undefined,
      }),
  };
}
