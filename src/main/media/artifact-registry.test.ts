/*
 * Runs the registry against real files in a fresh workspace for each test. `register` writes a
 * file and gives it an id, and `resolve` asks later where that file is. The manifest on disk is
 * the only link between the two, so the tests can move files, or overwrite the manifest, in
 * between.
 */
import { mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, expect, test } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { noteMovedArtifacts, registerArtifactPath, resolveArtifactReference } from "./artifact-registry.ts";

let workspacePath = "";
/**
 * Reads `workspacePath` at the time of the call, since `beforeEach` replaces it.
 */
const at = (name: string) => path.join(workspacePath, name);
const resolve = (name: string) => resolveArtifactReference({ workspacePath, path: at(name) });

function register(name: string, content: string) {
  writeFileSync(at(name), content);
  return registerArtifactPath(at(name), { workspacePath });
}

beforeEach(() => {
  workspacePath = folderForTest();
  mkdirSync(at("generated-assets"));
});

test("the id follows the content, and only files of the workspace get one", () => {
  const { artifactId } = register("a.docx", "one");
  expect(artifactId).toMatch(/^art_[\da-f]{20}$/);
  expect(register("copy.docx", "one").artifactId).toBe(artifactId);
  expect(register("a.docx", "two").artifactId).not.toBe(artifactId);
  expect(registerArtifactPath(at("../a.docx"), { workspacePath })).toMatchObject({
    error: "OUTSIDE_WORKSPACE",
  });
  expect(registerArtifactPath(at("generated-assets"), { workspacePath })).toMatchObject({
    error: "NOT_FOUND",
  });
});

test("a renamed picture is found by its content, and another of the same size is not taken for it", () => {
  const { artifactId } = register("generated-assets/image-1.png", "cat");
  // "cat" and "dog" both have 3 bytes, so the size alone would accept the wrong picture; the
  // fingerprint decides.
  writeFileSync(at("generated-assets/a.png"), "dog");
  renameSync(at("generated-assets/image-1.png"), at("generated-assets/pet.png"));
  expect(resolve("generated-assets/image-1.png")).toEqual({
    ok: true,
    artifactId,
    path: at("generated-assets/pet.png"),
  });
  rmSync(at("generated-assets/pet.png"));
  expect(resolve("generated-assets/image-1.png")).toEqual({ ok: false, error: "NOT_FOUND", artifactId });
});

test("a file that turns have moved is found from each of its former places, whatever was written to it", () => {
  register("plan.docx", "one");
  // The second content gets an id of its own at the same path. Both artifacts must follow the
  // move.
  register("plan.docx", "two");
  const move = (from: string, to: string) => {
    mkdirSync(path.dirname(at(to)), { recursive: true });
    renameSync(at(from), at(to));
    noteMovedArtifacts(workspacePath, [{ from: at(from), to: at(to) }]);
  };
  move("plan.docx", "2026/plan.docx");
  register("2026/plan.docx", "three");
  move("2026/plan.docx", "old/plan.docx");
  // "plan.docx" leads to the artifact of "two" and "2026/plan.docx" to that of "three"; the second
  // move has taken both along.
  for (const name of ["plan.docx", "2026/plan.docx"])
    expect(resolve(name)).toMatchObject({ ok: true, path: at("old/plan.docx") });
});

test("a stranger's manifest leads nowhere outside, and a damaged one is replaced", () => {
  mkdirSync(at(".tovix-work"));
  // An absolute path such as `process.execPath` replaces the workspace when resolved against it,
  // so it must be checked after resolving.
  const manifest = { aliases: { "a.png": "x" }, artifacts: { x: { currentPath: process.execPath } } };
  writeFileSync(at(".tovix-work/artifact-manifest.json"), JSON.stringify(manifest));
  expect(resolve("a.png").ok).toBe(false);
  writeFileSync(at(".tovix-work/artifact-manifest.json"), "{ half");
  const { artifactId } = register("a.png", "cat");
  expect(resolve("a.png")).toMatchObject({ ok: true, artifactId });
});
