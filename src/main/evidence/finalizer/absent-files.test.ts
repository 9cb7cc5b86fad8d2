/*
 * Checks which notes appear below an answer that claims to have saved or changed files. Each test
 * makes a workspace folder, describes a turn by its calls and hands both to `checked`; whatever
 * follows the answer's own text is the note. The judge here says yes to every statement, so the
 * outcome hangs on the disk, the calls and their times.
 */
import { mkdirSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { STAYED_IN_WORKSPACE } from "../../../shared/engine-plugins/index.ts";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { bash, call, checked } from "../evidence-fixture.ts";
import type { AskYesOrNo } from "../judge/yes-or-no.ts";

const confirms: AskYesOrNo = async ({ statements }) => statements.map(() => true);

it("goes through a long conversation once, however many files an answer names", async () => {
  let readings = 0;
  // Turning the user's files into text calls `toJSON`, so the counter shows how often the
  // conversation is gone through. Doing that for each file would count far more than 1.
  const files = {
    toJSON: () => {
      readings += 1;
      return ["other.md"];
    },
  };
  // More than the 50 files that are checked and the 5 that a note names, so only the first name is
  // looked for below.
  const names = Array.from({ length: 300 }, (_, index) => `part-${index}.md`);
  const assistant = `I have saved these: ${names.join(", ")}.`;
  const turn = {
    userText: "Save all parts",
    assistant,
    taskContract: null,
    workspacePath: folderForTest("parts "),
    turnsSoFar: () => [{ user: { files } }],
  };
  const result = await checked(turn, { askYesOrNo: confirms });
  expect([result.assistant.slice(assistant.length), readings]).toEqual([
    expect.stringContaining("`part-0.md`"),
    1,
  ]);
});

it("says that a file was not changed when its patch was refused, whatever ran afterwards", async () => {
  const workspacePath = folderForTest("code ");
  const file = path.join(workspacePath, "sum.js");
  writeFileSync(file, "");
  // One second ahead, so that the file just written counts as older than the first call of the
  // turn.
  const startedAt = Date.now() + 1000;
  const patch = (isError: boolean) => ({
    id: "1",
    name: "apply_patch",
    input: { patchText: "*** Begin Patch\n*** Update File: sum.js\n*** End Patch" },
    status: isError ? "failed" : "done",
    isError,
    startedAt,
  });
  const tests = { id: "2", name: "bash", input: { command: "npm test" }, status: "done", startedAt };
  const assistant = "I have updated `sum.js`, and all tests pass.";
  const shownAfter = async (isRefused: boolean) => {
    // The test run could have written files unseen, but the patch names `sum.js` as its target. If
    // that try failed and the file is older than the turn, the note stands; if it succeeded, times
    // are not looked at.
    const tools = [patch(isRefused), tests];
    const turn = { userText: "Mend the sum", assistant, taskContract: null, workspacePath, tools };
    return (await checked(turn, { askYesOrNo: confirms })).assistant;
  };
  expect(await shownAfter(true)).toBe(
    `${assistant}\n\nNote: this file was not changed this time: \`sum.js\``,
  );
  expect(await shownAfter(false)).toBe(assistant);
});

it("says that a file was not changed when its command ended well and changed nothing", async () => {
  const workspacePath = folderForTest("office ");
  writeFileSync(path.join(workspacePath, "report.docx"), "");
  // `|| true` makes the command end well although the script failed. The document is a mere word
  // of the command, which does not show whether it is read or written.
  const command = "python3 title.py report.docx || true";
  const shownAfter = async (...changed: string[]) => {
    const tools = [{ ...bash(command, "PermissionError"), startedAt: Date.now() + 1000 }];
    const assistant = "I've changed the title in report.docx.";
    const turn = { userText: "Change the title", assistant, taskContract: null, workspacePath, tools };
    // A recorded change means that times alone no longer prove the file untouched, since no call
    // names it as a target.
    const fileChanges = changed.map((filePath) => ({ filePath, toolId: "bash" }));
    return (await checked({ ...turn, fileChanges }, { askYesOrNo: confirms })).assistant;
  };
  expect(await shownAfter()).toMatch(/not changed this time: `report\.docx`$/);
  expect(await shownAfter("report.docx")).toMatch(/in report\.docx\.$/);
});

it.each(["库存.xlsx", "Q3 stock/All goods.xlsx"])(
  "takes what a background job has written since the request for done, and names %j whole otherwise",
  async (name) => {
    const workspacePath = folderForTest("Our Desk ");
    const file = path.join(workspacePath, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, "");
    // The change time cannot be set by hand, so all other times are offsets from it in
    // milliseconds.
    const written = statSync(file).ctimeMs;
    const assistant = `已更新：${file}`;
    const noteBelow = async (begun: number, answered: number, user: { files: null } | null) => {
      // The job does not name the file, so only the times can tie the two together.
      const job = call("tovix_pj_job_start", { command: "python3", args: ["convert.py"] });
      // The listing gives the whole path. The workspace's own entries would show just the folder
      // "Q3 stock", and the name with its blanks could not be recognised.
      const tools = [{ ...bash(`ls -la "${name}"`, name), startedAt: written + 5000 }];
      const turnsSoFar = () => [
        { tools: [{ ...job, startedAt: written + begun }], endedAt: written + answered },
        { user, tools },
      ];
      const turn = { userText: "更新库存", assistant, taskContract: null, workspacePath, tools, turnsSoFar };
      return (await checked(turn, { askYesOrNo: confirms })).assistant.slice(assistant.length).trim();
    };
    const request = { files: null };
    // With no request in the last turn, the job's start counts: the file was written 2000 ms after
    // it, so the job may have done it.
    expect(await noteBelow(-2000, 1000, null)).toBe("");
    // With a request, the later of job start and previous answer counts. That is the answer, 1000
    // ms before the writing, so the file still passes.
    expect(await noteBelow(-2000, -1000, request)).toBe("");
    const note = `备注：这次没有更改此文件：\`${name}\``;
    // Now the previous answer came 1000 ms after the writing, so the change belongs to what was
    // reported before.
    expect(await noteBelow(-2000, 1000, request)).toBe(note);
    // The job began only after the file was written and cannot have changed it.
    expect(await noteBelow(1000, 2000, null)).toBe(note);
  },
);

it("tells names with blanks from the words around them by the files that are there", async () => {
  const workspacePath = folderForTest("plans ");
  for (const name of ["Summer plan.md", "notes.md"]) writeFileSync(path.join(workspacePath, name), "");
  // The folder holds "Summer plan.md", so the name is taken whole from the sentence, not as
  // "plan.md".
  const assistant = "I've updated Summer plan.md and notes.md.";
  const tools = [bash("cat notes.md")];
  const turn = { userText: "Update both", assistant, taskContract: null, workspacePath, tools };
  expect((await checked(turn, { askYesOrNo: confirms })).assistant.slice(assistant.length).trim()).toMatch(
    /: `Summer plan\.md`, `notes\.md`$/,
  );
});

it("says that a file is missing unless a program may have left it elsewhere, or under another name", async () => {
  const workspacePath = folderForTest("school ");
  const assistant = "I've saved the summary in a Word file of its own: summary.docx";
  const reading = bash('node "$TOVIX_EXTRACT_SCRIPT" --text minutes.docx', "All teachers were there.");
  const noteAfter = async (marks: Record<string, unknown>, ...changed: string[]) => {
    // The mark says that the program could leave files only in the workspace. Then a missing file
    // can be searched for there and reported.
    const tools = [{ ...reading, metadata: { exit: 0, ...marks } }];
    const turn = { userText: "Sum up the minutes", assistant, taskContract: null, workspacePath, tools };
    const fileChanges = changed.map((toolId) => ({ filePath: "letters.zip", toolId }));
    const result = await checked({ ...turn, fileChanges }, { askYesOrNo: confirms });
    return result.assistant.slice(assistant.length).trim();
  };
  const stayed = { [STAYED_IN_WORKSPACE]: true };
  const note = "Note: this file was not found in the workspace: `summary.docx`";
  expect(await noteAfter(stayed)).toBe(note);
  // A change by another call says nothing about this one, so the note stays.
  expect(await noteAfter(stayed, "another call")).toBe(note);
  // This call did write a file, perhaps the summary under another name, so nothing is claimed.
  expect(await noteAfter(stayed, reading.id)).toBe("");
  // Without the mark the program may have saved the file in any place.
  expect(await noteAfter({})).toBe("");
});
