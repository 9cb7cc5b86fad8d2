import path from "node:path";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { SOURCE_CODE_EXTENSIONS } from "../../../shared/text-files/index.ts";
import { readToolInput } from "../../../shared/turn/index.ts";
import type { AskYesOrNo } from "../judge/yes-or-no.ts";
import { fileNameOf, normalizePathKey } from "../ledger/paths.ts";
import { hasSucceeded, jsonText, toolResultText } from "../ledger/tool-outcome.ts";
import { textsFor } from "../texts/index.ts";
import type { AnswerRequest } from "./answer-request.ts";

const MAX_NAMED = 5;
/** The engine cuts a longer line, so the first and the last number stand within this. */
const LONGEST_LINE = 2100;
const NUMBERED = /^(\d+): /gm;
const END_OF_FILE = /\(End of file\b[^()]*\)\s*(?:<|$)/;
/** How to work, and what a call has printed. */
const NOT_OF_USER = /[/\\](?:skills|tool-output)[/\\]|(?:SKILL|AGENTS?)\.md$/;

interface Part {
  readonly file: string;
  readonly from: number;
  readonly to: number;
  readonly isEnd: boolean;
}

/** Lines that no read has given. `to` is null where nobody knows how many there are. */
interface SkippedLines {
  readonly file: string;
  readonly from: number;
  readonly to: number | null;
}

/** The engine names the whole path, whichever way the call spelled it. */
const fileOf = ({ input, result }: ToolRecord): string =>
  normalizePathKey(
    /^<path>(.+)<\/path>$/m.exec(toolResultText(result).slice(0, LONGEST_LINE))?.[1] ??
      readToolInput(input, "filePath").trim(),
  );

const isRead = (tool: ToolRecord): boolean => tool.name === "read" && hasSucceeded(tool);

/** Null for what has no numbered lines, as a picture. */
function partOf(tool: ToolRecord): Part | null {
  const text = toolResultText(tool.result);
  const [first] = text.slice(0, 2 * LONGEST_LINE).matchAll(NUMBERED);
  const last = [...text.slice(-2 * LONGEST_LINE).matchAll(NUMBERED)].at(-1);
  if (!first || !last) return null;
  const isEnd = END_OF_FILE.test(text.slice(-LONGEST_LINE));
  return { file: fileOf(tool), from: Number(first[1]), to: Number(last[1]), isEnd };
}

/**
 * What was left out of the user's texts that the turn began to read. Not where something else may have looked into them:
 * a search finds the place that is asked for.
 */
export function skippedLines(
  tools: readonly ToolRecord[],
  earlier: readonly ToolRecord[] = [],
): SkippedLines[] {
  const reads = tools.filter(isRead);
  const others = tools.filter((tool) => !reads.includes(tool) && hasSucceeded(tool));
  const parts = [...earlier.filter(isRead), ...reads].flatMap((tool) => partOf(tool) ?? []);
  const files = new Set(reads.map(fileOf));
  return [...files].flatMap((file) => {
    const isCode = SOURCE_CODE_EXTENSIONS.has(path.extname(file).toLowerCase());
    const mayKnow = ({ name, input }: ToolRecord) =>
      name === "grep" || jsonText(input).toLowerCase().includes(fileNameOf(file).toLowerCase());
    if (isCode || NOT_OF_USER.test(file) || others.some(mayKnow)) return [];
    return gapsIn(parts.filter((part) => part.file === file));
  });
}

function gapsIn(parts: readonly Part[]): SkippedLines[] {
  const [first, ...rest] = parts.toSorted((one, other) => one.from - other.from);
  if (first?.from !== 1) return [];
  const gaps: SkippedLines[] = [];
  let { file, to, isEnd } = first;
  for (const part of rest) {
    if (part.from > to + 1) gaps.push({ file, from: to + 1, to: part.from - 1 });
    to = Math.max(to, part.to);
    isEnd ||= part.isEnd;
  }
  return isEnd ? gaps : [...gaps, { file, from: to + 1, to: null }];
}

const PASSES_FOR_WHOLE =
  "The answer passes for one on the whole text, as a summary, a review, a count, or that something stands nowhere in it, and doesn't let its reader know that the lines listed as not_read were not read. (False when it only tells what stands in the part that was read.)";

/** Names below an answer the lines that it leaves out unsaid. "" when there are none. */
export async function noteOnSkippedLines(request: AnswerRequest, askYesOrNo: AskYesOrNo): Promise<string> {
  const { assistant, userText, attachmentText = "", tools, turnsSoFar } = request;
  if (skippedLines(tools).length === 0) return "";
  const earlier = turnsSoFar?.().slice(0, -1) ?? [];
  const skipped = skippedLines(
    tools,
    earlier.flatMap((turn) => turn.tools ?? []),
    // The model has more of an attachment than its reads have given.
  ).filter(({ file }) => !attachmentText.toLowerCase().includes(fileNameOf(file).toLowerCase()));
  if (skipped.length === 0) return "";
  const texts = textsFor(request);
  const parts = skipped.slice(0, MAX_NAMED).map(({ file, from, to }) =>
    (to === null ? texts.notReadFromLine : texts.notReadLines)
      .replace("{from}", String(from))
      .replace("{to}", String(to))
      .replace("{file}", () => `\`${fileNameOf(file)}\``),
  );
  const question = { user_request: userText, not_read: parts.join("\n"), answer: assistant };
  const [passesForWhole] = (await askYesOrNo({ texts: question, statements: [PASSES_FOR_WHOLE] })) ?? [];
  return passesForWhole ? texts.notRead.replace("{parts}", () => parts.join(texts.listSeparator)) : "";
}
