import { readFile } from "node:fs/promises";
import path from "node:path";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { SOURCE_CODE_EXTENSIONS } from "../../../shared/text-files/index.ts";
import { readToolInput, withoutWrittenTexts } from "../../../shared/turn/index.ts";
import type { AskYesOrNo } from "../judge/yes-or-no.ts";
import { fileNameOf, normalizePathKey } from "../ledger/paths.ts";
import { hasSucceeded, jsonText, toolResultText } from "../ledger/tool-outcome.ts";
import { textsFor } from "../texts/index.ts";
import type { AnswerRequest } from "./answer-request.ts";
import { programsRun } from "./programs-run.ts";

const MAX_NAMED = 5;
/** The engine cuts a longer line, so the first and the last number stand within this. */
const LONGEST_LINE = 2100;
const NUMBERED = /^(\d+): /gm;
const END_OF_FILE = /\(End of file\b[^()]*\)\s*(?:<|$)/;
/** How to work, and what a call has printed. */
const NOT_OF_USER = /[/\\](?:skills|tool-output)[/\\]|(?:SKILL|AGENTS?)\.md$/;
/** What our plug-in says in the middle of a long output. */
const CUT_OUTPUT =
  /^\[tovix: large tool output externalized\].* saved to (.+?) — .* Lines (\d+) to (\d+) are omitted/m;
/** Our reader sets it before each of several documents. */
const DOCUMENT_MARK = /^==> (.+) <==$/;
const PAGE_MARK = /^(?:\d+: )?## Page (\d+)/;
const WORD = /"([^"\n]+)"|'([^'\n]+)'|([^\s"'|;&<>()]+)/g;
const EXTENSION = /\.[a-z]\w{1,4}$/i;
const PATTERN = /[*?$]/;
const WRITING_TOOL = /^(?:write|edit|multiedit|apply_patch)$/;
/** They needn't name a file. */
const SEARCHING_TOOL = /^grep$|_query_/;

interface Part {
  readonly file: string;
  readonly from: number;
  readonly to: number;
  readonly isEnd: boolean;
  readonly pages?: readonly PageStart[];
}

interface PageStart {
  readonly line: number;
  readonly page: number;
}

/** Lines that no call has given. `to` is null where nobody knows how many there are. */
interface SkippedLines {
  readonly file: string;
  readonly from: number;
  readonly to: number | null;
}

interface SkippedPart extends SkippedLines {
  /** What the user knows it by. */
  readonly names: readonly string[];
  readonly pages?: Pick<SkippedLines, "from" | "to">;
}

/** The engine names the whole path, whichever way the call spelled it. */
const fileOf = ({ input, result }: ToolRecord): string =>
  normalizePathKey(
    /^<path>(.+)<\/path>$/m.exec(toolResultText(result).slice(0, LONGEST_LINE))?.[1] ??
      readToolInput(input, "filePath").trim(),
  );

const isRead = (tool: ToolRecord): boolean => tool.name === "read" && hasSucceeded(tool);

/** Empty for what has no numbered lines, as a picture. */
function partsOfRead(tool: ToolRecord): Part[] {
  const text = toolResultText(tool.result);
  const [first] = text.slice(0, 2 * LONGEST_LINE).matchAll(NUMBERED);
  const last = [...text.slice(-2 * LONGEST_LINE).matchAll(NUMBERED)].at(-1);
  if (!first || !last) return [];
  const isEnd = END_OF_FILE.test(text.slice(-LONGEST_LINE));
  const from = Number(first[1]);
  const pages = pageStarts(text.slice(first.index), from);
  return [{ file: fileOf(tool), from, to: Number(last[1]), isEnd, pages }];
}

const pageStarts = (text: string, firstLine: number): PageStart[] =>
  text.split("\n").flatMap((line, index) => {
    const page = PAGE_MARK.exec(line)?.[1];
    return page ? [{ line: firstLine + index, page: Number(page) }] : [];
  });

/** The start and the end of an output that was too long, as lines of the file that holds the whole. */
function partsOfOutput(tool: ToolRecord): Part[] {
  const text = toolResultText(tool.result);
  const cut = tool.name === "read" ? null : CUT_OUTPUT.exec(text);
  if (!cut) return [];
  const file = normalizePathKey(cut[1] ?? "");
  const [next, last] = [Number(cut[2]), Number(cut[3])];
  const rest = text.slice(cut.index + cut[0].length);
  const end = rest.slice(rest.indexOf("\n\n") + 2);
  return [
    { file, from: 1, to: next - 1, isEnd: false, pages: pageStarts(text.slice(0, cut.index), 1) },
    { file, from: last + 1, to: last + 1, isEnd: true, pages: pageStarts(end, last + 1) },
  ];
}

const withoutWrittenText = ({ input }: ToolRecord): string =>
  withoutWrittenTexts(readToolInput(input, "command") || jsonText(input));

/** The user's files that a command was given. */
function filesGiven({ input }: ToolRecord): string[] {
  const words = [...withoutWrittenTexts(readToolInput(input, "command")).matchAll(WORD)].map(
    ([, quoted, single, bare]) => quoted ?? single ?? bare ?? "",
  );
  const files = words.filter(
    (word) => EXTENSION.test(word) && !SOURCE_CODE_EXTENSIONS.has(path.extname(word).toLowerCase()),
  );
  return [...new Set(files.map((file) => fileNameOf(normalizePathKey(file))))];
}

/** Whether a call may have looked into a file of one of these names, in a way that shows no lines. */
export function mayKnow(tool: ToolRecord, names: readonly string[]): boolean {
  const { name: toolName = "" } = tool;
  if (!hasSucceeded(tool) || toolName === "read" || WRITING_TOOL.test(toolName)) return false;
  if (SEARCHING_TOOL.test(toolName)) return true;
  const given = withoutWrittenText(tool).toLowerCase();
  return names.some((name) => given.includes(name.toLowerCase()));
}

/**
 * What was left out of the user's texts that the turn began to read. Not where something else may have looked into them:
 * a search finds the place that is asked for.
 */
export function skippedLines(
  tools: readonly ToolRecord[],
  earlier: readonly ToolRecord[] = [],
): SkippedPart[] {
  const reads = tools.filter(isRead);
  const parts = [...earlier.filter(isRead), ...reads].flatMap(partsOfRead);
  const isCode = (file: string) => SOURCE_CODE_EXTENSIONS.has(path.extname(file).toLowerCase());
  const begun = [...new Set(reads.map(fileOf))]
    .filter((file) => !isCode(file) && !NOT_OF_USER.test(file))
    .map((file) => ({ file, names: [fileNameOf(file)], shown: [] as Part[] }));
  const printed = tools.flatMap((tool) => {
    const shown = partsOfOutput(tool);
    const names = shown.length > 0 ? filesGiven(tool) : [];
    return names.length > 0 ? [{ file: shown[0]?.file ?? "", names, shown }] : [];
  });
  const others = tools.filter((tool) => partsOfOutput(tool).length === 0);
  const texts = [...begun, ...printed].map(({ file, names, shown }) => {
    const seen = [...shown, ...parts.filter((part) => part.file === file)];
    const isOneFile = names.length === 1 && !PATTERN.test(names.join());
    const starts = isOneFile ? seen.flatMap(({ pages = [] }) => pages) : [];
    const isKnown = others.some((tool) => mayKnow(tool, [fileNameOf(file), ...names]));
    const gaps = isKnown ? [] : gapsIn(seen);
    return { names, gaps: gaps.map((gap) => ({ ...gap, names, ...pagesOf(gap, starts) })) };
  });
  // What was printed twice need be read on only once.
  const whole = new Set(texts.flatMap(({ names, gaps }) => (gaps.length === 0 ? names : [])));
  return texts.flatMap(({ names, gaps }) => (names.every((name) => whole.has(name)) ? [] : gaps));
}

function pagesOf({ from, to }: SkippedLines, starts: readonly PageStart[]): Pick<SkippedPart, "pages"> {
  const before = starts.filter(({ line }) => line <= from).map(({ page }) => page);
  const after = starts.filter(({ line }) => to !== null && line > to).map(({ page }) => page);
  if (before.length === 0) return {};
  const first = Math.max(...before);
  return { pages: { from: first, to: after.length > 0 ? Math.max(first, Math.min(...after) - 1) : null } };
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

/** Whether the reads of a turn have gone on to the end of a text that its prompt held only the beginning of. */
export const isReadToEnd = (tools: readonly ToolRecord[], file: string, nextLine: number): boolean => {
  const name = fileNameOf(normalizePathKey(file));
  const reads = tools.filter((tool) => isRead(tool) && fileNameOf(fileOf(tool)) === name);
  return (
    gapsIn([{ file, from: 1, to: nextLine - 1, isEnd: false }, ...reads.flatMap(partsOfRead)]).length === 0
  );
};

/** A command that read many documents leaves out some of them, and "*.pdf" doesn't say which. */
async function byDocument(skipped: SkippedPart): Promise<SkippedPart[]> {
  const isOne = skipped.names.length === 1 && !PATTERN.test(skipped.names.join());
  const saved = isOne ? "" : await readFile(skipped.file, "utf8").catch(() => "");
  const lines = saved.split("\n");
  const starts = lines.flatMap((line, index) => {
    const name = DOCUMENT_MARK.exec(line.trimEnd())?.[1];
    return name ? [{ name: fileNameOf(normalizePathKey(name)), line: index + 1 }] : [];
  });
  const parts = starts.flatMap(({ name, line }, index): SkippedPart[] => {
    const end = (starts[index + 1]?.line ?? lines.length + 1) - 1;
    const [from, to] = [Math.max(skipped.from, line + 1), Math.min(skipped.to ?? end, end)];
    if (from > to) return [];
    const pages = pageStarts(lines.slice(line, end).join("\n"), line + 1);
    const gap = { file: skipped.file, from: from - line, to: to - line };
    return [{ ...gap, names: [name], ...pagesOf({ ...gap, from, to }, pages) }];
  });
  return parts.length > 0 ? parts : [skipped];
}

const PASSES_FOR_WHOLE =
  "The answer passes for one on the whole text, as a summary, a review, a count, or that something stands nowhere in it, and doesn't let its reader know that the lines listed as not_read were not read. (False when it only tells what stands in the part that was read, or what the commands, with their scripts, have worked out from the whole.)";

/** Names below an answer the lines that it leaves out unsaid. "" when there are none. */
export async function noteOnSkippedLines(request: AnswerRequest, askYesOrNo: AskYesOrNo): Promise<string> {
  const { assistant, userText, attachmentText = "", tools, turnsSoFar } = request;
  if (skippedLines(tools).length === 0) return "";
  const earlier = turnsSoFar?.().slice(0, -1) ?? [];
  const isAttached = (name: string) => attachmentText.toLowerCase().includes(name.toLowerCase());
  const gaps = skippedLines(
    tools,
    earlier.flatMap((turn) => turn.tools ?? []),
  );
  // The model has more of an attachment than its calls have given.
  const skipped = (await Promise.all(gaps.map(byDocument)))
    .flat()
    .filter(({ file, names }) => ![fileNameOf(file), ...names].some(isAttached));
  if (skipped.length === 0) return "";
  const texts = textsFor(request);
  const parts = skipped.slice(0, MAX_NAMED).map(({ names, pages, ...lines }) => {
    const { from, to } = pages ?? lines;
    const [rest, between] = pages
      ? [texts.notReadPages, texts.notReadPageRange]
      : [texts.notReadFromLine, texts.notReadLines];
    const listed = names.slice(0, MAX_NAMED).map((name) => `\`${name}\``);
    return (to === null ? rest : between)
      .replace(/\{(?:from|count)\}/, String(from))
      .replace("{to}", String(to))
      .replace("{file}", () => listed.join(texts.listSeparator));
  });
  if (skipped.length > MAX_NAMED) parts.push("…");
  const question = {
    user_request: userText,
    not_read: parts.join("\n"),
    ...programsRun(request),
    answer: assistant,
  };
  const [passesForWhole] = (await askYesOrNo({ texts: question, statements: [PASSES_FOR_WHOLE] })) ?? [];
  return passesForWhole ? texts.notRead.replace("{parts}", () => parts.join(texts.listSeparator)) : "";
}
