/* A web page as a PDF: for a free layout, such as labels, and with a typeface for every letter that the computer has one for. */
import path from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { PDFDocument } from "pdf-lib";
import type { Browser, BrowserContextOptions, Page } from "playwright-core";
import { asPrintedLine, directionOfLines, withTypedToLookRight } from "../../shared/text-direction/index.ts";
import { type Environment, errorText } from "../base/index.ts";
import { launchChromium, requirePlaywright } from "../web/browser/index.ts";
import { linesOfPage, writeLinesOfPage } from "../web/in-page/lines-of-page.ts";
import { lettersShownAsBoxes } from "../web/in-page/missing-letters.ts";
import { askedPageSizes, writeOutPapers } from "../web/in-page/page-sizes.ts";
import { shownTexts } from "../web/in-page/shown-texts.ts";
import { keepNumbersWhole, NUMBER_IN_GROUPS } from "../web/in-page/whole-numbers.ts";
import { sayLanguages } from "./language-of-text.ts";
import { refusal } from "./office-call.ts";
import { PAPERS, usualPaper } from "./paper.ts";
import { textsCut } from "./pdf/cut-texts.ts";
import { showLastPixels } from "./pdf/last-pixels.ts";
import { lettersMissing } from "./pdf/missing-letters.ts";
import { pagesOf } from "./pdf/page-ends.ts";
import { openPdf } from "./pdf/shown-pages.ts";
import { COLOURS_OF_SCREEN, sharp, toldChanges } from "./picture.ts";
import { shortList } from "./short-list.ts";
import { svgWithLanguages } from "./svg-words.ts";

export const WEB_PAGES = [".html", ".htm"];

const NOT_LOADED =
  "The PDF lacks these parts of the page, such as pictures or typefaces. Nothing is loaded from the internet: save what is needed beside the page, and name that file there. A scan in TIFF is no picture to a browser: name those there that render_document.cjs makes of its pages.";

/** Of files that are there. Others are named as their requests fail. */
const UNREADABLE_PICTURES = `Array.from(document.images)
  .filter((one) => one.complete && !one.naturalWidth)
  .map((one) => one.currentSrc)
  .filter((address) => address.startsWith("file:"))`;

const IN_RGB =
  'A browser prints all in the colours of a screen, words too. For a printer that wants CMYK, edit_pdf.cjs keeps the inks of a CMYK JPEG: `merge` it onto a page of its own, as with --paper 54x90, and `stamp` words and further pictures on that, coloured ones with their inks in percent, as in "color": [0, 90, 80, 0].';

/** Our own preview can't draw what a browser writes as this kind of shading: all gradients but the plainest. */
const NOT_PREVIEWED = "/ShadingType 1\n";
const SHOWN_PINK =
  "The preview beside the answer, like some browsers, shows a bright pink box in place of a gradient that repeats, turns (conic) or has transparent parts. Draw lines as borders and the parts of a circle as inline SVG, let a colour fade into an opaque one, and convert the page again.";

/** A browser makes a page that is too wide for its paper smaller, up to a point. */
const shownSmaller = (percent: number) =>
  `The page is wider than its paper allows, so the browser has printed it at ${percent}% of its size. Where sizes matter, as on labels, cards or what is cut out, don't hand it over like that: make it fit (padding and borders add to a width, unless \`box-sizing: border-box\` is set), and convert it again.`;
/** In percent. Less may come from rounding. */
const LEAST_SMALLER = 99.5;

/** What the agent must know of it comes along. A page without a title gets the name of its PDF. */
export async function printWebPage(
  file: string,
  output: string,
  env: Environment,
): Promise<{ content: Buffer; toCheck: object }> {
  return await withPage(env, {}, async (page) => {
    const notLoaded = new Set<string>();
    page.on("requestfailed", (request) => notLoaded.add(request.url()));
    const pictures = new Set<string>();
    page.on("request", (request) => request.resourceType() === "image" && pictures.add(request.url()));
    await page.route(/^file:.*\.svg$/i, (route) => {
      const svg = svgWithLanguages(fileURLToPath(route.request().url()));
      return svg ? route.fulfill({ body: svg, contentType: "image/svg+xml" }) : route.continue();
    });
    await page.goto(pathToFileURL(path.resolve(file)).href);
    // Else the browser would take the name of the page's own file.
    await page.evaluate(`document.title ||= ${JSON.stringify(path.parse(output).name)}`);
    await sayLanguages(page);
    await page.evaluate(writeOutPapers, PAPERS);
    const letters = lettersMissing(await page.evaluate(lettersShownAsBoxes));
    await keepOrder(page);
    await page.emulateMedia({ media: "print" });
    for (const picture of await page.evaluate<string[]>(UNREADABLE_PICTURES)) notLoaded.add(picture);
    const texts = await page.evaluate(shownTexts);
    const sizes = await page.evaluate(askedPageSizes).catch(() => []);
    await page.evaluate(keepNumbersWhole, NUMBER_IN_GROUPS);
    const content = await page.pdf({
      format: usualPaper(),
      preferCSSPageSize: true,
      printBackground: true,
    });
    // These are only hints, and the PDF is there.
    const pages = await pagesOf(content).catch(() => null);
    const percent = await printedPercent(content).catch(() => 100);
    const inInks = await picturesInInks(pictures, await page.content()).catch(() => []);
    return {
      content: await fillPages(content, sizes).catch(() => content),
      toCheck: {
        ...letters,
        ...(pages &&
          textsCut(
            pages.map(({ text }) => text),
            texts,
          )),
        ...(content.includes(NOT_PREVIEWED) && { shownPink: SHOWN_PINK }),
        ...(percent < LEAST_SMALLER && { shownSmaller: shownSmaller(Math.floor(percent)) }),
        ...(inInks.length > 0 && {
          ...toldChanges(inInks.map((name) => [name, { changed: COLOURS_OF_SCREEN }])),
          forPrinter: IN_RGB,
        }),
        ...(notLoaded.size > 0 && { notLoaded: { parts: shortList([...notLoaded]), note: NOT_LOADED } }),
      },
    };
  });
}

/** Whoever wrote the page, it can send nothing of what it finds. */
export async function withPage<Made>(
  env: Environment,
  options: BrowserContextOptions,
  print: (page: Page) => Promise<Made>,
): Promise<Made> {
  const browser = await startBrowser(env);
  try {
    const context = await browser.newContext({ offline: true, ...options });
    return await print(await context.newPage());
  } finally {
    await browser.close();
  }
}

const POINTS_PER_PIXEL = 72 / 96;

/**
 * A browser makes its pages whole points wide and high, and what fills them whole pixels, which leaves a thin white edge. Here they
 * get the size that was asked for, and what stands on them grows to their edges, by less than a pixel.
 */
export async function fillPages(
  content: Buffer,
  sizes: readonly (readonly [number, number])[] = [],
): Promise<Buffer> {
  const pdf = await PDFDocument.load(content, { updateMetadata: false });
  showLastPixels(pdf);
  for (const page of pdf.getPages()) {
    const printed = page.getSize();
    const size = sizes.find(
      ([width, height]) => Math.abs(width - printed.width) < 1 && Math.abs(height - printed.height) < 1,
    );
    if (!size) continue;
    const [width, height] = size;
    const growth = Math.max(
      ...size.map((side) => side / POINTS_PER_PIXEL / Math.floor(side / POINTS_PER_PIXEL + 0.01)),
    );
    page.scaleContent(growth, growth);
    page.translateContent(0, height - growth * printed.height);
    page.setSize(width, height);
  }
  return Buffer.from(await pdf.save({ updateFieldAppearances: false }));
}

/** The names of those that were made for a printer. Some pages hold a picture themselves, which is no request. */
async function picturesInInks(addresses: ReadonlySet<string>, html: string): Promise<string[]> {
  const files = [...addresses].filter((one) => one.startsWith("file:")).map((one) => fileURLToPath(one));
  const held = Array.from(html.matchAll(/data:image\/jpe?g;base64,([\w+/=]+)/g), ([, data = ""]) => data);
  const pictures = [
    ...files.map((file) => [path.basename(file), file] as const),
    ...held.map((data) => ["a picture within the page", Buffer.from(data, "base64")] as const),
  ];
  const found = pictures.map(async ([name, picture]) => {
    const about = await sharp()(picture)
      .metadata()
      .catch(() => null);
    return about?.space === "cmyk" ? name : [];
  });
  return (await Promise.all(found)).flat();
}

/**
 * A browser's PDF begins each page with what turns the pixels of a web page, 96 for an inch, into points. A box that is turned or
 * drawn by itself may stand before that, and has a size of its own.
 */
async function printedPercent(pdf: Buffer): Promise<number> {
  const { document, library } = await openPdf(pdf);
  try {
    const { fnArray, argsArray } = await (await document.getPage(1)).getOperatorList();
    const [ofPaper = 1, ...within] = fnArray.flatMap((code, index) => {
      const [across, down] = argsArray[index] ?? [];
      return code === library.OPS.transform ? Math.hypot(Number(across), Number(down)) : [];
    });
    // What is only moved keeps its size.
    const percents = within.flatMap((size) => (size === 1 ? [] : (100 * ofPaper * size * 96) / 72));
    const isWhole = percents.some((percent) => Math.abs(percent - 100) <= 100 - LEAST_SMALLER);
    return isWhole ? 100 : (percents[0] ?? 100);
  } finally {
    await document.destroy();
  }
}

/**
 * A browser shows "الصف 3-2" as 2-3, and who writes a page thinks of that for some of its numbers only. Whoever sent a mail may have typed
 * them so that they look right.
 */
export async function keepOrder(page: Page, isReceived = false): Promise<void> {
  const found = await page.evaluateHandle(linesOfPage);
  const lines = await found.evaluate(({ lines }) => lines);
  const written = lines.map(({ texts, direction }) => {
    const line = texts.map((text) => text ?? "\n");
    return isReceived ? withTypedToLookRight(line, direction) : line;
  });
  const isSetFromRight = lines.some(({ direction }) => direction === "rtl");
  const around = isSetFromRight
    ? undefined
    : directionOfLines(written.map((line) => line.join("")).join("\n"));
  const texts = lines.map(({ direction }, index) => asPrintedLine(written[index] ?? [], direction, around));
  await page.evaluate(writeLinesOfPage, { found, texts });
}

async function startBrowser(env: Environment): Promise<Browser> {
  try {
    const { chromium } = requirePlaywright(env);
    // Within a confined command, some systems let no program confine itself once more.
    return await launchChromium(chromium, {}, env).catch(() =>
      launchChromium(chromium, { chromiumSandbox: false }, env),
    );
  } catch (error) {
    throw refusal(
      "NO_BROWSER",
      `No browser could print the page. Make a Word file and convert that. ${errorText(error)}`,
    );
  }
}
