import { mkdirSync } from "node:fs";
import type { WorkspaceState, WorkspaceSummary } from "../../shared/channels/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { projectsConfigPath } from "../config/index.ts";
import {
  createProject,
  cutName,
  isUsableFolder,
  NAME_MAX,
  type ProjectRecord,
  restoreProject,
} from "./project-record.ts";
import { createProjectsFile, inDisplayOrder, WORKSPACE_ORDER_VERSION } from "./projects-file.ts";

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
 * writes first: one that cannot be stored throws and changes nothing. Others may read the fields; they change only through the operations.
 */
export class ProjectManager {
  projects: ProjectRecord[] = [];
  activeProjectId: string | null = null;
  workspaceOrderVersion = WORKSPACE_ORDER_VERSION;
  readonly defaultPath: string;
  readonly #file = createProjectsFile();
  readonly #readWorkspaceAppRuntime: ProjectManagerOptions["readWorkspaceAppRuntime"];

  constructor(options: ProjectManagerOptions) {
    this.defaultPath = options.defaultPath;
    this.#readWorkspaceAppRuntime = options.readWorkspaceAppRuntime;
  }

  /** A file that is lost or damaged gives way to its backup. Without one a damaged file throws, and stays as it is. */
  load(): void {
    const read = this.#file.read();
    if (read.state === "missing") {
      this.#startWithDefaultProject();
      return;
    }
    if (read.state !== "ok") {
      const message = `${projectsConfigPath()} cannot be read: ${read.reason}`;
      throw Object.assign(new Error(message), { code: "INVALID_PROJECTS_CONFIG" });
    }
    const stored = read.value;
    const restored = inDisplayOrder(stored).map((entry) => restoreProject(entry, this.defaultPath));
    this.projects = restored.map(({ project }) => project);
    this.activeProjectId = stored.activeProjectId;
    this.workspaceOrderVersion = stored.workspaceOrderVersion || WORKSPACE_ORDER_VERSION;

    const moved = restored.filter(({ movedFrom }) => movedFrom !== null);
    for (const { movedFrom } of moved) {
      log.warn('[projects] invalid workspace path "%s" → "%s"', movedFrom, this.defaultPath);
    }
    this.#ensureDefaultFolder();
    const activeChanged = this.#settleActiveProject();
    const isRepaired = stored.workspaceOrderVersion === 0 || moved.length > 0 || activeChanged;
    if (isRepaired || read.fromBackup) this.#saveRepairs();
  }

  save(): void {
    this.#commit(this.projects, this.activeProjectId);
  }

  /** For a change of the list that goes with one elsewhere: when `work` throws, the list is as it was. */
  undoOnFailure<Result>(work: () => Result): Result {
    const { projects, activeProjectId } = this;
    try {
      return work();
    } catch (error) {
      if (projects !== this.projects || activeProjectId !== this.activeProjectId) {
        this.projects = projects;
        this.activeProjectId = activeProjectId;
        this.#saveRepairs();
      }
      throw error;
    }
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

  /** The name, with a number when another workspace has it: the list shows nothing else of them. */
  freeName(name: string, ownId?: string): string {
    const taken = new Set(this.projects.flatMap((project) => (project.id === ownId ? [] : project.name)));
    let free = cutName(name);
    for (let number = 2; taken.has(free); number += 1) {
      const mark = ` (${number})`;
      free = cutName(name, NAME_MAX - mark.length) + mark;
    }
    return free;
  }

  /** Registers a folder, or finds it, and makes it active. */
  add(folder: string): ProjectRecord {
    if (!isUsableFolder(folder)) throw new Error("INVALID_WORKDIR");
    const known = this.projects.find((project) => project.path === folder);
    const created = createProject(folder);
    const project = known ?? { ...created, name: this.freeName(created.name) };
    this.#commit(known ? this.projects : [project, ...this.projects], project.id);
    return project;
  }

  switchTo(id: string): boolean {
    if (!this.find(id)) return false;
    if (id !== this.activeProjectId) this.#commit(this.projects, id);
    return true;
  }

  rename(id: string, name: string): boolean {
    if (!this.find(id) || !name) return false;
    const renamed = this.projects.map((project) =>
      project.id === id ? { ...project, name: cutName(name) } : project,
    );
    this.#commit(renamed, this.activeProjectId);
    return true;
  }

  /** The folder was moved or renamed: the workspace goes on where it lies now. */
  relocate(id: string, folder: string): "OK" | "INVALID_WORKDIR" | "FOLDER_TAKEN" {
    if (!isUsableFolder(folder)) return "INVALID_WORKDIR";
    if (this.projects.some((project) => project.id !== id && project.path === folder)) return "FOLDER_TAKEN";
    const relocated = this.projects.map((project) =>
      project.id === id ? { ...project, path: folder } : project,
    );
    this.#commit(relocated, this.activeProjectId);
    return "OK";
  }

  /** Takes the complete list of ids in their new order. */
  reorder(ids: unknown): { ok: true } {
    const former = this.projects;
    const byId = new Map(former.map((project) => [project.id, project]));
    const reordered = Array.isArray(ids) ? [...new Set(ids)].flatMap((id) => byId.get(id) ?? []) : [];
    if (!Array.isArray(ids) || ids.length !== former.length || reordered.length !== former.length) {
      throw Object.assign(new Error("INVALID_PROJECT_ORDER"), { code: "INVALID_PROJECT_ORDER" });
    }
    this.#commit(reordered, this.activeProjectId);
    return { ok: true };
  }

  /** Takes the workspace off the list. Its folder stays; its conversations are the caller's business. */
  remove(id: string): "OK" | "NOT_FOUND" {
    const index = this.projects.findIndex((project) => project.id === id);
    if (index < 0) return "NOT_FOUND";
    const remaining = this.projects.toSpliced(index, 1);
    const neighbourId = remaining[Math.max(0, index - 1)]?.id ?? null;
    this.#commit(remaining, this.activeProjectId === id ? neighbourId : this.activeProjectId);
    return "OK";
  }

  #commit(projects: ProjectRecord[], activeProjectId: string | null): void {
    this.#file.write({ workspaceOrderVersion: this.workspaceOrderVersion, activeProjectId, projects });
    this.projects = projects;
    this.activeProjectId = activeProjectId;
  }

  /** Without that folder the list stays empty, and is not stored, so that the next start tries again. */
  #startWithDefaultProject(): void {
    if (!this.#makeDefaultFolder()) return;
    const project = createProject(this.defaultPath);
    this.#commit([project], project.id);
  }

  /** The default folder is the application's own, so it may come back; other folders are the user's. */
  #ensureDefaultFolder(): void {
    if (this.hasPath(this.defaultPath)) this.#makeDefaultFolder();
  }

  /** The system may keep programs from making folders there: the user can still choose another one. */
  #makeDefaultFolder(): boolean {
    try {
      mkdirSync(this.defaultPath, { recursive: true });
      return true;
    } catch (error) {
      log.warn('[projects] cannot create "%s": %s', this.defaultPath, errorMessage(error));
      return false;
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
