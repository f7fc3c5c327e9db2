import { randomBytes } from "node:crypto";
import { z } from "zod";
import { Binding, ExternalClient, ExternalPermissions } from "#api";
import { readTextIfPresent, replaceFile } from "#disk";
import { isSameSecret } from "#requests";
import { sha256 } from "#store";

const StoredGrant = Binding.extend({
  id: z.uuid(),
  client: ExternalClient,
  permissions: ExternalPermissions,
  /** Tells a development run's grants from those of the installed program. */
  environment: z.string(),
  /** Of the library; clearing all memories begins another. */
  generation: z.string(),
  /** Of the token. Null until the first installation has succeeded. */
  digest: z
    .string()
    .regex(/^[0-9a-f]{64}$/)
    .nullable(),
  installed: z.literal(true).optional(),
  version: z.literal(2).optional(),
});
type StoredGrant = z.infer<typeof StoredGrant>;

/** What the user has allowed one client in one library. A change makes a new object. */
export type Grant = Readonly<Omit<StoredGrant, "environment" | "version">>;

const TOKEN = /^qz_ext_[0-9a-f]{64}$/;

/** The token goes to the client; only its digest is kept. */
export function newToken(): { token: string; digest: string } {
  const token = `qz_ext_${randomBytes(32).toString("hex")}`;
  return { token, digest: sha256(token) };
}

/** The grants of all libraries. Nothing changes here unless it has reached the disk. */
export class Grants {
  readonly #path: string;
  readonly #environment: string;
  #all: StoredGrant[];

  /** Fails on a file that holds anything but grants. */
  constructor(path: string, environment: string) {
    this.#path = path;
    this.#environment = environment;
    const stored = z.array(StoredGrant).parse(JSON.parse(readTextIfPresent(path) ?? "[]"));
    this.#all = stored.map(upToDate);
  }

  /** Those of this environment. */
  list(): Grant[] {
    return this.#all.filter(({ environment }) => environment === this.#environment);
  }

  withId(id: string): Grant | undefined {
    return this.list().find((grant) => grant.id === id);
  }

  withToken(token: string): Grant | undefined {
    if (!TOKEN.test(token)) return undefined;
    const given = sha256(token);
    return this.list().find(({ digest }) => digest !== null && isSameSecret(given, digest));
  }

  /** Adds a grant, or replaces the one with its id. */
  put(grant: Grant): void {
    const stored: StoredGrant = { ...grant, environment: this.#environment, version: 2 };
    const place = this.#all.findIndex(({ id }) => id === grant.id);
    this.#write(place < 0 ? [...this.#all, stored] : this.#all.with(place, stored));
  }

  /** Looks at the grants of every environment. */
  remove(isGone: (grant: Grant) => boolean): void {
    const left = this.#all.filter((grant) => !isGone(grant));
    if (left.length < this.#all.length) this.#write(left);
  }

  #write(grants: StoredGrant[]): void {
    replaceFile(this.#path, JSON.stringify(grants));
    this.#all = grants;
  }
}

/** Nobody was asked about editing before version 2. */
function upToDate(grant: StoredGrant): StoredGrant {
  if (grant.version === 2) return grant;
  return { ...grant, permissions: { ...grant.permissions, edit: false }, version: 2 };
}
