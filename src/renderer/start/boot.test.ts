/*
 * Loads the boot script in a browser page and reads from the root element which theme mode, theme,
 * text size and class it has set, for several stored settings and system colour schemes.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type PageBench, startPageBench } from "../base/testing/bench.ts";

let bench: PageBench;

beforeAll(async () => {
  bench = await startPageBench({ entry: "start/boot.ts" });
}, 60_000);
afterAll(() => bench?.stop());

// The last row stores unknown values: "blue" stays as the mode but shows dark, and "LARGE" counts
// as standard, since the comparison is exact.
test.each([
  { stored: {}, system: "light", shown: "system light standard light" },
  { stored: {}, system: "dark", shown: "system dark standard dark" },
  { stored: { themeMode: "light", textSizeMode: "large" }, system: "dark", shown: "light light large light" },
  { stored: { themeMode: "blue", textSizeMode: "LARGE" }, system: "light", shown: "blue dark standard dark" },
] as const)(
  "with $stored in a $system system the first paint is $shown",
  async ({ stored, system, shown }) => {
    const { page } = bench;
    await page.emulateMedia({ colorScheme: system });
    // Storage belongs to a loaded page, so the first load only makes it writable; the second load
    // starts with the stored values.
    await bench.load();
    await page.evaluate((values) => {
      localStorage.clear();
      for (const [key, value] of Object.entries(values)) localStorage.setItem(`tovix.${key}`, value);
    }, stored);
    await bench.load();
    const seen = await page.evaluate(() => {
      const { dataset, className } = document.documentElement;
      return [dataset.themeMode, dataset.theme, dataset.textSize, className].join(" ");
    });
    expect(seen).toBe(shown);
  },
);
