/*
 * Creates the context services for the opencode runtime and lends them lookups into the skills,
 * projects and service areas.
 */
import { type ContextServices, createContextServices } from "../../context/index.ts";
import { capabilitiesForRuntime } from "../../runtime/index.ts";
import type { ProjectsArea } from "./projects.ts";
import type { ServiceArea } from "./service.ts";
import type { SkillsArea } from "./skills.ts";

export type ContextArea = { readonly context: ContextServices };

export function wireContext({
  projects,
  service,
  skills,
}: ProjectsArea & ServiceArea & SkillsArea): ContextArea {
  const context = createContextServices({
    capabilities: capabilitiesForRuntime("opencode"),
    // These closures ask the areas at each call, so a project added later shows up without the
    // services being built again.
    registerLearnedSkill: (...draft) => skills.workspaceSkills.registerLearnedSkillDir(...draft),
    listWorkspaces: () => projects.getAppState().projects,
    getRemoteRuntimeEnvSync: () => service.getRemoteRuntimeEnvSync(),
  });
  return { context };
}
