/* What stood in a place as the user's before a turn is theirs, whoever brings it back: a stash, a branch, a patch or a copy. */
import { mapFew } from "./disk.ts";
import type { AskRepositories } from "./repository.ts";
import type { StoredFiles, TouchedFile, VersionStore } from "./store.ts";
import { examineFiles } from "./walk.ts";

/** What the user had made of a file, and something had taken from it before the turn. */
export type UsersContent = Pick<TouchedFile, "isBack" | "usersIn">;

interface Turn {
  readonly touched: readonly string[];
  readonly stored: StoredFiles["stored"];
  /** The version of the history from before the turn. */
  readonly last: string;
  readonly ask: AskRepositories;
}

/**
 * By the file. Only where the turn has found what the user had begun with: an older text of theirs that was copied over a
 * newer one has cost something.
 */
export async function findUsersContents(
  store: VersionStore,
  root: string,
  { touched, stored, last, ask }: Turn,
): Promise<ReadonlyMap<string, UsersContent>> {
  if (touched.length === 0) return new Map();
  const contents = await store.pastContents(new Set(touched), last);
  const present = await examineFiles(root, [...contents.keys()]);
  const looked = await mapFew(present, async (file) => {
    const { relative } = file;
    const before = stored.get(relative)?.digest;
    const all = contents.get(relative)?.filter(({ isUsers }) => isUsers) ?? [];
    const others = all.filter(({ digest }) => digest !== before);
    if (others.length === 0) return [];
    const now = await store.digestOfFile(file);
    const back = others.find(({ digest }) => digest === now);
    const latest = back ?? others[0];
    if (!latest) return [];
    const isOnTop =
      before === undefined || all.slice(all.indexOf(latest)).some(({ digest }) => digest === before);
    // What they have gone back to themselves they mean, unless git has their work.
    const isLeft = before !== undefined && all[0]?.digest === before;
    const asked = [
      ...(isOnTop ? [] : [{ file: relative, content: before, time: latest.foundAt }]),
      ...(isLeft ? [{ file: relative, content: latest.digest }] : []),
    ];
    const users = { usersIn: latest.version, isBack: latest === back };
    return { file: relative, content: latest.digest, asked, users };
  });
  const found = looked.flat();
  const questions = found.flatMap(({ asked }) => asked);
  const known = new Set(await ask(questions, (project, own) => project.known(own)));
  const isKnown = ({ asked }: (typeof found)[number]) => asked.every((one) => known.has(one));
  return new Map(found.flatMap((one) => (isKnown(one) ? [[one.file, one.users] as const] : [])));
}
