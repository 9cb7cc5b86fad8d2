/*
 * Keeps the notes below an answer that tell which written files were closed to others, and why.
 * Files come in with a sign, which picks a note code; the notes are added to the answer whose turn
 * changed the file, and are recoded once the user opens the files. Both ways go through one helper
 * that stores the change first and then tells the page, and files are matched to answers by real
 * path.
 */
import { isUnsurelyClosed, mayBeOpened } from "../../../../shared/turn/index.ts";
import { type CodedMessage, distinct, firstFiles } from "../../../../shared/values/index.ts";
import { realPathOf } from "../../../base/index.ts";
import { type AlikeFile, isClosing, openWritten, type WrittenFile } from "../../../files/index.ts";
import { type MessageEnvelope, messageText } from "../../../store/index.ts";
import type { TurnCore } from "../../model/index.ts";
import { workspaceFolderOf } from "../archive/index.ts";

/** By what speaks for a file's being private. */
const LIKE_PRIVATE: Readonly<Record<AlikeFile["sign"], string>> = {
  words: "privatePlaceAlike",
  form: "privatePlaceSameForm",
  unread: "privatePlaceUnread",
  job: "privatePlaceOfJob",
  told: "privatePlaceTold",
  unjudged: "privatePlaceUnjudged",
  ordered: "privatePlaceOrdered",
  again: "privatePlaceAgain",
  shared: "privatePlaceShared",
  name: "privatePlaceSameName",
  size: "privatePlaceSameSize",
};

/** Where nobody can say which private file that comes from. */
const WITHOUT_SOURCE: Partial<typeof LIKE_PRIVATE> = {
  told: "privatePlaceToldHere",
  ordered: "privatePlaceOrderedHere",
};
/**
 * Only "told" and "ordered" have a wording without a source: "told" without an original gives
 * "privatePlaceToldHere", while "words" without one still gives "privatePlaceAlike".
 */
const codeOf = ({ sign, original }: AlikeFile): string =>
  (original ? undefined : WITHOUT_SOURCE[sign]) ?? LIKE_PRIVATE[sign];

/** One for each reason. */
export const notesOnAlike = (
  alike: readonly AlikeFile[],
): (CodedMessage & { readonly isClosed: boolean })[] =>
  [...Object.values(LIKE_PRIVATE), ...Object.values(WITHOUT_SOURCE)].flatMap((code) => {
    // Notes follow the order of the tables, not of the files: with signs size, words, words there
    // are two notes, first the one for words with two files, then the one for size. A note counts
    // as closed as soon as one of its files is closing.
    const files = alike.filter((file) => codeOf(file) === code);
    const names = firstFiles(files.map(({ name }) => name));
    const originals = firstFiles(distinct(files.map(({ original }) => original)));
    return files.length > 0 ? { code, params: { names, originals }, isClosed: files.some(isClosing) } : [];
  });

/**
 * The model judges what a turn has written when its answer stands already, so that answer gets the note. False while another one is about
 * to be stored, which may be the one.
 */
export function tellOfClosedFiles(core: TurnCore, sessionId: string, files: readonly WrittenFile[]): boolean {
  if (core.isClosed || core.states.get(sessionId)?.finalizing) return false;
  const answers = core.transcriptStore
    .getCommittedMessages(sessionId)
    .filter(({ role, meta }) => role === "assistant" && meta?.superseded !== true);
  // The latest answer that changed the file gets the note; a file that no record lists goes to the
  // newest answer that is not superseded.
  const answerTo = ({ place }: WrittenFile): MessageEnvelope | undefined =>
    answers.findLast(({ record }) =>
      record?.fileChanges?.some(({ filePath }) => realPathOf(filePath) === place),
    ) ?? answers.at(-1);
  const placed = files.map((file) => ({ file, answer: answerTo(file) }));
  for (const answer of distinct(placed.map((one) => one.answer))) {
    if (!answer?.turnId) return false;
    // Compared by identity, which works because each answer here comes from the same list.
    const own = placed.flatMap((one) => (one.answer === answer ? one.file : []));
    const added = notesOnAlike(own).map(({ isClosed: _, ...note }) => note);
    changeNotes(core, sessionId, answer, (notes) => [...notes, ...added]);
  }
  return true;
}

function changeNotes(
  { transcriptStore, services }: TurnCore,
  sessionId: string,
  answer: MessageEnvelope,
  change: Parameters<TurnCore["transcriptStore"]["changeNotes"]>[2],
): void {
  const turnId = answer.turnId ?? "";
  // The event carries the notes as the store returns them, so the page shows what was stored, with
  // the answer's text unchanged.
  const notes = transcriptStore.changeNotes(sessionId, turnId, change);
  const payload = { assistant: messageText(answer), notes };
  services.eventBus.emit(sessionId, {
    ...{ type: "assistant.checked", turnId, payload },
    source: "orchestrator",
  });
}

const filesWrittenIn = (answers: readonly MessageEnvelope[]): readonly string[] =>
  answers
    .flatMap(({ record }) => record?.fileChanges ?? [])
    .flatMap(({ filePath, status }) => (status === "deleted" ? [] : realPathOf(filePath)));

/**
 * The user has looked at what a turn has written, and opens to all what was closed to others for that. False where some of it stays closed.
 */
export async function openClosedFiles(core: TurnCore, sessionId: string, turnId: string): Promise<boolean> {
  const messages = core.transcriptStore.getCommittedMessages(sessionId);
  // When no answer has this turn id the index is -1, so the lookup gives undefined and the check
  // below ends the call before the slice could start at 0.
  const at = messages.findLastIndex((message) => message.role === "assistant" && message.turnId === turnId);
  const answer = messages[at];
  const folder = workspaceFolderOf(core.services, sessionId);
  if (!answer || !folder || !mayBeOpened(answer.meta?.notes ?? [])) return false;
  const written = filesWrittenIn([answer]);
  const changedSince = filesWrittenIn(messages.slice(at + 1));
  // The files are opened before the notes change, so a note never says "opened" while a file
  // stayed closed. Paths changed by later messages are passed along too.
  if (written.length === 0 || !(await openWritten(folder, sessionId, written, changedSince))) return false;
  changeNotes(core, sessionId, answer, (notes) =>
    notes.map((note) => (isUnsurelyClosed(note) ? { ...note, code: "privatePlaceOpened" } : note)),
  );
  return true;
}
