import {
  newId,
  type ContributionRecord,
  type EvidenceRecord,
  type EdgeRecord,
  type NodeRecord,
  type MemoryEventRecord,
  type RunRecord,
  type ChunkRecord,
  type SourceRecord,
} from "#store";

// Complete records for tests, each with a fresh id: a test names only the fields that matter to it.

const AT = "2026-03-01T08:00:00.000Z";

export function sampleSource(fields: Partial<SourceRecord> = {}): SourceRecord {
  return {
    sourceId: crypto.randomUUID(),
    mediaType: "document",
    ingestVia: "upload",
    docFormat: "markdown",
    originalFilename: null,
    userTitle: null,
    generatedTitle: null,
    titleOrigin: "temp",
    titleHistory: [],
    uri: null,
    mime: null,
    sizeBytes: null,
    contentHash: null,
    originStatus: "intact",
    durationSec: null,
    wordCount: null,
    chunkCount: 0,
    pipelineStats: {},
    sensitiveFlags: [],
    scope: { level: "task" },
    originSessionId: null,
    contentVersion: 1,
    coverage: { anchors: [] },
    capturedAt: AT,
    createdAt: AT,
    updatedAt: AT,
    ...fields,
  };
}

export function sampleChunk(fields: Partial<ChunkRecord> = {}): ChunkRecord {
  return {
    chunkId: newId("chunk"),
    sourceId: null,
    contentVersion: 1,
    ordinal: 0,
    anchor: {},
    content: "",
    textOrigin: "verbatim",
    speakerRole: "author",
    summary: "",
    keywords: [],
    fingerprint: null,
    createdAt: AT,
    ...fields,
  };
}

/** An active entity of kind "concept" unless the fields say otherwise. */
export function sampleNode(fields: Partial<NodeRecord> = {}): NodeRecord {
  return {
    nodeId: newId("node"),
    assetClass: "entity",
    kind: "concept",
    name: "SQLite",
    description: "",
    anchorId: null,
    assertedBy: "author",
    assertedName: null,
    assertedEntityId: null,
    attributionBasis: "explicit",
    aboutEntityIds: [],
    sourceEventIds: [],
    stance: "quoted",
    evidenceLevel: "direct",
    verificationStatus: "unverified",
    lifecycleStatus: "active",
    candidateReason: null,
    userLockedFields: [],
    provisional: false,
    revision: 0,
    currentVersionId: null,
    callState: "standard",
    callPolicy: "normal",
    sensitiveCategories: [],
    supersededBy: null,
    visibility: "synced",
    scope: { level: "task" },
    aliases: [],
    contactCount: 0,
    usefulCount: 0,
    firstContact: null,
    lastContact: null,
    knowledgeState: null,
    resolutionState: null,
    resolvedBy: null,
    voiceprintRef: null,
    domain: "",
    searchText: "",
    createdAt: AT,
    updatedAt: AT,
    ...fields,
  };
}

export function sampleEdge(fields: Partial<EdgeRecord> = {}): EdgeRecord {
  return {
    edgeId: newId("edge"),
    relationId: newId("rel"),
    version: 1,
    supersedes: null,
    status: "active",
    candidateReason: null,
    provisional: false,
    revision: 0,
    currentVersionId: null,
    fromNodeId: newId("node"),
    toNodeId: newId("node"),
    relation: "related_to",
    scope: { level: "task" },
    validFrom: null,
    validTo: null,
    weight: null,
    evidenceLevel: null,
    callPolicy: "normal",
    createdAt: AT,
    updatedAt: AT,
    ...fields,
  };
}

/** An active event of the user's at a settled time, on 2026-03-01, unless the fields say otherwise. */
export function sampleEvent(fields: Partial<MemoryEventRecord> = {}): MemoryEventRecord {
  return {
    eventId: newId("event"),
    subjectKind: "self",
    subjectId: null,
    eventType: "event",
    title: "Moved house",
    body: "",
    occurredAt: "2026-03-01",
    capturedAt: AT,
    proposedAt: null,
    validFrom: null,
    validTo: null,
    timePrecision: "day",
    timeStatus: "bound",
    dueAt: null,
    actionStatus: null,
    participants: [],
    projectId: null,
    ownerId: null,
    entityId: null,
    fromState: null,
    toState: null,
    assertedBy: "user",
    assertedName: null,
    assertedEntityId: null,
    attributionBasis: "explicit",
    stance: "endorsed",
    evidenceLevel: "direct",
    verificationStatus: "unverified",
    lifecycleStatus: "active",
    candidateReason: null,
    userLockedFields: [],
    provisional: false,
    revision: 0,
    currentVersionId: null,
    scope: { level: "task" },
    sourceRefs: [],
    sensitiveCategories: [],
    callPolicy: "normal",
    supersedesId: null,
    visibility: "synced",
    createdAt: AT,
    updatedAt: AT,
    ...fields,
  };
}

/** A queued run over the whole of a source. */
export function sampleRun(sourceId: string, fields: Partial<RunRecord> = {}): RunRecord {
  return {
    runId: newId("run"),
    sourceId,
    contentVersion: 1,
    kind: "full",
    coverage: { anchors: [] },
    status: "queued",
    attempt: 1,
    ingestGeneration: 1,
    params: {},
    createdAt: AT,
    startedAt: null,
    finishedAt: null,
    error: null,
    failKind: null,
    ...fields,
  };
}

/** An active extracted contribution to a node; it says nothing unless the fields do. */
export function sampleContribution(fields: Partial<ContributionRecord> = {}): ContributionRecord {
  return {
    contribId: newId("contrib"),
    memoryKind: "node",
    memoryId: newId("node"),
    runId: null,
    windowIdx: null,
    sourceId: null,
    contentVersion: null,
    coverage: { anchors: [] },
    origin: "extract",
    assertion: { evidenceIds: [] },
    status: "active",
    createdAt: AT,
    updatedAt: AT,
    ...fields,
  };
}

/** An active quote of the author that was found in the text. */
export function sampleEvidence(fields: Partial<EvidenceRecord> = {}): EvidenceRecord {
  return {
    evidenceId: newId("ev"),
    kind: "quote",
    memoryKind: "node",
    memoryId: newId("node"),
    contribId: newId("contrib"),
    memoryRevision: 0,
    sourceId: null,
    contentVersion: null,
    chunkId: null,
    span: null,
    quote: null,
    matchStatus: "matched",
    speakerRole: "author",
    snapshotId: null,
    status: "active",
    createdAt: AT,
    ...fields,
  };
}
