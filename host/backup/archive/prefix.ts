// A backup file: a magic line, the length of the header, the header, and gzip data. With a password that
// data is encrypted with AES-256-GCM, which also authenticates everything before it; the tag ends the file.
import { scryptSync } from "node:crypto";
import type { FileHandle } from "node:fs/promises";
import { z } from "zod";
import { parseObject } from "#text";
import { ensure } from "../error.ts";

const MAGIC = Buffer.from("QZBACKUP\n");
const HEADER_START = MAGIC.length + 4;
const LONGEST_HEADER = 4096;
export const TAG_BYTES = 16;
export const LONGEST_PASSWORD = 1024;

const Header = z.strictObject({
  version: z.literal(1),
  encrypted: z.boolean(),
  salt: z
    .string()
    .regex(/^[0-9a-f]{32}$/)
    .optional(),
  iv: z
    .string()
    .regex(/^[0-9a-f]{24}$/)
    .optional(),
});
export type Header = z.infer<typeof Header>;

/** A length-prefixed JSON text. */
export function framed(value: object): Buffer {
  const frame = Buffer.from(`    ${JSON.stringify(value)}`);
  frame.writeUInt32BE(frame.length - 4);
  return frame;
}

export function prefixOf(header: Header): Buffer {
  return Buffer.concat([MAGIC, framed(header)]);
}

export async function readPrefix(file: FileHandle): Promise<{ header: Header; prefix: Buffer }> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(HEADER_START + LONGEST_HEADER), {
    position: 0,
  });
  const length = buffer.readUInt32BE(MAGIC.length);
  const end = HEADER_START + length;
  ensure(buffer.subarray(0, MAGIC.length).equals(MAGIC), "backup_invalid");
  ensure(length > 0 && end <= bytesRead, "backup_invalid");
  const header = Header.safeParse(parseObject(buffer.toString("utf8", HEADER_START, end))).data;
  ensure(header, "backup_version");
  return { header, prefix: buffer.subarray(0, end) };
}

export function derive(password: string, salt: Buffer): Buffer {
  return scryptSync(password, salt, 32, { N: 32_768, r: 8, p: 1, maxmem: 64 * 1024 * 1024 });
}
