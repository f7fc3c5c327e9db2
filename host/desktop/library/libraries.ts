import { setImmediate } from "node:timers/promises";
import type { CredentialStore } from "#models";
import { libraryDirsFor } from "./library-dirs.ts";
import type { LibraryHandle } from "./library.ts";
import type { LibraryOptions, ProgramRun } from "./library-options.ts";

type Place = Pick<LibraryOptions, "dirs" | "port">;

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

export type Libraries = ReturnType<typeof createLibraries>;

/** Keeps at most one library open. Every opening waits for the one before. */
export function createLibraries(program: ProgramRun, openLibrary = createOpener(program)) {
  let library: LibraryHandle | null = null;
  let task: Promise<void> = Promise.resolve();
  // Every library is served at the same address, so that the window never has to learn another.
  let port = 0;

  async function open(profileId: string): Promise<void> {
    const dirs = libraryDirsFor(program.userData, profileId);
    if (library?.dirs.data === dirs.data) return;
    const previous = library;
    library = null;
    await previous?.close();
    library = await openLibrary({ dirs, port });
    port = library.server.port;
  }

  return {
    /** The open library: ask anew after each wait. */
    current: () => library,
    /** Settles with the last opening, and fails as it did. */
    settled: () => task,
    /** Opens the library of a profile in place of the open one. */
    syncLibrary(profileId: string): Promise<void> {
      task = task.catch(() => {}).then(() => open(profileId));
      return task;
    },
    /** Closes the open library; one that is just being opened is not waited for. */
    close: async (): Promise<void> => {
      const closing = library;
      library = null;
      await closing?.close();
    },
  };
}
