import path from "node:path";
import { wallClockOf } from "../../../shared/calendar/index.ts";
import type { FileContents } from "../../../shared/channels/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { distinct, fieldsOf, numberOf, recordsOf } from "../../../shared/values/index.ts";
import { readFileContents } from "../../documents/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import { failureText, log } from "./background.ts";
import { messagePages } from "./engine-history.ts";

/** The user waits for the card. */
const LONGEST_LOOK_MS = 3000;

type Mark = NonNullable<FileContents["marks"]>[number];

/** A Word file with tracked changes or comments. */
export interface MarkedFile {
  readonly file: string;
  /** Who has made those that don't come from this conversation. Without any, the user knows of them all. */
  readonly others: readonly string[];
}

/** None where that can't be found out. */
export function findMarked(
  view: EngineSessionView,
  files: readonly string[],
  folder: string,
): Promise<MarkedFile[]> {
  const late = new AbortController();
  const looking = lookForMarks(view, files, folder, late.signal).catch((error) => {
    log.warn("not known who has marked the files of a mail: %s", failureText(error));
    return [];
  });
  return withinTime(looking, LONGEST_LOOK_MS, () => {
    late.abort();
    return [];
  });
}

async function lookForMarks(
  view: EngineSessionView,
  files: readonly string[],
  folder: string,
  signal: AbortSignal,
): Promise<MarkedFile[]> {
  const read = files
    .filter((file) => /\.docx$/i.test(file))
    .map(async (file) => {
      const contents = await readFileContents(path.resolve(folder, file), signal);
      return { file, marks: contents?.marks ?? [] };
    });
  const marked = (await Promise.all(read)).filter(({ marks }) => marks.length > 0);
  const others = new Set(marked.flatMap(({ marks }) => marks));
  if (others.size === 0) return [];
  for await (const messages of messagePages(view)) {
    const calls = messages.flatMap(({ parts }) => recordsOf(parts)).filter(({ type }) => type === "tool");
    for (const mark of others)
      if (calls.some(({ state }) => isFrom(fieldsOf(state), mark))) others.delete(mark);
    if (others.size === 0) break;
  }
  return marked.map(({ file, marks }) => ({
    file,
    others: distinct(marks.flatMap((mark) => (others.has(mark) ? mark.author : []))),
  }));
}

/** Whoever saves the same file while a command runs has another name, which its words don't hold. */
function isFrom(call: Readonly<Record<string, unknown>>, { author, at }: Mark): boolean {
  const { start, end } = fieldsOf(call.time);
  const [began, ended] = [numberOf(start), numberOf(end)];
  if (!author || !began || !ended) return false;
  const isThen = wallClockOf(new Date(began)) <= at && at <= `${wallClockOf(new Date(ended))}Z`;
  return isThen && JSON.stringify(call.input ?? "").includes(author);
}
