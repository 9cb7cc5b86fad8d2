/*
 * Makes a Word file from lines of text, changes some of them and looks in the JSON answer for
 * `numberedLines`, the clauses whose numbers should be counted on. Labels that recur in copies of
 * a letter must not bring it about, while a line put into a row of ordinal words must.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { replaceText } from "../templates/replace-text.ts";
import { makeWordDocument } from "./make-document.ts";

async function answerTo(text: string, changes: Record<string, string>) {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.md"), text);
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  return JSON.parse((await runCommand(replaceText, { cwd, args: ["a.docx", "c.json", "b.docx"] })).stdout);
}

/**
 * "Date", "Subject" and "Phone" are three different words before a colon, just enough for
 * `clausesInWords` to consider them as a row.
 */
const ENGLISH = ["Date: 12 October", "Subject: Trip", "The fee is 35 dollars.", "Phone: 050 123 4567"];
const ARABIC = ["التاريخ: 12/10/2026", "الموضوع: رحلة", "الرسوم 35 ريالاً.", "للاستفسار: 050 123 4567"];

test.each([
  ["a word", ENGLISH, { "35": "40" }],
  ["a line that goes", ARABIC, { "الموضوع: رحلة": "" }],
  ["a line that comes", ENGLISH, { "Subject: Trip": "Subject: Trip\nPlace: Zoo" }],
])("the labels of a letter's copies are no clauses to count on: %s", async (_, letter, changes) => {
  const answer = await answerTo([...letter, ...letter, ...letter].join("\n\n"), changes);
  expect(answer).toMatchObject({ ok: true });
  expect(answer).not.toHaveProperty("numberedLines");
});

test("clauses whose numbers are words of any language are told when one comes between them", async () => {
  const clauses = ["PIERWSZY. Czynsz wynosi 500.", "DRUGI. Termin.", "TRZECI. Umowa trwa rok."];
  // "DRUGI" stood once and now comes twice. One repeated word out of three is enough for
  // `isPassedOn`, whereas all three again would count as another copy.
  const answer = await answerTo(clauses.join("\n\n"), { "DRUGI. Termin.": "DRUGI. Nowy.\nDRUGI. Termin." });
  expect(answer.numberedLines).toContain("DRUGI. Nowy. | DRUGI. Termin. | TRZECI.");
});
