/*
 * Drives the composer in a real browser page, as a person would with keys and pointer, and checks
 * what stays in the field and what reaches the main process. Before each test the page is loaded,
 * the composer started and the input focused. A test then sets the answers that calls will get,
 * plays runtime events with `happen`, and types. The outcome is read from the page and from the
 * recorded calls. Answers and events must be in place before the key press that needs them, and
 * results that arrive later are polled.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type PageBench, pageRunner, startPageBench } from "../base/testing/bench.ts";

/**
 * Only the type is imported, so the entry's code runs in the page and not in the test process.
 */
type Entry = typeof import("./testing/entry.ts");

/**
 * The composer is handed nothing but this markup, so the ids here must match those that the tests
 * look up. `elsewhere` is a field outside the form, for keys that are not meant for the message.
 */
const BODY = `<div id="dropOverlay" hidden></div>
  <button id="interruptBtn" hidden>Stop</button><button id="newChatBtn" hidden></button>
  <input id="elsewhere"><div style="block-size: 400px"></div>
  <form id="composer" class="composer">
    <div id="promptSuggestions" hidden></div><div id="messageQueueArea" hidden></div>
    <div id="filePreviewArea" hidden></div>
    <textarea id="promptInput" rows="1"></textarea>
    <div class="composer-toolbar">
      <button id="attachBtn" type="button" hidden></button><select id="sessionPermissionModeSelect" hidden></select>
      <button id="sendBtn" type="submit"></button>
    </div>
  </form>`;

/**
 * Set in `beforeAll`, after the helpers below are defined. That is why they are functions that
 * read it when called: a locator built here at load time would find it undefined.
 */
let bench: PageBench;

// One bench serves the whole file, and its start may take up to 60 seconds before the hook fails.
beforeAll(async () => {
  bench = await startPageBench({ entry: "composer/testing/entry.ts" });
}, 60_000);
// If the start has failed there is no bench, and the `?.` keeps a second error from hiding the
// first.
afterAll(() => bench?.stop());
// The order matters: the composer needs the markup to be there, and the focus must come last so
// that the first key of a test lands in the input.
beforeEach(async () => {
  await bench.load(BODY);
  await inPage((base) => base.startComposer());
  await input().focus();
});

/**
 * The function runs inside the page and gets the entry's exports as its first argument. It cannot
 * see variables of the test, so such values are passed as a further argument, as `turnId` is
 * further down.
 */
const inPage = pageRunner<Entry>(() => bench);
const input = () => bench.page.locator("#promptInput");
const type = (text: string) => bench.page.keyboard.type(text);
/**
 * Chains the presses so that a key goes out when the one before it is done, without waiting for
 * what the page makes of it. Two quick Enters are therefore a fair test of sending twice.
 */
const press = (...keys: string[]) =>
  keys.reduce((before, key) => before.then(() => bench.page.keyboard.press(key)), Promise.resolve());
const written = () => input().inputValue();
/**
 * Reads what is there at this moment and does not wait for a chip to appear. Where the page needs
 * time, the call belongs in `expect.poll`. The same holds for the toasts and choices below.
 */
const chips = () => bench.page.locator(".file-chip-name").allInnerTexts();
const toasts = () => bench.page.locator(".toast-msg").allInnerTexts();
/** As another area marks what is written. */
const mark = () => input().evaluate((element) => element.setAttribute("data-mark", "handle"));
/**
 * An empty list also means that no choice is on screen.
 */
const choices = () => bench.page.locator(".choose-dialog-action").allInnerTexts();
const called = (name: string) => bench.calls(name);
/**
 * Keeps the first and third argument of a call, the text and the conversation, and drops the files
 * between them. Other members with the same order of arguments, such as `steerMessage`, are read
 * by giving their name.
 */
const sent = async (member = "sendMessage") => (await called(member)).map(([text, , id]) => [text, id]);

// The first Enter meets an empty field and must send nothing. Blanks around the text are cut while
// the line break inside stays, so "  Hello", a break and "there " go out as "Hello\nthere".
test("Enter sends once what the conversation holds, whatever waits before the composer is emptied", async () => {
  await press("Enter");
  await type("  Hello");
  await press("Shift+Enter");
  await type("there ");
  await press("Enter");
  expect(await written()).toBe("");
  await inPage(({ main }) => {
    // The expansion answers after 80 ms, which leaves time for the second Enter to arrive while
    // the first is still waiting. "Review all" must nevertheless be in the list once.
    main.answers.expandCommand = () =>
      new Promise((resolve) => setTimeout(resolve, 80, { ok: true, expanded: { prompt: "Review all" } }));
  });
  await type("/review all");
  await press("Enter", "Enter");
  await expect.poll(sent).toEqual([
    ["Hello\nthere", "a"],
    ["Review all", "a"],
  ]);
  // Whether it is a rule, a reminder or an order, the assistant tells.
  await type("记住：每天晚上9点提醒我吃药");
  await press("Enter");
  await expect.poll(async () => (await sent()).at(-1)).toEqual(["记住：每天晚上9点提醒我吃药", "a"]);
});

test("a refused message comes back whole, also after a switch, and never over newer words", async () => {
  await inPage(({ main, store, staged }) => {
    store.set("pendingFiles", [staged("plan.pdf")]);
    // The answer is held until the test fires `refuse`. With `once`, a listener serves one
    // message, so the second sending further down waits for a refusal of its own.
    main.answers.sendMessage = () =>
      new Promise((resolve) => {
        addEventListener("refuse", () => resolve({ ok: false, error: "NO_SESSION" }), { once: true });
      });
  });
  const refuse = () => bench.page.evaluate(() => void dispatchEvent(new Event("refuse")));
  await type("First");
  await mark();
  await press("Enter");
  // The field and the chips are emptied at once, before the main process has answered.
  expect([await written(), await chips()]).toEqual(["", []]);
  // The refusal arrives while another conversation is on screen. Its words must stay as they are,
  // and the refused message must wait in "a" with its file and its mark.
  await inPage(({ show }) => show("b"));
  await type("For b");
  await refuse();
  await expect.poll(toasts).toEqual(["This conversation no longer exists."]);
  expect(await written()).toBe("For b");
  await inPage(({ show }) => show("a"));
  expect([await written(), await chips(), await input().getAttribute("data-mark")]).toEqual([
    "First",
    ["plan.pdf"],
    "handle",
  ]);

  // Here newer words stand in the same conversation when the refusal comes. The old message is
  // then offered by a button, and goes in front of them with a blank line between.
  await press("Enter");
  await type("Second");
  await refuse();
  await bench.page.getByRole("button", { name: "Put back" }).click();
  expect([await written(), await chips()]).toEqual(["First\n\nSecond", ["plan.pdf"]]);
  // Takes apart the arguments of the first call: text, files, conversation, files as shown,
  // options. The defaults let a missing call fail in the expectation and not while it is taken
  // apart.
  const [[, files, , shown, options] = []] = await called("sendMessage");
  expect([files, shown]).toMatchObject([
    [{ id: "plan.pdf", path: "/staging/plan.pdf" }],
    [{ name: "plan.pdf" }],
  ]);
  // The mark set on the field before the first sending travels with the message as this option,
  // and no other option is beside it.
  expect(options).toEqual({ characterWorldsAdjustmentHandle: "handle" });
});

test("a message that nobody has written down yet is a draft again after a crash, and no longer than that", async () => {
  // Loading the page again stands for the crash. The answers live in the page and are lost with
  // it, so they are set anew before the composer starts.
  const restart = async () => {
    await bench.load(BODY);
    await inPage(async ({ main, startComposer, store, staged }) => {
      main.answers.sendMessage = () => new Promise((resolve) => addEventListener("answer", resolve));
      await startComposer();
      // Files that the composer has brought back itself are left as they are. The file is staged
      // only where none is there.
      if (store.get("pendingFiles").length === 0) store.set("pendingFiles", [staged("plan.pdf")]);
    });
    await input().focus();
  };
  await restart();
  await type("First");
  await press("Enter");
  await type("Next");
  await restart();
  expect([await written(), await chips()]).toEqual(["First\n\nNext", ["plan.pdf"]]);

  await press("Enter");
  await type("Later");
  // The event that shows the message has been written down. From then on its text must no longer
  // come back, and an empty list of draft files is reported.
  const committed = { type: "user.committed", payload: { text: "First\n\nNext" } };
  await bench.push("onRuntimeEvents", { sessionId: "a", events: [committed] });
  expect((await called("keepDraftFiles")).at(-1)).toEqual([[]]);
  await restart();
  expect(await written()).toBe("Later");
  await press("Enter");
  // The waiting promise resolves with the event itself, so the `ok` put on the event is what the
  // composer reads as the answer.
  await bench.page.evaluate(() => void dispatchEvent(Object.assign(new Event("answer"), { ok: true })));
  await restart();
  expect(await written()).toBe("");
});

test("a message that waits for a silent key store is not left without a word", async () => {
  const { clock } = bench.page;
  // The page's timers must be under the test's control before the message goes out, or the wait
  // would run on real time.
  await clock.install();
  await inPage(({ main }) => {
    main.answers.sendMessage = () => new Promise(() => undefined);
  });
  await type("Hello");
  await press("Enter");
  // The clock may move only once the call has been made. Moved earlier, it would run before the
  // wait for an answer has begun.
  await expect.poll(sent).toHaveLength(1);
  await clock.fastForward(2000);
  await expect.poll(toasts).toEqual([expect.stringContaining("still being made ready")]);
});

test("a message stays in the composer when the role that it was meant for is refused", async () => {
  await bench.load(BODY);
  // The composer is started again because the one from `beforeEach` has no role that refuses.
  await inPage((base) => base.startComposer({ untilRoleHolds: async () => false }));
  await input().fill("For the lawyer");
  await press("Enter");
  // An empty list of calls proves something only after the page has come to rest; read at once, it
  // could merely be early.
  await bench.settle();
  expect([await written(), await sent()]).toEqual(["For the lawyer", []]);
});

test("words written while no conversation is there go to the next one, beside what waits in it", async () => {
  await type("For a");
  // With `null` no conversation is on screen. "For a" stays behind as the draft of "a", and what
  // is written now goes in front of it when "a" is shown again.
  await inPage(({ show }) => show(null));
  await type("For anybody");
  await inPage(({ show }) => show("a"));
  expect(await written()).toBe("For anybody\n\nFor a");
});

// The columns are the draft left before the load, the words typed after it, the texts that must go
// out, and what must stand in the field at the end. With an old draft nothing is sent: the new
// words are put before it, so that the person sees both first.
test.each([
  ["", "For a", ["For a"], ""],
  ["Old words", "For a", [], "For a\n\nOld words"],
])(
  "an Enter from before the page knows its conversation waits for it (draft: %j)",
  async (draft, words, goes, stays) => {
    await type(draft);
    await bench.load(BODY);
    await inPage((base) => {
      // Keeps the composer in the state in which the page does not yet know its conversation,
      // until the test fires `shown`.
      const isShown = new Promise<void>((resolve) => {
        addEventListener("shown", () => resolve(), { once: true });
      });
      return base.startComposer({ untilStateIsShown: () => isShown }, null);
    });
    await type(words);
    await press("Enter");
    expect([await written(), await sent()]).toEqual([words, []]);
    // The conversation must be shown before the event ends the wait, since the held Enter needs to
    // know where its message belongs.
    await inPage(({ show }) => {
      show("a");
      dispatchEvent(new Event("shown"));
    });
    await expect.poll(written).toBe(stays);
    expect((await sent()).map(([text]) => text)).toEqual(goes);
  },
);

test("while a turn runs the person chooses how the message goes, and to where it was written", async () => {
  await inPage(({ happen }) => happen("turn.started"));
  await type("More");
  await press("Enter");
  expect(await choices()).toEqual([
    "Send when it is done",
    "Add to the running task",
    "Stop, then send this",
  ]);
  // Escape puts the choice away without sending, and the words stay in the field.
  await press("Escape");
  expect(await written()).toBe("More");
  // A card that waits for the person does not block the message. The choice comes up again, with a
  // hint that the assistant is waiting.
  await inPage(({ happen }) => happen("hook.requested", { requestId: "h", hookName: "check" }));
  await press("Enter");
  await bench.page.getByText("The assistant is waiting for your choice above.").waitFor();
  // The conversation changes while the choice is open. The message must still go to "a", where it
  // was written, and "x" must stay out of it.
  await inPage(({ show }) => show("b"));
  await type("x");
  await bench.page.getByText("Add to the running task").click();
  await expect.poll(() => sent("steerMessage")).toEqual([["More", "a"]]);
  await inPage(({ show }) => show("a"));
  expect(await written()).toBe("");

  await inPage(({ happen }) => {
    happen("queue.updated", { items: [{ id: "q", text: "Waits", files: [], composerVisible: true }] });
  });
  await mark();
  await type("Now");
  await press("Enter");
  // With a marked message and another one waiting in the queue, two ways are offered in place of
  // three.
  expect(await choices()).toHaveLength(2);
  await bench.page.getByText("Stop, then send this").click();
  // It took the place of all that waited, and those words are the person's.
  await expect.poll(written).toBe("Waits");
  expect(await sent("interruptAndSend")).toEqual([["Now", "a"]]);
});

test("who writes on while the choice comes up loses no word", async () => {
  await inPage(({ happen }) => happen("turn.started"));
  await type("More");
  await press("Enter");
  expect(await choices()).toHaveLength(3);
  // Letters typed while the choice is open go into the field, the blank among them included. "and
  // thenn" less one letter leaves "and then", and Enter then settles the choice for "More" without
  // sending the new words.
  await type("and thenn");
  await press("Backspace", "Enter");
  await expect.poll(() => sent()).toEqual([["More", "a"]]);
  await expect.poll(written).toBe("and then");
  await press("Enter");
  expect(await choices()).toHaveLength(3);
  // A blank with no letters before it counts as the key that takes the offered choice, so the
  // second message goes out and no blank is left in the field.
  await type(" ");
  await expect.poll(() => sent()).toHaveLength(2);
  expect(await written()).toBe("");
});

test("who writes while no field has the cursor loses no letter, and takes none from another field", async () => {
  const { page } = bench;
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  // Space and shortcuts have uses of their own in a page, so they must not pull the cursor into
  // the input. The first real letter does, and is itself written.
  await press("Space", "Control+KeyB");
  expect(await input().evaluate((element) => element === document.activeElement)).toBe(false);
  await type("Why ");
  // A button takes no text, so letters typed on it go to the message. `#elsewhere` is a field and
  // keeps its own.
  await page.locator("#attachBtn").focus();
  await type("not?");
  expect(await written()).toBe("Why not?");
  await page.locator("#elsewhere").focus();
  await type("sought");
  expect(await written()).toBe("Why not?");
});

test("Enter sends the next message as the last one, also after a restart, but stops no task", async () => {
  const begin = () => inPage(({ happen }) => happen("turn.started"));
  // Sends through the choice: with `way` by a click on that button, without it by Enter on the one
  // offered first. It also checks that three ways are offered and that the field is empty
  // afterwards.
  const sendAs = async (words: string, way?: string) => {
    await type(words);
    await press("Enter");
    expect(await choices()).toHaveLength(3);
    await (way ? bench.page.getByText(way).click() : press("Enter"));
    await expect.poll(written).toBe("");
  };
  await begin();
  await sendAs("The teacher wants footnotes", "Add to the running task");
  await sendAs("and a cover");
  // Stopping is a choice for this one message. The next Enter must add to the running task again,
  // as before, which makes "with my name" the third entry of the list below.
  await sendAs("Stop", "Stop, then send this");
  await sendAs("with my name");
  expect((await sent("steerMessage")).map(([text]) => text)).toEqual([
    "The teacher wants footnotes",
    "and a cover",
    "with my name",
  ]);
  // The recorded calls begin anew with the load, so the list holds just "in blue". That it went by
  // `steerMessage` shows that the last way outlives a restart.
  await bench.load(BODY);
  await inPage((base) => base.startComposer());
  await begin();
  await sendAs("in blue");
  expect((await sent("steerMessage")).map(([text]) => text)).toEqual(["in blue"]);
  await sendAs("Then a summary", "Send when it is done");
});

test("a message that waits for a choice goes out when the turn ends, once", async () => {
  await inPage(({ happen }) => happen("turn.started"));
  await type("More");
  await press("Enter");
  expect(await choices()).toHaveLength(3);
  // With the turn over there is nothing left to choose. The message goes out by itself, once, and
  // the choice closes.
  await inPage(({ happen }) => happen("turn.completed"));
  await expect.poll(() => sent()).toEqual([["More", "a"]]);
  expect([await choices(), await written()]).toEqual([[], ""]);
});

test("words answer the question that waits, and start a turn once nobody waits for them", async () => {
  await inPage(({ happen }) => {
    happen("turn.started");
    happen("user_question.requested", { requestId: "r", questions: [{ question: "Which?" }] });
  });
  await type("The first");
  await press("Enter");
  // The answer goes to the request and not out as a message. It carries the conversation, the
  // request, the answers by question, and the text.
  await expect
    .poll(() => called("respondUserQuestion"))
    .toEqual([["a", "r", { "Which?": "The first" }, "The first"]]);
  // A refusal of this kind means the question still stands, so the words come back into the field
  // to be tried again.
  await inPage(({ main }) => {
    main.answers.respondUserQuestion = () => ({ ok: false, error: "INVALID_PAYLOAD" });
  });
  await type("Again");
  await press("Enter");
  await expect.poll(written).toBe("Again");
  // Here the question no longer waits. As the turn still runs, the words are treated like any
  // other message and the three ways are offered.
  await inPage(({ main }) => {
    main.answers.respondUserQuestion = () => ({ ok: false, error: "NOT_PENDING" });
  });
  await press("Enter");
  await expect.poll(choices).toHaveLength(3);
  await press("Escape");
  // Once the turn has ended, the same words start a new one without a choice.
  await inPage(({ happen }) => happen("turn.interrupted", { interrupted: true }));
  await press("Enter");
  await expect.poll(sent).toEqual([["Again", "a"]]);
});

test("a file answers the question that waits: the running turn gets it, and then the answer", async () => {
  await inPage(({ happen, store, staged }) => {
    happen("turn.started");
    happen("user_question.requested", { requestId: "r", questions: [{ question: "Which list?" }] });
    store.set("pendingFiles", [staged("customers.csv")]);
  });
  await type("This one");
  await press("Enter");
  // An answer is text alone, so the file's name is added to it on a line of its own. The file
  // itself reaches the turn through `steerMessage`.
  await expect
    .poll(() => called("respondUserQuestion"))
    .toEqual([["a", "r", { "Which list?": "This one\ncustomers.csv" }, "This one\ncustomers.csv"]]);
  const [[text, files] = []] = await called("steerMessage");
  expect([text, files]).toMatchObject(["This one", [{ name: "customers.csv" }]]);
  expect([await choices(), await written(), await chips()]).toEqual([[], "", []]);

  // While a file is read, the card may be answered and the next question come.
  await inPage(({ main, happen, store, staged }) => {
    // The answer to the call is used to change the question while the file is on its way: "r" is
    // settled and "next" takes its place.
    main.answers.steerMessage = () => {
      happen("user_question.resolved", { requestId: "r" });
      happen("user_question.requested", { requestId: "next", questions: [{ question: "Which colour?" }] });
      return { ok: true, steered: true };
    };
    store.set("pendingFiles", [staged("more.csv")]);
  });
  await press("Enter");
  await expect.poll(toasts).toContain("Added to the running task.");
  // Still the one answer from before. The file was sent while "r" waited, so it must not be taken
  // as a reply to "Which colour?".
  expect(await called("respondUserQuestion")).toHaveLength(1);

  // The main process takes a card back that such a message has overtaken.
  await inPage(({ happen, store, staged }) => {
    happen("user_question.resolved", { requestId: "next" });
    happen("permission.requested", {
      requestId: "p",
      toolName: "mail_send_mail",
      input: { to: "li@a.test" },
    });
    store.set("pendingFiles", [staged("prices.xlsx")]);
  });
  await press("Enter");
  await expect.poll(async () => (await called("steerMessage")).length).toBe(3);
  // A file sent while a permission is asked for goes to the turn without a choice, and does not
  // say yes or no for the person.
  expect([await choices(), await called("respondPermission")]).toEqual([[], []]);
});

test("an empty composer stops the running turn, and what waited behind it comes back", async () => {
  const { page } = bench;
  const send = page.locator("#sendBtn");
  expect(await send.isDisabled()).toBe(true);
  // Starts a turn with a message waiting behind it, and uses the turn's id for the waiting item
  // too. The id is passed in because the function runs in the page.
  const start = (turnId: string) =>
    page.evaluate((id) => {
      const { happen, staged } = globalThis.base as unknown as Entry;
      happen("turn.started", {}, "a", id);
      const files = [staged("table.csv")];
      happen("queue.updated", { items: [{ id, text: "Later", files, composerVisible: true }] }, "a", id);
    }, turnId);
  await start("t1");
  expect(await send.getAttribute("aria-label")).toBe("Stop");
  await press("Enter");
  expect(await called("interrupt")).toEqual([]);
  // The second click falls on a button that has changed its meaning: the words that came back make
  // it "Send" again. It must neither stop twice nor send them.
  await send.dblclick();
  await expect.poll(written).toBe("Later");
  expect(await chips()).toEqual(["table.csv"]);
  expect(await send.getAttribute("aria-label")).toBe("Send");
  await press("Enter");
  expect(await toasts()).toEqual(["The last task is still stopping. Please try again in a moment."]);

  await inPage(({ happen }) => happen("turn.interrupted", { interrupted: true }));
  await press("Escape");
  await start("t2");
  // Whoever has clicked into the conversation to read is heard as well, but not who gives up a search.
  await page.evaluate(() =>
    document.body.append(Object.assign(document.createElement("input"), { id: "search" })),
  );
  await page.locator("#search").press("Escape");
  // Still the one stop from the double click. Neither the Escape after the turn had ended nor the
  // one in the search field has added another.
  expect(await called("interrupt")).toHaveLength(1);
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  await press("Escape");
  await expect.poll(() => called("interrupt")).toHaveLength(2);

  // Whoever closes a dialog presses Escape once more than it takes.
  await inPage(({ happen }) => happen("turn.interrupted", { interrupted: true }, "a", "t2"));
  await start("t3");
  await inPage(({ openLayer }) => {
    const element = document.body.appendChild(document.createElement("dialog"));
    const layer = openLayer({ element, modal: true, onDismiss: () => layer.close() });
  });
  // The first Escape closes the dialog. The second follows at once and must not reach the running
  // turn, so the count stays at two.
  await press("Escape", "Escape");
  await bench.settle();
  expect(await called("interrupt")).toHaveLength(2);
});

test("commands and files are offered while one writes, by keyboard and pointer", async () => {
  const { page } = bench;
  const rows = () => page.locator(".composer-mention-item").allInnerTexts();
  // Capitals make no difference: "/RE" finds both commands. Only the first line of a row is
  // compared, as the name stands there.
  await type("/RE");
  await expect
    .poll(async () => (await rows()).map((row) => row.split("\n")[0]))
    .toEqual(["/review", "/report"]);
  // From the first row ArrowUp goes round to the last. Enter then takes the command and does not
  // send it.
  await press("ArrowUp", "Enter");
  expect(await written()).toBe("/report ");
  expect(await sent()).toEqual([]);

  // The @ inside "a@b" opens no list, as it stands within a word. The one after the blank does.
  await type("a@b and @no");
  await expect.poll(rows).toEqual(["notes/plan.md"]);
  // What is typed before the next answer belongs to the name, too.
  await type("te");
  await press("Tab");
  expect(await written()).toBe("/report a@b and @notes/plan.md ");
  await type("@报");
  await page.locator(".composer-mention-item").click();
  expect(await written()).toBe("/report a@b and @notes/plan.md @报告.docx ");
  // Chinese is written without blanks, so an @ right behind such a character must open the list,
  // unlike the one in "a@b".
  await type("请看@");
  await expect.poll(rows).toHaveLength(5);
  await press("Escape");
  expect(await page.locator(".composer-mention-popover").isVisible()).toBe(false);
  await press("Control+Z");
  expect(await written()).not.toContain("docx @");
});

test("a file whose name has blanks is taken by Enter, however fast, and the words behind it are sent", async () => {
  await type("Sum up @sales q3");
  // Enter may come before the list of files has. It must wait for it and complete the name, and
  // not send the half-written one.
  await press("Enter");
  await expect.poll(written).toBe("Sum up @sales q3.xlsx ");
  await type("for Anna");
  await press("Enter");
  await expect.poll(() => sent()).toEqual([["Sum up @sales q3.xlsx for Anna", "a"]]);
  // These go out as they stand: a name that no file has, a file name already whole, and a whole
  // word that is also part of a file's name.
  for (const whole of ["@nobody here", "@sales q3.xlsx", "by @mira"]) {
    await type(whole);
    await press("Enter");
    await expect.poll(async () => (await sent()).at(-1)).toEqual([whole, "a"]);
  }
  await type("Sum up @notes/plan.md");
  await expect.poll(() => bench.page.locator(".composer-mention-item").count()).toBe(1);
  await press("Enter");
  // One message from the start, three from the loop and this last one make five. The list was open
  // here, yet Enter sent, because the name was complete.
  await expect.poll(() => sent()).toHaveLength(5);
});

test("Enter completes a word that breaks off, and sends whole ones, though the name of a file has them too", async () => {
  const { page } = bench;
  const rows = page.locator(".composer-mention-item");
  const marked = page.locator(".composer-mention-item.is-active");
  // The second value is what Enter must leave in the field. An empty one means that the text was
  // sent.
  for (const [text, left] of [
    ["Sign it @mira", ""],
    ["右下角写 @温晚", ""],
    ["@mir", "@art/card-mira_2.pdf "],
    ["@报", "@报告.docx "],
    ["@", "@notes/plan.md "],
  ] as const) {
    await type(text);
    await rows.first().waitFor();
    // The marked row tells the person beforehand what Enter will do: one is marked where it
    // completes, none where it sends, although the list is open in both cases.
    expect(await marked.count(), text).toBe(left ? 1 : 0);
    await press("Enter");
    await expect.poll(written).toBe(left);
    await input().fill("");
  }
  expect(await sent()).toEqual([
    ["Sign it @mira", "a"],
    ["右下角写 @温晚", "a"],
  ]);
  await type("@mira");
  await expect.poll(() => rows.count()).toBe(1);
  // Whoever wants the file in spite of the whole word picks it with the arrow, and from then on
  // Enter takes it.
  await press("ArrowDown", "Enter");
  expect(await written()).toBe("@art/card-mira_2.pdf ");
});

test("in an Arabic page a text runs from the right although it begins with a name in Latin letters", async () => {
  // With `plaintext` the browser would set the direction of each line by its first strong letter,
  // and "Excel" would turn the line to the left. A right-to-left style alone is therefore not
  // enough.
  const runsFromRight = () =>
    input().evaluate((field) => {
      const { direction, unicodeBidi } = getComputedStyle(field);
      return direction === "rtl" && unicodeBidi !== "plaintext";
    });
  await inPage(({ setLocale }) => setLocale("ar"));
  await input().fill("Excel ملف المبيعات\n2026");
  expect(await runsFromRight()).toBe(true);
  await inPage(({ show }) => show("b"));
  // Here the text begins in Arabic but is mostly English, with 17 Latin letters to 7 Arabic ones,
  // and must not run from the right.
  await input().fill("ترجم هذا:\nThe sales of the year");
  expect(await runsFromRight()).toBe(false);
  // The direction must follow a switch of conversation, and below a change of language, without a
  // key being pressed.
  await inPage(({ show }) => show("a"));
  expect(await runsFromRight()).toBe(true);
  await inPage(({ setLocale }) => setLocale("en"));
  expect(await runsFromRight()).toBe(false);
});

test("Enter belongs to the input method while it composes", async () => {
  // The composition is made through the browser's debugging protocol, since ordinary key presses
  // do not start one.
  const session = await bench.page.context().newCDPSession(bench.page);
  await session.send("Input.imeSetComposition", { text: "nihao", selectionStart: 5, selectionEnd: 5 });
  await session.send("Input.dispatchKeyEvent", {
    type: "rawKeyDown",
    key: "Process",
    windowsVirtualKeyCode: 229,
  });
  // This Enter confirms the candidate of the input method and must not send the half-composed
  // text.
  await input().dispatchEvent("keydown", { key: "Enter", isComposing: true });
  await session.send("Input.insertText", { text: "你好" });
  expect([await written(), await sent()]).toEqual(["你好", []]);
  await press("Enter");
  expect(await sent()).toEqual([["你好", "a"]]);
});

test("what comes back finds its place beside what is being written", async () => {
  const stopWithWaiting = (turnId: string) =>
    inPage(({ happen }, id: string) => {
      happen("turn.started", {}, "a", id);
      const items = [{ id, text: "Later", files: [], composerVisible: true }];
      happen("queue.updated", { items }, "a", id);
      document.getElementById("interruptBtn")?.click();
    }, turnId);
  await type("Hello world");
  // Six steps back put the caret right behind "Hello", before the blank and "world".
  await press(...Array<string>(6).fill("ArrowLeft"));
  await stopWithWaiting("t1");
  await expect.poll(written).toBe("Later\n\nHello world");
  // What came back stands in front and has moved the words by seven characters. The caret must
  // move along from 5 to 12, so that " dear" lands behind "Hello".
  await type(" dear");
  expect(await written()).toBe("Later\n\nHello dear world");
  await inPage(({ happen }) => happen("turn.interrupted", { interrupted: true }));

  await input().fill("");
  const session = await bench.page.context().newCDPSession(bench.page);
  await session.send("Input.imeSetComposition", { text: "nihao", selectionStart: 5, selectionEnd: 5 });
  await stopWithWaiting("t2");
  await expect.poll(() => called("interrupt")).toHaveLength(2);
  // Writing to the field now would break the composition. The returned message waits until the
  // characters are settled, and is then put before them.
  expect(await written()).toBe("nihao");
  await session.send("Input.insertText", { text: "你好" });
  await expect.poll(written).toBe("Later\n\n你好");
});

test("what waits is listed without background work, and can be taken back", async () => {
  const { page } = bench;
  await inPage(({ happen }) => {
    happen("turn.started");
    const items = [
      { id: "1", text: "One", files: [{ name: "a.csv" }], composerVisible: true },
      { id: "2", text: "", files: [{}], composerVisible: true },
      { id: "3", text: "Scheduled", files: [], composerVisible: false },
    ];
    happen("queue.updated", { items });
  });
  const rows = page.locator(".message-queue-preview");
  // The third item is not meant for the composer and is left out. The second has neither text nor
  // a file name, so a general label stands for it.
  expect(await rows.allInnerTexts()).toEqual(["One · a.csv", "Attachments only"]);
  const remove = page.getByRole("button", { name: "Remove from the queue" }).last();
  await remove.focus();
  // Events keep coming while the turn runs. The button must keep its focus through them, or Enter
  // would not reach it.
  await inPage(({ happen }) => happen("assistant.delta", { text: "x" }));
  await press("Enter");
  expect(await called("cancelQueuedMessage")).toEqual([["a", "2"]]);
  await inPage(({ happen }) => happen("queue.updated", { items: [] }));
  expect(await page.locator("#messageQueueArea").isVisible()).toBe(false);
  // The focused button disappears with its row, so the cursor is given back to the input.
  expect(await page.evaluate(() => document.activeElement?.id)).toBe("promptInput");
});

test("an answer that is only being checked holds up no message, and asks nothing about it", async () => {
  await inPage(({ happen, main }) => {
    main.answers.sendMessage = () => ({ ok: true, queued: true, queueLength: 1, itemId: "1" });
    happen("turn.started");
    happen("assistant.unchecked", { text: "" });
  });
  await input().fill("And then?");
  await press("Enter");
  await expect.poll(() => called("sendMessage")).toHaveLength(1);
  // Although the main process says the message was queued, no note appears: all that is left of
  // the turn is the check of its answer.
  expect([await written(), await bench.page.locator(".toast-visible").count()]).toEqual(["", 0]);
});

test("the note that a message waits goes with the message", async () => {
  const { page } = bench;
  await inPage(({ happen, main }) => {
    main.answers.sendMessage = () => ({ ok: true, queued: true, queueLength: 1, itemId: "1" });
    happen("queue.updated", { items: [{ id: "1", text: "Later", files: [], composerVisible: true }] });
  });
  await input().fill("Later");
  await press("Enter");
  const note = page.locator(".toast-visible", { hasText: "waits for the running task" });
  await note.waitFor();
  // The note belongs to item "1". When that item leaves the queue, the note has nothing more to
  // say and must be gone at once.
  await inPage(({ happen }) => happen("queue.updated", { items: [] }));
  expect(await note.count()).toBe(0);
});

test("suggestions and examples are written out, not sent", async () => {
  const { page } = bench;
  // Comes to 99 characters after the trim, too long for a button. The label shows 77 of them and
  // an ellipsis, while a click writes the whole text.
  const long = "Long ".repeat(20).trim();
  await page.evaluate((text) => {
    const { happen, el, syncWorkbenchEmptyState } = globalThis.base as unknown as Entry;
    happen("turn.started");
    // Of the four entries the blank one and the number are dropped. The text may stand under
    // `prompt` or under `text`. Nothing is shown until the turn is over.
    happen("prompt_suggestions.updated", { suggestions: [" ", { prompt: text }, { text: "Short" }, 7] });
    const list = el("div", "", { id: "list" });
    document.body.append(list);
    syncWorkbenchEmptyState(list);
    syncWorkbenchEmptyState(list);
  }, long);
  const suggestions = page.locator(".prompt-suggestion-btn");
  expect(await suggestions.count()).toBe(0);
  await inPage(({ happen }) => happen("turn.completed", { ok: true }));
  await expect.poll(() => suggestions.allInnerTexts()).toEqual([`${long.slice(0, 77)}…`, "Short"]);
  await suggestions.first().click();
  expect([await written(), await suggestions.count()]).toEqual([long, 0]);
  expect(await page.locator("#sendBtn").isEnabled()).toBe(true);
  await page.locator(".workbench-empty-example").first().click();
  expect(await written()).toContain("summary");
  // A project that belongs to an app shows the app's own examples in place of the general ones.
  const ofApp = await inPage(({ buildWorkbenchEmpty, store }) => {
    const workspaceApp = { appId: "a", name: "A", version: "1", examples: { en: ["Make a film"] } };
    store.set("projects", [{ id: "app", name: "A", path: "/a", workspaceApp, sessions: [] }]);
    store.set("activeProjectId", "app");
    return buildWorkbenchEmpty().querySelector(".workbench-empty-examples")?.textContent;
  });
  expect(ofApp).toBe("Make a film");
  await inPage(({ el, syncWorkbenchEmptyState }) => {
    const list = document.getElementById("list");
    list?.append(el("article"));
    syncWorkbenchEmptyState(list);
  });
  // What remains is the article. The empty state has gone, and calling the function twice before
  // has left no second copy behind.
  expect(await page.locator("#list > *").count()).toBe(1);
  expect(await sent()).toEqual([]);
});

test("the permission menu stores the mode of the conversation on screen, full access after a yes", async () => {
  const { page } = bench;
  const button = page.locator("#sessionPermissionModeButton");
  expect(await button.innerText()).toBe("Ask first (default)");
  await button.focus();
  // The keys end on full access, which asks for a yes first. After Cancel nothing may be stored
  // and the button must show the old mode.
  await press("ArrowDown", "ArrowUp", "Enter");
  await page.locator(".confirm-dialog-cancel").click();
  expect(await called("setSessionPermission")).toEqual([]);
  expect(await button.innerText()).toBe("Ask first (default)");
  await button.click();
  await press("ArrowDown", "Escape");
  expect(await page.evaluate(() => document.activeElement?.id)).toBe("sessionPermissionModeButton");
  await button.click();
  // The state is read anew, with the same conversation on screen.
  await inPage(({ show }) => show("a"));
  // The menu was open when the state was read anew, and its entries must still work.
  await page.getByRole("option", { name: "Plan only" }).click();
  await expect.poll(() => button.innerText()).toBe("Plan only");
  expect(await called("setSessionPermission")).toEqual([["a", "plan"]]);
  // A remembered permission is what makes the entry "Ask again" appear in the menu.
  await page.evaluate(() => globalThis.assistantClient.respondPermission("a", "r", true, { remember: true }));
  await button.click();
  const askAgain = page.getByRole("option", { name: "Ask again" });
  await askAgain.waitFor();
  const menu = page.locator("#sessionPermissionModeMenu");
  // The menu must fit without scrolling even with the additional entry.
  expect(await menu.evaluate((list) => list.scrollHeight - list.clientHeight)).toBe(0);
  await askAgain.click();
  await expect.poll(toasts).toContainEqual(expect.stringContaining("is asked about again"));
  expect(await button.innerText()).toBe("Plan only");
  await button.click();
  expect(await page.getByRole("option", { name: "Ask again" }).count()).toBe(0);
  await press("Escape");
  await inPage(({ main }) => {
    main.answers.setSessionPermission = () => ({ ok: false, error: "BUSY" });
  });
  await button.click();
  // The main process refuses the change, so the button must go on showing the mode that really
  // holds.
  await press("Home", "Enter");
  await expect.poll(toasts).toContainEqual(expect.stringContaining("keeps the permissions it began with"));
  expect(await button.innerText()).toBe("Plan only");
});
