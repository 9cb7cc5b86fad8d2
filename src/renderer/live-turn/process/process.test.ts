/*
 * Draws made-up turns in a real page and checks what a reader sees and can press there. One bench
 * serves all the tests and each of them starts from a freshly loaded body, so the DOM doesn't
 * carry over. A test builds its entries inside the page with the helpers of the testing entry,
 * hands the turn to show, and then reads the rows back through locators. Calling show again with a
 * changed turn plays the next moment of the same turn, and wrapping it in ended plays its end.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type PageBench, pageRunner, startPageBench } from "../../base/testing/bench.ts";

type Entry = typeof import("./testing/entry.ts");

/**
 * The process slot has to lie in an article, as the renderer climbs to the closest one to find the
 * turns before it.
 */
const BODY = `<div class="session-messages" data-session-id="session-1">
  <article class="assistant-turn-article" data-turn-id="turn-1"><div data-role="process"></div></article></div>`;

let bench: PageBench;

beforeAll(async () => {
  bench = await startPageBench({ entry: "live-turn/process/testing/entry.ts" });
}, 60_000);
// The bench is unset when its start failed, and the optional call keeps that first error from
// being followed by a second one here.
afterAll(() => bench?.stop());
beforeEach(() => bench.load(BODY));

/**
 * The bench goes in as a getter because it is assigned only in beforeAll, after this line has run.
 */
const inPage = pageRunner<Entry>(() => bench);
const row = (id: string) => bench.page.locator(`.assistant-tool-row[data-tool-id="${id}"]`);
const slot = () => bench.page.locator('[data-role="process"]');
const line = (id: string) => row(id).locator("> summary");
const press = (name: string) => bench.page.getByRole("button", { name, exact: true }).click();

test("rows name the file as the engine does, and open to what the call was given and gave", async () => {
  await inPage((base) => {
    const input = { filePath: "/desk/plan.md", oldString: "May", newString: "June" };
    // The short content is what an opened row shows first; the full text takes its place after
    // "Show all".
    const result = { content: "short", truncated: true, fullText: "short and long" };
    const refused = {
      ...{ input: { filePath: "/desk/b.md", content: "x" }, status: "failed", metadata: { refused: true } },
      result: "The user rejected permission to use this specific tool call.",
    } as const;
    // The same failed status and refusal as above, but with no answer from the user, which has to
    // read "Not answered, not run" instead of "Refused, not run".
    const open = { status: "failed", metadata: { refused: true, userAnswer: "none" } } as const;
    base.show(
      base.turnWith([
        base.tool("a", "edit", { input, result }),
        base.tool("b", "write", refused),
        base.tool("c", "bash", open),
        base.tool("d", "read", { input: { filePath: "/desk/kept-private-by-the-user" } }),
      ]),
    );
  });
  expect(await line("a").innerText()).toContain("Edited\nplan.md");
  expect(await line("d").innerText()).toContain("Read\na private file");
  expect(await row("a").getAttribute("data-tool-file-path")).toBe("/desk/plan.md");
  // A closed row holds no pre yet: the details of a call are drawn when the row is opened, which
  // is why the text is polled for after the click.
  expect(await row("a").locator("pre").count()).toBe(0);
  await line("a").click();
  await expect.poll(() => row("a").innerText()).toContain("June");
  await press("Show all");
  expect(await row("a").locator(".assistant-tool-result").innerText()).toBe("short and long");

  await line("b").click();
  await expect.poll(() => row("b").innerText()).toContain("/desk/b.md");
  expect(await row("b").innerText()).toContain("Refused, not run");
  expect(await row("c").innerText()).toContain("Not answered, not run");
  // The engine's sentence about the rejection must not show up as a result, since the row already
  // says that the call was refused.
  expect(await row("b").locator(".assistant-tool-result").count()).toBe(0);
});

test("a question that was left open keeps its answers, and one becomes the next message", async () => {
  const { page } = bench;
  await inPage((base) => {
    // Picked answers are written into the prompt field, and the loaded body has none.
    document.body.append(base.el("textarea", "", { id: "promptInput" }));
    const ask = (question: string, ...labels: string[]) => ({
      question,
      options: labels.map((label) => ({ label })),
    });
    const input = { questions: [ask("The other nine?", "A second evening", "Phone calls")] };
    const several = {
      questions: [ask("Which day?", "Monday"), ask("Which room?", "Hall"), ask("Tea?", "Yes")],
    };
    // Two of the three questions came back as "Unanswered". Only these may still offer their
    // options, so at the end no "Yes" button is found for the third.
    const result =
      'User has answered your questions: "Which day?"="Unanswered", "Which room?"="Unanswered", "Tea?"="Yes". ';
    const open = { status: "failed", result: "Tool execution aborted" } as const;
    base.show(
      base.ended(
        base.turnWith([
          base.tool("a", "question", { input, ...open }),
          base.tool("b", "question", { input: several, result }),
        ]),
      ),
    );
  });
  const written = () => page.locator("#promptInput").inputValue();
  // Both options belong to one question, so the second pick replaces the first rather than joining
  // it.
  for (const answer of ["A second evening", "Phone calls"]) await press(answer);
  expect(await written()).toBe("Phone calls");
  await page.locator("#promptInput").fill("Not too late, please.");
  // The field now holds words of the user's own. A pick must keep them and go on a new line below.
  await press("Phone calls");
  expect(await written()).toBe("Not too late, please.\nPhone calls");
  await page.locator("#promptInput").fill("");
  // These picks answer different questions of one call, so both stay, one to a line.
  for (const answer of ["Monday", "Hall"]) await press(answer);
  expect(await written()).toBe("Monday\nHall");
  expect(await page.getByRole("button", { name: "Yes", exact: true }).count()).toBe(0);
});

test("what was said between two steps names files from the workspace on", async () => {
  await inPage((base) => {
    // The project counts as the workspace through its session "s", which is made the active one
    // below.
    const project = { id: "p", path: "/home/ada/School", sessions: [{ id: "s" }] };
    base.store.set("projects", [project] as never);
    base.store.set("activeSessionId", "s");
    const words = "The list is `/home/ada/School/Trip/paid.csv` now.";
    base.show(base.turnWith([base.text("x", words), base.tool("a", "read"), base.tool("b", "bash")]));
  });
  // The path splits at the workspace: "/home/ada/School/" goes into the folder element, and
  // "Trip/paid.csv" remains outside it as the part to read.
  const code = bench.page.locator("[data-text-id] code");
  expect(await code.locator(".markdown-folder").textContent()).toBe("/home/ada/School/");
});

test("a running turn changes in place, and stays as it was seen until the next one begins", async () => {
  const { page } = bench;
  await inPage((base) => {
    const running = base.tool("a", "bash", { input: { command: "ls" }, status: "running" });
    // Some 1400 characters, enough to make the thought scroll in its box, so that following its
    // growing end can be measured.
    const words = "First. ".repeat(200);
    base.show(
      base.turnWith([base.thought("think_1", words, "streaming"), running, base.thought("think_2", "")]),
    );
  });
  await line("a").click();
  await page.locator('[data-thinking-id="think_1"] > summary').click();
  // Kept to compare identity later: a row that was rebuilt with the same content would lose its
  // open state and the reader's place.
  const marked = await row("a").elementHandle();
  const done = await inPage((base) => {
    // Call "a" gets its result and "b" is new, so the structure signature changes and the section
    // can't just be patched. The row of "a" has to survive that as well.
    const timeline = [
      base.thought("think_1", `${"First. ".repeat(200)}Last.`, "streaming"),
      base.tool("a", "bash", { input: { command: "ls" }, result: { content: "plan.md" } }),
      base.tool("b", "bash", { status: "failed" }),
      base.thought("think_2", "Second"),
    ];
    base.show(base.turnWith(timeline));
    const words = document.querySelector(".assistant-process-thinking");
    // How far the box is from its lower end, taken before the turn is ended. Zero means fully
    // scrolled down; the check allows just under 2 pixels for rounding.
    const end = words ? words.scrollHeight - words.clientHeight - words.scrollTop : -1;
    // The slot was drawn while the turn ran, so it is marked as watched, and ending the turn must
    // not collapse the steps.
    base.show(base.ended(base.turnWith(timeline)));
    return { end };
  });
  expect(done.end).toBeLessThan(2);
  expect(await row("a").locator(".assistant-tool-result").textContent()).toBe("plan.md");
  expect(await row("a").evaluate((element, before) => element === before, marked)).toBe(true);
  expect(await row("a").evaluate((element) => element.hasAttribute("open"))).toBe(true);
  expect(await row("a").locator(".assistant-tool-result").isVisible()).toBe(true);
  // Drawing the next turn is what folds the work before it.
  await inPage((base) => base.beginNextTurn());
  expect(await slot().first().innerText()).toBe("2 steps");
  await page.getByText("2 steps").click();
  // Only the outer group was folded, not the rows in it, so "a" is still open once the group is
  // opened again.
  expect(await row("a").locator(".assistant-tool-result").isVisible()).toBe(true);
});

test("the work on an answer of an earlier day stands behind one line, but for what was written to be read", async () => {
  await inPage((base) => {
    // Nearly 500 characters, long enough to be no passing remark like "Let me see."
    const report = "All regions met their plan, but for one. ".repeat(12);
    const timeline = [
      base.thought("think_1", "First"),
      base.text("t1", "Let me see."),
      base.tool("a", "bash"),
      base.text("t2", report),
      base.thought("think_2", "Second"),
      base.tool("b", "bash"),
      base.text("t3", "The answer"),
    ];
    // The turn is first shown when it has already ended, so its slot was never watched and the
    // steps collapse at once.
    base.show(base.ended(base.turnWith(timeline)));
  });
  // The first thought, the remark and call "a" stand behind "1 step". The report stays in sight
  // and splits the work, so "b" follows it as a row of its own.
  expect(await slot().innerText()).toMatch(/^1 step\s+All regions[^\n]+\s+Command/);
});

test.each([
  ["failed", "Not confirmed"],
  ["done", "Sent"],
  ["stopped", "Not sent"],
])(
  "whether a mail went out when the turn broke off is in sight among the steps: %s",
  async (status, told) => {
    // The callback runs in the page and can't see the test's variables, so the status is passed in
    // as an argument.
    await inPage((base, mailStatus) => {
      const timeline = [base.tool("a", "bash"), base.tool("m", "mail_send_mail", { status: mailStatus })];
      base.show(base.ended(base.turnWith(timeline), "turn.failed"));
    }, status);
    // The group counts both calls, yet the fate of the mail must be readable without opening it.
    // The alternation with \s lets the match run across line breaks.
    expect(await slot().innerText()).toMatch(new RegExp(`^2 steps\\s+Command(?:.|\\s)*${told}`));
  },
);

test("what leaves the section ends what it kept alive, and the rest keeps its focus", async () => {
  const released = await inPage((base) => {
    const steps = ["x", "a", "b"].map((id) => base.tool(id, "bash"));
    const waiting = base.notice("workProgress", "Work goes on…");
    base.show(base.turnWith([waiting, ...steps]));
    const released: string[] = [];
    // Stands for a chart that holds resources: whoever removes the row has to call its dispose
    // function, which notes "x" here.
    const chart = Object.assign(document.createElement("div"), {
      __disposeRenderer: () => released.push("x"),
    });
    document.querySelector('[data-tool-id="x"]')?.append(chart);
    document.querySelector<HTMLElement>('[data-tool-id="a"] > summary')?.focus();
    // Drops "x" and moves the notice from first to last. An element loses focus when it is taken
    // out and put back, so "a" must stay where it is while the others change around it.
    base.show(base.turnWith([...steps.slice(1), waiting]));
    return released;
  });
  expect(released).toEqual(["x"]);
  expect(await slot().innerText()).toMatch(/Work goes on…$/);
  expect(await line("a").evaluate((element) => element === document.activeElement)).toBe(true);
});

test("a line follows its call: a clock that needs no drawing, then how long it took", async () => {
  const seen = await inPage((base) => {
    const start = Date.now();
    const running = { status: "running", startTs: start };
    const turn = base.turnWith([
      base.tool("a", "bash", running),
      base.tool("b", "bash", running),
      base.tool("c", "bash"),
    ]);
    base.show(turn);
    const article = document.querySelector("article");
    // The return value counts the clocks that were rewritten. The first call changes "a" and "b"
    // but not the finished "c"; the second has the same time, finds the same text and changes
    // none, hence 2 and 0.
    const moved = [2000, 2000].map((later) => base.patchLiveToolClocks(article, turn, start + later));
    const clock = document.querySelector('[data-tool-id="a"] .assistant-tool-status')?.textContent;
    // As the runtime store does it: in place.
    Object.assign(turn.timeline[0] ?? {}, { status: "failed", ts: start + 3000 });
    // Turn and entry are the same objects as in the first drawing, so a comparison by identity
    // would miss the change. The time shown is ts less startTs, here 3000 ms.
    base.show(turn);
    return { moved, clock };
  });
  expect(seen).toEqual({ moved: [2, 0], clock: "Running · 2.0s" });
  expect(await row("a").locator(".assistant-tool-status").innerText()).toBe("Failed · 3.0s");
});

test("reverting a turn says what it did, and only that", async () => {
  const { page } = bench;
  const draw = () =>
    inPage((base) => {
      // A move is recorded as two changes, one deleted with movedTo and one added with movedFrom.
      // The four entries below therefore count as 3 files, and only new.md as deleted.
      const [photo, sorted] = ["/photos/lake.jpg", "/photos/Old/lake.jpg"];
      const fileChanges = [
        { filePath: "/desk/plan.md", status: "modified" as const },
        { filePath: "/desk/new.md", status: "deleted" as const },
        { filePath: photo, status: "deleted" as const, movedTo: sorted },
        { filePath: sorted, status: "added" as const, movedFrom: photo },
      ].map((change) => ({
        ...change,
        fileName: change.filePath.split("/").at(-1) ?? "",
        turnId: "t1",
        toolId: "a",
        diff: [],
        originalContent: null,
        stats: { adds: 0, dels: 0 },
      }));
      // Emptying the slot forces a new button, which has to learn from the remembered turns what
      // to offer.
      document.querySelector('[data-role="process"]')?.replaceChildren();
      base.show(base.ended(base.turnWith([base.tool("a", "write")], { fileChanges })));
    });
  // The button and the dialog's confirmation bear the same name, so the second click is looked up
  // inside the dialog.
  const revert = async () => {
    await press("Undo these changes");
    await page.getByRole("alertdialog").getByRole("button", { name: "Undo these changes" }).click();
  };
  const told = (words: string | RegExp) => page.locator(".toast").getByText(words).waitFor();
  await draw();
  await page.getByText("3 files changed · 1 deleted").click();

  // No file can be reverted, so the reasons are told at once and no dialog may open. The moved
  // photo fails at both places but is named only by its new one.
  await inPage(({ answers }) => {
    const results = [
      { filePath: "/desk/plan.md", ok: false, error: "FILE_CHANGED_SINCE" },
      ...["/photos/lake.jpg", "/photos/Old/lake.jpg"].map((filePath) => ({
        ...{ filePath, ok: false, error: "PATH_OUTSIDE_PROJECT" },
      })),
    ];
    answers.foreseeRevert = () => ({ ok: false, results });
  });
  await press("Undo these changes");
  // The escape is an invisible Unicode mark that isolates the direction of the name; one or more
  // may stand before it.
  await told(/Edited since, and left as it is: \u2068+plan\.md/);
  await told(/Outside the workspace, and left as it is: .*Old.*lake\.jpg/);
  expect(await page.getByRole("alertdialog").count()).toBe(0);

  await inPage(({ answers }) => {
    const results = [{ filePath: "/desk/plan.md", ok: true, became: "merged" }];
    answers.foreseeRevert = () => ({ ok: true, results });
    // A success without any result restored nothing, and must not be reported as done.
    answers.revertTurn = () => ({ ok: true, results: [], failed: [] });
  });
  await press("Undo these changes");
  const question = page.getByRole("alertdialog");
  await question.getByText("what was written there since").waitFor();
  await question.getByRole("button", { name: "Cancel" }).click();
  await revert();
  await told("Nothing was undone");

  // One file comes back and two fail. The failures are told, and the button keeps offering the
  // revert, which the next step relies on.
  await inPage(({ answers }) => {
    const failed = [
      { filePath: "/desk/plan.md", ok: false, error: "FILE_CHANGED_SINCE" },
      { filePath: "/desk/data.db", ok: false, error: "FILE_IN_USE" },
    ];
    answers.revertTurn = () => ({
      ok: false,
      results: [...failed, { filePath: "/desk/new.md", ok: true }],
      failed,
    });
  });
  await revert();
  await told(/Edited since, and left as it is: \u2068+plan\.md/);
  await told(/a running job, and left as it is: \u2068+data\.db/);

  await inPage(({ answers }) => {
    const results = [{ filePath: "/desk/plan.md", ok: true }];
    answers.revertTurn = () => ({ ok: true, results, failed: [] });
    answers.unrevertTurn = () => ({ ok: true, results });
  });
  await revert();
  await told("The changes of this answer are undone.");
  // The new button must offer the way back, although it isn't the one that was clicked.
  await draw();
  await page.getByText("3 files changed").click();
  await press("Bring the changes back");
  await told("The changes are back.");
  expect(await page.getByRole("button", { name: "Undo these changes" }).count()).toBe(1);
});
