import type { SourceRecord } from "#store";

/** What the way in which a record arrived tells about its speakers. */
export type RecordOrigin = {
  /** The user wrote it as a message to an agent, which saved it. */
  isUsersMessage: boolean;
  /** That message, which the chat's own record may hold too. */
  messageId?: string;
  /** A conversation held in the program or with a coding agent: it is known who the user is in it. */
  isOwnConversation: boolean;
  /** Somebody else's text, unless a speaker in it says otherwise. */
  isDocument: boolean;
};

export function originOf(source: SourceRecord | null): RecordOrigin {
  if (!source) return { isUsersMessage: false, isOwnConversation: false, isDocument: false };
  const { mediaType, docFormat, ingestVia, originSessionId, pipelineStats } = source;
  const ingest = pipelineStats.ingestOrigin as
    | { origin?: unknown; messageId?: unknown }
    | undefined;
  const isUsersMessage =
    ingestVia === "mcp" &&
    Boolean(originSessionId) &&
    ingest?.origin === "user_sent" &&
    typeof ingest.messageId === "string";
  return {
    isUsersMessage,
    ...(isUsersMessage && { messageId: ingest.messageId as string }),
    isOwnConversation:
      mediaType === "conversation" && (ingestVia === "chat" || ingestVia === "pull"),
    isDocument: mediaType === "document" && docFormat !== "conversation_md" && !isUsersMessage,
  };
}
