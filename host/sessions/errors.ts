import { defineMessages, messages } from "#language";

const runStateText = defineMessages(
  {
    providerNotFound: (provider: string) => `provider 不存在:${provider}`,
    runInProgress: "上一轮还在进行中;先 abort 或等它结束",
    sessionArchived: "这段对话已归档，请先恢复后再继续",
    sessionBusy: "这段对话正在运行、等待审批、有待发消息或仍在收尾，请处理完成后再归档",
    cwdMissing: (cwd: string) => `工作目录不存在:${cwd};重新选一个目录再继续`,
    emptyMessage: "正文和附件不能都为空",
    attachmentsUnavailable: "这个 harness 没有配置附件存储,不能带附件",
    noActiveRun: "没有进行中的 run 可以 steer",
    steerUnsupported: (provider: string) => `${provider} 不支持中途插话`,
    followupNotFound: (id: string) => `队列里没有这条 follow-up:${id}`,
    cwdRunning: "这轮还在进行中;先中止再换目录",
    cwdLocked: "已经跑过的会话不能换工作目录(CLI 的会话绑着它);要换目录请新开一个会话",
    noManagedCwd: "没有托管目录可回",
    cwdInvalid: (cwd: string) => `工作目录不存在或不是目录:${cwd}`,
    modeNotFound: (provider: string, mode: string) => `${provider} 没有模式档 ${mode}`,
    compactRunning: "进行中不能压缩;先等它结束或中止",
    compactUnsupported: (provider: string) => `${provider} 不支持压缩`,
    approvalNotFound: (id: string) => `没有待答复的审批:${id}`,
    filesLeft: (path: string) =>
      `对话已删除，但无法移除 ${path}。请关闭正在使用它的程序，下次启动时会再试一次。`,
  },
  {
    providerNotFound: (provider: string) => `Provider not found: ${provider}`,
    runInProgress: "The previous turn is still running. Stop it or wait for it to finish.",
    sessionArchived: "This chat is archived. Restore it before continuing.",
    sessionBusy:
      "This chat is running, awaiting approval, has queued messages, or is finishing. Archive it after it becomes idle.",
    cwdMissing: (cwd: string) =>
      `Working directory not found: ${cwd}. Choose another directory to continue.`,
    emptyMessage: "Message and attachments cannot both be empty",
    attachmentsUnavailable: "Attachments are not available in this harness",
    noActiveRun: "No running turn to add to",
    steerUnsupported: (provider: string) => `${provider} does not support adding messages mid-turn`,
    followupNotFound: (id: string) => `Queued message not found: ${id}`,
    cwdRunning: "This turn is still running. Stop it before changing the directory.",
    cwdLocked:
      "A session that has already run cannot change its working directory. Start a new session to use another directory.",
    noManagedCwd: "No managed directory to return to",
    cwdInvalid: (cwd: string) => `Working directory not found or not a directory: ${cwd}`,
    modeNotFound: (provider: string, mode: string) => `${provider} has no mode ${mode}`,
    compactRunning: "Cannot compact while running. Wait for the turn to finish or stop it.",
    compactUnsupported: (provider: string) => `${provider} does not support compaction`,
    approvalNotFound: (id: string) => `No pending approval: ${id}`,
    filesLeft: (path: string) =>
      `The chat is deleted, but ${path} could not be removed. Close the programs that use it; the next start tries again.`,
  },
);

/** The stable code of each refusal; the sentence beside it says which operation was refused. */
const CODES = {
  runInProgress: "run_in_progress",
  sessionArchived: "session_archived",
  sessionBusy: "session_busy",
  cwdMissing: "cwd_missing",
  emptyMessage: "empty_message",
  attachmentsUnavailable: "attachments_unavailable",
  noActiveRun: "no_active_run",
  steerUnsupported: "steer_unsupported",
  followupNotFound: "followup_not_found",
  cwdRunning: "run_in_progress",
  cwdLocked: "cwd_locked",
  noManagedCwd: "no_managed_cwd",
  cwdInvalid: "cwd_missing",
  modeNotFound: "mode_not_found",
  compactRunning: "run_in_progress",
  compactUnsupported: "compact_unsupported",
  approvalNotFound: "approval_not_found",
  filesLeft: "files_left",
} as const;

type Refusals = ReturnType<typeof messages<(typeof runStateText)["zh"]>>;
type Refusal = keyof typeof CODES;
type ArgumentsOf<Key extends Refusal> = Refusals[Key] extends (...args: infer Args) => string
  ? Args
  : [];

/** The session's present state forbids what was asked. */
export class RunStateError extends Error {
  override readonly name = "RunStateError";
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

/** A refusal worded in the language of the moment. */
export function refusal<Key extends Refusal>(key: Key, ...args: ArgumentsOf<Key>): RunStateError {
  const text = messages(runStateText)[key] as string | ((...args: string[]) => string);
  return new RunStateError(
    CODES[key],
    typeof text === "string" ? text : text(...(args as string[])),
  );
}

export class ProviderNotFoundError extends Error {
  override readonly name = "ProviderNotFoundError";
  readonly provider: string;

  constructor(provider: string) {
    super(messages(runStateText).providerNotFound(provider));
    this.provider = provider;
  }
}

/** The turn ended before the user's text could reach the model; the text becomes the next message. */
export class SteerTurnEndedError extends Error {
  override readonly name = "SteerTurnEndedError";
  readonly text: string;

  constructor(text: string, cause?: unknown) {
    super("插话时这轮已结束", { cause });
    this.text = text;
  }
}
