import { existsSync } from "node:fs";
import path from "node:path";
import { fieldsOf, firstText } from "../../../shared/values/index.ts";
import { PROJECT_ROOT } from "../../config/index.ts";
import { draft } from "./reduction.ts";
import type { RuntimeDraft } from "./types.ts";

/** Whether the application brings a capability guide of this id. */
export type GuideCatalogue = (skillId: string) => boolean;

export function hasBundledGuide(skillId: string): boolean {
  return existsSync(path.join(PROJECT_ROOT, "resources", "skills-catalog", skillId, "SKILL.md"));
}

const SKILL_ID = /^[a-z0-9][a-z0-9-]*$/i;
const SKILL_NOT_FOUND = /Skill\s+["']([a-z0-9][a-z0-9-]*)["']\s+not\s+found/i;
const FIRST_WORD = /[a-z0-9][a-z0-9-]*/i;

/**
 * The capability guide that the model took for a skill of the engine: the engine knows none of that name, so
 * its `skill` tool failed. "" when something else went wrong.
 */
export function findMistakenGuide(
  toolName: string,
  toolInput: unknown,
  output: string,
  hasGuide: GuideCatalogue,
): string {
  if (toolName.toLowerCase() !== "skill") return "";
  const input = fieldsOf(toolInput);
  const candidates = [
    input.name,
    input.skill,
    input.skillName,
    input.id,
    input.NAME,
    input.Skill,
    input.SKILL,
    SKILL_NOT_FOUND.exec(output)?.[1],
    FIRST_WORD.exec(output)?.[0],
  ];
  return (
    candidates
      .map((candidate) => firstText(candidate).trim())
      .find((skillId) => SKILL_ID.test(skillId) && hasGuide(skillId)) ?? ""
  );
}

/** Appended to the failed call's output. */
export function fallbackText(skillId: string): string {
  return [
    `Tovix capability fallback: \`${skillId}\` is a Tovix platform capability guide from the session catalog, not an OpenCode native skill.`,
    `Do not run \`skill ${skillId}\`. Read \`resources/skills-catalog/${skillId}/SKILL.md\`, then continue using Tovix MCP tools/scripts or ordinary tools.`,
    "This native skill failure should not stop the task.",
  ].join("\n");
}

/** Tells the user, and asks the orchestrator to put the model back on its way. */
export function fallbackDrafts(skillId: string): RuntimeDraft[] {
  const text = [
    `You just tried OpenCode native \`skill ${skillId}\`, but \`${skillId}\` is a Tovix platform capability guide from the session catalog, not a native skill.`,
    `Recover now: read \`resources/skills-catalog/${skillId}/SKILL.md\` with the Read tool and continue the user's task through Tovix MCP tools/scripts or ordinary tools.`,
    "Do not stop just because the native skill command failed.",
  ].join("\n");
  return [
    draft("engine.notice", {
      notice: {
        code: "platformCapabilitySkillFallback",
        level: "warning",
        panel: true,
        done: true,
        detail: fallbackText(skillId),
        skillId,
      },
    }),
    draft("runtime.control", { action: "steer", reason: "platformCapabilitySkillFallback", skillId, text }),
  ];
}
