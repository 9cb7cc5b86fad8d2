import { errorMessage, getLogger } from "../base/index.ts";
import { type FileContent, isSameContent } from "./file-content.ts";
import { compareContents, countChangedLines } from "./line-diff.ts";
import { mergeTexts } from "./merge.ts";
import type { TouchedFile, WorkspaceVersionService } from "./versions/index.ts";

interface ChangedFile {
  /** As the turn has found it. */
  readonly stood: FileContent | undefined;
  readonly after: FileContent | undefined;
}

/**
 * What the user had made of a file that a stash, a branch or a copy has brought back during the turn: whatever was done on
 * top of that goes back to it. Undefined where the file has more of what the turn has found.
 */
export async function usersWorkIn(
  versions: Pick<WorkspaceVersionService, "readFiles">,
  folder: string,
  { path, usersIn, readBase, movedTo }: TouchedFile,
  { stood, after }: ChangedFile,
): Promise<Buffer | null | undefined> {
  if (!usersIn || movedTo || !after || stood === undefined) return undefined;
  const files = await versions.readFiles(folder, usersIn, [path]).catch((error) => {
    getLogger("file-changes").warn("what the user had in %s is not read: %s", path, errorMessage(error));
    return null;
  });
  const held = files?.get(path)?.content;
  const users = held && readBase && stood ? mergeTexts(await readBase(), held, stood) : held;
  return users && distance(users, after) < distance(stood, after) ? users : undefined;
}

/** In lines, and between contents that have none, all or nothing. */
function distance(before: FileContent, after: FileContent): number {
  if (isSameContent(before, after)) return 0;
  const { adds, dels } = countChangedLines(compareContents(before, after));
  return adds + dels || Number.POSITIVE_INFINITY;
}
