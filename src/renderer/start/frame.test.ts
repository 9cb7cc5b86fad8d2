/*
 * Loads the markup of the page with its start script in a browser and drives it by keyboard, mouse
 * and pushed news, with prepared answers in place of the main process. Each test starts from a
 * fresh load and waits until the root element reports that it is ready. The shared conversation
 * and answers are laid out so that counts, widths and positions can be compared with known
 * numbers; a test that needs other answers sets them in the page.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { type PageBench, startPageBench } from "../base/testing/bench.ts";

const markup = readFileSync(new URL("../index.html", import.meta.url), "utf8");
/**
 * The 6 skips the tag `<body>` itself. The cut ends before the module script, because the bench is
 * given the entry to run.
 */
const body = markup.slice(markup.indexOf("<body>") + 6, markup.indexOf('<script type="module"'));
const answer = "Prices held, but three large customers ordered less. ".repeat(12);
/**
 * Sixty lines make a block tall enough to show whether its height is cut, which the test on paper
 * checks.
 */
const code = `\n\n\`\`\`js\n${"line\n".repeat(60)}\`\`\``;
/**
 * Even indexes are questions, numbered index / 2 + 1. Those divisible by 4 also mention the plan,
 * so questions 1, 3 and 5 hold the phrase that the find bar test counts. Index 10, question 6,
 * carries the two files with long names.
 */
const conversation = Array.from({ length: 12 }, (_, index) => ({
  role: index % 2 ? "assistant" : "user",
  content:
    index % 2
      ? `${answer}${index === 1 ? code : ""}`
      : `Question ${index / 2 + 1}${index % 4 ? "" : ", about the plan"}`,
  ...(index === 10 && {
    files: ["north", "south"].map((region) => ({
      name: `Report_of_the_third_quarter_${region}_v2.xlsx`,
      path: "",
    })),
  }),
}));

const sessions = [
  { id: "one", title: "Plan" },
  { id: "two", title: "Tariff" },
];

/**
 * The keys are the members of the client that get these answers. The missing engine is reported
 * twice, in `agent` and in `setupHint`, which the first test relies on.
 */
const answers = {
  getFullState: {
    activeSessionId: "one",
    agent: { ok: false, ready: false, error: "No engine." },
    setupHint: { code: "OPENCODE_ENGINE_MISSING" },
    busy: false,
    homeFolder: "/home",
    activeProjectId: "home",
    projects: [{ id: "home", name: "Home", path: "/home", sessions }],
    permissions: { activeModeId: "ask", modes: [] },
  },
  getSessionConversation: { ok: true, conversation },
  getRuntimeSnapshot: { ok: true, queue: [] },
  switchSession: { ok: true, sessionId: "two", projectId: "home" },
};

let bench: PageBench;

beforeAll(async () => {
  bench = await startPageBench({ entry: "start/main.ts", answers });
}, 60_000);
afterAll(() => bench?.stop());
beforeEach(async () => {
  await bench.load(body);
  await bench.page.waitForFunction(() => document.documentElement.dataset.ready === "true");
});

/**
 * A hidden panel has no bounding box and counts as 0 wide.
 */
const panelWidth = async () => Math.round((await bench.page.locator("#leftPanel").boundingBox())?.width ?? 0);

async function dragHandle(by: number): Promise<void> {
  const box = await bench.page.locator("#leftResizeHandle").boundingBox();
  if (!box) throw new Error("There is no handle.");
  // The handle is taken at its middle, so `by` is the distance the edge should move as long as no
  // limit stops it.
  const x = box.x + box.width / 2;
  await bench.page.mouse.move(x, 300);
  await bench.page.mouse.down();
  await bench.page.mouse.move(x + by, 310, { steps: 3 });
  await bench.page.mouse.up();
}

test("an engine that is missing is told once, and the page works on", async () => {
  // The list has to hold exactly one toast, although two parts of the state report the missing
  // engine.
  await expect
    .poll(() => bench.page.locator(".toast").allInnerTexts())
    .toEqual([expect.stringContaining("A part of Tovix is missing")]);
  // Nothing is clicked first, so this also shows that the prompt has the focus after the start.
  await bench.page.keyboard.type("Hello");
  await bench.page.keyboard.press("Enter");
  await expect.poll(() => bench.calls("sendMessage")).toEqual([["Hello", [], "one", null, null]]);
  expect((await bench.calls("sendRendererHeartbeat"))[0]).toMatchObject([
    { seq: 1, rendererLagMs: expect.any(Number) },
  ]);
});

test("the side panel is resized within its limits, mirrored too, and put away", async () => {
  const { page } = bench;
  expect(await panelWidth()).toBe(280);
  await dragHandle(50);
  expect(await panelWidth()).toBe(330);
  // From 330 this would go far below zero, so the panel stops at its lower limit of 180.
  await dragHandle(-600);
  expect(await panelWidth()).toBe(180);
  await page.evaluate(() => {
    document.documentElement.dir = "rtl";
  });
  // Mirrored, the panel is on the right, and a drag to the left widens it: 180 + 40 = 220.
  await dragHandle(-40);
  expect(await panelWidth()).toBe(220);
  await page.locator("#leftToggleBtn").click();
  expect(await page.locator("#leftPanel").isVisible()).toBe(false);
  // With the panel put away, the centre takes the whole width of the window.
  expect((await page.locator("#centerPanel").boundingBox())?.width).toBe(1024);
  // The next start finds it as it was left.
  await bench.load(body);
  await page.locator("#leftPanel").waitFor({ state: "hidden" });
  // The shortcut brings the panel back with the width from before the load, so both the width and
  // the hidden state were kept.
  await page.keyboard.press("Control+b");
  await expect.poll(panelWidth).toBe(220);
});

test("in a small window at a high zoom no control covers another, and no control or file name is cut off", async () => {
  const { page } = bench;
  // This is about a window of 1024 by 640 at a zoom of 150 percent: 1024 / 1.5 is 682.7 and 640 /
  // 1.5 is 426.7.
  await page.setViewportSize({ width: 683, height: 427 });
  const misplaced = await page.evaluate(() => {
    // Shown by hand, so that it takes its room in the toolbar although no turn runs.
    (document.getElementById("interruptBtn") as HTMLElement).hidden = false;
    return [".top-bar", ".composer-toolbar"]
      .flatMap((bar) => {
        const edge = document.querySelector(bar)?.getBoundingClientRect().right ?? 0;
        const controls = [...document.querySelectorAll(`${bar} button`)].filter((one) =>
          one.checkVisibility(),
        );
        // A control is reported if its content is wider than itself, or if it reaches beyond the
        // left edge of the next visible one. The last control is measured against the right edge
        // of the bar.
        return controls.filter((one, index) => {
          const next = controls[index + 1]?.getBoundingClientRect().left ?? edge;
          return one.scrollWidth > one.clientWidth || one.getBoundingClientRect().right > next;
        });
      })
      .map(({ id }) => id);
  });
  // Three elements are measured: the active panel and the two file names. A name may wrap, so its
  // height is checked too.
  const cut = await page
    .locator(".session-messages.is-active, .runtime-attachment-header strong")
    .evaluateAll((all) =>
      all.map(
        (one) =>
          one.scrollWidth > one.clientWidth ||
          (one.localName === "strong" && one.scrollHeight > one.clientHeight),
      ),
    );
  // The size is set back before the expectations, so a failure here does not leave the small
  // window to the tests that follow.
  await page.setViewportSize({ width: 1024, height: 640 });
  expect(misplaced).toEqual([]);
  expect(cut).toEqual([false, false, false]);
});

test("on paper stands the whole conversation, dark on white, and nothing else", async () => {
  const { page } = bench;
  await page.evaluate(() => {
    // The attribute takes the place of the print dialog and shows that the shortcut reached
    // `print`.
    globalThis.print = () => document.body.setAttribute("data-printed", "");
  });
  await page.keyboard.press("Control+p");
  await page.locator("[data-printed]").waitFor();
  await page.emulateMedia({ media: "print" });
  const paper = await page.evaluate(() => {
    // With the dark theme set, dark text can only come from the rules for print.
    document.documentElement.dataset.theme = "dark";
    const isVisible = (element: Element) => element.checkVisibility({ visibilityProperty: true });
    // Each message has to be visible on paper, not only those that fit into the window. Without
    // any turn the fallback to Infinity makes `isWhole` false.
    const turns = [...document.querySelectorAll(".runtime-messages > *")];
    const code = document.querySelector(".markdown-body pre");
    return {
      controls: [
        ...document.querySelectorAll(":is(button, textarea, input):not(.session-messages *)"),
      ].filter(isVisible).length,
      turns: turns.filter(isVisible).length,
      isWhole:
        document.documentElement.scrollHeight >= (turns.at(-1)?.getBoundingClientRect().bottom ?? Infinity),
      hasAllCode: code?.checkVisibility() && code.scrollHeight <= code.clientHeight,
      text: getComputedStyle(document.body).color,
    };
  });
  await page.emulateMedia({ media: null });
  expect(paper).toEqual({
    controls: 0,
    turns: conversation.length,
    isWhole: true,
    hasAllCode: true,
    text: "rgb(35, 36, 31)",
  });
});

test("the search shows a workspace with all it holds, or single conversations", async () => {
  const { page } = bench;
  await page.evaluate(() => {
    // The tree is replaced by plain markup with the same classes, so the expected names do not
    // depend on the shared answers.
    const group = (name: string, titles: string[]) =>
      `<div class="project-group"><span class="project-name">${name}</span>${titles
        .map((title) => `<div class="session-item"><button class="session-title">${title}</button></div>`)
        .join("")}</div>`;
    const tree = document.getElementById("projectTree") as HTMLElement;
    tree.innerHTML = group("Thesis", ["Heat pumps", "Figures"]) + group("Household", ["Heating bill"]);
    (document.getElementById("searchRow") as HTMLElement).hidden = false;
  });
  const shown = async (query: string) => {
    await page.locator("#globalSearch").fill(query);
    return (await page.locator("#projectTree").innerText()).split("\n").filter(Boolean);
  };
  // Capitals and outer spaces do not matter. A fitting workspace name keeps all its conversations,
  // while "heating" fits one title and leaves that one with its workspace; "Heat pumps" does not
  // hold it.
  expect(await shown(" THESIS ")).toEqual(["Thesis", "Heat pumps", "Figures"]);
  expect(await shown("heating")).toEqual(["Household", "Heating bill"]);
  expect(await page.locator("#projectTree").getAttribute("data-filter-active")).toBe("true");
  await page.locator("#globalSearch").fill("");
  // An empty query brings back the two conversations of the first group and the one of the second.
  expect(await page.locator(".session-item:visible").count()).toBe(3);
  // An input method chooses among its words with the arrow keys.
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  await page.locator("#globalSearch").dispatchEvent("keydown", { key: "ArrowDown", isComposing: true });
  // The focus is still in the search field, and an input has no text content.
  expect(await focused()).toBe("");
  await page.keyboard.press("ArrowDown");
  expect(await focused()).toBe("Heat pumps");
  // Where no name fits, the conversations come next in which the words were said.
  await page.evaluate(() => {
    const said = Object.assign(document.createElement("button"), {
      className: "said-row",
      textContent: "Said",
    });
    document.getElementById("projectTree")?.after(said);
  });
  await page.locator("#globalSearch").fill("tariff");
  await page.locator("#globalSearch").press("ArrowDown");
  expect(await focused()).toBe("Said");
  // Not awaited here: the listener has to be in place before Enter is pressed, and the promise
  // settles only with the click.
  const opened = page.evaluate(
    () =>
      new Promise((resolve) => {
        document.querySelector(".said-row")?.addEventListener("click", () => resolve("Said"));
      }),
  );
  await page.locator("#globalSearch").press("Enter");
  // Enter in the field opens the row as a click would, and the focus moves there.
  expect([await opened, await focused()]).toEqual(["Said", "Said"]);
});

test("what is dropped or pasted onto an open dialog goes there or nowhere, not with the next message", async () => {
  const { page } = bench;
  const folder = folderForTest();
  const picture = path.join(folder, "screen.png");
  writeFileSync(picture, "pixels");
  // Through the DevTools protocol the browser itself makes the drag events, with a file that lies
  // on disk.
  const session = await page.context().newCDPSession(page);
  const drop = async () => {
    const data = { items: [], files: [picture], dragOperationsMask: 1 };
    for (const type of ["dragEnter", "dragOver", "drop"] as const)
      await session.send("Input.dispatchDragEvent", { type, x: 500, y: 300, data });
  };
  // The event starts inside the dialog and bubbles, so listeners further up the page would get it
  // as well.
  const paste = () =>
    page.evaluate(() => {
      const clipboardData = new DataTransfer();
      clipboardData.items.add(new File(["pixels"], "pasted.png", { type: "image/png" }));
      const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
      document.querySelector(".settings-body > *")?.dispatchEvent(event);
    });
  await page.locator("#settingsBtn").click();
  // The settings page in view takes no files, so this first drop and paste have to vanish. Only
  // the second pair, made after the feedback form is open, may appear in its list, hence one entry
  // of each.
  await drop();
  await paste();
  await page.locator("nav [data-settings-page=help]").press("Enter");
  await page.locator("[data-settings-link=feedback]").press("Enter");
  expect(await page.locator("#dropOverlay").isVisible()).toBe(false);
  await drop();
  await paste();
  await expect
    .poll(() => page.locator("#feedbackAttachmentList li > span").allInnerTexts())
    .toEqual(["screen.png", "pasted.png"]);
  // These members would be called if the page took the files for the next message; the joined
  // lists of their calls have to be empty.
  const taken = ["getPathForFile", "pasteClipboardFiles", "pasteFile"].map((member) => bench.calls(member));
  expect((await Promise.all(taken)).flat()).toEqual([]);
});

test("the find bar marks and steps through the words that were said, and gives the focus back", async () => {
  const { page } = bench;
  const counter = page.locator(".conversation-find-counter");
  await page.keyboard.press("Control+f");
  // The phrase arrives as one input and with other capitals than in the messages, so the search
  // must ignore case.
  await page.keyboard.insertText("About the PLAN");
  // The reader is at the end.
  await expect.poll(() => counter.innerText()).toBe("3 of 3");
  // The steps go round: after the last place comes the first, and before the first comes the last.
  for (const [key, expected] of [
    ["Shift+Enter", "2 of 3"],
    ["Enter", "3 of 3"],
    ["Enter", "1 of 3"],
    ["Shift+Enter", "3 of 3"],
  ] as const) {
    await page.keyboard.press(key);
    expect(await counter.innerText()).toBe(expected);
  }
  const match = () =>
    page.evaluate(() => {
      // The current place is read from the highlight registry. Once the bar is closed the entry is
      // gone, and the result is null.
      const [range] = CSS.highlights.get("find-match-current") ?? [];
      if (!(range instanceof Range)) return null;
      const { top } = range.getBoundingClientRect();
      return {
        words: `${range}`,
        message: range.startContainer.textContent,
        isInSight: top > 100 && top < 500,
      };
    });
  const message = expect.stringContaining("Question 5");
  await expect.poll(match).toEqual({ words: "about the plan", message, isInSight: true });
  // These words stand only in the name of an attached file, so names are searched along with the
  // messages.
  await page.locator(".conversation-find-input").fill("quarter_south");
  await expect.poll(() => counter.innerText()).toBe("1 of 1");
  await page.keyboard.press("Escape");
  expect(await match()).toBe(null);
  expect(await page.evaluate(() => document.activeElement?.id)).toBe("promptInput");

  // Its number says nothing about another conversation.
  await page.keyboard.press("Control+f");
  await page.locator("#projectTree").getByText("Tariff").click();
  await counter.waitFor({ state: "hidden" });
});

// The second case looks for words inside the card of a scheduled draft, whose message text is only
// "Medicine".
test.each([
  ["Question 3", "t2", ".runtime-user-message[data-turn-id=t2]"],
  ["chew 2 pills", "card", ".scheduled-draft-prompt"],
])("a found place opens at its words, also after a late first reading: %s", async (words, turnId, shown) => {
  const { page } = bench;
  const schedule = { type: "daily", hour: 8, minute: 0 };
  const draft = { title: "Medicine", prompt: "After breakfast, chew 2 pills", schedule, scheduleText: "" };
  const scheduledDraft = { status: "pending", source: "agent", originalText: "", createdAt: "", draft };
  const card = { role: "assistant", content: "Medicine", turnId: "card", meta: { scheduledDraft } };
  // A question and its answer share a turn: indexes 4 and 5 both give t2, which is question 3.
  const said = conversation.map((message, index) => ({ ...message, turnId: `t${index >> 1}` }));
  const hits = [{ sessionId: "two", turnId, createdAt: 1, line: words }];
  const given = {
    ...answers,
    getSessionConversation: { ok: true, conversation: said.toSpliced(6, 0, card) },
    searchSaid: { hits },
  };
  await page.evaluate((known: Record<string, unknown>) => {
    let readings = 0;
    // The first reading is answered after 500 ms and later ones at once, so an early request can
    // finish after a later one and must not lose the place that was opened.
    globalThis.fakeMain.answer = (member) =>
      member === "getSessionConversation" && ++readings === 1
        ? new Promise((resolve) => setTimeout(resolve, 500, known[member]))
        : known[member];
  }, given);
  await page.locator("#globalSearch").fill(words);
  await page.locator(".said-row").click();
  await expect.poll(() => page.locator(".conversation-find-counter").innerText()).toBe("1 of 1");
  await bench.settle();
  const place = await page.locator(shown).boundingBox();
  expect(place?.y).toEqual(expect.toSatisfy((top) => top > 0 && top < 500));
});

test("the main process's early news: one banner, and the import's progress", async () => {
  const { page } = bench;
  await bench.push("onStartupHealth", { issues: [{ message: "First" }, { message: "Second" }] });
  // New health news replaces the banner instead of adding one, and the next push, whose issues are
  // not a list, leaves it as it is.
  await bench.push("onStartupHealth", { issues: [{ message: "Third" }] });
  await bench.push("onStartupHealth", { issues: "none" });
  expect(await page.locator(".startup-health-detail").allInnerTexts()).toEqual(["Third"]);
  // The path decides the readable name, while `params.file` holds only the last part. A file with
  // no known name, such as odd.json, is told by its file name alone.
  const files = ["session-summaries/s1.json", "projects.json", "odd.json"].map((name) => ({
    ...{ id: "data.file", code: "FILE_DAMAGED", message: "", file: `/data/${name}` },
    params: { file: name.replace(/.*\//, "") },
  }));
  await bench.push("onStartupHealth", { issues: files });
  const told = (await page.locator(".startup-health-detail").allInnerTexts()).map(
    (text) => text.split(" is ")[0],
  );
  expect(told).toEqual([
    "“Summary of a conversation” (s1.json)",
    "“List of workspaces” (projects.json)",
    "odd.json",
  ]);
  // The due time is in UTC and is shown in local time, so the pattern leaves the day within the
  // twenties and the hour open. The minute still ends in 1 when a zone is half an hour off: 21
  // becomes 51.
  const missed = { file: "run", task: "Pill", dueAt: "2026-12-21T10:21:00.000Z" };
  const issue = { id: "data.file", code: "REMINDER_CUT_OFF", message: "", file: "run", params: missed };
  await bench.push("onStartupHealth", { issues: [issue] });
  await page.getByText(/“Pill” was due .*Dec 2\d, .*\d\d:\d1, but/).waitFor();
  await bench.push("onStartupHealth", { issues: [{ message: "Third" }] });
  await page.locator(".startup-health-close").click();
  expect(await page.locator(".startup-health-banner").count()).toBe(0);

  // Without a total no share can be worked out, so no progress appears. With 3 of 20 done the bar
  // stands at 15%.
  await bench.push("onMigrationProgress", { phase: "migrating", done: 3, total: 0 });
  expect(await page.locator(".migration-progress").count()).toBe(0);
  await bench.push("onMigrationProgress", { phase: "migrating", done: 3, total: 20 });
  expect(await page.locator(".migration-progress-text").innerText()).toContain("3 of 20");
  expect(await page.locator(".migration-progress-fill").getAttribute("style")).toContain("15%");
  await bench.push("onMigrationProgress", { phase: "done", done: 20, total: 20 });
  await page.locator(".migration-progress").waitFor({ state: "hidden" });
});

test("the top bar follows the installs of programs, and a failure stays until it is clicked", async () => {
  const ring = bench.page.locator("#runtimePackProgress");
  // Pushes one piece of news and gives the text shown after it, or null while the ring is hidden.
  const after = async (id: string, phase: string, bytes = {}) => {
    await bench.push("onRuntimePackProgress", { id, phase, at: "", ...bytes });
    return (await ring.isVisible()) ? await ring.innerText() : null;
  };
  // The entries are awaited one after another, so each builds on the state left by those before.
  // Two downloads are added up: (10 + 90) / (100 + 100) is 50%. When ffmpeg fails, only pandoc's
  // 90% counts, and the failure is told once pandoc is installed.
  expect([
    await after("git", "installed"),
    await after("ffmpeg", "downloading", { writtenBytes: 10, totalBytes: 100 }),
    await after("pandoc", "downloading", { writtenBytes: 90, totalBytes: 100 }),
    await after("ffmpeg", "failed"),
    await after("pandoc", "extracting"),
    await after("pandoc", "installed"),
  ]).toEqual([
    null,
    "Downloading a program, 10%",
    "Downloading a program, 50%",
    "Downloading a program, 90%",
    "Installing a program…",
    "A program was not installed",
  ]);
  await ring.getByRole("button").click();
  expect(await ring.isVisible()).toBe(false);
});
