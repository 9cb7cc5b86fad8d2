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

/** The private files that may be about the same as each of these, by its place. None for one without such a file. */
export async function findNamesakes(
  workspace: string,
  written: readonly WrittenText[],
): Promise<ReadonlyMap<string, readonly string[]>> {
  const { workspaces, places } = findPrivatePlaces(workspace);
  const listed = linesIn(workspaces).map(({ folder, name }) => path.join(folder, name));
  if (listed.length === 0 || written.length === 0) return new Map();
  const secret = await filesIn(listed, { skipped: SKIPPED_NAMES });
  const read = await marksOfNewest(secret);
  const named = written.map(({ place, text }) => {
    const told = namesToldIn(`${path.parse(place).name}\n${text}`);
    const isTold = (name: number) => told.has(name);
    const called = secret.filter((file) => namesInTitle(path.parse(file.place).name).some(isTold));
    const common = read.flatMap(({ file, marks }) => {
      const names = [...marks.names].filter(isTold);
      return names.length > 0 ? { file, names } : [];
    });
    return { place, called, common };
  });
  const own = new Set([...places, ...written.map(({ place }) => place)]);
  const others = named.some(({ common }) => common.length > 0)
    ? await filesIn(workspaces, { skipped: SKIPPED_NAMES, isLeftOut: (place) => own.has(place) })
    : [];
  const open = await marksOfNewest(others);
  const isKnown = (name: number) => open.filter(({ marks }) => marks.names.has(name)).length > FEW;
  return new Map(
    named.flatMap(({ place, called, common }) => {
      const telling = common.flatMap(({ file, names }) => (names.every(isKnown) ? [] : file));
      const namesakes = distinct([...called, ...telling].map((file) => file.place)).slice(0, MOST_NAMED);
      return namesakes.length > 0 ? [[place, namesakes] as const] : [];
    }),
  );
}
