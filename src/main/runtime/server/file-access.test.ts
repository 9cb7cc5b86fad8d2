/*
 * Checks which question, if any, a tool call raises before a file is opened, a script address is
 * run or secrets are shown. The tests compare only the permission or the paths of a question. They
 * work on a real folder, since links and wildcards can be resolved only against what is on the
 * disk.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { expect, it } from "vitest";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { fileAccessQuestion, scriptAddressQuestion, secretsQuestion } from "./file-access.ts";

const workspace = folderForFile();
// Lies inside the workspace but leads out of it, so "link/secret.txt" must be judged by its
// target. The "junction" type matters only on Windows.
symlinkSync(tmpdir(), path.join(workspace, "link"), "junction");

// "-other" shares its beginning with the workspace, so comparing the start of the text would take
// it for a file inside. The last row asks although the file is inside, because writing asks
// everywhere.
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
  // Calls that need no question give null, which `?.` turns into the undefined of the table.
  expect(fileAccessQuestion(tool, args, workspace)?.permission).toBe(permission);
});

it("names the files that a command has read passwords from, however it names them", () => {
  const office = path.join(workspace, "office");
  mkdirSync(path.join(office, ".tovix-work"), { recursive: true });
  for (const name of ["codes.xlsx", "a.eml", "b.eml", "make_docx.cjs", ".tovix-work/z.cjs"])
    writeFileSync(path.join(office, name), "x");
  const pathsOf = (command: string) =>
    secretsQuestion({ command }, ["PIN"], { directory: workspace }).metadata.paths;
  const extract = '/opt/node "$TOVIX_EXTRACT_SCRIPT" --text';
  // The names count from the folder that `cd` enters, but the paths are given from the workspace.
  // The wildcard becomes the two mails that exist.
  expect(pathsOf(`cd "${office}" && ${extract} codes.xlsx *.eml | grep -i pin`)).toEqual(
    ["codes.xlsx", "a.eml", "b.eml"].map((name) => path.join("office", name)),
  );
  // The script that node runs exists too, yet it isn't listed: only the file handed to it is.
  expect(pathsOf("cd office; node .tovix-work/z.cjs codes.xlsx")).toEqual([
    path.join("office", "codes.xlsx"),
  ]);
  expect(pathsOf("cd office; /opt/node make_docx.cjs codes.xlsx --to x")).toEqual([
    path.join("office", "codes.xlsx"),
  ]);
  // Without a file the key is left out, so this is undefined and not an empty list.
  expect(pathsOf("env")).toBeUndefined();
});

it("asks about an address that is a script, however it is spelled", () => {
  // The first has the word only in its path. In the second, parsing drops the space and the line
  // break and lowers the case, which gives "javascript:".
  const urls = ["https://localhost/javascript:", " Java\nScript:buy()"];
  const asked = urls.map((url) => scriptAddressQuestion({ url })?.permission);
  expect(asked).toEqual([undefined, "playwright_browser_evaluate"]);
});
