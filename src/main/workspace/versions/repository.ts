import { execFile } from "node:child_process";
import { copyFile, link, mkdir, readdir, rm } from "node:fs/promises";
import path from "node:path";
import { ensureWorkFolder, renameWithRetry, WORK_FOLDER } from "../../base/index.ts";
import { examine, mapFew, unlessMissing } from "./disk.ts";
import type { GitProgram } from "./find-git.ts";

const COPIES = "version-repositories";
const TIMEOUT_MS = 60_000;
const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;

/** Git writes an object once and never changes it, so a second name for the file keeps it without taking space. */
const OBJECT = /(?:^|[\\/])objects[\\/]/;
const UNFINISHED = /\.lock$|(?:^|[\\/])tmp_[^\\/]*$/;

/**
 * Copies of the user's own repository. Commands must be free to change `.git`, and versions leave it out, so a script
 * that deletes it would take the whole history along. Each copy follows the repository until that has lost commits;
 * then a new one begins.
 */
export class RepositoryCopies {
  readonly #git: GitProgram;
  readonly #root: string;
  readonly #live: string;
  readonly #folder: string;

  constructor(git: GitProgram, root: string) {
    this.#git = git;
    this.#root = root;
    this.#live = path.join(root, ".git");
    this.#folder = path.join(root, WORK_FOLDER, COPIES);
  }

  async keep(): Promise<void> {
    // Also without a repository: only a folder that is there can be closed to commands.
    ensureWorkFolder(this.#root, COPIES);
    if (!(await examine(this.#live))?.isDirectory() || !(await this.#tipsOf(this.#live))) return;
    const newest = (await this.#begun()).at(-1);
    const isFollowed = newest !== undefined && !(await this.#isLost(newest));
    await mirror(this.#live, this.#copy(isFollowed ? newest : Math.floor(Date.now() / 1000)));
  }

  /** The copy of that time, when the repository lacks commits that it has. */
  async lostSince(timestamp: number): Promise<number | null> {
    const begun = await this.#begun();
    const copy = begun.findLast((seconds) => seconds * 1000 <= timestamp) ?? begun[0];
    return copy !== undefined && (await this.#isLost(copy)) ? copy : null;
  }

  /** What is in its place stays beside the copies: a repository that our git cannot read is in none of them. */
  async bringBack(copy: number): Promise<void> {
    await this.keep();
    const aside = path.join(this.#folder, `replaced-${Date.now()}`);
    const isThere = (await examine(this.#live)) !== null;
    if (isThere) await renameWithRetry(this.#live, aside);
    try {
      await mirror(this.#copy(copy), this.#live);
    } catch (error) {
      await rm(this.#live, { recursive: true, force: true });
      if (isThere) await renameWithRetry(aside, this.#live);
      throw error;
    }
  }

  #copy(seconds: number): string {
    return path.join(this.#folder, String(seconds));
  }

  /** When each copy was begun, in seconds, the oldest first. */
  async #begun(): Promise<number[]> {
    const names = (await unlessMissing(readdir(this.#folder))) ?? [];
    return names
      .filter((name) => /^\d+$/.test(name))
      .map(Number)
      .sort((left, right) => left - right);
  }

  async #isLost(copy: number): Promise<boolean> {
    const tips = await this.#tipsOf(this.#copy(copy));
    if (!tips) return false;
    const found = await this.#run(this.#live, ["cat-file", "--batch-check"], tips).catch(() => "missing");
    return /missing$/m.test(found);
  }

  /** The ids at which its branches and tags end; empty without a commit, and for what is no repository. */
  #tipsOf(repository: string): Promise<string> {
    return this.#run(repository, ["for-each-ref", "--format=%(objectname)"]).catch(() => "");
  }

  #run(repository: string, command: readonly string[], input = ""): Promise<string> {
    const env = {
      ...this.#git.env,
      LC_ALL: "C",
      GIT_DIR: repository,
      // What is missing must not be fetched from where the repository came from.
      GIT_NO_LAZY_FETCH: "1",
    };
    const options = { env, timeout: TIMEOUT_MS, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true };
    return new Promise((resolve, reject) => {
      const child = execFile(this.#git.executable, command, options, (error, output) =>
        error ? reject(error) : resolve(output),
      );
      child.stdin?.on("error", () => undefined).end(input);
    });
  }
}

/** Makes one repository the other. Objects come last, so that they are there for every branch that was copied. */
async function mirror(from: string, to: string): Promise<void> {
  for (const folder of ["objects", "refs"]) await mkdir(path.join(to, folder), { recursive: true });
  const former = await filesIn(to);
  const others = (await filesIn(from)).filter((name) => !OBJECT.test(name));
  await copyAll(others, from, to, copyFile);
  const objects = (await filesIn(from)).filter((name) => OBJECT.test(name));
  const known = new Set(former);
  await copyAll(
    objects.filter((name) => !known.has(name)),
    from,
    to,
    // Some disks know only one name for a file.
    (source, target) => link(source, target).catch(() => copyFile(source, target)),
  );
  const wanted = new Set([...others, ...objects]);
  await mapFew(
    former.filter((name) => !wanted.has(name)),
    (name) => rm(path.join(to, name), { force: true }),
  );
}

async function copyAll(
  names: readonly string[],
  from: string,
  to: string,
  copy: (source: string, target: string) => Promise<void>,
): Promise<void> {
  for (const folder of new Set(names.map((name) => path.dirname(name))))
    await mkdir(path.join(to, folder), { recursive: true });
  // What git tidies away meanwhile is not missed.
  await mapFew(names, (name) => unlessMissing(copy(path.join(from, name), path.join(to, name))));
}

async function filesIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries
    .filter((entry) => entry.isFile())
    .map((entry) => path.relative(folder, path.join(entry.parentPath, entry.name)))
    .filter((name) => !UNFINISHED.test(name));
}
