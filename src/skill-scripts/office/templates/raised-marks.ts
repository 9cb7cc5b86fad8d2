/*
 * The extracted text shows a raised "[4]" as it does one in line. So where all marks of a kind are raised in a file, such as its
 * citations, a new one is raised like them.
 */
import type { Element } from "@xmldom/xmldom";
import { placeOf } from "./changed-places.ts";
import { formatOf, isLink, isOffLine, type Look, type looksOf, putIntoRuns } from "./looks.ts";
import { formulaAround, piecesAndBreaksOf, textOfPiece } from "./paragraphs.ts";
import { runsAt, type Tracking } from "./tracked-changes.ts";

type Looks = Awaited<ReturnType<typeof looksOf>>;

/**
 * Numbers in brackets behind a word. An entry of a bibliography begins with its own, and may end with the day on which somebody
 * read it, "[2027-01-01]".
 */
const MARK = /(?<=\S)\s?\p{Ps}\p{Nd}{1,3}(?!\p{Nd})[^\p{L}\p{Ps}\p{Pe}]*\p{Pe}/gu;

function marksIn(paragraph: Element, nameOf: Looks["nameOf"]) {
  let text = "";
  const pieces = piecesAndBreaksOf(paragraph).flatMap((piece) => {
    const start = text.length;
    text += textOfPiece(piece);
    return text.length > start ? { piece, start, end: text.length } : [];
  });
  return [...text.matchAll(MARK)].flatMap(({ 0: found, index }) => {
    const end = index + found.length;
    const start = end - found.trimStart().length;
    const own = pieces.filter((one) => one.end > start && one.start < end).map(({ piece }) => piece);
    if (own.some(formulaAround)) return [];
    return {
      ...{ start, end, first: own[0], isRaised: own.every((piece) => isOffLine(nameOf(piece))) },
      kind: found.replace(/\p{Nd}.*(?=\p{Pe})/su, ""),
      shown: placeOf(text, start, end, ["<sup>", "</sup>"]),
    };
  });
}

/** To be called before the wording changes, and its answer with the changed paragraphs after that. It names what it has raised. */
export function watchRaisedMarks(paragraphs: readonly Element[], { nameOf, wear }: Looks) {
  /** Null for a kind that also stands in line. */
  const looks = new Map<string, Look | null>();
  for (const paragraph of paragraphs)
    for (const { kind, first, isRaised } of marksIn(paragraph, nameOf)) {
      const format = first && formatOf(first);
      // Each may be a link to its own source.
      const look = { paragraph, format: format ? (format.cloneNode(true) as Element) : null, link: null };
      if (!isRaised || isLink(look)) looks.set(kind, null);
      else if (!looks.has(kind)) looks.set(kind, look);
    }
  return async (changed: readonly Element[], tracking: Tracking | null): Promise<string[]> => {
    const raised: string[] = [];
    for (const paragraph of looks.size ? changed : [])
      for (const { kind, start, end, isRaised, shown } of marksIn(paragraph, nameOf)) {
        const look = looks.get(kind);
        if (isRaised || !look) continue;
        putIntoRuns(paragraph);
        for (const run of runsAt(paragraph, start, end - start))
          if (run.localName === "r") await wear(run, look, tracking);
        raised.push(shown);
      }
    return raised;
  };
}
