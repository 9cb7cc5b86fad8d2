/*
 * Turns registry entries into the nodes that scoring and context texts work on, with hint and
 * intent lists trimmed, freed of repeats and cut short.
 */
import type { CapabilitySources, CatalogueSkill, SkillCapabilityNode } from "./types.ts";

/** Trimmed, without empty ones and repeats. */
export const cleanList = (items: readonly string[] = []): string[] => [
  ...new Set(items.map((item) => item.trim()).filter(Boolean)),
];

/**
 * Cleans before it counts: a limit of 2 on " a", "a", "b" gives "a" and "b".
 */
const first = (count: number, items: readonly string[]) => cleanList(items).slice(0, count);

/** One node for each skill that says what it is for, in the registry's order. */
export function buildSkillGraph(
  skills: readonly CatalogueSkill[],
  { packCatalogue: packs, findInstalledGuide }: CapabilitySources,
): SkillCapabilityNode[] {
  return skills.flatMap(({ id, category, capability }) => {
    if (!id || !capability) return [];
    return {
      id,
      category: category ?? "",
      kind: capability.kind,
      intents: first(5, capability.intents),
      avoidIntents: first(3, capability.avoidIntents),
      matchHints: first(16, capability.matchHints),
      avoidHints: first(8, capability.avoidHints),
      primaryTools: first(5, capability.primaryTools),
      runtimeDependencies: first(5, capability.runtimeDependencies),
      requiredRuntimePacks: packs?.runtimePackIdsForSkills([id]) ?? [],
      inputModes: first(4, capability.inputModes),
      outputModes: first(4, capability.outputModes),
      risk: capability.risk,
      verification: capability.verification,
      failOpen:
        first(4, capability.failure.recovery).join(", ") || "read guide and fall back to baseline tools",
      // A getter, because the graph is kept while guides may come and go: each read looks the
      // guide up afresh. Copying a node by spreading would freeze the path at that moment.
      get guidePath() {
        return findInstalledGuide?.(id) ?? null;
      },
    };
  });
}
