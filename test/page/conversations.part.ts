/*
 * Tests the tree of workspaces and conversations on the shared desk. The first test slows chosen
 * channels so that answers arrive in an awkward order, then checks that heading, tree and messages
 * agree and that the next message goes where the screen says. The second takes one workspace from
 * its making to its deletion, using a real folder whose file must outlive it.
 */
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { beginConversation, rowOf, script } from "./desk.ts";
import { app, folders, gateway } from "./one-desk.ts";

const see = (text: string) =>
  app.page.locator(".session-messages.is-active").getByText(text).last().waitFor();
/** Everything that says which conversation is open. */
const open = async () => ({
  title: await app.page.locator("#projectTitle").innerText(),
  row: await app.page.locator(".session-item.active .session-title").innerText(),
  messages: await app.page.locator(".session-messages.is-active .runtime-user-body").allInnerTexts(),
});

test("of two quick clicks the second counts, and what is on screen gets the next message, however late answers come", async () => {
  const { page } = app;
  for (const title of ["Alpha", "Beta"]) {
    await beginConversation(page, title);
    await page.keyboard.type(`This is ${title}.`);
    await page.keyboard.press("Enter");
    await see("Done.");
    await app.untilTurnEnds();
  }
  await rowOf(page, "New conversation").click();
  // So that the page has to ask for the messages again.
  await page.reload();
  await page.locator("#projectTitle").filter({ hasText: "New conversation" }).waitFor();

  script(folders, { channels: { "session:get-conversation": { delayMs: 1500 } } });
  // The title changes while the messages are still held back for 1.5 seconds, so the session read
  // next is Alpha's.
  await rowOf(page, "Alpha").click();
  await page.locator("#projectTitle").filter({ hasText: "Alpha" }).waitFor();
  const { activeSessionId } = await app.client("getFullState");
  // Asked after the page has asked for Alpha's messages, it is answered after them.
  const late = app.client("getSessionConversation", activeSessionId ?? "", { limit: 1 });
  // Waiting for one more call gives the request above time to be taken up under the slow script
  // before the next line replaces it.
  await app.client("listSessions");
  // This replaces the earlier script as a whole: only switching is slow from here on. With 200 ms
  // for each switch, the second click comes while the first is still being answered.
  script(folders, { channels: { "session:switch": { delayMs: 200 } } });
  await rowOf(page, "New conversation").click();
  await rowOf(page, "Beta").click();
  await see("This is Beta.");
  // By now Alpha's messages have arrived as well, and they must not have displaced Beta's.
  await late;
  expect(await open()).toEqual({ title: "Beta", row: "Beta", messages: ["This is Beta."] });

  gateway.reply("Still Beta.");
  await app.say("And who is this?");
  await see("Still Beta.");
  // Beta's earlier message in the request proves that the new one joined Beta's conversation.
  expect(JSON.stringify(gateway.turns().at(-1)?.body.messages)).toContain("This is Beta.");
});

test("workspaces and conversations are made, renamed, archived and deleted in the tree", async () => {
  const { page } = app;
  const folder = path.join(folders.root, "Garden plans");
  mkdirSync(folder);
  writeFileSync(path.join(folder, "roses.txt"), "Red ones.");
  // "Garden" occurs in the folder's name and in the later title "My Garden", so this locator still
  // finds the group after it is renamed.
  const group = page.locator(".project-group").filter({ hasText: "Garden" });
  const openMenu = async () => {
    await group.locator(".project-header").hover();
    await group.getByRole("button", { name: "More actions" }).click();
  };
  const choose = (entry: string) => page.getByRole("menuitem", { name: entry }).click();
  const answer = async (text: string) => {
    await page.getByRole("dialog").waitFor();
    await page.keyboard.type(text);
    await page.keyboard.press("Enter");
  };

  // One folder dialog is answered, with a list holding this single path.
  script(folders, { dialogs: { folder: [[folder]] } });
  await page.getByRole("button", { name: "Add a workspace" }).click();
  await choose("Add a folder");
  // The text below is typed on the keyboard and goes to whatever has the focus, so the composer
  // must have it first.
  await page.locator("#promptInput:focus").waitFor();
  gateway.reply([{ tool: "read", input: { filePath: "roses.txt" } }], "They are red.");
  await page.keyboard.type("What colour are they?");
  await page.keyboard.press("Enter");
  await see("They are red.");
  // The path given to the tool is relative, so finding the content shows that it was read in the
  // new workspace.
  expect(JSON.stringify(gateway.turns().at(-1)?.body.messages.at(-1))).toContain("Red ones.");
  await app.untilTurnEnds();
  await openMenu();
  await choose("Rename");
  await answer("My Garden");
  await group.getByText("My Garden").waitFor();

  await group.locator(".session-item").click({ button: "right" });
  await choose("Archive");
  await page.getByRole("button", { name: "Archive", exact: true }).click();
  await group.getByText("No conversations yet").waitFor();
  // Also when one comes from elsewhere, no message may go to the files of another workspace.
  await rowOf(page, "New conversation").click();
  await page.locator(".session-item.active").waitFor();
  await openMenu();
  // The workspace has no conversation left after the archiving, so choosing it must close the one
  // open elsewhere.
  await choose("Work here");
  await page.getByText("No conversation is open").waitFor();
  gateway.reply("To the tulips.");
  await app.say("Where does this go?");
  await see("To the tulips.");
  await app.untilTurnEnds();
  // The conversation made by that message is looked for inside the group, which proves that it
  // landed in this workspace.
  await group.locator(".session-item.active").dblclick();
  await answer("Daisies");
  await rowOf(page, "Daisies").waitFor();

  await rowOf(page, "Daisies").click({ button: "right" });
  await choose("Delete");
  await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
  await rowOf(page, "Daisies").waitFor({ state: "detached" });
  await openMenu();
  await choose("Delete");
  await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
  await group.waitFor({ state: "detached" });
  // With the workspace gone, another conversation has to be open again.
  await page.locator(".session-item.active").waitFor();
  // Deleting a workspace removes it from the tree but leaves the user's folder on disk.
  expect(existsSync(path.join(folder, "roses.txt"))).toBe(true);
});
