/*
 * Compares the text tables with each other and with the sources: the languages must agree, a key
 * that is named must exist, and a key that exists must be named. Tables are found by their English
 * file, so a new folder is covered without a change here. Folders, keys and page source are read
 * while the tests load and are shared by them.
 */
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { expect, test } from "vitest";

const SOURCE = fileURLToPath(new URL("../..", import.meta.url));
const RENDERER = path.join(SOURCE, "renderer");
const OTHERS = ["zh-CN", "ar"];

type Table = Record<string, string>;

function readTable(folder: string, locale: string): Table {
  return JSON.parse(readFileSync(path.join(SOURCE, folder, `${locale}.json`), "utf8"));
}

const folders = readdirSync(SOURCE, { recursive: true, encoding: "utf8" })
  .filter((file) => /^(renderer|shared)[\\/].*[\\/]en\.json$/.test(file))
  .map((file) => path.dirname(file));
/**
 * Sorted, because a translation may put them in another order. Repeated ones are kept, so their
 * number has to agree as well.
 */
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

const keys = folders.flatMap((folder) => Object.keys(readTable(folder, "en")));

/**
 * Tests and the JSON below a texts folder are left out. A table read as source would name its own
 * keys, and no unused key would be found.
 */
function sourceOf(folder: string, pattern: RegExp): string {
  return readdirSync(folder, { recursive: true, encoding: "utf8" })
    .filter((file) => pattern.test(file) && !/\.test\.ts$|fixture|testing|texts[\\/].*json$/.test(file))
    .map((file) => readFileSync(path.join(folder, file), "utf8"))
    .join("\n");
}

const pageSource = sourceOf(RENDERER, /\.(ts|html)$/);

test("every text that the page names exists, and exists once", () => {
  const named = pageSource.matchAll(/(?:\bt\(\s*|data-i18n[\w-]*=)"([^"]+)"/g);
  const known = new Set(keys);
  const wanted = [...named].map(([, key = ""]) => key);
  // A pattern that no longer matches the code would find nothing, and the check below would pass
  // on an empty list.
  expect(wanted.length).toBeGreaterThan(100);
  expect(wanted.filter((key) => !known.has(key))).toEqual([]);
  // indexOf gives the first place of a key, so one that stands in two tables is reported at its
  // second.
  expect(keys.filter((key, place) => keys.indexOf(key) !== place)).toEqual([]);
});

test("every text is named by the code: whole, or by a template and a word that fills it", () => {
  const everything = [
    sourceOf(SOURCE, /\.(ts|html|json)$/),
    sourceOf(path.join(SOURCE, "../resources"), /\.json$/),
  ].join("\n");
  // Collected twice: with dots, so that "migration.done" is found whole, and without, so that
  // "migration" and "done" can each fill a hole.
  const words = new Set([...(everything.match(/[\w.-]+/g) ?? []), ...(everything.match(/[\w-]+/g) ?? [])]);
  const withHoles = [...pageSource.matchAll(/`((?:[\w.-]|\$\{[^}`]*\})+)`/g)].map(([, template = ""]) =>
    template.split(/\$\{[^}]*\}/),
  );
  // A helper may be given the beginning of a key.
  const beginnings = [...pageSource.matchAll(/"(\w+\.[\w.]*\w)\.?"/g)].map(([, start]) => [`${start}.`, ""]);
  // The fixed parts become a pattern: "storedFile." with a hole behind it matches
  // "storedFile.mail" and captures "mail". A dot next to a word is required, since a template of
  // holes alone would match every key. The null character marks the holes while the real dots are
  // escaped.
  const templates = [...withHoles, ...beginnings]
    .filter((fixed) => fixed.length > 1 && /\w\.|\.\w/.test(fixed.join(" ")))
    .map((fixed) => new RegExp(`^${fixed.join("\0").replaceAll(".", "\\.").replaceAll("\0", "(.*)")}$`));
  // What fills a hole must itself be written somewhere, word by word. Empty words are let through.
  const isWritten = (filler: string) => filler.split(".").every((word) => !word || words.has(word));
  const isNamed = (key: string) =>
    words.has(key) || templates.some((template) => template.exec(key)?.slice(1).every(isWritten));
  expect(keys.filter((key) => !isNamed(key))).toEqual([]);
});
