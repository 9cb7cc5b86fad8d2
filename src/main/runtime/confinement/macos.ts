import type { ConfinedPlaces } from "./linux.ts";

const quoted = (place: string) => `"${place.replace(/["\\]/g, "\\$&")}"`;
const subpaths = (places: readonly string[]) => places.map((place) => `(subpath ${quoted(place)})`).join(" ");

/** The last rule that matches counts. Other programs' sockets are outside connections too. */
export function sandboxExecWords({
  workspace,
  onlyOpen,
  openFolders,
  kept,
  keptFiles,
  privateFolders,
  privateFiles,
  tempFolders,
}: Omit<ConfinedPlaces, "caches">): string[] {
  const profile = [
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
    ...[privateFolders, privateFiles]
      .filter(({ length }) => length)
      .map((places) => `(deny file-read* file-write* ${subpaths(places)})`),
  ].join("\n");
  return ["/usr/bin/sandbox-exec", "-p", profile];
}
