import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { WorkspaceAgreements } from "../policy/index.ts";
import { WorkspaceGate } from "./workspace-gate.ts";

let root: string;
let plugin: string;

beforeEach(() => {
  root = folderForTest();
  plugin = path.join(root, ".opencode", "plugin", "own.js");
  mkdirSync(path.dirname(plugin), { recursive: true });
  writeFileSync(plugin, "1");
});

const REFUSED = { code: "WORKSPACE_NOT_TRUSTED", params: { detail: expect.stringContaining("own.js") } };

const gateWith = (ask: () => Promise<boolean | null>) =>
  new WorkspaceGate(new WorkspaceAgreements(path.join(root, "answers.json")), ask);

test("one question lets the engine in for every conversation, until a file changes", async () => {
  const ask = vi.fn(async () => true);
  const gate = gateWith(ask);
  expect(gate.isOpen(root)).toBe(false);
  // Both calls start before the answer is there, so the second has to find the first one's open
  // question. Otherwise `ask` would be called twice.
  expect(await Promise.all([gate.refuse(root), gate.refuse(root)])).toEqual([null, null]);
  expect(gate.isOpen(root)).toBe(true);
  expect(ask).toHaveBeenCalledTimes(1);
  // The agreement was for the earlier content, so new content under the same name closes the gate
  // again.
  writeFileSync(plugin, "2");
  expect(gate.isOpen(root)).toBe(false);
});

test("a refusal names the files and is kept; no answer asks again", async () => {
  const ask = vi.fn<() => Promise<boolean | null>>(async () => null);
  const gate = gateWith(ask);
  expect(gate.refuseUnasked(root)).toMatchObject({
    code: "WORKSPACE_TRUST_UNASKED",
    message: expect.stringMatching(/own.js. Send a message/),
  });
  // The answer is null here, which is not recorded, so the next call asks a second time and gets
  // false. That one is kept, and the third call refuses without asking: two questions for three
  // calls.
  expect(await gate.refuse(root)).toMatchObject(REFUSED);
  ask.mockResolvedValue(false);
  await gate.refuse(root);
  expect(await gate.refuse(root)).toMatchObject(REFUSED);
  expect(ask).toHaveBeenCalledTimes(2);
});

test("an agreement does not cover what a file became while the question was open", async () => {
  const gate = gateWith(async () => {
    // The write falls between the review that the question was asked about and the one made after
    // the answer. Without that second review the gate would open for content that nobody was
    // shown.
    writeFileSync(plugin, "something else");
    return true;
  });
  expect(await gate.refuse(root)).toMatchObject(REFUSED);
});
