const ofSource = (sourceId?: string) => (sourceId === undefined ? [] : ["source", sourceId]);

/**
 * The key of every answer that the window keeps. Keys that are refreshed together begin alike:
 * invalidating the beginning reaches them all.
 */
export const queryKeys = {
  externalTools: () => ["external-tools"],

  plovikStatus: () => ["plovik", "status"],
  plovikMeetings: () => ["plovik", "meetings"],
  plovikMeeting: (sourceId: string) => ["plovik", "meeting", sourceId],

  /** Without a record: the whole library's, and the beginning of every record's. */
  dictionaryPending: (sourceId?: string) => ["dictionary", "pending", ...ofSource(sourceId)],
  dictionarySkipped: (sourceId?: string) => ["dictionary", "skipped", ...ofSource(sourceId)],
  /** Without a search: the beginning of every search's. */
  dictionaryConfirmed: (search?: string) => [
    "dictionary",
    "confirmed",
    ...(search === undefined ? [] : [search]),
  ],

  sourcesRoot: () => ["sources"],
  sourceLists: () => ["sources", "list"],
  sources: (filters: object) => ["sources", "list", filters],
  sourceDetail: (id: string) => ["sources", "detail", id],
  /** Apart from the detail: a new title or tag doesn't load the text again. */
  sourceBody: (id: string) => ["sources", "body", id],
  deletionPreview: (id: string) => ["sources", "deletion-preview", id],
  sourceStatuses: () => ["sources", "status"],
  sourceStatus: (ids: string[]) => ["sources", "status", ids],
  sourceActivity: () => ["sources", "activity"],

  desktopState: () => ["desktop", "state"],
  profiles: () => ["desktop", "profiles"],
  updateState: () => ["desktop", "update"],
  recentCwds: () => ["desktop", "recent-cwds"],

  notifications: (profileId: string, ...part: string[]) => [
    "native-notifications",
    profileId,
    ...part,
  ],
  notificationPreferences: () => ["native-notifications", "preferences"],

  cliScan: (scanId: string) => ["cli-scan", scanId],
  fileText: (url: string) => ["files", "text", url],
  filePreview: (ref: string) => ["files", "preview", ref],

  graph: () => ["graph"],
  graphRead: (view: string) => ["graph", "read", view],
  graphNode: (id: string, view = "knowledge") => ["graph", "node", id, view],
  graphOverview: (view = "knowledge") => ["graph", "overview", view],
  graphCluster: (rootId: string, view = "knowledge") => ["graph", "cluster", rootId, view],
  entityProfile: (id: string) => ["graph", "entity", id],
  graphSearch: (q: string, view: string) => ["graph", "search", view, q],
  memoryCounts: () => ["graph", "counts"],

  agents: () => ["harness", "agents"],
  agentModels: (provider: string | null) => ["harness", "agents", "models", provider],
  agentSessionsRoot: () => ["harness", "sessions"],
  agentArchiveMutation: () => ["harness", "sessions", "archive-operation"],
  agentSessions: (q = "", archive = "active") => ["harness", "sessions", "list", archive, q],
  agentSessionsAll: (q = "", archive = "active") => ["harness", "sessions", "all", archive, q],
  chatOutputs: (sessionId: string) => ["harness", "chat-outputs", sessionId],
  /** `stamp` names the chats of a group and their last changes. */
  groupOutputs: (stamp: string) => ["harness", "group-outputs", stamp],
  unsavedAttachments: () => ["harness", "attachments", "unsaved"],
  skills: () => ["harness", "skills"],
  workspaceTree: (sessionId: string, dir: string) => ["harness", "workspace-tree", sessionId, dir],
  providers: () => ["harness", "providers"],
  modelPrefs: () => ["harness", "prefs"],

  timelineRoot: () => ["timeline"],
  timelineIntervalSummary: () => ["timeline", "intervals", "summary"],
  timelineEvent: (id: string) => ["timeline", "event", id],
  timeline: (zoom: string, from?: string | null, to?: string | null) => [
    "timeline",
    zoom,
    from ?? null,
    to ?? null,
  ],
  timelinePage: (mode: string, zoom: string, from?: string | null, to?: string | null) => [
    "timeline",
    "list",
    mode,
    zoom,
    from ?? null,
    to ?? null,
  ],
  timelineBuckets: (zoom: string) => ["timeline", "buckets", zoom],
};
