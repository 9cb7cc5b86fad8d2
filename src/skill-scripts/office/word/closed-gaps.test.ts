/*
 * Checks how numbers that a change has left out of a row are found and reported. The first tests
 * hand small rows straight to `gapsSince`; the others write a Word file, run `replaceText` with a
 * JSON file of changes and read its answer. There `numbersToRenew` maps the numbers that stand
 * behind a gap to those that would close it.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer, Paragraph } from "docx";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { replaceText } from "../templates/replace-text.ts";
import { gapsSince } from "./closed-gaps.ts";

/**
 * "c4" is the entry "c" with the number 4. A Map keeps the order written here, which `gapsSince`
 * takes for the order of the text.
 */
const row = (written: string) =>
  new Map(written.split(" ").map((one) => [one.charAt(0), Number(one.slice(1))]));

// In the first row "c3 d5" lacks 4, where "c4 d5" lacked nothing. In the second "b1 c3" lacks one
// number, just as "b2 c4" did, so nothing is new. In the third "n4" is passed over as new, but
// "m5" is looked at because it is last: from "c2" on, 3 is missing.
test.each([
  ["one gap has closed and another come", "a1 b2 c4 d5", "a1 b2 c3 d5", [4]],
  ["the old one only has another number", "a1 b2 c4 d5", "b1 c3 d4", []],
  ["a new one has too high a number", "a1 b2 c3", "a1 c2 n4 m5", [3]],
  ["it stands before the first", "a1 b2", "b2", [1]],
  ["new ones stand within an old gap", "a1 b5", "a1 n3 b5", []],
])("numbers that are missing since a change are told, where %s", (_, before, now, expected) => {
  expect(gapsSince(row(before), row(now))).toEqual(expected);
});

/** Runs the changes in a file with these lines. */
async function deskWith(lines: readonly string[]) {
  const cwd = scratchFolder();
  const children = lines.map((line) => new Paragraph(line));
  writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
  // "a.docx b.docx" becomes "a.docx c.json b.docx". The folder stays the same, so a later call can
  // start from what an earlier one wrote.
  return async (changes: Record<string, string>, files: string) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
    const args = files.replace(" ", " c.json ").split(" ");
    return JSON.parse((await runCommand(replaceText, { cwd, args })).stdout);
  };
}

test("no question is to close a gap in which others stand that begin with their points", async () => {
  const choices = ["一、选择题", "1．摆长", "A．大", "2．周期", "A．大", "二、实验题", "三、计算题"];
  const change = await deskWith([...choices, "4．（12分）求距离。", "5．（16分）求半径。", "3．填表"]);
  // After this the last three questions read 3, 4 and 5 behind the 2, so nothing is left to renew.
  const changes = { "4．（12分）": "3．（12分）", "5．（16分）": "4．（16分）", "3．填表": "5．填表" };
  expect(await change(changes, "a.docx b.docx")).not.toHaveProperty("numbersToRenew");
});

test("with one clause out and another in further down, all are named that have to count on", async () => {
  const change = await deskWith([
    ...["Lease", "1. Flat", "See clause 4.", "2. Pets", "3. Access", "4. Law", "English."],
  ]);
  // Leaves 1, 3, 4 and 5, so the last three have to go down by one.
  const exchange = { "2. Pets": "", "4. Law": "4. Notices\nIn writing.\n5. Law" };
  const answer = await change(exchange, "a.docx b.docx");
  expect(answer.numbersToRenew).toEqual({ "3 – 5": "2 – 4" });
  expect(answer.linesToCheck).toEqual(["See clause 4."]);
  // With only "Access" renewed the row is 1, 2, 4, 5: the gap has moved on to 3.
  expect(await change({ "3. Access": "2. Access" }, "b.docx c.docx")).toMatchObject({
    numbersToRenew: { "4 – 5": "3 – 4" },
  });
  const all = { "3. Access": "2. Access", "4. Notices": "3. Notices", "5. Law": "4. Law" };
  expect(await change(all, "b.docx c.docx")).not.toHaveProperty("numbersToRenew");
});

test("with a question out of a paper, all lines are shown where some go on below the next headings", async () => {
  const choices = [
    "一、选择题",
    ...["1．摆长", "2．周期", "3．振幅", "4．波长"].flatMap((one) => [one, "A．大"]),
  ];
  const others = ["二、实验题", "5．用图示装置", "三、计算题", "6．（12分）求距离。", "7．2024年的卫星"];
  const change = await deskWith([...choices, ...others]);
  const answer = await change({ "2．周期": "" }, "a.docx b.docx");
  // Numbers are compared below one heading at a time, so 3 and 4 are named with their "一".
  // Questions 5 to 7 go on below later headings, and are shown as lines instead.
  expect(answer.numbersToRenew).toEqual({ "一 3 – 4": "2 – 3" });
  for (const line of others) expect(answer.numberedLines).toContain(line);
});
