import { useState, type ReactNode } from "react";
import type { ApprovalItem, FollowupId, FollowupItem, PendingSteer } from "#harness";
import type { OnDecide } from "../approvals/approval-dock.tsx";

/** Text put into the field; a new `seq` inserts the same text again. */
export interface Injection {
  seq: number;
  text: string;
}

export interface ComposerProps {
  /** Not shown, with everything in it kept. */
  hidden?: boolean;
  /** Something is being sent: nothing else can be. */
  busy?: boolean;
  /** Why nothing can be sent now, in words. */
  sendBlocked?: string | null;
  /** The agent works on a turn: sending steers it. */
  running?: boolean;
  pending?: readonly PendingSteer[];
  queued?: readonly FollowupItem[];
  /** Goes behind what is written already, on a line of its own. */
  inject?: Injection | null;

  /** Sends or steers. The field is empty afterwards: text that got nowhere comes back as `inject`. */
  onSubmit: (text: string) => void;
  /** Asked last; a refusal keeps the text and tells its reason itself. */
  canSend?: (kind: "send" | "queue") => boolean;
  onAbort?: () => void;
  onQueue?: (text: string) => void;
  onQueueEdit?: (id: FollowupId, text: string) => void;
  onQueueRemove?: (id: FollowupId) => void;
  onQueueSteer?: (id: FollowupId) => void;

  /** Files chosen or pasted; without it there is no upload button. */
  onFiles?: (files: File[]) => void;
  /** The files that go along; `children` show them. */
  tray?: { items: readonly unknown[]; mode: "reference" | "memory" };
  /** The strip of waiting files, above the field. */
  children?: ReactNode;

  approvals?: readonly ApprovalItem[];
  onDecide?: OnDecide;

  /** Chips on the left, beside them, and before the buttons. */
  controls?: ReactNode;
  leading?: ReactNode;
  trailing?: ReactNode;
}

/** The bar in which the user writes. It floats at the bottom of its positioned parent. */
export function Composer({ onSubmit, children }: ComposerProps) {
  const [draft, setDraft] = useState("");
  return (
    <form
      className="absolute inset-x-0 bottom-8 mx-auto w-150"
      onSubmit={(event) => {
        event.preventDefault();
        onSubmit(draft.trim());
        setDraft("");
      }}
    >
      {children}
      <input value={draft} onChange={(event) => setDraft(event.target.value)} />
    </form>
  );
}
