import { type CodedMessage, distinct, firstFiles } from "../../../../shared/values/index.ts";
import { realPathOf } from "../../../base/index.ts";
import { type AlikeFile, isClosing, type WrittenFile } from "../../../files/index.ts";
import { type MessageEnvelope, messageText } from "../../../store/index.ts";
import type { TurnCore } from "../../model/index.ts";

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
const codeOf = ({ sign, original }: AlikeFile): string =>
  (original ? undefined : WITHOUT_SOURCE[sign]) ?? LIKE_PRIVATE[sign];

/** One for each reason. */
export const notesOnAlike = (
  alike: readonly AlikeFile[],
): (CodedMessage & { readonly isClosed: boolean })[] =>
  [...Object.values(LIKE_PRIVATE), ...Object.values(WITHOUT_SOURCE)].flatMap((code) => {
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
  const answerTo = ({ place }: WrittenFile): MessageEnvelope | undefined =>
    answers.findLast(({ record }) =>
      record?.fileChanges?.some(({ filePath }) => realPathOf(filePath) === place),
    ) ?? answers.at(-1);
  const placed = files.map((file) => ({ file, answer: answerTo(file) }));
  for (const answer of distinct(placed.map((one) => one.answer))) {
    if (!answer?.turnId) return false;
    const { turnId } = answer;
    const own = placed.flatMap((one) => (one.answer === answer ? one.file : []));
    const added = notesOnAlike(own).map(({ isClosed: _, ...note }) => note);
    const notes = core.transcriptStore.addNotes(sessionId, turnId, added);
    const payload = { assistant: messageText(answer), notes };
    core.services.eventBus.emit(sessionId, {
      ...{ type: "assistant.checked", turnId, payload },
      source: "orchestrator",
    });
  }
  return true;
}
