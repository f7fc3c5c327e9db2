/*
 * Answers the window's requests to prepare, save, preview and restore backups. Each operation
 * checks its untyped argument, calls the controller and passes through `answered`, which turns the
 * outcome into a value or a code. The chosen file is kept between previews, and a restore needs a
 * token in place of a path.
 */
import { BackupTheme, type BackupResult, type BridgeAnswers } from "#api";
import { backupCodeOf, BackupError, type BackupController } from "#backup";
import { chooseFileToOpen, log } from "#platform";
import { isObject, messageOf } from "#text";
import { chooseSavePath } from "../save-file.ts";
import { t } from "../translation.ts";

interface BackupDesk {
  backups: BackupController;
  platform: NodeJS.Platform;
  inMaintenance: () => boolean;
  /** Every library and setting has been replaced. */
  onRestored: () => void;
}

const FILE_KIND = { name: "Kestrilon", extension: "qzbackup" };

/** The window's requests for backups. They never fail: a failure is answered by its code. */
export function backupAnswers(desk: BackupDesk): BridgeAnswers["backup"] {
  const { backups, platform } = desk;
  /** The chosen backup file, so that trying another password needs no second dialog. */
  let selection: string | null = null;

  return {
    prepare: answered((theme) => {
      // Null and undefined both pass as no theme; another value that does not fit is refused.
      const { data, success } = BackupTheme.nullish().safeParse(theme);
      if (!success) throw new BackupError("backup_invalid");
      return backups.prepare(data ?? undefined);
    }),

    save: answered(async (options) => {
      const { encrypted, password, allowIncomplete } = isObject(options) ? options : {};
      const secret = encrypted && typeof password === "string" ? password : undefined;
      // Encryption and password must agree: true needs a text, false passes without one. If
      // `encrypted` is left out, undefined !== false holds and the request is refused.
      if (encrypted !== (secret !== undefined)) throw new BackupError("backup_password_required");
      const name = `Kestrilon-${new Date().toISOString().slice(0, 10)}.${FILE_KIND.extension}`;
      const path = await chooseSavePath(name, platform, FILE_KIND);
      // A dialog closed without a path is no failure: the answer is ok, with null as its value.
      return path
        ? { ...(await backups.save(path, secret, allowIncomplete === true)), path }
        : null;
    }),

    preview: answered(async (options) => {
      // Options without a password mean an empty one, while a call without options gets null and
      // fails at the next check.
      const { password = "", choose } = isObject(options) ? options : { password: null };
      if (typeof password !== "string") throw new BackupError("backup_password_required");
      // The selection changes only once a file was chosen, so cancelling a new dialog leaves the
      // earlier file in place.
      if (choose === true || !selection) {
        const choice = await chooseFileToOpen(t("shell.openBackupTitle"), FILE_KIND, platform);
        if (choice === "cancelled") return null;
        if (choice === "unavailable") throw new BackupError("backup_no_dialog");
        selection = choice.path;
      }
      return backups.preview(selection, password);
    }),

    restore: answered(async (token) => {
      if (typeof token !== "string") throw new BackupError("backup_preview_required");
      const restored = await backups.apply(token);
      // Runs only after `apply` succeeded; a failed restore skips it.
      desk.onRestored();
      return restored;
    }),

    // Answers at once with a plain object, not with a wrapped result like the others.
    state: () => ({ paused: desk.inMaintenance() || backups.paused() }),
    continueProcessing: answered(() => backups.continueProcessing()),
  };
}

function answered<Value>(operation: (argument?: unknown) => Promise<Value>) {
  return async (argument?: unknown): Promise<BackupResult<Value>> => {
    try {
      // The operation is called inside the try, so an error thrown before it returns a promise, as
      // in `prepare`, also becomes a code.
      return { ok: true, value: await operation(argument) };
    } catch (error) {
      // The log gets the message of the underlying cause if there is one; the window gets only the
      // code.
      log(`备份操作未完成:${messageOf((error as Error).cause ?? error)}`);
      return { ok: false, code: backupCodeOf(error) };
    }
  };
}
