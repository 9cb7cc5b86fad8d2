import { expect, test } from "vitest";
import { stripHtml } from "./strip-html.ts";

test("a large mail loses no word, and other work goes on while it is read", async () => {
  let hasPaused = false;
  setImmediate(() => {
    hasPaused = true;
  });
  const style = `<style>${"p { color: red }".repeat(2_000)}</style>`;
  const text = await stripHtml(`${style}${"<p>R&amp;D</p>".repeat(3_000)}${"<div>".repeat(9_000)}end`);
  expect(text.split(/\s+/)).toEqual([...Array(3_000).fill("R&D"), "end"]);
  expect(hasPaused).toBe(true);
});
