import { execFile } from "node:child_process";
import { readdir, readFile, rm } from "node:fs/promises";
import path from "node:path";
import { ensureWorkFolder, WORK_FOLDER, writeFileAtomic } from "../../base/index.ts";
import { examine, unlessMissing } from "./disk.ts";
import { VersionFailure } from "./failure.ts";
import type { GitProgram } from "./find-git.ts";
import { createExcludeFile } from "./policy.ts";

const VAULT = "version-vault.git";
const TIMEOUT_MS = 120_000;
const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;
const NULL_DEVICE = process.platform === "win32" ? "NUL" : "/dev/null";

/** Outranks the workspace's own attribute files, so that a version holds the very bytes of a file. */
const ATTRIBUTES = "* -text -filter -ident -working-tree-encoding\n";

/** What would make git run a program, or read another repository. */
const NEVER_IN_A_VAULT = ["hooks", "commondir", "config.worktree", "objects/info/alternates"];

export const vaultPathOf = (root: string): string => path.join(root, WORK_FOLDER, VAULT);

/**
 * The private repository in a workspace's work folder. It may have come with a stranger's folder, so nothing that it
 * says about how git behaves is trusted. A `.git` of the user's is never touched.
 */
export class Vault {
  readonly #git: GitProgram;
  readonly #root: string;
  readonly #folder: string;
  readonly #index: string;
  readonly #exclude: string;
  #isPrepared = false;

  constructor(git: GitProgram, root: string) {
    this.#git = git;
    this.#root = root;
    this.#folder = vaultPathOf(root);
    this.#index = path.join(root, WORK_FOLDER, "version-index");
    this.#exclude = path.join(root, WORK_FOLDER, "version-exclude");
  }

  async exists(): Promise<boolean> {
    return (await examine(path.join(this.#folder, "HEAD"))) !== null;
  }

  /** Makes the vault, or makes the one that is there ours. Costs two small reads when it is so already. */
  async ensure(): Promise<void> {
    const config = path.join(this.#folder, "config");
    const isOurs = async () => (await unlessMissing(readFile(config, "utf8"))) === this.#configText();
    if (this.#isPrepared && (await this.exists()) && (await isOurs())) return;
    for (const folder of ["objects", "refs", "info"]) ensureWorkFolder(this.#root, VAULT, folder);
    await this.#clearOut();
    const head = path.join(this.#folder, "HEAD");
    if (!(await this.exists())) {
      // An index that has outlived its vault names contents that are gone.
      await rm(this.#index, { force: true });
      writeFileAtomic(head, "ref: refs/heads/master\n");
    }
    const again = { isExpendable: true };
    writeFileAtomic(this.#exclude, createExcludeFile(), again);
    writeFileAtomic(path.join(this.#folder, "info", "attributes"), ATTRIBUTES, again);
    writeFileAtomic(config, this.#configText(), again);
    this.#isPrepared = true;
  }

  /** Answers the command's output. `index` stands in for the vault's own. */
  run(command: readonly string[], { input = "", index = this.#index } = {}): Promise<string> {
    const env = { ...this.#git.env, ...this.#variables(), GIT_INDEX_FILE: index };
    const options = {
      cwd: this.#root,
      env,
      timeout: TIMEOUT_MS,
      maxBuffer: MAX_OUTPUT_BYTES,
      windowsHide: true,
    };
    return new Promise((resolve, reject) => {
      const child = execFile(this.#git.executable, command, options, (error, output, said) => {
        if (!error) return resolve(output);
        // A command that was stopped leaves its lock file.
        this.#isPrepared = false;
        const detail = (said.trim() || error.message).slice(0, 300);
        reject(new VersionFailure("GIT_OPERATION_FAILED", { detail }, error));
      });
      // A command that ends before it has read its input says why in its own status.
      child.stdin?.on("error", () => undefined).end(input);
    });
  }

  /** Lock files are a killed git's. Git would write through a link, to wherever it leads. */
  async #clearOut(): Promise<void> {
    const entries = await readdir(this.#folder, { recursive: true, withFileTypes: true });
    if (entries.some((entry) => entry.isSymbolicLink()) || (await examine(this.#index))?.isSymbolicLink())
      throw new VersionFailure("UNSAFE_VERSION_PATH", { path: `${WORK_FOLDER}/${VAULT}` });
    const locks = entries.filter(({ name }) => name.endsWith(".lock"));
    const unwanted = [
      `${this.#index}.lock`,
      ...locks.map(({ parentPath, name }) => path.join(parentPath, name)),
      ...NEVER_IN_A_VAULT.map((name) => path.join(this.#folder, name)),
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
      GIT_DIR: this.#folder,
      GIT_COMMON_DIR: this.#folder,
      GIT_WORK_TREE: this.#root,
      GIT_CONFIG_COUNT: "2",
      GIT_CONFIG_KEY_0: "core.fsmonitor",
      GIT_CONFIG_VALUE_0: "",
      GIT_CONFIG_KEY_1: "core.hooksPath",
      GIT_CONFIG_VALUE_1: NULL_DEVICE,
    };
  }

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
	worktree = ${quoted(this.#root)}
	excludesFile = ${quoted(this.#exclude)}
[tovix]
	versionVault = 1
`;
  }
}
