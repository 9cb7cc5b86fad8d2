/*
 * Runs excerptsFor on one made-up page at a time and checks what is left of a long source: a
 * table's head, a passage for each sentence, and the text behind embedded data.
 */
import { expect, it } from "vitest";
import { excerptsFor } from "./excerpts.ts";
import { Passages } from "./passages.ts";

const numbered = (count: number, write: (number: number) => string) =>
  Array.from({ length: count }, (_, index) => write(index + 100)).join("\n");

async function excerptOf(text: string, answer: string): Promise<string> {
  const page = { address: "https://a.example", text, isSnippet: false };
  const [excerpt] = await excerptsFor(answer, "How much is it?", await Passages.of([page]));
  return excerpt?.text ?? "";
}

it("shows a row of a long table below the table's head", async () => {
  // Rows 100 to 2099 come to over 40,000 bytes, more than ENOUGH_BYTES, so passages have to be
  // chosen.
  const rows = numbered(2000, (number) => `| Model ${number} | ${number * 7} |`);
  const excerpt = await excerptOf(`| Name | Price |\n| --- | --- |\n${rows}`, "Model 1900 costs 13,300.");
  expect(excerpt).toMatch(
    /\| Name \| Price \|\n\| --- \| --- \|\n(?:\| Model.*\n)*\| Model 1900 \| 13300 \|/,
  );
});

it("shows a passage for every sentence of a long report", async () => {
  // Sixty such lines of some 620 bytes need about 37,000, which only the larger MAX_BYTES allows.
  const source = numbered(200, (number) => `${"It was said before. ".repeat(30)}Town ${number} has a mill.`);
  const excerpt = await excerptOf(
    source,
    numbered(60, (number) => `Town ${number * 2 - 100} has no mill.`),
  );
  // The same even towns as in the answer, 100 to 218.
  const missing = Array.from({ length: 60 }, (_, index) => `Town ${100 + index * 2} has`).filter(
    (town) => !excerpt.includes(town),
  );
  expect(missing).toEqual([]);
});

it("shows what stands behind a large picture", async () => {
  const picture = Buffer.from("picture".repeat(60_000)).toString("base64");
  const excerpt = await excerptOf(`"image/png": "${picture}",\n"rate = 0.01"`, "The rate is 0.01.");
  // An exact match, so no gap mark may stand where the picture was.
  expect(excerpt).toBe('"image/png": "",\n"rate = 0.01"');
});
