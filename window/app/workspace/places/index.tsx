import type { ComponentType, ReactNode } from "react";
import type { WorkspaceSearch } from "../../workspace-search.ts";
import type { Overlay } from "../address-operations.ts";
import { ActivityPlace } from "./activity.tsx";
import { ConversationPlace } from "./conversation.tsx";
import { ImagePlace } from "./image.tsx";
import { GraphPlace } from "./graph.tsx";
import { RecordPlace } from "./record.tsx";
import { RelationsPlace } from "./relations.tsx";
import { TimelinePlace } from "./timeline.tsx";

/** What stands behind everything, by view. A covered stage is not `active`: it neither draws nor polls. */
export const STAGES: Record<WorkspaceSearch["view"], ComponentType<{ active: boolean }>> = {
  graph: GraphPlace,
  memory: TimelinePlace,
  relations: RelationsPlace,
};

/** What may cover the stage. */
export const OVERLAYS: Partial<Record<Overlay, ReactNode>> = {
  agent: <ConversationPlace />,
  image: <ImagePlace />,
  record: <RecordPlace />,
  activity: <ActivityPlace />,
};
