import { errorCode, errorMessage, getLogger, storageFailureOf } from "../../base/index.ts";
import { examine } from "./disk.ts";
import type { GitFinder } from "./find-git.ts";
import { LatestLook, WorkspaceGit } from "./git-store.ts";
import { WorkspaceSnapshotStore } from "./snapshot-store.ts";
import type { VersionStore } from "./store.ts";
import { hasVault, Vault } from "./vault.ts";

/** Which store keeps one workspace's versions: git where it can be used, else snapshots. */
export class StoreChoice {
  readonly #root: string;
  readonly #finder: GitFinder;
  readonly #snapshots: WorkspaceSnapshotStore;
  readonly #latest = new LatestLook();
  #vault: Vault | undefined;
  #isVaultUnusable = false;

  constructor(root: string, finder: GitFinder) {
    this.#root = root;
    this.#finder = finder;
    this.#snapshots = new WorkspaceSnapshotStore(root);
  }

  /**
   * Only a save waits for git to be installed, and only a save makes a vault in the user's folder. What has changed is looked up
   * anew each time, but for a reader that is content with how the files stood at `since`, by the steady clock.
   */
  async choose(purpose: "read" | "save", since = Number.POSITIVE_INFINITY): Promise<VersionStore> {
    if (this.#isVaultUnusable || (await this.#hasOnlySnapshots())) return this.#snapshots;
    const git = await (purpose === "save" ? this.#finder.installed() : this.#finder.present());
    if (!git) return this.#snapshots;
    this.#vault ??= new Vault(git, this.#root);
    try {
      if (purpose === "save" || (await this.#vault.exists())) await this.#vault.ensure();
      return new WorkspaceGit(this.#root, this.#vault, this.#latest, since);
    } catch (error) {
      // A full disk passes, and the snapshots would stay for good.
      if (storageFailureOf(error) === "DISK_FULL") throw error;
      // Snapshots would hide the vault's versions now, and be hidden by them after the next start.
      if (errorCode(error) !== "UNSAFE_VERSION_PATH" && (await this.#vault.exists())) throw error;
      getLogger("workspace-version").warn(
        "git vault unavailable, using local snapshots: %s",
        errorMessage(error),
      );
      // A folder that is away for now, as on a disk that is not plugged in, keeps its vault.
      this.#isVaultUnusable = (await examine(this.#root)) !== null;
      return this.#snapshots;
    }
  }

  /** Each store shows only its own versions: a git that was installed later must not hide those that there are. */
  async #hasOnlySnapshots(): Promise<boolean> {
    return !(await hasVault(this.#root)) && (await this.#snapshots.hasAny());
  }
}
