/*
 * The rent of two tenants may stand in the same line, and a list may say the same twice. So one that is meant can be named with the
 * lines beside it, the heading above it, as a table's row is, or the number that Word sets before it.
 */
import type { Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { clauseNumbersIn, MAIN } from "../word/clause-numbers.ts";
import { withoutLabelLike } from "./counted-lines.ts";
import { besideIt } from "./final-text.ts";
import { type Heading, headingsIn } from "./named-parts.ts";
import { type NamedRows, ROW } from "./named-rows.ts";
import { linesOfParagraph } from "./paragraphs.ts";
import { asRead } from "./phrases.ts";
import { nameOfLine } from "./rows-alike.ts";

const linesIn = (text: string): string[] =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);

/**
 * What becomes of each old line. Where there are fewer or more new ones, those of the shorter text stand in the other as they are.
 * Null where they don't, or where nothing says which of several lines is meant.
 */
function wordingsOf(old: readonly string[], wording: string): string[] | null {
  // Each new line keeps the empty ones below it.
  const spaced = wording.trim().split(/\n(?=.*\S)/);
  const fresh = linesIn(wording);
  if (old.length === fresh.length) return [...fresh];
  if (!fresh.length && old.length > 1) return null;
  const [shorter, longer] = old.length < fresh.length ? [old, fresh] : [fresh, old];
  let from = 0;
  const places = shorter.map((line) => {
    const place = longer.findIndex((one, index) => index >= from && asRead(one) === asRead(line));
    from = place < 0 ? longer.length : place + 1;
    return place;
  });
  if (places.includes(-1)) return null;
  if (shorter === fresh) return old.map((line, index) => (places.includes(index) ? line : ""));
  // New ones stand below the line above them.
  return old.map((_, index) =>
    spaced
      .slice(index ? places[index] : 0, places[index + 1])
      .join("\n")
      .trim(),
  );
}

interface Line {
  readonly paragraph: Element;
  readonly text: string;
  readonly read: string;
  /** With the number that Word sets before it. */
  readonly counted: string;
  readonly label: string;
  readonly headings: readonly Heading[];
}

async function linesOf(file: OfficePackage, paragraphs: readonly Element[]): Promise<Line[]> {
  const [body] = file.has(MAIN) ? elementsIn(await file.part(MAIN), "body") : [];
  const [numbers, all] = [await clauseNumbersIn(file), body ? await headingsIn(file, body) : []];
  const known = new Map(all.map((one) => [one.paragraph, one]));
  let headings: Heading[] = [];
  return paragraphs.flatMap((paragraph) => {
    const text = linesOfParagraph(paragraph).trim();
    const above = headings;
    const own = known.get(paragraph);
    if (own) headings = [];
    for (let one = own; one; one = one.above) headings.unshift(one);
    const label = numbers.get(paragraph)?.label ?? "";
    const counted = label && asRead(`${label} ${text}`);
    return text ? [{ paragraph, text, read: asRead(text), counted, label, headings: above }] : [];
  });
}

/** The lines that an old text names, one after the other. The first ones may be headings further up, which are null here. */
function linesNamed(old: readonly string[], lines: readonly Line[]): (Line | null)[][] {
  const wanted = old.map(asRead);
  const isAlone = old.length === 1;
  const isCalled = (line: Line | undefined, name: string) =>
    line?.counted === name || (!isAlone && line?.read === name);
  const below = (count: number) =>
    lines.flatMap(({ headings }, start) => {
      const own = lines.slice(start, start + old.length - count);
      const isBelow = old
        .slice(0, count)
        .every((name) => headings.some(({ names }) => names.includes(nameOfLine(name))));
      const isMeant = isBelow && wanted.slice(count).every((name, index) => isCalled(own[index], name));
      return isMeant ? [[...Array<null>(count).fill(null), ...own]] : [];
    });
  const beside = isAlone ? [] : below(0);
  if (beside.length) return beside;
  // Several with that number, or below that heading, are not certain.
  const found = old.map((_, count) => below(count)).find((some) => some.length) ?? [];
  return found.length === 1 ? found : [];
}

export interface NamedLines extends NamedRows {
  /** All that each phrase names, with the headings above them, whether their words change or not. */
  readonly named: ReadonlyMap<string, ReadonlySet<Element>>;
}

/** Headings further up have no line of their own in a place. */
const paragraphsOf = (place: readonly (Line | null)[], old: readonly string[]): Element[] => {
  const lines = place.flatMap((line) => line ?? []);
  const above = old.filter((_, index) => !place[index]).map(nameOfLine);
  const headings = lines[0]?.headings.filter(({ names }) => above.some((name) => names.includes(name)));
  return [...(headings ?? []), ...lines].map(({ paragraph }) => paragraph);
};

/** The rows, and with them the paragraphs that a phrase names by what stands beside them. */
export async function withNamedLines(
  file: OfficePackage,
  rows: NamedRows,
  paragraphs: readonly Element[],
  changes: Readonly<Record<string, string>>,
): Promise<NamedLines> {
  const texts = paragraphs.map(linesOfParagraph);
  const ofLines = Object.entries(changes)
    // Within a paragraph, a line end is part of its text, and so is a number.
    .filter(([phrase]) => !ROW.test(phrase) && !texts.some((text) => text.includes(phrase)))
    .map(([phrase, wording]) => ({ phrase, old: linesIn(phrase), wording }));
  if (!ofLines.length) return { ...rows, named: new Map() };
  const lines = await linesOf(file, paragraphs);
  const named = ofLines.flatMap(({ phrase, old, wording: whole }) => {
    const wordings = wordingsOf(old, whole) ?? [];
    const isChanged = (index: number) => wordings[index] !== old[index];
    const places = wordings.length ? linesNamed(old, lines) : [];
    if (!places.length || places[0]?.some((line, index) => !line && isChanged(index))) return [];
    const rewordings = places.flat().flatMap((line, place) => {
      const index = place % old.length;
      if (!line || !isChanged(index)) return [];
      const wording = wordings[index] ?? "";
      const isCounted = line.read !== asRead(old[index] ?? "");
      const plain = isCounted ? withoutLabelLike(line.label, wording) : wording;
      return [{ paragraphs: [line.paragraph], changes: { [line.text]: plain } }];
    });
    const paragraphs = new Set(places.flatMap((place) => paragraphsOf(place, old)));
    return [{ phrase, places: places.map(() => `[${phrase}]`), rewordings, paragraphs }];
  });
  const rewordings = named.flatMap((one) => one.rewordings);
  return {
    ...rows,
    places: new Map([...rows.places, ...named.map(({ phrase, places }) => [phrase, places] as const)]),
    paragraphs: new Set([...rows.paragraphs, ...rewordings.flatMap((one) => one.paragraphs)]),
    rewordings: [...rows.rewordings, ...rewordings],
    named: new Map(named.map(({ phrase, paragraphs }) => [phrase, paragraphs])),
  };
}

/** Whether a paragraph is one of these, or a new one right beside them. */
export function isAmong(
  lines: ReadonlySet<Element>,
  paragraph: Element,
  isNew: (paragraph: Element) => boolean,
): boolean {
  if (!isNew(paragraph)) return lines.has(paragraph);
  return (["previousSibling", "nextSibling"] as const).some((side) => {
    let other = besideIt(paragraph, side);
    while (other && isNew(other)) other = besideIt(other, side);
    return other !== null && lines.has(other);
  });
}
