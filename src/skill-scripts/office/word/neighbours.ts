/* "前条", "上图" and "the preceding clause" name whatever stands beside them, which may be another one after a change. */
import type { Element } from "@xmldom/xmldom";
import { nearest } from "../templates/paragraphs.ts";
import { articlesOf, type ClauseNumbers } from "./clause-numbers.ts";
import { TAKEN_OUT } from "./named-numbers.ts";
import { arabicOf } from "./typed-clauses.ts";
import type { CountedText, TypedReference } from "./typed-references.ts";

/** No "以下三项", which begins a list, and no "目前条件". */
const CHINESE = /(?<!以)([前上下后後])([一二两兩三四五]?)([条條款项項])(?![件款项項目例])/gu;
/** No "下表面", which is a side, and no "上图书馆". */
const FIGURES = /(?<!以)([前上下后後])([一二两兩三四五]?)[幅张張个個]?([图圖表])(?![面皮层層书書像])/gu;
/**
 * A plural needs a number before it: "next two clauses" is found, "next clauses" is not. All three
 * patterns capture side, count and unit in this order, on which the lookup relies.
 */
const ENGLISH =
  /\b(preceding|previous|foregoing|next|following)\s+(?:(two|three)\s+)?(clause|article|section|paragraph|item|figure|table)(?:(?<=(?:two|three)\s+\p{L}+)s)?(?!\p{L})/giu;
/**
 * "Following" points ahead but "foregoing" points back, though both begin with "fo".
 */
const IS_BEHIND = /^[下后後nf](?!oreg)/iu;
const IS_ARTICLE = /^[条條cas]/iu;
const IS_ITEM = /^[项項i]/iu;
const IS_FIGURE = /^(?:[图圖表]|fig|tab)/iu;
const LONGEST = 20;

type Text = CountedText & { readonly captions: ClauseNumbers };

/**
 * Without a number, one neighbour is meant: "前条" gives 1, "前两条" gives 2.
 */
const countOf = (word = "") =>
  ({ 两: 2, 兩: 2, two: 2, three: 3 })[word.toLowerCase()] ?? (arabicOf(word) || 1);

/** Finds the neighbours that a text of a paragraph means. */
function neighboursIn({ clauses, texts, captions }: Text) {
  // Paragraphs that show no text get no place in the order, so an empty one is never counted as a
  // neighbour.
  const paragraphs = [...texts].flatMap(([one, { shown }]) => (shown.trim() ? [one] : []));
  const order = new Map(paragraphs.map((one, index) => [one, index]));
  const inOrder: ClauseNumbers = new Map(
    paragraphs.flatMap((one) => {
      const clause = clauses.get(one);
      return clause ? [[one, clause] as const] : [];
    }),
  );
  const above = articlesOf(inOrder);
  const isItem = (one: Element) => /^\p{Ps}/u.test(inOrder.get(one)?.label ?? "");
  const articles = [...inOrder.keys()].filter((one) => !isItem(one));
  const signed = articles.filter((one) => /[条條]/u.test(inOrder.get(one)?.label ?? ""));
  // A paragraph without a place counts as -1, so nothing is found for it.
  const lastUpTo = (all: readonly Element[], paragraph: Element) =>
    all.findLastIndex((one) => (order.get(one) ?? 0) <= (order.get(paragraph) ?? -1));
  const articleOf = (paragraph: Element) => articles[lastUpTo(articles, paragraph)];
  const figures = [...captions]
    .map(([one, { label }]) => ({
      one,
      label,
      place: order.get(one) ?? order.get(nearest(one, ["p"]) ?? one),
    }))
    .filter(({ place }) => place !== undefined)
    .sort((one, other) => Number(one.place) - Number(other.place));
  return (paragraph: Element, [, side = "", count, unit = ""]: readonly string[]): Element[] => {
    if (IS_FIGURE.test(unit)) {
      const own = order.get(paragraph) ?? -1;
      // Three letters are enough to let "figure" find a caption labelled "Fig" as well.
      const word = unit.slice(0, 3).toLowerCase();
      const isBehind = IS_BEHIND.test(side);
      const found = figures.flatMap(({ one, label, place = -1 }) =>
        label.toLowerCase().startsWith(word) && (isBehind ? place > own : place < own) ? [one] : [],
      );
      return isBehind ? found.slice(0, countOf(count)) : found.slice(-countOf(count));
    }
    const own = articleOf(paragraph);
    if (!own || !order.has(paragraph)) return [];
    // Where some labels have 条, only those count as articles; elsewhere, those on the level of the
    // paragraph's own article do.
    const ofLevel = signed.length
      ? signed
      : articles.filter((one) => inOrder.get(one)?.level === inOrder.get(own)?.level);
    const areItems = IS_ITEM.test(unit) || isItem(paragraph);
    // Other units are sought only within the same article, and from an item only among those under
    // the same parent.
    const all = IS_ARTICLE.test(unit)
      ? ofLevel
      : paragraphs.filter(
          (one) =>
            isItem(one) === areItems &&
            articleOf(one) === own &&
            (!isItem(paragraph) || above.get(one) === above.get(paragraph)),
        );
    const at = lastUpTo(all, paragraph);
    // If the paragraph or its article is itself in the list, counting back must leave it out: at
    // index 4, "前两条" takes 2 and 3. If it is not, the last one above is already the nearest, so
    // the end moves one on.
    const isInside = IS_ARTICLE.test(unit) || all[at] === paragraph;
    const end = isInside ? at : at + 1;
    // Near the beginning there may be fewer than asked for. The zeros keep a negative index from
    // counting from the end of the list.
    return IS_BEHIND.test(side)
      ? all.slice(at + 1, at + 1 + countOf(count))
      : all.slice(Math.max(0, end - countOf(count)), Math.max(0, end));
  };
}

/** Each such place whose neighbour is another one now, with what the former one is called. */
export function neighboursChanged(before: Text, after: Text): TypedReference[] {
  const named = [...before.texts].flatMap(([paragraph, { typed }]) => {
    const now = after.texts.get(paragraph)?.typed ?? "";
    return [CHINESE, FIGURES, ENGLISH].flatMap((pattern) => {
      // Only wording that the paragraph had before is compared; a phrase new to it has no former
      // neighbour.
      const old = new Set(typed.match(pattern));
      return old.size
        ? [...now.matchAll(pattern)].flatMap((match) => (old.has(match[0]) ? [{ paragraph, match }] : []))
        : [];
    });
  });
  if (!named.length) return [];
  const [were, are] = [neighboursIn(before), neighboursIn(after)];
  const nameOf = (one: Element, { clauses, texts, captions }: Text) => {
    if (before.captions.has(one)) return captions.get(one)?.label ?? TAKEN_OUT;
    const text = texts.get(one)?.shown.trim();
    const label = clauses.get(one)?.label.trim().replace(/\.+$/, "");
    // A paragraph without a label is called by its first 20 characters, in quotes.
    return text ? (label ?? `"${text.slice(0, LONGEST)}"`) : TAKEN_OUT;
  };
  return named.flatMap(({ paragraph, match }) => {
    const [old, now] = [were(paragraph, match), are(paragraph, match)];
    // Elements are compared, not labels, so a neighbour that only got another number is no change.
    // A phrase that had no neighbour before gives nothing.
    if (old.every((one, index) => one === now[index])) return [];
    const names = old.map((one) =>
      old.length > 1 ? `${nameOf(one, before)} → ${nameOf(one, after)}` : nameOf(one, after),
    );
    // The offsets are those in the new typed text. A phrase that meant several gives one entry,
    // tied to the first of them, with the names of all in "now".
    const start = match.index ?? 0;
    return old.slice(0, 1).map((meant) => ({
      ...{ paragraph, start, end: start + match[0].length, meant },
      ...{ article: "", now: names.join(", ") },
    }));
  });
}
