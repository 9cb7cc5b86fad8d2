const SKILL_ID_RE = /^[a-z][a-z0-9-]{1,99}$/;

/** Ids name folders that are replaced and deleted whole, so no other text may be joined into a path. */
export const isSkillId = (value: unknown): value is string =>
  typeof value === "string" && SKILL_ID_RE.test(value);
