/*
 * Checks `stripHtml` end to end on markup long enough to be read in several pieces, on table cells
 * and on raised or lowered figures.
 */
import { expect, test } from "vitest";
import { stripHtml } from "./strip-html.ts";

test("a large mail loses no word, and other work goes on while it is read", async () => {
  let hasPaused = false;
  setImmediate(() => {
    hasPaused = true;
  });
  const style = `<style>${"p { color: red }".repeat(2_000)}</style>`;
  // The 32,000 characters of style hold no tag, so the first piece runs past its usual end up to
  // `</style>`. The paragraphs follow, and 9,000 open divs test the deep nesting that the
  // converter gives up on.
  const text = await stripHtml(`${style}${"<p>R&amp;D</p>".repeat(3_000)}${"<div>".repeat(9_000)}end`);
  expect(text.split(/\s+/)).toEqual([...Array(3_000).fill("R&D"), "end"]);
  expect(hasPaused).toBe(true);
});

test.each([
  ["<tr><td>Lamp</td><td>12</td><td>340</td></tr><tr><td>Chair</td><td>1</td><td>25</td></tr>"],
  ["<tr><th><p>Lamp</p></th>\n<td><div><p>12</p></div></td><td>340</td></tr><tr><td>Chair<td>1<td>25"],
])("keeps the figures of a table apart, and each row on its line: %s", async (rows) => {
  expect(await stripHtml(`<table>${rows}</table>`)).toBe("Lamp\t12\t340\nChair\t1\t25");
  // Either variant grows past 35,000 characters and so is cut at least twice. A cut inside a row
  // would leave a line that is in neither form; the set ignores repeats.
  const long = await stripHtml(`<table>${rows.repeat(400)}</table>`);
  expect(new Set(long.split("\n").filter(Boolean))).toEqual(new Set(["Lamp\t12\t340", "Chair\t1\t25"]));
});

test("a power is no digit of its number, and a word of a number stays", async () => {
  expect(await stripHtml("<p>10<sup>5</sup> m<sup>2</sup>, H<sub>2</sub>O, the 21<sup>st</sup></p>")).toBe(
    "10⁵ m², H₂O, the 21st",
  );
});
