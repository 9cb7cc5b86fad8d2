import type { SkillCapabilityContract } from "../../shared/records/index.ts";

export interface ReferencedFile {
  readonly name?: string | undefined;
  readonly path?: string | undefined;
}

/** What the user asks for. */
export interface CapabilityRequest {
  readonly text?: string | undefined;
  readonly files?: readonly ReferencedFile[] | undefined;
  readonly activeSkillIds?: readonly string[] | undefined;
  readonly dependencyAdvisory?: { readonly text?: unknown } | null;
  readonly turnPolicy?: { readonly rigor?: string } | null;
}

/** Something that the workbench can do whatever skills are installed, and what to do when it cannot. */
export interface PlatformCapability {
  readonly id: string;
  readonly family: string;
  readonly title: string;
  readonly triggers: readonly string[];
  readonly route: string;
  readonly failOpen: string;
}

export interface SkillCapabilityNode extends Omit<SkillCapabilityContract, "schemaVersion" | "failure"> {
  readonly id: string;
  readonly category: string;
  readonly requiredRuntimePacks: readonly string[];
  readonly failOpen: string;
  /** Null while the skill is not installed. */
  readonly guidePath: string | null;
}

/** An entry of the skill registry, as far as it is read here. */
export interface CatalogueSkill {
  readonly id: string;
  readonly category?: string | null;
  readonly capability?: SkillCapabilityContract | null;
}

export interface CapabilitySources {
  /** Asked until it has answered once: the built-in registry changes only with the application. */
  loadBundledRegistry(): { readonly skills: readonly CatalogueSkill[] } | null;
  /** Without it no skill needs a pack, and no id names one. */
  readonly packCatalogue?: {
    runtimePackIdsForSkills(skillIds: readonly string[]): readonly string[];
    readonly PACK_SPECS: Readonly<Record<string, unknown>>;
  };
  /** Asked anew each time. Without it no skill counts as installed. */
  findInstalledGuide?(skillId: string): string | null;
}

export type CapabilityReadinessPlan = {
  readonly capabilityIds?: readonly string[];
  /** Without these the request cannot be served as asked. */
  readonly requiredPackIds?: readonly string[];
  readonly enhancementPackIds?: readonly string[];
  readonly fallbackCapabilityIds?: readonly string[];
  readonly recommendedSkillIds?: readonly string[];
  readonly source?: "intent_and_catalog" | "baseline";
};

export interface ReadinessRequest extends CapabilityRequest {
  readonly intentContract?: { readonly neededCapabilities?: readonly string[] } | null;
}

export interface PackStates {
  readonly installedPackIds: ReadonlySet<string>;
  readonly installingPackIds: ReadonlySet<string>;
  readonly unavailablePackIds: ReadonlySet<string>;
}

export interface CapabilityReadiness {
  readonly status: "degraded" | "preparing" | "ready";
  readonly readyPackIds: readonly string[];
  readonly missingRequiredPackIds: readonly string[];
  readonly missingEnhancementPackIds: readonly string[];
  readonly installingPackIds: readonly string[];
  readonly unavailablePackIds: readonly string[];
  readonly refreshRequired: boolean;
}

/** Which abilities a request needs, and whether they are there. Without a registry no skill is recommended. */
export interface CapabilityServices {
  planCapabilityReadiness(request: ReadinessRequest): CapabilityReadinessPlan;
  resolveCapabilityReadiness(plan: CapabilityReadinessPlan, packs: PackStates): CapabilityReadiness;
  shouldInjectCapabilityContext(request: CapabilityRequest): boolean;
  /** The lines that tell the model which routes and guides fit. */
  compactCapabilityContext(
    request: CapabilityRequest & { readonly maxChars?: number; readonly maxSkills?: number },
  ): string;
  /** The best first. */
  recommendSkillCapabilityGraph(
    request: CapabilityRequest & { readonly maxSkills?: number },
  ): readonly Pick<SkillCapabilityNode, "id" | "requiredRuntimePacks">[];
}
