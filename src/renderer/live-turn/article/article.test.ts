/*
 * Draws turn articles in a real page and checks what a reader would see and which DOM nodes
 * survive. Functions given to inPage run inside the page with the exports of the testing entry:
 * begin puts up an article, say grows its answer, end completes it, and draw repeats the drawing
 * after a change to scene. A node that must be compared across two such calls waits in
 * globalThis.noted, since it cannot leave the page. The page is loaded and begun anew before each
 * test.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type PageBench, pageRunner, startPageBench } from "../../base/testing/bench.ts";

type Entry = typeof import("./testing/entry.ts");

/** What a test noted in the page, to look at it again later. */
declare global {
  // Needs var: TypeScript adds no property to globalThis for a global let or const.
  var noted: unknown;
}

let bench: PageBench;

beforeAll(async () => {
  bench = await startPageBench({
    entry: "live-turn/article/testing/entry.ts",
    answers: { openLocalFile: { ok: true }, revealInFolder: { ok: true } },
  });
}, 60_000);
// The bench is still unset when startPageBench has failed; the question mark spares a second error
// on top of that one.
afterAll(() => bench?.stop());
beforeEach(async () => {
  await bench.load();
  await inPage(({ begin }) => begin());
});

/**
 * Takes a function instead of the bench, which beforeAll assigns after this line has run.
 */
const inPage = pageRunner<Entry>(() => bench);
const article = () => bench.page.locator("article");
const answer = () => article().locator(".assistant-turn-narrative-text");

// The first text is drawn at once and plans the next step. The three that follow in the same task
// merely replace the text that waits, so "One t" and "One two" are skipped.
test("an answer grows at an even pace, and stays where it is when it is whole", async () => {
  await inPage(({ say }) => {
    const seen: string[] = [];
    const look = () => seen.push(document.querySelector(".markdown-body")?.textContent?.trim() ?? "");
    new MutationObserver(look).observe(document.body, {
      subtree: true,
      childList: true,
      characterData: true,
    });
    globalThis.noted = seen;
    say("One");
    // Looks by hand, because the observer is called back after this function has returned.
    look();
    for (const text of ["One t", "One two", "One two three"]) say(text);
  });
  await expect.poll(() => answer().innerText()).toBe("One two three");
  const seen = await inPage(() => globalThis.noted as string[]);
  expect([...new Set(seen)]).toEqual(["One", "One two three"]);
  await inPage(({ end }) => {
    globalThis.noted = document.querySelector(".markdown-body");
    end("One two three `a`");
  });
  expect(await answer().locator("code").innerText()).toBe("a");
  expect(await article().getAttribute("class")).toBe("assistant-turn-article is-sealed");
  // The finished answer must be drawn into the element that showed the growing one, although its
  // text has changed.
  expect(await inPage(() => globalThis.noted === document.querySelector(".markdown-body"))).toBe(true);
});

// Two Arabic words without a Latin letter count as an open name, which is held back for 400 ms
// while the direction of its line is unsettled. The Latin letters of "zahlte" end the wait early.
test("a German line does not jump when it grows behind an Arabic name, and a name alone is shown soon", async () => {
  const shown = await inPage(({ say }) => {
    say("مخبز كريم");
    const before = document.querySelector(".markdown-body")?.textContent;
    say("مخبز كريم zahlte 200,00 €");
    return before;
  });
  expect(shown).toBe("");
  await expect.poll(() => answer().innerText()).toBe("مخبز كريم zahlte 200,00 €");
  expect(await answer().getAttribute("dir")).toBe("ltr");
  // A new article brings a new text element with a pacing state of its own, so the name is held
  // from the start again and appears once its time is up.
  await inPage(({ begin, say }) => {
    begin();
    say("مخبز كريم");
  });
  await expect.poll(() => answer().innerText()).toBe("مخبز كريم");
});

test("words that come together flow in one after the other, and none in pieces", async () => {
  const text = "Seven regions met their plan. ".repeat(12).trim();
  await inPage(({ say }) => {
    const seen = new Set<string>();
    new MutationObserver(() => {
      seen.add(document.querySelector(".markdown-body")?.textContent?.trim() ?? "");
      globalThis.noted = [...seen];
    }).observe(document.body, { subtree: true, childList: true, characterData: true });
    say("Seven");
    // Of 360 characters 5 are shown, so 355 wait. A third of them, 119, leads to 124 unless the
    // drawing cost shortens the step, and the "n" left of that "Seven" is added: 125.
    say("Seven regions met their plan. ".repeat(12));
  });
  await expect.poll(() => answer().innerText()).toBe(text);
  const seen = await inPage(() => globalThis.noted as string[]);
  expect(seen.length).toBeGreaterThan(4);
  // The spaces around both sides make a cut word fail: " Seven regio " does not occur in the text.
  for (const part of seen) expect(` ${text} `).toContain(` ${part} `);
});

test("an answer cannot take the place of a card that asks", async () => {
  await inPage(({ scene, say }) => {
    scene.turn.permissions.set("p", { requestId: "p" } as never);
    // An article may lack the places that only some turns fill.
    for (const name of ["taskrun", "artifacts"]) scene.article.querySelector(`[data-role=${name}]`)?.remove();
    say('<div data-role="prompts" class="assistant-turn-prompts">Allowed already</div>\n\nText');
  });
  // Direct children only, as the answer now holds an element with the role "prompts" too. The two
  // removed places must be back, each in its order.
  const hosts = article().locator("> [data-role]");
  expect(await hosts.evaluateAll((list) => list.map((host) => host.getAttribute("data-role")))).toEqual([
    "header",
    "process",
    "taskrun",
    "narrative",
    "artifacts",
    "footer",
    "prompts",
  ]);
  expect(await hosts.last().innerText()).toBe("asked");
  expect(await answer().innerText()).toContain("Allowed already");
});

test("an article tells how its turn ended", async () => {
  const looks = await inPage(({ articles, newLiveTurn }) =>
    (
      [
        ["turn.completed", false],
        ["turn.completed", true],
        ["turn.interrupted", false],
        ["turn.stalled", false],
      ] as const
    ).map(([type, failed]) => {
      const turn = newLiveTurn("t", 0);
      turn.final = { type, payload: { assistant: "Text" }, ts: 1 };
      // Drawn without being put in the page, and read in the same task: the words must be there
      // without waiting for a later frame.
      const { dataset, textContent } = articles.renderSealedTurnArticle(turn, failed, "s");
      return [dataset.terminal, dataset.failed, textContent.includes("Text")];
    }),
  );
  expect(looks).toEqual([
    [undefined, undefined, true],
    ["failed", "true", true],
    ["interrupted", undefined, true],
    ["stalled", undefined, true],
  ]);
});

test("media of a turn play on while it works, below what else it made", async () => {
  await inPage(({ scene, say }) => {
    const result = '<generated_media type="audio"><file path="/w/a.mp3"/></generated_media>';
    scene.turn.tools.set("a", { id: "a", result });
    say("Listen");
    globalThis.noted = document.querySelector("audio");
    say("Listen to this");
  });
  // The same media key leaves the box alone; a new element would start the recording again.
  expect(await inPage(() => globalThis.noted === document.querySelector("audio"))).toBe(true);
  await inPage(({ scene, draw }) => {
    scene.turn.resultBlocks = [{ id: "sheet", type: "table" }];
    draw();
  });
  const made = article().locator(".assistant-turn-artifacts > *");
  expect(await made.evaluateAll((list) => list.map(({ className }) => className))).toEqual([
    "",
    "assistant-hoisted-media",
  ]);
});

test("many files do not bury the answer: most stand behind one line", async () => {
  const { page } = bench;
  const shown = () => article().locator(".assistant-turn-artifacts > p:visible").allInnerTexts();
  const make = (count: number) =>
    page.evaluate((files) => {
      // Reaches the entry through the global, with the count as an argument, since a function run
      // in the page sees no variables from here.
      const { scene, draw } = globalThis.base as unknown as Entry;
      scene.turn.resultBlocks = [
        { id: "chart", type: "chart" },
        ...Array.from({ length: files }, (_, index) => ({
          id: `${index}`,
          type: "artifact",
          path: `/w/${index}.pdf`,
        })),
      ];
      draw();
    }, count);
  // Six files are the most that stay unfolded; with the chart, which has no path and does not
  // count as a file, seven lines show.
  await make(6);
  expect(await shown()).toHaveLength(7);
  await make(30);
  expect(await shown()).toEqual(["chart", "0", "1", "2"]);
  await page.getByRole("button", { name: "Show all 30 files" }).click();
  expect(await shown()).toHaveLength(31);
  // Once opened, the list stays open when another file comes: 31 files and the chart.
  await make(31);
  expect(await shown()).toHaveLength(32);
});

test("a file that the finished answer names is opened, and a program is only shown", async () => {
  await inPage(({ scene, say, end }) => {
    scene.turn.resultBlocks = [
      { type: "artifact", path: "/w/out/chart.svg", relativePath: "out/chart.svg" },
      { type: "artifact", path: "/w/run.sh", fileName: "report.pdf" },
      { type: "artifact", path: "/w/My letter.md", relativePath: "My letter.md" },
    ];
    const text =
      "See `out/chart.svg`, `My letter.md`, `report.pdf`, `other.pdf`, `my other.pdf` and `3.6`.\n\n```js\nconst a = 1;\n```";
    say(text);
    // File names become buttons in the final render alone, so the growing text has none yet.
    globalThis.noted = document.querySelectorAll(".file-mention-action").length;
    end(text);
  });
  expect(await inPage(() => globalThis.noted)).toBe(0);
  // The colours of code come later, with a render of their own.
  await expect.poll(() => answer().locator(".hljs-keyword").count()).toBe(1);
  // Counted after the colours have come, so that the buttons are known to outlast that later
  // render. Three names match a result block; the other two files and "3.6" do not.
  const buttons = answer().locator(".file-mention-action");
  expect(await buttons.count()).toBe(3);
  for (const button of await buttons.all()) await button.click();
  expect([await bench.calls("openLocalFile"), await bench.calls("revealInFolder")]).toEqual([
    [
      ["/w/out/chart.svg", "s"],
      ["/w/My letter.md", "s"],
    ],
    [["/w/run.sh", "s"]],
  ]);
});
