/*
 * Runs the system service against real files and against small shell scripts that take the place
 * of the desktop's programs. Each test gets a fresh folder whose `bin` comes first in PATH:
 * `standIn` puts a script there, the service starts it by name, and `callsOf` reads back the
 * arguments it wrote down. Tests that start programs or use the trash run on Linux alone; the
 * checks of addresses, of reveal commands for other systems and of user folders are plain calls
 * that run anywhere.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { showFatal } from "./fatal.ts";
import { parseUserFolders } from "./places.ts";
import { revealCommands } from "./reveal.ts";
import { createSystem, externalAddress } from "./system.ts";

const system = createSystem();
/**
 * Starts like an option and holds spaces, a command substitution, both kinds of quotes, a comma
 * and a star, so a path that gets split, expanded or read as a pattern on its way shows up as a
 * wrong argument.
 */
const hostileName = "--help $(touch x) ';\" a,b*.txt";
let folder: string;
let target: string;

/** Stands in for a program of the desktop: writes down its arguments, one a line, and ends with `code`. */
function standIn(name: string, code = 0): void {
  const file = path.join(folder, "bin", name);
  // The log is appended to, so the calls of one test add up, also after the script is written
  // again with another exit code.
  writeFileSync(file, `#!/bin/sh\nprintf '%s\\n' "$@" >> "${folder}/${name}.log"\nexit ${code}\n`);
  chmodSync(file, 0o755);
}
const callsOf = (name: string) => {
  const log = path.join(folder, `${name}.log`);
  return existsSync(log) ? readFileSync(log, "utf8").trimEnd().split("\n") : [];
};

beforeEach(() => {
  folder = folderForTest();
  mkdirSync(path.join(folder, "bin"));
  target = path.join(folder, hostileName);
  writeFileSync(target, "x");
  vi.stubEnv("PATH", `${folder}/bin${path.delimiter}${process.env.PATH}`);
});
afterEach(() => {
  vi.unstubAllEnvs();
});

test.runIf(process.platform === "linux")(
  "the opener gets one argument, and its failure is told",
  async () => {
    standIn("xdg-open");
    await system.openPath(target);
    await system.openExternal("https://example.org/a b?q='$(x)");
    expect(callsOf("xdg-open")).toEqual([target, "https://example.org/a%20b?q=%27$(x)"]);

    // `stat` rejects before an opener is started, so the log stays at its two lines.
    await expect(system.openPath(path.join(folder, "missing"))).rejects.toThrow("ENOENT");
    expect(callsOf("xdg-open")).toHaveLength(2);
    standIn("xdg-open", 3);
    await expect(system.openPath(target)).rejects.toThrow("no program");
  },
);

test.each(["file:///etc/passwd", "javascript:alert(1)", "ms-settings:x", "-a", ""])(
  "%j is no address to open outside",
  (address) => expect(() => externalAddress(address)).toThrow("Only web and mail addresses"),
);

test.runIf(process.platform === "linux")("revealing selects the file, or else opens its folder", async () => {
  for (const name of ["xdg-open", "gdbus"]) standIn(name);
  await system.revealPath(target);
  const items = callsOf("gdbus").find((argument) => argument.startsWith("['file://")) ?? "";
  expect(decodeURIComponent(items)).toBe(`['file://${target}']`);
  // Only the two quotes around the address may be left. The quotes and the comma of the name have
  // to arrive percent-encoded, or they would end the string or begin another item of the list.
  expect(items.match(/['",]/g)).toEqual(["'", "'"]);

  for (const name of ["gdbus", "dbus-send"]) standIn(name, 1);
  await system.revealPath(target);
  // One entry for two calls: the first reveal did not need the fallback, the second did.
  expect(callsOf("xdg-open")).toEqual([folder]);
});

test("other systems' file managers get the path as one argument", () => {
  expect(revealCommands("darwin", "/a b")[0]?.args).toEqual(["-R", "/a b"]);
  expect(revealCommands("win32", "C:\\a, b")[0]?.args).toEqual(['/select,"C:\\a, b"']);
});

test.runIf(process.platform === "linux")("only the named file goes to the trash", async () => {
  vi.stubEnv("XDG_DATA_HOME", path.join(folder, "data"));
  // Read as a pattern, `a,b*.txt` would match `a,b-other.txt` too.
  const neighbour = path.join(folder, "--help $(touch x) ';\" a,b-other.txt");
  writeFileSync(neighbour, "y");
  await system.trash(target);
  expect([existsSync(target), existsSync(neighbour)]).toEqual([false, true]);
  await expect(system.trash(target)).rejects.toThrow("ENOENT");
});

test.runIf(process.platform === "linux")(
  "a fatal message is shown once, also when its frame is closed",
  async () => {
    const written = vi.spyOn(process.stderr, "write").mockReturnValue(true);
    vi.stubEnv("TOVIX_SHELL_HEADLESS", "");
    vi.stubEnv("DISPLAY", ":0");
    // Ends with 1 although it was started, which must count as shown: `kdialog` would work but is
    // not to be asked.
    standIn("zenity", 1);
    standIn("kdialog");
    await showFatal("Cannot start", "-x <b>state.json</b> is damaged.");
    expect(callsOf("zenity")).toContain("--text=-x <b>state.json</b> is damaged.");
    expect(callsOf("kdialog")).toEqual([]);

    vi.stubEnv("TOVIX_SHELL_HEADLESS", "1");
    await showFatal("Cannot start", "Unseen.");
    expect(callsOf("zenity").join()).not.toContain("Unseen.");
    expect(written.mock.calls.join()).toContain("Unseen.");
    written.mockRestore();
  },
);

test("translated user folders are found, relative ones are not taken", () => {
  const text =
    '# comment\nXDG_DESKTOP_DIR="$HOME/Schreib\\"tisch"\nXDG_DOCUMENTS_DIR="/data/docs"\nXDG_MUSIC_DIR="x"\n';
  // The `$1` in the home folder has to come through literally, not as a group of a replacement.
  expect([...parseUserFolders(text, "/home/$1")]).toEqual([
    ["XDG_DESKTOP_DIR", '/home/$1/Schreib"tisch'],
    ["XDG_DOCUMENTS_DIR", "/data/docs"],
  ]);
});
