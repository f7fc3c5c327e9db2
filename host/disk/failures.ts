import { defineMessages, messages } from "#language";

const diskMessages = defineMessages(
  {
    full: "磁盘已满，无法保存。请腾出一些空间后重试。",
    damaged: (path: string) => `文件已损坏，无法打开：${path}。请从备份恢复。`,
  },
  {
    full: "The disk is full, so nothing can be saved. Free some space and try again.",
    damaged: (path) =>
      `This file is damaged and can't be opened: ${path}. Restore it from a backup.`,
  },
);

const SQLITE_CORRUPT = 11;
const SQLITE_FULL = 13;
const SQLITE_NOTADB = 26;
/** There was no room for the file that SQLite keeps beside each open database. */
const SQLITE_IOERR_SHMSIZE = 4874;

/** SQLite's code for a failure, with a detail in its upper bits. */
const detailedCodeOf = (error: unknown): number =>
  (error as { errcode?: number } | null)?.errcode ?? 0;

const sqliteCodeOf = (error: unknown): number => detailedCodeOf(error) & 0xff;

/** Whether a write failed for lack of space. */
export function isDiskFull(error: unknown): boolean {
  const code = (error as NodeJS.ErrnoException | null)?.code;
  return (
    code === "ENOSPC" ||
    code === "EDQUOT" ||
    sqliteCodeOf(error) === SQLITE_FULL ||
    detailedCodeOf(error) === SQLITE_IOERR_SHMSIZE
  );
}

/** The sentence for the user when a write failed for lack of space; null for any other failure. */
export const diskFullText = (error: unknown): string | null =>
  isDiskFull(error) ? messages(diskMessages).full : null;

/** A database file can't be opened because of what it holds. The message names the file. */
export class DamagedFileError extends Error {
  override readonly name = "DamagedFileError";
}

/** Opens a database file; damage is thrown as a `DamagedFileError`. */
export function namingDamage<Database>(path: string, open: () => Database): Database {
  try {
    return open();
  } catch (cause) {
    if (![SQLITE_CORRUPT, SQLITE_NOTADB].includes(sqliteCodeOf(cause))) throw cause;
    throw new DamagedFileError(messages(diskMessages).damaged(path), { cause });
  }
}
