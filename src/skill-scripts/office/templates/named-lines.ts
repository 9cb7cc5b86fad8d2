/* The rent of two tenants may stand in the same line. So one that is meant can be named with the lines right above it, as a table's row is. */
import type { Element } from "@xmldom/xmldom";
import { type NamedRows, ROW } from "./named-rows.ts";
import { linesOfParagraph } from "./paragraphs.ts";
import { asRead } from "./phrases.ts";

const linesIn = (text: string): string[] =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);

/** The rows, and with them the paragraphs that a phrase of several lines names. Its new wording has as many. */
export function withNamedLines(
  rows: NamedRows,
  paragraphs: readonly Element[],
  changes: Readonly<Record<string, string>>,
): NamedRows {
  const ofLines = Object.entries(changes)
    .map(([phrase, wording]) => ({ phrase, old: linesIn(phrase), fresh: linesIn(wording) }))
    .filter(({ phrase, old, fresh }) => old.length > 1 && old.length === fresh.length && !ROW.test(phrase));
  if (!ofLines.length) return rows;
  const texts = paragraphs
    .map((paragraph) => ({ paragraph, text: linesOfParagraph(paragraph).trim() }))
    .filter(({ text }) => text)
    .map((one) => ({ ...one, read: asRead(one.text) }));
  const named = ofLines.flatMap(({ phrase, old, fresh }) => {
    // Within a paragraph, a line end is part of its text.
    if (texts.some(({ text }) => text.includes(phrase))) return [];
    const wanted = old.map(asRead);
    const starts = texts.flatMap((_, start) =>
      wanted.every((line, index) => texts[start + index]?.read === line) ? start : [],
    );
    const rewordings = old.flatMap((line, index) => {
      const own = starts.flatMap((start) => texts[start + index]?.paragraph ?? []);
      const text = fresh[index] ?? "";
      return own.length && text !== line ? { paragraphs: own, changes: { [line]: text } } : [];
    });
    return starts.length ? { phrase, places: starts.map(() => `[${phrase}]`), rewordings } : [];
  });
  const rewordings = named.flatMap((one) => one.rewordings);
  return {
    ...rows,
    places: new Map([...rows.places, ...named.map(({ phrase, places }) => [phrase, places] as const)]),
    paragraphs: new Set([...rows.paragraphs, ...rewordings.flatMap((one) => one.paragraphs)]),
    rewordings: [...rows.rewordings, ...rewordings],
  };
}
