/*
 * Checks the persona and world book templates through their lists and lookups, on the real JSON
 * catalogues and not on fixtures. The cases cover the choice of language, acceptance by the
 * persona library and the world book normalizer, equal rules in Chinese and English, and answers
 * that share nothing. Ids and counts are pinned, so a change to the catalogues may need one here.
 */
import { expect, test } from "vitest";
import { testConversation } from "../../testing/conversation.ts";
import { normalizeWorldBookCanonical } from "../../world-books/index.ts";
import { getOfficialPersona, listOfficialPersonas } from "./personas.ts";
import { getOfficialWorldBook, listOfficialWorldBooks } from "./world-books.ts";

const entriesOf = (id: string, locale: string) => getOfficialWorldBook(id, locale)?.canonical.entries ?? [];
const hasNoRepeats = (values: readonly string[]) => new Set(values).size === values.length;

test("a template answers in the language that it has, and only to its exact id", () => {
  // The list keeps catalogue order: the first three personas have Arabic copies, and the other
  // four fall back to English and say so.
  expect(
    listOfficialPersonas("ar-EG")
      .map(({ locale }) => locale)
      .join(),
  ).toBe("ar,ar,ar,en,en,en,en");
  expect(getOfficialPersona("persona-project-lead")?.locale).toBe("en");
  expect(getOfficialWorldBook("world-book-data-ai", "ZH-tw")?.locale).toBe("zh-CN");
  expect(getOfficialWorldBook("world-book-data-ai", "ar")?.locale).toBe("en");
  for (const id of [" world-book-data-ai", "data-ai", "persona-project-lead", null])
    expect(getOfficialWorldBook(id)).toBeNull();
});

test.each(["zh-CN", "en", "ar"])("the library takes every persona and book in %s", (locale) => {
  const { personas } = testConversation().repository;
  for (const summary of listOfficialPersonas(locale)) {
    const persona = getOfficialPersona(summary.id, locale);
    // The summary from the list and the canonical content must both agree with the flat fields of
    // the lookup.
    expect(persona).toMatchObject({ ...summary, ...persona?.canonical });
    const { revision } = personas.create({ ownerScope: "ann", canonical: persona?.canonical });
    expect(revision.canonical).toMatchObject({ ...persona?.canonical });
  }
  for (const { id, name, entryCount } of listOfficialWorldBooks(locale)) {
    const book = normalizeWorldBookCanonical(getOfficialWorldBook(id, locale)?.canonical);
    expect(book).toMatchObject({ name, entries: { length: entryCount }, scanPolicy: { recursive: false } });
  }
});

test("both languages of a book have the same rules, and each keyed rule has keys of its own", () => {
  const books = listOfficialWorldBooks();
  expect(books).toHaveLength(21);
  // Rule ids may not repeat across books either, not just within one.
  expect(hasNoRepeats(books.flatMap((book) => entriesOf(book.id, "en").map(({ id }) => id)))).toBe(true);
  for (const book of books) {
    const [chinese, english] = ["zh-CN", "en"].map((locale) => {
      const entries = entriesOf(book.id, locale);
      expect(hasNoRepeats(entries.flatMap(({ activation }) => activation.primaryKeys)), book.id).toBe(true);
      return entries.map(({ id, activation: { constant, primaryKeys, secondaryKeys } }, index) => {
        expect(constant, id).toBe(index === 0);
        expect(constant || primaryKeys.length > 0, id).toBe(true);
        // Keys differ between languages, so only their numbers are compared, along with rule ids
        // and order.
        return [id, primaryKeys.length, secondaryKeys.length];
      });
    });
    expect(chinese).toEqual(english);
  }
});

test("a change to an answer does not reach the next one", () => {
  getOfficialPersona("persona-project-lead")?.canonical.goals.pop();
  entriesOf("world-book-data-ai", "en")[0]?.activation.primaryKeys.pop();
  // The pops above changed earlier answers, so these fresh ones must still have their full counts.
  expect(getOfficialPersona("persona-project-lead")?.canonical.goals).toHaveLength(3);
  expect(entriesOf("world-book-data-ai", "en")[0]?.activation.primaryKeys).toHaveLength(4);
});
