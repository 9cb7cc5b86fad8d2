/* What stood in a place as the user's before a turn is theirs, whoever brings it back: a stash, a branch, a patch or a copy. */
import { mapFew } from "./disk.ts";
import type { AskRepositories } from "./repository.ts";
import type { FoundContent, StoredFiles, TouchedFile, VersionStore } from "./store.ts";
import { examineFiles } from "./walk.ts";

/** What the user had made of a file, and something had taken from it before the turn. */
export type UsersContent = Pick<TouchedFile, "isBack" | "usersIn">;

/** What had stood in files before the turn, the latest first. */
type PastContents = ReadonlyMap<string, readonly FoundContent[]>;

interface Turn {
  readonly stored: StoredFiles["stored"];
  readonly ask: AskRepositories;
}

/**
 * By the file. Only where the turn has found what the user had begun with, or the assistant's text and git has all newer ones
 * of theirs: an older text that was copied over a newer one has cost something. Whoever puts theirs back in place of what the
 * assistant had made of it has changed the file.
 */
export async function findUsersContents(
  store: VersionStore,
  root: string,
  contents: PastContents,
  { stored, ask }: Turn,
): Promise<ReadonlyMap<string, UsersContent>> {
  const present = await examineFiles(root, [...contents.keys()]);
  let digests: ReadonlySet<string | null> | undefined;
  const stoodElsewhere = (content: string | null) => {
    digests ??= new Set([...stored.values()].map(({ digest }) => digest));
    return digests.has(content);
  };
  const looked = await mapFew(present, async (file) => {
    const { relative } = file;
    const before = stored.get(relative)?.digest;
    const all = contents.get(relative)?.filter(({ isUsers }) => isUsers) ?? [];
    const others = all.filter(({ digest }) => digest !== before);
    if (others.length === 0) return [];
    const now = await store.digestOfFile(file);
    // It was made of that file, and has nothing to do with what had its name before.
    if (before === undefined && stoodElsewhere(now)) return [];
    const back = others.find(({ digest }) => digest === now);
    const latest = back ?? others[0];
    if (!latest) return [];
    const past = contents.get(relative) ?? [];
    const isFromTask = back && past.some(({ digest, isUsers }) => digest === before && !isUsers);
    const newer = isFromTask ? all.slice(0, all.indexOf(latest)) : [];
    const isOnTop =
      before === undefined || all.slice(all.indexOf(latest)).some(({ digest }) => digest === before);
    // It was only away where git's own text had taken its place, as after a stash.
    const next = isFromTask ? past[past.indexOf(latest) - 1]?.digest : undefined;
    // What they have gone back to themselves they mean, unless git has their work.
    const isLeft = before !== undefined && all[0]?.digest === before;
    const asked = [
      ...(isOnTop ? [] : [{ file: relative, content: next ?? before, time: latest.foundAt }]),
      ...(isOnTop ? [] : newer.map(({ digest }) => ({ file: relative, content: digest }))),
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
