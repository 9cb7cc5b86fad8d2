import type { IpcResult } from "../../../shared/channels/index.ts";

interface Listed {
  readonly id: string;
}

interface WorkspaceOrderDeps<Project extends Listed> {
  getProjects(): readonly Project[];
  /** Stores the list and draws it. */
  setProjects(projects: readonly Project[]): void;
  persist(ids: readonly string[]): Promise<IpcResult<{ state: { projects: readonly Listed[] } }>>;
}

const idsOf = (projects: readonly Listed[]): string[] => projects.map(({ id }) => id);

export const isSameOrder = (left: readonly string[], right: readonly string[]): boolean =>
  left.length === right.length && left.every((id, index) => id === right[index]);

/** `targetIndex` counts in the list without the moved id. */
export function moveWorkspaceIds(ids: readonly string[], sourceId: string, targetIndex: number): string[] {
  if (!ids.includes(sourceId)) return [...ids];
  return ids.filter((id) => id !== sourceId).toSpliced(Math.max(targetIndex, 0), 0, sourceId);
}

export const moveWorkspaceByDelta = (ids: readonly string[], sourceId: string, delta: number): string[] =>
  moveWorkspaceIds(ids, sourceId, ids.indexOf(sourceId) + delta);

/** The workspaces that `ids` names take each other's places; one that was added meanwhile keeps its own. */
function reorderKnownProjectSlots<Project extends Listed>(
  projects: readonly Project[],
  ids: readonly string[],
): Project[] {
  const known = [...new Set(ids)].flatMap((id) => projects.find((project) => project.id === id) ?? []);
  return projects.map((project) => (ids.includes(project.id) && known.shift()) || project);
}

/** Shows a new order at once, then the one that the main process has stored, or the former one again. */
export class WorkspaceOrder<Project extends Listed> {
  readonly #deps: WorkspaceOrderDeps<Project>;
  #isPending = false;

  constructor(deps: WorkspaceOrderDeps<Project>) {
    this.#deps = deps;
  }

  get isPending(): boolean {
    return this.#isPending;
  }

  get ids(): string[] {
    return idsOf(this.#deps.getProjects());
  }

  async commit(nextIds: readonly string[]): Promise<IpcResult<{ previousIds: string[] }>> {
    if (this.#isPending) return { ok: false, error: "WORKSPACE_ORDER_BUSY" };
    const previousIds = this.ids;
    let settled = previousIds;
    this.#isPending = true;
    try {
      this.#show(nextIds);
      const answer = await this.#deps.persist(nextIds);
      if (!answer.ok) return answer;
      settled = idsOf(answer.state.projects);
      return { ok: true, previousIds };
    } catch (error) {
      return { ok: false, error: "SAVE_FAILED", detail: String(error) };
    } finally {
      this.#isPending = false;
      this.#show(settled);
    }
  }

  /** Reads the list anew: names and conversations may have changed during the wait. */
  #show(ids: readonly string[]): void {
    this.#deps.setProjects(reorderKnownProjectSlots(this.#deps.getProjects(), ids));
  }
}
