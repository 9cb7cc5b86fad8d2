import path from "node:path";
import { wallClockOf } from "../../../shared/calendar/index.ts";
import type { FileContents } from "../../../shared/channels/index.ts";
import type { KnownMarks } from "../../../shared/records/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { distinct, fieldsOf, numberOf, recordsOf } from "../../../shared/values/index.ts";
import { readFileContents } from "../../documents/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import { failureText, log } from "./background.ts";
import { messagePages } from "./engine-history.ts";

/** The user waits for the card. */
const LONGEST_LOOK_MS = 3000;

type Mark = NonNullable<FileContents["marks"]>[number];

/** The tracked changes or the comments of a Word file, or the notes of slides. */
export interface FoundMarks extends KnownMarks {
  /**
   * Who has made those that don't come from this conversation. Without any, the user knows of them all. Null for notes, which
   * nobody signs.
   */
  readonly others: readonly string[] | null;
}

/** None where that can't be found out. */
export function findMarked(
  view: EngineSessionView,
  files: readonly string[],
  folder: string,
): Promise<FoundMarks[]> {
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
): Promise<FoundMarks[]> {
  const read = files
    .filter((file) => /\.(?:docx|pptx)$/i.test(file))
    .map(async (file) => ({ file, ...(await readFileContents(path.resolve(folder, file), signal)) }));
  const contents = await Promise.all(read);
  const others = new Set(contents.flatMap(({ marks = [] }) => marks));
  if (others.size > 0)
    for await (const messages of messagePages(view)) {
      const calls = messages.flatMap(({ parts }) => recordsOf(parts)).filter(({ type }) => type === "tool");
      for (const mark of others)
        if (calls.some(({ state }) => isFrom(fieldsOf(state), mark))) others.delete(mark);
      if (others.size === 0) break;
    }
  return contents.flatMap(({ file, marks = [], slidesWithNotes }) => {
    const ofKind = (code: KnownMarks["code"], isComment: boolean) => {
      const found = marks.filter((mark) => Boolean(mark.isComment) === isComment);
      const authors = found.flatMap((mark) => (others.has(mark) ? mark.author : []));
      return found.length > 0 ? [{ file, code, others: distinct(authors) }] : [];
    };
    return [
      ...ofKind("FILE_COMMENTS", true),
      ...ofKind("FILE_CHANGES", false),
      ...(slidesWithNotes ? [{ file, code: "FILE_NOTES" as const, others: null }] : []),
    ];
  });
}

/** Whoever saves the same file while a command runs has another name, which its words don't hold. */
function isFrom(call: Readonly<Record<string, unknown>>, { author, at }: Mark): boolean {
  const { start, end } = fieldsOf(call.time);
  const [began, ended] = [numberOf(start), numberOf(end)];
  if (!author || !began || !ended) return false;
  const isThen = wallClockOf(new Date(began)) <= at && at <= `${wallClockOf(new Date(ended))}Z`;
  return isThen && JSON.stringify(call.input ?? "").includes(author);
}
