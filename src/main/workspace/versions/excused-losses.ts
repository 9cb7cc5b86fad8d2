import { distinct } from "../../../shared/values/index.ts";
import { contentOf, mapFew } from "./disk.ts";
import {
  isWorkLost,
  linesOfAll,
  lookForContents,
  type RewrittenFile,
  readBefore,
  readTexts,
} from "./lost-files.ts";
import type { RewrittenContent } from "./repository.ts";
import type { VersionStore } from "./store.ts";
import { examineFiles } from "./walk.ts";

const MOST = 1000;

/** A content that a command has taken from its file, and the version that holds it. */
interface ExcusedLoss extends Pick<RewrittenContent, "file" | "before"> {
  readonly version: string;
}

export interface GitOfLosses {
  /** Those that were in a commit or a stash, and that no branch, tag or stash has any longer. */
  findLetGo(losses: readonly ExcusedLoss[]): Promise<readonly ExcusedLoss[]>;
  /** Those whose content of `before` is in one. */
  findHeld(
    contents: readonly Pick<RewrittenContent, "file" | "before">[],
  ): Promise<readonly { file: string }[]>;
  readCommitted(files: readonly RewrittenFile[]): Promise<readonly Buffer[]>;
}

/** What commands have taken from files while a commit or a stash had it: nothing was lost as long as that is there. */
export class ExcusedLosses {
  #all: readonly ExcusedLoss[] = [];

  note(losses: readonly ExcusedLoss[]): void {
    const isNew = (one: ExcusedLoss) =>
      !losses.some(({ file, before }) => file === one.file && before === one.before);
    this.#all = [...this.#all.filter(isNew), ...losses].slice(-MOST);
  }

  /** The files whose work has gone with a stash or a branch, each once. */
  async takeLost(
    store: VersionStore,
    root: string,
    git: GitOfLosses,
    readFrom: Parameters<typeof readBefore>[1],
  ): Promise<RewrittenFile[]> {
    const letGo = new Set(this.#all.length > 0 ? await git.findLetGo(this.#all) : []);
    if (letGo.size === 0) return [];
    this.#all = this.#all.filter((one) => !letGo.has(one));
    const missing = await findMissing(store, root, [...letGo]);
    if (missing.length === 0) return [];
    const files = new Set(missing.map(({ file }) => file));
    const touched = await mapFew(distinct(missing.map(({ version }) => version.id)), (id) =>
      store.touchedSince(id),
    );
    const others = await examineFiles(
      root,
      distinct(touched.flat()).filter((file) => !files.has(file)),
    );
    const [before, texts, committed, held] = await Promise.all([
      readBefore(missing, readFrom),
      readTexts(others),
      git.readCommitted(missing),
      git.findHeld(missing.map(({ file, now }) => ({ file, before: now }))),
    ]);
    const known = { committed: linesOfAll(committed), elsewhere: linesOfAll(texts.values()) };
    const isLost = await mapFew(missing, async (one) => {
      const { file, now } = one;
      // What git has there was no work on the text that has gone.
      const isOlder = !now || held.some((other) => other.file === file);
      const content = await contentOf(`${root}/${file}`);
      const text = { before: before.get(one), now: content, found: undefined, isOlder, isUsers: true };
      return isWorkLost(text, known);
    });
    return missing.filter((_, index) => isLost[index]);
  }
}

/** Those that are nowhere in the workspace either. */
async function findMissing(
  store: VersionStore,
  root: string,
  losses: readonly ExcusedLoss[],
): Promise<RewrittenFile[]> {
  const found = await mapFew(distinct(losses.map(({ version }) => version)), async (id) => {
    const { stored } = await store.filesOf(id);
    const touched = await store.touchedSince(id);
    const { present, missing } = await lookForContents(store, root, { id, stored }, touched);
    const own = losses.filter(({ version, file }) => version === id && missing.includes(file));
    return mapFew(own, async ({ file, before }) => {
      const standing = present.find(({ relative }) => relative === file);
      const now = standing && (await store.digestOfFile(standing));
      const { changedAt = 0, writtenAt = 0 } = standing ?? {};
      return { file, changedAt, writtenAt, version: { id, stored }, now: now ?? "", before };
    });
  });
  return found.flat();
}
