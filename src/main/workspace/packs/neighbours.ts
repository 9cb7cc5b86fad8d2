import type {
  PackCharactersOutcome,
  PackCharactersPreview,
  PackExportPreview,
} from "../../../shared/channels/index.ts";
import type { ScheduledTask, SkippedTemplate, TaskTemplate } from "../../../shared/records/index.ts";
import type { ZipEntry } from "../../base/index.ts";
import type { ProjectManager } from "../../projects/index.ts";
import type { SessionManager } from "../../sessions/index.ts";
import type { PackSkill, SkillFolder } from "./skills.ts";

export type Outcome = { readonly ok: true } | { readonly ok: false; readonly error: string };

/** A section's reader holds it to its own limit before it reads. */
export type SectionEntry = Pick<ZipEntry, "declaredBytes" | "read">;

/** How scheduled tasks travel. */
export interface TaskSection {
  readonly entryName: string;
  preview(projectId: string): PackExportPreview["scheduledTasks"];
  /** The text is null when none of the ids names a task. */
  write(projectId: string, taskIds: readonly string[]): { text: string | null; count: number };
  read(
    entry: SectionEntry | null,
  ): Promise<{ automationTemplates: TaskTemplate[]; skippedAutomations: SkippedTemplate[] }>;
  importPaused(
    templates: readonly TaskTemplate[],
    scope: { readonly projectId: string; readonly sessionId: string },
  ): { ok: true; tasks: ScheduledTask[]; skipped: SkippedTemplate[] } | { ok: false; error: string };
}

/** How the characters of a workspace's conversations travel. */
export interface CharacterSection {
  preview(projectId: string): Promise<PackCharactersPreview>;
  /** Empty when the library is not available. Throws for a section over its limits. */
  write(projectId: string): Promise<string>;
  /** What it answers or throws is reported, and never fails the import. */
  restore(entry: SectionEntry): Promise<PackCharactersOutcome>;
}

export interface PackSkills {
  getEnabledRegistrySkillIds(): string[];
  getGloballyEnabledSkillIds(): string[];
  isInstalled(id: string): boolean;
  /** Asks the registry. */
  listOutdatedIds(): Promise<string[]>;
  installFromRegistry(id: string): Promise<Outcome>;
  enable(id: string): Outcome;
  listWorkspaceSkillExports(projectId: string): SkillFolder[];
  /** The ids under which they were installed. One that is refused is left out. */
  restoreWorkspaceSkills(skills: readonly PackSkill[], projectId: string): string[];
}

/** What packs and apps need of the other areas. */
export interface PackNeighbours {
  readonly projects: ProjectManager;
  readonly sessions: Pick<SessionManager, "create" | "switchTo" | "listForProject" | "activeSessionId">;
  readonly skills: PackSkills;
  readonly tasks: TaskSection;
  readonly characters: CharacterSection;
  readLearnedConventions(projectId: string): string;
  writeLearnedConventions(projectId: string, text: string): unknown;
  installedRuntimePackIds(): ReadonlySet<string>;
  installRuntimePack(id: string): Promise<Outcome>;
  /** The publisher's key, as PEM text. */
  loadPublicKey(): string;
  /** With its conversations and whatever runs in them. Its folder stays. */
  removeWorkspace(projectId: string): void;
  isTurnRunning(): boolean;
  /** Refuses with "BUSY" while a turn runs; afterwards idle conversations get the changed skills. */
  withRunnerChange<Done>(
    change: () => Promise<{ ok: true; done: Done }>,
  ): Promise<{ ok: true; done: Done } | { ok: false; error: "BUSY" }>;
}
