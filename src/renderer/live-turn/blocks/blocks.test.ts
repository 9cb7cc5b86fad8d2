import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import type { ResultBlock } from "../../../shared/records/index.ts";
import { type PageBench, startPageBench } from "../../base/testing/bench.ts";
import { artifactDisplayMode } from "./display-mode.ts";

type Blocks = typeof import("./index.ts");

let bench: PageBench;

beforeAll(async () => {
  bench = await startPageBench({
    entry: "live-turn/blocks/index.ts",
    answers: {
      readTextFile: {
        ok: true,
        text: "# Notes\n\nBed 1: beans\nBed 2: free",
        truncated: true,
        bytes: 2_000_000,
      },
      localMediaStatus: { ok: false, error: "NOT_FOUND" },
    },
  });
}, 60_000);
afterAll(() => bench?.stop());
beforeEach(() => bench.load('<div id="host"></div>'));

const host = () => bench.page.locator("#host");
const show = (...blocks: ResultBlock[]) =>
  bench.page.evaluate((shown) => {
    const { renderResultBlocks } = globalThis.base as unknown as Blocks;
    renderResultBlocks(document.getElementById("host"), shown, { sessionId: "s1" });
  }, blocks);

test("a turn's own files are shown in full, those that it mentions as chips", () => {
  const modes = [
    { display: "None" },
    { preview: "reference" },
    { source: "tool_output" },
    { source: "tool_output, file_change" },
    { source: "assistant_text", display: "expanded" },
    {},
  ].map((fields) => artifactDisplayMode({ type: "artifact", ...fields }));
  expect(modes).toEqual(["hidden", "compact", "compact", "primary", "primary", "primary"]);
});

test("each kind of block has its own look, and all texts stay texts", async () => {
  const text = "<b>x</b>";
  await show(
    { type: "artifact", artifactType: "chart", source: "tool_output", spec: { text } },
    { type: "artifact", path: `/w/${text}.zip`, source: "tool_output" },
    { type: "image", path: "/w/a.png", source: "tool_output" },
    { type: "artifact", path: "/w/notes.md" },
    { type: "diff", diff: text },
    { type: "form", fields: [{ name: text, value: 0 }, { label: "b", value: null }, null] },
    { type: "action-result", status: "ok is-live", title: text },
    { type: "mermaid", source: text },
    { type: "artifact", path: "/w/hidden.png", display: "hidden" },
    { type: "", id: "no type" },
  );
  expect(await host().locator("b").count()).toBe(0);
  const looks = await host()
    .locator(":scope > *")
    .evaluateAll((nodes) =>
      nodes.map((node) => node.className.replaceAll(/assistant-renderer-| is-clickable/g, "")),
    );
  expect(looks).toEqual([
    "block chart json-fallback",
    "block artifact is-file is-compact",
    "block artifact is-image",
    "block markdown-artifact",
    "block code is-diff",
    "block form",
    "block action-result is-info",
    "block unknown",
  ]);
  expect(await host().locator(".assistant-renderer-form strong").allInnerTexts()).toEqual(["0", ""]);
  await expect
    .poll(() => host().locator(".assistant-renderer-markdown-preview").innerText())
    .toMatch(/^Notes\s+Bed 1: beans\nBed 2: free\s+Preview truncated/);
});

test("documents and pictures are shown large, but not so many that they push the answer away", async () => {
  await bench.load('<div id="host" class="assistant-turn-artifacts"></div>');
  const shownOf = async (count: number) => {
    await show(...Array.from({ length: count }, (_, index) => ({ type: "pdf", id: `${index}` })));
    return host().locator(".pdf-block-pages:visible").count();
  };
  expect([await shownOf(2), await shownOf(3)]).toEqual([2, 0]);

  const data = 'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="400" height="400"/>';
  const heightOf = async (count: number) => {
    await show(...Array.from({ length: count }, (_, index) => ({ type: "image", id: `${index}`, data })));
    return host()
      .locator("img")
      .first()
      .evaluate(async (image: HTMLImageElement) => {
        await image.decode();
        return image.clientHeight;
      });
  };
  expect([await heightOf(2), await heightOf(3)]).toEqual([400, 150]);
});

test("a picture that was deleted since is told in words", async () => {
  const { clock } = bench.page;
  await clock.install();
  await show({ type: "image", path: "/w/a.png" });
  await expect
    .poll(async () => {
      await clock.runFor(2000);
      return host().innerText();
    })
    .toBe("The file is no longer there.\n/w/a.png");
});

test("a picture that the page may not load can be opened instead", async () => {
  await bench.page.evaluate(() => {
    fakeMain.answer = () => ({ ok: false, error: "NOT_AUTHORIZED" });
  });
  await show({ type: "image", path: "/home/me/a.png" });
  await host().getByRole("button", { name: "Open file" }).click();
  expect(await host().locator("img").count()).toBe(0);
  expect(await bench.calls("openLocalFile")).toEqual([["/home/me/a.png", ""]]);
});

test("what did not change is not touched, and what goes is released", async () => {
  const table = { type: "table", id: "t", rows: [{ a: 1 }] };
  const code = { type: "code", id: "c", code: "x" };
  await show(table, code, code);
  const released = await bench.page.evaluateHandle(() => {
    const counts = { released: 0, moved: 0 };
    const [first, second] = document.querySelectorAll<HTMLElement>("#host > *");
    if (first) Object.assign(first, { __disposeRenderer: () => counts.released++ });
    second?.setAttribute("data-mark", "kept");
    new MutationObserver((changes) => {
      for (const { removedNodes } of changes)
        counts.moved += [...removedNodes].filter((node) => node === second).length;
    }).observe(document.getElementById("host") ?? document, { childList: true });
    return counts;
  });
  await show(table, code, code);
  await show(table, code, code, { type: "text", text: "More" });
  expect(await host().locator(":scope > *").count()).toBe(4);
  expect(await released.jsonValue()).toEqual({ released: 0, moved: 0 });
  await show(code);
  expect(await released.jsonValue()).toEqual({ released: 1, moved: 0 });
  expect(await host().locator(":scope > *").getAttribute("data-mark")).toBe("kept");
  await show();
  expect(await host().isVisible()).toBe(false);
});

test("the cards of a file that was taken back go with it, and come back with it", async () => {
  const { page } = bench;
  await show(
    { type: "artifact", path: "/w/it's new.md" },
    { type: "artifact", path: "/home/ann/Old phone/other.md" },
  );
  const redraw = () =>
    page.evaluate(() => (globalThis.base as unknown as Blocks).redrawFile("/w/it's new.md"));
  const names = () => host().locator(":scope > :visible .assistant-generated-file-path").allInnerTexts();
  await redraw();
  expect(await names()).toEqual(["…/Old phone/other.md"]);
  await page.evaluate(() => {
    globalThis.fakeMain.answer = () => ({ ok: true, text: "" });
  });
  await redraw();
  expect(await names()).toEqual(["/w/it's new.md", "…/Old phone/other.md"]);
});

test("a private file shows its name and a way to open it, also once it has been in sight", async () => {
  const { page } = bench;
  await page.evaluate(() => {
    fakeMain.answer = (member) =>
      member === "findKeptPrivate" ? { ok: true, paths: [] } : { ok: true, text: "The PIN is 4711" };
  });
  const names = ["diary.md", "passport.png", "page.html", "scan.pdf"];
  await show(...names.map((name) => ({ type: "artifact", path: `/w/${name}` })));
  await host().getByText("4711").first().waitFor();
  await page.evaluate(() => {
    fakeMain.answer = (_member, [paths]) => ({ ok: true, paths });
    (globalThis.base as unknown as Blocks).hidePrivateFiles();
  });
  const cards = host().locator(":scope > *");
  await expect.poll(() => cards.allInnerTexts()).toEqual(names.map((name) => `/w/${name}\nOpen`));
  expect(await host().locator("img, iframe, canvas").count()).toBe(0);
  await cards.first().getByRole("button", { name: "Open" }).click();
  expect(await bench.calls("openLocalFile")).toEqual([["/w/diary.md", ""]]);
});
