/*
 * Checks how the shell finds and starts its browser and where it looks for the user's folders on
 * Linux, Windows and macOS. Platform, environment and file lookups go in as arguments, so one
 * machine can check all three systems. Only the test of file names depends on the real system, and
 * it runs on Linux alone.
 */
import { expect, test } from "vitest";
import { browserArguments, browserEnvironment } from "./browser/arguments.ts";
import { explainMissingWindow, findBrowser } from "./browser/find-browser.ts";
import { readableNames } from "./browser/readable-names.ts";
import { foldersOf } from "./folders.ts";

test("the browser is the named one, else the first that is installed", () => {
  // `installed` stands for the whole disk: any path not listed counts as missing.
  const find = (platform: NodeJS.Platform, env: NodeJS.ProcessEnv, ...installed: string[]) =>
    findBrowser({ platform, env, exists: (file) => installed.includes(file) });
  const edge = "C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe";
  const chrome = "/Users/a/Applications/Google Chrome.app/Contents/MacOS/Google Chrome";
  // Chromium wins although its folder comes second in `PATH`: the kind of browser ranks before the
  // order of folders.
  expect(find("linux", { PATH: "/bin:/opt/b" }, "/opt/b/chromium", "/bin/google-chrome")).toBe(
    "/opt/b/chromium",
  );
  expect(find("linux", { PATH: "/bin", TOVIX_SHELL_BROWSER: "/x" }, "/x", "/bin/chromium")).toBe("/x");
  // A named browser that is missing gives null; the installed Chromium does not step in for it.
  expect(find("linux", { PATH: "/bin", TOVIX_SHELL_BROWSER: "/x" }, "/bin/chromium")).toBeNull();
  expect(find("win32", { "ProgramFiles(x86)": "C:\\Program Files (x86)" }, edge)).toBe(edge);
  expect(find("darwin", { HOME: "/Users/a" }, chrome)).toBe(chrome);
});

test("a window that cannot be shown is explained", () => {
  const explain = (browser: string | null, platform: NodeJS.Platform, env: NodeJS.ProcessEnv) =>
    explainMissingWindow(browser, { platform, env, exists: () => true });
  // A display is set here, so the missing browser is the only thing left to explain.
  expect(explain(null, "linux", { DISPLAY: ":0" })).toMatch(/install Chromium/);
  expect(explain("/b", "linux", {})).toMatch(/no display/);
  // Headless, the browser draws no window and can do without a display.
  expect(explain("/b", "linux", { TOVIX_SHELL_HEADLESS: "1" })).toBeNull();
  expect(explain("/b", "linux", { WAYLAND_DISPLAY: "wayland-0" })).toBeNull();
  expect(explain("/b", "darwin", {})).toBeNull();
});

test("the browser keeps its sandbox unless root forbids it, needs a variable for its debugging port, and knows the user's region", () => {
  // One argument per line, so that a pattern can also check which arguments are neighbours.
  const args = (isRoot: boolean, env: NodeJS.ProcessEnv) =>
    browserArguments({
      env,
      isRoot,
      platform: "linux",
      hasSharedMemory: true,
      appName: "App",
      profileDir: "/p",
      hasPlacement: false,
      serverPort: 1234,
      window: { title: "App", width: 1, height: 2, backgroundColor: "#123" },
    }).join("\n");
  expect(args(false, {})).not.toMatch(/no-sandbox|remote-debugging-port|headless/);
  // Headless and as root, no other test would see the warning bar that comes without it.
  expect(args(false, {})).toContain("--test-type");
  expect(args(true, { TOVIX_SHELL_DEBUG_PORT: "9000" })).toMatch(
    /--remote-debugging-port=9000\n--no-sandbox/,
  );
  // `LC_TIME` goes before `LANG`, and the locale becomes a language tag: `en_GB.UTF-8` turns into
  // `en-GB`.
  expect(args(false, { LANG: "en_US.UTF-8", LC_TIME: "en_GB.UTF-8" })).toContain("--accept-lang=en-GB");
  // The `C` locale names no language or region, so there is nothing to pass on.
  expect(args(false, { LANG: "C.UTF-8" })).not.toContain("--accept-lang");
});

test("the browser inherits no key of the application", () => {
  const env = {
    HOME: "/h",
    DISPLAY: ":0",
    TOVIX_API_KEY: "k",
    OPENAI_API_KEY: "k",
    Path: "C:\\",
    GITHUB_TOKEN: "k",
  };
  // Names of variables are case-sensitive on Linux, where `Path` is not `PATH` and is left out.
  // Windows ignores case, so there it stays.
  expect(browserEnvironment(env, "linux")).toEqual({ HOME: "/h", DISPLAY: ":0" });
  expect(browserEnvironment(env, "win32")).toEqual({ HOME: "/h", DISPLAY: ":0", Path: "C:\\" });
});

test.runIf(process.platform === "linux")("the browser reads file names of any script", async () => {
  const names = (LC_ALL: string) => readableNames({ PATH: process.env.PATH, LC_ALL }, "linux");
  const readable = { LC_ALL: "C.UTF-8" };
  // `xx_XX.UTF-8` claims the right encoding but is no real locale, so it is replaced just like
  // `C`. The empty object means that nothing needs to change.
  expect(await Promise.all(["C", "xx_XX.UTF-8", "C.UTF-8"].map(names))).toEqual([readable, readable, {}]);
});

test("the user's folders are those that their system names", () => {
  // The last argument answers each file read with the same text, whatever path is asked for.
  const linux = (env: NodeJS.ProcessEnv, file: string) => foldersOf("linux", env, "/home/a", () => file);
  expect(linux({}, "")).toEqual({
    home: "/home/a",
    documents: "/home/a/Documents",
    appData: "/home/a/.config",
  });
  // The comment line is skipped, and `$HOME` becomes the home folder that was passed in.
  expect(linux({}, '# x\nXDG_DOCUMENTS_DIR="$HOME/Dokumente"\n').documents).toBe("/home/a/Dokumente");
  // A relative `XDG_CONFIG_HOME` does not count, so the default below the home folder stays.
  expect(linux({ XDG_DOCUMENTS_DIR: "/d", XDG_CONFIG_HOME: "relative" }, "")).toMatchObject({
    documents: "/d",
    appData: "/home/a/.config",
  });
  expect(foldersOf("win32", { APPDATA: "R:\\Roaming" }, "C:\\a", () => "").appData).toBe("R:\\Roaming");
});
