/*
 * Runs the PDF and HTML renderers in a real browser page and checks what a reader would see. One
 * bench serves all tests: before them it prints a PDF of its own and sets up routes that answer
 * requests for library files and media. Each test loads fresh markup, calls content to make the
 * renderers reachable under a global name, and then appends blocks inside the page. Because page
 * and routes are shared, the order of requests in the asked list runs across tests.
 */
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type PageBench, startPageBench } from "../../base/testing/bench.ts";

const PDF_LIBRARY = fileURLToPath(new URL("../../../../node_modules/pdfjs-dist", import.meta.url));
/**
 * Each part serves one check: a stylesheet and a picture to fetch, a link within the page and one
 * away from it, a tall gap to make a jump measurable, and a script that would change the heading
 * if it ran.
 */
const PAGE = `<!doctype html><link rel="stylesheet" href="style.css"><h1>Report</h1>
  <a id="near" href="#end">to the end</a> <a id="far" href="/">away</a>
  <img src="pictures/a%20b.png?1"><div style="height: 3000px"></div><p id="end">The end.</p>
  <script>document.querySelector("h1").textContent = "It ran."</script>`;

let bench: PageBench;
const asked: string[] = [];

beforeAll(async () => {
  // Reading a text file answers with one style rule, whose unusual colour the web page test looks
  // for.
  bench = await startPageBench({
    entry: "content/index.ts",
    answers: { readTextFile: { ok: true, text: "h1 { color: rgb(1, 2, 3) }", truncated: false } },
  });
  const document = await makePdf();
  // A request for /pdf-library/cmaps/x is answered from the folder cmaps of the installed package.
  await bench.page.route("**/pdf-library/**", (route) => {
    const name = new URL(route.request().url()).pathname.replace("/pdf-library", PDF_LIBRARY);
    return route.fulfill({ body: readFileSync(name) });
  });
  // Whatever the path, the answer is the printed PDF, even where a picture is asked for.
  await bench.page.route("**/media/**", (route) => {
    asked.push(decodeURIComponent(new URL(route.request().url()).pathname));
    return route.fulfill({ body: document, contentType: "application/pdf" });
  });
}, 60_000);
// The bench is undefined if starting it failed, and stopping must not hide that error behind
// another.
afterAll(() => bench?.stop());

async function makePdf(): Promise<Buffer> {
  // The word "needle" stands twice on page 2 and once on page 5, in both spellings, which gives
  // the matches [2, 2, 5].
  const texts = [
    "One.",
    "A needle, and another Needle.",
    "الاستشارة (مرحلة <b>1</b>)",
    "Four.",
    "The last needle.",
  ];
  // Each paragraph ends its page, so the break behind the last may leave an empty sixth one; the
  // page count below allows for both.
  await bench.page.setContent(texts.map((text) => `<p style="break-after: page">${text}</p>`).join(""));
  return bench.page.pdf({ format: "A4" });
}

const content = () => bench.page.evaluate(() => Object.assign(globalThis, { content: globalThis.base }));

test("a document opens whatever its name, zooms within its limits and finds words", async () => {
  const { page } = bench;
  await bench.load('<main id="host" style="width: 700px"></main>');
  await content();
  await page.evaluate(() => {
    // A percent sign, a blank and a hash each change the meaning of an address unless they are
    // escaped.
    const name = "50% of #1.pdf";
    const block = { type: "pdf", path: `/home/${name}`, relativePath: `Costs/2026/${name}` };
    document.querySelector("#host")?.append(globalThis.content.renderPdfBlock(block));
  });
  const block = page.locator(".assistant-renderer-pdf");
  await block.locator(".pdf-page.is-rendered").first().waitFor();
  expect(asked).toContain("/media/media//home/50% of #1.pdf");
  expect(await block.locator(".renderer-title").textContent()).toBe("50% of #1.pdf");
  expect(await block.locator(".pdf-page-label").textContent()).toMatch(/^1 \/ [56]$/);
  const [zoomOut, zoomIn] = ["Zoom out", "Zoom in"].map((name) => block.getByRole("button", { name }));
  // Enough steps to reach either limit, where the button must be disabled.
  for (let step = 0; step < 2; step += 1) await zoomOut?.click();
  expect(await zoomOut?.isDisabled()).toBe(true);
  for (let step = 0; step < 6; step += 1) await zoomIn?.click();
  expect(await zoomIn?.isDisabled()).toBe(true);

  await block.getByRole("button", { name: "Read" }).click();
  const viewer = page.locator(".pdf-viewer");
  await viewer.locator(".pdf-page.is-rendered").first().waitFor();
  // The viewer takes this key itself and puts the cursor into its search box, so the typing that
  // follows lands there.
  await page.keyboard.press("Control+f");
  // Blanks around the word and capitals must make no difference.
  await page.keyboard.type(" NEEDLE ");
  const place = async () => [
    await viewer.locator(".pdf-match-label").textContent(),
    (await viewer.locator(".pdf-page-label").textContent())?.split(" ")[0],
  ];
  // The search waits for a pause in typing and then reads the pages, so the result has to be
  // polled for.
  await expect.poll(place).toEqual(["1 / 3", "2"]);
  // A step back from the first match goes round to the third, which is on page 5.
  await page.keyboard.press("Shift+Enter");
  await expect.poll(place).toEqual(["3 / 3", "5"]);
  await page.keyboard.press("Control+a");
  // Spelled otherwise than on page 3: the two words end in another letter, and the digit is an
  // Arabic one. It has to be found all the same.
  await page.keyboard.insertText("الاستشاره (مرحله ١)");
  await expect.poll(place).toEqual(["1 / 1", "3"]);
  await page.keyboard.press("Escape");
  expect(await viewer.count()).toBe(0);
});

/**
 * Length counts characters, which equals the bytes as long as the text is plain ASCII.
 */
const stream = (text: string) => `<< /Length ${text.length} >> stream\n${text}\nendstream`;

/** Shows a document with one page, `others` being the objects from the fourth on. */
async function showPage(size: string, others: readonly string[]) {
  // The page refers to its contents as object 4 and its font as object 5, so the first two of the
  // others must be these, in that order.
  const objects = [
    "<< /Type /Catalog /Pages 2 0 R >>",
    "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
    `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${size}] /Contents 4 0 R /Resources << /Font << /F 5 0 R >> >> >>`,
    ...others,
  ];
  // An object's number is its place in the list plus one. No table of offsets is written, so the
  // library has to find the objects by reading through the file.
  const body = objects.map((object, index) => `${index + 1} 0 obj ${object} endobj\n`).join("");
  await bench.load('<main id="host" style="width: 700px"></main>');
  await content();
  await bench.page.evaluate(
    (data) => document.querySelector("#host")?.append(globalThis.content.renderPdfBlock({ data })),
    btoa(`%PDF-1.4\n${body}trailer << /Root 1 0 R >>\n%%EOF`),
  );
  await bench.page.locator(".assistant-renderer-pdf .pdf-page.is-rendered").waitFor();
}

test("a poster is as wide as its column", async () => {
  const { page } = bench;
  // The page is 2384 points wide against a host of 700 pixels, so it fits only if it is scaled
  // down.
  await showPage("2384 3370", [stream("0 0 2384 3370 re f")]);
  const isTooWide = (column: string) =>
    page.locator(column).evaluate(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth);
  expect(await isTooWide(".pdf-block-pages")).toBe(false);
  await page.getByRole("button", { name: "Read" }).click();
  await page.locator(".pdf-viewer .pdf-page.is-rendered").waitFor();
  // Finds the scrolling column by its being the direct parent of a page.
  expect(await isTooWide(".pdf-viewer :has(> .pdf-page)")).toBe(false);
});

test("a word is found whose vowel sign has no text in its font", async () => {
  const { page } = bench;
  // The codes 02, 01, 03 are drawn from left to right and map to the letters U+0646, U+0645 and
  // U+0623. Read from the right, they make the word that is searched for below.
  await showPage("99 99", [
    stream("BT /F 12 Tf 9 50 Td <02013103> Tj ET"),
    "<< /Type /Font /Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [.001 0 0 .001 0 0] /FirstChar 1 /LastChar 3 /Widths [500 500 500] /CharProcs << >> /Encoding << /Differences [] >> /ToUnicode 6 0 R >>",
    stream(
      "1 begincodespacerange <00> <ff> endcodespacerange 3 beginbfchar <01> <0645> <02> <0646> <03> <0623> endbfchar",
    ),
  ]);
  await page.getByRole("button", { name: "Read" }).click();
  await page.locator(".pdf-viewer .pdf-page.is-rendered").waitFor();
  await page.keyboard.press("Control+f");
  // The query carries a vowel sign that the page's text lacks; the search removes such marks
  // before it compares.
  await page.keyboard.insertText("أُمن");
  await expect.poll(() => page.locator(".pdf-match-label").textContent()).toBe("1 / 1");
});

test("a document that can't be opened says so, and one that is gone says nothing", async () => {
  const { page } = bench;
  await bench.load('<main id="host"></main><main id="other"></main>');
  await content();
  await page.evaluate(async () => {
    const { renderPdfBlock, disposeRendererTree } = globalThis.content;
    // The first block has neither data nor a path, so there is no source to open. The second has
    // data that can't be decoded.
    const [lost, gone] = [renderPdfBlock({ title: "lost" }), renderPdfBlock({ data: "no base64!" })];
    document.querySelector("#other")?.append(gone);
    // Disposed of in the same step that adds it, before its loading can come to an end.
    disposeRendererTree(gone);
    document.querySelector("#host")?.append(lost);
  });
  await page.locator("#host .pdf-block-pages.is-error").waitFor();
  // Checked only after the other block has shown its error, which gives this one time to show one,
  // too.
  expect(await page.locator("#other .is-error").count()).toBe(0);
});

test("a web page is shown with its pictures and styles, runs nothing and stays in its frame", async () => {
  const { page } = bench;
  await bench.load('<main id="host"></main>');
  await content();
  await page.evaluate((html) => {
    const block = { type: "html", html, path: "/home/site/index.html" };
    document.querySelector("#host")?.append(globalThis.content.renderHtmlBlock(block));
  }, PAGE);
  const frame = page.frameLocator(".renderer-html-frame");
  // Clicked first: had the frame gone elsewhere, the link and heading looked for next would be
  // missing.
  await frame.locator("#far").click();
  await frame.locator("#near").click();
  // The script in the page would have written "It ran." here.
  expect(await frame.locator("h1").textContent()).toBe("Report");
  expect(await frame.locator("h1").evaluate((title) => getComputedStyle(title).color)).toBe("rgb(1, 2, 3)");
  // The picture is embedded as data, and its type is the one that the media route gives to every
  // answer.
  expect(await frame.locator("img").getAttribute("src")).toMatch(/^data:application\/pdf;/);
  // The escaped blank is decoded, the query is dropped and the path is taken from the page's own
  // folder.
  expect(asked.at(-1)).toBe("/media/media//home/site/pictures/a b.png");
  // The target lies below a gap of 3000 pixels, so only a real jump scrolls this far.
  expect(await frame.locator("#end").evaluate(() => scrollY)).toBeGreaterThan(1000);
});

// The first three need a script or a template engine to fill them, so a frame would show them
// incomplete. The last two only look like it: placeholders within prose and code, and a script
// element that holds data.
test.each([
  { name: "writes itself", head: "<script>document.body.append('Rows')</script>", isFramed: false },
  { name: "loads its program", head: '<script type="module" src="a.js"></script>', isFramed: false },
  { name: "a program fills in", head: "{% for o in orders %}{{ o.number }}{% endfor %}", isFramed: false },
  { name: "explains that", head: "<p>Dear {{ name }}</p><code>{% for %}</code>", isFramed: true },
  { name: "only describes itself", head: '<script type="application/ld+json">{}</script>', isFramed: true },
])("a page that $name is framed: $isFramed, and can be opened", async ({ head, isFramed }) => {
  const { page } = bench;
  await bench.load('<main id="host"></main>');
  await content();
  await page.evaluate((text) => {
    // Takes the place of the bench's answers, so that reading the file gives this case's text and
    // other calls simply succeed.
    globalThis.fakeMain.answer = (member) =>
      member === "readTextFile" ? { ok: true, text, truncated: false } : { ok: true };
    const block = { type: "artifact", path: "/home/site/sales.html" };
    document.querySelector("#host")?.append(globalThis.content.renderHtmlBlock(block));
  }, `${head}<h1>Sales</h1>`);
  // The note tells why there is a frame or none, and waiting for it makes the count of frames
  // below meaningful.
  const note = isFramed ? "Previewed safely" : /works in your browser only|is a template/;
  await page.getByText(note).waitFor();
  expect(await page.locator("iframe").count()).toBe(isFramed ? 1 : 0);
  await page.getByRole("button", { name: "Open", exact: true }).click();
  await expect.poll(() => bench.calls("openLocalFile")).toHaveLength(1);
});

test("of the templates that a turn has changed, only those have a card of which its answer speaks", async () => {
  const { page } = bench;
  await bench.load('<main id="host"></main>');
  await content();
  await page.evaluate(() => {
    const text = "{% for o in orders %}{{ o.number }}{% endfor %}";
    globalThis.fakeMain.answer = () => ({ ok: true, text, truncated: false });
    // Both files hold the same template; they differ only in whether the source also names the
    // assistant's text.
    for (const [name, source] of Object.entries({
      base: "file_change",
      door: "file_change,assistant_text",
    })) {
      const block = { type: "artifact", path: `/home/site/${name}.html`, source };
      document.querySelector("#host")?.append(globalThis.content.renderHtmlBlock(block));
    }
  });
  // Both notes must be in the document first, so that the hidden card is known to be hidden and
  // not merely late.
  await expect.poll(() => page.getByText("is a template").count()).toBe(2);
  expect(await page.getByText("base.html").isVisible()).toBe(false);
  expect(await page.getByText("door.html").isVisible()).toBe(true);
});
