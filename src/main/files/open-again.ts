/*
 * What was closed to others for what a conversation had written there opens again once that is gone. More may have been written there
 * meanwhile, so what everybody could read before is known by its lines.
 */
import path from "node:path";
import { writtenCopies } from "../config/index.ts";
import type { ChangedFile, ConversationsWork } from "./conversations-work.ts";
import {
  doubtsAbout,
  type GivenWork,
  givenTo,
  judgeSaid,
  linesOfChanged,
  linesWithout,
  writtenAt,
} from "./given-work.ts";
import { numbersIn, surelyMarked, sureMarkOf } from "./phrases.ts";
import { findOpenBefore, keepOpenBefore, Reader } from "./private-contents.ts";

/** Of a file that is closed for what a turn has written there. */
export async function noteOpenBefore(file: ChangedFile): Promise<void> {
  const lines = await linesOfChanged(file);
  if (!lines) return;
  const { earlier, before, now } = lines;
  const hasCome = linesWithout(now, before).length > 0;
  keepOpenBefore(file.place, {
    digest: earlier ? await new Reader().digestOfBytes(earlier) : "",
    ...(hasCome && { lines: [...surelyMarked(before)].join(" ") }),
  });
}

/** Of the files that the turn has changed, those that no longer tell what they were closed for, by the conversation's model. */
export async function findOpenAgain(
  workspace: string,
  work: GivenWork & ConversationsWork,
): Promise<readonly string[]> {
  const { given, before } = givenTo(workspace, work.sessionId);
  if (given.length === 0) return [];
  const isOwn = (file: string) =>
    writtenCopies().some(
      ({ copy, sessionId, isListed }) => isListed && copy === file && sessionId === work.sessionId,
    );
  const found = [];
  for (const file of work.files) {
    const { place } = file;
    const openBefore = findOpenBefore(place);
    if (openBefore?.lines === undefined || !isOwn(place)) continue;
    const time = writtenAt(place);
    const lines = await linesOfChanged(file);
    // As long as nothing has gone, it tells what it was closed for.
    if (!lines || linesWithout(lines.before, lines.now).length === 0) continue;
    const open = numbersIn(openBefore.lines);
    const [known, come] = [true, false].map((isOpen) =>
      lines.now.filter((line) => open.has(sureMarkOf(line)) === isOpen).join("\n"),
    );
    found.push({ place, time, isNew: openBefore.digest === "", text: come ?? "", before: known ?? "" });
  }
  const doubtful = found.filter(({ text }) => text);
  const said = doubtful.map((file) => ({
    name: path.basename(file.place),
    doubts: doubtsAbout(file),
    read: async () => file,
  }));
  const verdicts = await judgeSaid(workspace, { given, before }, said, work);
  const telling = doubtful.filter((_file, index) => verdicts[index]?.every(Boolean) ?? true);
  // Its next turn may have written to it meanwhile.
  return found.flatMap((file) =>
    telling.includes(file) || writtenAt(file.place) !== file.time ? [] : file.place,
  );
}
