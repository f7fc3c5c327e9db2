import { isDiskFull } from "#disk";

export type BackupCode = `backup_${
  | "busy"
  | "corrupt"
  | "destination"
  | "failed"
  | "incomplete"
  | "invalid"
  | "no_dialog"
  | "open_failed"
  | "password_length"
  | "password_or_corrupt"
  | "password_required"
  | "path_collision"
  | "prepare_required"
  | "preview_required"
  | "recovery_failed"
  | "source_changed"
  | "source_invalid"
  | "space"
  | "tasks_running"
  | "too_large"
  | "version"}`;

/** A failure for which the window has a sentence. */
export class BackupError extends Error {
  override readonly name = "BackupError";
  readonly code: BackupCode;

  constructor(code: BackupCode, options?: ErrorOptions) {
    super(code, options);
    this.code = code;
  }
}

/** The code by which the window knows a failure. */
export function backupCodeOf(error: unknown, otherwise: BackupCode = "backup_failed"): BackupCode {
  if (error instanceof BackupError) return error.code;
  return isDiskFull(error) ? "backup_space" : otherwise;
}

/** Gives a code to the failures of some work that have none of their own. */
export async function failingAs<Result>(
  code: BackupCode,
  work: () => Result | Promise<Result>,
): Promise<Result> {
  try {
    return await work();
  } catch (cause) {
    throw new BackupError(backupCodeOf(cause, code), { cause });
  }
}

export function ensure(holds: unknown, code: BackupCode): asserts holds {
  if (!holds) throw new BackupError(code);
}
