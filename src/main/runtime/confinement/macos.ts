import { type ConfinedPlaces, hasPrivate, type PrivatePlaces } from "./linux.ts";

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
  hasPrivate(places) ? wordsFor(["(version 1)", "(allow default)", ...privateRules(places)]) : [];

const wordsFor = (profile: readonly string[]) => ["/usr/bin/sandbox-exec", "-p", profile.join("\n")];

const privateRules = ({ privateFolders, privateFiles, aroundPrivate, privateLists }: PrivatePlaces) => [
  ...[privateFolders, privateFiles]
    .filter(({ length }) => length)
    .map((places) => `(deny file-read* file-write* ${subpaths(places)})`),
  ...privateLists.map((file) => `(deny file-write* (literal ${quoted(file)}))`),
  ...aroundPrivate.map((folder) => `(deny file-write-unlink (literal ${quoted(folder)}))`),
];
