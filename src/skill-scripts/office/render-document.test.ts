import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../base/testing/index.ts";
import { renderDocument } from "./render-document.ts";
import { makeWordDocument } from "./word/make-document.ts";

test.skipIf(lacksPrograms("soffice"))(
  "figures that stand above each other are no number in two lines (needs LibreOffice)",
  async () => {
    const cwd = scratchFolder();
    const text = "$v_0^2$, v<sub>0</sub><sup>2</sup> in 2027\n\n| | |\n|---|---|\n| 5 | ±0.0 |\n| 27 | 6 |";
    writeFileSync(path.join(cwd, "a.md"), text);
    await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
    const { stdout } = await runCommand(renderDocument, { cwd, args: ["a.docx"], env: process.env });
    const answer = JSON.parse(stdout);
    expect(answer).toMatchObject({ ok: true, pages: 1 });
    expect(answer).not.toHaveProperty("numbersInTwoLines");
  },
);
