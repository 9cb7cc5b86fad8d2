import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { applyPatch } from "diff";
import { PASSED_OVER_LIST, privatePlacesIn } from "../../../shared/engine-plugins/index.ts";
import { isInAny } from "./workspace-bounds.ts";

/** Whether a write takes a place off the list of what the user keeps private. Then anything could read it. */
export function opensPrivatePlaces(
  written: readonly string[],
  input: Readonly<Record<string, unknown>>,
  cwd: string,
): boolean {
  const list = path.join(cwd, PASSED_OVER_LIST);
  if (!existsSync(list) || !written.some((file) => isInAny([list], file, cwd))) return false;
  const text = readFileSync(list, "utf8");
  const left = privatePlacesIn(textAfter(text, input));
  return privatePlacesIn(text).some((place) => !left.includes(place));
}

/** From the change as the engine shows it. Empty where that doesn't tell. */
function textAfter(text: string, { diff }: Readonly<Record<string, unknown>>): string {
  try {
    return (typeof diff === "string" && applyPatch(text, diff)) || "";
  } catch {
    return "";
  }
}
