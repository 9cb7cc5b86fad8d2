/*
 * Checks how folder lists are cleaned, in which order the user's programs are found, and how the
 * login shell is asked, with small shell scripts that really run. The login shell module remembers
 * its last answer in a variable of its own, so modules are reset before each test and imported
 * inside it. Without that, one test would get the answer of another.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";

let folder = "";
const at = (...segments: string[]) => path.join(folder, ...segments);

beforeEach(() => {
  folder = folderForTest();
  vi.resetModules();
});

/** A login shell with that profile, which counts its starts; `$3` is the command that it is given. */
function loginShell(profile: string): NodeJS.ProcessEnv {
  // The shell is started with "-ilc" as $1 and the command as $2, which is why the profiles below
  // end in eval "$2". One that leaves it out never prints the path.
  writeFileSync(at("shell"), `#!/bin/sh\necho x >> "${at("starts")}"\n${profile}\n`);
  chmodSync(at("shell"), 0o755);
  return { SHELL: at("shell"), PATH: "/usr/bin:/bin" };
}
/**
 * A start writes "x" and a line break, two characters, so four characters mean two starts.
 */
const starts = () => (existsSync(at("starts")) ? readFileSync(at("starts"), "utf8").length / 2 : 0);

test("folders are kept in order, absolute, existing, each once, and no more than 96", async () => {
  const { sanitizeExecutablePathEntries: clean } = await import("./search-path.ts");
  const exists = (name: string) => !name.includes("missing");
  // "/b/" becomes "/b" and " /a " is trimmed. The rest drop out: a relative name, a repeated "/b",
  // a missing folder, an empty entry, one longer than 4096 characters, and "/c/../a", which is
  // "/a" again.
  const entries = ["/b/", "bin", " /a ", "/b", "/missing", "", `/${"x".repeat(5000)}`, "/c/../a"];
  expect(clean(entries, "linux", exists)).toEqual(["/b", "/a"]);
  expect(clean(["C:\\Tools", "c:\\tools", "D:\\x"], "win32", exists)).toEqual(["C:\\Tools", "D:\\x"]);
  const many = Array.from({ length: 200 }, (_, index) => `/${index}`);
  expect(clean(many, "linux", exists)).toEqual(many.slice(0, 96));
});

test.skipIf(process.platform === "win32")(
  "programs are found in the order of the user's terminal, however the application was started",
  async () => {
    const { discoverHostExecutablePaths } = await import("./search-path.ts");
    const folders = ["pyenv/shims", "venv/bin", "app/node_modules/.bin"].map((name) => at(name));
    for (const one of folders) mkdirSync(one, { recursive: true });
    const [shims = "", venv = "", ofPackage = ""] = folders;
    // Puts the shims in front only if the path lacks them, so the shell's answer depends on what
    // it inherits.
    const profile = `case ":$PATH:" in *:${shims}:*) ;; *) PATH="${shims}:$PATH" ;; esac; eval "$2"`;
    const search = (...inherited: string[]) => {
      const env = { ...loginShell(profile), PATH: [...inherited, "/usr/bin"].join(":") };
      const found = discoverHostExecutablePaths("linux", folder, env);
      return found.filter((one) => one === "/usr/bin" || folders.includes(one));
    };
    // The shell adds a folder that was not inherited, so its order comes first.
    expect(search()).toEqual([shims, "/usr/bin"]);
    // Here the shell adds nothing new, so the inherited order stands, with the package's folder
    // moved behind the system's.
    expect(search(ofPackage, venv, shims)).toEqual([venv, shims, "/usr/bin", ofPackage]);
  },
);

test.skipIf(process.platform === "win32")(
  "the login shell is asked once, and its banner is no answer",
  async () => {
    const { loginShellPathEntries, prepareLoginShellPath } = await import("./login-shell.ts");
    const marker = "__TOVIX_EXECUTABLE_PATH__";
    // The false line also starts with the marker. The command prints its own later, and the last
    // one counts.
    const env = loginShell(`echo "Welcome"; echo "${marker}/wrong"; PATH=/one:/two; eval "$2"`);
    await prepareLoginShellPath("linux", folder, env);
    expect(loginShellPathEntries("linux", folder, env)).toEqual(["/one", "/two"]);
    expect(loginShellPathEntries("linux", folder, env)).toEqual(["/one", "/two"]);
    expect(starts()).toBe(1);
    // The inherited PATH is part of the cache key, so another one asks the shell again.
    expect(loginShellPathEntries("linux", folder, { ...env, PATH: "/bin" })).toEqual(["/one", "/two"]);
    expect(starts()).toBe(2);
    expect(loginShellPathEntries("win32", folder, env)).toEqual([]);
  },
);

test.skipIf(process.platform === "win32")(
  "a login shell that hangs is ended with its children and left alone for a while",
  async () => {
    const { loginShellPathEntries, prepareLoginShellPath } = await import("./login-shell.ts");
    // Interactive shells ignore the polite signal. Whoever waits for this one runs into the test's time-out.
    const env = loginShell(`trap "" TERM; sleep 120 & echo $! >> "${at("children")}"; wait`);
    expect(loginShellPathEntries("linux", folder, env)).toEqual([]);
    // The empty answer is kept for 30 seconds, so this call starts no shell.
    expect(loginShellPathEntries("linux", folder, env)).toEqual([]);
    expect(starts()).toBe(1);
    await prepareLoginShellPath("linux", folder, { ...env, PATH: "/bin" });
    const children = readFileSync(at("children"), "utf8").trim().split("\n").map(Number);
    // One child comes from the blocking call, the other from the asynchronous one, which another
    // PATH sends past the cache.
    expect(children).toHaveLength(2);
    const running = (pid: number) => {
      // An ended process whose parent has not looked yet still has an entry.
      const status = existsSync(`/proc/${pid}/stat`) ? readFileSync(`/proc/${pid}/stat`, "utf8") : "";
      return status !== "" && !/\) Z /.test(status);
    };
    await expect.poll(() => children.filter(running)).toEqual([]);
  },
);
