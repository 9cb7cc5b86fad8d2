import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { beforeEach, expect, test } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { copyFileAtomic, readJsonFile, setAsideDamagedFile, writeJsonFileAtomic } from "./files.ts";
import { renameSyncWithRetry, replacePackDirectory } from "./fs-retry.ts";
import { holdsSystem, resolveContainedPath } from "./path-guard.ts";

let folder = "";
const at = (...segments: string[]) => path.join(folder, ...segments);

beforeEach(() => {
  folder = folderForTest();
});

test("a JSON file is replaced whole, keeps its permissions and leaves nothing behind on failure", () => {
  writeJsonFileAtomic(at("deep", "keys.json"), { key: 1 }, { mode: 0o600 });
  writeJsonFileAtomic(at("deep", "keys.json"), { key: 2 });
  expect(readJsonFile(at("deep", "keys.json"))).toEqual({ state: "ok", value: { key: 2 } });
  if (process.platform !== "win32") expect(statSync(at("deep", "keys.json")).mode & 0o777).toBe(0o600);

  const circle: Record<string, unknown> = {};
  circle.self = circle;
  expect(() => writeJsonFileAtomic(at("deep", "keys.json"), circle)).toThrow();
  expect(() => writeJsonFileAtomic(at("deep", "keys.json"), undefined)).toThrow();
  mkdirSync(at("deep", "taken", "inner"), { recursive: true });
  expect(() => writeJsonFileAtomic(at("deep", "taken"), {})).toThrow();
  expect(readdirSync(at("deep")).sort()).toEqual(["keys.json", "taken"]);
});

test("an unreadable file is never taken for a missing one, and can be set aside", () => {
  expect(readJsonFile(at("none.json"))).toEqual({ state: "missing" });
  writeFileSync(at("half.json"), '{"a":');
  expect(readJsonFile(at("half.json")).state).toBe("damaged");
  expect(readJsonFile(folder).state).toBe("damaged");
  const aside = setAsideDamagedFile(at("half.json"));
  expect(readFileSync(aside, "utf8")).toBe('{"a":');
  expect(existsSync(at("half.json"))).toBe(false);
  writeFileSync(at("marked.json"), "\uFEFF[1]");
  expect(readJsonFile(at("marked.json"))).toEqual({ state: "ok", value: [1] });
});

test.skipIf(process.platform === "win32")(
  "writing and copying replace a link instead of following it",
  () => {
    writeFileSync(at("outside"), "keep");
    symlinkSync(at("outside"), at("link"));
    writeJsonFileAtomic(at("link"), 1);
    expect(readFileSync(at("outside"), "utf8")).toBe("keep");

    writeFileSync(at("source"), "secret");
    chmodSync(at("source"), 0o400);
    copyFileAtomic(at("source"), at("copy", "file"), { mode: 0o600 });
    expect(readFileSync(at("copy", "file"), "utf8")).toBe("secret");
    expect(statSync(at("copy", "file")).mode & 0o777).toBe(0o600);
  },
);

test("a rename that cannot work drops the temporary file and keeps the target", () => {
  writeFileSync(at("new"), "new");
  expect(renameSyncWithRetry(at("new"), at("no", "such", "folder"))).toBe(false);
  expect(existsSync(at("new"))).toBe(false);
});

test("a staged folder takes the target's place, or the former target stays", async () => {
  mkdirSync(at("staged"));
  writeFileSync(at("staged", "version"), "2");
  mkdirSync(at("pack"));
  writeFileSync(at("pack", "version"), "1");
  await expect(replacePackDirectory(at("missing"), at("pack"))).rejects.toThrow("ENOENT");
  expect(readFileSync(at("pack", "version"), "utf8")).toBe("1");
  await replacePackDirectory(at("staged"), at("pack"));
  expect(readFileSync(at("pack", "version"), "utf8")).toBe("2");
  expect(readdirSync(folder)).toEqual(["pack"]);
});

test.skipIf(process.platform === "win32")("the path guard decides on real paths", () => {
  mkdirSync(at("root", "notes"), { recursive: true });
  mkdirSync(at("root-other"));
  symlinkSync(at("root-other"), at("root", "out"));
  symlinkSync(at("root", "notes"), at("root", "in"));
  symlinkSync(at("root-other", "x"), at("root", "file-link"));
  symlinkSync(at("root"), at("entrance"));
  const cases: [unknown, string | null][] = [
    ["notes/a.txt", at("root", "notes", "a.txt")],
    ["in/a.txt", at("root", "notes", "a.txt")],
    ["file-link", at("root", "file-link")],
    [at("root", "notes", "..", "b"), at("root", "b")],
    ["missing/a.txt", null],
    ["../root-other/a.txt", null],
    [at("root-other", "a.txt"), null],
    ["out/a.txt", null],
    [".", null],
    ["", null],
    [7, null],
  ];
  for (const [candidate, answer] of cases) {
    expect(resolveContainedPath(at("root"), candidate), String(candidate)).toBe(answer);
    expect(resolveContainedPath(at("entrance"), candidate), String(candidate)).toBe(answer);
  }
  expect(resolveContainedPath("/", "etc")).toBe(null);
  expect(resolveContainedPath(at("nowhere"), "a")).toBe(null);
});

test("a memory stick guards its files, the disk with the system on it does not", () => {
  const env = { SystemDrive: "C:" };
  const onWindows = ["C:\\", "c:\\", "E:\\", "C:\\work"].map((root) =>
    holdsSystem(root, { platform: "win32", env }),
  );
  expect(onWindows).toEqual([true, true, false, false]);
});
