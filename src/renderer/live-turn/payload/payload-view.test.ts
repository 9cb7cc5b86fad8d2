/*
 * Checks in a real page what a reader gets to see of a tool's input or result. The bench starts
 * once with the payload folder as its entry and with fixed answers for the two calls that ask
 * about files. Each test begins with a newly loaded host element; show() then renders a call into
 * it and gives back the answer and the visible text. Calls that reach the bench are read back with
 * bench.calls.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type PageBench, startPageBench } from "../../base/testing/bench.ts";

/**
 * Only a type: the module itself runs in the page, where the bench offers it as globalThis.base.
 */
type Payload = typeof import("./index.ts");

let bench: PageBench;

beforeAll(async () => {
  bench = await startPageBench({
    entry: "live-turn/payload/index.ts",
    answers: {
      localMediaStatus: { ok: true, url: "http://page.bench/moved.png", path: "/w/moved.png" },
      revealInFolder: { ok: true, path: "" },
    },
  });
}, 60_000);
// When the start has failed, bench is still unset, and a plain call here would add a second error
// to the first.
afterAll(() => bench?.stop());
// The session id stands on the host only and is never passed as an option, so the "s1" expected
// further down must have been found through the element.
beforeEach(() => bench.load('<div data-session-id="s1" id="host"></div>'));

const host = () => bench.page.locator("#host");

/** Answers whether there was something to show, and what can be read then. */
async function show(tool: object, options: object = {}) {
  // The function runs in the page and cannot see this scope, so the call and its options are
  // handed over as an argument.
  const isShown = await bench.page.evaluate(
    ([call, how]) => {
      const place = document.getElementById("host");
      // Some tests call show() several times on one loaded page, and rows from the call before
      // would mix with the new ones.
      place?.replaceChildren();
      return (globalThis.base as unknown as Payload).appendToolPayloadDetail(place, call, how);
    },
    [tool, options] as const,
  );
  // Runs of spaces and line breaks become one space, so the expected texts do not depend on how
  // rows and labels are laid out.
  return { isShown, text: (await host().innerText()).replace(/\s+/g, " ").trim() };
}

test.each<[name: string, tool: object, options: object, text: string]>([
  [
    "an edit, as the engine spells it",
    { name: "edit", input: { filePath: "/w/a.ts", oldString: "a", newString: "b", replaceAll: false } },
    {},
    "Path /w/a.ts Before a After b replaceAll false",
  ],
  [
    "a written file by its length",
    { name: "write", input: { file_path: "/w/a.md", content: "# a\nb\nc" } },
    { compactFileContent: true },
    "Path /w/a.md Content Lines: 3",
  ],
  ["an input that still streams", { name: "write", partialJson: '{"content":"<b' }, {}, '{"content":"<b'],
  [
    "a job in the background",
    {
      result: JSON.stringify({
        jobId: "7",
        status: "running",
        recoverable: false,
        outputFiles: ["/w/a", "/w/a"],
      }),
    },
    { role: "result" },
    "jobId 7 status running recoverable false outputFiles /w/a",
  ],
  [
    "markup of media as media only",
    { result: '<generated_media type="speech"><file path="a.mp3"/></generated_media>' },
    { role: "result" },
    "Audio Saved to a.mp3",
  ],
])("shows %s", async (_name, tool, options, text) => {
  expect(await show(tool, options)).toEqual({ isShown: true, text });
});

// Four ways to have no fields: JSON text that holds a list, an empty object, an object with
// nothing but null, and no result at all.
test("a result without fields is left to its caller", async () => {
  for (const result of ["[1]", {}, { a: null }, null])
    expect(await show({ result }, { role: "result" })).toEqual({ isShown: false, text: "" });
});

test("a written program is shown as code, a document as a document", async () => {
  // The program contains a fence of its own, which must not end the block around it. The last line
  // break is gone from the expected text.
  await show({ name: "write", input: { filePath: "/w/a.py", content: "# first\n```\nx = 1\n" } });
  expect(await host().locator("pre code").innerText()).toBe("# first\n```\nx = 1");
  await show({ name: "write", input: { filePath: "/w/a.md", content: "# first\n" } });
  expect(await host().locator("h1").innerText()).toBe("first");
});

test("files are listed once and shown in their folder, for the conversation that they stand in", async () => {
  // The path is given twice and must appear once. There is no picture, because plain file lists
  // show paths without loading them.
  await show({ result: JSON.stringify({ ok: true, images: ["/w/1.png", "/w/1.png"] }) }, { role: "result" });
  expect(await host().locator("img").count()).toBe(0);
  await host().locator(".assistant-generated-files button").click();
  expect(await bench.calls("revealInFolder")).toEqual([["/w/1.png", "s1"]]);
});

test("a picture that has moved is found again", async () => {
  await show(
    {
      result:
        '<generated_media type="image"><file path="/w/generated-assets/image-1.png"/></generated_media>',
    },
    { role: "result" },
  );
  // The new place is known only after localMediaStatus has answered, so the attribute is polled
  // for.
  await expect.poll(() => host().locator("img").getAttribute("data-local-file-path")).toBe("/w/moved.png");
  expect(await bench.calls("localMediaStatus")).toEqual([["/w/generated-assets/image-1.png"]]);
});

// A total of 0 leaves the bare count "5", a percentage adds nothing to the label, and progress
// without any known part is shown as data.
test("the progress of a job is told in the words and numbers that it has", async () => {
  for (const [progress, text] of [
    [{ label: "Download", current: 3, total: 10 }, "Download · 3/10"],
    [{ current: 5, total: 0 }, "5"],
    [{ label: "Download", percent: 40 }, "Download"],
    [{}, "{}"],
  ])
    expect((await show({ result: { pid: 1, progress } }, { role: "result" })).text).toBe(
      `pid 1 progress ${text}`,
    );
});
