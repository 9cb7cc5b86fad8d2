/** Names, in the top folder of a workspace, what searches pass over: among it what the user keeps from the model. */
export const PASSED_OVER_LIST = ".ignore";

/** By their names in a workspace. */
export const SAVED_VERSIONS = ["vault.git", "snapshots", "repositories", "ignored", "held"].map(
  (name) => `.tovix-work/version-${name}`,
);

/** Editors of Windows put a mark before the first line, which counts as a space. */
const HEADING = /^\s*#\s*private\s*$/im;

/**
 * What a workspace's `.ignore` names below its line `# private`, relative to the workspace, and the saved versions, which
 * hold the same. Other lines there only keep searches away, as from what a build has made: commands need that.
 */
export function privatePlacesIn(list: string): string[] {
  const [, ...below] = list.split(HEADING);
  const named = below
    .join("\n")
    .split(/\r?\n/)
    // "diary/**" is all that is in there.
    .map((line) => line.trim().replace(/(?:\/\*+)+$/, ""))
    .filter((line) => line && !/^[#!]|[*?[]|(?:^|\/)\.\.(?:\/|$)/.test(line))
    .map((line) => line.replace(/\\(.)/g, "$1").replace(/^\/+|\/+$/g, ""))
    .filter((line) => /[^./]/.test(line));
  return named.length > 0 ? [...named, ...SAVED_VERSIONS] : [];
}
