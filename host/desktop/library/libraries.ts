import { setImmediate } from "node:timers/promises";
import type { CredentialStore } from "#models";
import { DEFAULT_PROFILE_ID } from "../profiles.ts";
import { libraryDirsFor } from "./library-dirs.ts";
import type { LibraryHandle } from "./library.ts";
import type { LibraryOptions, ProgramRun } from "./library-options.ts";

type Place = Pick<LibraryOptions, "profileId" | "dirs" | "port">;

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

  async function open(profileId: string): Promise<void> {
    const dirs = libraryDirsFor(program.userData, profileId);
    if (profileId === DEFAULT_PROFILE_ID) dirs.data = program.defaultDataDir || dirs.data;
    if (library?.dirs.data === dirs.data) return;
    const previous = library;
    library = null;
    await previous?.close();
    library = await openLibrary({ profileId, dirs, port });
    port = library.server.port;
  }

  /** Runs work that may open libraries, after all such work before it. */
  function inTurn<Result>(work: (open: OpenProfile) => Promise<Result>): Promise<Result> {
    const result = chain.then(() => work((profileId) => (lastOpening = open(profileId))));
    chain = result.catch(() => {});
    return result;
  }

  return {
    inTurn,
    /** The open library: ask anew after each wait. */
    current: () => library,
    /** Settles with the last opening, and fails as it did. */
    settled: () => chain.then(() => lastOpening),
    /** Opens the library of a profile in place of the open one. */
    syncLibrary: (profileId: string) => inTurn((open) => open(profileId)),
    /** Whether closing the library now would cut off a record or an agent. */
    hasActiveTasks: (): boolean =>
      Boolean(library?.server.hasActiveTasks() || library?.harness?.manager.hasActiveTasks()),
    runningCount: async (): Promise<number> => (await library?.runningCount()) ?? 0,
    /** Closes the open library; one that is just being opened is not waited for. */
    close: async (): Promise<void> => {
      const closing = library;
      library = null;
      await closing?.close();
    },
  };
}
