import { existsSync, readdirSync, statSync } from "node:fs";
import path from "node:path";
import {
  type CallableContract,
  type CapabilityMap,
  callableContractsOf,
  capabilityMapOf,
  slugifySystem,
} from "../../shared/web-systems/index.ts";
import { readJsonFile } from "../base/index.ts";
import { agentConfigDir } from "./paths.ts";

const LEARNED_PREFIX = "learned-";
const CAPABILITY_MAP = "capability-map.json";
const API_MAP = "api-map.json";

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

export interface LearnedSystem extends CapabilityMap {
  /** Of its skill. */
  readonly folder: string;
}

function storedIn(folder: string, name: string): unknown {
  const file = readJsonFile(path.join(folder, name));
  return file.state === "ok" ? file.value : null;
}

/** Null when the folder holds no capability map that can be read. */
export function readLearnedSystem(folder: string): LearnedSystem | null {
  const map = capabilityMapOf(storedIn(folder, CAPABILITY_MAP), slugifySystem(path.basename(folder)));
  return map && { ...map, folder };
}

export function readLearnedSystems(activeSkillIds?: readonly string[] | null): LearnedSystem[] {
  return learnedWebSystemDirs(activeSkillIds).flatMap((folder) => readLearnedSystem(folder) ?? []);
}

/** Apart from the capabilities, since a system may publish a thousand. None when the file cannot be read. */
export function readLearnedContracts({ folder }: LearnedSystem): CallableContract[] {
  return callableContractsOf(storedIn(folder, API_MAP));
}

/** Changes whenever one of the two maps is written. */
export function learnedMapsStamp(folder: string): string {
  const stats = [CAPABILITY_MAP, API_MAP].map((name) =>
    statSync(path.join(folder, name), { throwIfNoEntry: false }),
  );
  return stats.map((stat) => `${stat?.mtimeMs}:${stat?.size}`).join();
}
