/*
 * Runs the document converter from end to end and checks both what it answers and what the made
 * file holds. A test gets a folder from `desk`, writes or makes its sources there, runs commands
 * that answer in JSON, and opens the results with other libraries; `redIn` and `wordsOf` read a
 * first page as red dots or as words. Remarks about a single file stand at the top of the answer,
 * those about several files in its `toCheck`. Tests that need LibreOffice or Chromium are skipped
 * where these are missing and pass on the real environment, while the others run with an empty
 * one.
 */
import { randomBytes } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, ExternalHyperlink, ImageRun, Packer, Paragraph, SectionType, TextRun } from "docx";
import ExcelJS from "exceljs";
import JSZip from "jszip";
import { PDFDocument } from "pdf-lib";
import sharp from "sharp";
import { expect, test } from "vitest";
import { photosIn } from "../../shared/pdf-objects/index.ts";
import { scanOf } from "../../shared/testing/scans.ts";
import type { Command } from "../base/index.ts";
import { lacksPrograms, runCommand, scratchFolder } from "../base/testing/index.ts";
import { convertDocument } from "./convert-document.ts";
import { elementsIn, OfficePackage, remove } from "./office-package.ts";
import { makePdf } from "./pdf/make-pdf.ts";
import { openPdf } from "./pdf/shown-pages.ts";
import { makeWorkbook } from "./sheets/make-workbook.ts";
import { setCells } from "./sheets/set-cells.ts";
import { makePresentation } from "./slides/make-presentation.ts";
import { replaceText } from "./templates/replace-text.ts";
import { commentDocument } from "./word/comments.ts";
import { makeWordDocument } from "./word/make-document.ts";

/**
 * Gives a test its folder, the full path of a name in it, and a way to run a command there. The
 * line is split at each space, so no file name or option value in it may hold one. The output is
 * parsed as JSON, so a command that prints anything else makes the test throw, while a refusal
 * comes back as an ordinary answer to compare.
 */
function desk() {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const run = async (command: Command, line: string, env = {}) =>
    JSON.parse((await runCommand(command, { cwd, args: line.split(" "), env })).stdout);
  return { at, run };
}

// Seven sources are converted in one run, then sorted by the shape of their PDFs: more than one
// page counts as parted, and a single page as landscape or portrait.
test.skipIf(lacksPrograms("soffice"))(
  "the rows of a table stay whole in its PDF, unless it is to be parted or nobody could read them (needs LibreOffice)",
  async () => {
    const { at, run } = desk();
    // Makes a workbook of one row in which the number of columns alone decides how much width is
    // needed.
    const sheet = async (name: string, columns: number, pageSetup: Partial<ExcelJS.PageSetup> = {}) => {
      const workbook = new ExcelJS.Workbook();
      const made = workbook.addWorksheet("Data", { pageSetup: { paperSize: 9, ...pageSetup } });
      made.addRow(Array.from({ length: columns }, (_, index) => `Head ${index}`));
      // The row has to be added first, since that is what gives the sheet its columns. At 12
      // characters each, 7 columns take 84, 8 take 96, 13 take 156 and 40 take 480.
      for (const column of made.columns) column.width = 12;
      await workbook.xlsx.writeFile(at(name));
    };
    await sheet("wide.xlsx", 13);
    await sheet("little.xlsx", 8);
    // In the usual typeface it fits, and where that is missing it does not.
    await sheet("near.xlsx", 7);
    // The rows have two values for five columns, so most of this table's width comes from its
    // headings. It names its own orientation, which the PDF has to keep.
    const list = {
      name: "S",
      heading: "Duties",
      orientation: "portrait",
      columns: ["Day", "Name", "Room", "Phone", "Note"].map((header) => ({ header })),
    };
    writeFileSync(at("list.json"), JSON.stringify({ sheets: [{ ...list, rows: [["Mo", "Ann"]] }] }));
    await run(makeWorkbook, "list.json titled.xlsx");
    // As wide as wide.xlsx, but with a column to repeat on each page. This marks a table that is
    // meant to be parted, so its rows may be split and no remark is expected.
    await sheet("parted.xlsx", 13, { printTitlesColumn: "A:A" });
    await sheet("huge.xlsx", 40);
    // One line of 16 headings. `join` without an argument puts commas between them.
    writeFileSync(at("list.csv"), Array.from({ length: 16 }, (_, index) => `Heading ${index}`).join());
    const whole = ["little.xlsx", "near.xlsx", "titled.xlsx"];
    const names = ["wide.xlsx", "parted.xlsx", "huge.xlsx", "list.csv", ...whole];
    // The bytes are kept to show at the end that converting changes nothing in the sources, even
    // where the PDF has another orientation than they have.
    const before = names.map((name) => readFileSync(at(name)));
    // Gives pairs of source and output, such as "wide.xlsx wide.xlsx.pdf parted.xlsx
    // parted.xlsx.pdf", so that one start of the program serves all seven.
    const line = names.map((name) => `${name} ${name}.pdf`).join(" ");
    const { toCheck } = await run(convertDocument, line, process.env);
    // The list must have exactly this one entry. parted.xlsx has several pages too, but by its own
    // wish, so a remark about it would fail here.
    expect(toCheck).toMatchObject([{ output: at("huge.xlsx.pdf"), rowsParted: { sheets: ["Data"] } }]);
    const pages = names.map(async (name) => {
      const pdf = await PDFDocument.load(readFileSync(at(`${name}.pdf`)));
      const { width, height } = pdf.getPage(0).getSize();
      // The number of pages is asked first, because the orientation says nothing once a table is
      // parted.
      return pdf.getPageCount() > 1 ? "parted" : width > height ? "landscape" : "portrait";
    });
    // In the order of `names`: wide.xlsx is turned to fit, parted.xlsx and huge.xlsx have several
    // pages, and list.csv is turned as well.
    const [wide, ...others] = ["landscape", "parted", "parted", "landscape"];
    expect(await Promise.all(pages)).toEqual([wide, ...others, ...whole.map(() => "portrait")]);
    expect(names.map((name) => readFileSync(at(name)))).toEqual(before);
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "a PDF of a workbook says which sheets it shows, and shows only those that are named (needs LibreOffice)",
  async () => {
    const { at, run } = desk();
    // The heading is also the name of the sheet, so the text of a page tells which sheet it came
    // from.
    const sheet = (name: string, value: unknown) => ({ name, columns: [{ header: name }], rows: [[value]] });
    // The heading takes row 1, so the value 52 stands in A2 and the formula on the other sheet
    // gives 104.
    const sheets = [sheet("Costs", 52), sheet("Quote", "=Costs!A2*2")];
    writeFileSync(at("a.json"), JSON.stringify({ sheets }));
    await run(makeWorkbook, "a.json a.xlsx");
    const whole = await run(convertDocument, "a.xlsx a.pdf", process.env);
    expect(whole.sheetsPrinted).toEqual({
      sheets: ["Costs", "Quote"],
      note: expect.stringContaining('--sheet "Name"'),
    });
    // Leaving out Costs must not break the formula that reads from it. The page has to show 104,
    // which is 52 * 2, and not an error or an empty cell.
    const quote = await run(convertDocument, "a.xlsx quote.pdf --sheet Quote", process.env);
    // The remark lists what was printed for those who did not choose. Once a sheet is named, there
    // is nothing to tell.
    expect(quote).not.toHaveProperty("sheetsPrinted");
    const { document } = await openPdf(readFileSync(at("quote.pdf")));
    const { items } = await (await document.getPage(1)).getTextContent();
    const text = items.map((item) => ("str" in item ? item.str : "")).join(" ");
    expect([document.numPages, text]).toEqual([1, expect.stringMatching(/Quote.*104/)]);
    await document.destroy();
    // A misspelt name is refused with the names that exist, so that the caller can correct it
    // without opening the workbook.
    expect(await run(convertDocument, "a.xlsx b.pdf --sheet Qote", process.env)).toMatchObject({
      error: "NO_SUCH_SHEET",
      sheets: ["Costs", "Quote"],
    });
  },
);

test.skipIf(lacksPrograms("chromium"))(
  "a page with a free layout is printed as it is laid out, with each letter that a font has, and what it lacks is named (needs Chromium)",
  async () => {
    const { at, run } = desk();
    const label = "<div>Łukasz Zielińska 王鑫 Жук</div>";
    // Four labels of 25 mm make 100 mm, and a page is 50 mm high, so two pages with two labels
    // each are due. Any margin added in printing would push a label onto a further page.
    const page = (rest: string) =>
      `<meta charset="utf-8"><title>Labels</title><style>@page { size: 100mm 50mm; margin: 0 } body { margin: 0 } div { height: 25mm }</style>${label.repeat(4)}${rest}`;
    writeFileSync(at("a.html"), page(""));
    // The order matters below. The first three can't be shown: one has no file, one has a web
    // address, and one is a TIFF, which Chromium does not draw. The last one exists and loads, so
    // it must not be named.
    const shown = ["logo.png", "https://a.example/b.png", "scan.tif", "drawn.svg"];
    writeFileSync(at("b.htm"), page(`<p>\u0379</p>${shown.map((name) => `<img src="${name}">`).join("")}`));
    writeFileSync(at("scan.tif"), scanOf([{ width: 80, height: 60 }]));
    writeFileSync(at("drawn.svg"), '<svg xmlns="http://www.w3.org/2000/svg"><path d="M0 0h9v9"/></svg>');
    const env = { ...process.env, TOVIX_SHELL_BROWSER: "/usr/bin/chromium" };
    // An exact comparison: a page with nothing wrong gets no remark beside its title.
    expect(await run(convertDocument, "a.html a.pdf", env)).toEqual({
      ...{ ok: true, output: at("a.pdf"), title: "Labels" },
    });
    const { document } = await openPdf(readFileSync(at("a.pdf")));
    const { items } = await (await document.getPage(2)).getTextContent();
    const text = items.map((item) => ("str" in item ? item.str : "")).join("");
    // The second page is read, since it shows that the labels were divided evenly. The Latin,
    // Chinese and Cyrillic letters must all be found as text, twice.
    expect([document.numPages, text.match(/Łukasz Zielińska 王鑫 Жук/g)?.length]).toEqual([2, 2]);
    await document.destroy();
    expect(await run(convertDocument, "b.htm b.pdf", env)).toMatchObject({
      lettersToCheck: expect.stringContaining("\u0379"),
      notLoaded: {
        parts: shown.slice(0, 3).map((name) => expect.stringContaining(name)),
      },
    });
    const forPrint = sharp({ create: { width: 9, height: 9, channels: 3, background: "red" } });
    // A JPEG in the four inks of print, whose colours have to be changed for a PDF in the colours
    // of a screen.
    const inInks = await forPrint.toColourspace("cmyk").jpeg().toBuffer();
    writeFileSync(at("fox 1.jpg"), inInks);
    // The same picture is used in two ways, as a file with a space in its name and as data within
    // the page. The first is reported under its name, the other by a description, as it has none.
    const held = `<img src="data:image/jpeg;base64,${inInks.toString("base64")}">`;
    writeFileSync(at("card.html"), page(`<p style="background: url('fox 1.jpg')">Ann</p>${held}`));
    const lost = "colours of a screen (RGB), of those for a printer (CMYK)";
    expect(await run(convertDocument, "card.html card.pdf", env)).toMatchObject({
      picturesChanged: [`fox 1.jpg: ${lost}`, `a picture within the page: ${lost}`],
      forPrinter: expect.stringContaining("--paper 54x90"),
    });
    // Fills a paragraph with a gradient. The paragraph is left open, which HTML allows.
    const filled = (gradient: string) => page(`<p style="background: ${gradient}">Notes`);
    // A repeated gradient with hard steps, nothing for 9 px and then 1 px of gray, draws ruled
    // lines. This kind gets the remark, while the smooth one below does not.
    writeFileSync(at("lined.html"), filled("repeating-linear-gradient(transparent 0 9px, gray 9px 10px)"));
    expect(await run(convertDocument, "lined.html lined.pdf", env)).toHaveProperty("shownPink");
    writeFileSync(at("lined.html"), filled("linear-gradient(gray, white)"));
    expect(await run(convertDocument, "lined.html lined.pdf", env)).not.toHaveProperty("shownPink");
    // Without a title of its own, the page takes the name of the output, here Poster.pdf without
    // its ending.
    writeFileSync(at("c.html"), "<p>Offers</p>");
    expect(await run(convertDocument, "c.html Poster.pdf", env)).toHaveProperty("title", "Poster");
    // Padding is added to the width, so the box takes 100 + 2 * 5 = 110 mm on paper of 100 mm.
    // That leaves 100 / 110, or 90.9%, which the remark gives as 90%.
    const labels = '<p style="width: 100mm; padding: 0 5mm">Ann Lee';
    writeFileSync(at("wide.html"), page(labels));
    expect(await run(convertDocument, "wide.html wide.pdf", env)).toMatchObject({
      shownSmaller: expect.stringContaining("at 90% of its size"),
    });
    // Each of its boxes is drawn by itself, as the upper half of a leaflet to fold.
    const turned = (width: string) =>
      page("").replaceAll(
        "<div>",
        `<div style="width: ${width}; overflow: hidden; transform: rotate(180deg)">`,
      );
    // Turned around, a box of 100 mm still covers just the width of the page, so the transform
    // alone must not count as being too wide.
    writeFileSync(at("leaflet.html"), turned("100mm"));
    expect(await run(convertDocument, "leaflet.html leaflet.pdf", env)).not.toHaveProperty("shownSmaller");
    // Now the boxes are really too wide: 100 / 125 is 80%. Hiding their overflow and turning them
    // must not keep this from being noticed.
    writeFileSync(at("leaflet.html"), turned("125mm"));
    expect(await run(convertDocument, "leaflet.html leaflet.pdf", env)).toMatchObject({
      shownSmaller: expect.stringContaining("at 80% of its size"),
    });
    // Both ways to a browser are closed: the search path is empty and the named program does not
    // exist. The refusal has to offer another way to a PDF.
    const none = { PATH: "", TOVIX_SHELL_BROWSER: at("missing") };
    expect(await run(convertDocument, "a.html c.pdf", none)).toMatchObject({
      error: "NO_BROWSER",
      message: expect.stringContaining("Make a Word file and convert that."),
    });
  },
);

// The page is painted at ten dots for a millimetre and compared dot by dot, so that even a thin
// white edge is found.
test.skipIf(lacksPrograms("chromium"))(
  "a picture that fills a web page reaches the edges of its PDF, which has the size asked for (needs Chromium)",
  async () => {
    const { at, run } = desk();
    const env = { ...process.env, TOVIX_SHELL_BROWSER: "/usr/bin/chromium" };
    // The drawing is square but may be stretched, so it fills a page of any proportions with plain
    // red.
    const red =
      "data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' preserveAspectRatio='none' viewBox='0 0 9 9'><path fill='red' d='M0 0h9v9H0'/></svg>";
    // In mm. At ten dots for each, no side has a whole number of points or of a browser's pixels.
    for (const [paper, width, height] of [
      // Which browsers don't know.
      ["A6 landscape", 148, 105],
      ["108mm 192mm", 108, 192],
    ] as const) {
      const size = `width: ${width}mm; height: ${height}mm`;
      const style = `@page { size: ${paper}; margin: 0 } body { margin: 0 } img { display: block; ${size} }`;
      writeFileSync(at("a.html"), `<style>${style}</style><img src="${red}">`);
      await run(convertDocument, "a.html a.pdf", env);
      const { document, paint } = await openPdf(readFileSync(at("a.pdf")));
      // A point is 1/72 inch, so 254 / 72 dots for each point are 254 for an inch and 10 for a
      // millimetre. A6 across then has to give 1480 by 1050 dots.
      const { canvas } = await paint(await document.getPage(1), 254 / 72, true);
      await document.destroy();
      // Without the alpha channel a dot has exactly three values, on which the check by `index %
      // 3` relies.
      const picture = sharp(await canvas.encode("png"))
        .removeAlpha()
        .raw();
      const { data, info } = await picture.toBuffer({ resolveWithObject: true });
      expect([info.width, info.height]).toEqual([10 * width, 10 * height]);
      // In each dot the first value, red, has to be 255 and the other two 0. A single dot of
      // another shade at an edge, even a blended one, fails.
      expect(data.every((value, index) => value === (index % 3 ? 0 : 255))).toBe(true);
    }
  },
);

// A frame of exactly the height of its page easily loses a line at the edge when lengths are
// rounded. The cases vary what shifts this rounding: the margin, the paper, the direction of the
// text and the width.
test.skipIf(lacksPrograms("chromium"))(
  "a frame as wide and high as its page has all of its lines, with any margin, paper and direction (needs Chromium)",
  async () => {
    const { at, run } = desk();
    const env = { ...process.env, TOVIX_SHELL_BROWSER: "/usr/bin/chromium" };
    // With `border-box` the line lies within the 100%, so the frame should fit without spilling
    // onto a second page.
    const frame = "box-sizing: border-box; height: 100%; border: 1px solid red";
    for (const [page, direction, around] of [
      ["A4; margin: 15mm", "rtl", ""],
      ["A4; margin: 12mm", "ltr", ""],
      ["A4 landscape; margin: 10mm", "rtl", "overflow: hidden"],
      ["letter; margin: 12mm", "ltr", ""],
      ["90mm 55mm; margin: 5mm", "rtl", ""],
      // Printed smaller, since it is wider than its paper.
      ["A4; margin: 15mm", "ltr", "width: 800px"],
    ]) {
      const style = `@page { size: ${page} } html, body, main { height: 100%; margin: 0 } main { ${around} } div { ${frame} }`;
      writeFileSync(
        at("a.html"),
        `<!doctype html><html dir="${direction}"><style>${style}</style><main><div></div></main>`,
      );
      await run(convertDocument, "a.html a.pdf", env);
      // At four dots for a point, a line of 1 px, which is 0.75 points, is about 3 dots thick and
      // can be told from the ends of other lines.
      const { dots } = await redIn(at("a.pdf"), 4);
      // Looks at the outermost red dots on the four sides: for each axis, the smallest and the
      // largest place, and how many dots share it. A side that has its line gives a long row of
      // them.
      const lines = (["x", "y"] as const).flatMap((along) => {
        // Sorted by number, since the default order of `sort` compares as text and would put 100
        // before 20.
        const places = dots.map((dot) => dot[along]).sort((one, other) => one - other);
        return [places[0], places.at(-1)].map((end) => places.filter((place) => place === end).length);
      });
      // Without its line, a side has the ends of two others.
      expect(Math.min(...lines), `${page} ${direction} ${around}`).toBeGreaterThan(100);
    }
  },
);

/** On its first page, from the top down. */
async function redIn(file: string, dotsOfPoint = 2) {
  // Paints the page and returns the places of its red dots, with the width of the painted page in
  // dots. Callers color just what they want to measure red.
  const { document, paint } = await openPdf(readFileSync(file));
  const { context, width, height, scale } = await paint(await document.getPage(1), dotsOfPoint);
  await document.destroy();
  // Rounded to whole dots, because `across` is also the length of a row in the data, by which the
  // places are worked out.
  const across = Math.floor(width * scale);
  const { data } = context.getImageData(0, 0, across, Math.floor(height * scale));
  const dots: { x: number; y: number }[] = [];
  // The data has four values for each dot: red, green, blue and alpha. Dots are counted row by
  // row, so with 100 dots across, dot 250 has x 50 and y 2, and the list runs from the top down.
  for (let dot = 0; 4 * dot < data.length; dot += 1) {
    const [red = 0, green = 0, blue = 0] = data.subarray(4 * dot, 4 * dot + 3);
    // Leaves room for the softened edges of a line, such as 255, 90, 90, but takes in neither
    // black text nor white paper.
    if (red >= 200 && green <= 100 && blue <= 100)
      dots.push({ x: dot % across, y: Math.floor(dot / across) });
  }
  return { dots, across };
}

// The same figures go into a chart of a workbook and one of a slide. In both PDFs, the width of
// the red line is measured as a share of the page.
test.skipIf(lacksPrograms("soffice"))(
  "a line fitted to one group ends with its points, whatever order the groups stand in, also on a slide (needs LibreOffice)",
  async () => {
    const { at, run } = desk();
    const write = (name: string, content: object) => writeFileSync(at(name), JSON.stringify(content));
    // Depth, Wet and Dry. The rows of the two groups alternate, and the red group, Dry, has points
    // at depths 9 and 10 alone. Its line should span that one step, and not start at depth 1,
    // where the other group begins.
    const rows = [
      [1, 2, null],
      [9, null, 5],
      [2, 2, null],
      [10, null, 5],
      [3, 2, null],
    ];
    // Only Dry is given red, so that `redIn` finds nothing of Wet. Both of its values are 5, which
    // makes the fitted line level.
    const look = { line: "linear", min: 0, max: 6, colours: { Dry: "FF0000" } };
    const columns = ["Depth", "Wet", "Dry"].map((header) => ({ header }));
    write("w.json", { sheets: [{ name: "S", columns, rows }] });
    write("c.json", { E1: { chart: "scatter", of: "A1:C6", ...look } });
    // The first column holds the depths, which become the labels, so the values of a series start
    // one column further on.
    const series = ["Wet", "Dry"].map((name, index) => ({ name, values: rows.map((row) => row[index + 1]) }));
    const chart = { type: "scatter", labels: rows.map(([depth]) => depth), series, ...look };
    write("d.json", { slides: [{ title: "T", chart }] });
    await run(makeWorkbook, "w.json w.xlsx");
    await run(setCells, "w.xlsx c.json");
    await run(makePresentation, "d.json d.pptx");
    await run(convertDocument, "w.xlsx w.pdf d.pptx d.pdf", process.env);
    for (const name of ["w.pdf", "d.pdf"]) {
      const { dots, across } = await redIn(at(name));
      // The legend stands far below.
      const line = dots.filter(({ y }) => y < (dots[0]?.y ?? 0) + 12).map(({ x }) => x);
      // The width of the line as a share of the page, so that the same limits serve for a sheet
      // and for a slide, whose sizes differ.
      const share = (Math.max(...line) - Math.min(...line)) / across;
      // One step of depth is a small part of the axis, while a line drawn from depth 1 to 10 would
      // be nine times as long and pass the upper limit. The check uses `share` itself; the array
      // is there to show name and number when it fails.
      expect([name, share]).toEqual([name, expect.toSatisfy(() => share > 0.04 && share < 0.15)]);
    }
  },
);

// Three files are compared by how much of the red line's reach has dots in it: a new workbook, the
// same one rewritten as an older program keeps it, and a slide.
test.skipIf(lacksPrograms("soffice"))(
  "a long series is a plain line with a gap where nothing was measured, also on a slide (needs LibreOffice)",
  async () => {
    const { at, run } = desk();
    const days = Array.from({ length: 40 }, (_, index) => `Day ${index + 1}`);
    // Leaves out the indexes 15 to 25, which are Day 16 to Day 26, and so 11 of the 40 days.
    const isMeasured = (index: number) => index < 15 || index > 25;
    const write = (name: string, content: object) => writeFileSync(at(name), JSON.stringify(content));
    // In a sheet the missing value is the error #N/A, while the series of a slide below has null.
    // Both have to end as a gap.
    const rows = days.map((day, index) => [day, isMeasured(index) ? 5 : "=NA()"]);
    write("w.json", { sheets: [{ name: "S", columns: [{ header: "Day" }, { header: "P" }], rows }] });
    const look = { min: 0, colours: { P: "FF0000" } };
    // The range has 41 rows: the headings and 40 days.
    write("c.json", { D1: { chart: "line", of: "A1:B41", ...look } });
    const series = [{ name: "P", values: days.map((_, index) => (isMeasured(index) ? 5 : null)) }];
    const chart = { type: "line", labels: days, series, colours: look.colours };
    write("d.json", { slides: [{ title: "T", chart }] });
    await run(makeWorkbook, "w.json w.xlsx");
    await run(setCells, "w.xlsx c.json");
    await run(makePresentation, "d.json d.pptx");
    // As Excel keeps a chart in which it joins the points on both sides.
    const older = await OfficePackage.open(readFileSync(at("w.xlsx")), "w.xlsx");
    // The chart is looked up by a pattern, so the test does not depend on the name the part was
    // given.
    const [drawn = ""] = older.names(/charts\/chart/);
    // A stored copy of the values in which index 15, the first day without a figure, is kept as
    // #N/A.
    const copy = '<c:numCache><c:ptCount val="40"/><c:pt idx="15"><c:v>#N/A</c:v></c:pt></c:numCache>';
    // Drops the extension lists, in which newer charts keep settings that older programs don't
    // know.
    const xml = (await older.text(drawn)).replace(/<c:extLst>.*<\/c:extLst>/, "");
    // The copy has to stand right behind the formula of the values, within the reference that
    // closes there.
    older.write(drawn, xml.replace("</c:f></c:numRef></c:val>", `</c:f>${copy}</c:numRef></c:val>`));
    writeFileSync(at("older.xlsx"), await older.save());
    await run(convertDocument, "w.xlsx w.pdf older.xlsx older.pdf d.pptx d.pdf", process.env);
    // Measures how much of the line's width is filled, to a tenth, and how many rows of dots it
    // takes up.
    const lineIn = async (name: string) => {
      const { dots } = await redIn(at(name));
      const [columns, lines] = [new Set(dots.map(({ x }) => x)), new Set(dots.map(({ y }) => y))];
      // Both ends count, hence the 1: from column 3 to column 5 there are three columns.
      const reach = Math.max(...columns) - Math.min(...columns) + 1;
      return { filled: Math.round((10 * columns.size) / reach) / 10, height: lines.size };
    };
    // At two dots for a point, 6 rows are 3 points. Markers on the line would stand higher than
    // that.
    const thin = expect.toSatisfy((dots) => dots > 0 && dots <= 6);
    // Between 40 points there are 39 steps. The line covers 14 of them before the gap and 13
    // behind it, and 27 / 39 is 0.69, rounded to 0.7.
    expect(await lineIn("w.pdf")).toEqual({ filled: 0.7, height: thin });
    expect(await lineIn("d.pdf")).toEqual({ filled: 0.7, height: thin });
    // Here the points on both sides are joined, as that file asks for, so no column is empty.
    expect(await lineIn("older.pdf")).toEqual({ filled: 1, height: thin });
  },
);

// The page is drawn once with the right language and then with none and with a wrong one. The
// pictures must be the same to the byte.
test.skipIf(lacksPrograms("chromium"))(
  "Chinese words of a web page are bold where they should be, whatever language it names (needs Chromium)",
  async () => {
    const { at, run } = desk();
    const env = { ...process.env, TOVIX_SHELL_BROWSER: "/usr/bin/chromium" };
    const drawn = async (language: string) => {
      // Bold and plain signs alternate, also beside digits, so a change of typeface between them
      // would show.
      const text = "1<b>月</b>15<b>日</b>—19<b>日温晚</b>不在家，猫砂请换。<p>下月<b>客厅</b>的灯和猫";
      writeFileSync(at("a.html"), `<html ${language}><meta charset="utf-8"><title>A</title>${text}`);
      await run(convertDocument, "a.html a.pdf", env);
      const { document, paint } = await openPdf(readFileSync(at("a.pdf")));
      const { canvas } = await paint(await document.getPage(1), 1);
      await document.destroy();
      return canvas.encode("png");
    };
    // The page that names Chinese is the measure. The test shows that the others look like it, not
    // what bold looks like.
    const right = await drawn('lang="zh"');
    for (const language of ["", 'lang="en"']) expect((await drawn(language)).equals(right)).toBe(true);
  },
);

// Chinese and Japanese share codes for signs that they draw differently, such as those at the end
// of each text here. A typeface for the wrong country would therefore change the picture.
test.skipIf(lacksPrograms("chromium"))(
  "texts of a web page and of its drawings have the letters of their own country (needs Chromium)",
  async () => {
    const { at, run } = desk();
    const env = { ...process.env, TOVIX_SHELL_BROWSER: "/usr/bin/chromium" };
    // Draws a page with a drawing beside it. `traditional` works as a switch: any text but an
    // empty one makes the drawing name its language. `japanese` is put into the paragraph as it
    // is.
    const drawn = async (page: string, traditional: string, japanese: string) => {
      const svg = (text: string) =>
        `<svg xmlns="http://www.w3.org/2000/svg" width="300" height="40">${text}</svg>`;
      writeFileSync(
        at("a.svg"),
        svg(`<text y="30" font-size="20" ${traditional && 'xml:lang="zh-TW"'}>價目表：直骨</text>`),
      );
      writeFileSync(
        at("a.html"),
        `<html lang="${page}"><meta charset="utf-8"><title>A</title><p>歡迎光臨，請看我們的價目表：直骨令<p ${japanese}>駅前の広場で：直骨令</p><img src="a.svg">`,
      );
      await run(convertDocument, "a.html a.pdf", env);
      const { document, paint } = await openPdf(readFileSync(at("a.pdf")));
      const { canvas } = await paint(await document.getPage(1), 1);
      await document.destroy();
      return canvas.encode("png");
    };
    // The measure: page, paragraph and drawing each name their true language.
    const right = await drawn("zh-TW", "said", 'lang="ja"');
    // Now the page names the wrong language and the other two name none, so the letters can be
    // chosen only by what the texts themselves contain.
    expect((await drawn("zh-CN", "", "")).equals(right)).toBe(true);
  },
);

// Many lines that wrap at different places are printed on one long page. Its text is then searched
// for the unbroken numbers.
test.skipIf(lacksPrograms("chromium"))(
  "telephone numbers on a web page stay on one line of its PDF, wherever that ends (needs Chromium)",
  async () => {
    const { at, run } = desk();
    // Each has a place where a browser may break a line: a hyphen or a space.
    const numbers = ["06-5341200", "06-5341201", "01632 960 204", "+44 (0)20 79", "GB29 NWBK 6016 13"];
    // A label leaves less room beside a number, and keeps its width in a window.
    const lines = ["auto", "46mm"].flatMap((width) =>
      Array.from(
        { length: 12 },
        (_, index) =>
          `<p style="width: ${width}">${"m".repeat(index + 1)} <b>Tel. ${numbers.join(", ")}</b></p>`,
      ),
    );
    // A text that stands in such a box by itself stays one part of it.
    const boxes = ["flex; justify-content: space-between", "grid; place-items: center"].map(
      (display) => `<div style="width: 32mm; display: ${display}">School 06-5341200 or 06-5341201</div>`,
    );
    // Here the number stands as bare text between two elements of a row and is a part of that row
    // itself.
    const beside = `<div style="display: flex; gap: 2mm"><b>Our new school</b>06-5341200<i>/</i></div>`;
    // The page is 900 mm high, so that all lines stand on the one page that is read. Its 5 mm
    // margins leave 50 mm of width. With letters of equal width, each further "m" moves the break
    // by one letter.
    const style =
      "@page { size: 60mm 900mm; margin: 5mm } body { margin: 0; font: 12pt monospace } p { margin: 0 }";
    writeFileSync(at("a.html"), `<style>${style}</style>${[...lines, ...boxes, beside].join("")}`);
    const env = { ...process.env, TOVIX_SHELL_BROWSER: "/usr/bin/chromium" };
    expect(await run(convertDocument, "a.html a.pdf", env)).toMatchObject({ ok: true });
    const { document } = await openPdf(readFileSync(at("a.pdf")));
    const { items } = await (await document.getPage(1)).getTextContent();
    // A line's end is kept as a line break, so a number that was divided has one inside it and is
    // not found.
    const text = items.map((item) => ("str" in item ? item.str + (item.hasEOL ? "\n" : "") : "")).join("");
    await document.destroy();
    // Splitting at a number gives one piece more than it occurs.
    const counts = numbers.map((number) => text.split(number).length - 1);
    const whole = lines.length + boxes.length;
    // Two widths with 12 lines each make 24, and the two boxes make 26. The first number occurs
    // once more, in the row, so 27, 26 and three times 24 are due.
    expect(counts).toEqual([whole + 1, whole, lines.length, lines.length, lines.length]);
    // Shows that lines really break in front of a number. If nothing wrapped, the counts above
    // would be right without proving anything.
    expect(text).toMatch(/Tel\.\s*\n06/);
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "a letter that no font has is named, but no Arabic line that stands there, and a link without a style still leads somewhere (needs LibreOffice)",
  async () => {
    const { at, run } = desk();
    // No letter has these codes, and one box stands for all of them.
    const children = [
      new TextRun("Ann \u0378 and \u0379\u0380 and "),
      new ExternalHyperlink({ link: "https://a.example/form", children: [new TextRun("the form")] }),
    ];
    // This typeface has one glyph for lam and alef, whose letters a PDF names from the left.
    const arabic = new TextRun({
      text: "الاجتماع الأول لأولياء الأمور",
      font: "DejaVu Sans",
      rightToLeft: true,
    });
    // The two paragraphs test opposite things: the first has letters to be reported, the second
    // has Arabic that a simple comparison of texts would wrongly take for missing.
    const paragraphs = [
      new Paragraph({ children }),
      new Paragraph({ bidirectional: true, children: [arabic] }),
    ];
    const document = new Document({ sections: [{ children: paragraphs }] });
    writeFileSync(at("a.docx"), await Packer.toBuffer(document));
    const { lettersToCheck, textLeftOut } = await run(convertDocument, "a.docx a.pdf", process.env);
    // The joined letters come out of the PDF in another order than they were typed, which must not
    // count as lost text.
    expect(textLeftOut).toBeUndefined();
    // The three codes have to be named together, though the PDF shows the same box for each of
    // them.
    expect(lettersToCheck).toContain("has \u0378 \u0379 \u0380: an empty box");
    const { document: pdf } = await openPdf(readFileSync(at("a.pdf")));
    // The run within the link was given no style. The PDF still has to have exactly one link, with
    // its address.
    expect(await (await pdf.getPage(1)).getAnnotations()).toMatchObject([{ url: "https://a.example/form" }]);
  },
);

// Goes through both programs that make PDFs, a browser for the page and LibreOffice for the Word
// file, as each puts pictures into its PDF in its own way.
test.skipIf(lacksPrograms("soffice", "chromium"))(
  "no PDF tells where its photos were taken, whatever it is made from (needs LibreOffice and Chromium)",
  async () => {
    const { at, run } = desk();
    const photo = sharp({ create: { width: 90, height: 60, channels: 3, background: "red" } });
    // Writes a latitude of 52 degrees and 30 minutes into the block of the photo's EXIF data that
    // holds its place.
    const data = await photo
      .withExif({ IFD3: { GPSLatitude: "52/1 30/1 0/1" } })
      .jpeg()
      .toBuffer();
    writeFileSync(at("a.jpg"), data);
    // Once as a file and once as data within the page, since the two reach the browser by
    // different ways.
    const held = `<img src="data:image/jpeg;base64,${data.toString("base64")}">`;
    writeFileSync(at("a.html"), `<title>Photos</title><img src="a.jpg">${held}`);
    const picture = new ImageRun({ type: "jpg", data, transformation: { width: 90, height: 60 } });
    const sections = [{ children: [new Paragraph({ children: [picture] })] }];
    writeFileSync(at("b.docx"), await Packer.toBuffer(new Document({ sections })));
    const env = { ...process.env, TOVIX_SHELL_BROWSER: "/usr/bin/chromium" };
    for (const name of ["a.html", "b.docx"]) {
      expect(await run(convertDocument, `${name} ${name}.pdf`, env)).toMatchObject({ ok: true });
      const pdf = readFileSync(at(`${name}.pdf`));
      // DCTDecode marks a picture that is kept as a JPEG, whose own data stands in the PDF
      // unpacked. So a search of the bytes would find its EXIF block, if it were still there.
      expect([name, pdf.includes("/DCTDecode"), pdf.includes("Exif")]).toEqual([name, true, false]);
    }
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "the lines of a table of contents are links without a line below them, as in Word (needs LibreOffice)",
  async () => {
    const { at, run } = desk();
    writeFileSync(at("a.md"), "---\ntitle: none\nfooter: none\ncontents: Contents\n---\n# One\n\nText.");
    await run(makeWordDocument, "a.md a.docx");
    await run(convertDocument, "a.docx a.pdf", process.env);
    const { document: pdf, library } = await openPdf(readFileSync(at("a.pdf")));
    const page = await pdf.getPage(1);
    expect((await page.getAnnotations()).length).toBeGreaterThan(0);
    // A line drawn below a link would set a colour for strokes. The check covers the whole page,
    // so other drawn lines there would fail it as well.
    expect((await page.getOperatorList()).fnArray).not.toContain(library.OPS.setStrokeRGBColor);
  },
);

// Several small documents go through in turn, and each remark is also checked on a file that must
// not have it.
test.skipIf(lacksPrograms("soffice"))(
  "comments and lines in formulas that a PDF does not show are named, as what it shows struck out, and it has no more properties than its title (needs LibreOffice)",
  async () => {
    const { at, run } = desk();
    // A crossed-out 5, a struck-out 2 and an empty frame. Further down, only the 5 is expected to
    // be reported as having lost its line.
    writeFileSync(at("a.md"), "Text $\\cancel{5}+\\sout{2}+\\boxed{}$.");
    writeFileSync(at("c.json"), JSON.stringify([{ on: "Text", text: "Which one?" }]));
    await run(makeWordDocument, "a.md a.docx");
    await run(commentDocument, "a.docx c.json b.docx --author Bo");
    const env = process.env;
    // The file without comments comes first, to show that the remark depends on them.
    expect(await run(convertDocument, "a.docx a.pdf", env)).not.toHaveProperty("commentsLeftOut");
    const { commentsLeftOut, linesLeftOut } = await run(convertDocument, "b.docx b.pdf", env);
    // The author given by `--author` stands in front of the text.
    expect(commentsLeftOut.comments).toEqual(["Bo: Which one?"]);
    expect(linesLeftOut.parts).toEqual(["5"]);
    // Only the title may reach the PDF. The other three are what a sender would hardly want to
    // pass on, such as a margin.
    const typed = { title: "Offer", creator: "Ann", subject: "Li takes 90", keywords: "margin" };
    const sections = [{ children: [new Paragraph("85")] }];
    writeFileSync(at("c.docx"), await Packer.toBuffer(new Document({ ...typed, sections })));
    expect(await run(convertDocument, "c.docx c.pdf", env)).toHaveProperty("title", "Offer");
    // pdf-lib changes some properties as it loads a file, unless it is told not to. This way those
    // of the converter are read.
    const info = await PDFDocument.load(readFileSync(at("c.pdf")), { updateMetadata: false });
    expect([info.getTitle(), info.getAuthor(), info.getSubject(), info.getKeywords()]).toEqual([
      ...["Offer", undefined, undefined, undefined],
    ]);
    writeFileSync(at("d.json"), JSON.stringify({ Text: "Words" }));
    // With `--track` the old word stays in the file as deleted and the new one as inserted, so
    // both would be printed.
    await run(replaceText, "a.docx d.json d.docx --track Bo");
    const { trackedChangesPrinted } = await run(convertDocument, "d.docx d.pdf", env);
    expect(trackedChangesPrinted).toMatchObject({ struckOut: ["Text"], added: ["Words"] });
    expect(trackedChangesPrinted.note).toContain("--final");
    // There is nothing to replace here. The run serves to settle the tracked changes with
    // `--final`, as the remark advises, after which it has to be gone.
    writeFileSync(at("e.json"), "{}");
    await run(replaceText, "d.docx e.json e.docx --final");
    expect(await run(convertDocument, "e.docx e.pdf", env)).not.toHaveProperty("trackedChangesPrinted");
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "each footnote has its own text in a converted file, whatever numbers the notes and comments have (needs LibreOffice)",
  async () => {
    const { at, run } = desk();
    const notes = ["Alpha", "Beta", "Gamma"];
    // The notes are marked by words, and each text names its own, so a mix-up can be seen.
    const text = notes.map((note) => `${note} here.[^${note}]\n\n`).join("");
    writeFileSync(at("a.md"), `${text}${notes.map((note) => `[^${note}]: On ${note}.`).join("\n")}`);
    writeFileSync(at("c.json"), JSON.stringify(notes.map((on) => ({ on, text: "Why?" }))));
    await run(makeWordDocument, "a.md a.docx");
    await run(commentDocument, "a.docx c.json commented.docx --author Bo");
    // The number that each mark in the text gets, in order. In `moved` the first mark points to
    // note 2 and the second to note 1. In `left` there is no third number, so the last mark is
    // removed and one note remains without a mark.
    for (const [name, order] of Object.entries({ moved: [2, 1, 3], left: [2, 3] })) {
      const file = await OfficePackage.open(readFileSync(at("a.docx")), "a.docx");
      const marks = elementsIn(await file.part("word/document.xml"), "footnoteReference");
      for (const [index, mark] of marks.entries())
        if (order[index]) mark.setAttribute("w:id", String(order[index]));
        else remove(mark);
      writeFileSync(at(`${name}.docx`), await file.save());
    }
    const files = ["commented", "moved", "left"];
    await run(convertDocument, files.map((name) => `${name}.docx ${name}.pdf`).join(" "), process.env);
    // Returns the names of the notes in the order in which the page shows their texts. The body
    // says "Alpha here.", without "On", and so is not counted.
    const notesIn = async (name: string) => {
      const { document: pdf } = await openPdf(readFileSync(at(`${name}.pdf`)));
      const { items } = await (await pdf.getPage(1)).getTextContent();
      const words = items.map((item) => ("str" in item ? item.str : "")).join("");
      return Array.from(words.matchAll(/On (\w+)\./g), ([, note]) => note);
    };
    // The order follows the marks and not the numbers: with 2, 1, 3 the text of Beta comes first.
    expect(await Promise.all(files.map(notesIn))).toEqual([
      ["Alpha", "Beta", "Gamma"],
      ["Beta", "Alpha", "Gamma"],
      ["Beta", "Gamma"],
    ]);
    // Another format than PDF is checked too, since there the notes and comments are written out
    // again.
    await run(convertDocument, "commented.docx commented.odt", process.env);
    const odt = await JSZip.loadAsync(readFileSync(at("commented.odt")));
    const xml = (await odt.file("content.xml")?.async("string")) ?? "";
    // In the file's own order, the comment on a word has to come before the footnote behind it,
    // for all three. Mixed-up numbers would exchange the texts.
    expect(xml.match(/On \w+|Why/g)).toEqual(notes.flatMap((note) => ["Why", `On ${note}`]));
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "a chapter that begins on a right-hand page does so in the PDF, too, and letters that each count from page 1 follow each other (needs LibreOffice)",
  async () => {
    const { at, run } = desk();
    // With a start on an odd page, the second text moves from page 2 to page 3 and leaves an empty
    // page before it, which makes 3.
    for (const [type, pages] of [
      [SectionType.ODD_PAGE, 3],
      [SectionType.NEXT_PAGE, 2],
    ] as const) {
      // Both sections begin at page 1. In the second case, two odd numbers follow each other, and
      // this must not bring in an empty page.
      const properties = { type, page: { pageNumbers: { start: 1 } } };
      const sections = ["One", "Two"].map((text) => ({ properties, children: [new Paragraph(text)] }));
      writeFileSync(at("a.docx"), await Packer.toBuffer(new Document({ sections })));
      await run(convertDocument, `a.docx ${pages}.pdf`, process.env);
      expect((await PDFDocument.load(readFileSync(at(`${pages}.pdf`)))).getPageCount()).toBe(pages);
    }
  },
);

// Formulas in fields are put into the raw XML of a Word file, and then come from two .doc files.
// The last part checks formulas that LibreOffice can't draw completely.
test.skipIf(lacksPrograms("soffice"))(
  "the formulas of older files, which are fields, are equations in what is made of them (needs LibreOffice)",
  async () => {
    const { at, run } = desk();
    const mark = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`;
    const code = (text: string) => `<w:r><w:instrText>${text}</w:instrText></w:r>`;
    // A field as Word stores it: a mark for its begin, the code, a mark before the result, and one
    // for its end. The result is left empty, so what the PDF shows has to come from the code.
    const field = (...codes: string[]) =>
      `${mark("begin")}${codes.join("")}${mark("separate")}${mark("end")}`;
    // In order: a code divided among runs with a root as a field within it, a number in a circle,
    // the short form of a field, a fraction without its closing bracket, a sign above others, and
    // a reading above a Chinese name.
    const fields = [
      field(code(" E"), code("Q \\f(71,"), field(code(" EQ \\r(82) ")), code(") ")),
      field(code("eq \\o\\ac(○,3)")),
      '<w:fldSimple w:instr="EQ \\f(64,5)"/>',
      field(code("EQ \\f(93,4")),
      field(code("EQ \\o(=====,\\s\\up7(t))")),
      field(code('EQ \\* jc2 \\* "Font:Arial" \\* hps10 \\o\\ad(\\s\\up 9(zhào),赵)')),
    ];
    writeFileSync(
      at("a.md"),
      "---\ntitle: none\nfooter: none\n---\nThe whole length of the way is HERE metres.",
    );
    await run(makeWordDocument, "a.md a.docx");
    const file = await OfficePackage.open(readFileSync(at("a.docx")), "a.docx");
    const text = await file.text("word/document.xml");
    // Finds the run that holds HERE. The pattern allows no further start of a run in between,
    // since a match from the first run on would take in all the text before it.
    const [, last = ""] = /(<w:r>(?:(?!<w:r>).)*HERE)/s.exec(text) ?? [];
    // Closes the text and run around HERE, puts the fields there with "; " between them, and opens
    // a new run, in which the rest of the sentence goes on.
    const inFields = `</w:t></w:r>${fields.join("<w:r><w:t>; </w:t></w:r>")}<w:r><w:t>`;
    file.write(
      "word/document.xml",
      text.replace(
        last,
        last.replace("HERE", () => inFields),
      ),
    );
    writeFileSync(at("a.docx"), await file.save());
    const left = expect.stringContaining("\\f(93,4. Tell the user");
    const answer = await run(convertDocument, "a.docx a.pdf", process.env);
    // Of the six, the fraction without its bracket is the one that can't be read. Its code stays
    // in the text and is quoted, and nothing else is remarked.
    expect(answer).toEqual({ ok: true, output: at("a.pdf"), formulasToCheck: left });
    // The words stand in the order in which the PDF lists them, which differs from the order of
    // reading where parts are raised or drawn by themselves.
    expect(await wordsOf(readFileSync(at("a.pdf")))).toContain(
      "way is 71 √ 82 ; ; ③ 64 5 ;\\f(93,4; ===== t ; zhào 赵",
    );

    const paper = path.join(import.meta.dirname, "../../../test/documents/old-paper.doc");
    writeFileSync(at("b.doc"), readFileSync(paper));
    // An RTF text under the name of a Word file. `String.raw` keeps both backslashes, which RTF
    // reads as one, so the field's code says \f(71,82).
    writeFileSync(
      at("c.doc"),
      String.raw`{\rtf1\ansi {\field{\*\fldinst { EQ \\f(71,82) }}{\fldrslt {}}} m {\field{\*\fldinst { EQ \\* jc2 \\* hps10 \\o\\ad(\\s\\up 9(above),word)}}{\fldrslt {}}}\par}`,
    );
    await run(convertDocument, "b.doc b.docx c.doc c.docx", process.env);
    // Reads the text of each equation. A fraction has no sign between its parts there, so 71 over
    // 82 gives "7182".
    const made = ["b.docx", "c.docx"].map(async (name) => {
      const part = await (await OfficePackage.open(readFileSync(at(name)), name)).part("word/document.xml");
      return elementsIn(part, "oMath").map(({ textContent }) => textContent);
    });
    // Only the fraction of c.doc becomes an equation. The word with a reading above it is no
    // formula and is missing from this list.
    expect(await Promise.all(made)).toEqual([["12", "327"], ["7182"]]);
    writeFileSync(at("d.md"), "So $a/=b$, but $a==b$ and $a<=b$.");
    await run(makeWordDocument, "d.md d.docx");
    const { toCheck } = await run(convertDocument, "c.doc c.pdf d.docx d.pdf", process.env);
    expect(await wordsOf(readFileSync(at("c.pdf")))).toMatch(/71.*82.*a b o v e word/);
    const broken = { pages: [1], note: expect.stringContaining("tell the user") };
    // The list has one entry, so c.pdf gets no remark although it was converted in the same run.
    expect(toCheck).toEqual([{ output: at("d.pdf"), brokenFormulas: broken }]);
    // LibreOffice draws this sign where a formula lacks a part. One is expected for the three
    // formulas, so the other two must be whole.
    expect((await wordsOf(readFileSync(at("d.pdf")))).match(/¿/g)).toHaveLength(1);
  },
);

/**
 * The words of the first page with single spaces between the pieces that the PDF lists. A word
 * drawn letter by letter therefore comes out as "a b o v e".
 */
async function wordsOf(pdf: Buffer): Promise<string> {
  const { items } = await (await (await openPdf(pdf)).document.getPage(1)).getTextContent();
  const words = items.flatMap((item) => ("str" in item ? [item.str] : [])).join(" ");
  return words.replace(/\s+/g, " ");
}

test.skipIf(lacksPrograms("soffice"))(
  "programs that want the old formats get them, but no workbook that would lose rows (needs LibreOffice)",
  async () => {
    const { at, run } = desk();
    writeFileSync(at("a.md"), "Notice to all.");
    await run(makeWordDocument, "a.md a.docx");
    writeFileSync(at("a.csv"), "Sum\n1200");
    for (const line of ["a.docx b.doc", "a.csv b.xls"])
      expect(await run(convertDocument, line, process.env)).toMatchObject({ ok: true });
    // The old workbook is turned back into a new one, as ExcelJS does not read .xls. The figure
    // has to be a number still.
    await run(convertDocument, "b.xls c.xlsx", process.env);
    const [sheet] = (await new ExcelJS.Workbook().xlsx.readFile(at("c.xlsx"))).worksheets;
    expect(sheet?.getCell("A2").value).toBe(1200);
    // The first four bytes are the same for both, as the old formats of Word and Excel share one
    // kind of container. A newer file under an old name would begin otherwise.
    const kinds = ["b.doc", "b.xls"].map((name) => readFileSync(at(name)).toString("hex", 0, 4));
    expect(kinds).toEqual(["d0cf11e0", "d0cf11e0"]);
    // With its heading the file has 65,537 rows, one more than an .xls sheet can hold. It has to
    // be refused and not cut off.
    writeFileSync(at("long.csv"), `Sum\n${"7\n".repeat(65_536)}`);
    const refused = { ok: false, error: "TOO_LARGE", message: expect.stringContaining("65536 rows") };
    expect(await run(convertDocument, "long.csv long.xls", process.env)).toMatchObject(refused);
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "a web page or a table of text that a system exports as .xls keeps each digit of its codes (needs LibreOffice)",
  async () => {
    const { at, run } = desk();
    // Each of these changes if it is read as a number: 18 digits are more than one can hold
    // exactly, leading zeros and the plus are lost, and 2E10 becomes 20000000000.
    const codes = ["330106198507057135", "00000105", "+8613800001234", "2E10"];
    // The style marks the cell as text, as Excel writes it. The line break, the bold and the hard
    // space around a code must not end up in the cell.
    const cells = codes
      .map((code) => `<td style='mso-number-format:"\\@"'>\n<b>${code}</b>&nbsp;</td>`)
      .join("");
    // The bytes of the name 张三 in the encoding that the page declares. They are kept as bytes,
    // since writing them as a string would turn them into UTF-8.
    const name = Buffer.from("d5c5c8fd", "hex");
    // The last cell is left open, so that the name can follow as raw bytes.
    const page = `<html><meta charset="gb2312"><table><tr>${cells}<td class="n">12</td><td>`;
    writeFileSync(at("page.xls"), Buffer.concat([Buffer.from(page), name, Buffer.from("</table>")]));
    // The same codes with tabs between them, and without a style or an encoding to go by. The line
    // of headings puts them in row 2.
    const lines = `${["Id", "Card", "Phone", "Room", "Loans", "Name"].join("\t")}\n${codes.join("\t")}\t12\t`;
    writeFileSync(at("lines.xls"), Buffer.concat([Buffer.from(lines), name]));
    for (const [file, row] of [
      ["page", 1],
      ["lines", 2],
    ] as const) {
      await run(convertDocument, `${file}.xls ${file}.xlsx`, process.env);
      const [sheet] = (await new ExcelJS.Workbook().xlsx.readFile(at(`${file}.xlsx`))).worksheets;
      // ExcelJS counts cells from 1, so the first place of the list is empty. The 12 has to be a
      // number, unlike the codes beside it.
      expect(sheet?.getRow(row).values).toEqual([undefined, ...codes, 12, "张三"]);
    }
    await run(convertDocument, "page.xls page.pdf", process.env);
    expect(await wordsOf(readFileSync(at("page.pdf")))).toContain(codes.slice(0, 2).join(" "));
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "a PDF holds nothing of what was cropped away from a picture, and all of it where it stands whole (needs LibreOffice)",
  async () => {
    const { at, run } = desk();
    const data = await sharp({ create: { width: 80, height: 40, channels: 3, background: "green" } })
      .jpeg()
      .toBuffer();
    const picture = () => new ImageRun({ type: "jpg", data, transformation: { width: 80, height: 40 } });
    // Builds a Word file that shows the same photo `count` times and crops its first appearance.
    const make = async (name: string, count: number) => {
      const children = Array.from({ length: count }, () => new Paragraph({ children: [picture()] }));
      const file = await JSZip.loadAsync(await Packer.toBuffer(new Document({ sections: [{ children }] })));
      const text = (await file.file("word/document.xml")?.async("string")) ?? "";
      // `replace` with a string changes the first match alone, so in twice.docx the second picture
      // stays whole. The values are thousandths of a percent: a quarter is cut from each side,
      // which leaves 40 of 80 pixels.
      file.file("word/document.xml", text.replace("<a:srcRect/>", '<a:srcRect l="25000" r="25000"/>'));
      writeFileSync(at(name), await file.generateAsync({ type: "uint8array" }));
    };
    await make("once.docx", 1);
    await make("twice.docx", 2);
    await run(convertDocument, "once.docx once.pdf twice.docx twice.pdf", process.env);
    const widths = ["once.pdf", "twice.pdf"].map(async (name) => {
      const photos = photosIn(await PDFDocument.load(readFileSync(at(name))));
      return await Promise.all(photos.map(async ({ jpeg }) => (await sharp(jpeg).metadata()).width));
    });
    // Once cropped, the PDF may hold no more than the 40 pixels. Where the picture also stands
    // whole, the one of 80 has to be there as well, in whatever order.
    expect(await Promise.all(widths)).toEqual([[40], expect.arrayContaining([40, 80])]);
  },
);

// No environment is passed on, so the refusal has to come before another program is looked for.
test("whoever wants to change a PDF's text is told to write it anew, and what that would lack", async () => {
  const { at, run } = desk();
  writeFileSync(at("a.md"), "# Festival\n\nEntry is **free** today.\n\nCome.");
  await run(makePdf, "a.md a.pdf");
  // The answer gives the bold passage with its marks, so that whoever writes the text anew can
  // keep what plain text would lose.
  const refused = { error: "WRONG_FORMAT", bold: ["Entry is **free** today."] };
  expect(await run(convertDocument, "a.pdf a.docx")).toMatchObject(refused);
  // The command that replaces text refuses a PDF in the same way, even before it is told what to
  // replace.
  expect(await run(replaceText, "a.pdf")).toMatchObject(refused);
});

test("a workbook made of a CSV file shows what that says, whatever its encoding, and sums count with its figures", async () => {
  const { at, run } = desk();
  /** Each column as it is written, and what its cells then hold. */
  const columns: [
    header: string,
    ...cells: (readonly [written: string, value: unknown, format?: string])[],
  ][] = [
    ["订单号", ["202701001234567890", "202701001234567890", "@"], ["12", "12", "@"]],
    ["邮编", ["007", "007", "@"], ['="0815"', "0815", "@"]],
    ["电话", ["+4930123456", "+4930123456", "@"], ["138", "138", "@"]],
    ["姓名", ["欧阳娜娜", "欧阳娜娜"], ["=1+2", "=1+2"]],
    ["型号", ["2E10", "2E10"], ["3F2", "3F2"]],
    ["金额", ["1,200.50", 1200.5, "#,##0.00"], ["-0.50", -0.5, "0.00"]],
    ["Preis", ["1.234,5", 1234.5, "#,##0.0"], ["7,25", 7.25, "0.00"]],
    ["变化", ["+3", 3, "+0;-0;0"], ["12.5%", 0.125, "0.0%"]],
    ["结果", ["1e-05", 0.00001, "0E+00"], ["0.30000000000000004", 0.30000000000000004, "General"]],
    ["日期", ["2026/11/3", new Date("2026-11-03"), "yyyy/mm/d"], ["0000/00/00", "0000/00/00"]],
    ["Datum", ["3.2.2026", new Date("2026-02-03"), "d.m.yyyy"], ["", null]],
    ["US", ["12/25/2026", new Date("2026-12-25"), "mm/dd/yyyy"], ["01/02/2026", new Date("2026-01-02")]],
    ["Konto", ["0012345678", "0012345678"], ["19.90", 19.9, "0.00"]],
    ["Either", ["01/02/2026", "01/02/2026"], ["03/04/2026", "03/04/2026"]],
  ];
  // Puts cells with a comma or a quote into quotes, except those like ="0815", which Excel writes
  // to keep zeros. Quotes within a cell are not doubled, so a new sample may have them in that
  // form alone.
  const quoted = (text: string) => (/[,"]/.test(text) && !text.startsWith("=") ? `"${text}"` : text);
  // Row 0 has the headings, and rows 1 and 2 have the first and second sample of each column.
  const rows = [0, 1, 2].map((row) =>
    columns
      .map((column) => quoted(row === 0 ? column[0] : String((column[row] as readonly unknown[])[0])))
      .join(","),
  );
  const utf8 = Buffer.from(rows.join("\r\n"));
  writeFileSync(at("utf8.csv"), utf8);
  // The same text with a byte order mark in front. The mark must not become part of the first
  // heading.
  writeFileSync(at("marked.csv"), Buffer.concat([Buffer.from("\ufeff"), utf8]));
  for (const name of ["utf8", "marked"]) {
    // No other program is asked, so it works without one.
    const answer = await run(convertDocument, `${name}.csv ${name}.xlsx`);
    expect(answer).toMatchObject({ ok: true, datesAsText: { columns: ["N"] } });
    // The sheet is named after the file, so it is looked up by that name.
    const sheet = (await new ExcelJS.Workbook().xlsx.readFile(at(`${name}.xlsx`))).getWorksheet(name);
    for (const [index, [header, ...cells]] of columns.entries()) {
      const column = sheet?.getColumn(index + 1);
      // The first place is skipped, as ExcelJS counts from 1. An empty sample is left out on both
      // sides, since the list of a column ends with its last filled cell.
      expect(column?.values.slice(1), header).toEqual([header, ...cells.flatMap(([, value]) => value ?? [])]);
      // Samples without a format are checked by their value alone. A cell without one of its own
      // counts as General.
      for (const [row, [written, , format]] of cells.entries())
        if (format) expect(sheet?.getCell(row + 2, index + 1).numFmt ?? "General", written).toBe(format);
    }
    // A Chinese sign takes the room of two.
    expect(sheet?.getColumn(4).width).toBeGreaterThan(9);
  }
  // As Excel writes it in China.
  const gbk = "\xd0\xd5\xc3\xfb,\xd3\xca\xb1\xe0\n\xd5\xc5\xce\xb0\xc3\xf7,007";
  // Written as latin1, each character of the string becomes one byte, which gives exactly the
  // bytes noted above.
  writeFileSync(at("gbk.csv"), gbk, "latin1");
  await run(convertDocument, "gbk.csv gbk.xlsx");
  const [sheet] = (await new ExcelJS.Workbook().xlsx.readFile(at("gbk.xlsx"))).worksheets;
  expect([1, 2].map((row) => sheet?.getRow(row).values)).toEqual([
    [undefined, "姓名", "邮编"],
    [undefined, "张伟明", "007"],
  ]);
});

// Each column has one sample, so the file is a line of headings and a line of values. Whatever
// can't be read with certainty has to stay text.
test("times of a CSV file with AM and PM are times in any language, and days in other writings are told", async () => {
  const { at, run } = desk();
  // ExcelJS takes and gives dates as UTC, so the Z keeps the time zone of the machine out of the
  // comparison.
  const moment = (time: string) => new Date(`2026-10-31T${time}Z`);
  // The hour 12 is the difficult one: 12:05:09 am is 00:05:09, while half past twelve with the
  // Arabic sign for the afternoon stays 12:30. A time without a day gets 1899-12-30, the day from
  // which Excel counts.
  const columns: [header: string, written: string, value: unknown, format?: string][] = [
    ["US", "10/31/2026 02:00 PM", moment("14:00"), "mm/dd/yyyy hh:mm AM/PM"],
    ["UK", "31/10/2026 12:05:09 am", moment("00:05:09"), "dd/mm/yyyy hh:mm:ss AM/PM"],
    ["中国", "2026/10/31 下午2:30", moment("14:30"), "yyyy/mm/dd hh:mm"],
    ["جدة", "٣١/١٠/٢٠٢٦ ١٢:٣٠ م", moment("12:30")],
    ["Clock", "9:15 p.m.", new Date("1899-12-30T21:15Z"), "h:mm AM/PM"],
    ["Named", "Sat 31 Oct 2026 2:00 PM", "Sat 31 Oct 2026 2:00 PM"],
    ["UTC", "2026-10-31T14:00:00Z", "2026-10-31T14:00:00Z"],
    ["Short", "31.10.26", "31.10.26"],
    ["Ratio", "16:9 in", "16:9 in"],
    ["Room", "B 12-10", "B 12-10"],
  ];
  // The first two places of an entry are its heading and its text, so `row` serves as the index of
  // both.
  writeFileSync(at("a.csv"), [0, 1].map((row) => columns.map((one) => one[row]).join()).join("\n"));
  const answer = await run(convertDocument, "a.csv a.xlsx");
  // The sixth to eighth columns look like dates and are told. The ratio and the room look similar,
  // but must not be.
  expect(answer).toMatchObject({ ok: true, datesNotRead: { columns: ["F", "G", "H"] } });
  const [sheet] = (await new ExcelJS.Workbook().xlsx.readFile(at("a.xlsx"))).worksheets;
  for (const [index, [header, , value, format]] of columns.entries()) {
    const cell = sheet?.getCell(2, index + 1);
    expect(cell?.value, header).toEqual(value);
    if (format) expect(cell?.numFmt, header).toBe(format);
  }
});

test("amounts of a CSV file are numbers that show their currency, and what may be a name stays as it is and is told", async () => {
  const { at, run } = desk();
  // One list for each column, with three samples from the top down. The order decides the letters
  // that the answer names below.
  const columns: [...cells: (readonly [written: string, value: unknown, format?: string])[]][] = [
    [
      ["£27,400.00", 27400, '"£"#,##0.00'],
      ["-£5", -5, '"£"0'],
      ["(£5.00)", -5, '"£"0.00;("£"0.00)'],
    ],
    [
      ["1.200,50 €", 1200.5, '#,##0.00" €"'],
      ["-3 €", -3, '0" €"'],
      ["7,25 €", 7.25, '0.00" €"'],
    ],
    [
      ["1 200 kr", 1200, '#,##0" kr"'],
      ["950 kr", 950, '0" kr"'],
      ["0", 0],
    ],
    [
      ["CHF 1'200.50", 1200.5, '"CHF "#,##0.00'],
      ["CHF 20", 20, '"CHF "0'],
      ["CHF -20", -20, '"CHF "0;"CHF "-0'],
    ],
    [
      ["¥980", 980, '"¥"0'],
      ["+¥20", 20, '+"¥"0;-"¥"0;"¥"0'],
      ["free", "free"],
    ],
    [
      ["12.5 %", 0.125, "0.0 %"],
      ["3 %", 0.03, "0 %"],
      ["", undefined],
    ],
    [
      ["Room 12", "Room 12"],
      ["Room 014", "Room 014"],
      ["Room 3", "Room 3"],
    ],
    [
      ["$5", "$5"],
      ["€6", "€6"],
      ["$7", "$7"],
    ],
    [
      ["INV-1200", "INV-1200"],
      ["INV-1201", "INV-1201"],
      ["INV-1202", "INV-1202"],
    ],
    [
      ["Tel 555 123 456", "Tel 555 123 456"],
      ["Anna", "Anna"],
      ["Floor 3", "Floor 3"],
    ],
    // Without a sign, the same word beside each figure of the column is its unit.
    [
      ["CHF 20", 20, '"CHF "0'],
      ["CHF 35.50", 35.5, '"CHF "0.00'],
      ["CHF -3", -3, '"CHF "0;"CHF "-0'],
    ],
    [
      ["20元", 20, '0"元"'],
      ["5元", 5, '0"元"'],
      ["", undefined],
    ],
    [
      ["٢٠ ريال", 20, '0" ريال"'],
      ["٥ ريال", 5, '0" ريال"'],
      ["٧ ريال", 7, '0" ريال"'],
    ],
    [
      ["K1001", "K1001"],
      ["K1002", "K1002"],
      ["K1003", "K1003"],
    ],
    [
      ["5a", "5a"],
      ["5a", "5a"],
      ["5a", "5a"],
    ],
  ];
  // Tabs divide the cells, because many of the amounts have commas of their own.
  const rows = [0, 1, 2].map((row) => columns.map((column) => column[row]?.[0]).join("\t"));
  writeFileSync(
    at("pay.tsv"),
    [columns.map((_, index) => `Pay ${2020 + index}`).join("\t"), ...rows].join("\n"),
  );
  const note = expect.stringContaining("set_cells.cjs");
  expect(await run(convertDocument, "pay.tsv pay.xlsx")).toMatchObject({
    ok: true,
    amountsAsText: { columns: ["G", "H", "N", "O"], note },
    unitsInFormat: { columns: ["K", "L", "M"], note },
  });
  const [sheet] = (await new ExcelJS.Workbook().xlsx.readFile(at("pay.xlsx"))).worksheets;
  for (const [index, column] of columns.entries())
    for (const [row, [written, value, format]] of column.entries()) {
      const cell = sheet?.getCell(row + 2, index + 1);
      // An empty cell is null in ExcelJS, while the samples have undefined, so both are made the
      // same.
      expect(cell?.value ?? undefined, written).toBe(value);
      if (format) expect(cell?.numFmt, written).toBe(format);
    }
});

// "1.200" can mean 1200 or 1.2. The cases vary the other columns, which show how the file writes
// its decimals, and give what is read and which remark, if any, has to come with it.
test.each<{ what: string; stock?: string[]; others: string[]; read: unknown[]; told?: string }>([
  { what: "beside whole numbers", others: ["x"], read: [1200, 35, 1050, 12], told: "pointsBetweenThousands" },
  { what: "beside a decimal comma", others: ["4,90"], read: [1200, 35, 1050, 12] },
  {
    what: "beside decimal points",
    others: ["4.90"],
    read: ["1.200", 35, "1.050", 12],
    told: "amountsAsText",
  },
  {
    what: "that may be decimal",
    stock: ["1.234", "35"],
    others: ["x"],
    read: ["1.234", 35],
    told: "amountsAsText",
  },
  {
    what: "in both ways elsewhere",
    others: ["4,90", "$3.50"],
    read: [1200, 35, 1050, 12],
    told: "pointsBetweenThousands",
  },
  {
    what: "or a minus behind an amount",
    stock: ["3,00- €", "-5,00 €"],
    others: ["x"],
    read: ["3,00- €", -5],
    told: "amountsAsText",
  },
])("a point of a CSV file $what is read as its columns tell, and the model hears of a doubt", async (one) => {
  // Cases without figures of their own share this column, in which two of the four are in doubt.
  const { stock = ["1.200", "35", "1.050", "12"], others, read, told } = one;
  const { at, run } = desk();
  // The other columns repeat one sample in each row. Cells are divided by semicolons, so that a
  // decimal comma can stand in them.
  const rows = [["Stock", ...others.map(() => "Other")], ...stock.map((figure) => [figure, ...others])];
  writeFileSync(at("a.csv"), rows.map((row) => row.join(";")).join("\n"));
  const answer = await run(convertDocument, "a.csv a.xlsx");
  // Picks out the remarks by their `note`, whatever they are called, so that an unexpected one
  // fails the test too.
  const notes = Object.entries(answer).filter(([, value]) => (value as { note?: string }).note);
  // One remark about the first column is due, or none where the other columns settle the question.
  expect(notes.map(([name, value]) => [name, (value as { columns: string[] }).columns])).toEqual(
    told ? [[told, ["A"]]] : [],
  );
  const [sheet] = (await new ExcelJS.Workbook().xlsx.readFile(at("a.xlsx"))).worksheets;
  expect(read.map((_, index) => sheet?.getCell(index + 2, 1).value)).toEqual(read);
});

test.skipIf(lacksPrograms("soffice"))(
  "a figure keeps its pixels in the PDF, and that of a large document is told to lose some (needs LibreOffice)",
  async () => {
    const { at, run } = desk();
    // 2000 pixels at a width of 8.4 cm, which is 3.31 inches, are about 605 for an inch, and so
    // well above 300.
    const figure = sharp({ create: { width: 2000, height: 1000, channels: 3, background: "teal" } });
    await figure.png().toFile(at("figure.png"));
    writeFileSync(at("a.md"), '<img src="figure.png" width="8.4cm">');
    await run(makeWordDocument, "a.md a.docx");
    const large = await JSZip.loadAsync(readFileSync(at("a.docx")));
    // Random bytes can't be compressed, so the file really grows by 21 MiB. The text does not use
    // this part.
    large.file("word/media/unused.bin", randomBytes(21 * 2 ** 20));
    writeFileSync(at("large.docx"), await large.generateAsync({ type: "nodebuffer" }));
    // Takes the first width that the PDF states, which works as the document has a single picture.
    // Read as latin1, no byte is lost.
    const widthOf = (name: string) => /\/Width (\d+)/.exec(readFileSync(at(name), "latin1"))?.[1];
    expect(await run(convertDocument, "a.docx a.pdf", process.env)).not.toHaveProperty("pagesToCheck");
    expect(widthOf("a.pdf")).toBe("2000");
    expect(await run(convertDocument, "large.docx large.pdf", process.env)).toMatchObject({
      pagesToCheck: expect.stringContaining("at most 300 dpi"),
    });
    // At 300 dots for an inch, 3.31 inches keep about 992 pixels.
    expect(Number(widthOf("large.pdf"))).toBeLessThan(1000);
  },
);

test.skipIf(lacksPrograms("soffice"))(
  "a PDF that has another typeface than the one chosen for its text says so (needs LibreOffice)",
  async () => {
    const { at, run } = desk();
    writeFileSync(at("a.md"), "---\nfont: Quillon Roman\n---\nIt was late.");
    writeFileSync(at("b.md"), "It was late.");
    // The second file has the same text without a chosen typeface and serves as the comparison.
    for (const name of ["a", "b"]) await run(makeWordDocument, `${name}.md ${name}.docx`);
    const { toCheck } = await run(convertDocument, "a.docx a.pdf b.docx b.pdf", process.env);
    // Both are converted in one run, and the list must have one entry, so the file that chose
    // nothing gets no remark.
    expect(toCheck).toEqual([
      expect.objectContaining({ typefaceToCheck: expect.stringContaining("lacks Quillon Roman") }),
    ]);
  },
);
