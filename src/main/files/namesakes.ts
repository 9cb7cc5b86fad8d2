/*
 * The user may dictate a paper about somebody whose file they keep private, in a conversation that has never read that. A name that both have
 * in common raises the question whether the paper tells something private, and the conversation's model answers it.
 */
import path from "node:path";
import { distinct } from "../../shared/values/index.ts";
import { namesInTitle, namesToldIn } from "./full-names.ts";
import { filesIn } from "./private-contents.ts";
import { linesIn } from "./private-lists.ts";
import { findPrivatePlaces } from "./private-places.ts";
import { SKIPPED_NAMES } from "./renamed-private-places.ts";
import { marksOfNewest } from "./secret-marks.ts";

/** What stands in more open files than these is known to everybody, as the name below each letter of a firm. */
const FEW = 3;
const MOST_NAMED = 10;

export interface WrittenText {
  readonly place: string;
  readonly text: string;
}

export interface Namesakes {
  readonly files: readonly string[];
  /** What they have in common with the text, as that writes it. */
  readonly names: readonly string[];
}

/** The private files that may be about the same as each of these, by its place. None for one without such a file. */
export async function findNamesakes(
  workspace: string,
  written: readonly WrittenText[],
): Promise<ReadonlyMap<string, Namesakes>> {
  const { workspaces, places } = findPrivatePlaces(workspace);
  const listed = linesIn(workspaces).map(({ folder, name }) => path.join(folder, name));
  if (listed.length === 0 || written.length === 0) return new Map();
  const secret = await filesIn(listed, { skipped: SKIPPED_NAMES });
  const read = await marksOfNewest(secret);
  const named = written.map(({ place, text }) => {
    const told = namesToldIn(`${path.parse(place).name}\n${text}`);
    const isTold = (name: number) => told.has(name);
    const called = secret.map((file) => ({
      file,
      names: namesInTitle(path.parse(file.place).name).filter(isTold),
    }));
    const common = read.map(({ file, marks }) => ({ file, names: [...marks.names].filter(isTold) }));
    return { place, told, called, common };
  });
  const own = new Set([...places, ...written.map(({ place }) => place)]);
  const others = named.some(({ common }) => common.some(({ names }) => names.length > 0))
    ? await filesIn(workspaces, { skipped: SKIPPED_NAMES, isLeftOut: (place) => own.has(place) })
    : [];
  const open = await marksOfNewest(others);
  const isKnown = (name: number) => open.filter(({ marks }) => marks.names.has(name)).length > FEW;
  return new Map(
    named.flatMap(({ place, told, called, common }) => {
      const telling = common.map(({ file, names }) => ({
        file,
        names: names.filter((name) => !isKnown(name)),
      }));
      const found = [...called, ...telling].filter(({ names }) => names.length > 0);
      const files = distinct(found.map(({ file }) => file.place)).slice(0, MOST_NAMED);
      const names = distinct(found.flatMap((one) => one.names.flatMap((name) => told.get(name) ?? [])));
      return files.length > 0 ? [[place, { files, names }] as const] : [];
    }),
  );
}
