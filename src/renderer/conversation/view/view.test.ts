/*
 * Tests the conversation view in a real browser page, from runtime events to what the reader sees
 * and where it stands. The bench starts once, and each test gets a freshly loaded page in which
 * the entry has been started. Test code runs outside the page: `run` sends a function in as source
 * text, and helpers such as `shown`, `texts` and `topOf` read the result back. As drawing can take
 * several frames, most expectations poll until the page has caught up.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type PageBench, startPageBench } from "../../base/testing/bench.ts";

/**
 * A type alone, so the browser module is not loaded into the test process.
 */
type Entry = typeof import("./testing/entry.ts");

/**
 * The fixed height makes the panel scroll inside the page instead of stretching it. The view finds
 * the stack and the input by these ids.
 */
const PAGE = `<style>
    body { display: flex; flex-direction: column; block-size: 100vh }
    .messages-container { position: relative; flex: 1; min-block-size: 0 }
  </style>
  <div class="messages-container"><div id="sessionMessagesStack" class="session-messages-stack"></div></div>
  <button id="scrollToBottomBtn" hidden></button><textarea id="promptInput"></textarea>`;

let bench: PageBench;
let errors: string[] = [];

beforeAll(async () => {
  bench = await startPageBench({
    entry: "conversation/view/testing/entry.ts",
    answers: { getLocale: { ok: true, locale: "en" } },
  });
  // Uncaught errors and console errors are only collected; a test has to compare `errors` itself
  // to fail on them.
  bench.page.on("pageerror", ({ message }) => errors.push(message));
  bench.page.on("console", (message) => message.type() === "error" && errors.push(message.text()));
}, 60_000);
// The bench is undefined when its start has failed, and that failure should stay the one that is
// reported.
afterAll(() => bench?.stop());
beforeEach(async () => {
  await bench.load(PAGE);
  // Emptied after the load, so that errors of the page before do not count against this test.
  errors = [];
  await run((entry) => entry.start());
});

/** Runs in the page, with what the entry exports. */
const run = <Result>(work: (entry: Entry) => Result): Promise<Awaited<Result>> =>
  bench.page.evaluate<Awaited<Result>>(`(${work.toString()})(globalThis.base)`);

/** The keys of the messages on the page, with "live" for a turn whose answer is not committed yet. */
const shown = () =>
  bench.page
    .locator(".session-messages.is-active > .messages > *")
    .evaluateAll((articles) => articles.map((article) => article.getAttribute("data-message-key") ?? "live"));
const texts = () => bench.page.locator(".session-messages.is-active > .messages > *").allInnerTexts();
const panel = () => bench.page.locator(".session-messages.is-active");
/**
 * Zero at the very end: a content of 2000 px, scrolled by 1400 in a panel of 600. The tests allow
 * up to 2 px, since `scrollTop` may be a fraction.
 */
const fromEnd = () =>
  panel().evaluate((element) => element.scrollHeight - element.scrollTop - element.clientHeight);
/** How far a message stands below the upper edge. */
const topOf = (key: string) =>
  panel()
    .locator(`[data-message-key="${key}"]`)
    .evaluate((article) => Math.round(article.getBoundingClientRect().top));
const firstVisible = () =>
  panel()
    .locator("[data-message-key]")
    .evaluateAll((articles) => {
      // An article cut off by the upper edge still counts, as its lower edge is below zero on the
      // screen.
      const first = articles.find((article) => article.getBoundingClientRect().bottom > 0);
      return first?.getAttribute("data-message-key") ?? "";
    });
/**
 * The pointer has to be over the panel, because the browser scrolls what lies under it. A negative
 * number scrolls up.
 */
const wheel = async (by: number) => {
  await bench.page.mouse.move(300, 200);
  await bench.page.mouse.wheel(0, by);
};
/** Again and again: a turn of the wheel in the frame in which the view still settles is lost. */
const wheelToTop = () =>
  expect
    .poll(async () => {
      await wheel(-100_000);
      return panel().evaluate((element) => element.scrollTop);
    })
    .toBe(0);

test("the first words of an answer do not wait as long as the step before them", async () => {
  const { clock } = bench.page;
  await run((entry) => entry.open(entry.turns(1)));
  await clock.install();
  // From here on, timers in the page move only with `runFor`, so the waits below are exact and do
  // not depend on the speed of the machine.
  await clock.pauseAt(Date.now() + 60_000);
  await run((entry) => entry.push("n", ["turn.started"], ["tool.started", { id: "a", name: "bash" }]));
  await clock.runFor(20);
  await run((entry) => entry.push("n", ["tool.done", { id: "a", status: "done" }]));
  await clock.runFor(20);
  await run((entry) => entry.push("n", ["assistant.delta", { text: "Half" }]));
  // The words have 60 ms to appear, although a step was shown and ended just before them.
  await clock.runFor(60);
  expect((await texts()).at(-1)).toContain("Half");
  // Lets the timers of the page run by themselves again.
  await clock.resume();
});

// The turn first runs without a prompt and gets one afterwards, which must go in above the live
// article.
test("a turn is shown once: below its prompt while it runs, in the same article when it has ended", async () => {
  await run((entry) => {
    entry.open(entry.turns(1));
    entry.push("n", ["turn.started"], ["assistant.delta", { text: "Half" }]);
  });
  await expect.poll(shown).toEqual(["user:t0", "assistant:t0", "live"]);
  await run((entry) => entry.push("n", ["user.committed", { text: "Continue" }]));
  await expect.poll(shown).toEqual(["user:t0", "assistant:t0", "user:n", "live"]);

  await run((entry) => {
    // The mark sits on the element itself. Finding it on "assistant:n" later proves that the live
    // article was kept and not replaced by a new one.
    document.querySelector(".is-live")?.setAttribute("data-seen", "");
    entry.push("n", ["assistant.delta", { text: " done" }], ["turn.completed", { assistant: "Half done" }]);
    // What comes next arrives before anything was drawn.
    entry.push("m", ["user.committed", { text: "Continue" }], ["turn.started"]);
  });
  await expect.poll(shown).toEqual(["user:t0", "assistant:t0", "user:n", "assistant:n", "user:m", "live"]);
  expect(await bench.page.locator("[data-seen]").getAttribute("data-message-key")).toBe("assistant:n");
  expect((await texts())[3]).toContain("Half done");
  expect(await fromEnd()).toBeLessThan(2);
  expect(errors).toEqual([]);
});

// Covers two ways in which an answer goes away: another end of the same turn replaces it, or
// `assistant.supersedes` names its turn.
test("what stands for an unknown end gives way to the real one, and a repeated turn to its repetition", async () => {
  await run((entry) => {
    entry.open(entry.turns(1));
    entry.push("n", ["turn.started"], ["turn.dispatch_outcome_unknown", { assistant: "Nobody knows" }]);
  });
  await expect.poll(texts).toContainEqual(expect.stringContaining("Nobody knows"));
  await run((entry) => entry.push("n", ["turn.completed", { assistant: "All is well" }]));
  await expect.poll(texts).toContainEqual(expect.stringContaining("All is well"));
  // Still three messages, so the real end has replaced the first one and was not added beside it.
  expect(await shown()).toEqual(["user:t0", "assistant:t0", "assistant:n"]);
  await run((entry) => entry.push("n", ["assistant.supersedes", { supersedes: "n" }]));
  await expect.poll(shown).toEqual(["user:t0", "assistant:t0"]);

  await run((entry) => entry.push("m", ["turn.started"], ["assistant.delta", { text: "The same" }]));
  await expect.poll(shown).toEqual(["user:t0", "assistant:t0", "live"]);
  // Both events come in one batch, so the live article must go although its answer is committed
  // and superseded in the same step.
  await run((entry) =>
    entry.push(
      "m",
      ["turn.completed", { assistant: "The same" }],
      ["assistant.supersedes", { supersedes: "m" }],
    ),
  );
  await expect.poll(shown).toEqual(["user:t0", "assistant:t0"]);
});

test("older messages come in above the reader, in order, and nothing moves", async () => {
  await run((entry) => {
    const long = "Said before, at some length and with more than one paragraph.\n\n".repeat(12);
    // 90 turns make 180 messages, of which the newest 50 are loaded, exactly the short turns t65
    // to t89. The long ones arrive above them, where a wrong height would be noticed most.
    const messages = [...entry.turns(65, long), ...entry.turns(25, "Said before.", 65)];
    const page = globalThis as { arrive?: () => void };
    // The function that releases the page is kept on `globalThis`, because the functions given to
    // `run` share no variables with each other.
    entry.older.arrives = new Promise((resolve) => {
      page.arrive = resolve;
    });
    entry.open(messages);
  });
  await expect.poll(shown).toHaveLength(50);
  expect(await fromEnd()).toBeLessThan(2);
  // Reaching the top asks for older messages, which wait for `arrive`, so the place can be
  // measured before they come in.
  await wheelToTop();
  const before = await topOf("user:t65");
  await run(() => (globalThis as { arrive?: () => void }).arrive?.());
  // The first 50 and one more page of 50.
  await expect.poll(shown).toHaveLength(100);
  expect(await topOf("user:t65")).toBe(before);

  // Answers that get their size only now do not push away what is being read.
  for (let step = 0; step < 20; step += 1) {
    const reading = await firstVisible();
    const place = await topOf(reading);
    await wheel(-300);
    // Waits until the scrolling has taken effect; the next line then checks that it went 300 px
    // and no further. A jump caused by a new height above would show in the difference.
    await expect.poll(() => topOf(reading)).toBeGreaterThan(place + 200);
    expect(Math.abs((await topOf(reading)) - place - 300)).toBeLessThan(3);
  }
  await wheelToTop();
  // Each of the 90 turns once and in order, so the pages have been joined without gaps or doubles.
  const expected = Array.from({ length: 90 }, (_, index) => [`user:t${index}`, `assistant:t${index}`]).flat();
  await expect.poll(shown).toEqual(expected);
});

test("an answer that streams leaves alone who reads above", async () => {
  await run((entry) => {
    entry.open(entry.turns(20));
    entry.push("n", ["turn.started"], ["assistant.delta", { text: "First words" }]);
  });
  // The newest messages are drawn first; before the others there is nowhere to scroll to.
  await expect.poll(shown).toHaveLength(41);
  // Moves the reader away from the end, after which new words must no longer pull the panel down.
  await wheel(-500);
  await expect.poll(fromEnd).toBeGreaterThan(300);
  const before = await topOf("assistant:t15");
  const more = (entry: Entry) => entry.push("n", ["assistant.delta", { text: "\n\nMore words".repeat(40) }]);
  await run(more);
  // The answer has grown below the reader, so the distance to the end is larger while the place
  // should be the same.
  await expect.poll(fromEnd).toBeGreaterThan(1000);
  // The final answer is much shorter than what was streamed, so the list also shrinks below the
  // reader.
  await run((entry) => entry.push("n", ["turn.completed", { assistant: "Short" }]));
  await expect.poll(shown).toContain("assistant:n");
  expect(await topOf("assistant:t15")).toBe(before);
});

// The reader has opened the thinking of a running turn and is in the middle of it when the turn is
// committed and another one starts.
test("what is being read stays open when its turn ends and the next one begins by itself", async () => {
  await run((entry) => {
    const thought = "A matter that has to be weighed.\n".repeat(80);
    entry.open(entry.turns(1));
    entry.push("n", ["turn.started"], ["assistant.thinking.delta", { text: thought }]);
    for (const id of ["a", "b"])
      entry.push("n", ["tool.started", { id, name: "bash" }], ["tool.done", { id, status: "done" }]);
  });
  const thought = panel().locator(".assistant-process-thinking");
  await panel().locator(".assistant-process-thinking-summary").click();
  await wheel(400);
  const place = () => thought.evaluate((words) => Math.round(words.getBoundingClientRect().top));
  // The beginning of the thought is now above the edge, so its text is really being read in the
  // middle.
  await expect.poll(place).toBeLessThan(0);
  const before = await place();
  await run((entry) => {
    const { timeline } = entry.runtimeStore.getRuntimeSession("s").liveTurn ?? {};
    // The record takes over the live timeline, so the committed answer has the same steps, among
    // them the opened one.
    entry.push("n", ["turn.completed", { assistant: "Done.", record: { turnId: "n", timeline } }]);
    entry.push(
      "m",
      ["user.committed", { text: "Continue" }],
      ["turn.started"],
      ["assistant.delta", { text: "On" }],
    );
  });
  // There is no "user:n", as that turn began without a prompt.
  await expect.poll(shown).toEqual(["user:t0", "assistant:t0", "assistant:n", "user:m", "live"]);
  await bench.settle();
  // Visible means that the thought is still open, and the equal number that it has not moved.
  expect([await thought.isVisible(), await place()]).toEqual([true, before]);
});

// 1500 entries take long to draw, so the list goes on growing after the turn has ended. The last
// entry is awaited first; the end measured earlier would not be the final one.
test("the end of a long list is followed however long it takes to be drawn", async () => {
  await run((entry) => {
    entry.open(entry.turns(1));
    entry.push("n", ["turn.started"]);
    const list = Array.from({ length: 1500 }, (_, index) => `- Number ${index}`).join("\n");
    entry.push("n", ["turn.completed", { assistant: list }]);
  });
  await expect.poll(async () => (await texts()).at(-1)).toContain("Number 1499");
  await expect.poll(fromEnd).toBeLessThan(2);
});

test("a window that nobody sees is drawn when it is shown again", async () => {
  await run((entry) => {
    entry.open(entry.turns(1));
    entry.push("n", ["turn.started"], ["assistant.delta", { text: "One" }]);
  });
  await expect.poll(async () => (await texts()).at(-1)).toContain("One");
  await run(async (entry) => {
    // `configurable` allows the property to be defined once more when the window is shown again.
    Object.defineProperty(document, "hidden", { configurable: true, value: true });
    // Subscribed before the push, so the notice cannot be missed. `run` returns only when it has
    // come, and the check after it then looks at a page that knows of the new words.
    const isTold = new Promise<void>((resolve) => entry.runtimeStore.subscribeRuntime(resolve));
    entry.push("n", ["assistant.delta", { text: " two" }]);
    await isTold;
  });
  expect((await texts()).at(-1)).not.toContain("two");
  await run(() => {
    Object.defineProperty(document, "hidden", { configurable: true, value: false });
    // Changing the property fires no event, so it has to be sent by hand.
    document.dispatchEvent(new Event("visibilitychange"));
  });
  await expect.poll(async () => (await texts()).at(-1)).toContain("One two");
});

// Of 240 messages the newest 50 are loaded, from t95 on. The question of t30 is message 60 and
// comes with the third older page, that of t10 is message 20 and comes with the fourth.
test("a jump loads what it takes, and the later of two jumps counts", async () => {
  await run((entry) => {
    entry.open(entry.turns(120));
    const element = document.querySelector<HTMLElement>(".session-messages");
    // Not awaited, so that the second jump starts while the first is under way.
    void entry.jumpToTurnForSession("s", element, "t30");
    void entry.jumpToTurnForSession("s", element, "t10");
  });
  // `topOf` fails while the message is not on the page; null in its place lets the poll go on.
  await expect.poll(() => topOf("user:t10").catch(() => null)).toBe(12);
  await bench.settle();
  // Measured again when everything has settled, because the first jump could otherwise still move
  // the panel late.
  expect(await topOf("user:t10")).toBe(12);
  await run((entry) =>
    entry.jumpToTurnForSession("s", document.querySelector<HTMLElement>(".session-messages"), "nowhere"),
  );
  // A jump to a turn that is not found leaves the reader in place.
  expect(await topOf("user:t10")).toBe(12);
});

test("conversations keep their panels, and one broken record does not empty a conversation", async () => {
  await run((entry) => {
    const messages = entry.turns(30);
    // Message 1 is the answer of t0, and both conversations contain it. Its article must appear
    // all the same, with the messages after it.
    Object.assign(messages[1]?.record ?? {}, { timeline: [null, 5], tools: "none", assistantText: {} });
    entry.open(messages.slice(0, 4));
    entry.store.set("activeSessionId", "other");
    entry.runtimeStore.syncCommittedMessages("other", messages);
    entry.showSessionMessages("other");
    entry.renderConversation("other", { force: true, forceScrollBottom: true });
  });
  await expect.poll(shown).toHaveLength(60);
  await wheelToTop();
  await run((entry) => entry.showSessionMessages("s"));
  expect(await shown()).toEqual(["user:t0", "assistant:t0", "user:t1", "assistant:t1"]);
  await run((entry) => entry.showSessionMessages("other"));
  // The panel comes back at the top, where it was left; a panel shown for the first time would be
  // at its end.
  expect(await panel().evaluate((element) => element.scrollTop)).toBe(0);
});

test("a message used again does not cost the draft that stood in the input", async () => {
  await run((entry) => entry.open(entry.turns(2)));
  const { page } = bench;
  await page.fill("#promptInput", "A draft");
  await page.locator(".runtime-user-message").first().hover();
  await page.locator(".runtime-user-edit").first().click();
  expect(await page.inputValue("#promptInput")).toBe("Question t0");
  // Undo works because the text is typed in place of the draft; setting the value directly would
  // not leave a step to take back.
  await page.keyboard.press("Control+z");
  expect(await page.inputValue("#promptInput")).toBe("A draft");
});

// Runs t1 to t3 answer with a bare dash and are drawn as one line, keyed by the first of them. Run
// t4 has news and stays whole.
test("scheduled runs without news are one line, which opens to them and grows with each", async () => {
  const line = bench.page.locator(".quiet-runs-line");
  const asked = ["user:t0", "assistant:t0"];
  await run((entry) =>
    entry.open([...entry.turns(1), ...entry.runs(3, "–", 1), ...entry.runs(1, "Tomás, 4 to 7 January", 4)]),
  );
  const news = ["user:t4", "assistant:t4"];
  await expect.poll(shown).toEqual([...asked, "quiet:t1", ...news]);
  // Three runs, from minute 01 to minute 03. The hour is left open, as it depends on the time zone
  // of the machine.
  expect(await line.innerText()).toMatch(
    /^Nothing new \(3×\)\s+only if: there is a new booking\s+Wed, Jan 1, 2025, \d\d:01\s–\s\d\d:03$/,
  );

  await line.focus();
  await bench.page.keyboard.press("Enter");
  const opened = [1, 2, 3].flatMap((turn) => [`user:t${turn}`, `assistant:t${turn}`]);
  // The line stays above the opened runs, so the same key can close them again.
  await expect.poll(shown).toEqual([...asked, "quiet:t1", ...opened, ...news]);
  await bench.page.keyboard.press("Enter");
  await expect.poll(shown).toEqual([...asked, "quiet:t1", ...news]);

  // A search has found its words there.
  await run((entry) => entry.jumpToTurnForSession("s", document.querySelector(".session-messages"), "t2"));
  // No poll is needed: `run` has waited for the jump, which opens the closed line to reach t2.
  expect(await shown()).toContain("user:t2");

  // One that runs is seen at work, and leaves nothing but its line.
  await run((entry) => {
    // Just the prompt is used, the first of the two messages; the turn itself is pushed as "n".
    const [request] = entry.runs(1, "", 5);
    entry.push("n", ["user.committed", { text: request?.content }], ["turn.started"]);
  });
  await expect.poll(shown).toEqual(expect.arrayContaining(["user:n", "live"]));
  await run((entry) => entry.push("n", ["turn.completed", { assistant: "–" }]));
  // The news of t4 lies between, so the run gets a line of its own instead of joining the first.
  await expect.poll(async () => (await shown()).slice(-3)).toEqual([...news, "quiet:n"]);
  // A single run is named without a count.
  expect(await line.last().innerText()).toMatch(/^Nothing new\s+only if/);
  expect(errors).toEqual([]);
});

test("a run that has changed a file is shown whole, though it has nothing to tell", async () => {
  await run((entry) => {
    const change = { turnId: "t2", toolId: "c", filePath: "/w/a.txt", fileName: "a.txt", status: "modified" };
    const messages = entry.runs(3, "–", 1).map((message) => {
      // Holds the record itself for the answer of t2. The question of t2 has no record, so it
      // passes through unchanged like the other messages.
      const isWork = message.turnId === "t2" && message.record;
      return isWork ? { ...message, record: { ...isWork, fileChanges: [{ ...change, diff: [] }] } } : message;
    });
    return entry.open(messages as Parameters<typeof entry.open>[0]);
  });
  // The run shown whole splits its neighbours into two lines, each with the key of its own first
  // turn.
  await expect.poll(shown).toEqual(["quiet:t1", "user:t2", "assistant:t2", "quiet:t3"]);
});

test("what was said before many runs without news is there without scrolling", async () => {
  await run(async (entry) => {
    // 124 messages, and the 50 that are loaded are all quiet runs, which make one short line. That
    // leaves nothing to scroll, so scrolling could not bring the older ones.
    await entry.open([...entry.turns(2), ...entry.runs(60, "–", 2)]);
    // Two more pages are needed to reach t0: messages 24 to 73, then 0 to 23.
    await entry.fillScreen("s");
  });
  await expect.poll(shown).toEqual(["user:t0", "assistant:t0", "user:t1", "assistant:t1", "quiet:t2"]);
});
