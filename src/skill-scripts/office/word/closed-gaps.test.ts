import { writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer, Paragraph } from "docx";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { replaceText } from "../templates/replace-text.ts";
import { gapsSince } from "./closed-gaps.ts";

const row = (written: string) =>
  new Map(written.split(" ").map((one) => [one.charAt(0), Number(one.slice(1))]));

test.each([
  ["one gap has closed and another come", "a1 b2 c4 d5", "a1 b2 c3 d5", [4]],
  ["the old one only has another number", "a1 b2 c4 d5", "b1 c3 d4", []],
  ["a new one has too high a number", "a1 b2 c3", "a1 c2 n4 m5", [3]],
  ["it stands before the first", "a1 b2", "b2", [1]],
  ["new ones stand within an old gap", "a1 b5", "a1 n3 b5", []],
])("numbers that are missing since a change are told, where %s", (_, before, now, expected) => {
  expect(gapsSince(row(before), row(now))).toEqual(expected);
});

test("with one clause out and another in further down, all are named that have to count on", async () => {
  const cwd = scratchFolder();
  const lines = ["Lease", "1. Flat", "See clause 4.", "2. Pets", "3. Access", "4. Law", "English."];
  const children = lines.map((line) => new Paragraph(line));
  writeFileSync(path.join(cwd, "a.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
  const change = async (changes: Record<string, string>, files: string) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
    const args = files.replace(" ", " c.json ").split(" ");
    return JSON.parse((await runCommand(replaceText, { cwd, args })).stdout);
  };
  const exchange = { "2. Pets": "", "4. Law": "4. Notices\nIn writing.\n5. Law" };
  const answer = await change(exchange, "a.docx b.docx");
  expect(answer.numbersToRenew).toEqual({ "3 – 5": "2 – 4" });
  expect(answer.linesToCheck).toEqual(["See clause 4."]);
  expect(await change({ "3. Access": "2. Access" }, "b.docx c.docx")).toMatchObject({
    numbersToRenew: { "4 – 5": "3 – 4" },
  });
  const all = { "3. Access": "2. Access", "4. Notices": "3. Notices", "5. Law": "4. Law" };
  expect(await change(all, "b.docx c.docx")).not.toHaveProperty("numbersToRenew");
});
