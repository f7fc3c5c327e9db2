import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { unzipSync } from "fflate";

/** How many files are inflated at once; the event loop runs between two batches. */
const BATCH = 100;

const staysInside = (name: string) => !/^\/|[\\:]/.test(name) && !name.split("/").includes("..");

/** Writes a ZIP's files into a folder; none at all when one of them would lie outside it. */
export async function unpack(archive: Uint8Array, folder: string): Promise<void> {
  const names: string[] = [];
  unzipSync(archive, { filter: ({ name }) => !names.push(name) });
  const stray = names.find((name) => !staysInside(name));
  if (stray) throw new Error(`The archive's entry "${stray}" leaves its folder`);

  const files = names.filter((name) => !name.endsWith("/"));
  while (files.length) {
    const batch = new Set(files.splice(0, BATCH));
    for (const [name, content] of Object.entries(
      unzipSync(archive, { filter: (entry) => batch.has(entry.name) }),
    )) {
      await mkdir(dirname(join(folder, name)), { recursive: true });
      await writeFile(join(folder, name), content);
    }
  }
}
