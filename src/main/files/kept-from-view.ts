import path from "node:path";
import { isPathIn } from "../../shared/engine-plugins/index.ts";
import { fieldsOf, parseJson, recordsOf, textOf } from "../../shared/values/index.ts";
import { realPathOf } from "../base/index.ts";
import { originalsOf, projectsConfigPath, writtenCopies } from "../config/index.ts";
import { linesIn } from "./private-lists.ts";
import { readTextIfAny } from "./private-places.ts";

export const isKeptFromView = (file: string): boolean => findKeptFromView([file]).length > 0;

/**
 * The files of which conversations show the name alone until the user opens them: whoever sits at the computer reads what stands there. What
 * one has written of private files is closed to others, and stays in sight where the user has ordered it.
 */
export function findKeptFromView(files: readonly string[]): string[] {
  const projects = recordsOf(fieldsOf(parseJson(readTextIfAny(projectsConfigPath()))).projects);
  const workspaces = projects.flatMap((project) => textOf(project.path) || []).map(realPathOf);
  const lines = linesIn(workspaces).map((line) => {
    return { isOwn: line.isOwn, place: realPathOf(path.join(line.folder, line.name)) };
  });
  if (lines.length === 0) return [];
  const isKept = (place: string, copies: readonly string[] = []): boolean => {
    const around = workspaces.filter((folder) => isPathIn(folder, place));
    // Somebody may work in a folder that another workspace keeps private.
    const isAround = (closed: string) => around.some((folder) => isPathIn(closed, folder));
    const closing = lines.filter((line) => isPathIn(line.place, place) && !isAround(line.place));
    if (closing.some(({ isOwn }) => !isOwn)) return true;
    if (closing.length > 0) return !writtenCopies().some(({ copy }) => copy === place);
    if (around.length > 0) return false;
    // Of an attached file the application has a copy.
    const known = [...copies, place];
    return originalsOf([place]).some((original) => !known.includes(original) && isKept(original, known));
  };
  return files.filter((file) => isKept(realPathOf(file)));
}
