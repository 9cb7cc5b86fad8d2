import { decodeText, lacksSigns } from "../../shared/charsets/index.ts";
import { readFirstBytes } from "../files/index.ts";
import { nameFiles } from "./file-verdicts.ts";

export const isWrittenText = (file: string): boolean => /\.(?:txt|md|csv|tsv|html?|svg)$/i.test(file);

/** One command may have made a hundred, and all of them alike. */
const MOST_TEXTS = 20;
const BEGINNING_BYTES = 64 * 1024;

/** For the model: its script has read a text wrongly, and no look at the result shows that. Empty where no sign is lost. */
export function describeLostSigns(folder: string, texts: readonly string[]): string {
  const spoilt = texts
    .slice(0, MOST_TEXTS)
    .filter((file) => lacksSigns(decodeText(readFirstBytes(file, BEGINNING_BYTES))));
  if (spoilt.length === 0) return "";
  return (
    `[Tovix: in ${nameFiles(folder, spoilt)}, invisible control characters stand where quotation marks, apostrophes, dashes ` +
    "or € belong, as when a script reads an older text in a wrong encoding. Write that again from what " +
    "`iconv -f ENCODING -t UTF-8` makes of the source, with the encoding that `read` names for it.]"
  );
}
