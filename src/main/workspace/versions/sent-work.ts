/* What a push sends of the user's own work. Others may have seen it by the time somebody takes it back. */
import path from "node:path";
import { distinct } from "../../../shared/values/index.ts";
import { findPrivatePlaces } from "../../files/index.ts";
import { mapFew } from "./disk.ts";
import { nameSome, withoutPrivate } from "./lost-files.ts";
import { joinParts, notePast, readCommits, type UsersPart } from "./past-contents.ts";
import type { RepositoryCopies } from "./repository.ts";
import type { CommandTimes } from "./rewritten-settings.ts";
import type { DoubtfulFile } from "./secret-files.ts";
import type { VersionStore } from "./store.ts";

/** One that a command is about to make. */
export interface PlannedPush {
  /** The absolute folder. */
  readonly place: string;
  /** What it sends, as in "HEAD". */
  readonly revisions: readonly string[];
  /** Something runs before it that may make a commit. */
  readonly mayCommit: boolean;
}

/** What the running turn of another conversation has made of a file so far. */
export interface AtWork {
  /** The conversation's. */
  readonly title: string;
  /** Whether a content has anything of it. */
  isIn(content: Buffer): boolean;
}

/** By the file's place in the workspace. */
export type FindAtWork = () => ReadonlyMap<string, AtWork>;

/** All by their places in the workspace. */
export interface UnsentWork {
  /** By their ids. */
  readonly commits: readonly string[];
  /** What the push takes along of the user's work. */
  readonly committed: readonly string[];
  /** Those of them of which nobody knows whether it is theirs. */
  readonly unclear?: readonly string[];
  /** The files with which it seems to send passwords or keys, whoever has written them. */
  readonly secret: readonly string[];
  /** Those in which only a model can tell passwords from other words. */
  readonly doubtful?: readonly DoubtfulFile[];
  /** The files in which it takes along what another conversation is writing right now, with that one's title. */
  readonly unfinished: readonly { readonly file: string; readonly title: string }[];
  /** The files that still hold both sides of a conflict. */
  readonly conflicts: readonly string[];
  /** What a commit before it may take in. */
  readonly open: readonly string[];
  /** Those of them that the model may hear of. */
  readonly named: readonly string[];
}

export const NOTHING_UNSENT: UnsentWork = {
  ...{ commits: [], committed: [], secret: [], unfinished: [], conflicts: [] },
  ...{ open: [], named: [] },
};

/** The commits of a repository that a command has made. */
interface MadeCommits {
  /** The place of the repository in the workspace. */
  readonly folder: string;
  readonly made: readonly string[];
}

/** What knows whose a repository's commits are. */
interface Commits {
  readonly repository: RepositoryCopies;
  /** The place of the repository in the workspace. */
  readonly folder: string;
  /** When commands ran. */
  readonly times: Pick<CommandTimes, "include" | "recall">;
}

/** The files in which commands have committed what the user had not, or may have. What they have committed themselves, they know of. */
export async function findSweptIn(
  store: VersionStore,
  commits: readonly string[],
): Promise<readonly UsersPart[]> {
  if (commits.length === 0) return [];
  const known = await readCommits(store);
  return joinParts(commits.flatMap((id) => known.get(id) ?? [])).filter(({ was }) => was !== "committed");
}

/** The files in which these commits have the user's work, or may have it: whatever no command has committed is theirs. */
export async function findUsersWork(
  store: VersionStore,
  { repository, folder, times }: Commits,
  commits: readonly string[],
): Promise<readonly UsersPart[]> {
  if (commits.length === 0) return [];
  const known = await readCommits(store);
  await times.recall(store);
  const unknown = commits.filter((id) => !known.has(id));
  const own = await repository.changedBy(await repository.usersOwn(unknown, times));
  const parts = own.map((name) => ({ file: path.posix.join(folder, name), was: "committed" as const }));
  return joinParts([...parts, ...commits.flatMap((id) => known.get(id) ?? [])]);
}

/** The files in which `last` holds just what one of these commits had with the user's work. */
export async function findSameWork(
  store: VersionStore,
  { last, ...known }: Commits & { readonly last: string },
  commits: readonly string[],
): Promise<readonly string[]> {
  const { repository, folder } = known;
  const same = await mapFew(commits, async (id) => {
    const files = (await findUsersWork(store, known, [id])).map(({ file }) => file);
    const names = files.map((file) => path.posix.relative(folder, file));
    const ids = await repository.idsAt([id, last].flatMap((one) => names.map((name) => `${one}:${name}`)));
    return files.filter((_, index) => ids[index] === ids[files.length + index]);
  });
  return same.flat();
}

/** The files that these commits have changed, the latest first, and that have work there which goes on right now. */
export async function findUnfinishedIn(
  repository: RepositoryCopies,
  folder: string,
  commits: readonly string[],
  atWork: ReturnType<FindAtWork>,
): Promise<UnsentWork["unfinished"]> {
  if (commits.length === 0 || atWork.size === 0) return [];
  const changed = await repository.changedBy(commits);
  const names = changed.filter((name) => atWork.has(path.posix.join(folder, name)));
  const ids = await repository.idsAt(names.map((name) => `${commits[0]}:${name}`));
  const contents = await repository.read(distinct(ids).filter(Boolean));
  return names.flatMap((name, index) => {
    const file = path.posix.join(folder, name);
    const [work, content] = [atWork.get(file), contents.get(ids[index] ?? "")];
    return work && content && work.isIn(content) ? { file, title: work.title } : [];
  });
}

/** Keeps in which files commits have the user's work, or may have it. */
export async function noteCommits(
  store: VersionStore,
  repository: RepositoryCopies,
  { folder, made }: MadeCommits,
  taken: readonly UsersPart[],
): Promise<void> {
  const users = new Map(joinParts(taken).map(({ file, was }) => [file, was === "open" ? "" : was]));
  const notes = await mapFew(made, async (id) => {
    const changed = users.size > 0 ? await repository.changedBy([id]) : [];
    const files = changed.map((name) => path.posix.join(folder, name)).filter((file) => users.has(file));
    return (files.length > 0 ? files : [""]).map((file) => {
      return { file, before: id, version: users.get(file) ?? "" };
    });
  });
  await notePast(store, "commits", notes.flat());
}

/** For the model, which has not seen the card of a push: the user may ask about what that said. */
export function describePushCard(root: string, own: readonly string[], unclear: readonly string[]): string {
  if (own.length + unclear.length === 0) return "";
  const { places } = findPrivatePlaces(root);
  const [users, perhaps] = [own, unclear].map((files) => nameSome(withoutPrivate(root, places, files)));
  const said = [
    ...(users ? [`has work of their own in ${users}`] : []),
    ...(perhaps ? [`has changes that may not be yours in ${perhaps}`] : []),
  ];
  if (said.length === 0) return "";
  return `The card told them that the push ${said.join(", and ")}. If they ask about that, look at the commits, and tell them what it is.`;
}

/** For the model. */
export function describeSent(root: string, files: readonly string[]): string {
  const named = nameSome(withoutPrivate(root, findPrivatePlaces(root).places, files));
  if (!named) return "";
  return (
    `[Tovix: commits that were pushed while this command ran have work of the user's own in ${named}, and nobody had told them ` +
    "before. Unless they have asked for that, say it in your answer, and ask them before you change anything on the server.]"
  );
}
