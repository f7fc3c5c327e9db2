import { createContext, useContext } from "react";
import type { Attachment } from "#harness";
import type { OutputFile, SavedIndex, WorkingFolder } from "#window/chats";
import type { FileRef } from "#window/lib";

/** The links that lead out of a chat. Each has to be a stable function. */
export interface ChatLinks {
  onOpenFile: (file: FileRef) => void;
  /** With `hit`, at a passage. */
  onOpenSource: (sourceId: string, hit?: string) => void;
  onOpenNode: (nodeId: string) => void;
  onOpenMemory: () => void;
  /** Both tell their own failures. */
  onSaveAttachment: (sessionId: string, attachment: Attachment) => Promise<unknown>;
  onSaveOutputs: (sessionId: string, outputs: readonly OutputFile[]) => Promise<unknown>;
}

/** What every row and card knows of its chat. It doesn't change while a reply grows. */
export interface TranscriptContextValue extends ChatLinks {
  sessionId: string;
  folder: WorkingFolder;
  savedAttachments: SavedIndex;
  savedOutputs: SavedIndex;
  /** The chat may read memories that are marked sensitive. */
  allowSoftOnly: boolean;
}

export const TranscriptContext = createContext<TranscriptContextValue | null>(null);
export const useTranscriptContext = () => useContext(TranscriptContext)!;
