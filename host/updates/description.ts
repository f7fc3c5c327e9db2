import { createHash, createPublicKey, sign, verify, type KeyObject } from "node:crypto";
import { z } from "zod";

/** The name of the signed description in a feed's folder. */
export const DESCRIPTION_FILE = "latest.json";

const Release = z.object({
  version: z.string(),
  releaseDate: z.string().optional(),
  releaseNotes: z
    .union([
      z.string(),
      z.array(z.object({ version: z.string().optional(), note: z.string().optional() })),
    ])
    .optional(),
  /** A ZIP of the project's files, beside the description. */
  archive: z.object({
    name: z.string().regex(/^\w[\w.+-]*$/),
    size: z.int().positive(),
    sha512: z.string(),
  }),
});
export type Release = z.infer<typeof Release>;

/** Text and signature share one file, so that a feed that is being replaced never shows a mixed pair. */
const Signed = z.object({ release: z.string(), signature: z.string() });

export const digestOf = (archive: Uint8Array) =>
  createHash("sha512").update(archive).digest("base64");

/** The public half of an Ed25519 key, as the program's settings hold it. */
export const publicKeyText = (key: KeyObject) => createPublicKey(key).export({ format: "jwk" }).x!;

/** The text of a feed's description of an archive. */
export function describeRelease(
  facts: Omit<Release, "archive">,
  name: string,
  archive: Uint8Array,
  privateKey: KeyObject,
): string {
  const release = JSON.stringify({
    ...facts,
    archive: { name, size: archive.length, sha512: digestOf(archive) },
  });
  return JSON.stringify({
    release,
    signature: sign(null, Buffer.from(release), privateKey).toString("base64"),
  });
}

/** Nothing of a description is read before its signature is found to fit the key. */
export function readDescription(text: string, publicKey: string): Release {
  const signed = Signed.safeParse(JSON.parse(text)).data;
  const key = createPublicKey({ format: "jwk", key: { kty: "OKP", crv: "Ed25519", x: publicKey } });
  if (
    !signed ||
    !verify(null, Buffer.from(signed.release), key, Buffer.from(signed.signature, "base64"))
  )
    throw new Error("The release is not signed with the maker's key");
  return Release.parse(JSON.parse(signed.release));
}
