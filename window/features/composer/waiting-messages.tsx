import { Paperclip } from "lucide-react";
import {
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  type KeyboardEvent,
  type ReactNode,
} from "react";
import { useTranslation } from "react-i18next";
import type { FollowupId, FollowupItem, PendingSteer } from "#harness";
import { Button, confirm } from "#window/ui";
import { appendToDraft } from "./draft.ts";
import { GrowTextarea, isComposing } from "./grow-textarea.tsx";

const tones = { steer: "bg-accent/15 text-accent", queue: "bg-ink/8 text-hint" };

function DockTag({ tone, children }: { tone: keyof typeof tones; children: ReactNode }) {
  return (
    <span className={`shrink-0 rounded-full px-2 py-px text-[10.5px] ${tones[tone]}`}>
      {children}
    </span>
  );
}

function AttachmentCount({ count }: { count: number }) {
  const { t } = useTranslation("composer");
  if (!count) return null;
  const label = t("composer.attachments", { count });
  return (
    <span
      className="inline-flex shrink-0 items-center gap-0.5 text-[11px] text-hint tabular-nums"
      title={label}
    >
      <Paperclip size={10} aria-label={label} />
      {count}
    </span>
  );
}

function Row({ children }: { children: ReactNode }) {
  return <li className="flex min-h-7 items-center gap-2.5 text-[12px]">{children}</li>;
}

interface QueueActions {
  /** The agent works on a turn. */
  running: boolean;
  onEdit?: ((id: FollowupId, text: string) => void) | undefined;
  onRemove?: ((id: FollowupId) => void) | undefined;
  onSteer?: ((id: FollowupId) => void) | undefined;
  /** The user has finished with a row, which may be gone by now: the focus returns to the composer's field. */
  onDone: () => void;
}

interface EditedTextProps {
  text: string;
  onEnd: (text: string) => void;
  onDone: () => void;
}

function EditedText({ text, onEnd, onDone }: EditedTextProps) {
  const { t } = useTranslation("common");
  const [draft, setDraft] = useState(text);
  const isEnded = useRef(false);
  // A row goes when its message begins its run: what was being written into it moves to the field.
  const keepWords = useEffectEvent(() => {
    if (isEnded.current) return;
    isEnded.current = true;
    if (draft.trim() !== text) appendToDraft(draft.trim());
    onDone();
  });
  useEffect(() => () => keepWords(), []);

  function end(result: string) {
    if (isEnded.current) return;
    isEnded.current = true;
    onEnd(result);
  }
  function finish(result: string) {
    end(result);
    onDone();
  }
  function press(event: KeyboardEvent) {
    if (event.key === "Enter" || event.key === "Escape") event.stopPropagation();
    if (event.key === "Escape" && !isComposing(event)) finish(text);
  }
  return (
    <GrowTextarea
      autoFocus
      aria-label={t("edit")}
      className="my-0.5 max-h-24 min-w-0 flex-1 rounded-[6px] border border-accent px-1.5 py-0.5 text-[12.5px]"
      value={draft}
      onFocus={({ currentTarget }) => currentTarget.setSelectionRange(text.length, text.length)}
      onChange={setDraft}
      onSubmit={() => finish(draft)}
      onKeyDown={press}
      onBlur={() => end(draft)}
    />
  );
}

function QueuedText({
  item,
  onEdit,
  onDone,
}: Pick<QueueActions, "onEdit" | "onDone"> & { item: FollowupItem }) {
  const { t } = useTranslation("composer");
  const [isEdited, setIsEdited] = useState(false);

  function end(draft: string) {
    setIsEdited(false);
    const text = draft.trim();
    if (text && text !== item.text) onEdit?.(item.id, text);
  }
  if (isEdited) return <EditedText text={item.text} onEnd={end} onDone={onDone} />;
  if (!onEdit) return <span className="min-w-0 flex-1 truncate">{item.text}</span>;
  return (
    <Button
      variant="text-ink"
      size="inline"
      className="block min-w-0 flex-1 truncate text-left text-[12px] text-ink"
      title={t("composer.clickToEdit")}
      onClick={() => setIsEdited(true)}
    >
      {item.text}
    </Button>
  );
}

function QueuedRow({
  item,
  running,
  onEdit,
  onRemove,
  onSteer,
  onDone,
}: QueueActions & { item: FollowupItem }) {
  const { t } = useTranslation(["composer", "common"]);

  async function remove() {
    const isSure = await confirm({
      title: t("composer.removeTitle"),
      description: t("composer.removeDesc"),
    });
    if (!isSure) return;
    onRemove?.(item.id);
    onDone();
  }
  return (
    <Row>
      <DockTag tone="queue">{t("composer.queueTag")}</DockTag>
      <QueuedText item={item} onEdit={onEdit} onDone={onDone} />
      <AttachmentCount count={item.attachments.length} />
      {onSteer && (
        <Button
          variant="text-accent"
          size="inline"
          className="text-[11.5px]"
          title={t(running ? "composer.steerNowHint" : "composer.sendNowHint")}
          onClick={() => {
            onSteer(item.id);
            onDone();
          }}
        >
          {t(running ? "composer.steerNow" : "composer.sendNow")}
        </Button>
      )}
      {onRemove && (
        <Button
          variant="text-danger"
          size="inline"
          className="text-[11.5px]"
          title={t("composer.removeFromQueue")}
          onClick={() => void remove()}
        >
          {t("common:delete")}
        </Button>
      )}
    </Row>
  );
}

interface WaitingMessagesProps extends QueueActions {
  pending: readonly PendingSteer[];
  queued: readonly FollowupItem[];
}

/** What was sent and has not reached the agent yet. */
export function WaitingMessages({ pending, queued, ...actions }: WaitingMessagesProps) {
  const { t } = useTranslation("composer");
  if (!pending.length && !queued.length) return null;
  return (
    <ul className="max-h-33 overflow-y-auto border-b border-stone px-4 py-2">
      {pending.map(({ text, attachments }, index) => (
        // Steers have no id and are delivered from the front.
        // oxlint-disable-next-line react/no-array-index-key
        <Row key={index}>
          <DockTag tone="steer">{t("composer.steerTag")}</DockTag>
          <span className="min-w-0 flex-1 truncate">{text}</span>
          <AttachmentCount count={attachments.length} />
          <span className="shrink-0 text-[11px] text-hint">{t("composer.waitingNext")}</span>
        </Row>
      ))}
      {queued.map((item) => (
        <QueuedRow key={item.id} item={item} {...actions} />
      ))}
    </ul>
  );
}
