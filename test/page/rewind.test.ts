/*
 * Checks that going back in a conversation reaches the page, the stored conversation and what the
 * model is sent, but not a file that the user has written since. The workspace is made a
 * repository before the application starts. One test then says three things, overwrites the file
 * by hand, goes back, and looks at the result at once, after a reload and after a restart.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import {
  makeFolders,
  type RunningApplication,
  removeFolders,
  startApplication,
} from "../bench/application.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";

const folders = makeFolders();
const workspace = path.join(folders.home, "Tovix Workbench");
let gateway: ScriptedGateway;
let app: RunningApplication;

beforeAll(async () => {
  // Only in a repository can the engine keep old contents of files.
  mkdirSync(workspace);
  writeFileSync(path.join(workspace, "plan.txt"), "roses\n");
  // Given with the command, so that the commit does not depend on a git identity set up on the
  // machine.
  const author = ["-c", "user.name=A", "-c", "user.email=a@example.org"];
  for (const command of [
    ["init", "-q"],
    ["add", "."],
    [...author, "commit", "-qm", "Begin"],
  ])
    execFileSync("git", command, { cwd: workspace });
  gateway = await startGateway();
  app = await startApplication({ gatewayUrl: gateway.url, folders });
});
afterAll(async () => {
  // Either may be unset if `beforeAll` has failed half-way. The folders exist since the file was
  // loaded and are removed in any case.
  await app?.stop();
  await gateway?.stop();
  removeFolders(folders);
});

test("going back takes turns from the page, the store and the model, and leaves files as the user has them", async () => {
  const words = () => app.page.locator(".session-messages.is-active .runtime-user-body").allInnerTexts();
  const say = async (text: string, answer: string) => {
    await app.say(text);
    await app.page.getByText(answer).last().waitFor();
    // Without this the next message could fall into a turn that is still running.
    await app.untilTurnEnds();
  };
  const edit = { filePath: path.join(workspace, "plan.txt"), oldString: "roses", newString: "tulips" };
  // Three messages use up five replies: one each for the first two, and for the third a read, an
  // edit and the closing words.
  gateway.reply(
    "Hello.",
    "I will.",
    [{ tool: "read", input: { filePath: edit.filePath } }],
    [{ tool: "edit", input: edit }],
    "Tulips it is.",
  );
  await say("Good morning", "Hello.");
  await say("Remember the roses", "I will.");
  await say("Make it tulips", "Tulips it is.");
  writeFileSync(path.join(workspace, "plan.txt"), "what I wrote myself");

  // Counted from 0, so this is the second answer's button. The second and third turn both go,
  // which leaves "Good morning".
  await app.page.locator(".assistant-rewind-btn").nth(1).click();
  await app.page.locator(".confirm-dialog-confirm").click();
  await expect.poll(words).toEqual(["Good morning"]);
  expect(readFileSync(path.join(workspace, "plan.txt"), "utf8")).toBe("what I wrote myself");

  // The page now has to draw what is stored, not what it still held.
  await app.page.reload();
  await app.page.getByText("Hello.").waitFor();
  expect(await words()).toEqual(["Good morning"]);

  await app.stop();
  app = await startApplication({ gatewayUrl: gateway.url, folders });
  gateway.reply("Good evening.");
  await say("And now?", "Good evening.");
  expect(await words()).toEqual(["Good morning", "And now?"]);
  // The last request shows what the model still knows. "Good morning" must be in it, which proves
  // that the search looks at a real history before the two other words are found missing.
  const known = JSON.stringify(gateway.turns().at(-1)?.body.messages);
  expect(["Good morning", "roses", "tulips"].map((word) => known.includes(word))).toEqual([
    true,
    false,
    false,
  ]);
});
