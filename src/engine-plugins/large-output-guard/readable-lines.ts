import { foldLongLines, MAX_READABLE_LINE } from "../../shared/values/index.ts";

const STRING_OR_COMMA = /"[^"\\]*(?:\\.[^"\\]*)*"|,/g;
const ESCAPED: Readonly<Record<string, string>> = { n: "\n", r: "", t: "\t", '"': '"', "\\": "\\" };

/** Programs print JSON in one line, with a whole document in it. Here it gets lines that can be read and searched. */
export const inReadableLines = (text: string): string =>
  foldLongLines(
    text
      .split("\n")
      .map((line) => (line.length > MAX_READABLE_LINE && isJson(line) ? laidOut(line) : line))
      .join("\n"),
  );

function isJson(line: string): boolean {
  try {
    JSON.parse(line);
    return true;
  } catch {
    return false;
  }
}

/** Works on the text itself, since a parsed number may have lost digits. */
const laidOut = (line: string): string =>
  line.replace(STRING_OR_COMMA, (piece) =>
    piece === "," ? ",\n" : piece.replace(/\\(.)/g, (whole, sign) => ESCAPED[sign] ?? whole),
  );
