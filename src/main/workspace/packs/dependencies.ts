/*
 * Installs the skills and runtime packs that an app requires, then enables the skills. The
 * downloads come first and do not hold the runner; the enabling follows as one short change under
 * whileIdle. Outcomes of both phases gather in the same lists, and a single failure turns the
 * answer into a refusal that still names what was installed.
 */
import type { DependencyRefusal, InstalledDependencies } from "../../../shared/channels/index.ts";
import { PackFailure } from "./format.ts";
import type { Outcome, PackNeighbours } from "./neighbours.ts";

/** For what a running turn must not see change. Throws "BUSY" while there is one. */
export async function whileIdle<Done>(
  neighbours: PackNeighbours,
  change: () => Promise<Done>,
): Promise<Done> {
  // Only a refusal by the runner becomes a PackFailure here; its answer is otherwise unwrapped to
  // what the change has returned.
  const answer = await neighbours.withRunnerChange(async () => ({ ok: true, done: await change() }));
  if (!answer.ok) throw new PackFailure(answer.error);
  return answer.done;
}

/** Tries every one, also after a failure. What was installed stays installed. */
export async function installAppDependencies(
  neighbours: PackNeighbours,
  required: InstalledDependencies,
  outdatedSkills: readonly string[] = [],
): Promise<{ ok: true; installedDependencies: InstalledDependencies } | DependencyRefusal> {
  const { skills } = neighbours;
  const installedDependencies: InstalledDependencies = { skills: [], runtimePacks: [] };
  const failedDependencies: DependencyRefusal["failedDependencies"] = { skills: [], runtimePacks: [] };
  const note = (kind: keyof InstalledDependencies, id: string, outcome: Outcome) => {
    if (outcome.ok) installedDependencies[kind].push(id);
    else failedDependencies[kind].push({ id, error: outcome.error || "INSTALL_FAILED" });
  };

  // With a and b both installed and only a outdated, a alone is due. An id that is not installed
  // is due in either case.
  const skillsDue = required.skills.filter((id) => !skills.isInstalled(id) || outdatedSkills.includes(id));
  // Told before the downloads, and not after them.
  if (skillsDue.length > 0 && neighbours.isTurnRunning()) throw new PackFailure("BUSY");
  for (const id of skillsDue) note("skills", id, await skills.installFromRegistry(id));
  const packs = neighbours.installedRuntimePackIds();
  for (const id of required.runtimePacks.filter((one) => !packs.has(one)))
    note("runtimePacks", id, await neighbours.installRuntimePack(id));

  const enabled = skills.getGloballyEnabledSkillIds();
  // Asked again after the downloads, so a skill that is still not installed is not enabled and
  // gets no second failure. One that was due is enabled anew even if it was enabled before.
  const toEnable = required.skills.filter(
    (id) => skills.isInstalled(id) && (!enabled.includes(id) || skillsDue.includes(id)),
  );
  // New runtime packs alone also call for a runner change, even with no skill to enable.
  if (toEnable.length + installedDependencies.runtimePacks.length > 0) {
    await whileIdle(neighbours, async () => {
      for (const id of toEnable) {
        const outcome = skills.enable(id);
        if (!outcome.ok) failedDependencies.skills.push({ id, error: outcome.error || "ENABLE_FAILED" });
      }
    });
  }
  const failed = [...failedDependencies.skills, ...failedDependencies.runtimePacks];
  if (failed.length === 0) return { ok: true, installedDependencies };
  const params = { detail: failed.map(({ id }) => id).join(", ") };
  return {
    ok: false,
    error: "APP_DEPENDENCY_INSTALL_FAILED",
    params,
    failedDependencies,
    installedDependencies,
  };
}
