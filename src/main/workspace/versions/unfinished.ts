import path from "node:path";
import { GIT_MARKS } from "../../../shared/engine-plugins/index.ts";
import { examine } from "./disk.ts";

/** Somebody has to finish or cancel it. */
export interface UnfinishedWork {
  /** As in `git merge`. */
  readonly operation: string;
  /** The branch from which it has gone to a single commit: what is committed there is on none. */
  readonly branch?: string;
  /** The command that cancels it. */
  readonly wayBack: string;
  /** The folder of its repository, from the workspace; empty for the workspace itself. */
  readonly project: string;
  /** The files whose open changes git has put aside until then. */
  readonly aside: readonly string[];
}

/** Until then, a stash would come onto the wrong commit, or not at all. */
export type OpenBeforeStash = Pick<UnfinishedWork, "operation" | "branch" | "wayBack">;

interface Unfinished {
  /** As in `git merge`. */
  readonly operation: string;
  /** When it was begun, or went on last. */
  readonly at: number;
}

/** A file that git could not put together. */
export interface Conflict {
  /** What git tells of its sides, with their ids. */
  readonly sides: string;
  readonly isOpen: boolean;
}

/** In a command that the user copies. */
export const wordInShell = (word: string): string =>
  /^[\w./-]+$/.test(word) ? word : `'${word.replaceAll("'", `'\\''`)}'`;

/** The command for the repository in that place of the workspace. */
export const gitIn = (project: string, command: string): string =>
  project ? `git -C ${wordInShell(project)} ${command}` : `git ${command}`;

/** Prints what a stash holds, or holds of these files, for `git apply`. What git did not follow is in a commit of its own. */
export function printStash(
  project: string,
  { id, untracked }: { readonly id: string; readonly untracked?: string | undefined },
  files: readonly string[] = [],
): string {
  const chosen = files.length > 0 ? ` -- ${files.map(wordInShell).join(" ")}` : "";
  const changes = gitIn(project, `diff-tree -p --binary ${id}^ ${id}${chosen}`);
  return untracked
    ? `{ ${changes}; ${gitIn(project, `diff-tree -p --binary --root --no-commit-id ${untracked}${chosen}`)}; }`
    : changes;
}

export async function findUnfinished(store: string): Promise<Unfinished | null> {
  for (const [mark, operation] of Object.entries(GIT_MARKS)) {
    const stats = await examine(path.join(store, mark));
    if (stats) return { operation, at: stats.mtimeMs };
  }
  return null;
}
