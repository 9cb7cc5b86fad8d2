/*
 * Contracts say a number twice, as in "2.400 € (dos mil cuatrocientos euros)" and "thirty (30) days". Nobody here can read the
 * words of every language, but the figure beside them tells where they are, and what has changed along with it.
 */
import type { Stretch } from "../../../shared/values/index.ts";
import { namesTime } from "../sheets/names-of-times.ts";
import { amountsIn, currencyOf } from "./amounts.ts";
import { differences } from "./differences.ts";
import { namesOfCurrency } from "./names-of-currencies.ts";
import { spelled, wordsOf } from "./word-finder.ts";

interface SaidTwice {
  readonly value: number;
  /** In the brackets behind the figure, or all before those that have it. */
  readonly words: string;
  readonly isInFront: boolean;
  /** With the figure. */
  readonly shown: string;
}

type Reworded = readonly (readonly [old: string, fresh: string])[];

/** Letters of a long amount in words. */
const LONGEST = 100;
/** By these it is known again, also where a name in front of it has changed. */
const WORDS_OF_ENDING = 4;
const BRACKET = /[\p{Ps}\p{Pe}]/u;
const OPENED = /\p{Ps}[^\p{N}\p{Ps}\p{Pe}]*$/u;
const CLOSED = /^[^\p{N}\p{Ps}\p{Pe}]*\p{Pe}/u;
/** Behind a currency, and "a month" or the like. */
const WORDS_BEHIND = /^([^\p{N}\p{Ps}\p{Pe}]{0,30}\p{Ps})(\p{L}[^\p{Ps}\p{Pe}]*)\p{Pe}/u;

const saidTwiceIn = (text: string): SaidTwice[] =>
  !BRACKET.test(text)
    ? []
    : amountsIn(text).flatMap(({ value, start, end }): SaidTwice[] => {
        const figure = text.slice(start, end);
        const behind = text.slice(end);
        // "Smith (2020)" and "2026 (planned)" say a year once.
        const isYear = (beside: string) => !/[\p{L}\p{Sc}]/u.test(beside) && namesTime(figure);
        const [all, unit = "", inBrackets = ""] = WORDS_BEHIND.exec(behind) ?? [];
        if (all)
          return isYear(unit) ? [] : [{ value, words: inBrackets, isInFront: false, shown: figure + all }];
        const [opened] = OPENED.exec(text.slice(0, start)) ?? [];
        const [closed] = CLOSED.exec(behind) ?? [];
        if (!opened || !closed || isYear(opened + closed)) return [];
        const words =
          text
            .slice(0, start - opened.length)
            .split(BRACKET)
            .at(-1) ?? "";
        const shown = `${words.slice(-LONGEST)}${opened}${figure}${closed}`.trim();
        return /\p{L}\P{N}*$/u.test(words) ? [{ value, words, isInFront: true, shown }] : [];
      });

const endingOf = ({ words, isInFront }: SaidTwice) =>
  isInFront ? wordsOf(words).slice(-WORDS_OF_ENDING).join(" ") : spelled(words);

/**
 * Each place where a figure has changed and the words beside it have not. Those that stood beside several figures, as "plus VAT"
 * may, say none of them. `texts` are all that there are now.
 */
export function wordsBesideNewFigures(reworded: Reworded, texts: () => readonly string[]): string[] {
  const changed = reworded.flatMap(([old, fresh]) => {
    const before = saidTwiceIn(old);
    if (!before.length) return [];
    return saidTwiceIn(fresh).filter((one) => {
      const same = before.filter((other) => endingOf(other) === endingOf(one));
      return same.length > 0 && same.every(({ value }) => value !== one.value);
    });
  });
  if (!changed.length) return [];
  const fresh = new Set(reworded.map(([, text]) => text));
  const old = [...reworded.map(([text]) => text), ...texts().filter((text) => !fresh.has(text))];
  const figures = new Map<string, Set<number>>();
  for (const { words, value } of old.flatMap(saidTwiceIn))
    figures.set(spelled(words), (figures.get(spelled(words)) ?? new Set()).add(value));
  return changed
    .filter(({ words }) => (figures.get(spelled(words))?.size ?? 0) < 2)
    .map(({ shown }) => shown);
}

/** Words that have changed together with the figure beside them, since these may stand elsewhere without one. */
export const amountsInWordsTakenOut = (reworded: Reworded): string[] =>
  reworded.flatMap(([old, fresh]) => {
    const before = saidTwiceIn(old);
    const now = before.length ? saidTwiceIn(fresh) : [];
    if (before.length !== now.length) return [];
    return before.flatMap((one, index) => {
      const other = now[index];
      if (!other || other.value === one.value || endingOf(other) === endingOf(one)) return [];
      const words = one.isInFront ? changedEnd(one.words, other.words) : one.words;
      return wordsOf(words).length > 1 && !/^\P{L}*\p{N}/u.test(words) ? [spelled(words)] : [];
    });
  });

function changedEnd(old: string, fresh: string): string {
  const first = differences(old, fresh).find(({ at }) => at >= old.length - LONGEST);
  return first ? old.slice(first.at) : "";
}

/** In Chinese a currency may stand alone, as in "租金人民币1200元", and a number in words always has one of these signs. */
const WITHOUT_NUMBER =
  /^(?:(?![零〇一二两三四五六七八九十百千万亿壹贰叁肆伍陆柒捌玖拾佰仟萬億])\p{sc=Han})+$/u;
const WORDS_IN_FRONT = /(?:[\p{L}\p{M}]+[\s\p{Pd}]*){1,8}$/u;
const WORD_BEHIND = /^\s?(\p{sc=Han}|(?:(?!\p{sc=Han})[\p{L}\p{M}])+)/u;
const WORD = /\p{sc=Han}|(?:(?!\p{sc=Han})[\p{L}\p{M}])+/gu;

/**
 * Finds words before the name of a currency of which a price has changed, as in "repays the two thousand euros". Only a reader knows
 * which sum they say, if any. The figure beside them says it of others.
 */
export function finderOfPricesInWords(reworded: Reworded): (text: string) => Stretch[] {
  const currencies = new Set(
    reworded.flatMap(([old, fresh]) => {
      const now = new Set(amountsIn(fresh).map(({ value }) => value));
      // What goes as a whole, as a clause does, takes its own words along.
      const gone = fresh.trim() ? amountsIn(old).filter(({ value }) => !now.has(value)) : [];
      return gone.flatMap(
        (amount) => currencyOf(old, amount) ?? WORD_BEHIND.exec(old.slice(amount.end))?.[1] ?? [],
      );
    }),
  );
  if (!currencies.size) return () => [];
  const names = new Set([...currencies].flatMap((one) => [...namesOfCurrency(one)]));
  const before = new Map(reworded.map(([old, fresh]) => [fresh, old]));
  return (text) => {
    const places = Array.from(text.matchAll(WORD)).flatMap(({ 0: word, index }) => {
      if (!names.has(word.toLowerCase())) return [];
      const from = Math.max(0, index - LONGEST);
      const inFront = WORDS_IN_FRONT.exec(text.slice(from, index))?.[0];
      return inFront && !WITHOUT_NUMBER.test(inFront)
        ? [{ start: index - inFront.length, end: index + word.length }]
        : [];
    });
    if (!places.length) return [];
    const said = saidTwiceIn(text).map(({ words }) => words);
    const old = before.get(text) ?? text;
    return places.filter(({ start, end }) => {
      const words = text.slice(start, end);
      return old.includes(words) && !said.some((one) => one.includes(words));
    });
  };
}
