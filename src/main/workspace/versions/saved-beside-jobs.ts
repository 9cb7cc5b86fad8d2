import { type FSWatcher, watch } from "node:fs";
import path from "node:path";
import { errorMessage, getLogger } from "../../base/index.ts";
import { contentOf, mapFew } from "./disk.ts";
import { COMPARED_BYTES, isWorkLost, linesOfAll, readStored, type VersionListing } from "./lost-files.ts";
import type { PastContent } from "./past-contents.ts";
import type { VersionStore } from "./store.ts";
import { examineFiles } from "./walk.ts";

/** A text as somebody has saved it, and the version that holds it. */
interface SavedState {
  readonly digest: string;
  readonly content: Buffer;
  readonly version: string;
}

/** Programs write a file in several steps. */
const REST_MS = 200;
const MOST_FOLDERS = 1000;
/** What a job writes all the time is mostly its own. */
const MOST_STATES = 50;
const NAME = "beside a job";

/**
 * What was saved in the user's files while a background job ran. It may write there at any time, and between two messages no
 * version is made.
 */
export class SavedBesideJobs {
  readonly #states = new Map<string, SavedState[]>();
  readonly #changed = new Set<string>();
  #watchers: readonly FSWatcher[] = [];
  #isAtWork = () => false;
  #timer: NodeJS.Timeout | undefined;

  /** Calls `save` with the files that have changed, as long as a job is at work. */
  follow(
    root: string,
    { folders }: Pick<VersionListing, "folders">,
    isAtWork: () => boolean,
    save: (files: readonly string[]) => Promise<void>,
  ): void {
    if (this.#watchers.length > 0) return;
    this.#isAtWork = isAtWork;
    const settle = () => {
      this.#timer = undefined;
      const files = [...this.#changed];
      this.#changed.clear();
      // What the user saves after the last job is no work that one could have cost.
      if (this.#isAtWork()) void save(files);
      else this.#stop();
    };
    const note = (folder: string) => (_: string, name: string | null) => {
      if (!name) return;
      this.#changed.add(path.posix.join(folder, name));
      this.#timer ??= setTimeout(settle, REST_MS).unref();
    };
    this.#watchers = [...folders.keys()].slice(0, MOST_FOLDERS).flatMap((folder) => {
      try {
        const watcher = watch(path.join(root, folder), { persistent: false }, note(folder));
        return watcher.on("error", () => watcher.close());
      } catch (error) {
        getLogger("workspace-version").info("%s is not watched: %s", folder, errorMessage(error));
        return [];
      }
    });
  }

  async save(
    store: VersionStore,
    root: string,
    { id, stored }: Pick<VersionListing, "id" | "stored">,
    files: readonly string[],
  ): Promise<void> {
    const present = await examineFiles(
      root,
      files.filter((file) => stored.has(file) && (this.#states.get(file)?.length ?? 0) < MOST_STATES),
    );
    const fresh = present.filter(({ size, isClosed }) => size <= COMPARED_BYTES && !isClosed);
    const unknown = fresh.flatMap(({ relative }) => (this.#states.has(relative) ? [] : relative));
    for (const [file, { content }] of unknown.length > 0 ? await readStored(store, id, unknown, stored) : [])
      if (content) this.#states.set(file, [{ digest: stored.get(file)?.digest ?? "", content, version: id }]);
    const read = await mapFew(fresh, async (file) => {
      const [digest, content] = [await store.digestOfFile(file), await contentOf(file.absolute)];
      const known = this.#states.get(file.relative) ?? [];
      const isNew = digest && content && !known.some((one) => one.digest === digest);
      return isNew ? { file: file.relative, digest, content } : [];
    });
    const states = read.flat();
    if (states.length === 0) return;
    const names = states.map(({ file }) => file);
    const version = await store.saveBeside?.(id, names, NAME);
    if (!version) return;
    for (const { file, digest, content } of states)
      this.#states.set(file, [...(this.#states.get(file) ?? []), { digest, content, version }]);
  }

  /**
   * The files that have gone back to what they held before something was saved there, with the version that has that. Each
   * once: whether a job has done it or the user, its command tells.
   */
  async takeLost(root: string): Promise<readonly PastContent[]> {
    const lost: PastContent[] = [];
    for (const file of await examineFiles(root, [...this.#states.keys()])) {
      const states = this.#states.get(file.relative) ?? [];
      const now = await contentOf(file.absolute);
      const isLost = (before: Buffer, present: Buffer | null, others: readonly SavedState[]) =>
        isWorkLost(
          { before, now: present, found: undefined, isOlder: false, isUsers: true },
          { committed: linesOfAll(others.map(({ content }) => content)), elsewhere: new Map() },
        );
      const index = states.findLastIndex(
        ({ content }, at) => at > 0 && isLost(content, now, states.slice(0, at)),
      );
      const state = states[index];
      const others = states.filter(({ content }) => !now?.equals(content));
      // Who writes something else there has seen what they replace.
      if (!state || !now || isLost(now, null, others)) continue;
      this.#states.delete(file.relative);
      lost.push({ file: file.relative, before: state.digest, version: state.version });
    }
    if (!this.#isAtWork()) {
      this.#stop();
      this.#states.clear();
    }
    return lost;
  }

  /** When the user has had an earlier version back. */
  forget(): void {
    this.#states.clear();
  }

  #stop(): void {
    for (const watcher of this.#watchers) watcher.close();
    this.#watchers = [];
    this.#isAtWork = () => false;
  }
}
