/*
 * Drives the conversation page in a real browser page and checks what a person would see and which
 * calls reach the main process. A bench is started once, and before each test a page is loaded and
 * started anew, so a test first sets up messages or answers under base.main, then calls refresh,
 * which makes the page read them. Functions given to inPage run in the page with the entry module
 * as their argument, while locators and recorded calls are read from the test's side. Drawing goes
 * on after many of these calls have returned, so results are polled, or settle is awaited where
 * something must stay as it is.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test } from "vitest";
import { type PageBench, pageRunner, startPageBench } from "../base/testing/bench.ts";

/**
 * A type only: nothing of the entry module is loaded into the test process, yet the functions that
 * run in the page are checked against its exports.
 */
type Entry = typeof import("./wiring/testing/entry.ts");

/**
 * The ids are those that the page code looks up, such as projectTitle, sessionStatus and
 * sessionMeta. The panels are laid over a stack of fixed height, so a long conversation scrolls
 * inside its panel, and a change of the stack's height changes the room for messages.
 */
const BODY = `<style>.session-messages { position: absolute; inset: 0; overflow: auto }</style>
  <h1 id="projectTitle"></h1><span id="sessionStatus"></span><span id="sessionMeta"></span>
  <button id="interruptBtn">Stop</button>
  <div id="messagesContainer"><div id="sessionMessagesStack" style="position: relative; height: 400px"></div></div>
  <section id="diffPanel" hidden></section>
  <form id="composer"><textarea id="promptInput"></textarea></form>`;

/**
 * Assigned in beforeAll, so it must not be read while the module is being evaluated; the helpers
 * below reach it through functions.
 */
let bench: PageBench;

beforeAll(async () => {
  bench = await startPageBench({ entry: "conversation/wiring/testing/entry.ts" });
}, 60_000);
// When the start has failed there is no bench, and the optional call keeps a second error from
// hiding the first.
afterAll(() => bench?.stop());
// Answers replaced under base.main, store values and open cards belong to one page, so no test may
// count on what an earlier one has left.
beforeEach(async () => {
  await bench.load(BODY);
  await inPage((base) => base.startPage());
});

/**
 * Takes a function instead of the bench itself, because the bench does not exist yet when this
 * line runs.
 */
const inPage = pageRunner<Entry>(() => bench);
/**
 * Waits for the whole refresh but drops the state that it resolves to, so that the state is not
 * carried from the page to the test.
 */
const refresh = () => inPage((base) => base.refreshState().then(() => undefined));
const text = (selector: string) => bench.page.locator(selector).innerText();
/** The turns on screen, in their order. */
const shown = () =>
  bench.page
    .locator(".session-messages.is-active .messages > article")
    .evaluateAll((all) =>
      all.map((article) => article.dataset.messageKey ?? `live:${article.dataset.turnId}`),
    );
/**
 * Builds the keys in the order in which turns are drawn: turnKeys("a", 2) gives user:a1,
 * assistant:a1, user:a2, assistant:a2.
 */
const turnKeys = (name: string, count: number) =>
  Array.from({ length: count }, (_, index) => [
    `user:${name}${index + 1}`,
    `assistant:${name}${index + 1}`,
  ]).flat();

test("the first state brings the conversation, its title and its true length", async () => {
  // Set before the refresh, since that is what reads the messages: 60 turns are 120 messages.
  await inPage((base) => {
    base.main.messages.a = base.turns(60, "a");
  });
  await refresh();
  // The newest 50 of 120 messages are 25 turns, so the list runs from user:a36 to assistant:a60. A
  // page that began in the middle of a turn or loaded everything would not match.
  await expect.poll(shown).toEqual(turnKeys("a", 60).slice(-50));
  expect(await text("#projectTitle")).toBe("Revenue by region, Q3");
  expect(await text("#sessionStatus")).toBe("Ready");
  expect(await text("#sessionMeta")).toBe("in Quarterly review");
  // The count tells the whole length of the conversation, 120, although 50 messages are drawn.
  const listed = await inPage((base) => base.activeSession()?.messageCount);
  expect(listed).toBe(120);
  expect(await inPage((base) => base.store.get("permissionModeId"))).toBe("ask");
});

test("all there is comes while scrolling up, once and in order, and starts no engine", async () => {
  await inPage((base) => {
    base.main.messages.a = base.turns(60, "a");
  });
  await refresh();
  await expect
    .poll(async () => {
      // A panel that has just been filled still moves to its end, so the reader scrolls up until all is there.
      await bench.page.evaluate(() => {
        // Going to a place where the panel already is fires no scroll event. So each round goes to
        // 0 when the panel is below the top and to 1 when it is at the top, which keeps the events
        // coming until all pages are there.
        const panel = document.querySelector(".session-messages.is-active");
        panel?.scrollTo(0, panel.scrollTop > 0 ? 0 : 1);
      });
      return (await shown()).length;
    })
    .toBe(120);
  // The count alone would also accept a message drawn twice in place of a lost one; comparing the
  // keys rules that out and checks the order.
  expect(await shown()).toEqual(turnKeys("a", 60));
  // The second value of each recorded call is its options.
  const reads = (await bench.calls("getSessionConversation")).map(([, options]) => options);
  // A read passes when it names preferLocal or storedOnly, or forbids starting an engine outright.
  // Object() turns absent options into an empty object, on which the in operator does not throw;
  // such a read then fails the check.
  expect(
    reads.every(
      (options) =>
        "preferLocal" in Object(options) ||
        "storedOnly" in Object(options) ||
        Object(options).allowEngineSpawn === false,
    ),
  ).toBe(true);
  // With the oldest message here, a further request reports that nothing was added.
  expect(await inPage((base) => base.loadOlderConversationForSession("a"))).toBe(false);
});

test("before it is printed a conversation is drawn from its beginning", async () => {
  await inPage((base) => {
    base.main.messages.a = base.turns(60, "a");
  });
  await refresh();
  // No scrolling comes before this, so the 70 messages ahead of the newest page have to be fetched
  // by the call itself.
  await inPage((base) => base.drawWholeConversation("a"));
  expect(await shown()).toEqual(turnKeys("a", 60));
});

test("what opens above the composer does not push the newest words out of sight", async () => {
  await refresh();
  // Takes another 100 pixels from the stack at each call, as a card above the composer would, and
  // answers how many pixels of the conversation then lie below the visible part. It has a lasting
  // effect: the second call shrinks what the first has already shrunk.
  const below = () =>
    bench.page.evaluate(async () => {
      const panel = document.querySelector(".session-messages.is-active");
      const stack = document.getElementById("sessionMessagesStack");
      if (!panel || !stack) throw new Error("There is no conversation.");
      stack.style.height = `${stack.clientHeight - 100}px`;
      // A ResizeObserver reports after layout, not at the moment when the height is set, so the
      // distance is measured only once the page has come to rest.
      await globalThis.settle();
      return Math.round(panel.scrollHeight - panel.scrollTop - panel.clientHeight);
    });
  expect(await below()).toBe(0);
  // Wheel events go to what is under the pointer, so it has to be over the panel first.
  await bench.page.locator(".session-messages.is-active").hover();
  await bench.page.mouse.wheel(0, -150);
  await bench.settle();
  // The reader has left the end by about 150 pixels, and the shrinking takes another 100 from the
  // visible height. With the scroll position untouched that makes about 250; if the panel had
  // followed the newest message, it would be 0.
  expect(await below()).toBeGreaterThan(150);
});

describe("what is on screen gets the next message", () => {
  // The active conversation in the store and the one whose panel is visible. The two must name the
  // same conversation, or a message would go to another one than the person is reading.
  const both = async () => [
    await inPage((base) => base.store.get("activeSessionId")),
    await bench.page.locator(".session-messages.is-active").getAttribute("data-session-id"),
  ];

  test("when the state was asked for before another conversation was opened", async () => {
    await refresh();
    await inPage(async (base) => {
      // A copy taken before the switch, so the late answer still names a as the active
      // conversation.
      const state = structuredClone(base.main.state);
      base.main.answers.getFullState = () => new Promise((resolve) => setTimeout(resolve, 60, state));
      // The order matters: refreshState notes the current switch before its first wait, and the
      // switch to b then raises the counter. When the state arrives 60 ms later, its projects are
      // taken but its active ids are not.
      const refreshed = base.refreshState();
      base.applySessionSwitch({ ok: true }, "b");
      await refreshed;
    });
    expect(await both()).toEqual(["b", "b"]);
    expect(await shown()).toEqual(turnKeys("b", 2));
  });

  test("when messages of the one that was left arrive last", async () => {
    await refresh();
    await inPage(async (base) => {
      const { a } = base.main.messages;
      const slow = { ok: true, conversation: a, total: 6, hasMore: false, nextBefore: null };
      // The page of a takes 80 ms and that of b takes 5, so what was asked for first arrives last.
      base.main.answers.getSessionConversation = (id: string) =>
        new Promise((resolve) =>
          setTimeout(
            resolve,
            id === "a" ? 80 : 5,
            id === "a" ? slow : { ...slow, conversation: base.turns(2, "b") },
          ),
        );
      void base.refreshState();
      // Gives the refresh time to get past the state and ask for the messages of a. Without the
      // pause the switch would come before that request, and there would be no late page to drop.
      await new Promise((resolve) => setTimeout(resolve, 10));
      base.applySessionSwitch({ ok: true }, "b");
      await globalThis.settle();
    });
    expect(await both()).toEqual(["b", "b"]);
    // Two turns of b are four messages; the six of a must not be among them.
    expect(await inPage((base) => base.runtimeStore.getRuntimeSession("b").committedMessages.length)).toBe(4);
  });

  test("and a refused switch changes nothing", async () => {
    await refresh();
    // A refusal returns before the switch is counted and before the store is written, so all it
    // leaves is the toast with the error put into words.
    await inPage((base) => base.applySessionSwitch({ ok: false, error: "NO_SESSION" }, "b"));
    expect(await both()).toEqual(["a", "a"]);
    expect(await text(".toast")).toBe("This conversation no longer exists.");
  });
});

test("what was said out of sight stands behind what is stored", async () => {
  await refresh();
  await inPage((base) => {
    // The turn b3 runs and ends while a is on screen, so it is known only from its events, whereas
    // b1 and b2 are stored. Opening b has to join both, with the stored turns first.
    base.pushEvents("b", "b3", ["turn.started"], ["user.committed", { text: "And now?" }]);
    base.pushEvents("b", "b3", ["turn.completed", { assistant: "Done.", messageId: "b3-a" }]);
    base.applySessionSwitch({ ok: true }, "b");
  });
  await expect.poll(shown).toEqual(turnKeys("b", 3));
});

test("a conversation that cannot be read does not pass for an empty one", async () => {
  await inPage(({ main }) => {
    main.answers.getSessionConversation = () => ({ ok: false, error: "DISCONNECTED" });
  });
  await refresh();
  expect(await bench.page.locator(".session-messages").getAttribute("data-unreadable")).toContain(
    "could not be loaded",
  );
  // An empty string means that the attribute is present; without it the answer would be null. The
  // panel goes on counting as loading, so it is not taken for a conversation without messages.
  expect(await bench.page.locator(".session-messages").getAttribute("data-loading")).toBe("");
});

test("a question counts only while its turn runs", async () => {
  await refresh();
  const question = {
    question: "Which?",
    header: "Which",
    options: [],
    multiSelect: false,
    allowCustom: true,
  };
  // The question is handed over as an argument, because a function that runs in the page cannot
  // see the variables of the test.
  await bench.page.evaluate((asked) => {
    const base = globalThis.base as unknown as Entry;
    base.pushEvents(
      "a",
      "t1",
      ["turn.started"],
      ["user_question.requested", { requestId: "q1", questions: [asked] }],
    );
  }, question);
  await expect.poll(() => text("#sessionStatus")).toBe("Waiting");
  expect(await bench.page.locator("#interruptBtn").isVisible()).toBe(true);
  expect(await bench.page.getAttribute("#promptInput", "placeholder")).toBe(
    "Choose an answer above, or write your own",
  );
  expect(await inPage((base) => base.hasPendingUserQuestion("a"))).toBe(true);
  await inPage((base) => base.respondPendingUserQuestionFromComposer("a", "The first"));
  // The answer goes out twice: under the text of its question, and as the plain words that were
  // typed.
  expect(await bench.calls("respondUserQuestion")).toEqual([
    ["a", "q1", { "Which?": "The first" }, "The first"],
  ]);

  // The same composer call now meets a permission instead of a question. Words typed there are
  // sent as a refusal that carries them, even though they begin with yes, since they do not agree
  // to the request as it stands.
  await inPage(async (base) => {
    base.pushEvents(
      "a",
      "t1",
      ["user_question.resolved", { requestId: "q1" }],
      ["permission.requested", { requestId: "p1", toolName: "bash", input: {} }],
    );
    await base.respondPendingUserQuestionFromComposer("a", "yes, but only one");
  });
  expect(await bench.calls("respondPermission")).toEqual([
    ["a", "p1", false, { words: "yes, but only one" }],
  ]);

  // No event has resolved p1, yet the end of the turn is enough: a prompt counts as pending only
  // in a turn that is not final. The status goes from Waiting to Ready, and the composer finds
  // nothing to answer.
  await inPage((base) => base.pushEvents("a", "t1", ["turn.interrupted", { assistant: "" }]));
  await expect.poll(() => text("#sessionStatus")).toBe("Ready");
  expect(await bench.page.locator("#interruptBtn").isVisible()).toBe(false);
  expect(await inPage((base) => base.respondPendingUserQuestionFromComposer("a", "A new task"))).toEqual({
    ok: false,
    error: "NO_PENDING_QUESTION",
  });
});

test("a schedule is told as people say it", async () => {
  const told = await inPage(async ({ setLocale, scheduleInWords }) => {
    const time = { hour: 9, minute: 0 };
    const lines: string[] = [];
    for (const locale of ["en", "zh-CN", "ar"]) {
      // Awaited before any sentence is made, as the words of a language have to be in place first.
      await setLocale(locale);
      // Each language adds 13 lines in the same order, so the expected list below is three blocks
      // of 13.
      lines.push(
        scheduleInWords({ schedule: { type: "weekdays_times", weekdays: [0, 6], times: [time] } }),
        scheduleInWords({ schedule: { type: "interval", every: 7, unit: "day", start: "" } }),
        scheduleInWords({ schedule: { type: "daily", ...time, onlyIf: "باقي يومين على أول الشهر" } }),
        scheduleInWords({ schedule: { type: "monthly", dayOfMonth: 12, months: [3], ...time } }),
        scheduleInWords({ schedule: { type: "weekly", weekday: 0, weeks: [2], months: [5], ...time } }),
        scheduleInWords({
          schedule: { type: "weekly", weekday: 5, weeks: [1, 5], ...time, months: [1, 2, 11, 12] },
        }),
        scheduleInWords({
          schedule: {
            ...{ type: "daily", ...time, lastDay: "2027-06-30" },
            except: [{ firstDay: "2027-03-13", lastDay: "2027-03-20" }],
          },
        }),
        scheduleInWords({
          schedule: { type: "monthly", dayOfMonth: 28, ...time, except: [0, 6], instead: "before" },
        }),
        scheduleInWords({
          schedule: { type: "monthly", dayOfMonth: [3, 31], ...time, except: [0, 6], instead: "uncounted" },
        }),
        scheduleInWords({
          schedule: {
            ...{ type: "monthly", dayOfMonth: 10, ...time, instead: "uncounted", daysBefore: 2 },
            except: [0, { firstDay: "05-01", lastDay: "05-05" }],
          },
        }),
        ...[{ dayOfMonth: [1, 15] }, { dayOfMonth: 16, months: [8] }, { dayOfMonth: 30, months: [12] }].map(
          (days) => scheduleInWords({ schedule: { type: "monthly", calendar: "chinese", ...days, ...time } }),
        ),
      );
    }
    // Marks that keep each part in its direction.
    return lines.map((line) => line.replace(/[\u202c\u202d\u2066-\u2069]/g, "").replace(/\u2009/g, " "));
  });
  // Some values are told by meaning, not by number: every 7 days is a week, week 5 is the last
  // one, and day 31 or day 30 of a Chinese month is its last day. Months 1, 2, 11 and 12 join
  // across the new year into November – February. The order of weekdays follows the language: for
  // 0 and 6 English begins with Saturday, Arabic with Sunday.
  expect(told).toEqual([
    "Every Sat, Sun at 09:00",
    "Every week",
    "Every day at 09:00, only if: باقي يومين على أول الشهر",
    "Every year on March 12 at 09:00",
    "Every year on the second Sunday of May at 09:00",
    "On the first and last Friday of every month at 09:00, only November – February",
    "Every day at 09:00, until June 30, 2027, not March 13 – 20, 2027",
    "On day 28 of every month at 09:00, earlier if on Sat or Sun",
    "On day 3 and the last day of every month at 09:00, not counting Sat, Sun",
    "On day 10 of every month at 09:00, 2 days earlier, not counting Sun, May 1 – 5",
    "On day 1 and day 15 of every month of the Chinese calendar at 09:00",
    "Every year on day 16 of month 8 of the Chinese calendar at 09:00",
    "Every year on the last day of month 12 of the Chinese calendar at 09:00",
    "每周六、周日 09:00",
    "每周一次",
    "每天 09:00，仅当：باقي يومين على أول الشهر",
    "每年3月12日 09:00",
    "每年五月第二个星期日 09:00",
    "每月第一个和最后一个星期五 09:00，仅限十一月 – 二月",
    "每天 09:00，到2027年6月30日为止，2027/3/13 – 2027/3/20除外",
    "每月28日 09:00，遇周六或周日提前",
    "每月第3天和最后一天 09:00，不计周六、周日",
    "每月10日 09:00，提前2天，不计周日、5/1 – 5/5",
    "农历每月初一和十五 09:00",
    "每年农历八月十六 09:00",
    "每年农历腊月最后一天 09:00",
    "كل أحد وسبت الساعة 09:00",
    "كل أسبوع",
    "كل يوم الساعة 09:00، فقط إذا: باقي يومين على أول الشهر",
    "كل سنة في 12 مارس الساعة 09:00",
    "كل سنة يوم الأحد الثاني من مايو الساعة 09:00",
    "يوم الجمعة الأول والأخير من كل شهر الساعة 09:00، فقط في نوفمبر – فبراير",
    "كل يوم الساعة 09:00، حتى 30 يونيو 2027، ما عدا 13–20 مارس 2027",
    "يوم 28 من كل شهر الساعة 09:00، وقبله إن وافق الأحد أو السبت",
    "اليوم 3 وآخر يوم من كل شهر الساعة 09:00، دون احتساب الأحد والسبت",
    "يوم 10 من كل شهر الساعة 09:00، يومين قبل ذلك، دون احتساب الأحد و1–5 مايو",
    "يوم 1 ويوم 15 من كل شهر في التقويم الصيني الساعة 09:00",
    "كل سنة في يوم 16 من الشهر 8 في التقويم الصيني الساعة 09:00",
    "كل سنة في آخر يوم من الشهر 12 في التقويم الصيني الساعة 09:00",
  ]);
});

test("a suggestion to remember takes neither focus nor Enter, and is made once", async () => {
  const { page } = bench;
  await refresh();
  // Filling also puts the focus into the field, and the half-written word makes visible whether
  // the focus stays there.
  await page.locator("#promptInput").fill("half a sen");
  const suggest = (key: string) =>
    page.evaluate(
      (name) =>
        (globalThis.base as unknown as Entry).pushEvents("a", "a3", [
          "memory.proposal",
          { proposal: { key: name, text: `Always ${name}` } },
        ]),
      key,
    );
  // The first key comes twice and must make one card; the third suggestion waits until the first
  // has been answered.
  for (const key of ["metric", "metric", "short"]) await suggest(key);
  // Typed at whatever has the focus, without naming the field. Had the card taken it, the word
  // would stay unfinished and Enter would press a button instead of adding a line break.
  await page.keyboard.type("tence");
  await page.keyboard.press("Enter");
  expect(await page.locator("#promptInput").inputValue()).toBe("half a sentence\n");
  expect(await page.locator(".proposal-message").allInnerTexts()).toEqual(["Always metric"]);
  expect(await page.locator(".proposal-title").innerText()).toMatch(
    /^Remember this.* in every conversation of .*Quarterly review/,
  );
  const edgeOf = (selector: string, edge: "top" | "bottom") =>
    page.locator(selector).evaluate((element, side) => element.getBoundingClientRect()[side], edge);
  // The card ends where the messages begin or higher, so it covers none of them.
  expect(await edgeOf(".proposal-card", "bottom")).toBeLessThanOrEqual(
    await edgeOf("#messagesContainer", "top"),
  );
  await page.getByRole("button", { name: "Remember" }).click();
  await expect.poll(() => page.locator(".proposal-message").allInnerTexts()).toEqual(["Always short"]);
  await page.getByRole("button", { name: "No, thanks" }).click();
  await expect.poll(() => bench.calls("dismissMemoryProposal")).toEqual([["a", "short"]]);
  // One approval, although the suggestion was made twice.
  expect(await bench.calls("approveMemoryProposal")).toEqual([["a", "metric"]]);
  // Its question has been taken back meanwhile.
  await inPage(({ main }) => {
    // When the proposal is gone, a click on Remember must still keep the sentence: its text is
    // then stored through rememberConvention.
    main.answers.approveMemoryProposal = () => ({ ok: false, error: "NOT_FOUND" });
  });
  await suggest("brief");
  await page.getByRole("button", { name: "Remember" }).click();
  await expect.poll(() => bench.calls("rememberConvention")).toEqual([["a", "Always brief"]]);
  expect(await page.locator(".proposal-message").count()).toBe(0);
});

test("the conversation's latest suggestion to remember, if nobody has answered it, is made again after a start", async () => {
  await inPage(({ main }) => {
    // Each entry reads as conversation, key and status. Two of a are open, and the later one is
    // expected; the entry marked dismissed has had its answer.
    const proposals = ["a early proposed", "a late proposed", "b other proposed", "b done dismissed"].map(
      (one) => {
        const [sessionId, key, status] = one.split(" ");
        return { sessionId, key, status, text: `Always ${key}`, knowsPrivate: key === "late" };
      },
    );
    main.answers.listMemoryProposals = () => ({ ok: true, proposals });
  });
  await refresh();
  await expect.poll(() => text(".proposal-message")).toBe("Always late");
  // The warning in the title comes from knowsPrivate, which is set for the key late alone.
  expect(await text(".proposal-title")).toMatch(/^This may tell of what you keep private\. .* in every/);
  // So it stands beside no other conversation.
  for (const [sessionId, cards] of [
    ["b", 0],
    ["a", 1],
  ] as const) {
    // Leaving for b hides the card and coming back to a shows it again, so changing conversations
    // does not count as an answer. The open proposal of b brings no card here.
    await inPage((base, id) => base.store.set("activeSessionId", id), sessionId);
    await expect.poll(() => bench.page.locator(".proposal-message").count()).toBe(cards);
  }
  await bench.page.getByRole("button", { name: "Remember" }).click();
  await expect.poll(() => bench.calls("approveMemoryProposal")).toEqual([["a", "late"]]);
  await inPage((base) => base.store.set("activeSessionId", "b"));
  // An absence cannot be polled for, since it would hold at once; the page is given time in which
  // a card could still appear.
  await bench.settle();
  expect(await bench.page.locator(".proposal-message").count()).toBe(0);
});

test("only the newest answer can be tried again", async () => {
  await inPage(({ main, turns }) => {
    // Both answers are marked as failed, so a single button shows that the place of an answer
    // decides, not its failure alone.
    main.messages.a = turns(2, "a").map((message) => ({ ...message, failed: message.role === "assistant" }));
  });
  await refresh();
  const retry = bench.page.getByRole("button", { name: "Try again" });
  await expect.poll(() => retry.count()).toBe(1);
  await inPage(({ main }) => {
    main.answers.retryLastMessage = () => ({ ok: false, error: "BUSY", detail: "Still at work." });
  });
  await retry.click();
  await expect.poll(() => text(".toast-error")).toContain("The conversation is busy");
  // A refused attempt leaves the button usable, so the person can try again once the conversation
  // is free.
  expect(await retry.isEnabled()).toBe(true);
  // It goes on by itself, as after the end of a job.
  await inPage(({ pushEvents }) => pushEvents("a", "a3", ["turn.started"]));
  // With a new turn under way the failed answer is no longer the newest, and its button goes.
  await expect.poll(() => retry.count()).toBe(0);
});

test("what an answer has replaced is read only when it is asked for, and closes again", async () => {
  const { page } = bench;
  await inPage(({ main, turns }) => {
    // The messages carry only the ids of the turns they have replaced; the texts are fetched on a
    // click.
    main.messages.a = turns(1, "a").map((message) => ({ ...message, meta: { earlierTurns: ["x1", "x2"] } }));
    main.answers.getEarlierAnswers = () => ({ ok: false, error: "STORAGE_UNAVAILABLE" });
  });
  await refresh();
  const button = page.getByRole("button", { name: "Earlier answers" });
  await button.waitFor();
  expect(await bench.calls("getEarlierAnswers")).toEqual([]);
  await button.click();
  await expect.poll(() => text(".toast-warning")).toContain("could not be read");
  await inPage(({ main, turns }) => {
    const answers = turns(2, "x").filter(({ role }) => role === "assistant");
    main.answers.getEarlierAnswers = () => ({ ok: true, answers });
  });
  await button.click();
  const earlier = page.locator(".assistant-earlier-answers .assistant-turn-narrative");
  // The answers come as x1, x2 and are shown with the latest first.
  await expect.poll(() => earlier.allInnerTexts()).toEqual(["Answer x2", "Answer x1"]);
  expect(await bench.calls("getEarlierAnswers")).toContainEqual(["a", ["x1", "x2"]]);
  // The opened answers stand inside their turn and must not count as turns of their own.
  expect(await shown()).toEqual(turnKeys("a", 1));
  await button.click();
  await expect.poll(() => earlier.count()).toBe(0);
});

test("going back removes the turns after it, also the one that has just ended", async () => {
  const { page } = bench;
  await refresh();
  await inPage((base) => {
    base.pushEvents("a", "a4", ["turn.started"], ["user.committed", { text: "And now?" }]);
    base.pushEvents("a", "a4", ["turn.completed", { assistant: "Done.", messageId: "a4-a" }]);
  });
  await expect.poll(shown).toEqual(turnKeys("a", 4));
  await inPage(({ main, turns }) => {
    // Cuts what is stored as well as answering, so a later read of the conversation agrees with
    // the answer.
    main.answers.rewindSession = () => {
      main.messages.a = turns(1, "a");
      return { ok: true, conversation: main.messages.a };
    };
    const job = (turnId: string, sessionId = "a") => ({ id: `${sessionId} ${turnId}`, sessionId, turnId });
    // Three jobs that differ in one point each: the first belongs to a turn that stays, the second
    // to a removed turn, the third to a turn of the same id in another conversation. Only the
    // second, "a a3", may be stopped.
    const jobs = [job("a1"), { ...job("a3"), name: "ranking.xlsx" }, job("a3", "b")];
    main.answers.listRunningJobs = () => ({ ok: true, jobs });
  });
  await inPage((base) => {
    base.connectPageParts({
      ...base.NO_PAGE_PARTS,
      // Leaves its values on the body, where the test can read them after the page function has
      // returned.
      writeAgain: (sessionId, { text }) => {
        document.body.dataset.again = `${sessionId}: ${text}`;
      },
    });
  });
  // Also from a turn that ended before the engine had named an answer.
  await expect.poll(() => page.locator(".assistant-rewind-btn").count()).toBe(4);
  // Read before going back, because the question is removed from the page with its turn.
  const question = await page.locator(".runtime-user-text").nth(1).innerText();
  // By key: on a busy machine the page may follow the last answer just as a click looks for its place.
  await page.locator(".assistant-rewind-btn").nth(1).press("Enter");
  const dialog = page.getByRole("alertdialog");
  await expect
    .poll(() => dialog.innerText())
    .toContain("The jobs that still run for it are stopped: ranking.xlsx.");
  await dialog.getByRole("button", { name: "Go back" }).click();
  await expect.poll(shown).toEqual(turnKeys("a", 1));
  // The second button belongs to a2, and that turn goes too: a2, a3 and a4 are removed and a1 is
  // left.
  expect(await bench.calls("rewindSession")).toEqual([["a", "a2"]]);
  await expect.poll(() => bench.calls("stopJob")).toEqual([["a a3"]]);
  expect(await page.locator("body").getAttribute("data-again")).toBe(`a: ${question}`);
});

test("the card of a reminder keeps the paragraphs of the letter that it holds", async () => {
  await refresh();
  await inPage(async ({ pushEvents }) => {
    // A time far ahead, so that the reminder is still to come whenever the test runs.
    const schedule = { type: "once", at: "2126-03-01T09:00:00" } as const;
    const letter = { title: "Write to Li", prompt: "Dear Li,\n\nhere it is." };
    const draft = { ...letter, reminds: true, schedule, scheduleText: "" };
    const scheduledDraft = { status: "pending", source: "agent", originalText: "", createdAt: "", draft };
    const record = { turnId: "a4", assistantText: "Write to Li", meta: { scheduledDraft } };
    pushEvents("a", "a4", ["turn.started"]);
    pushEvents("a", "a4", ["turn.completed", { assistant: "Write to Li", messageId: "a4-a", record }]);
    await globalThis.settle();
  });
  const words = bench.page.getByText("Dear Li,");
  // innerText gives the text as it is laid out, so the blank line is there only if the card really
  // shows it; textContent would not tell the difference.
  expect(await words.innerText()).toBe("Dear Li,\n\nhere it is.");
});

test("the cards of one answer are one list, confirmed at once, where nothing ends before what replaces it is there", async () => {
  const { page } = bench;
  await refresh();
  const panel = page.locator(".session-messages.is-active");
  await inPage(async ({ main, pushEvents, runtimeStore }) => {
    const schedule = { type: "once", at: "2126-03-01T09:00:00" } as const;
    // Makes three kinds of card: Rent changes a task that exists, Tax is a task to be run, and
    // Bread and Milk are reminders.
    const cardOf = (title: string, status = "pending") => ({
      ...{ status, source: "agent", originalText: "", createdAt: title },
      ...(title === "Rent" && { change: { taskId: "rent", fields: ["schedule"] } }),
      draft: { title, prompt: title, reminds: title !== "Tax", schedule, scheduleText: "" },
    });
    const messages = () => runtimeStore.getRuntimeSession("a").committedMessages;
    // Collects what has been confirmed, so that each answered conversation shows the earlier cards
    // as created too, not just the latest.
    const made = new Set<string>();
    let hasFailed = false;
    main.answers.createScheduledTaskFromDraftMessage = ({ messageId }: { messageId: string }) => {
      // Milk is refused once and accepted from then on, so the same card can be confirmed later in
      // the test.
      if (messageId === "Milk" && !hasFailed) {
        hasFailed = true;
        return { ok: false, error: "STORAGE_UNAVAILABLE" };
      }
      made.add(messageId);
      const conversation = structuredClone(messages()).map((message) =>
        made.has(message.id ?? "")
          ? { ...message, meta: { scheduledDraft: cardOf(message.id ?? "", "created") } }
          : message,
      );
      return { ok: true, task: { id: messageId }, conversation };
    };
    pushEvents("a", "a4", ["turn.started"], ["user.committed", { text: "Remind me of each" }]);
    await globalThis.settle();
    pushEvents("a", "a4", ["turn.completed", { assistant: "Mind the holidays.", messageId: "a4-a" }]);
    for (const title of ["Bread", "Rent", "Tax", "Milk"]) {
      await globalThis.settle();
      pushEvents("a", title, ["turn.started"]);
      const record = { turnId: title, assistantText: title, meta: { scheduledDraft: cardOf(title) } };
      pushEvents("a", title, ["turn.completed", { assistant: title, messageId: title, record }]);
    }
    await globalThis.settle();
  });
  // The reader is expected at the beginning of the answer above the cards: its top edge meets that
  // of the panel, although four cards have followed.
  const answer = panel.locator('[data-message-key="assistant:a4"]');
  const edges = await Promise.all(
    [panel, answer].map((each) => each.evaluate((it) => it.getBoundingClientRect().top)),
  );
  expect(Math.round((edges[1] ?? 0) - (edges[0] ?? 0))).toBe(0);

  // The card shrinks under the pointer, and the second click of a double click must not meet the next one.
  await page.getByRole("button", { name: "Remind me", exact: true }).first().dblclick();
  await panel.getByText("Not answered yet: 3 of 4").waitFor();
  await page.getByRole("button", { name: "Confirm all (3)" }).click();
  await panel.getByText("Not answered yet: 2 of 4").waitFor();
  const asked = (await bench.calls("createScheduledTaskFromDraftMessage")).map(
    (values) => Object(values[0]).messageId,
  );
  // Bread comes from the double click, which confirmed one card and not two. Confirming the other
  // three asks for the new ones first, and as Milk fails, the change to Rent is not sent at all.
  // Rent and Milk stay open, hence 2 of 4.
  expect(asked).toEqual(["Bread", "Tax", "Milk"]);
  expect(await page.locator(".toast-error").count()).toBe(1);
  // Whoever has gone down to the last card stays there.
  await panel.hover();
  await page.mouse.wheel(0, 5000);
  const fromEnd = () => panel.evaluate((it) => Math.round(it.scrollHeight - it.scrollTop - it.clientHeight));
  await expect.poll(fromEnd).toBe(0);
  // One button fits this name now: Bread is confirmed, Tax is no reminder, and Rent has a label of
  // its own.
  await page.getByRole("button", { name: "Remind me", exact: true }).click();
  await panel.getByText("Not answered yet: 1 of 4").waitFor();
  await bench.settle();
  // The confirmed card has become smaller, and the panel still has to be at its end.
  expect(await fromEnd()).toBe(0);
  await page.getByRole("button", { name: "Change the reminder", exact: true }).click();
  await expect.poll(() => panel.getByText("Not answered yet").count()).toBe(0);
  // Of reminders and tasks together.
  expect(await panel.getByText("Tovix has to be open").filter({ visible: true }).allInnerTexts()).toEqual([
    expect.stringMatching(/you are reminded and tasks run once/),
  ]);
});

test("a confirmed card shows its task as that stands now, whatever the card itself has changed", async () => {
  await refresh();
  await inPage(async ({ main, pushEvents }) => {
    const daily = (hour: number) => ({ type: "daily", hour, minute: 0 }) as const;
    // The task as it stands now: 375 and 09:00, where the draft on the cards says 350 and 08:00.
    const task = {
      id: "task",
      title: "Post",
      prompt: "Private lesson: 375",
      schedule: daily(9),
      enabled: true,
    };
    main.answers.listScheduledTasks = () => ({ ok: true, tasks: [task], resting: {} });
    const draft = { title: "Post", prompt: "Private lesson: 350", schedule: daily(8), scheduleText: "" };
    // One card made the whole task, the other changed its time alone. Both must show the present
    // text and time, so the second may not fall back on its draft for the text.
    for (const [turnId, change] of [
      ["whole", undefined],
      ["time", { taskId: "task", fields: ["schedule"] }],
    ] as const) {
      const card = { status: "created", source: "agent", originalText: "", createdAt: turnId, draft, change };
      // The id ties a confirmed card to the listed task from which its rows are filled.
      const scheduledDraft = { ...card, taskId: "task" };
      const record = { turnId, assistantText: "Post", meta: { scheduledDraft } };
      pushEvents("a", turnId, ["turn.started"]);
      pushEvents("a", turnId, ["turn.completed", { assistant: "Post", messageId: turnId, record }]);
      await globalThis.settle();
    }
  });
  const rows = bench.page.locator(".scheduled-draft-rows");
  await expect.poll(() => rows.first().innerText()).toContain("Private lesson: 375");
  // The pattern finds the old values as well as the new ones, so a row that showed both, or kept
  // 08:00, would give a longer or different list.
  expect((await rows.allInnerTexts()).map((text) => text.match(/\b(?:350|375|08:00|09:00)\b/g))).toEqual([
    ["375", "09:00"],
    ["375", "09:00"],
  ]);
});
