/*
 * Writes small mails to a scratch folder, runs the document converter on them and reads back the
 * PDF or Word file it made. The PDF tests share one helper, which hands back the converter's JSON
 * answer, the page's text in two readings and the open page, so a test can check words, order,
 * fonts, links or painted pixels. The mails are built as raw MIME strings, so boundaries and blank
 * lines in them matter. Tests whose outside program is absent are skipped.
 */
import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import sharp from "sharp";
import { expect, test, vi } from "vitest";
import { extractorScriptPath } from "../../src/main/config/index.ts";
import { lacksPrograms, runCommand, scratchFolder } from "../../src/skill-scripts/base/testing/index.ts";
import { convertDocument } from "../../src/skill-scripts/office/convert-document.ts";
import { OfficePackage } from "../../src/skill-scripts/office/office-package.ts";
import { openPdf } from "../../src/skill-scripts/office/pdf/shown-pages.ts";

/**
 * The last part holds just the letters PNG, so it can't be decoded as a picture and has to be
 * reported by its file name. The text carries Markdown and HTML marks and a control character,
 * which must come out as plain words and not as a heading, a quote or a tag.
 */
const MAIL = `From: Peter Denholm <peter@denholm.example>
To: Grace Okafor <grace@okafor.example>
Date: Wed, 1 Apr 2026 12:14:00 +0000
Subject: Damp in the cellar
MIME-Version: 1.0
Content-Type: multipart/related; boundary=b

--b
Content-Type: text/plain

Dear Mrs Okafor,

> Is it dry?

# 1 & <2> are mine\u0007, | 3 is yours.
--b
Content-Type: application/pdf
Content-Disposition: attachment; filename="Survey.pdf"

%PDF
--b
Content-Type: image/png
Content-ID: <wall>
Content-Disposition: inline; filename="wall.png"

PNG
--b--
`;

/** Text and pictures of its first page, in their order. */
async function printed(mail: string, language = "en") {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.eml"), mail);
  const env = {
    ...process.env,
    TOVIX_EXTRACT_SCRIPT: extractorScriptPath(),
    TOVIX_SHELL_BROWSER: "/usr/bin/chromium",
    TOVIX_LOCALE: language,
  };
  const { stdout } = await runCommand(convertDocument, { cwd, args: ["a.eml", "a.pdf"], env });
  const { document, library, paint } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
  const page = await document.getPage(1);
  // The two arrays run in parallel: the arguments of the operator at an index stand at the same
  // index in argsArray. Text content has no pictures in it, so only this list tells where a
  // picture is painted between words.
  const { fnArray, argsArray } = await page.getOperatorList();
  const { items } = await page.getTextContent();
  const text = items.map((item) => ("str" in item ? item.str + (item.hasEOL ? "\n" : "") : "")).join("");
  const shown = fnArray.map((code, index) => {
    // For a painted picture the arguments are its name, then its width and height in pixels; for
    // shown text the first argument is a list of glyphs.
    const [first, width, height] = argsArray[index] ?? [];
    if (code === library.OPS.paintImageXObject) return `\n${width} x ${height}\n`;
    if (code === library.OPS.endText) return "\n";
    if (code !== library.OPS.showText) return "";
    // The list also holds plain numbers for spacing between glyphs. They have no unicode, so they
    // add nothing.
    return first.map((glyph: { unicode?: string }) => glyph.unicode ?? "").join("");
  });
  // Folds each run of white space into one space and drops empty lines, so the tests don't depend
  // on gaps in the layout.
  const linesOf = (text: string) =>
    text
      .split("\n")
      .map((line) => line.replace(/\s+/g, " ").trim())
      .filter(Boolean);
  return {
    answer: JSON.parse(stdout),
    lines: linesOf(text),
    shown: linesOf(shown.join("")),
    page,
    library,
    paint,
  };
}

test.skipIf(lacksPrograms("chromium"))(
  "a letter that was photographed on its side is printed upright, in the proportions of its paper (needs Chromium)",
  async () => {
    const lines = Array.from(
      { length: 8 },
      (_, index) =>
        `<text x="80" y="${200 + 90 * index}">${index + 1}. The tenant pays the rent in time</text>`,
    );
    const letter = `<svg width="900" height="1200" font-size="36" font-family="DejaVu Sans"><rect width="900" height="1200" fill="#ddd"/>${lines.join("")}</svg>`;
    const drawn = await sharp(Buffer.from(letter)).png().toBuffer();
    // The turn makes the 900 x 1200 letter a picture of 1200 x 900 pixels, and the mail asks for
    // 400 x 300 to match. Upright paper therefore has to come from the converter.
    const photo = await sharp(drawn).rotate(90).jpeg().toBuffer();
    vi.stubEnv("TOVIX_EXTRACT_SCRIPT", extractorScriptPath());
    const { page, paint } = await printed(`From: a@b.test
MIME-Version: 1.0
Content-Type: multipart/related; boundary=b

--b
Content-Type: text/html

<p>Found today:</p><img src="cid:letter" width="400" height="300">
--b
Content-Type: image/jpeg
Content-ID: <letter>
Content-Disposition: inline; filename="letter.jpg"
Content-Transfer-Encoding: base64

${photo.toString("base64")}
--b--
`);
    const { context, width, height } = await paint(page, 1);
    const [across, down] = [Math.floor(width), Math.floor(height)];
    // Four bytes stand for each pixel, so the red value of pixel number place is at 4 * place.
    const { data } = context.getImageData(0, 0, across, down);
    // Keeps the pixels whose red is 218 to 224, near the paper's 0xdd (221), since JPEG shifts a
    // flat colour a little.
    const places = Array.from({ length: across * down }, (_, place) => place).filter(
      (place) => Math.abs((data[4 * place] ?? 0) - 0xdd) < 4,
    );
    // Counts the columns and rows that hold more than 50 paper pixels, so stray grey ones, such as
    // the soft edges of letters, don't widen the paper. With a page 600 pixels across, place 1250
    // is column 50 of row 2.
    const [columns, rows] = [
      places.map((place) => place % across),
      places.map((place) => Math.floor(place / across)),
    ].map(
      (all) => [...new Set(all)].filter((one) => all.filter((other) => other === one).length > 50).length,
    );
    // Upright paper is 1200 / 900, about 1.33; left on its side it would give 0.75. One digit of
    // precision allows a difference below 0.05.
    expect((rows ?? 0) / (columns ?? 0)).toBeCloseTo(4 / 3, 1);
  },
);

test.skipIf(lacksPrograms("chromium"))(
  "a mail becomes a page as a mail program prints it, and pictures that can't be read are told (needs Chromium)",
  async () => {
    const { answer, lines } = await printed(MAIL);
    expect(answer.picturesLeftOut.files).toEqual(["wall.png"]);
    // The hour is left open because it depends on the time zone of the machine. The control
    // character shows up as a space before the comma.
    expect(lines).toEqual([
      "From Peter Denholm <peter@denholm.example>",
      "To Grace Okafor <grace@okafor.example>",
      expect.stringMatching(/^Date Wednesday,? 1 April 2026 at \d\d:14$/),
      "Subject Damp in the cellar",
      "Attachments Survey.pdf",
      "Dear Mrs Okafor,",
      "> Is it dry?",
      "# 1 & <2> are mine , | 3 is yours.",
      "[wall.png]",
    ]);
    // Text read from a PDF can hold look-alike code points for Chinese characters; NFKC folds them
    // into the usual ones before the match.
    expect((await printed(MAIL, "zh-CN")).lines.join("\n").normalize("NFKC")).toMatch(/日期\s*2026/);
  },
);

test.skipIf(lacksPrograms("chromium"))(
  "a formatted mail keeps bold words, links and the lines of its tables, loads nothing, and runs no script (needs Chromium)",
  async () => {
    // Collects the path of each request that reaches the local server. Every remote address in the
    // mail points there, so an empty list shows that nothing was loaded.
    const asked: string[] = [];
    const server = createServer(({ url = "" }, response) => {
      asked.push(url);
      response.end();
    }).listen(0, "127.0.0.1");
    // Port 0 lets the system choose a free port, which is known only once the server listens.
    await once(server, "listening");
    const { port } = server.address() as AddressInfo;
    const remote = `http://127.0.0.1:${port}`;
    // Outlook gives each mail a kind of page of its own.
    const html = `<html><head><meta http-equiv="refresh" content="0;url=${remote}/page"><link rel="stylesheet" href="${remote}/link">
<style>@import url("${remote}/import"); @page W { size: 9in 9in } div.W { page: W; background: url(${remote}/ground) }</style></head>
<body onload="document.body.append('ran')"><script>document.write("ran")</script><div class="W"><p>It is <b>final</b>: <a href="https://a.example/terms">terms</a></p>
<table border="1" style="border-collapse: collapse"><tr><td>Rent</td>${"<td nowrap>1.200 € each month</td>".repeat(9)}</tr></table>
<img src="${remote}/logo" alt="Denholm"><img src="${remote}/seen" width="1" height="1"><iframe src="${remote}/frame"></iframe>
<img src="x" onerror="document.body.append('ran')"></div></body></html>`;
    const head = "From: a@b.test\nMIME-Version: 1.0\nContent-Type: text/html; charset=utf-8\n\n";
    const { answer, lines, page, library } = await printed(head + html);
    server.close();
    // The word "ran" would turn up in the lines if a script or handler had worked. The logo leaves
    // its alt text, while the picture of one pixel leaves no line.
    expect([asked, lines]).toEqual([
      [],
      ["From a@b.test", "It is final: terms", `Rent${" 1.200 € each month".repeat(9)}`, "Denholm"],
    ]);
    expect(answer.picturesNotLoaded).toContain("lacks 1 of");
    const { items } = await page.getTextContent();
    // The fifth number of an item's transform is its left edge, so adding the width gives its
    // right edge. The nine cells can't wrap, so the table has to be fitted to the page or this
    // runs past it.
    const ends = items.map((item) => ("str" in item ? item.transform[4] + item.width : 0));
    expect(Math.max(...ends)).toBeLessThan(page.view[2] ?? 0);
    const typefaceOf = (text: string) =>
      items.flatMap((item) => ("str" in item && item.str.includes(text) ? item.fontName : []))[0];
    // Bold words use another font in the PDF, so a differing font name shows that the bold was
    // kept.
    expect(typefaceOf("final")).not.toBe(typefaceOf("Rent"));
    // The array must match in length too, so the link is the page's one annotation.
    expect(await page.getAnnotations()).toMatchObject([{ url: "https://a.example/terms" }]);
    const { fnArray } = await page.getOperatorList();
    // Table borders are drawn as paths.
    expect(fnArray.filter((code) => code === library.OPS.constructPath).length).toBeGreaterThan(4);
  },
);

test.skipIf(lacksPrograms("soffice"))("a mail's words become a Word file (needs LibreOffice)", async () => {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.eml"), MAIL);
  const env = { ...process.env, TOVIX_EXTRACT_SCRIPT: extractorScriptPath() };
  await runCommand(convertDocument, { cwd, args: ["a.eml", "a.docx"], env });
  const file = await OfficePackage.open(readFileSync(path.join(cwd, "a.docx")), "a.docx");
  // The s flag lets the dots cross line breaks and the XML between the words, so only the order
  // counts.
  expect(await file.text("word/document.xml")).toMatch(
    /Damp in the cellar.*Dear Mrs Okafor,.*\[wall\.png\]/s,
  );
});

const [PLAIN, HTML] = ["Content-Type: text/plain\n\n", "Content-Type: text/html\n\n"];

/**
 * The kind doubles as the boundary, so containers may be nested only if their kinds differ.
 * partsOf("mixed", "A") gives the header, a blank line, then --mixed, A and --mixed--.
 */
const partsOf = (kind: string, ...parts: string[]) =>
  `Content-Type: multipart/${kind}; boundary=${kind}\n\n${parts.map((part) => `--${kind}\n${part}\n`).join("")}--${kind}--\n`;

/**
 * The height tells the pictures apart: photo("a", 30) is 40 x 30, is named IMG_30.jpeg and answers
 * to cid:a.
 */
async function photo(id: string, height: number): Promise<string> {
  const picture = await sharp({ create: { width: 40, height, channels: 3, background: "green" } })
    .jpeg()
    .toBuffer();
  return `Content-Type: image/jpeg
Content-ID: <${id}>
Content-Disposition: inline; filename="IMG_${height}.jpeg"
Content-Transfer-Encoding: base64

${picture.toString("base64")}`;
}

const IN_PLACES = ["Bedroom:", "40 x 30", "Radiator:", "40 x 20", "Bye"];

// Each row gives the words for the title, a function that builds the mail from two picture parts,
// and the lines expected after the header. Lists are compared whole, so a picture or sentence
// printed twice fails as well. In the last row the HTML lacks the letter's words, so they have to
// be taken from the plain text.
test.skipIf(lacksPrograms("chromium")).each([
  [
    "in its HTML, while its text names them",
    (one: string, other: string) =>
      partsOf(
        "alternative",
        `${PLAIN}Bedroom:\n[IMG_30.jpeg]\nRadiator:\n[IMG_20.jpeg]\nBye`,
        partsOf(
          "related",
          `${HTML}<p>Bedroom:</p><img src="cid:a"><p>Radiator:</p><img src="cid:b"><p>Bye</p>`,
          one,
          other,
        ),
      ),
    IN_PLACES,
  ],
  [
    "between pieces of text",
    (one: string, other: string) =>
      partsOf("mixed", `${PLAIN}Bedroom:`, one, `${PLAIN}Radiator:`, other, `${PLAIN}Bye`),
    IN_PLACES,
  ],
  [
    "between pieces of HTML",
    (one: string, other: string) =>
      partsOf(
        "alternative",
        `${PLAIN}Bedroom:\n\nRadiator:\n\nBye`,
        partsOf("mixed", `${HTML}<p>Bedroom:</p>`, one, `${HTML}<p>Radiator:</p>`, other, `${HTML}Bye`),
      ),
    IN_PLACES,
  ],
  [
    "before the first piece of HTML, without any text",
    (one: string, other: string) =>
      partsOf("mixed", one, `${HTML}<p>Radiator:</p>`, other, `${HTML}<p>Bye</p>`),
    ["40 x 30", "Radiator:", "40 x 20", "Bye"],
  ],
  [
    "in the note of a virus scanner, which is all of its HTML",
    (one: string) =>
      partsOf("alternative", `${PLAIN}Dear Ann`, partsOf("related", `${HTML}<img src="cid:a">Checked`, one)),
    ["Dear Ann", "40 x 30", "Checked"],
  ],
])("a mail's page has its pictures where they stand %s (needs Chromium)", async (_where, write, expected) => {
  const mail = write(await photo("a", 30), await photo("b", 20));
  const { answer, shown } = await printed(`From: a@b.test\nMIME-Version: 1.0\n${mail}`);
  expect(answer).not.toHaveProperty("picturesLeftOut");
  // The first two entries belong to the From header, ahead of the body. It is one line in the
  // other reading, but here each text object ends a line.
  expect(shown.slice(2)).toEqual(expected);
});
