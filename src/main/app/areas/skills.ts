import { type ChannelContext, registerSkillChannels } from "../../channels/index.ts";
import { listSearchSettingsPublic } from "../../models/index.ts";
import { learnedContext } from "../../pending/memory.ts";
import { getRuntimeSummary } from "../../pending/runtime-packs.ts";
import { hasSchedules } from "../../pending/schedules.ts";
import { SkillManager } from "../../skills/index.ts";
import type { Application } from "../application.ts";
import type { ModelsArea } from "./models.ts";
import type { ServiceArea } from "./service.ts";

export type SkillsArea = { readonly skills: SkillManager };

export function wireSkills({
  lifeCycle,
  service,
  models: { media },
}: Application & ServiceArea & ModelsArea): SkillsArea {
  const skills = new SkillManager({
    ...service,
    ...learnedContext,
    hasSchedules,
    hasBundledRuntime: () => getRuntimeSummary().available,
    listSearchSettingsPublic,
    listMediaProvidersPublic: () => media.listMediaProvidersPublic(),
    getEffectiveMediaProviderChoices: () => media.getEffectiveMediaProviderChoices(),
    getMediaProviderContracts: () => media.getMediaProviderContracts(),
  });
  lifeCycle.when("windowOpen", "built-in skills", () => skills.bootstrapSkills());
  return { skills };
}

/** Comes after the turns, which the skills themselves come before. */
export function wireSkillSettings(app: ChannelContext & SkillsArea): void {
  registerSkillChannels(app);
}
