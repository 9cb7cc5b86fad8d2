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

const SKILL_ID_RE = /^[a-z][a-z0-9-]{1,99}$/;
const LEARNED_PREFIX = "learned-";

/** Ids name folders that are replaced and deleted whole, so no other text may be joined into a path. */
export const isSkillId = (value: unknown): value is string =>
  typeof value === "string" && SKILL_ID_RE.test(value);

export const isMandatorySkill = (id: string): boolean => MANDATORY_PLATFORM_SKILL_IDS.includes(id);

/** The id under which a learned or imported skill is installed. Empty when there can be none. */
export function normalizeWorkspaceSkillId(value: unknown): string {
  const id = typeof value === "string" ? value.trim() : "";
  const prefixed = id.startsWith(LEARNED_PREFIX) ? id : `${LEARNED_PREFIX}${id}`;
  return isSkillId(id) && isSkillId(prefixed) ? prefixed : "";
}

/** The members of a list as trimmed texts, without empty ones and repeats. */
export function uniqueStrings(values: unknown): string[] {
  const texts = Array.isArray(values) ? values.map((value) => plainText(value).trim()) : [];
  return [...new Set(texts.filter(Boolean))];
}

/** A scalar of a document from outside as text. Empty for 0, false, null, records and lists. */
export function plainText(value: unknown): string {
  return value && typeof value !== "object" ? String(value) : "";
}
