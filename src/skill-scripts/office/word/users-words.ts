/*
 * Where a part of a document is made anew, what the user has written into the old one since goes with it. The list of what is
 * left out shows only how each paragraph begins, with the assistant's own words, so the user's are named apart.
 */
import { appendFileSync, existsSync, mkdirSync, readFileSync } from "node:fs";
import path from "node:path";
import type { Document, Element } from "@xmldom/xmldom";
import { markOfWords } from "../later-changes.ts";
import { workFolderOf } from "../made-files.ts";
import { elementsIn } from "../office-package.ts";
import { shortList } from "../short-list.ts";
import { nearest } from "../templates/paragraphs.ts";
import { sentencesOf } from "../templates/same-sentences.ts";
import { textOf } from "./blocks.ts";

const MAY_BE_THE_USERS =
  "These words stood in the part that was replaced. Neither your new text nor your earlier one has them, so they may be the user's " +
  "own, or a later correction. Put them into your text and make the file again, unless they are to go.";

interface Words {
  readonly text: string;
  readonly mark: string;
}

/** The sentences of each paragraph, and each row of a table. */
function wordsIn(document: Document): Map<Element, Words[]> {
  const paragraphs = elementsIn(document, "p").filter((one) => !nearest(one, ["tr"]));
  const rows = elementsIn(document, "tr");
  const texts = [
    ...paragraphs.map((one) => [one, sentencesOf(textOf(one), []).map(({ text }) => text.trim())] as const),
    ...rows.map((row) => [row, [elementsIn(row, "tc").map(textOf).join(" | ")]] as const),
  ];
  return new Map(
    texts.map(([part, all]) => [
      part,
      all.filter((text) => /[^\s|]/.test(text)).map((text) => ({ text, mark: markOfWords(text) })),
    ]),
  );
}

/**
 * To be called before a text is put into the `form`, and its answer once the file is written. That notes which words came from
 * the assistant's text, and names others that are gone.
 */
export function watchUsersWords(output: string, form?: Document) {
  const list = path.join(workFolderOf(output), "made", "sentences");
  const ours = new Set(existsSync(list) ? readFileSync(list, "utf8").split("\n") : []);
  const before = form ? wordsIn(form) : new Map<Element, Words[]>();
  return (document: Document, isPart: boolean) => {
    const now = wordsIn(document);
    const standing = new Set([...now.values()].flat().map(({ mark }) => mark));
    const former = new Set([...before.values()].flat().map(({ mark }) => mark));
    const fresh = [...now].flatMap(([part, words]) => {
      const was = before.get(part);
      // A sentence of ours stays so when its references get other numbers, and the user's when our text repeats it.
      return words.filter(({ mark }, index) => (was ? ours.has(was[index]?.mark ?? "") : !former.has(mark)));
    });
    const added = new Set(fresh.map(({ mark }) => mark).filter((mark) => !ours.has(mark)));
    mkdirSync(path.dirname(list), { recursive: true });
    appendFileSync(list, [...added].map((mark) => `${mark}\n`).join(""));
    const gone = [...before].flatMap(([part, words]) => (now.has(part) ? [] : words));
    const others = gone.filter(({ mark }) => !ours.has(mark) && !standing.has(mark));
    // Where nothing was ours, the assistant rewrites a text of the user's, and has read it for that.
    if (!isPart || !others.length || !gone.some(({ mark }) => ours.has(mark))) return {};
    return { usersWords: { note: MAY_BE_THE_USERS, gone: shortList(others.map(({ text }) => text)) } };
  };
}
