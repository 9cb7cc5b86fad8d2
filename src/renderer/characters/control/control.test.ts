/*
 * Drives the character control in a browser page and checks what the user sees, what gets stored
 * and which calls are made. `start` binds conversation "a", lets the test prepare `main`, and only
 * then starts the control. Through `main` a test steers the answers: `pins` lists the revisions
 * bound in a conversation, the last one being in force; `refusals` queues error codes that are
 * used up call by call; a member in `held` does not answer until `release`. The page is loaded
 * afresh before each test, so nothing carries over in it.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { type PageBench, pageRunner, startPageBench } from "../../base/testing/bench.ts";

/**
 * Only a type, erased before running: the entry's code runs in the page, while the callbacks given
 * to `inPage` are still checked against its exports.
 */
type Entry = typeof import("./testing/entry.ts");

/**
 * The role banner and the popover start out hidden, so `role` gives an empty string and `texts` an
 * empty list until the control shows them.
 */
const BODY = `<div id="characterPreviewBanner" hidden></div><div style="block-size: 480px"></div>
  <textarea id="promptInput"></textarea><bdi id="characterAdjustedName"></bdi><button id="characterAdjustmentCancelBtn">Cancel</button>
  <button id="sessionRoleBanner" class="btn" hidden></button><div id="characterPopover" hidden></div>`;

let bench: PageBench;

// One bench serves the whole file, since starting it is slow enough to need a limit of 60 seconds;
// the tests only reload its page.
beforeAll(async () => {
  bench = await startPageBench({ entry: "characters/control/testing/entry.ts" });
}, 60_000);
// When the start has failed there is no bench, and the optional call keeps a second error from
// covering the first.
afterAll(() => bench?.stop());
beforeEach(() => bench.load(BODY));

/**
 * Takes a function and not the bench itself, because `bench` is still undefined when this line
 * runs.
 */
const inPage = pageRunner<Entry>(() => bench);
const find = (selector: string) => bench.page.locator(selector);
const click = (selector: string) => find(selector).click();
/**
 * Does not wait: it gives the visible texts of this moment, or an empty list. Whoever expects a
 * text that is still to come has to poll.
 */
const texts = (selector: string) => find(selector).filter({ visible: true }).allInnerTexts();
const focused = () => bench.page.evaluate(() => document.activeElement?.id);
/**
 * A name given as a string matches any part of the accessible name, whatever its case, and the
 * click fails when two entries match. Names used here must therefore be unique within the list.
 */
const choose = (name: string) => bench.page.getByRole("menuitemradio", { name }).click();
const notice = () => texts("#characterPopoverNotice");
const chosen = () => texts("[aria-checked=true] .character-name");
/**
 * Joins the banner's parts that are not hidden from assistive technology, such as "Ada" and
 * "Selected" to "Ada: Selected". The assistant itself has no status part and reads "No character".
 */
const role = async () =>
  (await find("#sessionRoleBanner:not([hidden]) > :not([aria-hidden])").allTextContents()).join(": ");

/** Conversation "a" is bound to Ada. */
async function start(prepare: (base: Entry) => unknown = () => undefined): Promise<void> {
  // Seeding and `prepare` both come before `startControl`, so that a refusal or a held call
  // already meets the control's first read of the binding.
  await inPage(({ main }) => main.a.pins.push("ada1"));
  await inPage(prepare);
  await inPage((base) => base.startControl());
}

async function open(): Promise<void> {
  await click("#sessionRoleBanner");
  // The popover is usable only once its list has arrived, so this waits for an entry of an
  // official character.
  await find("[data-character-official-id]").waitFor();
}

describe("choosing a role", () => {
  test("an official character is installed, bound, listed once and told between the messages", async () => {
    await start();
    await open();
    await bench.page.getByRole("menuitemradio", { name: "Bo" }).locator("img").waitFor();
    expect(await find(".character-option img").count()).toBe(1);
    await choose("Lawyer");
    await expect.poll(role).toBe("Lawyer: Selected");
    await expect.poll(focused).toBe("promptInput");
    await open();
    await expect.poll(chosen).toEqual(["Lawyer"]);
    // Once installed, Lawyer is both an official character and one of the user's own. It must
    // still fill a single entry.
    expect(await texts(".character-name")).toEqual(["No character", "Ada", "Bo", "Lawyer"]);
    await choose("No character");
    await expect.poll(role).toBe("No character");

    // Reads the notices that stand between the messages from the runtime store, not from the
    // popover.
    const told = () =>
      inPage(({ runtimeStore }) =>
        runtimeStore.getRuntimeSession("a").switchNotices.map((one) => one.characterName),
      );
    // A notice keeps the full name with its prefix, which the list leaves out. The empty name
    // stands for the assistant itself, just as the last pin is null.
    await expect.poll(told).toEqual(["Ada", "Tovix · Lawyer", ""]);
    expect(await inPage(({ main }) => main.a.pins)).toEqual(["ada1", "law1", null]);
  });

  // The two rows fail at different steps of `selectMode`: the first before anything is written,
  // the second in `writeBinding`. Both end in `selection.failed` and must look alike to the user.
  test.each([
    ["installOfficialCharacter", "DISK_FULL", "disk is full"],
    ["setSessionCharacterBinding", "CHARACTER_WORLDS_UNAVAILABLE", "not available right now"],
  ])(
    "after a refused %s (%s) the old role is back, and the reason stays until the next opening",
    async (member, code, reason) => {
      await start();
      await open();
      // A function sent to the page cannot see `member` and `code` of this process, so the
      // statement is put together as text.
      await bench.page.evaluate(`base.main.refusals.${member} = ["${code}"]`);
      await choose("Lawyer");
      // The old role also stood there before the click, so a poll for it could pass too early. The
      // refusal has to be through before the check.
      await bench.settle();
      expect([await role(), await chosen()]).toEqual(["Ada: Selected", ["Ada"]]);
      expect(await notice()).toEqual([expect.stringContaining(reason)]);
      await bench.page.keyboard.press("Escape");
      expect(await focused()).toBe("sessionRoleBanner");
      await open();
      expect(await notice()).toEqual([]);
    },
  );

  test("a conflict shows who won, and the next choice holds", async () => {
    await start();
    await open();
    // Binds Eve behind the control's back. The choice of Bo then goes out with the binding version
    // the control still knows, and the write is turned down as a conflict.
    await inPage(({ main }) => main.a.pins.push("eve1"));
    await choose("Bo");
    await expect.poll(role).toBe("Eve: Selected");
    expect(await notice()).toEqual([expect.stringContaining("changed elsewhere")]);
    await choose("Bo");
    // Bo appears once although chosen twice: the first write stored nothing, and the second
    // carried the version learned from the conflict.
    await expect.poll(() => inPage(({ main }) => main.a.pins)).toEqual(["ada1", "eve1", "bo1"]);
  });

  test("answers that come late never paint an old role, nor another conversation", async () => {
    await start();
    await inPage(({ main }) => main.held.add("getSessionCharacterBinding").add("setSessionCharacterBinding"));
    await open();
    await choose("Bo");
    // The read is let go while the write of Bo still waits. It would bring back Ada, so the reader
    // has to drop it as overtaken.
    await inPage(({ main }) => main.release("getSessionCharacterBinding"));
    // Has no effect, because `selectMode` returns early while another selection is under way. That
    // is why no null turns up among the pins below.
    await choose("No character");
    expect(await role()).toBe("Bo: Selected");
    await inPage(({ show }) => show("b"));
    await inPage(({ main }) => main.release("setSessionCharacterBinding"));
    await bench.settle();
    expect(await role()).toBe("No character");
    // Leaving does not take the choice back: it is stored in "a", where it was made, while "b"
    // gets neither a binding nor a changed banner.
    expect(await inPage(({ main }) => [main.a.pins, main.b.pins])).toEqual([["ada1", "bo1"], []]);
  });

  test("a binding that could not be read is read once more, and then at each turn", async () => {
    await start(({ main }) => {
      // Two codes use up the first read and the second try. The timer calls `read` directly, so it
      // plans no third one.
      main.refusals.getSessionCharacterBinding = ["CHARACTER_WORLDS_UNAVAILABLE", "TIMEOUT"];
    });
    await bench.settle();
    expect(await bench.calls("getSessionCharacterBinding")).toHaveLength(2);
    expect(await role()).toBe("");
    // No turn was running when the reads failed, so the reader noted a null turn id. The new
    // turn's id differs from it, which sets off the read that succeeds.
    await inPage(({ happen }) => happen("turn.started"));
    await expect.poll(role).toBe("Ada: Selected");
  });

  test("a running turn tells how the role was applied, and takes no click away", async () => {
    await start();
    await open();
    await bench.page.getByRole("menuitemradio", { name: "Bo" }).hover();
    // Pressing and releasing are kept apart so that the redraws of a running turn fall in between.
    // A browser gives no click to an entry whose element was replaced under the pressed mouse, and
    // Bo would then not be chosen.
    await bench.page.mouse.down();
    await inPage(({ happen }) => {
      happen("turn.started");
      happen("character.application", { status: "bypassed", revisionId: "ada1" });
      happen("assistant.delta", { text: "Hello" });
    });
    await expect.poll(role).toBe("Ada: Not applied");
    expect(await notice()).toEqual([expect.stringContaining("could not be applied")]);
    // The streamed events must not fetch the scene again; the one call stems from before them.
    expect(await bench.calls("getScene")).toHaveLength(1);
    await bench.page.mouse.up();
    // A role chosen during a turn does not reach the answer in progress, and the banner says so
    // until the turn is completed.
    await expect.poll(role).toBe("Bo: After this task");
    await inPage(({ happen }) => happen("turn.completed"));
    await expect.poll(role).toBe("Bo: Selected");
  });

  // Each row gives the refusals of the write, whether the role holds, and the banner afterwards.
  test.each([
    [[], true, "Lawyer: Selected"],
    [["CHARACTER_BINDING_OWNER_MISMATCH"], false, "Ada: Selected"],
  ])("a message waits for the role on the banner (refusals: %j)", async (refusals, holds, after) => {
    await start(({ main }) => main.held.add("installOfficialCharacter"));
    await bench.page.evaluate(`base.main.refusals.setSessionCharacterBinding = ${JSON.stringify(refusals)}`);
    await open();
    await choose("Lawyer");
    // The installation is still held, yet the banner already names the new role: the choice is
    // shown before it is stored.
    expect(await role()).toBe("Lawyer: Selected");
    const outcome = await inPage(async ({ main, untilRoleHolds }) => {
      // The wait begins before the release. The pins are looked at as soon as it ends, so `true`
      // together with a missing `law1` would show that a message could leave before its role was
      // stored.
      const waiting = untilRoleHolds();
      main.release("installOfficialCharacter");
      return [await waiting, main.a.pins.includes("law1")];
    });
    expect([outcome, await role()]).toEqual([[holds, holds], after]);
    if (!holds) expect(await notice()).toEqual([expect.stringContaining("another account")]);
  });

  test("the binding is read again after a sign-in, and when a turn answers in another role", async () => {
    await start();
    await expect.poll(role).toBe("Ada: Selected");
    // Without a pin the conversation falls back to the assistant itself. The control learns of it
    // only by reading again, which the push that follows sets off.
    await inPage(({ main }) => main.a.pins.pop());
    await bench.push("onPrincipalChanged", null);
    await expect.poll(role).toBe("No character");
    await inPage(({ main, happen }) => {
      main.a.pins.push("bo1");
      happen("turn.started");
      // The control still believes that no character is bound. A turn that reports `bo1`
      // contradicts this, and only a new read can supply the name Bo.
      happen("character.application", { status: "applied", revisionId: "bo1" });
    });
    await expect.poll(role).toBe("Bo: Active");
  });

  test("characters of one name are told apart by what their cards say, and versions of one card by their times", async () => {
    await start(({ main }) => {
      // The second Ada has another revision and so another card text, which is enough to tell the
      // two apart. The copy of Bo shares its revision, so the text would be the same and the time
      // has to serve.
      const [ada, bo] = main.characters;
      if (ada && bo)
        main.characters.push({ ...ada, id: "other", currentRevisionId: "ada2" }, { ...bo, id: "copy" });
    });
    await open();
    await expect
      .poll(() => texts(".character-option:not([data-character-official-id]) .character-note"))
      .toEqual([
        "The assistant answers as itself",
        "Ada is ada1.",
        expect.stringContaining("2026"),
        "Ada is ada2.",
        expect.stringContaining("2026"),
      ]);
  });

  test("the user's own characters stay when only their list fails", async () => {
    await start();
    await open();
    await bench.page.keyboard.press("Escape");
    // The first opening has already filled the list; only this later fetch is refused, and it must
    // not empty what is there.
    await inPage(({ main }) => Object.assign(main.refusals, { listCharacters: ["TIMEOUT"] }));
    await open();
    await bench.settle();
    expect(await texts(".character-name")).toEqual(["No character", "Ada", "Bo", "Lawyer"]);
  });

  // The rows differ in what gets bound between opening the popover and the click. With nothing,
  // `ada1` is still in force and `ada2` is written; with `bo1`, the fresh read no longer matches
  // and nothing is written.
  test.each([
    ["moves on to the newer revision", [], ["ada1", "ada2"], "Ada"],
    ["leaves another character alone that was bound meanwhile", ["bo1"], ["ada1", "bo1"], "Bo"],
  ])("an update %s", async (_, meanwhile, pins, name) => {
    await start(({ main }) => Object.assign(main.characters[0] ?? {}, { currentRevisionId: "ada2" }));
    await open();
    expect(await chosen()).toEqual(["Ada"]);
    await bench.page.evaluate(`base.main.a.pins.push(...${JSON.stringify(meanwhile)})`);
    await click("[data-action=apply-update]");
    // The row goes in both cases, whether the update was written or given up, so it marks the end
    // of the attempt.
    await find("#characterUpdateRow").waitFor({ state: "detached" });
    expect([await inPage(({ main }) => main.a.pins), await chosen()]).toEqual([pins, [name]]);
  });
});

describe("a newer version of the character", () => {
  const button = () => bench.page.getByRole("button", { name: "Use newer version" });
  const revise = () =>
    inPage(({ main }) => Object.assign(main.characters[0] ?? {}, { currentRevisionId: "ada2" }));
  const pins = () => inPage(({ main }) => main.a.pins);

  test("is offered beside the name after a turn that changed it, and taken over with one click", async () => {
    await start();
    await expect.poll(role).toBe("Ada: Selected");
    expect(await button().count()).toBe(0);
    await revise();
    await inPage(({ happen }) => {
      happen("turn.started");
      happen("turn.completed");
    });
    // Focusing waits until the button is there, so no separate poll is needed after the turn.
    await button().focus();
    await bench.page.keyboard.press("Enter");
    await expect.poll(pins).toEqual(["ada1", "ada2"]);
    await expect.poll(() => button().count()).toBe(0);
    // The button vanishes with the focus on it; without a new place for the focus the keyboard
    // user would lose theirs.
    expect(await focused()).toBe("promptInput");
  });

  test("answers at once in the conversation over which the user saved it, and in no other", async () => {
    await start();
    await expect.poll(role).toBe("Ada: Selected");
    await revise();
    // This revision belongs to another character. The newer Ada is merely offered, and the pins
    // stay as they are until `ada2` itself is saved.
    await inPage(({ saveByHand }) => saveByHand("bo2"));
    await button().waitFor();
    expect(await pins()).toEqual(["ada1"]);
    await inPage(({ saveByHand }) => saveByHand("ada2"));
    await expect.poll(pins).toEqual(["ada1", "ada2"]);
  });
});

describe("importing a card", () => {
  test("of two dropped cards the first is previewed as text, can be tried again, and is used", async () => {
    await start(({ main }) => Object.assign(main.refusals, { commitCharacterImport: ["DISK_FULL"] }));
    expect(await inPage(async ({ drop }) => [await drop("one.png"), await drop("two.png")])).toEqual([
      true,
      false,
    ]);
    expect(await focused()).toBe("characterImportCommitBtn");
    // These are rendered texts: had the card's name been inserted as markup, the tags would be
    // missing here.
    expect(await texts(".character-name, [role=note]")).toEqual([
      "<b>Eve</b>",
      "The card holds scripts. They are never run.",
      "ODD",
    ]);
    await bench.page.keyboard.press("Enter");
    await expect.poll(notice).toEqual([expect.stringContaining("disk is full")]);
    // Pressed without focusing anew, so the commit button must have the focus again after the
    // failure.
    await bench.page.keyboard.press("Enter");
    await expect.poll(role).toBe("Eve: Selected");
    expect((await bench.calls("commitCharacterImport")).at(-1)).toEqual([
      { previewToken: "one.png", duplicateResolution: "create_copy" },
    ]);
  });

  test("a card whose character is there already updates it, or becomes a second one", async () => {
    await start(({ main }) => {
      main.namesake = { entityId: "eve" };
    });
    // Both answers to the question are tried in one page, so the second round also shows that a
    // finished import leaves room for the next.
    for (const [button, duplicateResolution] of [
      ["#characterImportCommitBtn", "update_existing"],
      ["#characterImportCopyBtn", "create_copy"],
    ] as const) {
      await inPage(({ drop }) => drop("eve.png"));
      expect(await texts(".character-import-facts li")).toEqual(
        expect.arrayContaining([
          expect.stringContaining("A long card"),
          "You have a character of this name already. Update it with this card, or keep both?",
        ]),
      );
      await click(button);
      await expect
        .poll(async () => (await bench.calls("commitCharacterImport")).at(-1))
        .toEqual([{ previewToken: "eve.png", duplicateResolution }]);
      await expect.poll(role).toBe("Eve: Selected");
    }
  });

  test("a commit that ends in another conversation binds nothing and leaves the preview there alone", async () => {
    await start(({ main }) => main.held.add("commitCharacterImport"));
    await inPage(({ drop }) => drop("one.png"));
    await click("#characterImportCommitBtn");
    await inPage(({ show }) => show("b"));
    await inPage(({ drop }) => drop("two.png"));
    await inPage(({ main }) => main.release("commitCharacterImport"));
    // The click needs an enabled button, so it also proves that the preview of the second card
    // survived the end of the first one's commit.
    await click("#characterImportCancelBtn");
    // The first card was stored in the library all the same; only the binding is left out, as
    // `commitImport` answers null for a preview no longer shown.
    expect(await texts(".character-name")).toContain("Eve");
    expect(await bench.calls("setSessionCharacterBinding")).toEqual([]);
  });

  test("a file that is no card is attached when dropped and told when picked; a late failure is told too", async () => {
    await start(({ main }) => {
      // The first code meets the dropped file, the second the picked one. The third preview finds
      // the queue empty and succeeds.
      main.refusals.previewCharacterImport = ["NOT_A_CHARACTER_CARD", "NOT_A_CHARACTER_CARD"];
      main.refusals.commitCharacterImport = ["IMPORT_SOURCE_CHANGED"];
      main.held.add("commitCharacterImport");
    });
    expect(await inPage(({ drop }) => drop("photo.png"))).toBe(false);
    await open();
    await click("#characterImportBtn");
    await expect.poll(notice).toEqual([expect.stringContaining("This file is not a character card.")]);
    await click("#characterImportBtn");
    await click("#characterImportCommitBtn");
    // It cannot be taken back any more.
    expect(await find("#characterImportCancelBtn").isDisabled()).toBe(true);
    // Leaves the preview while its commit is pending. With no popover to carry a notice, the
    // failure has to come as a toast.
    await bench.page.keyboard.press("Escape");
    await inPage(({ main }) => main.release("commitCharacterImport"));
    expect(await texts(".toast-msg")).toEqual([expect.stringContaining("Import the card again")]);
    // A commit that failed out of sight must not leave the import busy, or this card would be
    // turned away.
    expect(await inPage(({ drop }) => drop("next.png"))).toBe(true);
  });
});

describe("the scene", () => {
  const settings = () => texts("#characterSceneSection .tovix-select-label");
  const press = async (...keys: string[]) => {
    for (const key of keys) await bench.page.keyboard.press(key);
  };
  beforeEach(async () => {
    await start(({ main }) => {
      main.a.scene = {
        participants: [{ name: "Ada" }, { name: "Bo" }],
        replyStrategy: "semantic",
        promptMode: "swap",
      };
    });
    await open();
    await expect.poll(settings).toEqual(["By meaning", "Only the speaker's"]);
  });

  test("two quick changes by keyboard are both stored, and a refused one goes back", async () => {
    expect(await texts("#characterSceneSection > bdi")).toEqual(["Ada, Bo", "It rains. | Bo is late."]);
    await inPage(({ main }) => main.held.add("updateScene"));
    await find("#characterManageBtn").focus();
    // The keys change the prompt mode and the clicks below the strategy, both while `updateScene`
    // is held. Had the second change started from the old scene, `promptMode` would end as `swap`
    // again.
    await press("ArrowUp", "ArrowDown", "End", "Enter", "Shift+Tab");
    await click("#characterSceneStrategyCustomButton");
    await click("[data-value=pooled]");
    await inPage(({ main }) => main.release("updateScene"));
    await expect
      .poll(() => inPage(({ main }) => main.a.scene))
      .toMatchObject({ replyStrategy: "pooled", promptMode: "join" });

    await inPage(({ main }) => Object.assign(main.refusals, { updateScene: ["NO_SESSION"] }));
    await press("ArrowDown", "Home", "Enter");
    await bench.settle();
    // Two stored changes and the refused one: the refusal is not tried again by itself.
    expect(await bench.calls("updateScene")).toHaveLength(3);
    expect(await settings()).toEqual(["From the pool", "Everyone's together"]);
  });

  test("goes at once with its conversation", async () => {
    await inPage(({ main, show }) => {
      main.held.add("getScene");
      show("b");
    });
    // Checked without a poll while the scene of "b" is still held: the old settings must not stay
    // on screen until it arrives.
    expect(await settings()).toEqual([]);
  });
});

describe("a draft", () => {
  // Works out what a message sent now from "a" would carry along; null means that no authoring
  // options go with it.
  const sendOptions = () =>
    inPage(({ characterAuthoring: markers, pageElement }) => {
      const input = pageElement("promptInput", HTMLTextAreaElement);
      const marker = markers.readCharacterAuthoringMarker(input, input.value.trim());
      return marker && markers.characterAuthoringOptions(marker, "a");
    });
  beforeEach(async () => {
    await start();
    await inPage(({ showReceipt }) => showReceipt());
  });

  test("is tried once for a double click, and used although its token has expired", async () => {
    await inPage(({ main }) => main.held.add("getReceiptActions"));
    // The second click falls while the first still waits for its actions, the moment at which a
    // second trial could start.
    await find("[data-action=preview]").dblclick();
    await inPage(({ main }) => main.release("getReceiptActions"));
    await expect.poll(role).toBe("Draft character: On trial");
    expect(await bench.calls("startPreview")).toHaveLength(1);

    await inPage(({ main }) => {
      // Two refusals but only one retry by the user: the control has to get past the other one on
      // its own.
      main.refusals.activatePreview = ["CHARACTER_BINDING_CONFLICT", "CHARACTER_ACTION_FORBIDDEN"];
    });
    await click("[data-action=activate]");
    await expect.poll(() => texts(".character-preview-status")).toEqual(["That did not work. Try again."]);
    await click("[data-action=activate]");
    await expect.poll(role).toBe("Eve: Selected");
    expect(await find("#characterPreviewBanner").isHidden()).toBe(true);
    await expect
      .poll(() => texts(".character-result-card .character-note"))
      .toEqual(["Character · v2 · In use here"]);
  });

  test("of adjusting and creating the later wish counts, and only in its own conversation", async () => {
    await find("#promptInput").fill("  a pirate ");
    await click("[data-action=adjust]");
    await expect.poll(sendOptions).toEqual({ characterWorldsAdjustmentHandle: "handle" });
    await open();
    await click("#characterCreateBtn");
    expect(await sendOptions()).toEqual({ characterAuthoringKind: "character" });
    // The prompt gets an opening line and keeps the user's words, trimmed, beneath it. Replacing
    // the text with the bare words, as the next step does, takes the wish back.
    expect(await find("#promptInput").inputValue()).toMatch(/^Create a character.*\na pirate$/);
    await find("#promptInput").fill("a pirate");
    expect(await sendOptions()).toBeNull();

    await inPage(({ main }) => main.held.add("getReceiptActions"));
    await click("[data-action=adjust]");
    // The adjustment was asked for in "a"; its answer arrives while "b" is shown and must not mark
    // the input there.
    await inPage(({ show }) => show("b"));
    await inPage(({ main }) => main.release("getReceiptActions"));
    expect(await sendOptions()).toBeNull();
  });

  test("an adjustment gets its handle at each send, stops the send without one, and can be cancelled", async () => {
    await find("#promptInput").fill("Warmer");
    await click("[data-action=adjust]");
    await expect.poll(sendOptions).toEqual({ characterWorldsAdjustmentHandle: "handle" });
    expect(await texts("#characterAdjustedName")).toEqual(["Eve"]);
    await inPage(({ main }) =>
      Object.assign(main.refusals, { adjustTarget: ["CHARACTER_ACTION_FORBIDDEN"] }),
    );
    expect(await sendOptions()).toBeNull();
    expect(await texts(".toast-msg")).toEqual([expect.stringContaining("no longer available")]);
    // The refusal cost one send but did not end the adjustment: the next call asks for a handle
    // again and gets one.
    expect(await sendOptions()).not.toBeNull();
    await click("#characterAdjustmentCancelBtn");
    expect([await sendOptions(), await focused(), await find("#promptInput").inputValue()]).toEqual([
      null,
      "promptInput",
      "Warmer",
    ]);
  });

  test("on trial says when it could not be applied", async () => {
    await click("[data-action=preview]");
    await expect.poll(role).toBe("Draft character: On trial");
    await inPage(({ happen }) => {
      happen("turn.started");
      // `eve1` is the revision on trial, so its being bypassed concerns the draft, and the banner
      // drops "On trial".
      happen("character.application", { status: "bypassed", revisionId: "eve1" });
    });
    await expect.poll(role).toBe("Draft character: Not applied");
  });

  test("a refused action says so, and a block that is no receipt offers none", async () => {
    await inPage(({ main }) =>
      Object.assign(main.refusals, {
        getReceiptView: ["CHARACTER_ACTION_FORBIDDEN"],
        startPreview: ["DISK_FULL"],
      }),
    );
    for (const [action, told] of [
      ["view", "Action failed"],
      ["preview", "disk is full"],
    ] as const) {
      await click(`[data-action=${action}]`);
      await expect.poll(() => texts(".character-result-status")).toEqual([expect.stringContaining(told)]);
    }
    // Each receipt is spoiled in a single field, so each of the four checks has to work by itself.
    const broken = await inPage(({ showReceipt }) =>
      [{ schemaVersion: 2 }, { displayName: "" }, { revisionNumber: 1.5 }, { provenance: "web" }].map(
        showReceipt,
      ),
    );
    // As a set, the four results must collapse into this one text; a single receipt still accepted
    // would add another.
    expect(new Set(broken)).toEqual(new Set(["Character draft unavailable"]));
  });
});
