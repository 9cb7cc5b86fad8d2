/*
 * Drives the list of changed files in a loaded page and checks what the user sees of it, and what
 * the page asks of the main process. One bench serves all tests, and before each the page is
 * loaded anew, with turn t1 of conversation a running and one write call in it. A test pushes file
 * diffs, replaces answers under `base.main.answers` where the outcome matters, clicks, and then
 * reads texts and `bench.calls`. Answers have to be in place before the click or event that asks
 * for them. Much of this settles later than the click, so such expectations are polled.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import type { FileDiff } from "../../../shared/channels/index.ts";
import { type PageBench, pageRunner, startPageBench } from "../../base/testing/bench.ts";

/**
 * A type import alone: it checks the callbacks of `inPage` against the entry module without
 * loading that module into the test process.
 */
type Entry = typeof import("../../conversation/wiring/testing/entry.ts");

let bench: PageBench;

beforeAll(async () => {
  bench = await startPageBench({ entry: "conversation/wiring/testing/entry.ts" });
}, 60_000);
// If the bench failed to start, `bench` is still undefined, and the optional call keeps a second
// error from covering the first.
afterAll(() => bench?.stop());
beforeEach(async () => {
  await bench.load(`<div id="sessionMessagesStack"></div><section id="diffPanel" hidden></section>`);
  await inPage(async (base) => {
    await base.startPage();
    await base.refreshState();
    base.pushEvents("a", "t1", ["turn.started"], ["tool.started", { id: "write", name: "write" }]);
  });
  // Diffs carry the tool id "write" unless told otherwise, so the row of this call has to stand
  // before a test looks for lines under it.
  await bench.page.locator(".assistant-tool-row").waitFor();
});

/**
 * The bench is passed as a function because it is not assigned until `beforeAll` has run. The hook
 * above may name `inPage` before this line, since it runs after the whole module has been
 * evaluated.
 */
const inPage = pageRunner<Entry>(() => bench);

const line = { type: "add", content: "const a = 1;" } as const;
/**
 * The default is 41 added lines, one more than `INLINE_DIFF_LINES`, so the same diff is cut in the
 * row of its call and complete in the panel. The path follows from the name, and `more` comes
 * last, so a test can set a path that differs from it.
 */
function diffOf(fileName: string, more: Partial<FileDiff> = {}): FileDiff {
  return {
    sessionId: "a",
    turnId: "t1",
    toolId: "write",
    filePath: `/ws/${fileName}`,
    fileName,
    status: "modified",
    diff: Array.from({ length: 41 }, () => line),
    originalContent: "",
    stats: { adds: 41, dels: 0 },
    ...more,
  };
}
const change = (fileName: string, more?: Partial<FileDiff>): Promise<void> =>
  bench.push("onFileDiff", diffOf(fileName, more));
/** Without the marks that keep names apart where Arabic stands beside them. */
const textsOf = async (selector: string) =>
  (await bench.page.locator(selector).allInnerTexts()).map((text) => text.replace(/[\u2068\u2069]/g, ""));
const shownFiles = () => textsOf(".diff-file-label");
/**
 * Gives an empty string while no question is shown, so it can be polled before the card is there.
 */
const question = async () => (await textsOf(".name-prompt-card")).join();
/**
 * `exact` keeps "Reject" from matching "Reject all" too. Where several files have the same button,
 * the first one on the page is pressed.
 */
const press = (name: string) => bench.page.getByRole("button", { name, exact: true }).first().click();

test("what was up for review when the application ended still is", async () => {
  // The diffs go in as an argument, since the callback runs in the page and not in the scope of
  // the test.
  await inPage(
    (base, left: FileDiff[]) => {
      base.main.answers.openChanges = () => ({ ok: true, changes: left });
      base.store.set("activeSessionId", "b");
    },
    ["plan.md", "budget.csv"].map((name) => diffOf(name)),
  );
  await bench.page.locator("#diffToggleBtn").click();
  await expect.poll(shownFiles).toEqual(["/ws/plan.md", "/ws/budget.csv"]);

  // Whoever comes back from a commit has the list looked through, and nothing listed anew.
  await press("Accept");
  // Counted before the focus event, so that the poll waits for the one request which that event
  // causes. The answer still holds both files, and plan.md must stay away although it is listed
  // there again.
  const asked = (await bench.calls("openChanges")).length;
  await inPage(() => dispatchEvent(new Event("focus")));
  await expect.poll(async () => (await bench.calls("openChanges")).length).toBe(asked + 1);
  await bench.settle();
  expect(await shownFiles()).toEqual(["/ws/budget.csv"]);
});

test("a moved file is one file, accepted and taken back as a whole", async () => {
  // With the same content as a.jpg, and thrown away.
  await change("double.jpg", { status: "deleted", movedTo: "/ws/2024/a.jpg" });
  // One move arrives as two diffs: the old path as deleted with `movedTo`, and the new path as
  // added with `movedFrom`. The file name is the same in both.
  for (const name of ["a.jpg", "b.jpg"]) {
    const moved = `/ws/2024/${name}`;
    await change(name, { status: "deleted", movedTo: moved });
    await change(name, { status: "added", filePath: moved, movedFrom: `/ws/${name}` });
  }
  await bench.page.locator("#diffToggleBtn").click();
  // double.jpg names the same target as a.jpg, but the file at that target says it came from
  // /ws/a.jpg. So double.jpg keeps a line of its own as deleted, and five diffs make three lines.
  expect(await shownFiles()).toEqual(["/ws/double.jpg", "/ws/2024/a.jpg", "/ws/2024/b.jpg"]);
  const states = () => textsOf(".diff-file-status");
  expect(await states()).toEqual(["Deleted", "Moved from /ws/a.jpg", "Moved from /ws/b.jpg"]);
  await bench.page.locator(".diff-accept-btn").nth(1).click();
  expect(await states()).toEqual(["Deleted", "Moved from /ws/b.jpg"]);
  // One click, two calls: the move consists of two changes, and both have to be settled.
  await expect.poll(() => bench.calls("acceptChange")).toHaveLength(2);
});

test("a file that a later turn moved on or deleted stands nowhere that it has left", async () => {
  await inPage((base) => base.pushEvents("a", "t1", ["turn.completed"]));
  // Turn t1 moves a to b and c to d, then t2 moves b on to e. The path is built from the name
  // here, so both ends lie directly in /ws.
  for (const [turnId, from, to] of [
    ["t1", "a.jpg", "b.jpg"],
    ["t1", "c.jpg", "d.jpg"],
    ["t2", "b.jpg", "e.jpg"],
  ] as const) {
    await change(from, { turnId, status: "deleted", movedTo: `/ws/${to}` });
    await change(to, { turnId, status: "added", movedFrom: `/ws/${from}` });
  }
  await change("d.jpg", { turnId: "t2", status: "deleted" });
  await bench.page.locator("#diffToggleBtn").click();
  // The first two lines of a header are the path and the status. The two files of t2 come first.
  // c.jpg is left as a plain deletion, since d.jpg is gone, and a.jpg and b.jpg have no line at
  // all.
  const shown = await textsOf(".diff-file-header");
  expect(shown.map((text) => text.split("\n").slice(0, 2).join(" "))).toEqual([
    "/ws/d.jpg Deleted",
    "/ws/e.jpg Moved from /ws/b.jpg",
    "/ws/c.jpg Deleted",
  ]);
});

test("a task that was tried again is one, goes back as one and keeps its name, and what began by itself gets none", async () => {
  await change("first.xlsx", { status: "added" });
  // The turn "again" points back to t1 as its first turn and so belongs to the same request.
  // "woken" has no such link and is a task by itself.
  for (const turnId of ["woken", "again"])
    await change(`${turnId}.xlsx`, {
      ...{ turnId, status: "added" },
      ...(turnId === "again" && { firstTurnId: "t1" }),
    });
  // "woken" has an answer but no user message. The request before it, "cut my film", belongs to t0
  // and must not be taken for its name.
  await inPage(({ pushEvents, runtimeStore }) => {
    pushEvents("a", "t1", ["turn.completed"]);
    runtimeStore.getRuntimeSession("a").committedMessages = [
      { role: "user", turnId: "t0", content: "cut my film" },
      { role: "assistant", turnId: "t0", content: "It runs." },
      { role: "assistant", turnId: "woken", content: "It is cut." },
      { role: "user", turnId: "t1", content: "make a table" },
      { role: "assistant", turnId: "again", content: "Here it is." },
    ];
  });
  await bench.page.locator("#diffToggleBtn").click();
  expect(await textsOf(".diff-task-name")).toEqual(["“make a table”", "another task of this conversation"]);
  await inPage(({ main }) => {
    main.answers.foreseeReject = (_sessionId: string, filePaths: string[]) => ({
      ok: true,
      results: filePaths.map((filePath) => ({ filePath, ok: true, became: "removed" })),
    });
  });
  await press("Reject all");
  await expect
    .poll(question)
    .toContain(
      "created in “make a table”, another task of this conversation:\nfirst.xlsx, woken.xlsx, again.xlsx",
    );
  await press("Cancel");
  // Several tasks have this button, and the first one belongs to "make a table", which stands on
  // top.
  await press("Reject these");
  await bench.page.locator(".confirm-dialog-confirm").click();
  // Both attempts go back in one call under t1, the turn that first asked, and woken.xlsx is not
  // among them.
  const both = ["/ws/first.xlsx", "/ws/again.xlsx"];
  await expect.poll(() => bench.calls("rejectChanges")).toEqual([["a", both, "t1"]]);
});

test("one task's work goes back without that of others, and what it moved into a folder is one line", async () => {
  await change("letters.xlsx", { turnId: "t0", status: "added" });
  const photos = ["a", "b", "c", "d", "e"].map((name) => `${name}.jpg`);
  // Indexes 0 to 3 go to 2019 and index 4 to 2020. Four files make a folder line, while the single
  // e.jpg keeps its own.
  for (const [index, name] of photos.entries()) {
    const moved = `/ws/${index < 4 ? 2019 : 2020}/${name}`;
    await change(name, { status: "deleted", movedTo: moved });
    await change(name, { status: "added", filePath: moved, movedFrom: `/ws/${name}` });
  }
  await inPage(({ pushEvents, runtimeStore }) => {
    pushEvents("a", "t1", ["turn.completed"]);
    // The first request has 54 characters without a space after the file name, so its heading has
    // to be cut in the middle of them.
    runtimeStore.getRuntimeSession("a").committedMessages = [
      { role: "user", turnId: "t0", content: `letters.xlsx ${"要发给合作方".repeat(9)}` },
      { role: "user", turnId: "t1", content: "sort my photos" },
    ];
  });
  await bench.page.locator("#diffToggleBtn").click();
  // The same turn and file as at the start, so this replaces the earlier change. Being pushed last
  // must not lift the older task above the photos.
  await change("letters.xlsx", { turnId: "t0", status: "added" });
  expect(await textsOf(".diff-task-name")).toEqual([
    "“sort my photos”",
    expect.stringMatching(/^“letters.xlsx 要发给合作方.*…”$/),
  ]);
  expect(await shownFiles()).toEqual(["/ws/2019/", "/ws/2020/e.jpg", "/ws/letters.xlsx"]);
  await bench.page.getByRole("button", { name: /2019/ }).click();
  // The list is drawn anew with each change.
  await change("letters.xlsx", { turnId: "t0", status: "added" });
  // Three lines as before, plus the four files of the unfolded folder. Had the redraw folded it
  // again, there would be three.
  expect(await shownFiles()).toHaveLength(7);

  await press("Reject these");
  await expect.poll(question).toContain("sort my photos");
  // The question counts the folder's files, whether or not the list has it unfolded, and names the
  // lone file by its path.
  expect(await question()).toMatch(/2019\/ \(Files moved here: 4\), \/ws\/2020\/e\.jpg/);
  // What only moves back loses nothing, and no version need have it.
  expect(await question()).not.toContain("Versions");
  await bench.page.locator(".confirm-dialog-confirm").click();
  // The new places alone are sent. The old paths, which came as deletions of their own, are not in
  // the call.
  const files = photos.map((name, index) => `/ws/${index < 4 ? 2019 : 2020}/${name}`);
  await expect.poll(() => bench.calls("rejectChanges")).toEqual([["a", files, "t1"]]);
});

test("the newest task stands first, also where it has changed a file of the first one", async () => {
  await change("report.xlsx", { turnId: "t0", status: "added" });
  await change("list.xlsx", { status: "added" });
  // report.xlsx now belongs to t0 and t2. It gets one line, placed by its latest change, and so
  // stands above the file of t1.
  await change("report.xlsx", { turnId: "t2" });
  await inPage(({ pushEvents }) => pushEvents("a", "t1", ["turn.completed"]));
  await bench.page.locator("#diffToggleBtn").click();
  expect(await shownFiles()).toEqual(["/ws/report.xlsx", "/ws/list.xlsx"]);
});

test("a stopped turn tells of the files that its commands have changed, though they are found later", async () => {
  await inPage(({ pushEvents }) =>
    pushEvents("a", "t1", ["turn.interrupted", { record: { turnId: "t1", terminal: "turn.interrupted" } }]),
  );
  // The diff comes after the interruption, so the message has to take in what was found later. The
  // count of 1 also rules out a second message beside the first.
  await change("a.jpg");
  const told = bench.page.getByText("1 file was changed before the stop");
  await expect.poll(() => told.count()).toBe(1);
});

test("the user is asked before a file goes back that they may have changed themselves", async () => {
  await change("budget.csv", { userWork: "perhaps" });
  await bench.page.locator("#diffToggleBtn").click();
  await press("Reject");
  await expect.poll(question).toContain("something that you saved there");
  // Nothing may have been sent while the question is still open. The same check after the
  // confirmation shows one call.
  expect(await bench.calls("rejectChanges")).toEqual([]);
  await bench.page.locator(".confirm-dialog-confirm").click();
  await expect.poll(() => bench.calls("rejectChanges")).toEqual([["a", ["/ws/budget.csv"], "t1"]]);
});

test("what the user may have saved while a command ran stands apart, and rejecting all does not mean it", async () => {
  // These three count as changed meanwhile, and notes.md below is the one file that counts as
  // changed by the turn itself.
  for (const name of ["report.xlsx", "plan.xlsx", "budget.xlsx"]) await change(name, { userWork: "unclear" });
  await change("notes.md");
  await bench.page.getByText("1 file changed · 3 files changed meanwhile").waitFor();
  // By now it is known to be the command's.
  await change("report.xlsx");
  // This belongs to t0, so it leaves the count of t1 alone, yet it makes part of the waiting work
  // on notes.md unclear.
  await change("notes.md", { turnId: "t0", userWork: "unclear" });
  await inPage(({ pushEvents }) =>
    pushEvents("a", "t1", ["turn.completed", { record: { turnId: "t1", terminal: "turn.completed" } }]),
  );
  // Of t1, notes.md and report.xlsx are now plainly changed, and plan.xlsx and budget.xlsx are
  // still unclear, hence 2 and 2.
  const told = bench.page.getByText(
    "2 files changed · 2 files changed meanwhile, perhaps by you or another task",
  );
  await expect.poll(() => told.count()).toBe(1);
  await press("Reject all");
  await expect
    .poll(question)
    .toContain("by you or another task, and left as it is:\nplan.xlsx, budget.xlsx, notes.md");
  await bench.page.locator(".confirm-dialog-confirm").click();
  // notes.md stays behind too, because of the unclear change in t0, although its change in t1 is
  // plain. "Reject all" names no turn, so the last argument is null.
  await expect.poll(() => bench.calls("rejectChanges")).toEqual([["a", ["/ws/report.xlsx"], null]]);

  await bench.page.locator("#diffToggleBtn").click();
  // Unlike "Reject all", the button of a task does include unclear files, which is why this
  // question warns of saved work instead of listing what is left.
  await press("Reject these");
  await expect.poll(question).toContain("something that you saved there");
  expect(await question()).toContain("Only some files of one task go back");
  // With report.xlsx gone, every file left has an unclear change, so "Reject all" has nothing to
  // take and is hidden.
  await change("report.xlsx", { isUndone: true });
  await expect.poll(() => bench.page.locator("#diffRejectAllBtn").isVisible()).toBe(false);
});

test("one file of a task does not go back unasked where more of that task stays", async () => {
  await change("scanner.ts");
  for (const name of ["pallet.ts", "depot.ts"]) await change(name, { userWork: "unclear" });
  // The button can be reached while the list is still folded. scanner.ts is the one file it would
  // take, and nothing about that file itself is in doubt: the question comes from the two files
  // that stay.
  await press("Reject all");
  await expect.poll(question).toContain("left as it is:\npallet.ts, depot.ts");
  expect(await question()).toContain("Only some files of one task go back");
  expect(await bench.calls("rejectChanges")).toEqual([]);
});

test("outside of the workspace, only what was moved has a button that takes it back, and nothing offers a version of it", async () => {
  const photo = {
    filePath: "/photos/Old/lake.jpg",
    movedFrom: "/photos/lake.jpg",
    outside: "moved" as const,
  };
  // A file outside that was changed in place can be accepted and nothing more. Neither its own
  // line nor the top of the panel offers to reject.
  await change("prices.xlsx", { filePath: "/desk/prices.xlsx", outside: "changed" });
  await bench.page.locator("#diffToggleBtn").click();
  const buttons = () => textsOf("#diffPanel .btn:not([hidden])");
  expect(await buttons()).toEqual(["Accept all", "Accept"]);
  expect(await textsOf(".diff-file-reason")).toEqual([expect.stringContaining("ask the assistant")]);
  await change("lake.jpg", { ...photo, status: "added" });
  // The moved photo brings back "Reject all" and has its own "Reject", while the line of
  // prices.xlsx still has "Accept" alone.
  await expect.poll(buttons).toEqual(["Reject all", "Accept all", "Accept", "Reject", "Accept"]);
  await press("Reject");
  await expect.poll(() => textsOf(".toast-msg")).toEqual(["Files moved back to where they were: 1"]);
  // Checked after the message has come, since a missing button would prove nothing before that.
  expect(await bench.page.getByRole("button", { name: "Undo", exact: true }).count()).toBe(0);
});

test("of a file that is too large for a version nothing is said to stay in one", async () => {
  await change("all.csv", { leftAt: 1 });
  await bench.page.locator("#diffToggleBtn").click();
  await press("Reject");
  // The message has to point to the assistant in place of a version, and waiting for it makes the
  // count of "Undo" below meaningful.
  await expect.poll(() => textsOf(".toast-msg")).toEqual([expect.stringContaining("ask the assistant soon")]);
  expect(await bench.page.getByRole("button", { name: "Undo", exact: true }).count()).toBe(0);
});

test("Undo asks for all places of a file that two attempts have moved, and for none that no version has", async () => {
  // Two attempts at the request of t0 move one file from a to b and from b to c. Both carry
  // `firstTurnId`, so they are one task.
  for (const [turnId, from, to] of [
    ["t0", "a.jpg", "b.jpg"],
    ["t1", "b.jpg", "c.jpg"],
  ] as const) {
    const attempt = { turnId, firstTurnId: "t0" };
    await change(from, { ...attempt, status: "deleted", movedTo: `/ws/${to}` });
    await change(to, { ...attempt, status: "added", movedFrom: `/ws/${from}` });
  }
  await change("build.log", { firstTurnId: "t0" });
  await inPage(({ main }) => {
    // All files go back, but build.log is marked as unkept, so no version holds what it contained.
    main.answers.rejectChanges = (_sessionId: string, filePaths: string[]) => ({
      ...{ ok: true, revision: "abcdef0" },
      results: filePaths.map((filePath) => ({ filePath, ok: true, isUnkept: filePath === "/ws/build.log" })),
    });
  });
  await press("Reject all");
  await bench.page.locator(".confirm-dialog-confirm").click();
  await press("Undo");
  expect(await textsOf(".toast-msg")).toEqual([expect.stringContaining("build.log. No version has")]);
  // The undo request can be read from the body as JSON: the conversation, the paths from the
  // latest place back to the first, and the revision that the rejection returned. build.log is not
  // among them, since there is no version to restore it from.
  expect(await bench.page.locator("body").getAttribute("data-undone")).toBe(
    '["a",["/ws/c.jpg","/ws/b.jpg","/ws/a.jpg"],"abcdef0"]',
  );
});

test("the user is asked before a new file is removed", async () => {
  await inPage(({ main }) => {
    main.answers.foreseeReject = () => ({
      ok: true,
      results: [{ filePath: "/ws/letter.docx", ok: true, became: "removed" }],
    });
  });
  await change("letter.docx", { status: "added" });
  await bench.page.locator("#diffToggleBtn").click();
  await press("Reject");
  await expect.poll(question).toContain("letter.docx");
  // Rejecting a single file sends nothing before the user has answered, once the forecast says
  // that it would be removed.
  expect(await bench.calls("rejectChanges")).toEqual([]);
});

test("the user is asked before one file goes back only as far as an earlier task has left it, and told whose work stays", async () => {
  // Both tasks changed the same file. Rejecting takes back t1 alone, which leaves the file as t0
  // had it.
  for (const turnId of ["t0", "t1"]) await change("draft.md", { turnId });
  await inPage(({ runtimeStore }) => {
    runtimeStore.getRuntimeSession("a").committedMessages = [
      { role: "user", turnId: "t0", content: "make it formal" },
      { role: "user", turnId: "t1", content: "go on" },
    ];
  });
  await bench.page.locator("#diffToggleBtn").click();
  await press("Reject");
  // Three statements in a fixed order: where the file goes back to, whose work remains in it, and
  // where its present content can be found.
  await expect
    .poll(() => textsOf(".diff-fate"))
    .toEqual([
      "Back to the state before “go on”:\ndraft.md",
      "What was done there for “make it formal” stays until you reject that too.",
      "What the files hold now stays in “Versions”.",
    ]);
  expect(await bench.calls("rejectChanges")).toEqual([]);
});

test("the question before the work of several tasks goes names the first ones, and whose new files go", async () => {
  // plan.md is changed by "first" and t1, draft.md is made by "second" and changed by t1, and
  // list.md is changed by t1 alone.
  await change("plan.md", { turnId: "first" });
  await change("draft.md", { turnId: "second", status: "added" });
  for (const name of ["draft.md", "plan.md", "list.md"]) await change(name);
  await inPage(({ main, pushEvents, runtimeStore }) => {
    pushEvents("a", "t1", ["turn.completed"]);
    runtimeStore.getRuntimeSession("a").committedMessages = ["first", "second", "t1"].map((turnId) => ({
      ...{ role: "user", turnId, content: `the ${turnId} one` },
    }));
    // list.md is not in the table, so its `became` is undefined, which stands for a plain return
    // to the earlier state.
    const became: Record<string, string> = { "/ws/draft.md": "removed", "/ws/plan.md": "merged" };
    main.answers.foreseeReject = (_sessionId: string, filePaths: string[]) => ({
      ok: true,
      results: filePaths.map((filePath) => ({ filePath, ok: true, became: became[filePath] })),
    });
  });
  await bench.page.locator("#diffToggleBtn").click();
  // draft.md still counts as new, although its latest change has the status modified: what waits
  // as a whole begins with its creation.
  expect(await textsOf(".diff-file-status")).toEqual(["Changed", "New", "Changed"]);
  await press("Reject all");
  await expect
    .poll(() => textsOf(".diff-fate"))
    .toEqual([
      "Back to the state before “the first one”, “the t1 one”, with what was written there since:\nplan.md, list.md",
      "To the trash, created in “the second one”:\ndraft.md",
      "What the files hold now stays in “Versions”.",
    ]);
  await bench.page.locator(".confirm-dialog-confirm").click();
  // A path is sent once, however many tasks have changed it. The five changes come down to three
  // files, with null because no single turn is meant.
  const all = ["plan.md", "draft.md", "list.md"].map((name) => `/ws/${name}`);
  await expect.poll(() => bench.calls("rejectChanges")).toEqual([["a", all, null]]);
});

test("the row of a call names a private file without its lines", async () => {
  await inPage((base) => {
    // Answers with the very paths it was asked about, so any file counts as private here.
    base.main.answers.findKeptPrivate = (paths: string[]) => ({ ok: true, paths });
  });
  await change("diary.md");
  await expect.poll(() => bench.calls("findKeptPrivate")).toEqual([[["/ws/diary.md"]]]);
  // Leaves time for the lines to appear late. Without the pause, the row might be read before they
  // had a chance to.
  await bench.settle();
  expect(await bench.page.locator(".assistant-tool-diff").textContent()).toBe("diary.md");
});

test("changed files wait above the composer, with their lines under the call that wrote them", async () => {
  const { page } = bench;
  expect(await page.locator("#diffPanel").isVisible()).toBe(false);
  await change("plan.md");
  // No row on the page belongs to the call "other", so this file shows up in the panel but adds no
  // lines to the conversation.
  await change("new.md", { status: "added", toolId: "other" });
  expect(await page.locator("#diffList").isVisible()).toBe(false);
  await page.locator("#diffToggleBtn").click();
  expect(await shownFiles()).toEqual(["/ws/plan.md", "/ws/new.md"]);
  // The row stops at 40 of the 41 lines and names the one that is missing. The panel below shows
  // all 41.
  await expect.poll(() => page.locator(".assistant-tool-diff > .diff-hunk-add").count()).toBe(40);
  expect(await page.locator(".assistant-tool-diff-more").textContent()).toBe("Lines not shown here: 1");
  await page.locator(".diff-file-name").first().click();
  expect(await page.locator(".diff-file-content > .diff-hunk-add").count()).toBe(41);

  // Done by keyboard to see where the focus goes: the pressed button vanishes with its file, and
  // the focus has to land on the accept button of the next one.
  await page.locator(".diff-accept-btn").first().focus();
  await page.keyboard.press("Enter");
  expect(await shownFiles()).toEqual(["/ws/new.md"]);
  expect(await bench.calls("acceptChange")).toEqual([["a", "/ws/plan.md"]]);
  expect(await page.evaluate(() => document.activeElement?.className)).toContain("diff-accept-btn");
  // Accepted is not undone: the turn still shows and counts it.
  expect(await page.locator(".assistant-tool-diff").count()).toBe(1);
  // `fileChanges` is empty, so both entries must come from the diffs that were pushed, the
  // accepted plan.md included.
  const counted = await inPage((base) => base.resolveTurnDiffEntries({ turnId: "t1", fileChanges: [] }, "a"));
  expect(counted).toHaveLength(2);

  // The panel belongs to the conversation on show. Switching away hides it, and switching back
  // must bring new.md again without the accepted plan.md.
  await inPage((base) => base.applySessionSwitch({ ok: true }, "b"));
  expect(await page.locator("#diffPanel").isVisible()).toBe(false);
  await inPage((base) => base.applySessionSwitch({ ok: true }, "a"));
  expect(await shownFiles()).toEqual(["/ws/new.md"]);

  // Unfolded, it would cover what the next task answers.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  // The list has been unfolded since the click above. t1 ends before t2 begins, and it is the
  // start of a new turn that has to fold it.
  await inPage(({ pushEvents }) => {
    pushEvents("a", "t1", ["turn.completed"]);
    pushEvents("a", "t2", ["turn.started"]);
  });
  await expect.poll(() => page.locator("#diffList").isVisible()).toBe(false);
});

test("a file is named before it goes where the latest task has changed none", async () => {
  await change("label.pdf", { status: "added" });
  await inPage(({ pushEvents }) => {
    pushEvents("a", "t1", ["turn.completed"]);
    // t2 starts and ends without a single diff, so what waits comes from an older task that the
    // user may no longer have in mind.
    pushEvents("a", "t2", ["turn.started"], ["turn.completed"]);
  });
  await press("Reject all");
  await expect.poll(question).toContain("label.pdf");
  expect(await bench.calls("rejectChanges")).toEqual([]);
});

test("the question tells each fate once with all its files, and names the tasks whose work goes", async () => {
  // One forecast for each file name, covering the ways in which a file can go back, go back in
  // part, be removed or stay. The expected sentences below are grouped from these, so files with
  // the same fate have to end up in one sentence.
  const outcomes: Record<string, object> = {
    "letter.md": { ok: true },
    "2024.jpg": { ok: true },
    "plan.md": { ok: true, became: "merged", unfinished: "rebase" },
    "marks.xlsx": { ok: true, became: "partly", turns: ["t1"] },
    "invitation.docx": { ok: true, became: "partly", turns: ["t1"], restError: "FILE_CHANGED_SINCE" },
    "statutes.docx": { ok: true, became: "half", turns: ["t1"] },
    "bylaws.docx": { ok: true, isUnkept: true, leftBehind: ["/ws/trip/.git"] },
    "made.md": {
      ok: true,
      became: "removed",
      mayHoldTyped: true,
      isCommitted: true,
      isStaged: true,
      stagedBeside: ["/ws/key.txt"],
    },
    "edited.md": { ok: false, error: "FILE_CHANGED_SINCE" },
    "open.db": { ok: false, error: "FILE_IN_USE" },
    "map.txt": { ok: false, error: "FOLDER_STAYS" },
    ...Object.fromEntries(["a", "b", "c"].map((name) => [`${name}.docx`, { ok: true, became: "removed" }])),
  };
  // The two halves of a move, made by t0. The question names the new path and says that the old
  // name comes back as well.
  await change("a.jpg", { turnId: "t0", status: "deleted", movedTo: "/ws/2024.jpg" });
  await change("2024.jpg", { turnId: "t0", status: "added", movedFrom: "/ws/a.jpg" });
  for (const name of ["letter.md", "marks.xlsx", "invitation.docx", "a.docx"])
    await change(name, { turnId: "t0", userWork: "perhaps" });
  const saved = ["statutes.docx", "bylaws.docx"];
  // Three files are left to t0 alone. marks.xlsx and invitation.docx get a second change here and
  // so belong to both tasks, which is why the question can say that the work of t0 on them stays.
  for (const name of Object.keys(outcomes))
    if (!["2024.jpg", "letter.md", "a.docx"].includes(name))
      await change(name, saved.includes(name) ? { userWork: "between" } : {});
  await inPage(({ main, pushEvents, runtimeStore }, known: typeof outcomes) => {
    pushEvents("a", "t1", ["turn.completed"]);
    runtimeStore.getRuntimeSession("a").committedMessages = [
      { role: "user", turnId: "t0", content: "nuts are not allowed, please tell all the parents about that" },
      { role: "user", turnId: "t1", content: "its 18.50\nafter all" },
    ];
    // The table is keyed by bare name, so the leading "/ws/" is cut from the path. `unclear` is a
    // count beside the results, and it turns up as the 17 files in the last sentence.
    main.answers.foreseeReject = (_sessionId: string, filePaths: string[]) => ({
      ok: false,
      results: filePaths.map((filePath) => ({ filePath, ...known[filePath.slice("/ws/".length)] })),
      unclear: 17,
    });
  }, outcomes);
  await press("Reject all");
  // Both sentences about the longer request cut it after a whole word and add "…". The short one
  // is complete, with its line break turned into a space.
  const before = (words: string) => `Back to the state before “${words}…”`;
  const nuts = "nuts are not allowed, please tell all";
  // A file can be named more than once: bylaws.docx has its fate, the folder that remains and the
  // missing version. a.docx, b.docx and c.docx share a sentence although two tasks made them,
  // while made.md stands apart because of its extra warnings. The notes on staging, folders and
  // versions follow after all fates.
  await expect
    .poll(() => textsOf(".diff-fate"))
    .toEqual([
      `${before(nuts)}, with what was written there since:\n/ws/2024.jpg\nThe old name and folder come back too.`,
      `${before(nuts)}:\nletter.md\nThis may include something that you saved there while a command ran.`,
      "Back to the state before “its 18.50 after all”, with what was written there since:\nmarks.xlsx, invitation.docx, plan.md",
      `To the trash, created in “${nuts}…”, “its 18.50 after all”:\na.docx, b.docx, c.docx`,
      "You or another conversation may have saved something there in the middle of “its 18.50 after all”. Only what was done after that goes back, and the rest stays:\nstatutes.docx",
      "Back to the state before “its 18.50 after all”:\nbylaws.docx\nWhat you or another conversation has saved there since goes too.",
      expect.stringMatching(
        /^To the trash, created in “its 18.50 .*\nmade.md\nThis may include .*\nSomething .* staged .*\nThe last commit/,
      ),
      "Edited since, and left as it is:\nedited.md\nTo have it back as it was, ask the assistant.",
      "In use by another program or a running job, and left as it is:\nopen.db\nClose it there and try again.",
      "Left in their folder, which can't go back whole:\nmap.txt\nIts old place is taken, it was moved again, or you keep other files in it.",
      `What was done there for “${nuts}…” stays until you reject that too.`,
      "Earlier changes stay, since something else was written there after them. To have them taken out too, ask the assistant:\ninvitation.docx",
      "Only some files of one task go back. If they depend on each other, check that they still fit together.",
      expect.stringMatching(/^“git rebase” has begun here and is still open/),
      "May still be staged in Git. Look before the next commit: /ws/key.txt",
      "The folder itself doesn't go back. This stays in it: /ws/trip/.git",
      "What the files hold now stays in “Versions”.",
      "What these files hold now is in no version: bylaws.docx. If you want it again, ask the assistant soon.",
      "More files stay as they are, since it is not known which conversation made or changed them: 17.",
    ]);
});

test("the second click of a double click judges no other file", async () => {
  const { mouse } = bench.page;
  for (const name of ["plan.md", "budget.csv"]) await change(name);
  await bench.page.locator("#diffToggleBtn").click();
  // The pointer stays where this button was. That is the point of the test, since the next file
  // moves up under it.
  await bench.page.locator(".diff-reject-btn").first().click();
  await expect.poll(() => bench.calls("rejectChanges")).toHaveLength(1);
  // Reports plan.md as taken back, so its line goes and budget.csv takes its place before the
  // second click arrives.
  await change("plan.md", { isUndone: true });
  await expect.poll(shownFiles).toEqual(["/ws/budget.csv"]);
  // Sent as raw mouse events with a click count of 2, so the browser sees the second half of a
  // double click and not a new single one.
  for (const act of ["down", "up"] as const) await mouse[act]({ clickCount: 2 });
  await bench.settle();
  // The one forecast is that of plan.md. A second would mean that the click had reached
  // budget.csv.
  expect(await bench.calls("foreseeReject")).toHaveLength(1);
});

test("a workbook and a letter say what each task has changed, and a photo that there is nothing to read", async () => {
  await inPage((base) => {
    // The second cell has neither a heading nor an earlier value, so it must be shown as "empty →
    // 早班" without a label.
    const cells = [
      { heading: "周三", before: "李娜", after: "王强" },
      { heading: "", before: "", after: "早班" },
    ];
    const words = [
      { type: "ctx", content: "The rent is " },
      { type: "del", content: "500" },
      { type: "add", content: "550" },
    ];
    const changes = [{ sheet: "Week 2", row: 5, name: "前台", cells }, { words }];
    const made = [{ words: [{ type: "add", content: "The rent is 500" }] }];
    // The answer depends on file and turn: nothing for the photo, the first wording for t0, and
    // the row with the changed words for t1.
    base.main.answers.compareDocument = (_sessionId: string, filePath: string, turnId: string) => ({
      ...{ ok: true, diff: [], changes: filePath.endsWith(".jpg") ? [] : turnId === "t0" ? made : changes },
    });
  });
  // The diff is empty, so there are no lines to show and the content has to come from
  // `compareDocument`.
  await change("rota.xlsx", { diff: [], status: "added", turnId: "t0" });
  for (const name of ["rota.xlsx", "house.jpg"]) await change(name, { diff: [] });
  await bench.page.locator("#diffToggleBtn").click();
  for (const at of [0, 1]) await bench.page.locator(".diff-file-name").nth(at).click();
  // "500550" is the deleted 500 next to the added 550; the text alone does not tell them apart.
  // The later task comes first, and what t0 did follows under its own heading.
  await expect
    .poll(() => textsOf(".diff-file-content > div"))
    .toEqual([
      "前台\nWeek 2, row 5\n周三: 李娜 → 王强\nempty → 早班",
      "The rent is 500550",
      "By an earlier task, and not accepted yet either:",
      "The rent is 500",
      "There are no changed words to show here.",
    ]);
});

test("a changed line stands with its neighbours, and the rest of a long file comes at a click", async () => {
  const lines = Array.from({ length: 320 }, (_, index) => ({ type: "ctx", content: `line ${index + 1}` }));
  // Index 2 is the third line. `with` returns a copy, so `lines` keeps the old text and can serve
  // for comparison at the end.
  const diff = lines.with(2, { type: "add", content: "new" }) as FileDiff["diff"];
  await change("README.md", { diff });
  await bench.page.locator("#diffToggleBtn").click();
  await bench.page.locator(".diff-file-name").click();
  const shown = () => textsOf(".diff-file-content > *");
  // Two unchanged lines on either side of the new one make five in view, so 320 - 5 = 315 are
  // folded away.
  const near = [" line 1", " line 2", "+new", " line 4", " line 5"];
  await expect.poll(shown).toEqual([...near, "Unchanged lines: 315"]);
  await bench.page.getByText("Unchanged lines").click();
  // From the fifth line on, nothing was changed, so all 316 lines must now match the source, each
  // behind the space that marks an unchanged line.
  expect((await shown()).slice(4)).toEqual(lines.slice(4).map(({ content }) => ` ${content}`));
});

test("a deleted folder is one line that ends in its own name, however deep it lies", async () => {
  const concerts = "/home/ann/Pictures/Choir and friends/Concerts/";
  // Five files in three nested folders. They must be summed up once at Concerts, and not again for
  // 2024 Spring or raw.
  for (const name of ["2024 Spring/a", "2024 Spring/b", "2024 Spring/raw/c", "2024 Spring/raw/d", "old"])
    await change(name, { status: "deleted", filePath: `${concerts}${name}.jpg` });
  for (const name of ["a", "b", "c", "d"])
    await change(name, { status: "deleted", filePath: `/home/ann/Letters/${name}.txt` });
  await bench.page.locator("#diffToggleBtn").click();
  expect(await textsOf(".diff-file-status")).toEqual(["Files deleted here: 5", "Files deleted here: 4"]);
});

test("a file shows what waits of all tasks, and its name in order behind an Arabic folder", async () => {
  const lineOf = (content: string) => ({ diff: [{ type: "add", content }] as FileDiff["diff"] });
  // Digits and dots beside Arabic letters can be drawn in another order than they are stored, and
  // this name consists of little else.
  const photo = { fileName: "2026-09-04 05.44.txt", filePath: "/ws/صور/2026-09-04 05.44.txt" };
  await change("", { ...photo, ...lineOf("first"), turnId: "t0" });
  await change("", { ...photo, ...lineOf("second") });
  await bench.page.locator("#diffToggleBtn").click();
  await bench.page.locator(".diff-file-name").click();
  // The latest change comes first, and the one of t0 still waits below it under a heading of its
  // own.
  expect(await textsOf(".diff-file-content > div")).toEqual([
    "+second",
    "By an earlier task, and not accepted yet either:",
    "+first",
  ]);
  // The text content is the same whether or not the parts are drawn in order, so their places on
  // the screen are measured instead.
  const places = await bench.page.locator(".diff-file-label").evaluate((label) => {
    const name = label.querySelector("bdo:last-of-type")?.firstChild ?? label;
    // Finds each part in the name, such as "05" at index 11, and puts a range over its first two
    // characters to learn where it is drawn.
    const parts = ["2026", "09", "05", "txt"].map((part) => {
      const start = name.textContent?.indexOf(part) ?? 0;
      const range = document.createRange();
      range.setStart(name, start);
      range.setEnd(name, start + 2);
      return range;
    });
    return [label.firstElementChild ?? label, ...parts].map((part) => part.getBoundingClientRect().x);
  });
  // The start of the label and the four parts must run from left to right, so sorting their
  // positions may change nothing.
  expect(places).toEqual(places.toSorted((one, other) => one - other));
});

test("nothing goes back unasked where nobody could foresee what would", async () => {
  for (const name of ["plan.md", "budget.csv", "a.jpg", "b.jpg", "c.jpg"]) await change(name);
  await inPage(({ main }) => {
    // The forecast itself fails here, unlike one that answers with errors for single files.
    main.answers.foreseeReject = () => Promise.reject(new Error("busy"));
  });
  await press("Reject all");
  // Five files fail for the same reason: three are named and the other two are counted.
  await expect
    .poll(() => textsOf(".toast"))
    .toEqual(["Could not be brought back: plan.md, budget.csv, a.jpg, 2 more"]);
  expect(await bench.calls("rejectChanges")).toEqual([]);
});

test("what could not be taken back stays, with the reason", async () => {
  const { page } = bench;
  await change("edited.md");
  // The change of t0 comes in after that of t1 and brings the doubt about the user's own work, so
  // the rejection below has to be confirmed.
  await change("edited.md", { turnId: "t0", userWork: "perhaps" });
  await change("gone.md");
  await change("open.db");
  for (const turnId of ["t0", "t1"]) await change("half.docx", { turnId });
  await change("added.md", { status: "added" });
  await inPage(({ main, pushEvents }) => {
    pushEvents("a", "t1", ["turn.completed"]);
    const errors: Record<string, string> = {
      "/ws/edited.md": "FILE_CHANGED_SINCE",
      "/ws/gone.md": "NO_DIFF_RECORD",
      "/ws/open.db": "FILE_IN_USE",
    };
    // A mixed outcome: three files are refused, the others succeed, and half.docx goes back in
    // part. `ok` is false as a whole, yet there is a revision, so what did go back can still be
    // undone.
    main.answers.rejectChanges = (_sessionId: string, filePaths: string[]) => ({
      ...{ ok: false, revision: "abcdef0" },
      results: filePaths.map((filePath) => ({
        ...{ filePath, ok: !errors[filePath], error: errors[filePath] },
        ...(filePath === "/ws/added.md" && { became: "removed" }),
        ...(filePath === "/ws/half.docx" && { became: "partly", restError: "FILE_CHANGED_SINCE" }),
      })),
    });
  });
  await press("Reject all");
  await expect.poll(question).toContain("edited.md");
  await page.locator(".confirm-dialog-confirm").click();
  await expect.poll(() => bench.calls("rejectChanges")).toHaveLength(1);
  // The answer is followed by a diff with `isUndone` for what was taken back. For half.docx this
  // settles t1 alone, so the file still waits with the change of t0.
  await change("added.md", { status: "added", isUndone: true });
  await change("half.docx", { isUndone: true });
  // gone.md no longer waits either, as there is no earlier version left that a rejection could
  // bring back.
  await expect.poll(shownFiles).toEqual(["/ws/edited.md", "/ws/half.docx", "/ws/open.db"]);
  expect(await textsOf(".toast-msg")).toEqual([
    expect.stringMatching(
      /^Only the latest changes taken back: half.docx.* New files removed: added.md. They are in the trash, or in “Versions”.$/,
    ),
    "Edited since, and left as it is: edited.md. To have it back as it was, ask the assistant.",
    "The earlier version is no longer there. Left as it is: gone.md",
    "In use by another program or a running job, and left as it is: open.db. Close it there and try again.",
  ]);
  // Undo covers the two files that went back, and none of the three that were refused.
  await press("Undo");
  expect(await page.locator("body").getAttribute("data-undone")).toBe(
    '["a",["/ws/half.docx","/ws/added.md"],"abcdef0"]',
  );
  // Once more would change nothing for one of them, until the file itself has changed.
  await page.locator("#diffToggleBtn").click();
  const buttons = () => textsOf('[data-file-path="/ws/edited.md"] .btn:not([hidden])');
  const reason = "Edited since, so it stays as it is. To have it back as it was, ask the assistant.";
  // FILE_CHANGED_SINCE came back for edited.md as its error and for half.docx as its `restError`,
  // so the reason stands twice. "Versions" takes the place of "Reject" there.
  expect(await textsOf(".diff-file-reason:not([hidden])")).toEqual([reason, reason]);
  expect(await buttons()).toEqual(["Versions", "Accept"]);
  await press("Versions");
  expect(await page.locator("body").getAttribute("data-versions")).toBe("");
  // The focus event makes the page ask for a new forecast. Now that it is favourable, "Reject" has
  // to return.
  await inPage(({ main }) => {
    main.answers.foreseeReject = () => ({ ok: true, results: [{ filePath: "/ws/edited.md", ok: true }] });
    dispatchEvent(new Event("focus"));
  });
  await expect.poll(buttons).toEqual(["Reject", "Accept"]);
  // The count of t1 keeps the three refused files, gone.md included although it is no longer
  // listed. added.md and half.docx were taken back and drop out.
  const counted = await inPage((base) => base.getSessionDiffEntries("a", "t1"));
  expect(counted.map(({ fileName }) => fileName)).toEqual(["edited.md", "gone.md", "open.db"]);
});

test("changes that have undone each other wait for no word, and an earlier one still does", async () => {
  await change("plan.md", { turnId: "t0" });
  for (const turnId of ["t1", "t2"]) await change("plan.md", { turnId });
  // A diff with `isBack` settles the change of its own turn. t1 and t2 are done with, and the one
  // of t0 keeps the file in the list.
  for (const turnId of ["t1", "t2"]) await change("plan.md", { turnId, isBack: true });
  await inPage((base) => base.pushEvents("a", "t1", ["turn.completed"]));
  await expect.poll(shownFiles).toEqual(["/ws/plan.md"]);
  await change("plan.md", { turnId: "t0", isBack: true });
  expect(await shownFiles()).toEqual([]);
});

test("in full mode changes are accepted as they come", async () => {
  // Set before the diff arrives, because the mode is to decide at that moment whether the change
  // has to wait.
  await inPage((base) => base.store.set("permissionModeId", "full"));
  await change("plan.md");
  expect(await bench.page.locator("#diffPanel").isVisible()).toBe(false);
  // The main process is told of the acceptance as if the user had clicked, and the row of the call
  // still shows what was written.
  expect(await bench.calls("acceptChange")).toEqual([["a", "/ws/plan.md"]]);
  expect(await bench.page.locator(".assistant-tool-diff").count()).toBe(1);
});
