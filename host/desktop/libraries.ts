import { libraryDirsFor } from "./library-dirs.ts";
import type { LibraryHandle, LibraryOptions, ProgramRun } from "./library.ts";

type Open = (options: LibraryOptions) => Promise<LibraryHandle>;

/** The library's rooms take a while to load; the window starts meanwhile. */
const openWhenLoaded: Open = async (options) => (await import("./library.ts")).openLibrary(options);

export type Libraries = ReturnType<typeof createLibraries>;

/** Keeps at most one library open. Every opening waits for the one before. */
export function createLibraries(program: ProgramRun, openLibrary = openWhenLoaded) {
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
    library = await openLibrary({ ...program, dirs, port });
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
