/* What would be lost when changes are taken back, though the assistant has not made it. */
import path from "node:path";
import { linesOfAll, readStored } from "./lost-files.ts";
import { findMoved, findRenamed } from "./moved-files.ts";
import type { AskRepositories } from "./repository.ts";
import type { StoredFiles, VersionStore } from "./store.ts";
import { examineFiles } from "./walk.ts";

/** A file from which something would go, so that it stands nowhere any more. */
export interface LosingFile {
  /** As versions name it. */
  readonly file: string;
  /** Each by its letters. */
  readonly lines: ReadonlySet<string>;
  /** Nothing is left of it. */
  readonly isWhole: boolean;
}

export interface BeforeLosing {
  /** A version from before the changes, where one is known. */
  readonly revision: string | null | undefined;
  /** When they began, and when the last of them was made. */
  readonly since: number;
  readonly until: number;
  /** Whether something will stand in this place, or can be brought back there. */
  stands(location: string): boolean;
}

/** Those of the files that hold what others had written there before the changes, or have brought by a commit. */
export async function findAtStake<Losing extends LosingFile>(
  {
    store,
    root,
    stored,
    ask,
  }: {
    readonly store: VersionStore;
    readonly root: string;
    readonly stored: StoredFiles["stored"];
    readonly ask: AskRepositories;
  },
  files: readonly Losing[],
  before: BeforeLosing,
): Promise<ReadonlySet<Losing>> {
  const atStake = new Set(await ask(files, (repository, own) => repository.broughtInto(own, before)));
  const { revision, stands } = before;
  if (!revision) return atStake;
  const byPlace = new Map(files.map((one) => [one.file, one]));
  const there = files.filter(({ file, lines }) => stored.has(file) && lines.size > 0);
  const found = await readStored(
    store,
    revision,
    there.map(({ file }) => file),
    stored,
  );
  for (const one of there) {
    const { content } = found.get(one.file) ?? {};
    if ([...linesOfAll(content ? [content] : []).keys()].some((line) => one.lines.has(line)))
      atStake.add(one);
  }
  const touched = await store.touchedSince(revision);
  const present = new Set((await examineFiles(root, touched)).map(({ relative }) => relative));
  const missing = touched.flatMap((file) => {
    const { digest } = stored.get(file) ?? {};
    return digest && !present.has(file) && !stands(path.join(root, file)) ? { file, before: digest } : [];
  });
  const taken = new Set(await ask(missing, (repository, own) => repository.takenAway(own)));
  const gone = missing.flatMap((one) => (taken.has(one) ? [] : one.file));
  const whole = files.flatMap(({ file, isWhole }) => (isWhole && !stored.has(file) ? file : []));
  if (gone.length === 0 || whole.length === 0) return atStake;
  const places = [...gone, ...whole];
  const moved = await findMoved(store, root, places, stored);
  const known = new Set([...moved].flat());
  const renamed = await findRenamed(store, root, { id: revision, stored, touched: places, known });
  for (const place of [...moved.values(), ...renamed.keys()]) {
    const one = byPlace.get(place);
    if (one) atStake.add(one);
  }
  return atStake;
}
