import path from "node:path";
import type {
  IpcResult,
  Refusal,
  RestoredVersion,
  VersionHistory,
  VersionPreview,
  VersionStatus,
} from "../../../shared/channels/index.ts";
import type {
  SavedVersion,
  TerminalEventType,
  WorkspaceVersionBaseline,
} from "../../../shared/records/index.ts";
import { clamp } from "../../../shared/values/index.ts";
import { foldersOverlap } from "../../base/index.ts";
import { VersionFailure } from "./failure.ts";
import { GitFinder, type GitSources } from "./find-git.ts";
import { HISTORY_LIMIT, MAX_FILES, versionedPaths } from "./policy.ts";
import { forgetUnfinishedRestore, hasUnfinishedRestore, refuseLinks, restoreFiles } from "./restore-files.ts";
import type { Standing, VersionStore } from "./store.ts";
import { StoreChoice } from "./store-choice.ts";
import { listProtectedPaths } from "./walk.ts";

interface EndedTurn {
  readonly workspacePath: string;
  readonly baseline: WorkspaceVersionBaseline | null;
  readonly changedPaths: readonly string[];
  readonly terminal: TerminalEventType;
}

type SkipReason =
  "turn_not_completed" | "workspace_was_not_clean" | "no_safe_changes" | "unrelated_workspace_changes";

type AutomaticSave =
  ({ ok: true; saved: true } & SavedVersion) | { ok: true; saved: false; skipped: SkipReason };

interface Workspace {
  readonly root: string;
  readonly stores: StoreChoice;
  /** Settles when the last operation that was asked for has ended. */
  tail: Promise<unknown>;
  /** From its entry to its end, its wait included. */
  mutation: { readonly kind: "asked" | "automatic"; readonly ended: Promise<unknown> } | null;
}

/** So many paths go to the page. */
const LISTED_PATHS = 100;
/** So many go into the record of every turn. */
const BASELINE_PATHS = 10;
const VERSION_NOT_FOUND: Refusal = { ok: false, error: "VERSION_NOT_FOUND" };

/**
 * The history of whole-workspace versions. The operations on one folder run one after another, in the order in which
 * they were asked for; a second save or restore is refused at once. Failures are thrown, most as `VersionFailure`.
 */
export class WorkspaceVersionService {
  readonly #finder: GitFinder;
  readonly #workspaces = new Map<string, Workspace>();

  constructor(git: GitSources) {
    this.#finder = new GitFinder(git);
  }

  isMutating(folder: string): boolean {
    return this.#workspace(folder).mutation !== null;
  }

  /** No turn may start beside a save or restore that the user has asked for. An automatic save keeps none back. */
  holdsTurnsBack(folder: string): boolean {
    return [...this.#workspaces.values()].some(
      ({ root, mutation }) => mutation?.kind === "asked" && foldersOverlap(root, folder),
    );
  }

  /** Waits for the save or restore of one folder, or of all. */
  async whenUnchanging(folder?: string): Promise<void> {
    const workspaces = folder ? [this.#workspace(folder)] : [...this.#workspaces.values()];
    await Promise.all(workspaces.map(({ mutation }) => mutation?.ended));
  }

  captureBaseline(folder: string): Promise<WorkspaceVersionBaseline> {
    return this.#read(folder, async (store, root) => {
      const { latest, unprotectedFiles, truncated } = await standingOf(store, root, BASELINE_PATHS);
      return {
        mode: store.mode,
        clean: unprotectedFiles.length === 0 && !truncated,
        paths: unprotectedFiles.slice(0, BASELINE_PATHS).map((file) => file.path),
        revisionId: latest?.id ?? null,
        capturedAt: Date.now(),
      };
    });
  }

  status(folder: string): Promise<IpcResult<VersionStatus>> {
    return this.#read(folder, async (store, root) => {
      const { truncated: _, unprotectedFiles, ...standing } = await standingOf(store, root, MAX_FILES);
      return {
        ok: true,
        mode: store.mode,
        active: true,
        hasVersion: standing.latest !== null,
        ...standing,
        protectedFileCount: standing.latest ? await store.countFiles(standing.latest) : 0,
        unprotectedFiles: unprotectedFiles.slice(0, LISTED_PATHS),
        unprotectedCount: unprotectedFiles.length,
        unfinishedRestore: await hasUnfinishedRestore(root),
      };
    });
  }

  history(folder: string, limit = HISTORY_LIMIT): Promise<IpcResult<VersionHistory>> {
    const count = clamp(limit || HISTORY_LIMIT, 1, HISTORY_LIMIT);
    return this.#read(folder, async (store) => ({
      ok: true,
      mode: store.mode,
      versions: await store.history(count),
    }));
  }

  save(folder: string): Promise<IpcResult<SavedVersion>> {
    return this.#mutate(folder, "asked", async ({ root, stores }) => {
      const store = await stores.choose("save");
      const version = await store.save("manual");
      await forgetUnfinishedRestore(root);
      return { ok: true, mode: store.mode, version };
    });
  }

  /** Saves a version only when all that differs from the latest one is what the turn itself wrote. */
  async autoSaveTurn({ workspacePath, baseline, changedPaths, terminal }: EndedTurn): Promise<AutomaticSave> {
    const skip = (skipped: SkipReason) => ({ ok: true, saved: false, skipped }) as const;
    if (terminal !== "turn.completed") return skip("turn_not_completed");
    if (!baseline?.clean) return skip("workspace_was_not_clean");
    const changed = versionedPaths(path.resolve(workspacePath), changedPaths);
    if (changed.size === 0) return skip("no_safe_changes");
    return this.#mutate<AutomaticSave>(workspacePath, "automatic", async ({ root, stores }) => {
      const { unprotectedFiles, truncated } = await standingOf(
        await stores.choose("read"),
        root,
        changed.size + 1,
      );
      if (truncated || unprotectedFiles.some((file) => !changed.has(file.path)))
        return skip("unrelated_workspace_changes");
      const store = await stores.choose("save");
      return { ok: true, saved: true, mode: store.mode, version: await store.save("task") };
    });
  }

  previewRestore(folder: string, revision: string): Promise<IpcResult<VersionPreview>> {
    return this.#read(folder, async (store, root) => {
      const id = await findVersion(store, revision);
      if (!id) return VERSION_NOT_FOUND;
      const { entries, truncated } = await store.compare(id);
      await refuseLinks(root, entries);
      const counts = { added: 0, modified: 0, deleted: 0 };
      for (const { kind } of entries) counts[kind] += 1;
      const files = entries.slice(0, LISTED_PATHS);
      return { ok: true, mode: store.mode, revision: id, counts, total: entries.length, truncated, files };
    });
  }

  /** Keeps what is there as a version first. A restore that fails puts back what it had changed. */
  restore(folder: string, revision: string): Promise<IpcResult<RestoredVersion>> {
    return this.#mutate<IpcResult<RestoredVersion>>(folder, "asked", async ({ root, stores }) => {
      const store = await stores.choose("read");
      const id = await findVersion(store, revision);
      if (!id) return VERSION_NOT_FOUND;
      const restorePoint = (await store.save("restore", id)).id;
      return restoreFiles(root, store, { id, restorePoint }, async ({ entries, stored }) => {
        const made = (await store.save("restored", id)).id;
        const fileCount = stored.size + entries.filter(({ kind }) => kind === "deleted").length;
        const restored = { ok: true, mode: store.mode, restorePoint, fileCount } as const;
        if (store.mode === "local") return { ...restored, restoredRevision: made };
        return { ...restored, restoredRevision: id, version: made === restorePoint ? null : made };
      });
    });
  }

  #workspace(folder: string): Workspace {
    const root = path.resolve(folder);
    const workspace = this.#workspaces.get(root) ?? {
      root,
      stores: new StoreChoice(root, this.#finder),
      tail: Promise.resolve(),
      mutation: null,
    };
    this.#workspaces.set(root, workspace);
    return workspace;
  }

  #read<Result>(
    folder: string,
    read: (store: VersionStore, root: string) => Promise<Result>,
  ): Promise<Result> {
    const workspace = this.#workspace(folder);
    return inTurn(workspace, async () => read(await workspace.stores.choose("read"), workspace.root));
  }

  async #mutate<Result>(
    folder: string,
    kind: "asked" | "automatic",
    change: (workspace: Workspace) => Promise<Result>,
  ): Promise<Result> {
    const workspace = this.#workspace(folder);
    if (workspace.mutation) throw new VersionFailure("WORKSPACE_VERSION_BUSY");
    const result = inTurn(workspace, () =>
      change(workspace).finally(() => {
        workspace.mutation = null;
      }),
    );
    workspace.mutation = { kind, ended: workspace.tail };
    return result;
  }
}

function inTurn<Result>(workspace: Workspace, operation: () => Promise<Result>): Promise<Result> {
  const result = workspace.tail.then(operation);
  workspace.tail = Promise.allSettled([result]);
  return result;
}

/** Without a version every file is unprotected: the first `most` are named, and none is opened. */
async function standingOf(store: VersionStore, root: string, most: number) {
  const [latest = null] = await store.history(1);
  if (latest) return { latest, ...(await store.standing(latest)) };
  const unprotectedFiles = (await listProtectedPaths(root, most)).map((one) => ({
    path: one,
    kind: "untracked",
  }));
  const standing: Standing = { unprotectedFiles, truncated: false };
  return { latest, ...standing };
}

/** Only what is listed can be brought back. A commit may be named by the beginning of its id. */
async function findVersion(store: VersionStore, revision: string): Promise<string | undefined> {
  const fits = (id: string) => (store.mode === "git" ? id.startsWith(revision) : id === revision);
  return (await store.history(HISTORY_LIMIT)).find(({ id }) => fits(id))?.id;
}
