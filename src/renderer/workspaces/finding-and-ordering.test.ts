/*
 * Drives the workspace tree, the switcher and the version dialog in a browser page, against a main
 * process that the tests script. One bench serves the whole file, while the markup and the tree
 * are set up anew for each test. A test acts as a person would, with keys and mouse, and uses
 * inPage to reach what lies behind: it replaces functions in main.answers, reads the requests from
 * main.calls, and looks into the store. Replies have to be scripted before the click or key that
 * asks for them.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type PageBench, pageRunner, startPageBench } from "../base/testing/bench.ts";

/**
 * A type alone: it tells inPage callbacks what the entry exports, and loads nothing of the page's
 * code into the test process.
 */
type Entry = typeof import("./testing/entry.ts");

const BODY = `<div id="workspaceRow"><button id="workspaceSwitcherBtn"></button><button id="addProjectBtn">+</button></div>
  <nav id="projectTree"></nav>`;

let bench: PageBench;

beforeAll(async () => {
  // This hook has a limit of 60 seconds of its own, in place of the runner's default.
  bench = await startPageBench({ entry: "workspaces/testing/entry.ts" });
}, 60_000);
// If the start failed, bench is still undefined, and a TypeError here would only be added to the
// real error.
afterAll(() => bench?.stop());
beforeEach(async () => {
  // Tests change the order and the scripted answers. The keyboard test ends with thesis in front,
  // yet the drag test counts on review being first again.
  await bench.load(BODY);
  await inPage(async (base) => {
    // Kept on the page's global object because later inPage calls need the same tree, for
    // touchSessionUsage and undoReject.
    globalThis.tree = await base.startTree();
  });
});

/**
 * Takes a function rather than the bench itself, which is not assigned until beforeAll has run.
 */
const inPage = pageRunner<Entry>(() => bench);
/**
 * Reads what is there at this moment and gives an empty list if nothing matches. Where the page
 * needs time, the caller has to poll or wait for something else first.
 */
const texts = (selector: string) => bench.page.locator(selector).allInnerTexts();
const header = (id: string) => bench.page.locator(`.project-header[data-project-id="${id}"]`);
/**
 * Waits until a toast with these words is visible. Two matching toasts at once would make it fail,
 * so the words have to be distinctive.
 */
const toast = (words: string) => bench.page.locator(".toast", { hasText: words }).waitFor();
/**
 * The workspace ids in the order of the document, as one string such as "review,thesis,house".
 */
const order = () =>
  bench.page
    .locator(".project-group")
    .evaluateAll((groups) => groups.map((one) => one.dataset.projectId).join());

test("the switcher finds by keys, follows what runs, and leaves an input method its keys", async () => {
  const { page } = bench;
  await page.keyboard.press("Control+k");
  expect(await texts(".workspace-switcher-card-name")).toEqual(["Quarterly review", "Thesis", "Household"]);
  expect(await texts(".workspace-switcher-session-title")).toHaveLength(3);
  await page.keyboard.type("heat");
  await page.keyboard.press("ArrowUp");
  await inPage((base) => {
    // Changing the status tells nobody, so the listeners are called by hand, as a real change of
    // the runtime would do.
    base.statuses.pumps = { running: true };
    for (const listener of base.runtimeListeners) listener();
  });
  expect(await texts(".is-keyboard-active [data-status]")).toEqual(["Working"]);
  // While an input method is composing, Enter confirms its text. It must not choose the active
  // row, hence no switchSession call may follow.
  await page.getByRole("searchbox").dispatchEvent("keydown", { key: "Enter", isComposing: true });
  expect(await inPage((base) => base.main.calls.some(([name]) => name === "switchSession"))).toBe(false);

  await page.keyboard.press("Enter");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  // The second value shows that no runtime listener is left once the dialog has closed.
  expect(await inPage((base) => [base.store.get("activeSessionId"), base.runtimeListeners.size])).toEqual([
    "pumps",
    0,
  ]);
});

test("the switcher stays open when its target is gone, and opens a workspace without conversations", async () => {
  const { page } = bench;
  await page.locator("#workspaceSwitcherBtn").click();
  await inPage(({ main }) => {
    // Takes thesis out of the main process only. The page still shows its card, so the click below
    // asks for something that no longer exists.
    main.state.projects.splice(1, 1);
    main.answers.switchSession = () => ({ ok: false, error: "NOT_FOUND" });
    // Object.assign returns the state, which is truthy, so this one expression both makes the
    // workspace active and answers ok: true.
    main.answers.switchProject = (id = "") => ({
      ok: Boolean(Object.assign(main.state, { activeProjectId: id })),
    });
  });
  await page.locator('[data-target-key="workspace:thesis"]').click();
  await toast("no longer there");
  // Read once, without polling: the list must already be without Thesis when the toast is up.
  expect(await texts(".workspace-switcher-card-name")).toEqual(["Quarterly review", "Household"]);
  for (const key of ["ArrowDown", "ArrowDown", "Enter"]) await page.keyboard.press(key);
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(await inPage((base) => base.store.get("activeProjectId"))).toBe("house");
});

test("keys move a workspace, which can be undone; an order that is not stored goes back", async () => {
  const { page } = bench;
  await header("review").locator(".project-header-main").focus();
  // Starting from review,thesis,house, two presses bring review to the end, and the third finds no
  // place further down. The focus is set only once, so it has to stay on the row through each
  // redraw.
  for (const expected of ["thesis,review,house", "thesis,house,review", "thesis,house,review"]) {
    await page.keyboard.press("Alt+ArrowDown");
    await expect.poll(order).toBe(expected);
  }
  await page.getByRole("button", { name: "Undo" }).click();
  // Undo takes back the last real move alone: thesis,house,review becomes thesis,review,house. The
  // press that moved nothing does not count as a step.
  await expect.poll(order).toBe("thesis,review,house");

  await inPage(({ main }) => {
    // The request itself rejects, which is another path than an answer with ok: false.
    main.answers.reorderProjects = () => Promise.reject(new Error("no connection"));
  });
  await header("house").getByRole("button", { name: "More actions" }).click();
  await page.getByRole("menuitem", { name: "Move to the top" }).click();
  await toast("could not be saved");
  expect(await order()).toBe("thesis,review,house");
});

test("a drag outlives a redraw and ends anywhere; Escape and a press without a move change nothing", async () => {
  const { page } = bench;
  // Waits for the marker with the pointer held still, so the drag has begun before a test moves or
  // releases anything.
  const press = async (id: string, part: string) => {
    await header(id).locator(part).hover();
    await page.mouse.down();
    await page.locator(".workspace-order-marker").waitFor();
  };
  await press("thesis", ".workspace-drag-handle");
  await page.mouse.up();
  await press("house", ".workspace-drag-handle");
  await page.mouse.move(20, 1);
  // Escape comes while the button is still down, so the release after it must not drop the row.
  // The order is checked once for this drag and for the press without a move.
  await page.keyboard.press("Escape");
  await page.mouse.up();
  expect(await order()).toBe("review,thesis,house");

  await press("review", ".project-header-main");
  await page.mouse.move(500, 630);
  // Makes the tree redraw in the middle of the drag. The release after it, at a point away from
  // the row, still has to put review last.
  await inPage(() => globalThis.tree.touchSessionUsage("empty"));
  await page.mouse.up();
  await expect.poll(order).toBe("thesis,house,review");
  // The moved group is still unfolded after the drop, with its four conversations in sight.
  expect(await texts('[data-project-id="review"] .session-title:visible')).toHaveLength(4);
  expect(await page.locator(".workspace-ordering, .is-dragging, .workspace-order-marker").count()).toBe(0);
});

test("the switcher leads to what was said", async () => {
  const { page } = bench;
  await inPage(({ main }) => {
    const hit = { sessionId: "slides", turnId: "t1", createdAt: 1, line: "…the Northharbour tariff rises" };
    // Two hits with the same line, but only one row is expected: the one in the conversation
    // "archived" is left out.
    main.answers.searchSaid = () => ({ hits: [hit, { ...hit, sessionId: "archived" }] });
  });
  await page.keyboard.press("Control+k");
  await page.keyboard.type("northharbour");
  await expect.poll(() => texts(".workspace-switcher-said")).toEqual(["…the Northharbour tariff rises"]);
  // The query was typed in lower case, and the mark keeps the spelling of the text that was found.
  expect(await texts(".workspace-switcher-said mark")).toEqual(["Northharbour"]);
  await page.locator(".workspace-switcher-said").click();
  const shown = () => inPage(({ main }) => main.calls.filter(([name]) => name === "showSaid").length);
  await expect.poll(shown).toBe(1);
});

test("the version dialog tells what is unsaved, asks before a restore, and says why something is refused", async () => {
  const { page } = bench;
  await inPage(({ main: { answers } }) => {
    const latest = { id: "local-5-0a1b2c3d", timestamp: 1_800_000_000_000, reason: "task" };
    // Four files, of which the dialog names three and then puts "…"; the number in brackets is 4.
    const unprotectedFiles = ["a", "b", "c", "d"].map((path) => ({ path }));
    answers.getProjectVersionStatus = () => ({
      ok: true,
      mode: "local",
      latest,
      unprotectedFiles,
      unprotectedCount: 4,
      leftOut: ["film.mp4"],
    });
    // Twelve more versions make the list long, so that comparing the last one opens its files
    // below what is in sight.
    const others = Array.from({ length: 12 }, (_, index) => ({ ...latest, id: `local-4-${index}` }));
    const lost = { id: "5f0a1b2c3d", timestamp: latest.timestamp, subject: "Content that was lost" };
    const versions = [{ ...lost, files: ["shifts.xlsx"] }, latest, ...others];
    answers.getProjectVersionHistory = () => ({ ok: true, versions });
    const files = [
      { path: "plan.md", kind: "modified" },
      { path: "later.md", kind: "deleted" },
    ];
    // One path and 119 numbered ones make 120, the same as counts.deleted; the last is
    // own/118.xlsx. The files list above holds just two of the 122 changes.
    const removed = ["later.md", ...Array.from({ length: 119 }, (_, index) => `own/${index}.xlsx`)];
    const counts = { added: 0, modified: 2, deleted: 120 };
    answers.getProjectVersionPreview = () => ({
      ...{ ok: true, counts, files, removed, total: 122 },
      stays: ["all.csv"],
    });
    answers.compareProjectVersionFile = () => ({
      ok: true,
      diff: [{ type: "add", content: "then" }],
      changes: [],
    });
    answers.restoreProjectVersion = () => ({ ok: false, error: "WORKSPACE_BUSY" });
    const params = { maxFiles: 100_000 };
    answers.saveProjectVersion = () => ({ ok: false, error: "VERSION_SNAPSHOT_LIMIT_REACHED", params });
  });
  await header("thesis").locator(".workspace-version-entry").click();
  await page.getByText(/\(4\): .a., .b., .c., …/).waitFor();
  await page.getByText(/\(1\): .film.mp4/).waitFor();
  const [row] = await texts(".workspace-version-row-info");
  expect(row).toMatch(/shifts\.xlsx[\s\S]+Before its content was lost · /);
  await page.locator(".workspace-version-compare").last().click();
  const file = page.getByRole("button", { name: "plan.md", exact: true });
  await file.waitFor();
  await page
    .getByText("Too large for that version or not readable then, so left as it is now: all.csv")
    .waitFor();
  // Playwright would scroll to it by itself.
  const isInSight = () =>
    file.evaluate((button) => {
      const list = button.closest(".workspace-version-history")?.getBoundingClientRect();
      return button.getBoundingClientRect().bottom <= (list?.bottom ?? 0);
    });
  await expect.poll(isInSight).toBe(true);
  await file.click();
  await page.getByText("+ then").waitFor();
  await page.getByRole("button", { name: "Remove: later.md" }).click();
  await page.getByRole("alertdialog").getByText("“later.md” was not there on").waitFor();
  // Closes the question alone: the dialog beneath has to stay, as its save button is pressed next.
  await page.keyboard.press("Escape");
  await page.locator(".workspace-version-save").click();
  await toast("100000");
  await inPage(({ main: { answers } }) => {
    // The id is that of the latest version, which tells the page that saving found nothing new.
    answers.saveProjectVersion = () => ({ ok: true, version: { id: "local-5-0a1b2c3d" } });
  });
  await page.locator(".workspace-version-save").click();
  await toast("already in the latest version");

  await page.locator(".workspace-version-restore").last().click();
  // Whoever agrees sees every file that goes, apart from those that stay.
  expect(await page.getByRole("alertdialog").innerText()).toMatch(
    /Removed, .*: 120\s+To get .*“After a restore”\.\s+.later\.md.\s[\s\S]*own\/118\.xlsx.\s+Changed: 2\s+.plan\.md.\s+More files: 1\s/,
  );
  expect(await page.getByRole("alertdialog").innerText()).toContain("left as it is now: all.csv");
  await page.keyboard.press("Escape");
  // Escape at the question has to count as a no, so no restore may have been requested.
  expect(await inPage(({ main }) => main.calls.some(([name]) => name === "restoreProjectVersion"))).toBe(
    false,
  );
  await page.locator(".workspace-version-restore").last().click();
  await page.locator(".confirm-dialog-confirm").click();
  await toast("Work is going on");
  await inPage(({ main: { answers } }) => {
    answers.restoreProjectVersion = () => ({
      ...{ ok: true, inUse: ["data.db"], changedSince: [] },
      ...{ stays: ["all.csv"], keptBeside: ["sums (2).csv"] },
    });
  });
  await page.locator(".workspace-version-restore").last().click();
  await page.locator(".confirm-dialog-confirm").click();
  await toast("a running job, and left as it is: data.db");
  await toast("left as it is now: all.csv");
  await toast("what was there now stands beside it: sums (2).csv");
  // It names a file of this workspace.
  const isToldElsewhereAndBack = await inPage(({ store }) => {
    // The toast belongs to its workspace: it has no height while another one is active, and shows
    // again on the return.
    const here = store.get("activeProjectId");
    return ["elsewhere", here].map((workspace) => {
      store.set("activeProjectId", workspace);
      const toasts = [...document.querySelectorAll<HTMLElement>(".toast")];
      return toasts.some((one) => one.textContent?.includes("data.db") && one.offsetHeight > 0);
    });
  });
  expect(isToldElsewhereAndBack).toEqual([false, true]);
  await page.keyboard.press("Escape");
  expect(await page.getByRole("dialog").count()).toBe(0);
});

test("a rejection is undone with the version that it began with, and offered again where another try may help", async () => {
  const undo = (error = "") =>
    inPage(async ({ main }, error: string) => {
      const left = { inUse: [], changedSince: ["plan.md"], stays: [], keptBeside: [] };
      // An empty error stands for success, so undo() without an argument answers ok: true.
      main.answers.undoReject = () => ({ ok: !error, error, ...left });
      const places = ["/home/thesis/plan.md", "/home/thesis/parts/one.md"];
      return (await globalThis.tree.undoReject("pumps", places, "abcdef0")).ok;
    }, error);
  expect(await undo("WORKSPACE_BUSY")).toBe(false);
  await toast("Work is going on");
  expect(await undo()).toBe(true);
  await toast("Edited since, and left as it is: plan.md");
  // Counts as settled although the main process refused, unlike WORKSPACE_BUSY above, where a
  // later try may succeed.
  expect(await undo("FILE_CHANGED_SINCE")).toBe(true);
  const calls = await inPage(({ main }) => main.calls.filter(([name]) => name === "undoReject"));
  // The last two arguments are the version and the places, now relative to the workspace:
  // /home/thesis/parts/one.md has become parts/one.md.
  expect(calls[0]?.slice(-2)).toEqual(["abcdef0", ["plan.md", "parts/one.md"]]);
});
