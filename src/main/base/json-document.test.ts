import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { OWNER_ONLY, recordDocument, startupProblems } from "./index.ts";

let folder: string;
const file = () => path.join(folder, "settings.json");
const textOf = (name: string) => readFileSync(path.join(folder, name), "utf8");
const told = () => startupProblems().flatMap((problem) => (problem.file === file() ? [problem.code] : []));

beforeEach(() => {
  folder = folderForTest();
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
});

afterEach(() => {
  vi.restoreAllMocks();
});

it.each(["", '{"half', "[]"])("copies %j aside before it writes, for the owner only, and says so", (text) => {
  writeFileSync(file(), text, { mode: OWNER_ONLY });
  const document = recordDocument(file, { mode: OWNER_ONLY });
  expect(document.update((current) => ({ ...current, a: 1 }))).toEqual({ a: 1 });
  const copies = readdirSync(folder).filter((name) => name.includes(".corrupt-"));
  expect([copies.map(textOf), document.readOr({}), told()]).toEqual([[text], { a: 1 }, ["FILE_DAMAGED"]]);
  if (process.platform === "win32") return;
  for (const name of readdirSync(folder))
    expect(statSync(path.join(folder, name)).mode & 0o777).toBe(OWNER_ONLY);
});

it("takes only a missing file for an empty one, and writes nothing over one that it cannot read", () => {
  const document = recordDocument(file);
  expect([document.read(), told()]).toEqual([{ state: "missing" }, []]);
  mkdirSync(file());
  const refusal = expect.objectContaining({ code: "STORAGE_UNAVAILABLE" });
  expect(() => document.update(() => ({ a: 1 }))).toThrow(refusal);
  expect(() => document.write({ a: 1 })).toThrow(refusal);
  expect([readdirSync(folder), told()]).toEqual([["settings.json"], ["FILE_UNREADABLE"]]);
  rmSync(file(), { recursive: true });
  document.update(() => ({ a: 1 }));
  expect(told()).toEqual([]);
});

it.each([
  ["former", { a: 1 }],
  ["same", { a: 2 }],
] as const)("goes on from the %s content when the file is damaged or gone", (backup, value) => {
  const document = recordDocument(file, { backup });
  for (const a of [1, 2]) document.write({ a });
  writeFileSync(file(), "{");
  expect(document.read()).toEqual({ state: "ok", value, fromBackup: true });
  document.write(value);
  rmSync(file());
  expect([document.readOr({}), told()]).toEqual([value, ["FILE_RESTORED"]]);
});
