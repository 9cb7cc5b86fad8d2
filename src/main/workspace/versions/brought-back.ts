/* What stood in a place as the user's before a turn is theirs, whoever brings it back: a stash, a branch, a patch or a copy. */
import { mapFew } from "./disk.ts";
import type { KnownContent } from "./repository.ts";
import type { FoundContent, StoredFiles, VersionStore } from "./store.ts";
import { examineFiles } from "./walk.ts";

/** What the user had made of a file, and something had taken from it before the turn. */
export interface UsersContent extends Pick<FoundContent, "version"> {
  /** The file holds just that again. */
  readonly isBack: boolean;
}

interface Turn {
  readonly touched: readonly string[];
  readonly stored: StoredFiles["stored"];
  readonly until: number;
  /** The newest version of that time, if it is known. */
  readonly last: string | undefined;
  /** Whether this content of a file is the user's, though it was first found after a task. */
  readonly isOfUser: (file: string, digest: string) => boolean;
  readonly knownToGit: (contents: readonly KnownContent[]) => Promise<readonly KnownContent[]>;
}

/**
 * By the file. Only where the turn has found what the user had begun with: an older text of theirs that was copied over a
 * newer one has cost something.
 */
export async function findUsersContents(
  store: VersionStore,
  root: string,
  { touched, stored, until, last, isOfUser, knownToGit }: Turn,
): Promise<ReadonlyMap<string, UsersContent>> {
  if (touched.length === 0) return new Map();
  const contents = await store.usersContents(new Set(touched), until, { last, ofTasks: isOfUser });
  const present = await examineFiles(root, [...contents.keys()]);
  const looked = await mapFew(present, async (file) => {
    const { relative } = file;
    const before = stored.get(relative)?.digest;
    const all = contents.get(relative) ?? [];
    const others = all.filter(({ digest }) => digest !== before);
    if (others.length === 0) return [];
    const now = await store.digestOfFile(file);
    const back = others.find(({ digest }) => digest === now);
    const users = back ?? others[0];
    if (!users) return [];
    const isOnTop =
      before === undefined || all.slice(all.indexOf(users)).some(({ digest }) => digest === before);
    // What they have gone back to themselves they mean, unless git has their work.
    const isLeft = before !== undefined && all[0]?.digest === before;
    const asked = [
      ...(isOnTop ? [] : [{ file: relative, content: before, time: users.foundAt }]),
      ...(isLeft ? [{ file: relative, content: users.digest }] : []),
    ];
    return { file: relative, asked, content: { version: users.version, isBack: back !== undefined } };
  });
  const found = looked.flat();
  const known = new Set(await knownToGit(found.flatMap(({ asked }) => asked)));
  return new Map(
    found.flatMap(({ file, asked, content }) =>
      asked.every((one) => known.has(one)) ? [[file, content] as const] : [],
    ),
  );
}
