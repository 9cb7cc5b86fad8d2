/** Names, in the top folder of a workspace, what searches pass over: among it what the user keeps from the model. */
export const PASSED_OVER_LIST = ".ignore";

const HEADING = /^#\s*private\s*$/im;

/**
 * What a workspace's `.ignore` names below its line `# private`, relative to the workspace. Other lines there only keep
 * searches away, as from what a build has made: commands need that.
 */
export function privatePlacesIn(list: string): string[] {
  const [, ...below] = list.split(HEADING);
  return below
    .join("\n")
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter((line) => line && !/^[#!]|[*?[]|(?:^|\/)\.\.(?:\/|$)/.test(line))
    .map((line) => line.replace(/\\(.)/g, "$1").replace(/^\/+|\/+$/g, ""))
    .filter((line) => /[^./]/.test(line));
}
