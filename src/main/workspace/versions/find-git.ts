import path from "node:path";
import { errorMessage, getLogger, statOrNull } from "../../base/index.ts";
import { runByShell } from "./run-by-shell.ts";
import { type RunProgram, runProgram } from "./run-program.ts";

/** A git that has answered, and the environment that its commands begin with. */
export interface GitProgram {
  readonly executable: string;
  readonly env: Readonly<Record<string, string | undefined>>;
  readonly run: RunProgram;
}

export interface GitSources {
  /** The folder of the runtime pack "git"; empty when it is not installed. */
  packFolder(): string;
  installPack(): Promise<unknown>;
}

type Candidate = Omit<GitProgram, "run">;

/** Elsewhere the size of a process does not matter to what it starts. */
const run: RunProgram = process.platform === "linux" ? runByShell : runProgram;

const PROBE_TIMEOUT_MS = 5000;
const PACK_FOLDERS = ["", "bin", "cmd", "usr/bin", "mingw64/bin"];
const PACK_PREFIXES = ["", "usr", "mingw64"];
const INHERITED = /^(SystemRoot|WINDIR|TEMP|TMP|TMPDIR|LD_LIBRARY_PATH|DEVELOPER_DIR)$/i;
const PROGRAM_NAME = process.platform === "win32" ? "git.exe" : "git";

/** Without the developer tools, a Mac has a stand-in here that opens a dialog when it is run. */
const MAC_STAND_IN = "/usr/bin/git";

/** Looks for git once, and tries once to install it. */
export class GitFinder {
  readonly #sources: GitSources;
  #present: Promise<GitProgram | null> | undefined;
  #installed: Promise<GitProgram | null> | undefined;

  constructor(sources: GitSources) {
    this.#sources = sources;
  }

  /** Never waits for an install. */
  present(): Promise<GitProgram | null> {
    this.#present ??= this.#search();
    return this.#present;
  }

  installed(): Promise<GitProgram | null> {
    this.#installed ??= this.present().then((found) => found ?? this.#install());
    return this.#installed;
  }

  async #install(): Promise<GitProgram | null> {
    try {
      await this.#sources.installPack();
    } catch (error) {
      getLogger("workspace-version").warn("git not installed: %s", errorMessage(error));
    }
    this.#present = this.#search();
    return this.#present;
  }

  async #search(): Promise<GitProgram | null> {
    const pack = this.#sources.packFolder();
    const configured = process.env.TOVIX_GIT_PATH;
    const candidates = [
      pack && programOfPack(pack),
      configured && program(configured),
      program(executableIn(searchPath())),
    ];
    for (const candidate of candidates)
      if (candidate && (await this.#works(candidate))) return { ...candidate, run };
    return null;
  }

  async #works({ executable, env }: Candidate): Promise<boolean> {
    if (!executable) return false;
    const succeeds = async (program: string, ...command: string[]) =>
      (await run({ executable: program, command, env, timeout: PROBE_TIMEOUT_MS })).failure === "";
    const mayBeStandIn = process.platform === "darwin" && executable === MAC_STAND_IN;
    return (
      (!mayBeStandIn || (await succeeds("/usr/bin/xcode-select", "-p"))) && succeeds(executable, "--version")
    );
  }
}

const isFolder = (candidate: string) => statOrNull(candidate)?.isDirectory();

/** Commands run in the workspace, where a relative entry would find a stranger's program. */
const searchPath = (): string[] => (process.env.PATH ?? "").split(path.delimiter).filter(path.isAbsolute);

const executableIn = (folders: readonly string[]): string =>
  folders
    .filter(isFolder)
    .map((folder) => path.join(folder, PROGRAM_NAME))
    .find((candidate) => statOrNull(candidate)?.isFile()) ?? "";

function program(executable: string, folders: readonly string[] = [], more = {}): Candidate {
  const inherited = Object.fromEntries(Object.entries(process.env).filter(([name]) => INHERITED.test(name)));
  return {
    executable,
    env: { ...inherited, ...more, PATH: [...folders, ...searchPath()].join(path.delimiter) },
  };
}

function programOfPack(pack: string): Candidate {
  const folders = PACK_FOLDERS.map((name) => path.join(pack, name)).filter(isFolder);
  const helpers = PACK_PREFIXES.map((prefix) => path.join(pack, prefix, "libexec", "git-core"));
  return program(executableIn(folders), folders, { GIT_EXEC_PATH: helpers.find(isFolder) });
}
