import { readdir } from "node:fs/promises";
import path from "node:path";
import type { ToolRecord } from "../../../shared/records/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { readToolInput } from "../../../shared/turn/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { parseShellCommand, resolveToolSemantics } from "../../tools/index.ts";
import { WORDS } from "../external-facts/words/index.ts";
import { FILE_NAME } from "../gate/file-claim.ts";
import { type ReportedFile, reportedFiles } from "../gate/reported-files.ts";
import { SAYS } from "../gate/words/index.ts";
import { hasSucceeded, jsonText } from "../ledger/tool-outcome.ts";
import { comparable } from "../text-forms.ts";
import { textsFor } from "../texts/index.ts";
import type { AnswerRequest } from "./answer-request.ts";

const MAX_ENTRIES = 20_000;
const SEARCH_LIMIT_MS = 3000;
const MAX_NAMED = 5;
/** Nobody saves an answer there, and they hold more files than all the rest. */
const PASSED_OVER = ["node_modules", ".git"];
/** They make no file, unless their output goes to one. */
const MAKES_NO_FILE =
  /^(?:cat|cd|chmod|date|diff|echo|false|file|find|grep|head|ls|mkdir|printf|pwd|rg|rm|rmdir|sort|stat|tail|test|tree|true|wc|which)$/;

const plainName = (name: string): string =>
  (name.split(/[/\\]/).at(-1) ?? "").normalize("NFKC").toLowerCase();

/** "plan.md" may be the end of "Summer plan.md", and Chinese puts no blank before a name. */
function isSameFile(left: string, right: string): boolean {
  const names = [plainName(left), plainName(right)];
  const [shorter = "", longer = ""] = names.sort((one, other) => one.length - other.length);
  if (!shorter) return false;
  const isWhole = !/[a-z\d]/.test(longer.at(-shorter.length - 1) ?? "");
  return comparable(shorter) === comparable(longer) || (longer.endsWith(shorter) && isWhole);
}

const pathOf = (tool: ToolRecord): string =>
  resolveToolSemantics(tool).evidenceKind === "file_write" ? readToolInput(tool.input, "filePath") : "";

const callsOf = (tool: ToolRecord) =>
  parseShellCommand(readToolInput(tool.input, "command")).pipelines.flat();

/** Says where it writes. What else a command names may be what it reads. */
const targets = (tool: ToolRecord, { name }: ReportedFile): boolean =>
  [pathOf(tool), ...callsOf(tool).flatMap(({ outputs }) => outputs)].some((file) => isSameFile(file, name));

const mentions = (value: unknown, { name }: ReportedFile): boolean =>
  jsonText(value).toLowerCase().includes(name.toLowerCase());

/** Whether a call is one that can make or change files. Of a program, a sub-agent or another server nobody knows which. */
function writes(tool: ToolRecord): boolean {
  const { readOnly, replaySafe } = resolveToolSemantics(tool);
  if (readOnly || replaySafe) return false;
  const calls = callsOf(tool);
  return (
    calls.length === 0 ||
    calls.some(
      ({ words: [program = ""], outputs }) =>
        outputs.some((output) => output !== "/dev/null") || !MAKES_NO_FILE.test(program),
    )
  );
}

const writesUnseen = (tool: ToolRecord): boolean => writes(tool) && !pathOf(tool);

/** The names of all files below a folder. Null when they cannot all be known. */
async function fileNamesBelow(root: string): Promise<string[] | null> {
  const names: string[] = [];
  const folders = [root];
  for (let folder = folders.pop(); folder; folder = folders.pop()) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => null);
    if (!entries || names.length + entries.length > MAX_ENTRIES) return null;
    for (const entry of entries) {
      if (!entry.isDirectory()) names.push(entry.name);
      else if (!PASSED_OVER.includes(entry.name)) folders.push(path.join(folder, entry.name));
    }
  }
  return names;
}

/** Files that were written outside of the workspace, as far as they are still there. */
async function namesBeside(paths: readonly string[]): Promise<string[]> {
  const folders = distinct(paths.filter((name) => path.isAbsolute(name)).map((name) => path.dirname(name)));
  return (await Promise.all(folders.map((folder) => readdir(folder).catch(() => [])))).flat();
}

/**
 * What an answer says of files, held against the disk: the note that is to stand under it, or "". In doubt there is
 * none. It needs a try that failed, or a request for a file in a turn that made nothing at all.
 */
export async function noteOnAbsentFiles(request: AnswerRequest, answer: string): Promise<string> {
  const { workspacePath, tools, userText } = request;
  if (!workspacePath) return "";
  const doubted = reportedFiles(answer).filter((file) => isDoubtful(file, request));
  if (doubted.length === 0) return "";
  const inside = await withinTime(fileNamesBelow(workspacePath), SEARCH_LIMIT_MS, () => null);
  if (!inside) return "";
  const present = [...inside, ...(await namesBeside(tools.map(pathOf)))];
  const isPresent = ({ name }: ReportedFile) => present.some((file) => isSameFile(file, name));

  const texts = textsFor(userText.trim() || answer);
  const about = (sentence: string, files: readonly ReportedFile[]) => {
    const listed = distinct(files.map(({ name }) => `\`${name}\``)).slice(0, MAX_NAMED);
    return listed.length > 0 ? sentence.replace("{files}", () => listed.join(texts.checkSeparator)) : "";
  };
  const absent = doubted.filter((file) => !isPresent(file));
  const unchanged = doubted.filter((file) => isPresent(file) && wasLeftAsItWas(file, tools));
  return [about(texts.fileAbsent, absent), about(texts.fileUnchanged, unchanged)]
    .filter(Boolean)
    .join("\n\n");
}

function isDoubtful(file: ReportedFile, request: AnswerRequest): boolean {
  const { tools, userText, turnsSoFar } = request;
  const lastTry = tools.findLastIndex((tool) => targets(tool, file));
  // What ran before the last try made something else, unless it was given this name.
  const mayLieElsewhere = tools.some(
    (tool, index) =>
      hasSucceeded(tool) && writesUnseen(tool) && (index >= lastTry || mentions(tool.input, file)),
  );
  if (mayLieElsewhere) return false;
  if (lastTry >= 0) return true;

  if (!file.isFirm || tools.some((tool) => writes(tool) && hasSucceeded(tool))) return false;
  // It was attached, read, or made in an earlier turn, perhaps elsewhere: the answer may only speak of it.
  const isKnown = (turnsSoFar?.() ?? []).some(
    (turn) => mentions(turn.user?.files, file) || mentions(turn.tools?.filter(hasSucceeded), file),
  );
  if (isKnown) return false;
  if (tools.some(writes)) return true;
  const isOtherText = [WORDS.drafting, WORDS.rewording, WORDS.creative, SAYS.asksAboutFile].some((words) =>
    words.occursIn(userText),
  );
  return (FILE_NAME.test(userText) || SAYS.asksForFile.occursIn(userText)) && !isOtherText;
}

/** A program that ran may have changed the file before it failed. */
const wasLeftAsItWas = (file: ReportedFile, tools: readonly ToolRecord[]): boolean =>
  tools.some((tool) => pathOf(tool) && targets(tool, file)) &&
  tools
    .filter(writes)
    .every(
      (tool) => tool.metadata?.refused || (pathOf(tool) && !(hasSucceeded(tool) && targets(tool, file))),
    );
