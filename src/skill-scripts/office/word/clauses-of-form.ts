/*
 * A new contract in the form of an old one has its clauses numbered as that has them. Its writer sees their numbers in the old
 * text and types them, where Word has counted them.
 */
import type { Element } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { nearest, replaceInParagraph, textOfParagraph } from "../templates/paragraphs.ts";
import { bodyOf, childOf, childrenOf, isListed, piecesOf, shortened } from "./blocks.ts";
import { clauseCounterOf, clauseNumbersIn, MAIN } from "./clause-numbers.ts";
import { type Look, lookOf, wear } from "./dressed-paragraphs.ts";
import { isInFile } from "./marks-in-text.ts";
import { numbersOf } from "./numbered-things.ts";
import { wordsOfContents } from "./place-of-text.ts";

interface Kind {
  readonly list: string;
  readonly level: number;
  /** That of its first clause. */
  readonly label: string;
  readonly look: Look;
  /** Tells the number that such a clause would have, and is not counted itself. */
  readonly probe: Element;
}

const keyOf = ({ list, level }: Pick<Kind, "list" | "level">) => `${list} ${level}`;

const MAX_SHOWN = 4;

const NOT_NUMBERED = (labels: readonly string[]) =>
  `Word numbers the clauses of the template, as ${labels.map((label) => `"${label}"`).join(", ")}, and not the new ones. ` +
  'Begin each clause with the number that it is to have, "# 1. Term" and "1.1 It runs a year.": Word then counts them all, and the typed numbers go.';

const LEFT_TYPED = (lines: readonly string[]) =>
  `These begin with another number than Word counts next, so it stays typed there: ${lines.map(shortened).join(" | ")}. Where they are clauses, mend the order of their numbers in the text and make it again.`;

const COUNTED_APART = (lines: readonly string[]) =>
  `These were to count on from the template's own list, but are a list of their own, so what follows them there has the same numbers again: ${lines.map(shortened).join(" | ")}. ` +
  "Add them to the template with replace_text.cjs instead, without typed numbers: new lines look like the others there, and Word counts them all.";

/** "2.3" and "(b)" are written as "1.1" and "(a)" are. */
const formOf = (text: string) =>
  /^\s*(\S*)/
    .exec(text)?.[1]
    ?.replace(/\p{N}+/gu, "0")
    .replace(/\p{L}/gu, "a");

/** To be called before a new text comes in. Its answer after that has Word count the clauses of that text like the old ones. */
export async function watchClauses(
  form: OfficePackage,
): Promise<() => Promise<{ clausesNotNumbered?: string }>> {
  const paragraphs = async () =>
    elementsIn(await form.part(MAIN), "p").filter((one) => !nearest(one, ["p", "tbl"]));
  const old = new Set(await paragraphs());
  const clauses = [...(await clauseNumbersIn(form))].filter(([one, { path }]) => old.has(one) && path.length);
  const kinds = new Map<string, Kind>();
  for (const [clause, { list, level, label }] of clauses) {
    if (kinds.has(keyOf({ list, level }))) continue;
    kinds.set(keyOf({ list, level }), {
      ...{ list, level, label },
      ...{ look: lookOf(clause), probe: probeLike(clause) },
    });
  }
  const lettersIn = (lines: Iterable<Element>) => [...lines].map(textOfParagraph).join("").length;
  // Where only headings are numbered, a text may begin with a number of its own, as "2 samples were lost" does.
  const isOfClauses = kinds.size > 1 && 3 * lettersIn(clauses.map(([one]) => one)) > lettersIn(old);

  return async () => {
    const numberOf = await clauseCounterOf(form);
    if (!numberOf) return {};
    const labelOf = ({ probe }: Kind) => numberOf(probe)?.label.trim() ?? "";
    const kindFor = (isMeant: (label: string) => boolean) =>
      [...kinds.values()].find((kind) => labelOf(kind) && isMeant(labelOf(kind)));
    const lists = new Set([...kinds.values()].map(({ list }) => list));
    if (!isOfClauses) {
      const apart: string[] = [];
      const begun = new Set(lists);
      for (const paragraph of await paragraphs()) {
        const due = [...kinds.values()].map(labelOf);
        const { label = "", list = "" } = numberOf(paragraph) ?? {};
        const isFirst = !old.has(paragraph) && !begun.has(list);
        begun.add(list);
        // Most lists begin anew, and are meant to.
        if (isFirst && Number(numbersOf(label)[0]) > 1 && due.includes(label.trim()))
          apart.push(textOfParagraph(paragraph));
      }
      return apart.length ? { clausesNotNumbered: COUNTED_APART(apart.slice(0, MAX_SHOWN)) } : {};
    }
    /** What the outermost points of a list have become, whose own points are a level below. */
    let outer: Kind | undefined;
    let [texts, numbered, isAnySet] = [0, 0, false];
    const forms = new Set(
      [...kinds.values()].map(({ label }) => formOf(label)).filter((form) => /[^a]/.test(form ?? "")),
    );
    const leftTyped: string[] = [];
    const contents = wordsOfContents(bodyOf(await form.part(MAIN)));
    for (const paragraph of await paragraphs()) {
      const text = textOfParagraph(paragraph);
      const isOfContents = piecesOf(paragraph).some((piece) => contents.has(piece));
      const isNew = !old.has(paragraph) && text.trim() !== "" && !isOfContents;
      let kind = isNew ? kindFor((label) => text.search(typed(label)) === 0) : undefined;
      if (kind) replaceInParagraph(paragraph, typed(labelOf(kind)), () => "");
      const own = kind ? null : numberOf(paragraph);
      if (isNew && own && isListed(paragraph) && !lists.has(own.list)) {
        if (!own.level) outer = kindFor((label) => label === own.label);
        const level = (outer?.level ?? 0) + own.level;
        kind = outer && own.path.length ? kinds.get(keyOf({ list: outer.list, level })) : undefined;
      }
      if (kind) {
        wear(paragraph, kind.look, []);
        numberOf(paragraph);
      }
      isAnySet ||= kind !== undefined;
      if (isNew) texts += 1;
      if (isNew && !kind && forms.has(formOf(text))) leftTyped.push(text);
      if (isNew && own && lists.has(own.list)) numbered += 1;
    }
    if (leftTyped.length) return { clausesNotNumbered: LEFT_TYPED(leftTyped.slice(0, MAX_SHOWN)) };
    const isWithout = !isAnySet && 2 * numbered < texts;
    return isWithout && !clauses.some(([one]) => isInFile(one))
      ? {
          clausesNotNumbered: NOT_NUMBERED([...kinds.values()].slice(0, MAX_SHOWN).map(({ label }) => label)),
        }
      : {};
  };
}

/** A clause whose end is struck out is none of its own. */
function probeLike(clause: Element): Element {
  const probe = clause.cloneNode(false) as Element;
  const format = (childOf(clause, "pPr")?.cloneNode(true) ?? elementLike(clause, "pPr")) as Element;
  remove(...childrenOf(format).filter(({ localName }) => localName === "rPr"));
  probe.appendChild(format).appendChild(elementLike(clause, "rPr")).appendChild(elementLike(clause, "del"));
  return probe;
}

/** At the start of a text. Chinese has no blank behind its numbers. */
const typed = (label: string) =>
  new RegExp(
    `^\\s*${escapeRegExp(label).replace(/\s+/g, "\\s+")}(?:\\.?\\s+|(?<!\\p{N})(?=\\p{sc=Han}))`,
    "gu",
  );
