import { readdir, readFile, rm } from "node:fs/promises";
import path from "node:path";
import { ensureWorkFolder, renameWithRetry, WORK_FOLDER, writeFileAtomic } from "../../base/index.ts";
import { examine, mapFew } from "./disk.ts";
import { VersionFailure } from "./failure.ts";
import type { GitProgram } from "./find-git.ts";
import { createExcludeFile } from "./policy.ts";
import type { ProgramEnd } from "./run-program.ts";

export const VAULT = "version-vault.git";
const BRANCH = "refs/heads/master";
const TIMEOUT_MS = 120_000;
const NULL_DEVICE = process.platform === "win32" ? "NUL" : "/dev/null";

/** Outranks the workspace's own attribute files, so that a version holds the very bytes of a file. */
const ATTRIBUTES = "* -text -filter -ident -working-tree-encoding\n";

/** What would make git run a program, or read another repository. */
const NEVER_IN_A_VAULT = ["hooks", "commondir", "config.worktree", "objects/info/alternates"];

/** Git has one status for all failures, and tells them apart in words only. */
const DISK_FULL = /No space left on device|Disk quota exceeded|Out of diskspace/;
const DAMAGE =
  /index file (?:corrupt|smaller)|is (?:corrupt|empty)|(?:bad|invalid) object|not a (?:git repository|tree object)|(?:reference|to be) broken|unable to (?:read sha1 file|read tree|unpack)|could not get object info|inflate: /i;

function failureOf({ said, failure }: ProgramEnd): VersionFailure {
  const params = { detail: (said.trim() || failure).slice(0, 300) };
  if (DISK_FULL.test(said)) return new VersionFailure("DISK_FULL", params);
  return new VersionFailure(DAMAGE.test(said) ? "VERSION_HISTORY_DAMAGED" : "GIT_OPERATION_FAILED", params);
}

async function holds(file: string, text: string): Promise<boolean> {
  const stats = await examine(file);
  if (!stats?.isFile() || stats.size !== Buffer.byteLength(text)) return false;
  return (await readFile(file, "utf8")) === text;
}

/** Writes only when it must, so that versions can be read on a full disk. */
async function makeHold(file: string, text: string): Promise<void> {
  if (!(await holds(file, text))) writeFileAtomic(file, text, { isExpendable: true });
}

const vaultPathOf = (root: string): string => path.join(root, WORK_FOLDER, VAULT);

/** Not for one whose making broke off. */
export const hasVault = async (root: string): Promise<boolean> =>
  (await examine(path.join(vaultPathOf(root), "HEAD"))) !== null;

/**
 * The private repository in a workspace's work folder. It may have come with a stranger's folder, so nothing that it
 * says about how git behaves is trusted. A `.git` of the user's is never touched.
 */
export class Vault {
  readonly #git: GitProgram;
  readonly #root: string;
  readonly folder: string;
  readonly #index: string;
  readonly #exclude: string;
  #isPrepared = false;

  constructor(git: GitProgram, root: string) {
    this.#git = git;
    this.#root = root;
    this.folder = vaultPathOf(root);
    this.#index = path.join(root, WORK_FOLDER, "version-index");
    this.#exclude = path.join(root, WORK_FOLDER, "version-exclude");
  }

  exists(): Promise<boolean> {
    return hasVault(this.#root);
  }

  /** Another one after each change of the index. */
  async indexState(): Promise<string> {
    const stats = await examine(this.#index);
    return stats ? `${stats.ino}:${stats.ctimeMs}:${stats.size}` : "";
  }

  async wasSavedTo(): Promise<boolean> {
    return (await examine(path.join(this.folder, BRANCH))) !== null;
  }

  /** Makes the vault, or makes the one that is there ours. Costs two small reads when it is so already. */
  async ensure(): Promise<void> {
    const config = path.join(this.folder, "config");
    if (this.#isPrepared && (await this.exists()) && (await holds(config, this.#configText()))) return;
    for (const folder of ["objects", "refs", "info"]) ensureWorkFolder(this.#root, VAULT, folder);
    await this.#clearOut();
    const head = path.join(this.folder, "HEAD");
    if (!(await this.exists())) {
      // An index that has outlived its vault names contents that are gone.
      await rm(this.#index, { force: true });
      writeFileAtomic(head, `ref: ${BRANCH}\n`);
    }
    await makeHold(this.#exclude, createExcludeFile(this.#root));
    await makeHold(path.join(this.folder, "info", "attributes"), ATTRIBUTES);
    await makeHold(config, this.#configText());
    this.#isPrepared = true;
  }

  /** Answers the command's output. `index` stands in for the vault's own, and `tree` for the workspace. */
  async run(
    command: readonly string[],
    {
      input = "",
      index = this.#index,
      tree = this.#root,
      encoding,
    }: { input?: string; index?: string; tree?: string; encoding?: "latin1" } = {},
  ): Promise<string> {
    const { executable, env: plain, run } = this.#git;
    const env = { ...plain, ...this.#variables(), GIT_INDEX_FILE: index, GIT_WORK_TREE: tree };
    const end = await run({ executable, command, input, encoding, env, cwd: tree, timeout: TIMEOUT_MS });
    if (!end.failure) return end.output;
    // A command that was stopped leaves its lock file.
    this.#isPrepared = false;
    throw failureOf(end);
  }

  /** A power cut leaves empty files, which git takes for contents that it has. The next save writes them anew. */
  async dropUnfinished(): Promise<void> {
    const objects = path.join(this.folder, "objects");
    await mapFew(await readdir(objects, { recursive: true }), async (name) => {
      const stats = await examine(path.join(objects, name));
      if (stats?.isFile() && stats.size === 0) await rm(path.join(objects, name), { force: true });
    });
    await rm(this.#index, { force: true });
  }

  /** The former vault stays beside the new one, for what can still be read from it. */
  async beginAnew(): Promise<void> {
    await renameWithRetry(this.folder, `${this.folder}.damaged-${Date.now()}`);
    await this.ensure();
  }

  /** Locks and unfinished files are a killed git's. Git would write through a link, to wherever it leads. */
  async #clearOut(): Promise<void> {
    const entries = await readdir(this.folder, { recursive: true, withFileTypes: true });
    if (entries.some((entry) => entry.isSymbolicLink()) || (await examine(this.#index))?.isSymbolicLink())
      throw new VersionFailure("UNSAFE_VERSION_PATH", { path: `${WORK_FOLDER}/${VAULT}` });
    const remains = entries.filter(({ name }) => name.endsWith(".lock") || name.startsWith("tmp_"));
    const unwanted = [
      `${this.#index}.lock`,
      ...remains.map(({ parentPath, name }) => path.join(parentPath, name)),
      ...NEVER_IN_A_VAULT.map((name) => path.join(this.folder, name)),
    ];
    for (const one of unwanted) await rm(one, { recursive: true, force: true });
  }

  #variables() {
    return {
      LC_ALL: "C",
      GIT_CONFIG_NOSYSTEM: "1",
      GIT_CONFIG_GLOBAL: NULL_DEVICE,
      GIT_TERMINAL_PROMPT: "0",
      GIT_PAGER: "cat",
      GIT_OPTIONAL_LOCKS: "0",
      GIT_DIR: this.folder,
      GIT_COMMON_DIR: this.folder,
      GIT_CONFIG_COUNT: "2",
      GIT_CONFIG_KEY_0: "core.fsmonitor",
      GIT_CONFIG_VALUE_0: "",
      GIT_CONFIG_KEY_1: "core.hooksPath",
      GIT_CONFIG_VALUE_1: NULL_DEVICE,
    };
  }

  /** With "fsync", since a restore point is the only copy of what a restore replaces. */
  #configText(): string {
    const quoted = (text: string) => `"${text.replace(/["\\]/g, "\\$&").replaceAll("\n", "\\n")}"`;
    return `[user]
	name = Tovix Workbench
	email = versions@workbench.invalid
[commit]
	gpgsign = false
[core]
	repositoryformatversion = 0
	filemode = false
	bare = true
	logAllRefUpdates = false
	longpaths = true
	fsync = added
	fsyncMethod = batch
	worktree = ${quoted(this.#root)}
	excludesFile = ${quoted(this.#exclude)}
[tovix]
	versionVault = 1
`;
  }
}
