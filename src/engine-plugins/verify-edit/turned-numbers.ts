/* Arabic words turn a number behind them, as in "هاتف 011-4567890". Whoever writes the file doesn't see that. */
import { readFile, stat } from "node:fs/promises";
import path from "node:path";
import { textsOfEntries } from "../../shared/calendar/index.ts";
import { turnedLinesOf, turnedTextsInScripts } from "../../shared/html-order/index.ts";
import {
  askWhetherOne,
  asTyped,
  directionOfLines,
  turnsNumbers,
  unclearRowsIn,
} from "../../shared/text-direction/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { WORK_FOLDER } from "../work-folder.ts";
import { extensionOf } from "./structure.ts";

/** Judging a long page would hold the engine. */
const MAX_BYTES = 256 * 1024;
const MOST_LINES = 10;
const MOST_SIGNS = 120;

/**
 * The direction is worked out once from all texts together and given to the test of each line, so
 * a line is judged within the whole content and not alone.
 */
function turnedIn(texts: readonly string[]): string[] {
  const around = directionOfLines(texts.join("\n"));
  return texts.flatMap((text) => text.split("\n")).filter((line) => turnsNumbers(line, around));
}

const IN_MARKUP =
  'Put each such number into <bdi dir="ltr">…</bdi>, unless a script or a style sheet of its own keeps it in order.';
const IN_SCRIPT =
  'Let the script put each such number into <bdi dir="ltr">…</bdi>, or write the sign \\u200e right before it where it sets plain text, unless a style sheet keeps it in order.';
const IN_DRAWING =
  "Write the sign U+200E right before each such number. In a picture that draw_svg.cjs makes of the file, they are in order anyway.";
const IN_TEXT =
  "Where people will read the file in programs of theirs, write the sign U+200E right before each such number. Leave it out of what programs read, and of what is to be copied into forms.";
const IN_ENTRIES = `${IN_TEXT} A mail to which the file is attached does that by itself.`;

const AMONG_WORDS = "since they stand among Arabic words";

/**
 * One way of reading a kind of file: how to get the turned lines, how to mend them, and the reason
 * that the message names, which is `AMONG_WORDS` when left out.
 */
type Reader = readonly [readTurned: (content: string) => string[], mend: string, why?: string];
/**
 * Markup and scripts need different remedies, so a page is read twice and may bring two messages.
 */
const PAGE: readonly Reader[] = [
  [turnedLinesOf, IN_MARKUP],
  [turnedTextsInScripts, IN_SCRIPT, "where its script writes them among Arabic words"],
];
const ENTRIES: readonly Reader[] = [[(content) => turnedIn(textsOfEntries(content)), IN_ENTRIES]];
/**
 * The keys must be lower-case and begin with the dot, as `extensionOf` returns them. A kind that
 * is missing here gets no advice.
 */
const READERS: Readonly<Record<string, readonly Reader[]>> = {
  ...{ ".html": PAGE, ".htm": PAGE },
  ...{ ".ics": ENTRIES, ".vcf": ENTRIES },
  ".svg": [[turnedLinesOf, IN_DRAWING]],
  ".txt": [[(content) => turnedIn([content]), IN_TEXT]],
};

/** What the model is told of a file that people may read as it is. Our own programs mend what they make of one in the work folder. */
export async function turnedNumbersIn(file: string): Promise<string[]> {
  const readers = READERS[extensionOf(file)];
  // Whole path segments are compared, so a folder whose name merely begins like the work folder is
  // still read.
  if (!readers || file.split(path.sep).includes(WORK_FOLDER)) return [];
  // The size is asked before the content is loaded. If the file is gone, the rejection goes to the
  // caller, as nothing here catches it.
  if ((await stat(file)).size > MAX_BYTES) return [];
  const content = await readFile(file, "utf8");
  return readers.map((reader) => adviceOn(file, content, reader)).filter(Boolean);
}

/** The whole of what stands turned there may be several numbers, which are right so. */
const mayBeRight = (line: string): boolean =>
  unclearRowsIn(line).length > 0 && !turnsNumbers(line, undefined, []);

function adviceOn(file: string, content: string, [readTurned, mend, why = AMONG_WORDS]: Reader): string {
  // Trimming comes before `distinct`, so lines that differ only in their outer spaces are told
  // once.
  const found = distinct(readTurned(content).map((line) => asTyped(line).trim()));
  const unclear = found.filter(mayBeRight);
  const question = askWhetherOne(unclear.join("\n"), `Several are right as they are. For one: ${mend}`);
  const lines = found.filter((line) => !unclear.includes(line));
  // With only unclear lines left, the question stands alone. If there is no question either, the
  // result is an empty string, which `turnedNumbersIn` filters out.
  if (!lines.length) return question && `${file}: ${question}`;
  // Each line is cut before it is quoted, so the cut cannot split an escape or lose the closing
  // quote.
  const shown = lines.slice(0, MOST_LINES).map((line) => JSON.stringify(line.slice(0, MOST_SIGNS)));
  // Of 13 lines, 10 are shown and the text ends with ", and 3 more lines".
  const more = lines.length > MOST_LINES ? `, and ${lines.length - MOST_LINES} more lines` : "";
  return `Readers of ${file} see numbers turned, as 003-2027 for 2027-003, ${why}: ${shown.join(", ")}${more}. ${mend} Mend only what you have written, and tell the user of what stood there before.${question && ` ${question}`}`;
}
