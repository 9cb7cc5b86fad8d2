/*
 * Generates a Word file, a workbook and a PDF, attaches each to the same conversation and measures
 * the time until the model's request arrives. While a document is on its way, longestWaitDuring
 * watches from the page how long the main process takes to respond. The documents go one after
 * another, each starting after the answer to the one before has ended.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { HeadingLevel, Paragraph } from "docx";
import { pdfFile, wordFile, workbookFile } from "../test/documents/samples.ts";
import { type Figure, rounded } from "./figures.ts";
import { longestWaitDuring } from "./main-loop.ts";
import { enterToRequest, untilEngineRests, withWorkbench } from "./workbench.ts";

const PAGES = 100;
const numbers = (count: number) => Array.from({ length: count }, (_, index) => index + 1);
/**
 * Each paragraph is one numbered clause of about 470 characters, so a page holds some 2,800 and a
 * whole document about 280,000.
 */
const paragraphsOf = (page: number) =>
  numbers(6).map(
    (number) =>
      `Clause ${page}.${number}. ${"The supplier delivers the goods on the agreed day. ".repeat(9)}`,
  );

/**
 * The keys are used as file names, extension included. In the workbook odd columns hold numbers
 * and even ones text: row 3 begins with 3, "item 3-2", 9.
 */
const SAMPLES = {
  "100 pages.docx": () => {
    const children = numbers(PAGES).flatMap((page) => [
      new Paragraph({ text: `Part ${page}`, heading: HeadingLevel.HEADING_1, pageBreakBefore: true }),
      ...paragraphsOf(page).map((text) => new Paragraph(text)),
    ]);
    return wordFile({ sections: [{ children }] });
  },
  "50000 cells.xlsx": () =>
    workbookFile((workbook) =>
      workbook
        .addWorksheet("Orders")
        .addRows(
          numbers(5000).map((row) =>
            numbers(10).map((column) => (column % 2 ? row * column : `item ${row}-${column}`)),
          ),
        ),
    ),
  "100 pages.pdf": () =>
    pdfFile(
      (pdf) => {
        // A page is added for every number, the first included, hence autoFirstPage is off;
        // otherwise the file would begin with an empty page.
        for (const page of numbers(PAGES)) pdf.addPage().text(paragraphsOf(page).join("\n\n"));
      },
      { autoFirstPage: false },
    ),
};

/** From sending a large document to the model's request, and the longest that the page waits meanwhile. */
export function run(): Promise<Figure[]> {
  return withWorkbench(async (app, gateway) => {
    await untilEngineRests(app);
    // A plain message goes first, so that the engine has answered once and the session id read
    // next belongs to a conversation in use.
    await enterToRequest(app, gateway);
    const sessionId = (await app.client("getFullState")).activeSessionId ?? "";
    const figures: Figure[] = [];
    for (const [name, make] of Object.entries(SAMPLES)) {
      const file = path.join(app.folders.documents, name);
      // Making and staging the file happen before the clock starts; the figure covers the sending,
      // the extraction and the engine's way to the model.
      writeFileSync(file, await make());
      const staged = await app.client("stageFile", file, name);
      if (!staged.ok) throw new Error(`${name} was not attached: ${staged.error}`);
      const { longest, result } = await longestWaitDuring(app.page, async () => {
        const sent = performance.now();
        const answer = await app.client("sendMessage", "Here it is.", [staged.file], sessionId);
        if (!answer.ok) throw new Error(`The message was refused: ${JSON.stringify(answer)}`);
        const { at, userText } = await gateway.nextTurn();
        // Without this check a request that went out without the document's text would count as a
        // fast one.
        if (!userText.includes(`[Document: "${name}"]`)) throw new Error(`${name} was not extracted.`);
        return at - sent;
      });
      // The stop button disappears when the answer has ended, so the next document does not meet a
      // running turn.
      await app.page.locator("#interruptBtn").waitFor({ state: "hidden" });
      figures.push(
        { name: `${name} to the model, ms (goal: under 3000)`, value: result },
        { name: "  longest wait for the main process, ms (goal: under 50)", value: longest },
      );
    }
    return rounded(figures);
  });
}
