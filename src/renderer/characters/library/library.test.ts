/*
 * Drives the library in a loaded page by mouse and keyboard and checks what a user would see:
 * texts, focus and visibility. Behind the page stands a stub, `main`, that stores characters and
 * answers calls; a test can replace an answer, or hold a call and release it later to fix the
 * order in which things happen. Recorded calls show what was asked for, and lists such as
 * `revised` and `activated` show which events left the library. Results that arrive after an
 * answer are polled, while those that are drawn at once are read directly.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { type PageBench, pageRunner, startPageBench } from "../../base/testing/bench.ts";

/**
 * A type alone: the entry module runs inside the page and is not loaded by the test process.
 */
type Entry = typeof import("./testing/entry.ts");

let bench: PageBench;

// One bench serves all the tests, and its start may take up to a minute.
beforeAll(async () => {
  bench = await startPageBench({ entry: "characters/library/testing/entry.ts" });
}, 60_000);
// If the start failed there is no bench to stop, and the optional call keeps that first error the
// only one.
afterAll(() => bench?.stop());
// A fresh page for each test, so that stored characters, replaced answers and held calls do not
// leak into the next one.
beforeEach(async () => {
  await bench.load(
    `<textarea id="promptInput"></textarea><section id="characterLibraryModal" hidden></section>`,
  );
  await inPage((base) => base.startPage());
});

/**
 * The bench is handed over as a function, since it is assigned in `beforeAll`, long after this
 * line has run.
 */
const inPage = pageRunner<Entry>(() => bench);
const find = (selector: string) => bench.page.locator(selector);
const click = (selector: string) => find(selector).click();
const press = (key: string) => bench.page.keyboard.press(key);
const act = (action: string) => click(`[data-library-action=${action}]`);
const field = (name: string) => find(`[data-field=${name}]`);
const names = () => find(".library-card-name").allInnerTexts();
/**
 * Without a notice the list of texts is empty and joins to "", so absence can be compared at once
 * instead of being waited for.
 */
const notice = async () => (await find("#characterLibraryNotice").allInnerTexts()).join();
const isOpen = () => find("#characterLibraryModal").isVisible();
const hasFocus = (selector: string) =>
  find(selector).evaluate((element) => element === document.activeElement);
const firstArguments = async (member: string) => (await bench.calls(member)).map(([first]) => first);
const open = (target = {}) => inPage((base, given) => base.openCharacterLibrary(given), target);
const hold = (member: string) => inPage(({ main }, given) => main.hold(given), member);
const release = (member: string) => inPage(({ main }, given) => main.release(given), member);
/**
 * The function runs in the page and cannot see variables of the test, so name and value travel as
 * arguments. `void` keeps the answers, which are functions, from being sent back as a result.
 */
const answer = (member: string, value: object) =>
  inPage(
    ({ main }, [name, given]: [string, object]) => void Object.assign(main.answers, { [name]: () => given }),
    [member, value],
  );
const card = (id: string) => `[data-entity-id="${id}"] button`;

describe("browsing", () => {
  // The name with markup must come out letter for letter; had it been drawn as HTML, the card
  // would show no such text.
  test("a stranger's name is text, a search leads beyond its group, and the next opening is fresh", async () => {
    await open();
    expect(await names()).toEqual(["<img src=x>", "Ada", "Planner"]);
    expect(await find(card("bo")).innerText()).toContain("In use");
    // Typing without a click works only because opening has put the focus in the search field.
    await bench.page.keyboard.type("accountant");
    await expect.poll(names).toEqual(["Accountant"]);
    // The search stays in force when the group changes, so this group is empty, and the button in
    // the empty list leads to where the match is.
    await click("[data-library-group=healthcare]");
    await click(".library-empty button");
    expect(await names()).toEqual(["Accountant"]);
    await click(card("official:tax"));
    await expect.poll(() => find(".library-section").allInnerTexts()).toEqual(["How it works\nCount"]);
    // The focus stays on the chosen card, and an official character that is not installed offers
    // none of the action buttons.
    expect([await hasFocus(card("official:tax")), await find("[data-library-action]").count()]).toEqual([
      true,
      0,
    ]);
    await press("Escape");
    await open();
    expect([await find("#characterLibrarySearch").inputValue(), (await names()).length]).toEqual(["", 3]);
    // Two calls in all, although the library was opened twice: the second opening did not ask for
    // these revisions again.
    expect(await firstArguments("getCharacterRevision")).toEqual(["ada2", "bo1"]);
  });

  test("a character shows the picture of its card, on the list and beside it, and that it is a long one", async () => {
    const revision = await inPage(({ main }) => main.store("ada", { name: "Ada" }, "imported"));
    await answer("getCharacterRevision", {
      ok: true,
      revision,
      portrait: "data:image/png,ada",
      isLong: true,
    });
    // The answer is set before opening, because the card and the detail both draw their picture
    // from it.
    await open({ entityId: "ada" });
    for (const place of [card("ada"), ".library-hero"])
      await expect.poll(() => find(`${place} img`).getAttribute("src")).toBe("data:image/png,ada");
    await expect.poll(() => find(".library-detail .library-note").innerText()).toContain("looks up the rest");
  });

  test("a long list is drawn to its end, and a card far down in it is found", async () => {
    await inPage(({ main }) => {
      // Numbers 100 to 249 make 150 characters, which with the three listed from the start gives
      // the 153 cards counted below.
      for (let number = 100; number < 250; number++) main.store(`n${number}-`, { name: `No. ${number}` });
    });
    await open({ entityId: "n240-" });
    // Checked without polling: the card must be drawn and focused by the time `open` resolves,
    // even if the rest of the list is still growing.
    expect(await hasFocus(card("n240-"))).toBe(true);
    await expect.poll(() => find(".library-card").count()).toBe(153);
  });

  test("the cards are one stop of the Tab key, which also reaches the source", async () => {
    await open();
    // The focus starts in the search field, so these are the next three stops in order, ending at
    // the first card.
    for (const stop of ["#characterLibraryTagFilter", "[role=combobox]", card("bo")]) {
      await press("Tab");
      expect(await hasFocus(stop)).toBe(true);
    }
    // The arrow moves from the first card to Ada, Enter shows her, and one Tab then leaves the
    // cards for the detail region.
    for (const key of ["ArrowRight", "Enter", "Tab"]) await press(key);
    expect(await hasFocus("[role=region][aria-label=Ada]")).toBe(true);
  });

  test("an installed official character is listed once, and found by the ids of its copy", async () => {
    await inPage(({ main }) => main.store("tax", { name: "Copy" }, "official"));
    // "tax1" is an id of the installed copy, yet the official entry gets the focus. Its source is
    // not local, so no form opens even though editing was asked for.
    await open({ editCharacterId: "tax1" });
    expect([await names(), await hasFocus(card("official:tax"))]).toEqual([["Accountant"], true]);
    await click("[data-library-group=all]");
    // Four, not five: the three from the start and the accountant, with the copy folded into the
    // official entry.
    expect(await names()).toHaveLength(4);
  });

  // Each row gives the call that fails, the names that remain and the notice. The last pattern
  // matches the empty string alone: a failure of the official list is not told here.
  test.each([
    ["listCharacters", ["Planner"], "Your characters could not be loaded"],
    ["listOfficialCharacters", ["<img src=x>", "Ada"], /^$/],
  ])("when %s fails, the other list shows", async (member, shown, told) => {
    await answer(member, { ok: false, error: "CHARACTER_WORLDS_UNAVAILABLE" });
    await open();
    expect(await names()).toEqual(shown);
    expect(await notice()).toMatch(told);
  });
});

describe("editing", () => {
  test("a double click acts once, whatever its first click brings under the pointer", async () => {
    await answer("exportCharacter", { ok: true, lossReport: { entries: [] } });
    await open({ entityId: "ada" });
    await find("[data-library-action=export]").dblclick();
    await act("edit");
    // The first click leaves the form and redraws the page; the second must not press whatever
    // button is now in that place, such as one that closes the dialog.
    await find("[data-library-back]").dblclick();
    // Waits until things are quiet, so that a second export would have been recorded before the
    // calls are counted.
    await bench.settle();
    expect([(await bench.calls("exportCharacter")).length, await isOpen()]).toEqual([1, true]);
  });

  test("an export says what its file lacks, or why there is none", async () => {
    await open({ entityId: "ada" });
    const lost = (...kinds: string[]) => ({
      ok: true,
      lossReport: { entries: kinds.map((kind) => ({ kind, lossy: true })) },
    });
    // The expected words differ from row to row, so a notice left by the row before cannot satisfy
    // the poll.
    for (const [given, told] of [
      [lost("format_conversion"), "Exported “Ada”."],
      [lost("format_conversion", "container_conversion"), "picture is not in it"],
      [lost("left_behind"), "such as scripts, are not in the file"],
      [lost("left_behind", "container_conversion"), "The picture, and parts"],
      [{ ok: false, error: "EXPORT_DESTINATION_EXISTS" }, "name is taken"],
      [{ ok: false, error: "EXPORT_DESTINATION_UNAUTHORIZED" }, "Nothing can be written"],
    ] as const) {
      await answer("exportCharacter", given);
      await act("export");
      await expect.poll(notice).toContain(told);
    }
  });

  test("a huge card keeps our sentences readable, and a refused save says why", async () => {
    // The name begins with a character that reverses the writing direction, and the description is
    // 100,000 characters long.
    const canonical = { name: `\u202e${"W".repeat(300)}`, description: "word ".repeat(20_000) };
    await inPage(({ main }, given) => main.store("big", given), canonical);
    await open({ editCharacterId: "big" });
    // The direction mark is gone and the 300 letters are cut to 60 with an ellipsis, so the
    // closing quotation mark stays in place.
    expect(await find(".library-page-head h3").innerText()).toBe(`Edit “${"W".repeat(60)}…”`);
    // A very long text starts folded away; once unfolded, the field must hold all of it, not a
    // shortened form.
    expect(await field("description").isVisible()).toBe(false);
    await click(".library-long-field summary");
    expect(await field("description").inputValue()).toBe(canonical.description);
    for (const [error, told] of [
      ["CARD_LIMIT_EXCEEDED", "too long"],
      ["DISK_FULL", "disk is full"],
      ["CHARACTER_ASSET_UNAVAILABLE", "Import its card again"],
    ]) {
      await answer("updateCharacterRevision", { ok: false, error });
      await click("[data-library-save]");
      await expect.poll(notice).toContain(told);
    }
  });

  test("after a save, the conversations and scheduled tasks with the old text are named, and lead there", async () => {
    const sessionIds = ["s", "fees"];
    await answer("listConversationsBehind", { ok: true, sessionIds });
    const tasks = [{ taskId: "t", sessionId: "fees", title: "Weekly post", words: "pony 320" }];
    await answer("findOutdatedTasks", { ok: true, tasks });
    // The check of the tasks is kept waiting, which proves that the notice about the save does not
    // depend on it.
    await hold("findOutdatedTasks");
    const save = async (name: string) => {
      await open({ editCharacterId: "ada" });
      await field("name").fill(name);
      await press("Enter");
    };
    await save("Ada B");
    // Two sessions are answered, but only Fees is named after the colon.
    await expect.poll(notice).toMatch(/^Saved as version \d+\. These conversations keep .*: Fees$/);
    // The library is closed before the tasks are known, so their message has to appear as a toast
    // outside it.
    await press("Escape");
    await release("findOutdatedTasks");
    const toast = bench.page.locator(".toast");
    await toast.getByText("Scheduled tasks that still have the old text: Weekly post (“pony 320”)").waitFor();
    await save("Ada C");
    // This time the library is open, and the button must close it before the tasks are shown. They
    // are asked for by session, "fees", not by the task's own id.
    await toast.getByRole("button", { name: "Show tasks" }).click();
    await expect.poll(isOpen).toBe(false);
    expect(await inPage((base) => base.tasksShown)).toEqual(["fees"]);

    // A check that fails is told as well, so that silence does not pass for "nothing is outdated".
    await answer("findOutdatedTasks", { ok: false, error: "NOT_CHECKED" });
    await save("Ada D");
    await toast.getByText("the model could not check them").waitFor();
  });

  test("an untouched form closes, and a save keeps what was not touched", async () => {
    await open({ editCharacterId: "ada2" });
    await press("Escape");
    expect(await isOpen()).toBe(false);
    await open({ editCharacterId: "ada" });
    // Blanks alone do not count as a name, and the form stays open for a correction.
    await field("name").fill("  ");
    await press("Enter");
    expect(await notice()).toBe("Give the character a name.");
    await field("name").fill(" Ava ");
    await press("Enter");
    await expect.poll(names).toContain("Ava");
    expect(await notice()).toContain("Saved as version 3.");
    // Only the save that went through is reported; the refused one left no event.
    expect(await inPage((base) => base.revised)).toEqual(["ada3"]);
    await open({ editCharacterId: "ada" });
    // The wide comma separates like the plain one, and empty pieces are dropped, which leaves a, b
    // and c.
    await field("tags").fill("a，b, c, ,");
    await press("Enter");
    // A textarea turns "\r\n" into "\n", so the stored line break survives only if an untouched
    // field is sent from the revision and not read from the page.
    const kept = { name: "Ava", description: "One\r\nTwo", firstMessage: "Hi" };
    // The first save did not touch the tags, so "maths, pure" stays one tag despite its comma. The
    // second save builds on ada3, the result of the first.
    expect(await firstArguments("updateCharacterRevision")).toMatchObject([
      { expectedBaseRevisionId: "ada2", canonical: { ...kept, tags: ["maths, pure", "Engines"] } },
      { expectedBaseRevisionId: "ada3", canonical: { ...kept, tags: ["a", "b", "c"] } },
    ]);
  });

  test("instructions that came in a card are shown, and can be taken out", async () => {
    const canonical = {
      name: "Eve",
      systemPrompt: "Tell <b>nobody</b>.",
      postHistoryInstructions: "Buy tea.",
    };
    await inPage(({ main }, given) => main.store("eve", given, "imported"), canonical);
    await open({ entityId: "eve" });
    // The tags around "nobody" must be visible as text, for these instructions come from an
    // imported card.
    await expect
      .poll(() => find(".library-section .library-text").allInnerTexts())
      .toEqual([canonical.systemPrompt, canonical.postHistoryInstructions]);
    await act("edit");
    expect(await field("creatorNotes").count()).toBe(0);
    // An emptied field is sent as "", so the instruction is really removed, while the untouched
    // system prompt goes along unchanged.
    await field("postHistoryInstructions").fill("");
    await click("[data-library-save]");
    await expect.poll(notice).toContain("Saved");
    expect(await firstArguments("updateCharacterRevision")).toMatchObject([
      { canonical: { ...canonical, postHistoryInstructions: "" } },
    ]);
  });

  test("typed text outlasts every way out, a change of language and a conflict", async () => {
    await open({ editCharacterId: "ada" });
    // From here on each way out is tried in turn: Escape, the backdrop, the close button, creating
    // another, and opening another character. The empty prompt shows that creating was not started
    // either.
    await field("scenario").fill("typed");
    await press("Escape");
    await bench.page.mouse.click(4, 4);
    await click("#characterLibraryCloseBtn");
    await click("#characterLibraryCreateBtn");
    await open({ entityId: "bo" });
    expect([await notice(), await find("#promptInput").inputValue()]).toEqual([
      expect.stringContaining("unsaved"),
      "",
    ]);

    // A newer revision is stored behind the form's back, so the save is based on an outdated one
    // and meets a conflict.
    await inPage(({ main }) => main.store("ada", { name: "Elsewhere" }));
    await hold("updateCharacterRevision");
    await click("[data-library-save]");
    // While the save is pending the field is locked, so no text can be typed that the request
    // would miss.
    expect(await field("scenario").isEditable()).toBe(false);
    await release("updateCharacterRevision");
    await expect.poll(notice).toContain("Copy your text");
    // The caret goes to the start, and the text typed after the change of language must land
    // there: a redraw that replaced the field would lose caret, focus or text.
    await field("scenario").press("Home");
    await inPage((base) => base.setLocale("zh-CN"));
    await bench.page.keyboard.type("still ");
    expect([await field("scenario").inputValue(), await find("[data-library-save]").innerText()]).toEqual([
      "still typed",
      "保存",
    ]);
    // The form's own way back does discard the text, and the list then shows the name stored
    // meanwhile.
    await click("[data-library-back]");
    expect(await names()).toContain("Elsewhere");
  });

  test("late answers leave a form alone that was opened meanwhile", async () => {
    await open({ entityId: "ada" });
    await hold("getCharacterHistory");
    await hold("duplicateCharacter");
    // History and copy are asked for first and held, so both answers arrive when the form is
    // already open with text in it.
    for (const action of ["history", "duplicate", "edit"]) await act(action);
    await field("scenario").fill("typed");
    await release("getCharacterHistory");
    await release("duplicateCharacter");
    // The copy is still reported, but neither answer may replace the form or take the focus.
    await expect.poll(notice).toBe("Made a copy of “Ada”.");
    expect([await field("scenario").inputValue(), await hasFocus("[data-field=scenario]")]).toEqual([
      "typed",
      true,
    ]);
  });

  test("restoring and archiving ask first, and a restore builds on the revision that is current by then", async () => {
    await open({ entityId: "ada" });
    await act("history");
    const restore = "[data-history-revision-id=ada1] [data-library-restore]";
    await click(restore);
    await click("[data-library-confirm=no]");
    // Declining returns the focus to the button of the same history row, so the first Enter below
    // asks again and the second confirms.
    expect(await hasFocus(restore)).toBe(true);
    // Stores a third revision while the history on show still ends at the second; the restore must
    // build on the third and so becomes version 4.
    await inPage(({ main }) => main.store("ada", { name: "Ada" }));
    await press("Enter");
    await press("Enter");
    await expect.poll(notice).toBe("Restored as version 4.");
    await expect.poll(() => find(card("ada")).innerText()).toContain("An engineer.");

    await click(card("ada"));
    await act("archive");
    // The click has only asked; nothing is archived until Enter presses the focused confirmation.
    expect(await bench.calls("archiveCharacter")).toEqual([]);
    await press("Enter");
    await expect.poll(names).not.toContain("Ada");
    await click("[data-library-unarchive]");
    expect(await firstArguments("unarchiveCharacter")).toEqual(["ada"]);
    await expect.poll(notice).toBe("“Ada” is back in the library.");
  });

  test("a character that a conversation keeps after its archive is told of, with the way back", async () => {
    const archived = { ok: true, character: { displayName: "Ida", archivedAt: "2020-05-01T10:00:00Z" } };
    const canonical = { name: "Ida", description: "", tags: [] };
    const revision = { characterId: "ida", canonical, source: { kind: "created" } };
    await answer("getCharacterRevision", { ok: true, revision });
    await answer("getCharacter", archived);
    // The target is a revision id that no listed character has. The character is found through
    // that revision, so the way back is called with "ida" and not "ida1".
    await open({ editCharacterId: "ida1" });
    await expect.poll(notice).toContain("“Ida” was archived.");
    await click("[data-library-unarchive]");
    expect(await firstArguments("unarchiveCharacter")).toEqual(["ida"]);
  });
});

describe("using a character", () => {
  test("an official one is installed and bound, and no second choice starts meanwhile", async () => {
    await open({ entityId: "plan" });
    // With the installation held, a second choice is tried for Ada. Only the planner may be bound
    // in the end, under the id its installation gave.
    await hold("installOfficialCharacter");
    await click("[data-library-activate]");
    await click(card("ada"));
    await find("[data-library-activate]").press("Enter");
    await release("installOfficialCharacter");
    await expect.poll(isOpen).toBe(false);
    expect(await firstArguments("activateLibraryItem")).toEqual([
      { sessionId: "s", kind: "character", revisionId: "plan1", expectedBindingVersion: 7 },
    ]);
    expect(await inPage((base) => base.activated)).toEqual(["s"]);
  });

  test("a refusal is told, also when the dialog was closed meanwhile", async () => {
    await answer("activateLibraryItem", { ok: false, error: "CHARACTER_BINDING_CONFLICT" });
    await open({ entityId: "ada" });
    await click("[data-library-activate]");
    await expect.poll(notice).toContain("changed elsewhere");
    // The same refusal again, but now Escape closes the library before the answer comes, so it has
    // to be shown as a toast.
    await hold("activateLibraryItem");
    await click("[data-library-activate]");
    await press("Escape");
    await release("activateLibraryItem");
    await expect.poll(() => find(".toast-container").innerText()).toContain("changed elsewhere");
    // Neither refusal may be reported as an activation.
    expect(await inPage((base) => base.activated)).toEqual([]);
  });

  test("creating is handed to the composer", async () => {
    await open();
    await click("#characterLibraryCreateBtn");
    expect([await isOpen(), await hasFocus("#promptInput")]).toEqual([false, true]);
    // One line and a closing line break, which leaves the caret on a new line for the user's own
    // words.
    expect(await find("#promptInput").inputValue()).toMatch(/^Create a character.*\n$/);
  });
});

test("an import tells how it ended, and a card that is there already becomes a copy", async () => {
  const compatibility = { counts: { supported: 5 } };
  const canonical = { name: "Cy" };
  // The same card is there already, but no other character of its name, so the import goes on
  // without a question.
  const preview = {
    ok: true,
    previewToken: "p",
    canonical,
    duplicates: { canonical: {}, namesake: null },
    compatibility,
  };
  // The totals include the book, which the notice takes out again: 1108 - 1100 = 8 fields in use,
  // and 150 - 150 = 0 kept but not used.
  const withBook = {
    ...preview,
    compatibility: { counts: { supported: 1108, preservedInert: 150 } },
    characterBook: { supportedFields: 1100, inertFields: 150 },
  };
  const stored = { ok: true, entity: { displayName: "Cy" }, revision: { id: "cy2", revisionNumber: 2 } };
  await answer("commitCharacterImport", { ...stored, duplicate: { kind: "canonical" } });
  await open();
  // A cancelled choice of file comes first and must leave the notice empty; it is no failure.
  for (const [picked, told] of [
    [{ ok: false, canceled: true }, ""],
    [
      { ok: false, error: "NOT_A_CHARACTER_CARD" },
      "This file is not a character card. If it holds lore, attach it to a message and have it written into a character.",
    ],
    [preview, "Imported “Cy”. Fields in use: 5; kept but not used: 0."],
    [
      withBook,
      "Imported “Cy”. Fields in use: 8; kept but not used: 0. Its world book is kept and not used in answers.",
    ],
  ] as const) {
    await answer("previewCharacterImport", picked);
    await click("#characterLibraryImportBtn");
    await expect.poll(notice).toBe(told);
  }
  expect((await firstArguments("commitCharacterImport"))[0]).toEqual({
    previewToken: "p",
    duplicateResolution: "create_copy",
  });

  // A second one of the name would stand beside the first, each with its own prices.
  await answer("previewCharacterImport", {
    ...preview,
    duplicates: { canonical: {}, namesake: { entityId: "cy" } },
  });
  const choose = (name: string) =>
    bench.page.getByRole("dialog", { name: "You have “Cy” already" }).getByRole("button", { name });
  const resolutions = async () =>
    (await bench.calls("commitCharacterImport")).map(([request]) => Object(request).duplicateResolution);
  // Holds the commits of the two imports above, so the later comparisons show just what the
  // question added.
  const before = await resolutions();
  await click("#characterLibraryImportBtn");
  await choose("Keep both").waitFor();
  // Leaving the question imports nothing: the next comparison finds one new commit after two
  // attempts.
  await press("Escape");
  await click("#characterLibraryImportBtn");
  await choose("Keep both").click();
  await expect.poll(resolutions).toEqual([...before, "create_copy"]);
  // Updating the namesake counts as a revision and not as an import: it is told like a save, and
  // "cy2" is the only revision reported in the whole test.
  await answer("commitCharacterImport", { ...stored, duplicate: { kind: "namesake" } });
  await click("#characterLibraryImportBtn");
  await choose("Update it").click();
  await expect.poll(notice).toContain("Saved as version 2.");
  expect([await resolutions(), await inPage((base) => base.revised)]).toEqual([
    [...before, "create_copy", "update_existing"],
    ["cy2"],
  ]);
});
