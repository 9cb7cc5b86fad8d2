/*
 * Builds the words that start a command under `sandbox-exec`: the program, `-p`, and a profile
 * with one rule to a line. The rules begin by allowing everything and are narrowed from there, so
 * their order carries the meaning. Rules for private places come last, after those for the
 * application's data, and so still hold where both speak of the same file. Where nothing is
 * private, the open variant gives an empty list.
 */
import { isPathIn } from "../../../shared/engine-plugins/index.ts";
import { type ConfinedPlaces, hasPrivate, type PrivatePlaces } from "./linux.ts";

/**
 * A path that holds a quote or a backslash would end its string in the profile too early. A folder
 * called `a"b` is therefore written `"a\"b"`.
 */
const quoted = (place: string) => `"${place.replace(/["\\]/g, "\\$&")}"`;
const subpaths = (places: readonly string[]) => places.map((place) => `(subpath ${quoted(place)})`).join(" ");

/** The last rule that matches counts. Other programs' sockets are outside connections too. */
export function sandboxExecWords({
  workspace,
  onlyOpen,
  openFolders,
  kept,
  keptFiles,
  tempFolders,
  ...places
}: Omit<ConfinedPlaces, "caches">): string[] {
  return wordsFor([
    "(version 1)",
    "(allow default)",
    "(deny network*)",
    '(allow network* (local ip "localhost:*"))',
    '(allow network-outbound (remote ip "localhost:*"))',
    "(deny file-write*)",
    `(allow file-write* ${subpaths(["/dev", ...tempFolders, ...openFolders, workspace])})`,
    ...dataRules(places, [...openFolders, workspace]),
    ...(onlyOpen
      ? [`(deny file-write* ${subpaths([workspace])})`, `(allow file-write* ${subpaths([onlyOpen])})`]
      : []),
    ...[kept, keptFiles]
      .filter(({ length }) => length)
      .map((files) => `(deny file-write* ${subpaths(files)})`),
    ...privateRules(places),
  ]);
}

/** Everything as it is, but for what is private. */
export const openWordsOfMacos = (places: PrivatePlaces): string[] =>
  hasPrivate(places)
    ? wordsFor(["(version 1)", "(allow default)", ...dataRules(places), ...privateRules(places)])
    : [];

const wordsFor = (profile: readonly string[]) => ["/usr/bin/sandbox-exec", "-p", profile.join("\n")];

/** Of what is closed there, a program may learn that it is there: it looks at each folder on the way to its own file. */
function dataRules({ data }: PrivatePlaces, changeable: readonly string[] = data?.open ?? []): string[] {
  if (!data) return [];
  const changed = changeable.filter((place) => data.open.some((open) => isPathIn(open, place)));
  return [
    `(deny file-read-data file-write* ${subpaths([data.folder])})`,
    `(allow file-read-data ${subpaths(data.open)})`,
    ...(changed.length > 0 ? [`(allow file-write* ${subpaths(changed)})`] : []),
  ];
}

/**
 * Empty groups are dropped, because a rule without a path holds everywhere, as `(deny
 * file-write*)` does above. The folders around private places lose only the right to be unlinked
 * or renamed, by their exact path, so files in them can still change.
 */
const privateRules = ({ privateFolders, privateFiles, aroundPrivate, privateLists }: PrivatePlaces) => [
  ...[privateFolders, privateFiles]
    .filter(({ length }) => length)
    .map((places) => `(deny file-read* file-write* ${subpaths(places)})`),
  ...privateLists.map((file) => `(deny file-write* (literal ${quoted(file)}))`),
  ...aroundPrivate.map((folder) => `(deny file-write-unlink (literal ${quoted(folder)}))`),
];
