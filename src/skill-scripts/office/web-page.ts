/* A web page as a PDF: for a free layout, such as labels, and with a typeface for every letter that the computer has one for. */
import path from "node:path";
import { pathToFileURL } from "node:url";
import type { Browser, Page } from "playwright-core";
import { asPrintedLine, directionOfLines } from "../../shared/text-direction/index.ts";
import { type Environment, errorText } from "../base/index.ts";
import { launchChromium, requirePlaywright } from "../web/browser/index.ts";
import { linesOfPage, writeLinesOfPage } from "../web/in-page/lines-of-page.ts";
import { lettersShownAsBoxes } from "../web/in-page/missing-letters.ts";
import { shownTexts } from "../web/in-page/shown-texts.ts";
import { keepNumbersWhole } from "../web/in-page/whole-numbers.ts";
import { refusal } from "./office-call.ts";
import { usualPaper } from "./paper.ts";
import { textsCut } from "./pdf/cut-texts.ts";
import { lettersMissing } from "./pdf/missing-letters.ts";
import { pagesOf } from "./pdf/page-ends.ts";
import { shortList } from "./short-list.ts";

export const WEB_PAGES = [".html", ".htm"];

const NOT_LOADED =
  "The PDF lacks these parts of the page, such as pictures or typefaces. Nothing is loaded from the internet: save what is needed beside the page, and name that file there.";

/** What the agent must know of it comes along. A page without a title gets the name of its PDF. */
export async function printWebPage(
  file: string,
  output: string,
  env: Environment,
): Promise<{ content: Buffer; toCheck: object }> {
  const browser = await startBrowser(env);
  try {
    // Whoever wrote the page, it can send nothing of what it finds.
    const context = await browser.newContext({ offline: true });
    const page = await context.newPage();
    const notLoaded = new Set<string>();
    page.on("requestfailed", (request) => notLoaded.add(request.url()));
    await page.goto(pathToFileURL(path.resolve(file)).href);
    // Else the browser would take the name of the page's own file.
    await page.evaluate(`document.title ||= ${JSON.stringify(path.parse(output).name)}`);
    const letters = lettersMissing(await page.evaluate(lettersShownAsBoxes));
    await keepOrder(page);
    await page.emulateMedia({ media: "print" });
    const texts = await page.evaluate(shownTexts);
    await page.evaluate(keepNumbersWhole);
    const content = await page.pdf({
      format: usualPaper(),
      preferCSSPageSize: true,
      printBackground: true,
    });
    // These are only hints, and the PDF is there.
    const pages = await pagesOf(content).catch(() => null);
    return {
      content,
      toCheck: {
        ...letters,
        ...(pages &&
          textsCut(
            pages.map(({ text }) => text),
            texts,
          )),
        ...(notLoaded.size > 0 && { notLoaded: { parts: shortList([...notLoaded]), note: NOT_LOADED } }),
      },
    };
  } finally {
    await browser.close();
  }
}

/** A browser shows "الصف 3-2" as 2-3, and who writes a page thinks of that for some of its numbers only. */
async function keepOrder(page: Page): Promise<void> {
  const found = await page.evaluateHandle(linesOfPage);
  const lines = await found.evaluate(({ lines }) => lines);
  const written = lines.map(({ texts }) => texts.map((text) => text ?? "\n"));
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
