import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { expect, test } from "vitest";

const RENDERER = fileURLToPath(new URL("..", import.meta.url));
const OTHERS = ["zh-CN", "ar"];

type Table = Record<string, string>;

function readTable(folder: string, locale: string): Table {
  return JSON.parse(readFileSync(path.join(RENDERER, folder, `${locale}.json`), "utf8"));
}

const folders = readdirSync(RENDERER, { recursive: true, encoding: "utf8" })
  .filter((file) => path.basename(file) === "en.json")
  .map((file) => path.dirname(file));
const placeholders = (text: string) => [...text.matchAll(/\{\w+\}/g)].map(([name]) => name).sort();

test.each(folders)("%s says the same in every language", (folder) => {
  const english = readTable(folder, "en");
  for (const locale of OTHERS) {
    const table = readTable(folder, locale);
    expect(Object.keys(table).sort(), locale).toEqual(Object.keys(english).sort());
    for (const [key, text] of Object.entries(english)) {
      if (typeof text === "string") expect(placeholders(table[key] ?? ""), key).toEqual(placeholders(text));
    }
  }
});

test("every text that the page's markup names exists", () => {
  const known = new Set(folders.flatMap((folder) => Object.keys(readTable(folder, "en"))));
  const markup = readFileSync(path.join(RENDERER, "index.html"), "utf8");
  const named = [...markup.matchAll(/data-i18n[\w-]*="([^"]+)"/g)].map((match) => match[1] ?? "");
  expect(named.length).toBeGreaterThan(10);
  expect(named.filter((key) => !known.has(key))).toEqual([]);
});
