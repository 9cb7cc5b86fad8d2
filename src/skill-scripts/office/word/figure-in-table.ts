import type { Element } from "@xmldom/xmldom";
import { escapeRegExp } from "../../../shared/values/index.ts";
import { elementsIn } from "../office-package.ts";
import { nearest, replaceInParagraph, textOfParagraph } from "../templates/paragraphs.ts";
import { type Manuscript, type Place, plainText } from "../text/manuscript.ts";
import { piecesOf } from "./blocks.ts";
import { CAPTION, captionIn } from "./captions.ts";
import { phraseFinder } from "./phrase-finder.ts";
import { bare, linesIn, picturesOver } from "./pictures.ts";

interface FigureInTable {
  readonly picture: Element;
  /** Answers the old words of those that changed. */
  readonly writeCaptions: () => string[];
}

const captionsOf = (block: Manuscript["blocks"][number]): string[] => {
  if (block.kind === "picture") return block.caption.split("\n");
  return block.kind === "paragraph" ? plainText(block.spans).split("\n") : [""];
};

/** "图 3-5" of "图3-5 西岸". */
const nameIn = (line: string) => {
  const [, label, number] = captionIn(line) ?? [];
  return number ? bare(`${label}${number}`).replace(/[.–]/g, "-").toLowerCase() : null;
};
const wordsIn = (line: string) => line.replace(CAPTION, "");

/**
 * Figures side by side in a table have captions of their own there. A new text that is one of them again, with or without a
 * picture, and has its place beside or behind a line of that table, means that figure.
 */
export function figureInTable(
  body: Element,
  { after, before }: Place,
  blocks: Manuscript["blocks"],
): FigureInTable | null {
  const captions = blocks.flatMap(captionsOf);
  const names = captions.map(nameIn);
  if (!names.length || names.includes(null) || blocks.slice(1).some(({ kind }) => kind === "picture"))
    return null;
  for (const table of elementsIn(body, "tbl").filter((one) => !nearest(one, ["tbl"]))) {
    const lines = linesIn(table);
    const find = phraseFinder(lines.map(piecesOf));
    const has = (phrase: string) => phrase !== "" && find(phrase).length > 0;
    const named = lines.filter((line) => nameIn(textOfParagraph(line)));
    const old = names.flatMap((name) => named.find((line) => nameIn(textOfParagraph(line)) === name) ?? []);
    const [first] = old;
    // Right above the first one, it is a new figure.
    const isMeant = has(after) || (has(before) && first !== named[0]);
    if (!first || old.length < names.length || !isMeant) continue;
    const [[picture, another] = []] = picturesOver(first, table);
    if (!picture || another) continue;
    const writeCaptions = () =>
      old.flatMap((line, index) => {
        const [was, now] = [textOfParagraph(line), wordsIn(captions[index] ?? "")];
        if (!wordsIn(was) || wordsIn(was) === now) return [];
        replaceInParagraph(line, new RegExp(`${escapeRegExp(wordsIn(was))}$`, "gu"), () => now);
        return [was];
      });
    return { picture, writeCaptions };
  }
  return null;
}
