import { readFileSync } from "node:fs";
import path from "node:path";
import ignore from "ignore";
import { PASSED_OVER_LIST } from "../../shared/engine-plugins/index.ts";

export interface PassedOver {
  /** As they are written there, without the exceptions. */
  readonly patterns: readonly string[];
  /** Takes a path relative to the workspace. */
  has(relative: string): boolean;
}

export function readPassedOver(workspace: string): PassedOver {
  const lines = readList(workspace).split(/\r?\n/);
  const patterns = lines.filter((line) => line.trim() && !/^[#!]/.test(line));
  if (patterns.length === 0) return { patterns, has: () => false };
  const rules = ignore().add(lines);
  return {
    patterns,
    has(relative) {
      const name = relative.split(path.sep).join("/");
      return ignore.isPathValid(name) && rules.ignores(name);
    },
  };
}

function readList(workspace: string): string {
  try {
    return readFileSync(path.join(workspace, PASSED_OVER_LIST), "utf8");
  } catch {
    // There is mostly none.
    return "";
  }
}
