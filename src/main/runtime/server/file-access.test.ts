import { mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, expect, it } from "vitest";
import { fileAccessQuestion, scriptAddressQuestion } from "./file-access.ts";

const workspace = mkdtempSync(path.join(tmpdir(), "tovix-access-"));
symlinkSync(tmpdir(), path.join(workspace, "link"), "junction");
afterAll(() => rmSync(workspace, { recursive: true }));

it.each([
  ["tovix_file_intelligence_sample_file", { path: "notes/合同.txt" }, undefined],
  ["tovix_file_intelligence_index_path", { path: "." }, undefined],
  ["tovix_file_intelligence_index_path", { path: "..", workspacePath: ".." }, "external_directory"],
  ["tovix_fi_list_archive", { path: `${workspace}-other/a.zip` }, "external_directory"],
  ["tovix_fi_sample_file", { path: "link/secret.txt" }, "external_directory"],
  ["playwright_browser_snapshot", {}, undefined],
  ["playwright_browser_snapshot", { filename: "report.md" }, "edit"],
])("%s with %j asks for %s", (tool, args, permission) => {
  expect(fileAccessQuestion(tool, args, workspace)?.permission).toBe(permission);
});

it("asks about an address that is a script, however it is spelled", () => {
  const urls = ["https://localhost/javascript:", " Java\nScript:buy()"];
  const asked = urls.map((url) => scriptAddressQuestion({ url })?.permission);
  expect(asked).toEqual([undefined, "playwright_browser_evaluate"]);
});
