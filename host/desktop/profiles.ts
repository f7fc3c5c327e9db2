import { existsSync, mkdirSync, readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { DEFAULT_PROFILE, type Profile, type ProfileList } from "#api";
import { readTextIfPresent, renameSyncWhenFree, replaceFile } from "#disk";
import { parseObject } from "#text";

/** An id is a folder's name: ".." must never be one. */
const PROFILE_ID = /^[\w-]{1,128}$/;

const fileOf = (userData: string) => join(userData, "profiles.json");
const folderOf = (userData: string) => join(userData, "profiles");

function isProfile(value: unknown): value is Profile {
  const { id, name } = (value ?? {}) as Partial<Record<string, unknown>>;
  return typeof id === "string" && PROFILE_ID.test(id) && typeof name === "string";
}

/** The stored list, or null when there is none that can be used. */
function readList(userData: string): ProfileList | null {
  const stored = parseObject(readTextIfPresent(fileOf(userData)) ?? "") ?? {};
  const profiles = Array.isArray(stored["profiles"]) ? stored["profiles"].filter(isProfile) : [];
  const current = profiles.find(({ id }) => id === stored["currentId"]) ?? profiles[0];
  return current ? { profiles, currentId: current.id } : null;
}

export function writeProfiles(userData: string, list: ProfileList): void {
  replaceFile(fileOf(userData), `${JSON.stringify(list, null, 2)}\n`);
}

function subfolders(folder: string): string[] {
  if (!existsSync(folder)) return [];
  return readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isDirectory())
    .map((entry) => entry.name);
}

/** Moves the one library of an older folder layout to where the default profile keeps its own. */
function migrateLegacy(userData: string): void {
  const target = join(folderOf(userData), DEFAULT_PROFILE.id);
  if (existsSync(target)) return;
  const users = join(userData, "users");
  const accounts = subfolders(users);
  const anonymous = join(userData, "anon");
  const source = accounts.length === 1 ? join(users, accounts[0]!) : anonymous;
  if (!existsSync(source)) return;
  mkdirSync(folderOf(userData), { recursive: true, mode: 0o700 });
  renameSyncWhenFree(source, target);
}

/** Lists the libraries that lie on the disk; their names are lost, but nothing else is. */
function listAnew(userData: string): ProfileList {
  const folder = folderOf(userData);
  const others = subfolders(folder)
    .filter((id) => id !== DEFAULT_PROFILE.id && PROFILE_ID.test(id))
    .map((id) => ({ id, name: id, createdAt: statSync(join(folder, id)).birthtime.toISOString() }));
  const first = { ...DEFAULT_PROFILE, createdAt: new Date().toISOString() };
  return { profiles: [first, ...others], currentId: DEFAULT_PROFILE.id };
}

/**
 * The user's libraries. The first call makes the default one; a list that can't be used is put
 * aside and made again from the libraries that are there.
 */
export function readProfiles(userData: string): ProfileList {
  const stored = readList(userData);
  if (stored) return stored;
  const file = fileOf(userData);
  if (existsSync(file)) renameSyncWhenFree(file, `${file}.damaged-${Date.now()}`);
  migrateLegacy(userData);
  const list = listAnew(userData);
  writeProfiles(userData, list);
  return list;
}

export function currentProfile(userData: string): Profile {
  const { profiles, currentId } = readProfiles(userData);
  return profiles.find(({ id }) => id === currentId)!;
}
