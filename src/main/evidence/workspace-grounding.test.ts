/*
 * Checks which writes into a workspace pass and which need a question, with the words of the
 * request in the first table and without them in the second. Targets are only judged, never
 * created, so the rows don't affect each other.
 */
import { mkdirSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { folderForFile } from "../../shared/testing/folders.ts";
import { assessWorkspaceWrite } from "./workspace-grounding.ts";

const projectPath = folderForFile();
// The only folder that exists: whatever lies directly in it or at the top needs no new folder.
mkdirSync(path.join(projectPath, "src"));

// "tests" passes because it starts with "test", which has more than three letters. For
// "src/helpers/login.ts" the missing folder is "helpers", which the request doesn't name; "login"
// is only the file.
it.each([
  ["Put the March invoices into a folder of their own", "invoices-march/a.md", "allow"],
  ["把报告放到新的文件夹里", "报告/三月.md", "allow"],
  ["Add a test for the parser", "tests/parser.ts", "allow"],
  ["Build me a html page with the April numbers", "index.html", "allow"],
  ["Fix this code", "app2/new.js", "ask"],
  ["Fix the login in src", "src/helpers/login.ts", "ask"],
])("%s: %s, %s", (userRequest, filePath, verdict) => {
  const request = {
    projectPath,
    toolName: "write",
    input: { filePath },
    groundingPolicy: { required: true },
  };
  expect(assessWorkspaceWrite({ ...request, userRequest }).verdict).toBe(verdict);
});

// In the row with two files the first is allowed and the second asks: the one that asks decides
// for the whole call.
it.each([
  ["edit", { filepath: "src/a.ts" }, "existing_workspace_target"],
  ["write", { filePath: "new.ts" }, "existing_workspace_target"],
  ["write", { filePath: "../a.ts" }, "target_outside_workspace"],
  ["write", { filePath: "tmp/deep/er/a" }, "safe_generated_workspace"],
  [
    "edit",
    { files: [{ filePath: "src/a.ts" }, { filePath: "lib/b.ts" }] },
    "new_top_level_without_grounding",
  ],
  ["grep", { path: "." }, "no_write_target"],
])("%s %j: %s", (toolName, input, reason) => {
  const request = { projectPath, toolName, input };
  expect(assessWorkspaceWrite({ ...request, groundingPolicy: { required: true } }).reason).toBe(reason);
  // This permission is looked at before any target, so rows that ask above are allowed here.
  expect(
    assessWorkspaceWrite({ ...request, groundingPolicy: { required: true, allowNewTopLevel: true } }).verdict,
  ).toBe("allow");
});
