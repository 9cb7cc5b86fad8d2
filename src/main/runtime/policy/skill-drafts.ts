import path from "node:path";
import { fieldsOf, parseJson, textOf } from "../../../shared/values/index.ts";
import { leavesWorkspace } from "./workspace-bounds.ts";

/** What of the skills that the assistant makes stands in this file. With its manifest a draft becomes a skill. */
export function skillPartIn(file: string, inbox = ""): "manifest" | "other" | null {
  if (!inbox || !path.isAbsolute(file) || leavesWorkspace(file, inbox)) return null;
  return path.basename(file) === "skill.manifest.json" ? "manifest" : "other";
}

/** For the card: the skill that a write of its manifest makes. */
export function describeSkill({ content }: Readonly<Record<string, unknown>>) {
  const { name, description } = fieldsOf(parseJson(textOf(content)));
  return { name: textOf(name).trim(), description: textOf(description).trim() };
}
