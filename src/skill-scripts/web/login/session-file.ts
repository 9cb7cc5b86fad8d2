import { createHash } from "node:crypto";
import { chmod, lstat, mkdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { OPEN_DATA } from "../../../shared/data-folder/index.ts";
import {
  SESSIONS_FOLDER,
  type StorageState,
  slugifySystem,
  storageStateOf,
} from "../../../shared/web-systems/index.ts";
import { type Environment, readJsonFile, writeJsonFile } from "../../base/index.ts";

const PROFILES_FOLDER = OPEN_DATA.webProfiles;
const OWNER_ONLY = { file: 0o600, folder: 0o700 };

const standInFolder = () => path.join(tmpdir(), "tovix-userdata");
const baseFolder = (env: Environment) => env.TOVIX_USER_DATA_DIR || standInFolder();

/** Systems that are named only in another script would all have the same slug. */
function fileNameOf(systemId: string): string {
  const slug = slugifySystem(systemId);
  if (/[a-z]/i.test(systemId) || !/\p{L}/u.test(systemId)) return slug;
  return `${slug}-${createHash("sha256").update(systemId.trim()).digest("hex").slice(0, 8)}`;
}

export const sessionStorePath = (systemId: string, env: Environment) =>
  path.join(baseFolder(env), SESSIONS_FOLDER, `${fileNameOf(systemId)}.json`);

export const profileStorePath = (systemId: string, env: Environment) =>
  path.join(baseFolder(env), PROFILES_FOLDER, fileNameOf(systemId));

/** Anyone can make a folder of a known name in the temporary folder, and then read what others put there. */
export async function claimSharedFolder(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: OWNER_ONLY.folder });
  const found = await lstat(folder);
  const user = process.getuid?.();
  if (user === undefined || (found.isDirectory() && found.uid === user && (found.mode & 0o077) === 0)) return;
  throw new Error(`${folder} is open to other users. Remove it, or set TOVIX_USER_DATA_DIR.`);
}

/** A folder that exists keeps its mode unless it is one of ours: the caller may have named any, "/tmp" too. */
export async function makePrivateFolder(folder: string): Promise<void> {
  if (folder.startsWith(standInFolder() + path.sep)) await claimSharedFolder(standInFolder());
  await mkdir(folder, { recursive: true, mode: OWNER_ONLY.folder });
  const isOurs =
    path.basename(folder) === SESSIONS_FOLDER || path.basename(path.dirname(folder)) === PROFILES_FOLDER;
  if (isOurs) await chmod(folder, OWNER_ONLY.folder);
}

/** For a session, and for the sign-in recipe beside it. */
export async function writeSessionFileSecure(file: string, content: object): Promise<void> {
  await makePrivateFolder(path.dirname(file));
  await writeJsonFile(file, content, OWNER_ONLY.file);
}

/** No file, a missing one and one that is no JSON are all an empty state. */
export async function readSessionFile(file: string): Promise<StorageState> {
  return storageStateOf(file && (await readJsonFile(file).catch(() => null)));
}
