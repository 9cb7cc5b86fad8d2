import type { SkillServices } from "../turn/index.ts";

/** No skill is installed. */
export const skills: SkillServices = {
  buildSkillUsageAudit: () => null,
  resolveSessionSkillIds: () => [],
  writeSessionAgentGuide: () => undefined,
};
