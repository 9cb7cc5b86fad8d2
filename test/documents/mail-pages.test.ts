import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { extractorScriptPath } from "../../src/main/config/index.ts";
import { lacksPrograms, runCommand, scratchFolder } from "../../src/skill-scripts/base/testing/index.ts";
import { convertDocument } from "../../src/skill-scripts/office/convert-document.ts";
import { openPdf } from "../../src/skill-scripts/office/pdf/shown-pages.ts";

const MAIL = `From: Peter Denholm <peter@denholm.example>
To: Grace Okafor <grace@okafor.example>
Date: Wed, 1 Apr 2026 12:14:00 +0000
Subject: Damp in the cellar
MIME-Version: 1.0
Content-Type: multipart/related; boundary=b

--b
Content-Type: text/plain

Dear Mrs Okafor,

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

test.skipIf(lacksPrograms("soffice"))(
  "a mail becomes a page as a mail program prints it, and pictures that can't be read are told (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    writeFileSync(path.join(cwd, "a.eml"), MAIL);
    const printed = async (language: string) => {
      const env = { ...process.env, TOVIX_EXTRACT_SCRIPT: extractorScriptPath(), TOVIX_LOCALE: language };
      const { stdout } = await runCommand(convertDocument, { cwd, args: ["a.eml", "a.pdf"], env });
      const { document } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
      const { items } = await (await document.getPage(1)).getTextContent();
      const text = items.map((item) => ("str" in item ? item.str + (item.hasEOL ? "\n" : "") : "")).join("");
      return {
        answer: JSON.parse(stdout),
        lines: text.split("\n").map((line) => line.replace(/\s+/g, " ").trim()),
      };
    };
    const { answer, lines } = await printed("en");
    expect(answer.picturesLeftOut.files).toEqual(["wall.png"]);
    expect(lines.filter(Boolean)).toEqual([
      "From Peter Denholm <peter@denholm.example>",
      "To Grace Okafor <grace@okafor.example>",
      expect.stringMatching(/^Date Wednesday,? 1 April 2026 at \d\d:14$/),
      "Subject Damp in the cellar",
      "Attachments Survey.pdf",
      "Dear Mrs Okafor,",
      "# 1 & <2> are mine , | 3 is yours.",
      "[wall.png]",
    ]);
    expect((await printed("zh-CN")).lines.join("\n")).toMatch(/日期 2026/);
  },
);

const [PLAIN, HTML] = ["Content-Type: text/plain\n\n", "Content-Type: text/html\n\n"];

const partsOf = (kind: string, ...parts: string[]) =>
  `Content-Type: multipart/${kind}; boundary=${kind}\n\n${parts.map((part) => `--${kind}\n${part}\n`).join("")}--${kind}--\n`;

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

test.skipIf(lacksPrograms("soffice")).each([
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
    "in the note of a virus scanner, which is all of its HTML",
    (one: string) =>
      partsOf("alternative", `${PLAIN}Dear Ann`, partsOf("related", `${HTML}<img src="cid:a">Checked`, one)),
    ["Dear Ann", "40 x 30", "Checked"],
  ],
])(
  "a mail's page has its pictures where they stand %s (needs LibreOffice)",
  async (_where, write, expected) => {
    const cwd = scratchFolder();
    const mail = write(await photo("a", 30), await photo("b", 20));
    writeFileSync(path.join(cwd, "a.eml"), `From: a@b.test\nMIME-Version: 1.0\n${mail}`);
    const env = { ...process.env, TOVIX_EXTRACT_SCRIPT: extractorScriptPath(), TOVIX_LOCALE: "en" };
    const { stdout } = await runCommand(convertDocument, { cwd, args: ["a.eml", "a.pdf"], env });
    expect(JSON.parse(stdout)).not.toHaveProperty("picturesLeftOut");
    const { document, library } = await openPdf(readFileSync(path.join(cwd, "a.pdf")));
    const { fnArray, argsArray } = await (await document.getPage(1)).getOperatorList();
    const shown = fnArray.map((code, index) => {
      const [first, width, height] = argsArray[index] ?? [];
      if (code === library.OPS.paintImageXObject) return `\n${width} x ${height}\n`;
      if (code === library.OPS.endText) return "\n";
      if (code !== library.OPS.showText) return "";
      return first.map((glyph: { unicode?: string }) => glyph.unicode ?? "").join("");
    });
    const lines = shown
      .join("")
      .split("\n")
      .map((line) => line.trim());
    expect(lines.filter(Boolean).slice(2)).toEqual(expected);
  },
);
