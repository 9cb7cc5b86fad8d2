import { fieldsOf, firstText } from "../../../shared/values/index.ts";
import { draft } from "./reduction.ts";
import type { RuntimeDraft } from "./types.ts";

/** The path of a skill's guide; null when the skill is not installed. */
export type GuideCatalogue = (skillId: string) => string | null;

export interface MistakenGuide {
  readonly skillId: string;
  readonly path: string;
}

const SKILL_ID = /^[a-z0-9][a-z0-9-]*$/i;
const SKILL_NOT_FOUND = /Skill\s+["']([a-z0-9][a-z0-9-]*)["']\s+not\s+found/i;
const FIRST_WORD = /[a-z0-9][a-z0-9-]*/i;

/**
 * The capability guide that the model took for a skill of the engine: the engine knows none of that name, so
 * its `skill` tool failed. Null when something else went wrong.
 */
export function findMistakenGuide(
  toolName: string,
  toolInput: unknown,
  output: string,
  findGuide: GuideCatalogue,
): MistakenGuide | null {
  if (toolName.toLowerCase() !== "skill") return null;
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
  for (const candidate of candidates) {
    const skillId = firstText(candidate).trim();
    const path = SKILL_ID.test(skillId) ? findGuide(skillId) : null;
    if (path) return { skillId, path };
  }
  return null;
}

/** Appended to the failed call's output. */
export function fallbackText({ skillId, path }: MistakenGuide): string {
  return [
    `Tovix capability fallback: \`${skillId}\` is a Tovix platform capability guide from the session catalog, not an OpenCode native skill.`,
    `Do not run \`skill ${skillId}\`. Read \`${path}\`, then continue using Tovix MCP tools/scripts or ordinary tools.`,
    "This native skill failure should not stop the task.",
  ].join("\n");
}

/** Tells the user, and asks the orchestrator to put the model back on its way. */
export function fallbackDrafts(guide: MistakenGuide): RuntimeDraft[] {
  const { skillId, path } = guide;
  const text = [
    `You just tried OpenCode native \`skill ${skillId}\`, but \`${skillId}\` is a Tovix platform capability guide from the session catalog, not a native skill.`,
    `Recover now: read \`${path}\` with the Read tool and continue the user's task through Tovix MCP tools/scripts or ordinary tools.`,
    "Do not stop just because the native skill command failed.",
  ].join("\n");
  return [
    draft("engine.notice", {
      notice: {
        code: "platformCapabilitySkillFallback",
        level: "warning",
        panel: true,
        done: true,
        detail: fallbackText(guide),
        skillId,
      },
    }),
    draft("runtime.control", { action: "steer", reason: "platformCapabilitySkillFallback", skillId, text }),
  ];
}
