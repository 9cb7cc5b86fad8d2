/*
 * Gathers what exporting, importing and opening a workspace need from the rest of the application
 * into one record, and registers the three groups of handlers with it. The helpers below narrow
 * the skills and the scheduler down to the calls those handlers make. Most entries are functions,
 * so they look at the projects, skills and tasks as they are when called.
 */
import {
  characterPackSection,
  registerWorkspaceAppHandlers,
  registerWorkspaceExportHandlers,
  registerWorkspaceImportHandlers,
  removeWorkspace,
} from "../../channels/index.ts";
import { readLearnedConventions, writeLearnedConventions } from "../../memory/index.ts";
import { anyRunnerBusy } from "../../runtime/index.ts";
import { installedRuntimePackIds } from "../../runtime-packs/index.ts";
import {
  AUTOMATIONS_ENTRY,
  automationEntryOf,
  exportTaskTemplates,
  importPausedTaskTemplates,
  previewProjectTasks,
  readAutomationEntry,
} from "../../schedules/index.ts";
import { compareSemver } from "../../skills/index.ts";
import type { AppNeighbours } from "../../workspace/index.ts";
import type { CharacterWorldsArea } from "./character-worlds.ts";
import type { RuntimePacksArea } from "./runtime-packs.ts";
import type { SchedulesArea } from "./schedules.ts";
import type { ServiceArea } from "./service.ts";
import type { SkillsArea } from "./skills.ts";

/**
 * Starts from what removeWorkspace takes, because the whole record is handed on to it. If that
 * function comes to need more, the caller of this wiring has to supply it.
 */
type Needs = Parameters<typeof removeWorkspace>[0] &
  CharacterWorldsArea &
  ServiceArea &
  SkillsArea &
  RuntimePacksArea &
  SchedulesArea;

export function wireWorkspacePacks(app: Needs): void {
  const { shell, projects, sessions, service, engine } = app;
  const neighbours: AppNeighbours = {
    projects,
    sessions,
    service,
    skills: skillsOf(app),
    tasks: tasksOf(app),
    characters: characterPackSection(app),
    readLearnedConventions,
    writeLearnedConventions,
    installedRuntimePackIds,
    installRuntimePack: (id) => app.packInstaller.installRuntimePack(id),
    compareSemver,
    loadPublicKey: service.loadPublicKey,
    serviceAddress: service.configuredServiceApiBaseUrl,
    removeWorkspace: (projectId) => removeWorkspace(app, projectId),
    isTurnRunning: () => anyRunnerBusy(engine.pool),
    withRunnerChange: (change) => engine.withRunnerChange(change, { liveEnv: false }),
  };
  registerWorkspaceExportHandlers(shell, neighbours);
  registerWorkspaceImportHandlers(shell, neighbours);
  registerWorkspaceAppHandlers(shell, neighbours);
}

function skillsOf({ skills, engine }: Needs): AppNeighbours["skills"] {
  return {
    // The skills are fetched anew in each call and not held, so the answer follows whatever
    // bootstrapSkills returns at that moment.
    getEnabledRegistrySkillIds: () => skills.bootstrapSkills().getEnabledRegistrySkillIds(),
    getGloballyEnabledSkillIds: () => skills.bootstrapSkills().getGloballyEnabledSkillIds(),
    isInstalled: (id) => skills.bootstrapSkills().readInstalledManifest(id) !== null,
    async listOutdatedIds() {
      // The check is given a way to ask whether a runner is busy, so that it can find out while it
      // is under way and not just at its start.
      const checked = await skills.checkRegistryUpdates(() => anyRunnerBusy(engine.pool));
      // A failed check yields an empty list, just like a check that found no updates. Whoever
      // calls this can't tell the two apart.
      return checked.ok ? checked.updates.map(({ id }) => id) : [];
    },
    installFromRegistry: (id) => skills.installFromRegistry(id),
    enable: (id) => skills.setSkillEnabled(id, true),
    listWorkspaceSkillExports: (projectId) => skills.workspaceSkills.listWorkspaceSkillExports(projectId),
    // A skill for which nothing comes back is dropped: flatMap flattens the empty list away. If
    // one of three packed skills gives nothing, only the results of the other two remain.
    restoreWorkspaceSkills: (packed, projectId) =>
      packed.flatMap((skill) => skills.workspaceSkills.restorePackSkill(skill, projectId) ?? []),
  };
}

function tasksOf({ scheduler }: Needs): AppNeighbours["tasks"] {
  return {
    entryName: AUTOMATIONS_ENTRY,
    preview: (projectId) => previewProjectTasks(scheduler, projectId),
    write(projectId, taskIds) {
      // The tasks are previewed again at the moment of writing, so the text holds their present
      // state even if the user saw an earlier preview. The count is taken from the templates and
      // not from the chosen ids, and so matches what is in the text.
      const templates = exportTaskTemplates(previewProjectTasks(scheduler, projectId), taskIds);
      return { text: automationEntryOf(templates), count: templates.length };
    },
    read: readAutomationEntry,
    importPaused: (templates, scope) => importPausedTaskTemplates(scheduler, templates, scope),
  };
}
