import type { ToolRecord, UnreadSource } from "../../../shared/records/index.ts";
import { isScheduleCardTool, isSubagentTool, writtenPaths } from "../../../shared/turn/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { readsUserFile } from "../gate/local-answer.ts";
import type { AskYesOrNo } from "../judge/yes-or-no.ts";
import { fileNameOf, normalizePathKey } from "../ledger/paths.ts";
import { isResearch, normalizeToolEvidence } from "../ledger/tool-evidence.ts";
import { hasSucceeded, jsonText, toolResultText } from "../ledger/tool-outcome.ts";
import { type AnswerTexts, textsFor } from "../texts/index.ts";
import { type AnswerRequest, isSourceContentContract } from "./answer-request.ts";
import { programsRun } from "./programs-run.ts";
import { isReadToEnd, mayKnow, skippedLines } from "./skipped-lines.ts";

const PASTED_TEXT_CHARS = 200;
const NAMED_PLACE = /\S\.[a-z]\w{1,4}\b|\b(?:folder|directory)\b|文件夹|目录|مجلد/i;
const MAX_NAMED = 5;
const MAX_EARLIER_CHARS = 6000;
const MAX_ANSWERED_CHARS = 20_000;

/** The tools of the file intelligence server, and whatever else is named after reading something out. */
const READING_TOOL = /(?:^|_)(?:read|extract|inspect|query|sample|vision|ocr)(?:_|$)/;

/** What becomes of an answer for which not all was read that the user gave. */
export type UnreadReview =
  | { readonly becomes: "replaced"; readonly assistant: string }
  /** Some of it may be invented, and the note says so. */
  | { readonly becomes: "doubted"; readonly note: string }
  /** "" when the answer says it itself, or nothing is missing. */
  | { readonly becomes: "kept"; readonly note: string };

const TELLS_NOTHING_ELSE =
  "Without what it tells of that file's content, nothing is left in the answer that its reader needs to know, such as what was done, or was not sent. (A question or an offer about that content is nothing of the kind.)";

const NOTHING_MISSING: UnreadReview = { becomes: "kept", note: "" };

/**
 * An answer that tells the content of a file of which nothing was read, and nothing else, can only be invented, and is taken back. Any
 * other stands: one line names what is missing, unless the answer does so itself. Without a judge nothing is taken back.
 */
export async function reviewUnreadSources(
  request: AnswerRequest,
  askYesOrNo: AskYesOrNo,
): Promise<UnreadReview> {
  const { assistant, userText, tools, evidenceSummary, taskContract } = request;
  const { status } = evidenceSummary.sourceContentCoverage;
  if (status === "complete" || status === "available" || !assistant) return NOTHING_MISSING;
  const hasLooked = tools.some(mayHaveReadSource);
  const unread = evidenceSummary.sourceContent
    .flatMap((event) => event.unread ?? [])
    .filter((source) => (source.charsRead ? !hasReadOn(source, tools) : !hasLooked));
  if (hasLooked && unread.length === 0) return NOTHING_MISSING;
  const texts = textsFor(request);
  const missing = unread.slice(0, MAX_NAMED).map((source) => describe(source, texts));
  const answered = tools
    .map(({ result }) => toolResultText(result))
    .join("\n")
    .trim()
    .slice(-MAX_ANSWERED_CHARS);
  const programs = programsRun(request);
  const question = {
    user_request: userText,
    answer: assistant,
    not_read: missing.join("\n"),
    ...programs,
    // Also what the application says where it refuses a call, or the user does.
    ...(answered && { told_by_calls: answered }),
  };

  if (status === "partial") {
    if (missing.length === 0) return NOTHING_MISSING;
    const statement = `The request needs nothing of the content listed as not_read (as one about the columns of a table, whose headings stand at its beginning), or the answer itself lets its reader know that it was not read${programs ? ", or the commands, with their scripts, have gone through all of it or searched it for what is asked, even if they printed no more than a result" : ""}.`;
    const [saysSo = namesAll(unread, assistant)] =
      (await askYesOrNo({ texts: question, statements: [statement] })) ?? [];
    const note = texts.notRead.replace("{parts}", () => missing.join(texts.listSeparator));
    return { becomes: "kept", note: saysSo ? "" : note };
  }

  const mayOwe = isSourceContentContract(taskContract) || leavesFileUnopened(request);
  const owesNothing =
    !mayOwe || hasNoSourceToRead(request) || mayKnowSource(request) || isLeftToTask(request);
  if (status === "none" && owesNothing) return NOTHING_MISSING;
  const statement =
    "Nothing of the file that the user gave or named was read, and the answer nevertheless tells what stands or is shown in it. (Saying that or why it could not be read, telling what was changed in it, asking for something, offering help and giving general advice do not tell its content. Nor does what says only its name, place, size or format, or what the request, told_by_calls, said_before or guidance has of it.)";
  const before = saidBefore(request);
  const guidance = request.guidance?.() ?? "";
  const known = {
    ...question,
    ...(before && { said_before: before }),
    ...(guidance && { guidance }),
  };
  const statements = [statement, TELLS_NOTHING_ELSE];
  const [isInvented = false, isWholly = true] = (await askYesOrNo({ texts: known, statements })) ?? [];
  if (!isInvented) return NOTHING_MISSING;
  const note =
    missing.length > 0
      ? `\n\n${texts.notRead.replace("{parts}", () => missing.join(texts.listSeparator))}`
      : "";
  return isWholly
    ? { becomes: "replaced", assistant: texts.unread + note }
    : { becomes: "doubted", note: texts.unreadInPart + note };
}

/**
 * Whether the prompt only points to a file, such as one of the workspace that the request names, and no call has looked
 * into any or written this one.
 */
export const leavesFileUnopened = (turn: Pick<AnswerRequest, "inputFiles" | "tools">): boolean =>
  turn.inputFiles.some(({ name, pathOnly }) => name && pathOnly && !turn.tools.some(hasWritten(name))) &&
  !turn.tools.some(mayHaveReadSource) &&
  !isLeftToTask(turn);

/** The turn has put up a card for a task that names all the files. They are read when it is due. */
function isLeftToTask({ inputFiles, tools }: Pick<AnswerRequest, "inputFiles" | "tools">): boolean {
  const cards = tools.filter((tool) => isScheduleCardTool(tool.name ?? "") && hasSucceeded(tool));
  const words = jsonText(cards.map(({ input }) => input));
  return inputFiles.length > 0 && inputFiles.every(({ name }) => name && words.includes(name));
}

const hasWritten =
  (name: string) =>
  (tool: ToolRecord): boolean =>
    hasSucceeded(tool) && writtenPaths(tool.input).some((file) => fileNameOf(file) === name);

/** A text that the conversation has brought may have become the file. */
const saidBefore = ({ turnsSoFar }: AnswerRequest): string =>
  (turnsSoFar?.().slice(0, -1) ?? [])
    .flatMap(({ user, assistantText }) => [textOf(user?.text), textOf(assistantText)])
    .filter(Boolean)
    .join("\n\n")
    .slice(-MAX_EARLIER_CHARS);

function describe({ name, isLocked, charsRead, lastPage }: UnreadSource, texts: AnswerTexts): string {
  const rest = lastPage ? texts.notReadPages : texts.notReadRest;
  const sentence = charsRead ? rest : isLocked ? texts.notReadLocked : "{file}";
  return sentence
    .replace("{count}", (lastPage ?? charsRead ?? 0).toLocaleString("en-US"))
    .replace("{file}", () => `\`${name}\``);
}

const namesAll = (unread: readonly UnreadSource[], answer: string): boolean =>
  unread.every(({ name, charsRead }) => !charsRead && answer.includes(name));

/** Its beginning stood in the prompt. */
function hasReadOn(
  { name, textPath = "", nextLine = 0 }: UnreadSource,
  tools: readonly ToolRecord[],
): boolean {
  const names = [name, ...(textPath ? [fileNameOf(normalizePathKey(textPath))] : [])];
  const isCutAgain = skippedLines(tools).some((skipped) => skipped.names.includes(name));
  return (
    (!isCutAgain && tools.some((tool) => mayKnow(tool, names))) ||
    (nextLine > 0 && isReadToEnd(tools, textPath, nextLine))
  );
}

function mayHaveReadSource(tool: ToolRecord): boolean {
  const event = normalizeToolEvidence(tool);
  if (event.kind === "file_read") return readsUserFile(event);
  const reads =
    event.kind === "command" || isResearch(event) || event.tool === "grep" || READING_TOOL.test(event.tool);
  return event.success && reads;
}

/** What a sub-agent called stands in no earlier turn, only what it was told and what it has answered. */
const mayHaveBroughtSource = (tool: ToolRecord): boolean =>
  mayHaveReadSource(tool) || (isSubagentTool(tool) && hasSucceeded(tool));

/** What an earlier turn read or wrote still stands in the conversation, and need not be read again. */
function mayKnowSource({ inputFiles, turnsSoFar }: AnswerRequest): boolean {
  if (inputFiles.length === 0 || !inputFiles.every(({ source, pathOnly }) => source && pathOnly))
    return false;
  const earlier = turnsSoFar?.().slice(0, -1) ?? [];
  const read = JSON.stringify(
    earlier.map(({ user, tools = [] }) => [user?.files, tools.filter(mayHaveBroughtSource)]),
  );
  const calls = earlier.flatMap(({ tools = [] }) => tools);
  return inputFiles.every(({ name }) => name && (read.includes(name) || calls.some(hasWritten(name))));
}

/** Nothing is attached and no file is named: "this document" is a text in the conversation, or a way of speaking. */
function hasNoSourceToRead({ userText, inputFiles, tools }: AnswerRequest): boolean {
  if (!tools.every(hasSucceeded) || inputFiles.length > 0) return false;
  return userText.length >= PASTED_TEXT_CHARS || !NAMED_PLACE.test(userText);
}
