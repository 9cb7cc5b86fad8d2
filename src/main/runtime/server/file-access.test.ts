import { symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { expect, it } from "vitest";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { fileAccessQuestion, scriptAddressQuestion } from "./file-access.ts";

const workspace = folderForFile();
symlinkSync(tmpdir(), path.join(workspace, "link"), "junction");

it.each([
  ["tovix_file_intelligence_sample_file", { path: "notes/合同.txt" }, undefined],
  ["tovix_file_intelligence_index_path", { path: "." }, undefined],
  ["tovix_file_intelligence_index_path", { path: "..", workspacePath: ".." }, "external_directory"],
  ["tovix_fi_list_archive", { path: `${workspace}-other/a.zip` }, "external_directory"],
  ["tovix_fi_sample_file", { path: "link/secret.txt" }, "external_directory"],
  ["playwright_browser_snapshot", {}, undefined],
  ["playwright_browser_navigate", { url: pathToFileURL(path.join(workspace, "quiz.html")).href }, undefined],
  ["playwright_browser_navigate", { url: "file:///etc/passwd" }, "external_directory"],
  ["playwright_browser_snapshot", { filename: "report.md" }, "edit"],
])("%s with %j asks for %s", (tool, args, permission) => {
  expect(fileAccessQuestion(tool, args, workspace)?.permission).toBe(permission);
});

it("asks about an address that is a script, however it is spelled", () => {
  const urls = ["https://localhost/javascript:", " Java\nScript:buy()"];
  const asked = urls.map((url) => scriptAddressQuestion({ url })?.permission);
  expect(asked).toEqual([undefined, "playwright_browser_evaluate"]);
});
