import path from "node:path";
import ignore from "ignore";
import { isPathIn, PASSED_OVER_LIST, privateNamesIn } from "../../shared/engine-plugins/index.ts";
import { realPathOf } from "../base/index.ts";
import { findPrivatePlaces, readTextIfAny } from "./private-places.ts";

export interface PassedOver {
  readonly isEmpty: boolean;
  /** Whether it names what the user keeps private. */
  readonly isPrivate: boolean;
  /** All that it names, as one text to compare. */
  readonly names: string;
  /** Takes a path relative to the workspace. */
  has(relative: string): boolean;
}

export function readPassedOver(workspace: string): PassedOver {
  const lines = readTextIfAny(path.join(workspace, PASSED_OVER_LIST)).split(/\r?\n/);
  const rules = ignore().add(lines);
  // Another workspace may lie in this one.
  const { places } = findPrivatePlaces(workspace);
  const folder = realPathOf(workspace);
  return {
    isEmpty: !lines.some((line) => line.trim() && !/^[#!]/.test(line)),
    isPrivate: privateNamesIn(lines.join("\n")).length > 0,
    names: [...lines, ...places].join("\n"),
    has(relative) {
      const name = relative.split(path.sep).join("/");
      return (
        (ignore.isPathValid(name) && rules.ignores(name)) ||
        places.some((place) => isPathIn(place, path.join(folder, relative)))
      );
    },
  };
}
