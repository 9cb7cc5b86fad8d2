/* What of the user's work has gone with a commit that a command has taken apart. */
import path from "node:path";
import { distinct, shorten } from "../../../shared/values/index.ts";
import { findPrivatePlaces } from "../../files/index.ts";
import { contentOf, mapFew } from "./disk.ts";
import { linesOfAll, nameSome, withoutPrivate } from "./lost-files.ts";
import { readPassedOver } from "./past-contents.ts";
import type { RepositoryCopies } from "./repository.ts";
import type { StoredFiles, VersionStore } from "./store.ts";
import { wordInShell } from "./unfinished.ts";

/** So many lines are told of each file. */
const SHOWN = 3;
const SHOWN_LETTERS = 160;
/** So many of the user's changes of a file are looked at. */
const MOST_CHANGES = 20;

/** What tells which lines the user has written. */
interface Versions {
  readonly store: VersionStore;
  readonly files: Pick<StoredFiles, "inHistory">;
  /** Contents by their ids. */
  read(ids: readonly string[]): Promise<ReadonlyMap<string, Buffer>>;
}

export interface DroppedWork {
  /** By its place in the workspace. */
  readonly file: string;
  /** The user's own first: a commit may have many more of the assistant's. */
  readonly lines: readonly string[];
  /** Prints the file as the commit had it. */
  readonly print: string;
}

/**
 * The lines that commits up to `last` had brought into these files, and that stand neither there any more nor in what the index, a
 * branch or a stash has of them.
 */
export async function findDroppedWork(
  root: string,
  repository: RepositoryCopies,
  { folder, last, before }: { readonly folder: string; readonly last: string; readonly before: string },
  files: readonly string[],
  versions: Versions | null,
): Promise<readonly DroppedWork[]> {
  if (files.length === 0) return [];
  const findOwn = versions && (await findUsersLines(versions, repository, files));
  const dropped = await mapFew(files, async (file) => {
    const name = path.posix.relative(folder, file);
    const ids = await repository.idsAt([last, before, ""].map((commit) => `${commit}:${name}`));
    const contents = await repository.read(ids.filter(Boolean));
    const [had = [], earlier = [], staged = []] = ids.map((id) => contents.get(id));
    const present = await contentOf(path.join(root, file));
    const kept = await repository.committedContents([{ file: name }], { isReached: true });
    const known = linesOfAll([earlier, staged, present ?? [], kept].flat());
    const brought = [...linesOfAll([had].flat())];
    const gone = brought.filter(([letters]) => !known.has(letters));
    const own = gone.length > 0 ? await findOwn?.(file) : undefined;
    const lines = distinct([...gone.filter(([letters]) => own?.has(letters)), ...gone]).map(
      ([, line]) => line,
    );
    const git = folder ? `git -C ${wordInShell(folder)}` : "git";
    return lines.length > 0 ? { file, lines, print: `${git} show ${wordInShell(`${last}:${name}`)}` } : [];
  });
  return dropped.flat();
}

/** Finds the lines that the user has brought into one of these files, by their letters. */
async function findUsersLines(
  { store, files: { inHistory }, read }: Versions,
  repository: RepositoryCopies,
  files: readonly string[],
): Promise<(file: string) => Promise<ReadonlySet<string>>> {
  const past = await store.pastContents(new Set(files), inHistory);
  const passedOver = await readPassedOver(store);
  return async (file) => {
    const found = past.get(file) ?? [];
    const changes = [
      ...(passedOver.get(file) ?? []),
      ...found.flatMap(({ digest, isUsers }, index) =>
        isUsers ? { saved: digest, from: found[index + 1]?.digest ?? "" } : [],
      ),
    ].slice(0, MOST_CHANGES);
    const ids = distinct(changes.flatMap(({ saved, from }) => [saved, from])).filter(Boolean);
    const contents = new Map([...(await repository.read(ids)), ...(await read(ids))]);
    const linesIn = (id: string) => linesOfAll([contents.get(id) ?? []].flat());
    return new Set(
      changes.flatMap(({ saved, from }) => {
        const before = linesIn(from);
        return [...linesIn(saved).keys()].filter((letters) => !before.has(letters));
      }),
    );
  };
}

/** For the model, which may take them for open still. */
export function describeDropped(root: string, dropped: readonly DroppedWork[]): string {
  const { places } = dropped.length > 0 ? findPrivatePlaces(root) : { places: [] };
  const files = withoutPrivate(
    root,
    places,
    dropped.map(({ file }) => file),
  );
  const told = dropped.filter(({ file }) => files.includes(file));
  if (told.length === 0) return "";
  const lines = told.map(({ file, lines, print }) => {
    const shown = lines.slice(0, SHOWN).map((line) => JSON.stringify(shorten(line, SHOWN_LETTERS)));
    const more = lines.length > SHOWN ? ` and ${lines.length - SHOWN} more` : "";
    return `${JSON.stringify(file)} lacks ${shown.join(", ")}${more} (\`${print}\`)`;
  });
  return (
    `[Tovix: since this command ran, commits with work of the user's in ${nameSome(files)} are on no branch any more, and lines of ` +
    `theirs are not in the files either: ${lines.slice(0, SHOWN).join("; ")}. Unless the user wants them gone, put back those that ` +
    "you have not written yourself, and leave them open.]"
  );
}
