/* Agents like to call every system "oa" or "crm". Skill, tools and login of a system are found by its id. */
import { createHash } from "node:crypto";
import { readdir } from "node:fs/promises";
import path from "node:path";
import { isUrl } from "../../../../shared/addresses/index.ts";
import { OPEN_DATA } from "../../../../shared/data-folder/index.ts";
import { fieldsOf, textOf } from "../../../../shared/values/index.ts";
import { type Environment, readJsonFile, setting } from "../../../base/index.ts";
import type { WebSystemSpec } from "../../model/index.ts";

/** Where installed skills lie, and those that wait for the end of the turn. */
const SKILL_FOLDERS = [OPEN_DATA.skills, OPEN_DATA.skillInbox];

type Identity = Pick<WebSystemSpec, "id" | "name" | "baseUrl">;

async function learnedSystems(env: Environment): Promise<Identity[]> {
  const userData = setting(env, "TOVIX_USER_DATA_DIR");
  const systems: Identity[] = [];
  for (const folder of userData ? SKILL_FOLDERS.map((name) => path.join(userData, name)) : [])
    for (const name of await readdir(folder).catch(() => [])) {
      const map = fieldsOf(
        await readJsonFile(path.join(folder, name, "capability-map.json")).catch(() => null),
      );
      const [id, baseUrl] = [textOf(map.systemId), textOf(map.baseUrl)];
      if (id && isUrl(baseUrl)) systems.push({ id, baseUrl, name: textOf(map.systemName) });
    }
  return systems;
}

/** An intranet has several systems on one host, and the same one may be learned again from another of its pages. */
function isSameSystem(one: Identity, other: Identity): boolean {
  const [first, second] = [new URL(".", one.baseUrl).href, new URL(".", other.baseUrl).href];
  if (first.startsWith(second) || second.startsWith(first)) return true;
  return one.name === other.name && new URL(first).origin === new URL(second).origin;
}

/** The system's id, unless another system has it. A system that is learned again keeps the one that it got. */
export async function ownIdOf(system: Identity, env: Environment): Promise<string> {
  const { id, baseUrl } = system;
  const stem = id.slice(0, 56);
  const namesakes = (await learnedSystems(env)).filter(
    (other) =>
      other.id === id ||
      (other.id.startsWith(`${stem}-`) && /^-[\da-f]{6}$/.test(other.id.slice(stem.length))),
  );
  const earlier = namesakes.find((other) => isSameSystem(system, other));
  if (earlier) return earlier.id;
  if (!namesakes.some((other) => other.id === id)) return id;
  return `${stem}-${createHash("sha256").update(new URL(".", baseUrl).href).digest("hex").slice(0, 6)}`;
}
