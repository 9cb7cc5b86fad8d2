import { mkdirSync } from "node:fs";
import type { WorkspaceState, WorkspaceSummary } from "../../shared/channels/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { projectsConfigPath } from "../config/index.ts";
import {
  createProject,
  cutName,
  isUsableFolder,
  type ProjectRecord,
  restoreProject,
} from "./project-record.ts";
import { readProjectsFile, WORKSPACE_ORDER_VERSION, writeProjectsFile } from "./projects-file.ts";

export type ProjectSummary = WorkspaceSummary;
export type AppProjectState = WorkspaceState;

export interface ProjectManagerOptions {
  /** The workspace of a first launch. */
  defaultPath: string;
  /** The descriptor of a folder that is a workspace app, else null. */
  readWorkspaceAppRuntime(folder: string): WorkspaceSummary["workspaceApp"] | null;
}

const log = getLogger("projects");

/**
 * The ordered list of workspaces and which of them is active, kept in `projects.json`. Every operation
 * saves before it returns. Others may read the fields; they change only through the operations.
 */
export class ProjectManager {
  projects: ProjectRecord[] = [];
  activeProjectId: string | null = null;
  workspaceOrderVersion = WORKSPACE_ORDER_VERSION;
  readonly defaultPath: string;
  readonly #readWorkspaceAppRuntime: ProjectManagerOptions["readWorkspaceAppRuntime"];

  constructor(options: ProjectManagerOptions) {
    this.defaultPath = options.defaultPath;
    this.#readWorkspaceAppRuntime = options.readWorkspaceAppRuntime;
  }

  /** Throws on a damaged file and leaves it as it is. */
  load(): void {
    const stored = readProjectsFile(projectsConfigPath());
    if (!stored) {
      this.#startWithDefaultProject();
      return;
    }
    const restored = stored.projects.map((entry) => restoreProject(entry, this.defaultPath));
    this.projects = restored.map(({ project }) => project);
    this.activeProjectId = stored.activeProjectId;
    this.workspaceOrderVersion = stored.workspaceOrderVersion;

    const moved = restored.filter(({ movedFrom }) => movedFrom !== null);
    for (const { movedFrom } of moved) {
      log.warn('[projects] invalid workspace path "%s" → "%s"', movedFrom, this.defaultPath);
    }
    this.#ensureDefaultFolder();
    const activeChanged = this.#settleActiveProject();
    if (stored.needsOrder || moved.length > 0 || activeChanged) this.#saveRepairs();
  }

  save(): void {
    writeProjectsFile(projectsConfigPath(), this.workspaceOrderVersion, this.activeProjectId, this.projects);
  }

  getActive(): ProjectRecord | null {
    return this.find(this.activeProjectId) ?? this.projects[0] ?? null;
  }

  getAppState(): AppProjectState {
    return {
      activeProjectId: this.activeProjectId,
      projects: this.projects.map((project) => this.#summarize(project)),
    };
  }

  find(id: string | null | undefined): ProjectRecord | null {
    return this.projects.find((project) => project.id === id) ?? null;
  }

  hasPath(folder: string): boolean {
    return this.projects.some((project) => project.path === folder);
  }

  /**
   * The folder to work in. A workspace whose folder is gone or not plugged in stays in the list, but nothing
   * may run in it, nor anywhere else in its place.
   */
  workingFolder(
    id: string,
  ): { ok: true; path: string } | { ok: false; error: "NOT_FOUND" | "INVALID_WORKDIR" } {
    const project = this.find(id);
    if (!project) return { ok: false, error: "NOT_FOUND" };
    return isUsableFolder(project.path)
      ? { ok: true, path: project.path }
      : { ok: false, error: "INVALID_WORKDIR" };
  }

  /** Registers a folder, or finds it, and makes it active. */
  add(folder: string): ProjectRecord {
    if (!isUsableFolder(folder)) throw new Error("INVALID_WORKDIR");
    let project = this.projects.find((known) => known.path === folder);
    if (!project) {
      project = createProject(folder);
      this.projects.unshift(project);
    }
    this.activeProjectId = project.id;
    this.save();
    return project;
  }

  switchTo(id: string): boolean {
    if (!this.find(id)) return false;
    this.activeProjectId = id;
    this.save();
    return true;
  }

  rename(id: string, name: string): boolean {
    const project = this.find(id);
    if (!project || !name) return false;
    project.name = cutName(name);
    this.save();
    return true;
  }

  /** Takes the complete list of ids in their new order. */
  reorder(ids: unknown): { ok: true } {
    const former = this.projects;
    const byId = new Map(former.map((project) => [project.id, project]));
    const reordered = Array.isArray(ids) ? [...new Set(ids)].flatMap((id) => byId.get(id) ?? []) : [];
    if (!Array.isArray(ids) || ids.length !== former.length || reordered.length !== former.length) {
      throw Object.assign(new Error("INVALID_PROJECT_ORDER"), { code: "INVALID_PROJECT_ORDER" });
    }
    this.projects = reordered;
    try {
      this.save();
    } catch (error) {
      this.projects = former;
      throw error;
    }
    return { ok: true };
  }

  /** Takes the workspace off the list. Its folder stays; its conversations are the caller's business. */
  remove(id: string): "OK" | "NOT_FOUND" {
    const index = this.projects.findIndex((project) => project.id === id);
    if (index < 0) return "NOT_FOUND";
    this.projects.splice(index, 1);
    if (this.activeProjectId === id) {
      this.activeProjectId = this.projects[Math.max(0, index - 1)]?.id ?? null;
    }
    if (this.projects.length === 0) this.activeProjectId = null;
    this.save();
    return "OK";
  }

  #startWithDefaultProject(): void {
    mkdirSync(this.defaultPath, { recursive: true });
    const project = createProject(this.defaultPath);
    this.projects = [project];
    this.activeProjectId = project.id;
    this.workspaceOrderVersion = WORKSPACE_ORDER_VERSION;
    this.save();
  }

  /** The default folder is the application's own, so it may come back; other folders are the user's. */
  #ensureDefaultFolder(): void {
    if (!this.hasPath(this.defaultPath)) return;
    try {
      mkdirSync(this.defaultPath, { recursive: true });
    } catch (error) {
      log.warn('[projects] cannot create "%s": %s', this.defaultPath, errorMessage(error));
    }
  }

  #settleActiveProject(): boolean {
    if (this.projects.length === 0) {
      this.activeProjectId = null;
      return false;
    }
    if (this.find(this.activeProjectId)) return false;
    this.activeProjectId = this.projects[0]?.id ?? null;
    return true;
  }

  /** What was repaired in memory may wait for the next save: a full disk must not keep the window closed. */
  #saveRepairs(): void {
    try {
      this.save();
    } catch (error) {
      log.warn("[projects] repaired list not saved yet: %s", errorMessage(error));
    }
  }

  #summarize({ id, name, path }: ProjectRecord): ProjectSummary {
    const summary = { id, name, path };
    try {
      const workspaceApp = this.#readWorkspaceAppRuntime(path);
      return workspaceApp ? { ...summary, workspaceApp } : summary;
    } catch {
      // A broken app manifest must not take the whole list of workspaces with it.
      return summary;
    }
  }
}
