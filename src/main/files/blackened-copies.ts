/*
 * Finds out which files have a blackened copy on record. Each file is looked up by the SHA-256 of
 * its content in the lists kept in the work folders of the workspace and of all folders above the
 * file, so a renamed file is still recognised.
 */
import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { blackenedCopyOf, MAKINGS_LIST } from "../../shared/blackened-files/index.ts";
import type { BlackenedFile } from "../../shared/records/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { errorMessage, getLogger, WORK_FOLDER } from "../base/index.ts";

/** Those of the files that may show what is black in a copy which was made in this workspace, or in the file's own. */
export async function findBlackened(files: readonly string[], workspace = ""): Promise<BlackenedFile[]> {
  const found = await Promise.all(
    files.map(async (file) => {
      // A file that can't be read is logged and left out, and the others are still answered.
      const copy = await copyOf(file, workspace).catch((error) => {
        getLogger("files").warn("not known whether %s has a blackened copy: %s", file, errorMessage(error));
        return "";
      });
      return copy ? [{ name: path.basename(file), copy }] : [];
    }),
  );
  return found.flat();
}

async function copyOf(file: string, workspace: string): Promise<string> {
  // The workspace often lies above the file too, and its list should be read once.
  const folders = distinct([...(workspace ? [workspace] : []), ...foldersAbove(file)]);
  const lists = await Promise.all(
    folders.map((folder) => readFile(path.join(folder, WORK_FOLDER, MAKINGS_LIST), "utf8").catch(() => "")),
  );
  const list = lists.join("");
  // Hashing reads the whole file, so it is spared where no list exists.
  if (!list) return "";
  const hash = createHash("sha256");
  await pipeline(createReadStream(file), hash);
  return blackenedCopyOf(hash.digest("hex"), list);
}

function foldersAbove(file: string): string[] {
  const folder = path.dirname(file);
  // The root is its own parent, which ends the recursion: "/a/b.pdf" gives "/a" and "/".
  return folder === file ? [] : [folder, ...foldersAbove(folder)];
}
