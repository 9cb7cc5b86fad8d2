/* What a commit takes in of the user's work beside the assistant's. */
import path from "node:path";
import { distinct } from "../../../shared/values/index.ts";
import { findPrivatePlaces } from "../../files/index.ts";
import { linesOfAll, nameSome, withoutPrivate } from "./lost-files.ts";
import type { RepositoryCopies } from "./repository.ts";
import type { Committed } from "./staged-files.ts";
import type { FoundContent, StoredFiles, VersionStore } from "./store.ts";

/** Files of the user's, by their place in the workspace. */
export interface TakenIn {
  readonly staged: readonly string[];
  /** They had changed these, and staged nothing of that. */
  readonly open: readonly string[];
}

interface Commit extends Pick<Committed, "folder" | "former"> {
  /** As its repository names them. */
  readonly files: ReadonlySet<string>;
  /** Its id: something else may have been checked out since. */
  readonly last: string;
}

/** How a turn has found the workspace. */
interface Found {
  readonly store: VersionStore;
  readonly files: StoredFiles;
  /** Contents of versions, by their ids. */
  read(ids: readonly string[]): Promise<ReadonlyMap<string, Buffer>>;
}

/** Those of the files that a commit has with what the user had changed in them since the last one. */
export async function findOpenWork(
  { store, files: { stored, inHistory }, read }: Found,
  repository: RepositoryCopies,
  { folder, former, files, last }: Commit,
): Promise<string[]> {
  const names = [...files].filter((file) => stored.has(path.posix.join(folder, file)));
  const ids = await repository.idsAt(names.flatMap((file) => [`${former}:${file}`, `${last}:${file}`]));
  const changed = names.flatMap((name, index) => {
    const [before = "", now = ""] = ids.slice(2 * index, 2 * index + 2);
    const file = path.posix.join(folder, name);
    const found = stored.get(file)?.digest ?? "";
    return now && found !== before ? { file, before, now, found } : [];
  });
  if (changed.length === 0) return [];
  const past = await store.pastContents(new Set(changed.map(({ file }) => file)), inHistory);
  const open = changed.flatMap((one) => {
    const users = usersContentOf(past.get(one.file) ?? [], one);
    return users ? { ...one, users } : [];
  });
  const [committed, versioned] = await Promise.all([
    repository.read(distinct(open.flatMap(({ before, now }) => [before, now])).filter(Boolean)),
    read(distinct(open.map(({ users }) => users))),
  ]);
  const linesIn = (content: Buffer | undefined) => linesOfAll(content ? [content] : []);
  return open.flatMap(({ file, before, now, users }) => {
    if (users === now) return file;
    const [was, is] = [before, now].map((id) => linesIn(committed.get(id)));
    const made = linesIn(versioned.get(users));
    const added = [...made.keys()].filter((line) => !was?.has(line));
    const gone = [...(was?.keys() ?? [])].filter((line) => !made.has(line));
    const isIn = (line: string) => is?.has(line) ?? false;
    const isTaken = added.length > 0 ? added.some(isIn) : gone.length > 0 && !gone.some(isIn);
    return isTaken ? file : [];
  });
}

/** What the user had made of a file last, since it stood as the last commit had it. */
function usersContentOf(
  past: readonly FoundContent[],
  { found, before }: { readonly found: string; readonly before: string },
): string | undefined {
  const latest = past.findIndex(({ digest }) => digest === found);
  // The history has only what stood there as a turn began or ended: this was written since.
  if (latest < 0) return found;
  const since = past.slice(latest);
  const committed = since.findIndex(({ digest }) => digest === before);
  return since.slice(0, committed < 0 ? undefined : committed).find(({ isUsers }) => isUsers)?.digest;
}

/** For the model, which knows whether the user has asked for that. Git's own words keep staged what is not named. */
export function describeTakenIn(root: string, { staged, open }: TakenIn): string {
  if (staged.length + open.length === 0) return "";
  const { places } = findPrivatePlaces(root);
  const nameOthers = (files: readonly string[]) => nameSome(withoutPrivate(root, places, files));
  const [namesOfStaged, namesOfOpen] = [nameOthers(staged), nameOthers(open)];
  const had = [
    ...(namesOfStaged ? [`had staged before: ${namesOfStaged}`] : []),
    ...(namesOfOpen ? [`had changed before and not staged: ${namesOfOpen}`] : []),
  ];
  if (had.length === 0) return "";
  const unstage =
    namesOfOpen && " Take what was not staged off with `git restore --staged --` and its names.";
  return (
    `[Tovix: a commit that was made while this command ran took in what the user ${had.join("; and what they ")}. ` +
    "If they have asked for that, it is enough to name these files in your answer. If not, and it is your last commit and " +
    "not pushed, take them out again: `git reset --soft HEAD~1`, then `git commit -C ORIG_HEAD --` with the names of your " +
    `own files.${unstage} Say of what you cannot take out that the commit has it.]`
  );
}
