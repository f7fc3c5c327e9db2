import { createCipheriv, createHash, randomBytes } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { promisify } from "node:util";
import { gzip } from "node:zlib";
import { renameWhenFree } from "#disk";
import { ensure } from "../error.ts";
import { contentOf, flushFolder, MEBIBYTE } from "../files.ts";
import { LONGEST_MANIFEST, type BackupManifest } from "../manifest.ts";
import { newPartialPath, removePartialFile } from "./partial-file.ts";
import { derive, framed, LONGEST_PASSWORD, prefixOf } from "./prefix.ts";

const SHORTEST_PASSWORD = 8;

/** Writes the files below `root` as one backup, whole or not at all. */
export async function writeArchive(
  root: string,
  manifest: BackupManifest,
  destination: string,
  password?: string,
): Promise<void> {
  const length = password?.length ?? SHORTEST_PASSWORD;
  ensure(length >= SHORTEST_PASSWORD && length <= LONGEST_PASSWORD, "backup_password_length");
  const payload = compressed(pieces(root, manifest));
  const temporary = newPartialPath(root, destination);
  try {
    const content = password === undefined ? plain(payload) : encrypted(payload, password);
    await writeFile(temporary, content, { flag: "wx", mode: 0o600, flush: true });
    await renameWhenFree(temporary, destination);
    // The backup is complete by now. Some network disks can't sync a folder, nor can a folder be opened that
    // the user may not read.
    await flushFolder(dirname(destination)).catch(() => {});
  } finally {
    await removePartialFile(root);
  }
}

async function* plain(payload: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  yield prefixOf({ version: 1, encrypted: false });
  yield* payload;
}

async function* encrypted(payload: AsyncIterable<Buffer>, password: string) {
  const [salt, iv] = [randomBytes(16), randomBytes(12)];
  const random = { salt: salt.toString("hex"), iv: iv.toString("hex") };
  const prefix = prefixOf({ version: 1, encrypted: true, ...random });
  const cipher = createCipheriv("aes-256-gcm", derive(password, salt), iv).setAAD(prefix);
  yield prefix;
  for await (const bytes of payload) yield cipher.update(bytes);
  yield Buffer.concat([cipher.final(), cipher.getAuthTag()]);
}

/** Some megabytes of the payload, and how hard they are worth compressing. */
type Piece = { parts: Buffer[]; size: number; level: 0 | 1 };

const PIECE_BYTES = 4 * MEBIBYTE;
const IS_PACKED =
  /\.(jpe?g|png|gif|webp|heic|avif|mp[34]|m4a|aac|ogg|opus|flac|webm|mov|pdf|zip|gz|7z|xz|docx|xlsx|pptx)$/i;

async function* pieces(root: string, manifest: BackupManifest): AsyncGenerator<Piece> {
  const first = framed(manifest);
  ensure(first.length - 4 <= LONGEST_MANIFEST, "backup_too_large");
  let piece: Piece = { parts: [first], size: first.length, level: 1 };
  for (const { path, sha256 } of manifest.entries) {
    const level = IS_PACKED.test(path) ? 0 : 1;
    const hash = createHash("sha256");
    for await (const bytes of contentOf(join(root, path))) {
      if (piece.size >= PIECE_BYTES || piece.level !== level) {
        yield piece;
        piece = { parts: [], size: 0, level };
      }
      piece.parts.push(bytes);
      piece.size += bytes.length;
      hash.update(bytes);
    }
    // An original is hard-linked to the library's file, which may have been edited since it was measured.
    ensure(hash.digest("hex") === sha256, "backup_source_changed");
  }
  yield piece;
}

/** Compression shares its thread pool with reading and writing files. */
const AT_ONCE = 4;
const compress = promisify(gzip);

/** Compresses pieces in parallel, each as a gzip member: readers take concatenated members as one stream. */
async function* compressed(source: AsyncIterable<Piece>): AsyncGenerator<Buffer> {
  const members: Promise<Buffer>[] = [];
  for await (const { parts, level } of source) {
    members.push(compress(Buffer.concat(parts), { level, chunkSize: 2 * MEBIBYTE }));
    if (members.length === AT_ONCE) yield members.shift()!;
  }
  for (const member of members) yield member;
}
