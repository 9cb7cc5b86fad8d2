import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { blackenedCopyOf, MAKINGS_LIST, makingsIn } from "../../shared/blackened-files/index.ts";
import type { BlackenedFile, OutdatedFile } from "../../shared/records/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { errorMessage, getLogger, WORK_FOLDER, withZipArchive } from "../base/index.ts";
import { isArchiveFilePath } from "./archive-format.ts";

/** Those of the files that may show what is black in a copy which was made in this workspace, or in the file's own. */
export const findBlackened = async (
  files: readonly string[],
  workspace = "",
): Promise<readonly BlackenedFile[]> =>
  (await lookUp(files, workspace, async (digest, lists) => blackenedCopyOf(digest, allOf(lists)))).map(
    ({ name, found }) => ({ name, copy: found }),
  );

/** Those that were made there of another file, such as a letter's PDF, before that was changed. */
export const findOutdated = async (
  files: readonly string[],
  workspace = "",
): Promise<readonly OutdatedFile[]> =>
  (await lookUp(files, workspace, findChangedSource)).map(({ name, found }) => ({
    name,
    source: path.basename(found),
  }));

/** What was made in a workspace, by the folder of its list. */
type Lists = ReadonlyMap<string, string>;
const allOf = (lists: Lists): string => [...lists.values()].join("");

async function lookUp(
  files: readonly string[],
  workspace: string,
  find: (digest: string, lists: Lists) => Promise<string>,
): Promise<readonly { readonly name: string; readonly found: string }[]> {
  const all = files.map(async (file) => {
    const lists = await listsAround(file, workspace);
    if (!allOf(lists)) return [];
    const sent = [{ name: path.basename(file), digest: await digestOf(file) }, ...(await packedIn(file))];
    const looked = sent.map(async ({ name, digest }) => ({ name, found: await find(digest, lists) }));
    return (await Promise.all(looked)).filter(({ found }) => found);
  });
  const found = all.map((one, index) =>
    one.catch((error) => {
      getLogger("files").warn("not known what %s was made of: %s", files[index], errorMessage(error));
      return [];
    }),
  );
  return (await Promise.all(found)).flat();
}

async function listsAround(file: string, workspace: string): Promise<Lists> {
  const folders = distinct([...(workspace ? [workspace] : []), ...foldersAbove(file)]);
  const read = folders.map(async (folder) => {
    const work = path.join(folder, WORK_FOLDER);
    return [work, await readFile(path.join(work, MAKINGS_LIST), "utf8").catch(() => "")] as const;
  });
  return new Map(await Promise.all(read));
}

function foldersAbove(file: string): string[] {
  const folder = path.dirname(file);
  return folder === file ? [] : [folder, ...foldersAbove(folder)];
}

const digestOf = (file: string): Promise<string> => digestOfPieces(createReadStream(file));

async function digestOfPieces(pieces: AsyncIterable<Buffer>): Promise<string> {
  const hash = createHash("sha256");
  await pipeline(pieces, hash);
  return hash.digest("hex");
}

const MOST_PACKED = 1000;
const MOST_PACKED_BYTES = 2 ** 28;

/** The files of an archive, which its recipients get as well. None where it can't be opened: its card says so. */
async function packedIn(
  file: string,
): Promise<readonly { readonly name: string; readonly digest: string }[]> {
  if (!isArchiveFilePath(file)) return [];
  const looking = withZipArchive(file, MOST_PACKED, async (archive) => {
    const found = [];
    let left = MOST_PACKED_BYTES;
    for (const { name, declaredBytes, pieces } of archive.values()) {
      left -= declaredBytes;
      if (left < 0) break;
      found.push({ name: path.posix.basename(name), digest: await digestOfPieces(pieces()) });
    }
    return found;
  });
  return looking.catch(() => []);
}

/** It may come by way of others: a letter becomes a PDF, and that a part of the whole. Of what has moved nothing is known. */
async function findChangedSource(digest: string, lists: Lists): Promise<string> {
  const makings = [...lists].flatMap(([folder, list]) => makingsIn(list).map((one) => ({ ...one, folder })));
  const states = new Set([digest]);
  // Goes on through those that it adds.
  for (const state of states)
    for (const { made, from, places = [], folder } of makings) {
      if (made !== state) continue;
      for (const [index, place] of places.entries()) {
        const was = from[index] ?? "";
        states.add(was);
        const source = path.resolve(folder, place);
        // Drafts have the same names again and again.
        if (source.split(path.sep).includes(WORK_FOLDER)) continue;
        // What was changed in its place is a later state of itself.
        if (!states.has(await digestOf(source).catch(() => was))) return source;
      }
    }
  return "";
}
