import { setImmediate } from "node:timers/promises";
import { backupCodeOf, BackupError, type Maintenance } from "#backup";
import type { CredentialStore } from "#models";
import { log, stackOf } from "#platform";
import { currentProfile } from "../profiles.ts";
import { dirsOfRun } from "./library-dirs.ts";
import type { LibraryHandle } from "./library.ts";
import type { LibraryOptions, ProgramRun } from "./library-options.ts";

type Place = Pick<LibraryOptions, "profileId" | "dirs" | "port" | "maintenance">;

/**
 * The library's rooms take a while to load, and the window starts meanwhile: loaded all at once, they
 * would leave its browser without an answer for half a second.
 */
async function loadRooms(): Promise<void> {
  const rooms = [
    () => import("#store"),
    () => import("#memory"),
    () => import("#publishing"),
    () => import("#managing"),
    () => import("#records"),
    () => import("#intake"),
    () => import("#recall"),
    () => import("#tools"),
    () => import("#server"),
    () => import("#models"),
    () => import("#sessions"),
    () => import("#agents/own"),
    () => import("#agents/claude"),
    () => import("#agents/codex"),
  ];
  for (const load of rooms) {
    await load();
    await setImmediate();
  }
}

function createOpener(program: ProgramRun): (place: Place) => Promise<LibraryHandle> {
  let credentials: CredentialStore | undefined;
  return async (place) => {
    await loadRooms();
    const { createCredentials, openLibrary } = await import("./library.ts");
    // Keys that last for this run only must outlive a library.
    credentials ??= createCredentials(program);
    return openLibrary({ ...program, ...place, credentials });
  };
}

/** Opens the library of a profile in place of the open one; the open one itself is left alone. */
export type OpenProfile = (profileId: string) => Promise<void>;

export type Libraries = ReturnType<typeof createLibraries>;

/** Keeps at most one library open. Every opening waits for the one before. */
export function createLibraries(program: ProgramRun, openLibrary = createOpener(program)) {
  let library: LibraryHandle | null = null;
  let chain: Promise<unknown> = Promise.resolve();
  let lastOpening = Promise.resolve();
  // Every library is served at the same address, so that the window never has to learn another.
  let port = 0;
  let maintenance = false;

  async function open(profileId: string): Promise<void> {
    const dirs = dirsOfRun(program, profileId);
    if (library?.dirs.data === dirs.data) return;
    await close();
    library = await openLibrary({ profileId, dirs, port, maintenance: () => maintenance });
    port = library.server.port;
    program.external?.leadTo(library.server);
  }

  async function close(): Promise<void> {
    const closing = library;
    library = null;
    program.external?.leadTo(null);
    await closing?.close();
  }

  function hasActiveTasks(): boolean {
    return maintenance || (library?.hasActiveTasks() ?? false);
  }

  /** Fails while `exclusive` would refuse its task. */
  function requireIdle(): void {
    if (maintenance) throw new BackupError("backup_busy");
    if (hasActiveTasks()) throw new BackupError("backup_tasks_running");
  }

  /** Runs work that may open libraries, after all such work before it. */
  function inTurn<Result>(work: (open: OpenProfile) => Promise<Result>): Promise<Result> {
    const result = chain.then(() => {
      if (maintenance) throw new BackupError("backup_busy");
      return work((profileId) => (lastOpening = open(profileId)));
    });
    chain = result.catch(() => {});
    return result;
  }

  /** Closes the library for a task, lets nothing else in meanwhile, and opens it again. It never cuts off work. */
  async function exclusive<Result>(
    task: (library: Maintenance) => Promise<Result>,
  ): Promise<Result> {
    if (maintenance) throw new BackupError("backup_busy");
    return inTurn(async (openProfile) => {
      requireIdle();
      const reopen = () => openProfile(currentProfile(program.userData).id);
      const openWhole = async () => {
        await reopen();
        await library?.ready;
        if (!library?.harness) throw new BackupError("backup_open_failed");
      };
      maintenance = true;
      const result = await close()
        .then(() => task({ open: openWhole, close }))
        .catch(async (error: unknown) => {
          // Half of the data may be replaced: nothing opens before the next start has put that right.
          if (backupCodeOf(error) === "backup_recovery_failed") throw error;
          await reopen().catch((cause: unknown) =>
            log(`备份维护后未能重新开库，已保留原始错误与数据。${stackOf(cause)}`),
          );
          maintenance = false;
          throw error;
        });
      await reopen().finally(() => (maintenance = false));
      return result;
    });
  }

  return {
    inTurn,
    exclusive,
    requireIdle,
    inMaintenance: () => maintenance,
    /** The open library: ask anew after each wait. */
    current: () => library,
    /** Settles with the last opening, and fails as it did. */
    settled: () => chain.then(() => lastOpening),
    /** Opens the library of a profile in place of the open one. */
    syncLibrary: (profileId: string) => inTurn((open) => open(profileId)),
    /** Whether closing the library now would cut off a record or an agent. */
    hasActiveTasks,
    runningCount: async (): Promise<number> => (await library?.runningCount()) ?? 0,
    /** Closes the open library; one that is just being opened is not waited for. */
    close,
  };
}
