/*
 * Works the dialogs as a user would, with keys and clicks in a page, and compares what the
 * services return. A test starts a dialog without awaiting it, answers it in the page and only
 * then awaits the result. The page is loaded anew before each test, but the folder on disk is
 * shared by the whole run, so what one test creates or changes there is still present for those
 * after it.
 */
import { mkdirSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { folderForFile } from "../../shared/testing/folders.ts";
import { type ServicesBench, startServicesBench } from "./testing/bench.ts";

declare global {
  /** In the page: the keys that its own listeners have heard. */
  var heardKeys: string[];
}

const folder = folderForFile();
const inFolder = (...names: string[]) => path.join(folder, ...names);
let bench: ServicesBench;

beforeAll(async () => {
  // The folders come first because old.txt is written into Archive. Thesis starts out empty, which
  // some tests rely on.
  for (const name of ["Archive", "Thesis"]) mkdirSync(inFolder(name));
  for (const name of ["a.txt", "b.txt", "c.md", ".hidden", "Archive/old.txt"])
    writeFileSync(inFolder(name), "kept");
  bench = await startServicesBench();
});

afterAll(async () => {
  await bench.stop();
});

beforeEach(async () => {
  await bench.load('<button id="opener">Open</button>');
  await bench.page.evaluate(() => {
    // The list starts empty for each test, so a key found in it got past the dialog to the page's
    // own listener.
    globalThis.heardKeys = [];
    addEventListener("keydown", (event) => globalThis.heardKeys.push(event.key));
  });
  // Gives the focus a known place to return to when a dialog closes.
  await bench.page.locator("#opener").focus();
});

const press = async (...keys: string[]) => {
  for (const key of keys) await bench.page.keyboard.press(key);
};
const row = (name: string) => bench.page.getByRole("option", { name });
const button = (name: string) => bench.page.getByRole("button", { name, exact: true });
const focusedId = () => bench.page.evaluate(() => document.activeElement?.id);
const keysOfPage = () => bench.page.evaluate(() => globalThis.heardKeys);

test("a folder is chosen with the keyboard alone, out of the page's hearing", async () => {
  // The promise settles only after the keys below have answered the dialog, so awaiting it here
  // would hang the test.
  const chosen = bench.services.dialogs.open({ files: false, folders: true, defaultPath: folder });
  await row("Thesis").waitFor();
  // Thesis is already on the screen, so a count of 0 means that files are left out, not that the
  // list is still on its way.
  expect(await row("a.txt").count()).toBe(0);
  await press("t", "Enter");
  await bench.page.getByText("This folder is empty.").waitFor();
  await press("Backspace");
  await row("Archive").waitFor();
  // Folders are sorted by name, so Home lands on Archive, and Enter goes into it. Control+Enter
  // then chooses the folder that is open.
  await press("Home", "Enter");
  await bench.page.getByText("You can choose the folder itself").waitFor();
  await press("Control+Enter");

  expect(await chosen).toEqual([inFolder("Archive")]);
  // The result can arrive before the page has closed the dialog, so the focus is polled.
  await expect.poll(focusedId).toBe("opener");
  expect(await keysOfPage()).toEqual([]);
});

test("the newest files stand first on request, below the folders", async () => {
  const [before, later] = [new Date("2026-01-01"), new Date("2026-02-01")];
  // b.txt is the newest, while a.txt and c.md share one time and must fall back to the order of
  // their names.
  for (const [name, time] of [
    ["a.txt", before],
    ["b.txt", later],
    ["c.md", before],
  ] as const)
    utimesSync(inFolder(name), time, time);
  const filters = ["md", "*"].map((ending) => ({ name: ending, extensions: [ending] }));
  // Filter 1 is the second one, "*", so that both the txt and the md files are listed.
  const options = { files: true, folders: false, defaultPath: folder, filters, filter: 1 };
  const chosen = bench.services.dialogs.open(options);
  await row("a.txt").waitFor();
  expect(await bench.page.getByLabel("File type").inputValue()).toBe("*");
  await button("Newest first").click();
  const names = await bench.page.locator("[role=option] .name").allInnerTexts();
  // Only the names of files contain a dot here, so the filter drops the folders, and the next line
  // checks that one of them stands first.
  expect(names.filter((name) => name.includes("."))).toEqual(["b.txt", "a.txt", "c.md"]);
  expect(names[0]).not.toContain(".");
  await button("Newest first").click();
  await press("Escape");
  expect(await chosen).toBeNull();
});

test("Escape closes only the topmost dialog and answers null", async () => {
  const chosen = bench.services.dialogs.open({ files: true, folders: false, defaultPath: folder });
  await row("a.txt").waitFor();
  await button("New folder").click();
  await press("Escape");
  // One dialog is left after the first Escape: the question for the new folder has gone, and the
  // file dialog below it still waits.
  expect(await bench.page.locator("dialog").count()).toBe(1);
  await press("Escape");
  expect(await chosen).toBeNull();
  expect(await keysOfPage()).toEqual([]);
});

test("where files can be chosen too, the folder in which the dialog opens is nobody's choice", async () => {
  const chosen = bench.services.dialogs.open({ files: true, folders: true, defaultPath: folder });
  await row("a.txt").waitFor();
  // The starting folder must be entered or picked by the user to count; going into Thesis is such
  // a step and enables the button.
  expect(await button("Choose").isDisabled()).toBe(true);
  await row("Thesis").dblclick();
  await button("Choose").click();
  expect(await chosen).toEqual([inFolder("Thesis")]);
});

test("several files are chosen as a range or all at once, and a typed path counts without Enter", async () => {
  const options = { files: true, folders: false, multiple: true, defaultPath: folder };
  const range = bench.services.dialogs.open(options);
  await row("a.txt").click();
  await row("c.md").click({ modifiers: ["Shift"] });
  // The page's own opener is called Open as well, so the last match is taken to reach the dialog's
  // button.
  await button("Open").last().click();
  expect(await range).toEqual(["a.txt", "b.txt", "c.md"].map((name) => inFolder(name)));
  // Waits until the old dialog is gone, or the next lookup could find a row of the one that is
  // closing.
  await row("a.txt").waitFor({ state: "detached" });

  const all = bench.services.dialogs.open(options);
  await row("b.txt").click();
  await press("Control+a");
  await button("Open").last().click();
  // Control+a must give the same three files as the range, without the two folders, which cannot
  // be chosen here.
  expect(await all).toEqual(await range);
  await row("a.txt").waitFor({ state: "detached" });

  const typed = bench.services.dialogs.open(options);
  await row("a.txt").waitFor();
  const field = bench.page.getByRole("textbox", { name: "Folder path" });
  await field.fill("no such place");
  await press("Enter");
  await bench.page.getByText("This path does not exist.").waitFor();
  // A relative path counts from the listed folder. The hidden file has no row until it is named,
  // so typing is the way to it.
  await field.fill(".hidden");
  await button("Open").last().click();
  expect(await typed).toEqual([inFolder(".hidden")]);
});

test("a path that is typed before the first folder is listed stays", async () => {
  await bench.page.evaluate(() => {
    const type = () => {
      const field = document
        .querySelector(".shell-dialog")
        ?.shadowRoot?.querySelector<HTMLInputElement>("#path");
      // The observer also fires for changes before the field exists; it keeps watching until the
      // field is found.
      if (!field) return;
      field.value = "Thesis";
      observer.disconnect();
    };
    const observer = new MutationObserver(type);
    observer.observe(document, { childList: true, subtree: true });
  });
  const chosen = bench.services.dialogs.open({ files: false, folders: true, defaultPath: folder });
  await row("Archive").waitFor();
  const field = bench.page.getByRole("textbox", { name: "Folder path" });
  // The listing has arrived by now, and it must not have put its own path over the typed one.
  expect(await field.inputValue()).toBe("Thesis");
  await field.press("Enter");
  await bench.page.getByText("This folder is empty.").waitFor();
  await press("Control+Enter");
  expect(await chosen).toEqual([inFolder("Thesis")]);
});

test("whoever was writing goes on, also after a press on a button", async () => {
  await bench.load('<textarea id="letter">Dear </textarea>');
  const letter = bench.page.locator("#letter");
  await letter.press("End");
  const chosen = bench.services.dialogs.open({ files: true, folders: false, defaultPath: folder });
  await row("a.txt").click();
  await button("Open").last().click();
  await chosen;
  await bench.page.locator("#letter:focus").waitFor();
  await press("A", "n", "n");
  // The textarea held "Dear " with the caret at its end, so three keys typed after the dialog make
  // "Dear Ann" only if focus and caret came back.
  await expect.poll(() => letter.inputValue()).toBe("Dear Ann");
});

test("saving adds the ending and keeps an existing file unless the user says otherwise", async () => {
  const filters = [{ name: "Text", extensions: ["txt"] }];
  // The name "a" becomes "a.txt" through the filter, and that file exists, so the question about
  // replacing must appear.
  const saved = bench.services.dialogs.save({ defaultPath: inFolder("a"), filters });
  await row("a.txt").waitFor();
  await press("Enter");
  await bench.page.getByText("Replace “a.txt”?").waitFor();
  await press("Enter");
  // The first Enter must not replace anything: it dismisses the question and leaves the save
  // dialog open. Replacing takes a Tab to the other button.
  expect(await bench.page.locator("dialog").count()).toBe(1);
  await press("Enter");
  await button("Replace").waitFor();
  await press("Tab", "Enter");
  expect(await saved).toBe(inFolder("a.txt"));

  const elsewhere = bench.services.dialogs.save({ defaultPath: inFolder("new.txt"), filters });
  await row("Thesis").click();
  await button("Open").last().click();
  await button("New folder").click();
  // This leaves D inside Thesis, so tests that need Thesis empty have to run before this one.
  await press("D", "Enter");
  // The prompt disappears once the folder is made; saving earlier could still aim at Thesis
  // itself.
  await bench.page.getByRole("heading", { name: "New folder" }).waitFor({ state: "detached" });
  await button("Save").click();
  expect(await elsewhere).toBe(inFolder("Thesis", "D", "new.txt"));
});

test("a dialog begins where the last file was chosen, also after a restart", async () => {
  const chosen = bench.services.dialogs.open({
    files: true,
    folders: false,
    defaultPath: inFolder("Archive"),
  });
  await row("old.txt").click();
  await button("Open").last().click();
  expect(await chosen).toEqual([inFolder("Archive", "old.txt")]);
  bench.restart();
  // A bare file name resolves against the remembered folder, so seeing old.txt proves that the
  // dialog opened in Archive.
  const saved = bench.services.dialogs.save({ defaultPath: "card.json" });
  await row("old.txt").waitFor();
  await press("Escape");
  expect(await saved).toBeNull();
});

test("a message answers with the caller's index, whatever the order on the screen", async () => {
  const options = { kind: "question" as const, title: "Save?", buttons: ["Save", "Discard", "Cancel"] };
  const ask = async (...keys: string[]) => {
    const answer = bench.services.dialogs.message({ ...options, cancelButton: 2 });
    await button("Discard").waitFor();
    // On the screen the order is Discard, Cancel, Save, while the caller's indexes are 1, 2, 0.
    // Enter gives 0 because Save has the focus, and Tab wraps round from it to Discard, which
    // gives 1.
    expect(
      await bench.page.getByRole("alertdialog", { name: "Save?" }).getByRole("button").allInnerTexts(),
    ).toEqual(["Discard", "Cancel", "Save"]);
    await press(...keys);
    return answer;
  };
  expect(await ask("Enter")).toBe(0);
  expect(await ask("Escape")).toBe(2);
  expect(await ask("Tab", "Enter")).toBe(1);
});

test("an Enter held down since before the question does not answer it", async () => {
  await bench.page.keyboard.down("Enter");
  const answer = bench.services.dialogs.message({
    kind: "warning",
    title: "Delete?",
    buttons: ["Delete", "Keep"],
  });
  await button("Delete").waitFor();
  // A second down without an up is sent as a repeat of the held key, and the question must ignore
  // it.
  await bench.page.keyboard.down("Enter");
  await bench.page.keyboard.up("Enter");
  expect(await button("Delete").count()).toBe(1);
  await button("Keep").click();
  expect(await answer).toBe(1);
});

test("a page script gets no listing and hands in no path without an open dialog", async () => {
  // Each of these calls must name an open dialog first, and "guessed" is the id of none.
  const attempts = ["dialog:list", "dialog:answer", "dialog:create-folder"].map((name) =>
    bench.page.evaluate(
      ([called, target]) =>
        globalThis.callMain(called, ["guessed", target, "x"]).then(() => "served", String),
      [name, folder] as const,
    ),
  );
  for (const outcome of await Promise.all(attempts)) expect(outcome).toContain("No such dialog is open.");
});

test("the dialogs speak the page's language and mirror for Arabic", async () => {
  await bench.load("", "ar");
  const chosen = bench.services.dialogs.open({ files: false, folders: true, defaultPath: folder });
  await bench.page.getByRole("dialog", { name: "اختيار مجلد" }).waitFor();
  const left = async (name: string) => (await button(name).boundingBox())?.x ?? 0;
  // Mirrored, the button that chooses stands to the left of the one that cancels.
  expect(await left("اختيار")).toBeLessThan(await left("إلغاء"));
  await press("Escape");
  expect(await chosen).toBeNull();
});
