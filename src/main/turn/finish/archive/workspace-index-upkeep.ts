/*
 * Hands the files that a turn changed to the workspace index, and from time to time has the whole
 * folder reconciled. Both jobs go through `later`, each with its own label for failures.
 */
import type { FileChange } from "../../../../shared/records/index.ts";
import { realPathOf } from "../../../base/index.ts";
import type { WorkspaceIndex } from "../../../workspace/index.ts";
import { later } from "./later.ts";

const RECONCILE_MS = 15 * 60_000;
const LEAST_RECONCILE_MS = 60_000;

type Index = Pick<WorkspaceIndex, "autoIndexChangedFiles" | "reconcileWorkspaceIndex">;

/** Keeps the knowledge of a workspace current with what its turns change. Off unless it is asked for. */
export class WorkspaceIndexUpkeep {
  readonly #index: Index;
  /** When each folder was last gone through as a whole. */
  readonly #reconciledAt = new Map<string, number>();

  constructor(index: Index) {
    this.#index = index;
  }

  afterTurn(workspacePath: string, changes: readonly FileChange[]): void {
    if (process.env.TOVIX_WORKSPACE_AUTOINDEX !== "1") return;
    if (changes.length > 0)
      later("[auto-index] workspace ingest failed:", () =>
        this.#index.autoIndexChangedFiles({ workspacePath, changes }),
      );
    const key = realPathOf(workspacePath);
    const now = Date.now();
    // An unknown folder counts as last done at minus infinity, so its first turn reconciles at
    // once.
    if (now - (this.#reconciledAt.get(key) ?? Number.NEGATIVE_INFINITY) < reconcileInterval()) return;
    // Noted before the job starts, so one that fails also waits out the interval.
    this.#reconciledAt.set(key, now);
    later("[auto-index] reconcile failed:", () => this.#index.reconcileWorkspaceIndex({ workspacePath }));
  }
}

function reconcileInterval(): number {
  // With `||` an empty variable gives the default, not 0.
  const asked = Number(process.env.TOVIX_WORKSPACE_RECONCILE_MS || Number.NaN);
  // "5000" is raised to 60000, "abc" becomes 15 minutes.
  return Math.max(LEAST_RECONCILE_MS, Number.isNaN(asked) ? RECONCILE_MS : asked);
}
