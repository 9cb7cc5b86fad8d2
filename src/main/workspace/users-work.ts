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
 * What others had made of a file before the turn, and git or a copy has brought into it since: whatever was done on top of
 * that goes back to it. Undefined where the file has more of what the turn has found. Without a content where both have written
 * to the same lines, and somebody has put that together: nobody knows whose the result is.
 */
export async function othersWorkIn(
  versions: Pick<WorkspaceVersionService, "readFiles">,
  folder: string,
  { path, usersIn, inGit, readMade, movedTo }: TouchedFile,
  { stood, after }: ChangedFile,
): Promise<{ readonly content: Buffer | undefined; readonly revision?: string | undefined } | undefined> {
  if (movedTo || !after || stood === undefined || (inGit && stood)) return undefined;
  const files = usersIn && (await versions.readFiles(folder, usersIn, [path]).catch(notRead(path)));
  const users = files ? files.get(path)?.content : undefined;
  const brought = (await readMade?.().catch(notRead(path))) ?? [];
  const isCloser = (one: FileContent, other: FileContent) => distance(one, after) < distance(other, after);
  const isMixed = brought.some(
    ({ before, after: made, isPulled }) =>
      isPulled && stood && isCloser(made, before) && !mergeTexts(before, stood, made),
  );
  if (isMixed) return { content: undefined };
  const withBrought = (begun: FileContent): FileContent =>
    brought.reduce<FileContent>((content, { before, after: made, isPulled }) => {
      const merged = content && mergeTexts(before, content, made);
      if (!merged || !isCloser(merged, content)) return content;
      // Blank lines and brackets are in every text: of what may not have come in at all, most has to be there.
      const gain = distance(content, after) - distance(merged, after);
      return isPulled || 2 * gain >= distance(content, merged) ? merged : content;
    }, begun);
  const [fromFound, fromUsers] = [withBrought(stood), users ? withBrought(users) : null];
  const content = fromUsers && isCloser(fromUsers, fromFound) ? fromUsers : fromFound;
  if (!content || content === stood) return undefined;
  return { content, revision: content === users ? usersIn : undefined };
}

const notRead = (file: string) => (error: unknown) => {
  getLogger("file-changes").warn("what others had in %s is not read: %s", file, errorMessage(error));
  return undefined;
};

/** In lines, and between contents that have none, all or nothing. */
function distance(before: FileContent, after: FileContent): number {
  if (isSameContent(before, after)) return 0;
  const { adds, dels } = countChangedLines(compareContents(before, after));
  return adds + dels || Number.POSITIVE_INFINITY;
}
