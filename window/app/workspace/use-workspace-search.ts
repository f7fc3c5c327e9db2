import { getRouteApi, useRouter } from "@tanstack/react-router";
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
  const router = useRouter();
  const change = (patch: Partial<WorkspaceSearch>) =>
    void navigate({ search: (now) => ({ ...now, ...patch }) });

  /** Opens a chat; "new" is one still to be made. */
  const openAgent = (agent: string) =>
    change({
      ...UNCOVERED,
      node: undefined,
      event: undefined,
      review: undefined,
      agent,
      side: "chat",
    });

  /** Opens a chat that took some time to make, unless the user has turned to another meanwhile. */
  function openMadeAgent(agent: string): void {
    const now = router.latestLocation.search as WorkspaceSearch;
    if (now.agent === search.agent) openAgent(agent);
  }

  const closeStage = () =>
    change({
      ...UNCOVERED,
      reviewSource: undefined,
      agent: undefined,
      file: undefined,
      fileHit: undefined,
      fileTabs: undefined,
    });

  return { search, openAgent, openMadeAgent, closeStage };
}
