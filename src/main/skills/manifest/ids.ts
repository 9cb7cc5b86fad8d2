import { isSkillId } from "../../../shared/skill-ids/index.ts";

export { plainText, uniqueStrings } from "../../../shared/values/index.ts";
export { isSkillId };

/** The rule skills: always enabled, and part of every conversation. */
export const MANDATORY_PLATFORM_SKILL_IDS: readonly string[] = [
  "tovix-workbench-rules",
  "tovix-intent-router",
  "tovix-context-rules",
  "tovix-task-execution-rules",
  "tovix-engineering-rules",
];

export const BUNDLED_SKILL_IDS: readonly string[] = [
  ...MANDATORY_PLATFORM_SKILL_IDS,
  "tovix-vision",
  "tovix-image-generation",
  "tovix-diagrams",
  "tovix-video-generation",
  "tovix-speech-generation",
  "websearch",
  "webfetch",
];

/** Only the application's own resources may be installed under these ids, and nothing removes them. */
export const PROTECTED_BUNDLED_IDS: ReadonlySet<string> = new Set(BUNDLED_SKILL_IDS);

const LEARNED_PREFIX = "learned-";

export const isMandatorySkill = (id: string): boolean => MANDATORY_PLATFORM_SKILL_IDS.includes(id);

/** The id under which a learned or imported skill is installed. Empty when there can be none. */
export function normalizeWorkspaceSkillId(value: unknown): string {
  const id = typeof value === "string" ? value.trim() : "";
  const prefixed = id.startsWith(LEARNED_PREFIX) ? id : `${LEARNED_PREFIX}${id}`;
  return isSkillId(id) && isSkillId(prefixed) ? prefixed : "";
}
