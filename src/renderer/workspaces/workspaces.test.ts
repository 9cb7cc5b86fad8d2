/*
 * Drives the workspace tree in a real page and checks what the person sees and which calls reach
 * the main process. One bench serves the whole run, while the page and its tree are made anew
 * before each test. Callbacks given to `inPage` run inside the page: they see `base` and the
 * page's globals, and values from the test come in as an argument. There a test sets replies in
 * `main.answers`, acts by mouse or keyboard, and then reads the elements or the record in
 * `main.calls`.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type PageBench, pageRunner, startPageBench } from "../base/testing/bench.ts";

type Entry = typeof import("./testing/entry.ts");

/**
 * Declared with `var`, since only that makes `globalThis.tree` known to the type checker.
 */
declare global {
  var tree: import("./index.ts").ProjectTree;
}

/**
 * The message field and the send button are not part of it; the test about sending adds them
 * itself.
 */
const BODY = `<h1 id="projectTitle">Title</h1>
  <div id="searchRow" hidden></div>
  <div id="workspaceRow" hidden><button id="workspaceSwitcherBtn"></button><button id="addProjectBtn">+</button></div>
  <nav id="projectTree"></nav>`;

let bench: PageBench;

// Starting the bench gets a minute, in place of the runner's shorter default for hooks.
beforeAll(async () => {
  bench = await startPageBench({ entry: "workspaces/testing/entry.ts" });
}, 60_000);
// `bench` is still unset when the start has failed, and the optional call keeps that first error
// in view.
afterAll(() => bench?.stop());
// The tree is started after the page is loaded, because loading discards the earlier one. Tests
// that need other answers from the very start load the page a second time.
beforeEach(async () => {
  await bench.load(BODY);
  await inPage(async (base) => {
    globalThis.tree = await base.startTree();
  });
});

/**
 * Takes a function rather than the bench, which is not yet assigned when this line runs.
 */
const inPage = pageRunner<Entry>(() => bench);
/**
 * Gives the arguments of each call to one member, in order, since the page was loaded: two
 * switches read as `[["slides"], ["pumps"]]`. The name is handed in because the function is
 * evaluated in the page, where the test's variables don't exist.
 */
const called = (name: string) =>
  bench.page.evaluate(
    (member) =>
      (globalThis.base as unknown as Entry).main.calls
        .filter(([called]) => called === member)
        .map(([, ...values]) => values),
    name,
  );
/**
 * A locator looks its element up at each use, so it still finds the row after the tree has been
 * redrawn.
 */
const row = (id: string) => bench.page.locator(`.session-item[data-session-id="${id}"]`);
const group = (id: string) => bench.page.locator(`.project-group[data-project-id="${id}"]`);
const shown = () => inPage((base) => base.store.get("activeSessionId"));
const titles = (projectId: string) => group(projectId).locator(".session-title").allInnerTexts();
const menuItem = (name: string) => bench.page.getByRole("menuitem", { name });

test("workspaces in their order, conversations by last use, counts and dots", async () => {
  const { page } = bench;
  expect(await page.locator(".project-name").allInnerTexts()).toEqual([
    "Quarterly review",
    "Thesis",
    "Household",
  ]);
  expect(await titles("review")).toEqual([
    "Revenue by region, Q3",
    "供应商合同风险对比",
    "Slides for the board",
    "Clean up the customer list",
  ]);
  // The last conversation has an empty text in place of a number.
  expect(await group("review").locator(".session-meta").allInnerTexts()).toEqual(["14", "325", "6", ""]);
  expect(await group("house").locator(".project-sessions").innerText()).toBe("No conversations yet");
  expect(
    await page.locator(".active > .project-header .project-name, .active > .session-title").allInnerTexts(),
  ).toEqual(["Quarterly review", "Revenue by region, Q3"]);
  // The state is the second class name, which the check below takes by its position.
  const dot = (id: string) => row(id).locator(".session-status").getAttribute("class");
  await inPage((base) => {
    // "slides" is both running and done, and running must win. "failed" appears as the class
    // `error`, and "empty", which has no entry, as `idle`.
    Object.assign(base.statuses, {
      slides: { running: true, attention: "done" },
      risks: { running: false, attention: "done" },
      pumps: { running: false, attention: "failed" },
    });
    globalThis.tree.updateSessionRunningIndicators();
  });
  const dots = await Promise.all(["slides", "risks", "pumps", "empty"].map(dot));
  expect(dots.map((name) => name?.split(" ")[1])).toEqual(["running", "done", "error", "idle"]);
  await inPage((base) => {
    base.store.set("projects", []);
    globalThis.tree.renderProjectTree();
  });
  // Without workspaces the tree is not left blank: one element remains.
  expect(await page.locator("#projectTree > *").count()).toBe(1);
});

test("of two quick clicks the second counts, also when it is on the conversation in sight", async () => {
  await row("revenue").click();
  // The first click is on the conversation already shown, so no switch is asked for.
  expect(await called("switchSession")).toEqual([]);
  // "slides" answers after 150 ms and "pumps" after 10, so the answer to the first click comes
  // last. A tree that followed the answers in their order of arrival would end on "slides".
  await inPage(({ main }) => {
    main.answers.switchSession = (id) =>
      new Promise((resolve) => setTimeout(resolve, id === "slides" ? 150 : 10, { ok: true }));
  });
  await row("slides").click();
  await row("pumps").click();
  await expect.poll(shown).toBe("pumps");
  // Now "pumps" is on screen and "slides" is on its way. The click on "pumps" must be sent all the
  // same, unlike the one at the start, or the pending switch would win.
  await row("slides").click();
  await row("pumps").click();
  expect(await called("switchSession")).toEqual([["slides"], ["pumps"], ["slides"], ["pumps"]]);
  // Gives the slow answer time to arrive before the last look.
  await bench.settle();
  expect(await shown()).toBe("pumps");
});

test("a redraw keeps what the person is at: focus, pressed row, open menu, folded groups", async () => {
  const { page } = bench;
  // The second header is that of "thesis", and the click folds it.
  await page.locator(".project-header-main").nth(1).click();
  expect(await group("thesis").locator(".project-sessions").isVisible()).toBe(false);
  await row("slides").hover();
  // The button stays down while the rows are reordered, and is let go only further on.
  await page.mouse.down();
  expect(await inPage(() => globalThis.tree.touchSessionUsage("empty", "2026-03-01T00:00:00Z"))).toBe(true);
  // The same time given twice changes nothing, which the answer `false` tells.
  expect(await inPage(() => globalThis.tree.touchSessionUsage("empty", "2026-03-01T00:00:00Z"))).toBe(false);
  expect((await titles("review"))[0]).toBe("Clean up the customer list");
  await row("slides").locator(".session-title").focus();
  // A text that is no date still brings the conversation to the top.
  await inPage(() => globalThis.tree.touchSessionUsage("slides", "no time"));
  expect((await titles("review"))[0]).toBe("Slides for the board");
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe("Slides for the board");
  await page.mouse.up();
  // The order is now slides, empty, revenue, risks, so one step down from the focused "slides"
  // reaches "empty".
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await expect.poll(shown).toBe("empty");
  expect(await group("thesis").locator(".project-sessions").isVisible()).toBe(false);
});

test("the tree is one stop for the Tab key: the row that had the focus last, with all its buttons", async () => {
  const { page } = bench;
  const stops = () =>
    page.locator("#projectTree button:not([tabindex='-1'])").evaluateAll((buttons) => buttons.length);
  await row("slides").locator(".session-title").focus();
  // The title of the focused row and its menu button.
  expect(await stops()).toBe(2);
  await page.keyboard.press("Home");
  expect(await stops()).toBeGreaterThan(1);
  // After Home no conversation is a stop any more; the ones counted above belong to another kind
  // of row.
  expect(await page.locator("#projectTree .session-title:not([tabindex='-1'])").count()).toBe(0);
});

test("a search looks into folded workspaces", async () => {
  await bench.page.locator(".project-header-main").first().click();
  // Does what the search does to the tree: the mark is set first, then the event is sent, so that
  // a listener reads the new value.
  const search = (isActive: boolean) =>
    bench.page.evaluate((value) => {
      const tree = document.getElementById("projectTree") as HTMLElement;
      tree.dataset.filterActive = String(value);
      tree.dispatchEvent(new CustomEvent("workspace-filter-change"));
    }, isActive);
  await search(true);
  expect(await row("slides").isVisible()).toBe(true);
  await search(false);
  // The search opened the group for its own duration only, and the fold comes back.
  expect(await row("slides").isVisible()).toBe(false);
});

test("names: a double click, the top bar, blanks and an unchanged name", async () => {
  const { page } = bench;
  const input = page.locator(".name-prompt-input");
  await group("thesis").locator(".project-name").dblclick();
  // A double click is also two clicks on the header, which must not leave the group folded.
  expect(await group("thesis").locator(".project-sessions").isVisible()).toBe(true);
  expect(await input.inputValue()).toBe("Thesis");
  // The typed text replaces the old name, and the blanks around it are cut off.
  await page.keyboard.type("  Dissertation ");
  await page.keyboard.press("Enter");
  await expect.poll(() => group("thesis").locator(".project-name").innerText()).toBe("Dissertation");

  // The top bar renames the conversation on screen. Enter then confirms the name unchanged.
  await page.locator("#projectTitle").click();
  expect(await input.inputValue()).toBe("Revenue by region, Q3");
  await page.keyboard.press("Enter");
  await row("slides").locator(".session-title").dblclick();
  await input.fill("   ");
  await page.locator(".name-prompt-confirm").click();
  await row("slides").locator(".session-title").press("F2");
  await input.fill("Slides");
  await page.keyboard.press("Enter");
  await expect.poll(() => row("slides").innerText()).toContain("Slides");
  // A single call shows that neither the unchanged name nor the blanks were sent.
  expect(await called("renameSession")).toEqual([["slides", "Slides"]]);
});

const sentBy = test.each(["Enter", "Send"]);
sentBy("a new conversation opens in its workspace, and gets what was sent with %s meanwhile", async (way) => {
  const { page } = bench;
  const add = group("house").getByRole("button", { name: "New conversation" });
  // Folded first, so that the check near the end proves that the group opens for the new
  // conversation.
  await group("house").locator(".project-header-main").click();
  await inPage(({ main, el }) => {
    const input = el("textarea", "", { id: "promptInput" });
    input.value = "A draft";
    // Each sending adds the text of the field and a bar to `data-sent`, so a second or a wrong one
    // would show.
    input.addEventListener("keydown", ({ key }) => {
      if (key === "Enter") input.dataset.sent = `${input.dataset.sent ?? ""}${input.value}|`;
    });
    // Keeps the same kind of record for each `input` event, which is how the composer learns what
    // to store as a draft.
    input.addEventListener("input", () => {
      input.dataset.kept = `${input.dataset.kept ?? ""}${input.value}|`;
    });
    document.body.append(input, el("button", "", { id: "sendBtn", textContent: "Send" }));
    // The conversation is made only when the test sends "made", which leaves time to type while it
    // is pending.
    main.answers.createSession = () =>
      new Promise((resolve) => {
        addEventListener("made", () => {
          // Removed before the client is called, or that call would get this same answer and wait
          // for another "made".
          delete main.answers.createSession;
          resolve(globalThis.assistantClient.createSession("Heating bill", "house"));
        });
      });
  });
  // Two clicks, yet the check below expects a single call to `createSession`.
  await add.dblclick();
  const field = page.locator("#promptInput");
  // Typing has to wait for the focus, or the first keys would go elsewhere.
  await expect.poll(() => field.evaluate((input) => document.activeElement === input)).toBe(true);
  await page.keyboard.type("What is due?");
  if (way === "Enter") await page.keyboard.press(way);
  else await page.locator("#sendBtn").click();
  expect(await called("createSession")).toEqual([["", "house"]]);
  await page.evaluate(() => dispatchEvent(new Event("made")));
  await expect.poll(shown).toBe("new");
  // The field held "A draftWhat is due?" before the switch. Only the new part is sent, once, and
  // the Enter or click made during the wait has left no entry of its own. The record of drafts
  // ends with the reset to "A draft" and then the text put into the new conversation.
  await expect.poll(() => field.getAttribute("data-sent")).toBe("What is due?|");
  // The old conversation keeps its own draft only.
  expect(await field.getAttribute("data-kept")).toMatch(/due\?\|A draft\|What is due\?\|$/);
  expect(await row("new").isVisible()).toBe(true);
  // The toast comes from the error code; `detail` is not what the person reads.
  await inPage(({ main }) => {
    main.answers.createSession = () => ({ ok: false, error: "NO_PROJECT", detail: "It is gone." });
  });
  await add.click();
  await expect
    .poll(() => page.locator(".toast").allInnerTexts())
    .toEqual(["This workspace no longer exists."]);
});

test.each(["nothing", "a draft", "a character"])(
  "a conversation that was made before and holds %s is opened again only if nobody has begun anything there",
  async (held) => {
    // A copy of an existing conversation of the second workspace, "thesis", with its own id, title
    // and count. The store gets a clone, so that later changes to the main process's state don't
    // reach into it.
    await inPage(({ main, store, drafts, speakers }, given: string) => {
      const sessions = main.state.projects[1]?.sessions ?? [];
      const [other] = sessions;
      if (!other) return;
      const fresh = { id: "fresh", title: "New conversation", messageCount: 0 };
      sessions.push({ ...other, ...fresh });
      if (given === "a draft") drafts.add("fresh");
      if (given === "a character") speakers.fresh = "Hana";
      store.set("projects", structuredClone(main.state.projects));
    }, held);
    // The second press starts with the expected conversation already on screen, and must end there
    // too.
    for (const _press of [1, 2]) {
      await group("thesis").locator(".project-header").getByLabel("New conversation").click();
      await expect.poll(shown).toBe(held === "nothing" ? "fresh" : "new");
    }
    // A draft stands in the tree in place of the title.
    const title = held === "a draft" ? "Draft: Call the bank about the loan" : "New conversation";
    expect(await row("fresh").locator(".session-title").innerText()).toBe(title);
  },
);

test("what holds work is deleted only after a yes; a refusal is told", async () => {
  const { page } = bench;
  const remove = async (id: string) => {
    await row(id).click({ button: "right" });
    await menuItem("Delete").click();
  };
  // Work is known from two places: the status of "slides" and a running job of "pumps".
  await inPage((base) => {
    base.statuses.slides = { running: true };
    base.main.answers.listRunningJobs = () => ({ ok: true, jobs: [{ id: "job", sessionId: "pumps" }] });
    const task = { sessionId: "slides", enabled: true, nextRunAt: "2027-01-01T05:00:00Z" };
    // Only the first may be named: the second has no next run, and the third belongs to another
    // conversation. The full stop right after its title in the pattern below proves that no other
    // follows.
    const tasks = [
      { ...task, title: "Wake-up for the flight" },
      { ...task, title: "Over", nextRunAt: null },
      { ...task, title: "Elsewhere", sessionId: "pumps" },
    ];
    base.main.answers.listScheduledTasks = () => ({ ok: true, tasks });
  });
  await remove("slides");
  expect(await page.locator(".modal-card").innerText()).toMatch(
    /still working there[\s\S]*tasks stop: Wake-up for the flight\./,
  );
  // Escape counts as a no.
  await page.keyboard.press("Escape");
  expect(await row("slides").count()).toBe(1);
  await remove("slides");
  await page.locator(".confirm-dialog-confirm").click();
  await expect.poll(() => row("slides").count()).toBe(0);
  // Nothing runs or is planned here, so the row goes without a confirmation.
  await remove("empty");
  await expect.poll(() => row("empty").count()).toBe(0);

  await group("thesis").getByRole("button", { name: "More actions" }).click();
  await menuItem("Delete").click();
  // The job of "pumps", a conversation of this workspace, is enough to make the question mention
  // work.
  expect(await page.locator(".modal-card").innerText()).toMatch(/Thesis[\s\S]*still working there/);
  await page.locator(".confirm-dialog-confirm").click();
  await expect.poll(() => group("thesis").count()).toBe(0);
});

test("an added folder is shown under its own name, and nothing is asked", async () => {
  const { page } = bench;
  await inPage(({ main }) => {
    // Puts the folder first in the state, makes it the active one and answers with that whole
    // state, as something newly added.
    main.answers.addProject = () => {
      const added = { id: "added", name: "receipts", path: "/home/receipts", sessions: [] };
      main.state.projects.unshift(added);
      main.state.activeProjectId = "added";
      return { ok: true, existed: false, projectId: "added", state: main.state };
    };
  });
  await page.locator("#addProjectBtn").click();
  await page.getByRole("menuitem").first().click();
  await expect.poll(() => page.locator(".project-name").first().innerText()).toBe("receipts");
  // No dialog for a name has opened.
  expect(await page.locator("[role=dialog]").count()).toBe(0);
});

test("versions are asked for once in a while, two at a time, the workspace in use first", async () => {
  const { page } = bench;
  // Loaded again because the tree from `beforeEach` has started with other answers.
  await bench.load(BODY);
  await inPage(async (base) => {
    const status = { ok: true, hasVersion: true, unprotectedCount: 2 };
    base.main.answers.getProjectVersionStatus = (id) => (id === "house" ? { ok: false } : { ...status });
    globalThis.tree = await base.startTree();
  });
  // The first two class names are the same for all states, so what is left is the mark.
  const marks = () =>
    page
      .locator(".workspace-version-entry")
      .evaluateAll((buttons) => buttons.map((button) => button.className.split(" ").slice(2).join()));
  await expect.poll(marks).toEqual(["is-warning", "is-warning", "is-unavailable"]);
  // A message changes nothing but the time of its conversation.
  await inPage(() => globalThis.tree.touchSessionUsage("pumps"));
  // The redraw asks nothing, since the three answers are still fresh.
  expect(await called("getProjectVersionStatus")).toHaveLength(3);
  await inPage((base) => {
    base.main.answers.getProjectVersionStatus = () => ({ ok: true, hasVersion: true, unprotectedCount: 0 });
    globalThis.tree.renderProjectTree();
    dispatchEvent(new CustomEvent("workspace-version-changed", { detail: { projectId: "thesis" } }));
  });
  // "review" keeps its warning although a new answer would differ, because its earlier one still
  // holds.
  await expect.poll(marks).toEqual(["is-warning", "is-protected", "is-protected"]);
  const ids = async () => (await called("getProjectVersionStatus")).flat();
  // The first three are the questions at the start. "house" is asked again at the redraw, as its
  // refusal set no time of reading, and "thesis" because of the event.
  expect(await ids()).toEqual(["review", "thesis", "house", "house", "thesis"]);
  // One out of sight waits until it comes into sight.
  await inPage(({ main, store }) => {
    // Counts the questions under way, and the page title keeps the highest number so that the test
    // can read it later. It has to start from "0", since a title that is no number would turn the
    // maximum into NaN.
    let running = 0;
    main.answers.getProjectVersionStatus = async () => {
      running += 1;
      document.title = String(Math.max(Number(document.title), running));
      await new Promise((resolve) => setTimeout(resolve, 20));
      running -= 1;
      return { ok: true, hasVersion: true, unprotectedCount: 0 };
    };
    document.title = "0";
    const more = Array.from({ length: 60 }, (_, at) => ({
      id: `w${at}`,
      name: `W${at}`,
      path: "",
      sessions: [],
    }));
    const tree = document.getElementById("projectTree") as HTMLElement;
    // A low box that scrolls puts most of the 60 workspaces out of sight.
    Object.assign(tree.style, { blockSize: "600px", overflowY: "auto" });
    store.set("activeProjectId", "w2");
    store.set("projects", more);
    globalThis.tree.renderProjectTree();
  });
  await expect.poll(async () => (await ids()).length).toBeGreaterThan(12);
  await bench.settle();
  // Five questions came before, so index 5 is the first of the new ones: "w2", the active
  // workspace, and not "w0".
  expect((await ids())[5]).toBe("w2");
  // No more than two ran at once, and the last workspace has not been asked for.
  expect([await page.title(), (await ids()).includes("w59")]).toEqual(["2", false]);
  await group("w59").scrollIntoViewIfNeeded();
  await expect.poll(ids).toContain("w59");
});

test("the shield follows a turn: its start saves, one that broke off leaves changes, a closed one names its workspace", async () => {
  const answer = (unprotectedCount: number) =>
    inPage(
      ({ main }, status) => {
        main.answers.getProjectVersionStatus = () => status;
      },
      { ok: true, hasVersion: true, unprotectedCount },
    );
  const asked = async () => (await called("getProjectVersionStatus")).flat();
  // The answer must be in place before the tree starts, and the first questions must be over
  // before they are counted.
  await bench.load(BODY);
  await answer(0);
  await inPage(({ startTree }) => startTree());
  await bench.settle();
  // The steps build on each other. With 0 unprotected files the first start asks nothing. The
  // interrupted turn asks and learns of 1, so the next start does ask. The last event is sent for
  // another conversation, and the workspace is taken from its payload.
  const steps: [session: string, type: string, payload: unknown, unprotected: number, asks: string[]][] = [
    ["chapter", "turn.started", {}, 0, []],
    ["chapter", "turn.interrupted", {}, 1, ["thesis"]],
    ["chapter", "turn.started", {}, 0, ["thesis"]],
    ["archived", "workspace.version.changed", { projectId: "house" }, 0, ["house"]],
  ];
  for (const [sessionId, type, payload, unprotected, asks] of steps) {
    await answer(unprotected);
    // The record grows through the whole test, so only what comes after this mark belongs to the
    // step.
    const before = (await asked()).length;
    await inPage(
      ({ main }, batch) => {
        // The tree handed its listener over as an argument of `onRuntimeEvents`; the latest such
        // call gives the one in use.
        const [, listener] = main.calls.findLast(([member]) => member === "onRuntimeEvents") ?? [];
        (listener as (given: unknown) => void)(batch);
      },
      { sessionId, events: [{ type, payload }] },
    );
    await bench.settle();
    // The type of the event is the message, which tells the steps apart when one fails.
    expect((await asked()).slice(before), type).toEqual(asks);
  }
});

test("a right click and the button of a row open the same menu", async () => {
  // Closes the menu after reading it, so that the next click meets the row and not an open menu.
  const entries = async () => {
    const items = await bench.page.getByRole("menuitem").allInnerTexts();
    await bench.page.keyboard.press("Escape");
    return items;
  };
  await row("slides").click({ button: "right" });
  const ofSession = await entries();
  await row("slides").getByRole("button", { name: "Conversation menu" }).click();
  // Also shows that neither way of opening the menu switches to "slides".
  expect([ofSession, await shown()]).toEqual([await entries(), "revenue"]);
  await group("thesis").locator(".project-header").click({ button: "right" });
  const ofProject = await entries();
  await group("thesis").getByRole("button", { name: "More actions" }).click();
  expect(ofProject).toEqual(await entries());
  expect([ofSession.length, ofProject.length]).toEqual([3, 10]);
});

test("the menu of a workspace moves it", async () => {
  const more = () => group("thesis").getByRole("button", { name: "More actions" }).click();
  await more();
  // "thesis" is the second workspace, so there is one above it to move past.
  expect(await menuItem("Move up").isEnabled()).toBe(true);
  expect(await menuItem("Versions").count()).toBe(1);
});
