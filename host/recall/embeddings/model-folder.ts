import { randomUUID } from "node:crypto";
import { constants, statSync } from "node:fs";
import { chmod, copyFile, mkdir, readdir, rm, stat } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { renameWhenFree } from "#disk";
import { untilAborted } from "#threads";
import { isWhole } from "./check-file.ts";
import { download, SILENCE_MS } from "./download.ts";
import { EMBEDDING_MODEL_REVISION, modelFiles, type ModelFile } from "./model.ts";

export type PrepareOptions = {
  /** False: only what is on this computer already, or what somebody else is just downloading. */
  allowDownload?: boolean;
  /** Older cache folders: their files are copied before anything is downloaded. */
  legacyCacheDirs?: readonly string[];
  signal?: AbortSignal | undefined;
  files?: readonly ModelFile[];
};

type Preparation = { result: Promise<string>; abort: AbortController; callers: number };

/** How the name of a file ends that is still being written. */
const UNFINISHED = ".tmp";

const running = new Map<string, Preparation>();

/** Where the model's files are kept for the library with this database file. */
export function embeddingCacheDirectory(storePath: string): string {
  return (
    process.env["KESTRILON_EMBEDDING_CACHE_DIR"] ||
    join(dirname(storePath), "models", "semantic-embedding")
  );
}

/** A quick look, by their sizes alone. */
export function hasModelFiles(
  cacheDir: string,
  files: readonly ModelFile[] = modelFiles(),
): boolean {
  const folder = join(cacheDir, EMBEDDING_MODEL_REVISION);
  return files.every(
    ({ name, size }) => statSync(join(folder, name), { throwIfNoEntry: false })?.size === size,
  );
}

/**
 * Resolves to the folder with the model's files once all of them are there and whole. Callers of the
 * same folder share the work; it goes on until the last of them has given up.
 */
export async function prepareEmbeddingAssets(
  cacheDir: string,
  options: PrepareOptions = {},
): Promise<string> {
  const { signal, allowDownload = true } = options;
  signal?.throwIfAborted();
  const folder = join(resolve(cacheDir), EMBEDDING_MODEL_REVISION);
  const keyOf = (mayDownload: boolean) => JSON.stringify([folder, mayDownload]);
  const key = keyOf(allowDownload);
  let preparation = running.get(keyOf(true)) ?? running.get(key);
  if (!preparation || preparation.abort.signal.aborted) {
    preparation = start(folder, options);
    running.set(key, preparation);
    const forget = () => {
      if (running.get(key) === preparation) running.delete(key);
    };
    preparation.result.then(forget, forget);
  }
  preparation.callers++;
  try {
    return await untilAborted(preparation.result, signal);
  } finally {
    if (--preparation.callers === 0) preparation.abort.abort();
  }
}

function start(folder: string, options: PrepareOptions): Preparation {
  const abort = new AbortController();
  return { result: fillFolder(folder, options, abort.signal), abort, callers: 0 };
}

async function fillFolder(
  folder: string,
  { allowDownload = true, legacyCacheDirs = [], files = modelFiles() }: PrepareOptions,
  signal: AbortSignal,
): Promise<string> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await chmod(folder, 0o700);
  await removeRemains(folder);
  const oldFolders = legacyCacheDirs
    .map((cacheDir) => join(resolve(cacheDir), EMBEDDING_MODEL_REVISION))
    .filter((old) => old !== folder);
  for (const file of files) {
    signal.throwIfAborted();
    const path = join(folder, file.name);
    if (await isWhole(path, file)) {
      await chmod(path, 0o600);
    } else if (!(await copyOld(file, path, oldFolders))) {
      if (!allowDownload) throw new Error("embedding_assets_unavailable");
      await fetchFile(file, path, signal);
    }
  }
  return folder;
}

/** A program that ends in the middle of a download leaves up to 118 MB, which nobody writes to any more. */
async function removeRemains(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    if (!name.endsWith(UNFINISHED)) continue;
    const path = join(folder, name);
    const file = await stat(path).catch(() => null);
    if (file && Date.now() - file.mtimeMs > SILENCE_MS) await rm(path, { force: true });
  }
}

async function copyOld(file: ModelFile, path: string, folders: string[]): Promise<boolean> {
  for (const folder of folders) {
    const old = join(folder, file.name);
    if (!(await isWhole(old, file))) continue;
    await putInPlace(file, path, (temporary) =>
      copyFile(old, temporary, constants.COPYFILE_FICLONE),
    );
    return true;
  }
  return false;
}

/** The next source is asked when one can't be reached or has something else. */
async function fetchFile(file: ModelFile, path: string, signal: AbortSignal): Promise<void> {
  let failure: unknown = new Error("embedding_assets_unavailable");
  for (const url of file.urls) {
    try {
      return await putInPlace(file, path, (temporary) => download(url, file, temporary, signal));
    } catch (error) {
      signal.throwIfAborted();
      failure = error;
    }
  }
  throw failure;
}

/** A file appears under its name only when it is whole. */
async function putInPlace(
  file: ModelFile,
  path: string,
  write: (temporary: string) => Promise<void>,
): Promise<void> {
  const temporary = `${path}.${randomUUID()}${UNFINISHED}`;
  try {
    await write(temporary);
    if (!(await isWhole(temporary, file))) throw new Error("embedding_asset_checksum");
    await chmod(temporary, 0o600);
    await renameWhenFree(temporary, path);
  } finally {
    await rm(temporary, { force: true });
  }
}
