/* "Note: in euros." may stand below each table. Named together with one, it means the line beside that alone. */
import type { Element } from "@xmldom/xmldom";
import { beside, isEmptyLine, isThing, type Side } from "../word/captions.ts";
import { bare, linesIn, textOf } from "../word/pictures.ts";
import { linesOfParagraph } from "./paragraphs.ts";

/** The blocks right above or below that have some of these lines and no others, with the empty ones between. */
export function blocksBeside(from: Element, side: Side, lines: readonly string[]): Element[] {
  const wanted = new Set(lines.map(bare));
  const found: Element[] = [];
  let upTo = 0;
  for (let next = beside(from, side); next && !isThing(next); next = beside(next, side)) {
    const own = linesOfParagraph(next).split("\n").map(bare).filter(Boolean);
    if (!isEmptyLine(next) && !(own.length && own.every((line) => wanted.has(line)))) break;
    found.push(next);
    if (own.length) upTo = found.length;
    for (const line of own) wanted.delete(line);
  }
  return found.slice(0, upTo);
}

/** How many lines of the text say this alone. */
export function lineCounter(bodies: readonly Element[]): (line: string) => number {
  const times = new Map<string, number>();
  for (const line of bodies.flatMap(linesIn).map(textOf).map(bare))
    times.set(line, (times.get(line) ?? 0) + 1);
  return (line) => times.get(bare(line)) ?? 0;
}

/** Of the phrases that go, one which stands beside what goes in the same run, and elsewhere as well. */
export function lineOfSeveral(
  phrases: Readonly<Record<string, string>>,
  figures: readonly (readonly Element[])[],
  timesOf: (line: string) => number,
): string | undefined {
  const going = Object.keys(phrases).filter((phrase) => !phrases[phrase]);
  const repeated = going.filter((phrase) => timesOf(phrase) > 1);
  const near = (repeated.length ? figures : []).flatMap((figure) => [
    ...(figure[0] ? blocksBeside(figure[0], "previousSibling", going) : []),
    ...(figure.at(-1) ? blocksBeside(figure.at(-1) as Element, "nextSibling", going) : []),
  ]);
  return repeated.find((phrase) => {
    const own = new Set(near.filter((block) => bare(textOf(block)) === bare(phrase)));
    return own.size > 0 && own.size < timesOf(phrase);
  });
}
