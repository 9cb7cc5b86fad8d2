/*
 * While a form is filled in, `{{names}}` stand in place of its lines to write on. A phrase may have such a line in it, as the
 * reader of the form sees it.
 */
import type { Element } from "@xmldom/xmldom";
import { linesOfParagraph } from "./paragraphs.ts";
import { phraseFinder } from "./phrases.ts";

const PLACE = /\{\{([^{}]+)\}\}/g;

interface Line {
  readonly place: string;
  readonly name: string;
  readonly start: number;
  readonly end: number;
}

/** As it stood there before the places were opened. */
function asSeen(paragraph: Element, lines: ReadonlyMap<string, string>) {
  const found: Line[] = [];
  let text = "";
  let from = 0;
  const whole = linesOfParagraph(paragraph);
  for (const { 0: place, 1: name = "", index } of whole.matchAll(PLACE)) {
    text += whole.slice(from, index);
    const start = text.length;
    text += lines.get(name) ?? "";
    found.push({ place, name, start, end: text.length });
    from = index + place.length;
  }
  return { text: text + whole.slice(from), lines: found.filter(({ start, end }) => end > start) };
}

/**
 * The phrases with the places for the lines in them. A new wording may have an answer instead of the line where the `answers`
 * leave that empty. Elsewhere one of the two would be lost, so such a phrase is not found.
 */
export function withPlacesForLines(
  phrases: Readonly<Record<string, string>>,
  paragraphs: readonly Element[],
  lines: ReadonlyMap<string, string>,
  answers: Readonly<Record<string, unknown>>,
): Readonly<Record<string, string>> {
  const opened = paragraphs.map((one) => asSeen(one, lines)).filter((one) => one.lines.length);
  if (!opened.length) return phrases;
  const withPlaces = ([phrase, wording]: [string, string]): [string, string][] => {
    const find = phraseFinder([phrase]);
    const own = opened.flatMap(({ text, lines: all }) =>
      find(text).flatMap(({ start, end }): [string, string][] => {
        let [old, fresh, from] = ["", "", start];
        let rest = wording;
        for (const line of all.filter((one) => one.start < end && one.end > start)) {
          const seen = text.slice(Math.max(start, line.start), Math.min(end, line.end));
          const at = rest.indexOf(seen);
          if (at < 0 && (answers[line.name] !== "" || !seen.trim())) return [];
          old += text.slice(from, Math.max(start, line.start)) + line.place;
          from = Math.min(end, line.end);
          if (at < 0) continue;
          fresh += rest.slice(0, at) + line.place;
          rest = rest.slice(at + seen.length);
        }
        return old ? [[old + text.slice(from, end), fresh + rest]] : [];
      }),
    );
    const isThere = !own.length || paragraphs.some((one) => find(linesOfParagraph(one)).length);
    return isThere ? [...own, [phrase, wording]] : own;
  };
  return Object.fromEntries(Object.entries(phrases).flatMap(withPlaces));
}
