import { setImmediate as nextRound } from "node:timers/promises";
import { distinct } from "../../shared/values/index.ts";
import { errorMessage, getLogger, sha256Hex } from "../base/index.ts";
import type { ConversationsWork } from "./conversations-work.ts";
import type { ReadBefore } from "./given-work.ts";
import { cellsOfRows, columnsToldIn, type Marks, marksIn, saysSameAs, tellsFigures } from "./phrases.ts";
import { closedPlaces, filesIn } from "./private-contents.ts";
import { linesIn } from "./private-lists.ts";
import { findPrivatePlaces } from "./private-places.ts";
import { SKIPPED_NAMES } from "./renamed-private-places.ts";
import { type ReadFile, readAll } from "./told-elsewhere.ts";

/** By the digest of a private file's text with an answer: a long conversation has thousands, which stay as they are. */
const known = new Map<string, boolean>();
const MOST_KNOWN = 50_000;

export const NOTHING_READ: ReadBefore = { files: [], answers: [] };

/** By what its tools had answered until then, in whatever form. */
export async function findReadBefore(
  workspace: string,
  { sessionId, answersBefore }: Pick<ConversationsWork, "sessionId" | "answersBefore">,
): Promise<ReadBefore> {
  const files: string[] = [];
  const told = new Set<string>();
  try {
    const lines = linesIn(findPrivatePlaces(workspace).workspaces).filter(({ isOwn }) => !isOwn);
    for (const [place, since] of closedPlaces(lines)) {
      const answers = distinct(answersBefore(since));
      if (answers.length === 0) continue;
      for (const file of await readAll(await filesIn([place], { skipped: SKIPPED_NAMES }))) {
        const telling = await findTelling(file, answers);
        if (telling.length > 0) files.push(file.place);
        for (const answer of telling) told.add(answer);
      }
    }
  } catch (error) {
    getLogger("files").warn("what %s had read was not looked for: %s", sessionId, errorMessage(error));
  }
  return { files, answers: [...told] };
}

async function findTelling({ text }: ReadFile, answers: readonly string[]): Promise<string[]> {
  const ofFile = sha256Hex(text);
  let secret: { readonly marks: Marks; readonly cells: ReturnType<typeof cellsOfRows> } | undefined;
  const telling: string[] = [];
  for (const answer of answers) {
    const key = sha256Hex(ofFile + answer);
    let isTelling = known.get(key);
    if (isTelling === undefined) {
      await nextRound();
      secret ??= { marks: marksIn(text), cells: cellsOfRows(text) };
      isTelling = tells(answer, secret.marks, text) || columnsToldIn(answer, secret.cells).length > 0;
      if (known.size >= MOST_KNOWN) known.clear();
      known.set(key, isTelling);
    }
    if (isTelling) telling.push(answer);
  }
  return telling;
}

function tells(answer: string, secret: Marks, text: string): boolean {
  const marks = marksIn(answer);
  if (saysSameAs(secret, marks, new Set())) return true;
  if (!tellsFigures(marks.figures, secret)) return false;
  if (secret.figures.size > 1) return true;
  // Another file may have a single one by chance, such as an area code, but not what stands around it.
  const isAround = (line: string) => marksIn(line).figures.size > 0;
  return text.split(/[\n\f]/).some((line) => isAround(line) && signsOf(answer).includes(signsOf(line)));
}

/** Each tool shows a line in its own way. */
const signsOf = (text: string): string => text.replace(/[^\p{L}\p{N}]+/gu, "");
