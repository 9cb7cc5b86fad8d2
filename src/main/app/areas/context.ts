import { type ContextServices, createContextServices } from "../../context/index.ts";
import { capabilitiesForRuntime } from "../../runtime/index.ts";
import type { ServiceArea } from "./service.ts";
import type { SkillsArea } from "./skills.ts";

export type ContextArea = { readonly context: ContextServices };

export function wireContext({ service, skills }: ServiceArea & SkillsArea): ContextArea {
  const context = createContextServices({
    capabilities: capabilitiesForRuntime("opencode"),
    registerLearnedSkill: (...draft) => skills.workspaceSkills.registerLearnedSkillDir(...draft),
    getRemoteRuntimeEnvSync: () => service.getRemoteRuntimeEnvSync(),
  });
  return { context };
}
