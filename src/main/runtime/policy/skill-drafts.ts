import path from "node:path";
import { writtenPaths } from "../../../shared/turn/index.ts";
import { fieldsOf, parseJson, textOf } from "../../../shared/values/index.ts";
import { leavesWorkspace } from "./workspace-bounds.ts";

const MANIFEST = "skill.manifest.json";

/** What of the skills that the assistant makes stands in this file. With its manifest a draft becomes a skill. */
export function skillPartIn(file: string, inbox = ""): "manifest" | "other" | null {
  if (!inbox || !path.isAbsolute(file) || leavesWorkspace(file, inbox)) return null;
  return path.basename(file) === MANIFEST ? "manifest" : "other";
}

/** What a patch writes into the manifest, each line behind a plus. */
const PATCHED_MANIFEST = /^\*\*\* Add File: .*skill\.manifest\.json\s*\n((?:\+.*(?:\n|$))+)/m;

/** For the card: the skill that a write of its manifest makes. A change of one may not tell its name, but its folder does. */
export function describeSkill(input: Readonly<Record<string, unknown>>) {
  const patched = PATCHED_MANIFEST.exec(textOf(input.patchText))?.[1]?.replace(/^\+/gm, "");
  const { name, description } = fieldsOf(parseJson(patched ?? textOf(input.content)));
  const manifest = writtenPaths(input).find((file) => path.basename(file) === MANIFEST) ?? "";
  return {
    name: textOf(name).trim() || path.basename(path.dirname(manifest)),
    description: textOf(description).trim(),
  };
}
