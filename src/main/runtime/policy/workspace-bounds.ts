import { readlinkSync } from "node:fs";
import path from "node:path";
import { isFolderOrInside } from "../../base/index.ts";

/** As many as systems follow before they give up. */
const MAX_LINKS = 40;
const SEPARATORS = path.sep === "/" ? "/" : /[/\\]/;

/** Whether a write to the path, absolute or relative to the workspace, would land outside of the workspace. */
export function leavesWorkspace(file: string, workspace: string): boolean {
  if (!workspace) return file.split(SEPARATORS)[0] === "..";
  const target = path.isAbsolute(file) ? file : `${workspace}${path.sep}${file}`;
  return !isFolderOrInside(realPlace(workspace), realPlace(target));
}

/** Whether a write to the path, absolute or relative to `cwd`, would land in one of the folders, or on one of the files. */
export const isInAny = (places: readonly string[], file: string, cwd: string): boolean =>
  places.some((place) => !leavesWorkspace(path.resolve(cwd, file), place));

/**
 * Follows links name by name, as a write would. Unlike `realpath` it also follows a link whose target is not there
 * yet, and the path need not exist.
 */
function realPlace(target: string): string {
  let place = "";
  const ahead: string[] = [];
  const goOnWith = (route: string) => {
    const { root } = path.parse(route);
    if (root) place = path.resolve(root);
    ahead.push(...route.slice(root.length).split(SEPARATORS).reverse());
  };
  goOnWith(target);
  let linksLeft = MAX_LINKS;
  for (let name = ahead.pop(); name !== undefined; name = ahead.pop()) {
    const next = path.join(place, name);
    const link = linksLeft > 0 ? linkTarget(next) : null;
    if (link === null) place = next;
    else {
      linksLeft -= 1;
      goOnWith(link);
    }
  }
  return place;
}

function linkTarget(file: string): string | null {
  try {
    return readlinkSync(file);
  } catch {
    // No link, or nothing at all, has that name.
    return null;
  }
}
