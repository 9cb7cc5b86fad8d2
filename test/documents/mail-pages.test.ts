import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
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
  "a mail becomes a page as a mail program prints it, and pictures that it lacks are told (needs LibreOffice)",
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
    ]);
    expect((await printed("zh-CN")).lines.join("\n")).toMatch(/日期 2026/);
  },
);
