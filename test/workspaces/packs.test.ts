/*
 * Drives the real application through sharing a workspace as a package, importing that package as
 * a second user, and installing and uninstalling an app. The tests run in order and depend on each
 * other: the first leaves the package at `PACK` and stops its application, the second puts a new
 * one, started in `theirs`, into `app`, and the third goes on in that one. One gateway serves them
 * all. File dialogs are answered by `script`, so the answers are set before the step that asks for
 * them.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { packOf, readTree, writeTree } from "../../src/main/channels/workspace-packs-fixture.ts";
import { makeFolders, type RunningApplication, removeFolders } from "../bench/application.ts";
import { farTime } from "../bench/far-time.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";
import { beginConversation, dropFiles, script, startDesk } from "../page/desk.ts";

const [mine, theirs] = [makeFolders(), makeFolders()];
const PACK = path.join(mine.root, "trip.tovixspace.zip");
const TREE = { "plan.md": "Go north", "data/costs.csv": "train,40" };
const WAIT = { timeout: 60_000 };
const time = farTime();
let gateway: ScriptedGateway;
let app: RunningApplication;

const dialog = () => app.page.locator(".pack-card");
/**
 * `exact` keeps "Import" from matching longer names, and `last` takes the button that comes last
 * in the page where several bear the name.
 */
const press = (name: string) => app.page.getByRole("button", { name, exact: true }).last().click();
const toast = (text: string) => app.page.locator(".toast", { hasText: text }).waitFor(WAIT);

async function activeWorkspace() {
  const { projects, activeProjectId } = await app.client("listProjects");
  const active = projects.find(({ id }) => id === activeProjectId);
  if (!active) throw new Error("No workspace is active.");
  return active;
}

beforeAll(async () => {
  gateway = await startGateway();
  app = await startDesk(gateway, mine);
});
afterAll(async () => {
  // Both may be undefined if `beforeAll` failed, and the folders are removed all the same.
  await app?.stop();
  await gateway?.stop();
  for (const folders of [mine, theirs]) removeFolders(folders);
});

test("a workspace is shared with the skills, characters and tasks that are ticked", async () => {
  const { page } = app;
  await beginConversation(page, "Trip");
  const { id: projectId, path: folder } = await activeWorkspace();
  const sessionId = (await page.locator(".session-messages.is-active").getAttribute("data-session-id")) ?? "";
  writeTree(folder, { ...TREE, ".env": "KEY=1", "Orders/contract.txt": "signed" });
  // Two tasks are made and only one is ticked later, so the import can show that the other stays
  // behind.
  for (const prompt of ["Check the weather", "Check the trains"]) {
    const schedule = { type: "daily", hour: time.hour, minute: 0 } as const;
    await app.client("createScheduledTask", { projectId, sessionId, prompt, schedule });
  }
  const skill = path.join(mine.root, "skill");
  writeTree(skill, {
    "SKILL.md": "See https://rail.example.com",
    "skill.manifest.json": '{"schemaVersion":1,"id":"rail"}',
  });
  script(mine, { dialogs: { open: [[skill]], save: [PACK] } });
  expect(await app.client("importWorkspaceSkill")).toMatchObject({ id: "learned-rail" });
  // This function runs in the page, which cannot see the test's variables, so `sessionId` is
  // handed over as an argument.
  await page.evaluate(async (sessionId) => {
    const { installOfficialCharacter, setSessionCharacterBinding } =
      globalThis.assistantClient.characterWorlds;
    const installed = await installOfficialCharacter("tovix-travel-planner");
    const characterRevisionId = installed.ok ? installed.revisionId : "";
    await setSessionCharacterBinding({
      sessionId,
      expectedBindingVersion: 0,
      mode: "character",
      characterRevisionId,
    });
  }, sessionId);

  await page.getByRole("button", { name: "More actions" }).first().click();
  await page.getByRole("menuitem", { name: "Share" }).click();
  // The `s` flag lets `.` match line breaks, so the three names have to appear in this order
  // anywhere in the dialog.
  await expect.poll(() => dialog().innerText(), WAIT).toMatch(/\.env.*rail\.example\.com.*Travel Planner/s);
  // Four files were written: two from `TREE`, `.env` and the contract. `.env` is named in the
  // dialog but not packed, which gives 3, and unticking the contract gives 2.
  expect(await dialog().innerText()).toContain("Files in the package: 3");
  await page.getByLabel(/Orders.*contract\.txt/).uncheck();
  expect(await dialog().innerText()).toContain("Files in the package: 2");
  await page.getByLabel("Include these skills").check();
  await page.getByLabel("Include these characters").check();
  await page.getByLabel("Check the trains").check();
  await press("Export with skills");
  await toast("The workspace package is saved.");
  await app.stop();
});

test("a colleague sees what it would install, and gets the same files, skills, characters and paused tasks", async () => {
  app = await startDesk(gateway, theirs);
  const { page } = app;
  const hostile = path.join(theirs.root, "hostile.zip");
  writeFileSync(hostile, await packOf({ name: "Gift" }, { "files/a": "", "files/@@/evil": "" }));
  script(theirs, { dialogs: { folder: [[theirs.home], [theirs.home]], open: [[PACK]] } });
  await dropFiles(page, PACK, hostile);
  await expect.poll(() => dialog().innerText(), WAIT).toMatch(/learned-rail.*holds characters/s);
  await page.getByLabel(new RegExp(`Check the trains.*Every day at ${time.text}`)).check();
  await press("Import");
  await toast("is imported");
  await toast("now in your library: 1");
  const library = await page.evaluate(() => globalThis.assistantClient.characterWorlds.listCharacters());
  expect(library).toMatchObject({ characters: [{ displayName: "Tovix · Travel Planner" }] });

  const { id: projectId, path: folder } = await activeWorkspace();
  expect(readTree(folder)).toMatchObject(TREE);
  // `toMatchObject` lets the folder hold more than `TREE`, so the absence of the files left out is
  // checked by itself.
  expect([".env", "Orders"].filter((name) => existsSync(path.join(folder, name)))).toEqual([]);
  // An array must match in length too, so this also fails if "Check the weather" came along.
  expect(await app.client("listScheduledTasks", { projectId })).toMatchObject({
    tasks: [{ prompt: "Check the trains", enabled: false }],
  });
  const sessionId = (await page.locator(".session-messages.is-active").getAttribute("data-session-id")) ?? "";
  expect(await app.client("getSessionSkills", sessionId)).toMatchObject({
    effectiveIds: expect.arrayContaining(["learned-rail"]),
  });

  // The second review waits for the first.
  await expect.poll(() => dialog().innerText(), WAIT).toContain("Gift");
  await press("Import");
  await toast("The pack was refused");
  // A refused package must leave no folder behind, neither under its own name nor under that of
  // its file.
  expect(readdirSync(theirs.home).filter((name) => /Gift|evil/.test(name))).toEqual([]);
  // The scripted `open` answer is used here: the same command that took a skill's folder before
  // now takes the whole package, and answers with a list of `ids` instead of one `id`.
  expect(await app.client("importWorkspaceSkill")).toMatchObject({ ids: ["learned-rail"] });
});

test("an app of the local service is installed, opened and uninstalled from the store", async () => {
  const { page } = app;
  const card = page.locator(".app-card[data-app-id=video-creation]");
  const folder = path.join(theirs.home, "video-creation");
  // Opening the app hides the settings panel, so the way to the store is walked twice.
  const openStore = async () => {
    await page.locator("#settingsBtn").click();
    await page.locator("nav [data-settings-page=apps]").click();
  };
  script(theirs, { dialogs: { folder: [[theirs.home]] } });
  await openStore();
  await card.getByRole("button", { name: "Install" }).click(WAIT);
  await page.locator(".confirm-dialog-confirm").click();
  await toast("is installed in");
  expect(await activeWorkspace()).toMatchObject({ path: folder, workspaceApp: { appId: "video-creation" } });
  expect(readFileSync(path.join(folder, "AGENTS.md"), "utf8")).not.toBe("");
  await card.getByRole("button", { name: "Open" }).click();
  await page.locator("#settingsPanel").waitFor({ state: "hidden" });

  await openStore();
  await card.getByRole("button", { name: "Uninstall" }).click();
  // The question has to name the folder before it is confirmed, since the uninstall deletes it
  // with its contents.
  expect(await page.getByRole("alertdialog").innerText()).toContain(folder);
  await page.locator(".confirm-dialog-confirm").click();
  await toast("is uninstalled");
  expect(existsSync(folder)).toBe(false);
});
