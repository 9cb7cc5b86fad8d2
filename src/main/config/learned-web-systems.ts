import { existsSync, readdirSync } from "node:fs";
import path from "node:path";
import { agentConfigDir } from "./paths.ts";

const LEARNED_PREFIX = "learned-";

/**
 * The skill folders of web systems that the agent has learned to use, by name. A list of active skills limits
 * them, also an empty one; without a list all of them count.
 */
export function learnedWebSystemDirs(activeSkillIds?: readonly string[] | null): string[] {
  const skills = path.join(agentConfigDir(), "skills");
  try {
    return readdirSync(skills)
      .filter((name) => name.startsWith(LEARNED_PREFIX) && (!activeSkillIds || activeSkillIds.includes(name)))
      .sort()
      .map((name) => path.join(skills, name))
      .filter((folder) => existsSync(path.join(folder, "web-system-playbook.json")));
  } catch {
    return [];
  }
}
