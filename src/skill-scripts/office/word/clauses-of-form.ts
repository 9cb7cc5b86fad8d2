/*
 * A new contract in the form of an old one has its clauses numbered as that has them. Its writer sees their numbers in the old
 * text and types them, where Word has counted them.
 */
import type { Element } from "@xmldom/xmldom";
import { escapeRegExp, withPlainDigits } from "../../../shared/values/index.ts";
import { elementLike, elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { nearest, replaceInParagraph, textOfParagraph } from "../templates/paragraphs.ts";
import { bodyOf, childOf, childrenOf, isListed, piecesOf, shortened, styleOf } from "./blocks.ts";
import { headingsOf } from "./captions.ts";
import { clauseCounterOf, clauseNumbersIn, MAIN } from "./clause-numbers.ts";
import { type Look, lookOf, wear } from "./dressed-paragraphs.ts";
import { isInFile } from "./marks-in-text.ts";
import { numbersOf } from "./numbered-things.ts";
import { hadTypedNumber, leaveUncounted } from "./own-numbers.ts";
import { wordsOfContents } from "./place-of-text.ts";

interface Kind {
  readonly list: string;
  readonly level: number;
  /** That of its first clause. */
  readonly label: string;
  readonly look: Look;
  /** Tells the number that such a clause would have, and is not counted itself. */
  readonly probe: Element;
  readonly isHeading: boolean;
}

const keyOf = ({ list, level }: Pick<Kind, "list" | "level">) => `${list} ${level}`;

const MAX_SHOWN = 4;

/** Markdown has "3." alone for a clause that the template calls "3．", "3、", "(3)" or "第3题". */
const numberIn = (label: string) =>
  withPlainDigits(label)
    .replace(/[^\p{L}\p{N}]+/gu, "")
    .replace(/^第(\d+)[题題]$/u, "$1");

/** "3.", "3．", "3、", "(3)" and "第3题", but not "3.5". */
const OF_QUESTION =
  /^\s*(?:第\s*\p{Nd}{1,3}\s*[题題](?:[.．、:：]|(?=[\s(（]|$))|[(（]\p{Nd}{1,3}[)）]|\p{Nd}{1,3}(?:[．、)）]|\.(?=\s|$|\p{sc=Han})))(?!\p{Nd})\s*/gu;

const NOT_NUMBERED = (labels: readonly string[]) =>
  `Word numbers the clauses of the template, as ${labels.map((label) => `"${label}"`).join(", ")}, and not the new ones. ` +
  'Begin each clause with the number that it is to have, "# 1. Term" and "1.1 It runs a year.": Word then counts them all, and the typed numbers go.';

const LEFT_TYPED = (lines: readonly string[]) =>
  `These begin with another number than Word counts next, so it stays typed there: ${lines.map(shortened).join(" | ")}. Where they are clauses, mend the order of their numbers in the text and make it again.`;

/** "2.3" and "(b)" are written as "1.1" and "(a)" are. */
const formOf = (text: string) =>
  /^\s*(\S*)/
    .exec(text)?.[1]
    ?.replace(/\p{N}+/gu, "0")
    .replace(/\p{L}/gu, "a");

/**
 * To be asked for each line in turn: the kind whose next clause a new one is, though its number is written otherwise. A "(3)" goes on
 * from the "(2)" above it instead, and what begins with "1" may do so by itself.
 */
function kindsWrittenOtherwise(labelOf: (kind: Kind) => string) {
  const above: string[] = [];
  return (line: string, kinds: readonly Kind[], isCounted: boolean): Kind | undefined => {
    const text = withPlainDigits(line);
    const [label = ""] = text.match(OF_QUESTION) ?? [];
    const number = Number(numberIn(label));
    const former = label.trim().replace(/\d+/, `${number - 1}`);
    const isNext = (kind: Kind) =>
      labelOf(kind).search(OF_QUESTION) === 0 && Number(numberIn(labelOf(kind))) === number;
    const isMeant = number > 1 && !above.some((one) => one.includes(former));
    const kind = isMeant ? kinds.find(isNext) : undefined;
    if (kind || isCounted) above.length = 0;
    else if (label) above.push(text);
    return kind;
  };
}

/** To be called before a new text comes in. Its answer after that has Word count the clauses of that text like the old ones. */
export async function watchClauses(
  form: OfficePackage,
): Promise<() => Promise<{ clausesNotNumbered?: string }>> {
  const paragraphs = async () =>
    elementsIn(await form.part(MAIN), "p").filter((one) => !nearest(one, ["p", "tbl"]));
  const old = new Set(await paragraphs());
  const clauses = [...(await clauseNumbersIn(form))].filter(([one, { path }]) => old.has(one) && path.length);
  const headings = await headingsOf(form);
  const kinds = new Map<string, Kind>();
  for (const [clause, { list, level, label }] of clauses) {
    if (kinds.has(keyOf({ list, level }))) continue;
    kinds.set(keyOf({ list, level }), {
      ...{ list, level, label },
      ...{ look: lookOf(clause), probe: probeLike(clause), isHeading: headings.has(styleOf(clause)) },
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
      countQuestions(await paragraphs(), { old, kinds: [...kinds.values()], numberOf });
      return {};
    }
    /** What the outermost points of a list have become, whose own points are a level below. */
    let outer: Kind | undefined;
    let [texts, numbered, isAnySet] = [0, 0, false];
    const forms = new Set(
      [...kinds.values()].map(({ label }) => formOf(label)).filter((form) => /[^a]/.test(form ?? "")),
    );
    const leftTyped: string[] = [];
    const contents = wordsOfContents(bodyOf(await form.part(MAIN)));
    const kindOtherwise = kindsWrittenOtherwise(labelOf);
    const all = await paragraphs();
    const newTexts = all.filter((one) => !old.has(one)).map(textOfParagraph);
    const isTyped = (kind: Kind) =>
      [kind.label.trim(), labelOf(kind)].some(
        (label) => label && newTexts.some((text) => text.search(typed(label)) === 0),
      );
    for (const paragraph of all) {
      const text = textOfParagraph(paragraph);
      const isOfContents = piecesOf(paragraph).some((piece) => contents.has(piece));
      const isNew = !old.has(paragraph) && text.trim() !== "" && !isOfContents;
      let kind = isNew ? kindFor((label) => text.search(typed(label)) === 0) : undefined;
      const other = kindOtherwise(
        text,
        isNew && !kind ? [...kinds.values()] : [],
        Boolean(kind) || isListed(paragraph),
      );
      if (kind) replaceInParagraph(paragraph, typed(labelOf(kind)), () => "");
      else if (other) replaceInParagraph(paragraph, OF_QUESTION, () => "");
      kind ??= other;
      // Such a line only looks like a clause of the old text. Whoever types their numbers has given it none.
      const due = isNew && !kind && !hadTypedNumber.has(paragraph) ? numberOf(probeLike(paragraph)) : null;
      const like = due && kinds.get(keyOf(due));
      if (like && isTyped(like)) leaveUncounted(paragraph);
      const own = kind ? null : numberOf(paragraph);
      if (isNew && own && isListed(paragraph) && !lists.has(own.list)) {
        if (!own.level)
          outer =
            kindFor((label) => label === own.label) ??
            kindFor((label) => numberIn(label) === numberIn(own.label));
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

/** Of a question in a paper that counts by hand. */
interface TypedNumber {
  readonly paragraph: Element;
  readonly number: number;
  readonly mark: string;
}

/**
 * New questions in a paper that begin with the number which is next there are counted like the old ones, by Word or by hand. Most
 * lists begin anew, and are meant to.
 */
function countQuestions(
  paragraphs: readonly Element[],
  {
    old,
    kinds,
    numberOf,
  }: {
    readonly old: ReadonlySet<Element>;
    readonly kinds: readonly Kind[];
    readonly numberOf: NonNullable<Awaited<ReturnType<typeof clauseCounterOf>>>;
  },
): void {
  const labelOf = ({ probe }: Kind) => numberOf(probe)?.label.trim() ?? "";
  /** What each new list goes on from. */
  const models = new Map<string, Kind | TypedNumber | undefined>(kinds.map(({ list }) => [list, undefined]));
  const kindOtherwise = kindsWrittenOtherwise(labelOf);
  let above: TypedNumber | null = null;
  for (const paragraph of paragraphs) {
    const isNew = !old.has(paragraph);
    const due = kinds.filter((kind) => isNew && !kind.isHeading && Number(numbersOf(labelOf(kind))[0]) > 1);
    const text = textOfParagraph(paragraph);
    const same = due.find((kind) => /\p{P}$/u.test(labelOf(kind)) && text.search(typed(labelOf(kind))) === 0);
    const own = same ?? kindOtherwise(text, due, isListed(paragraph));
    if (own) replaceInParagraph(paragraph, same ? typed(labelOf(own)) : OF_QUESTION, () => "");
    const { list = "", label = "", level = 0 } = (own ? null : numberOf(paragraph)) ?? {};
    const number = numberIn(label);
    if (list && !models.has(list)) {
      const isNext = above && isNew && Number(number) === above.number + 1;
      const next = due.find((kind) => numberIn(labelOf(kind)) === number);
      models.set(list, next ?? (isNext && above ? above : undefined));
    }
    const model = own ?? (isNew && !level ? models.get(list) : undefined);
    if (model && "mark" in model) {
      wear(paragraph, lookOf(model.paragraph), []);
      typeNumber(paragraph, `${number}${model.mark}`);
    } else if (model) {
      wear(paragraph, model.look, []);
      numberOf(paragraph);
    }
    above = typedNumberOf(paragraph) ?? above;
  }
}

function typedNumberOf(paragraph: Element): TypedNumber | null {
  const [, number, mark = ""] =
    /^\s*(\p{Nd}{1,3})([.．、)）]\s*)(?!\p{Nd})/u.exec(textOfParagraph(paragraph)) ?? [];
  return number ? { paragraph, number: Number(number), mark } : null;
}

function typeNumber(paragraph: Element, number: string): void {
  const first = elementsIn(paragraph, "r")[0];
  const [run, look] = [elementLike(paragraph, "r"), first && childOf(first, "rPr")];
  if (look) run.appendChild(look.cloneNode(true));
  const text = run.appendChild(elementLike(paragraph, "t", number)) as Element;
  text.setAttribute("xml:space", "preserve");
  paragraph.insertBefore(run, childOf(paragraph, "pPr")?.nextSibling ?? paragraph.firstChild);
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
