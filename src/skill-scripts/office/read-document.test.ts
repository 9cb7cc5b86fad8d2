/*
 * Makes a small lease with a table, damages its XML in one way per case, and renders it. With
 * nothing changed, the run must get past the check of the XML and stop only at the missing
 * LibreOffice. With damage, it must stop before that and name the place to mend.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../base/testing/index.ts";
import { OfficePackage } from "./office-package.ts";
import { renderDocument } from "./render-document.ts";
import { makeWordDocument } from "./word/make-document.ts";

const MAIN = "word/document.xml";
/**
 * Both lookaheads keep the match within one cell and one paragraph, and a paragraph with a text
 * run does not match. "$1" then puts back the cell up to the end of its properties.
 */
const EMPTY_CELL = /(<w:tc>(?:(?!<\/w:tc>).)*?<\/w:tcPr>)<w:p>(?:(?!<\/w:p>|<w:t[ >]).)*<\/w:p>/s;

test.each<[string, (xml: string) => string, string | null]>([
  ["as it was made", (xml) => xml, null],
  ["with a cell that has lost its only paragraph", (xml) => xml.replace(EMPTY_CELL, "$1"), 'w:tc.*"房租"'],
  [
    "with a table at the end of a cell",
    (xml) => xml.replace("</w:tc>", "<w:tbl><w:tr><w:tc><w:p/></w:tc></w:tr></w:tbl></w:tc>"),
    "w:tc",
  ],
  ["with a row without cells", (xml) => xml.replace("</w:tbl>", "<w:tr/></w:tbl>"), "w:tr"],
  ["with a table without rows", (xml) => xml.replace("<w:sectPr", "<w:tbl/><w:sectPr"), "w:tbl"],
  ["with a paragraph in another one", (xml) => xml.replace("</w:p>", "<w:p/></w:p>"), "w:p"],
])("a Word file %s passes only if Word opens it", async (_, change, told) => {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  writeFileSync(at("a.md"), "租约\n\n| 房租 | |\n|---|---|\n| 押金 | 500 |");
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  const file = await OfficePackage.open(readFileSync(at("a.docx")), "a.docx");
  const xml = await file.text(MAIN);
  file.write(MAIN, change(xml));
  // `replace` gives back the same string where nothing matches, so a pattern that misses would
  // otherwise test an undamaged file.
  expect(change(xml) === xml).toBe(told === null);
  writeFileSync(at("a.docx"), await file.save());
  const { stdout } = await runCommand(renderDocument, { cwd, args: ["a.docx"], env: {} });
  const { error, toMend } = JSON.parse(stdout);
  // There is no LibreOffice here, which would come next.
  expect(error).toBe(told ? "WORD_REFUSES" : "LIBREOFFICE_MISSING");
  // Exactly one entry, so a single fault may not be told twice.
  if (told) expect(toMend).toEqual([expect.stringMatching(new RegExp(`^word/document.xml: .*${told}`))]);
});
