/*
 * Creates the skill manager from the service, the media and search settings and the learned
 * sections, and starts its built-in and starter skills once the application is working. Its
 * channels are registered by a second function, which runs after the turns exist.
 */
import { type ChannelContext, registerSkillChannels } from "../../channels/index.ts";
import { buildLearnedSections } from "../../memory/index.ts";
import { resolveBundledRuntimeRoot } from "../../runtime-packs/index.ts";
import { SkillManager } from "../../skills/index.ts";
import type { Application } from "../application.ts";
import type { ModelsArea } from "./models.ts";
import type { ServiceArea } from "./service.ts";

export type SkillsArea = { readonly skills: SkillManager };

export function wireSkills({
  lifeCycle,
  service,
  models: { media, search },
}: Application & ServiceArea & ModelsArea): SkillsArea {
  // The service's own members are spread in first, so a member named below replaces one of the
  // same name.
  const skills = new SkillManager({
    ...service,
    buildLearnedSections,
    // Looked up on each call, so the answer follows the current state of the runtime.
    hasBundledRuntime: () => resolveBundledRuntimeRoot() !== null,
    listSearchSettingsPublic: search.listSearchSettingsPublic,
    // The arrow functions keep `media` as the receiver of its methods.
    listMediaProvidersPublic: () => media.listMediaProvidersPublic(),
    getEffectiveMediaProviderChoices: () => media.getEffectiveMediaProviderChoices(),
    getMediaProviderContracts: () => media.getMediaProviderContracts(),
  });
  lifeCycle.when("working", "built-in skills", () => skills.bootstrapSkills());
  lifeCycle.when("working", "starter skills", () => skills.addStarterSkills());
  return { skills };
}

/** Comes after the turns, which the skills themselves come before. */
export function wireSkillSettings(app: ChannelContext & SkillsArea): void {
  registerSkillChannels(app);
}
