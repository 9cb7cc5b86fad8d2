import { type ExecFileException, execFile, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import path from "node:path";
import { createInterface } from "node:readline";
import { withLocalTimes } from "../../shared/calendar/index.ts";
import type { FileContents } from "../../shared/channels/index.ts";
import { LOCKED_FILE, PASSWORD_TEXT_VARIABLE, passwordTextOf } from "../../shared/locked-files/index.ts";
import { withinTime } from "../../shared/time-limit/index.ts";
import { tellUnseen } from "../../shared/turn/index.ts";
import { fieldsOf, type LooseRecord, textOf } from "../../shared/values/index.ts";
import {
  decodeText,
  errorMessage,
  everyPartOf,
  isPlainText,
  killProcessTree,
  sharesOf,
  statOrNull,
} from "../base/index.ts";
import { extractorScriptPath, folderVariables } from "../config/index.ts";
import { getLocale } from "../preferences/index.ts";
import { documentFormatOf, isArchive, isPicture } from "./document-format.ts";
import { type DocumentPart, partsIn } from "./document-parts.ts";
import type { PackedFile, PackedText } from "./extractor/packed-files.ts";
import { makersIn } from "./makers.ts";
import { DUE_VARIABLE, PROGRESS_VARIABLE, type ScanProgress, scanProgressIn } from "./scan-progress.ts";

const MAX_FILE_BYTES = 20 * 1024 * 1024;
const EXTRACT_TIMEOUT_MS = 180_000;
/** A question to the user, or the answer to the model, waits for it. */
const LONGEST_LOOK_MS = 5000;
/** Of a picture that the model waits for. */
const WORDS_SECONDS = 20;
/** A scan that takes longer is not read to its end, and the typed words of the others are told. Those in an archive take a little more. */
const SCANS_READ_SECONDS = 3.5;
const MAX_EXTRACT_OUTPUT_BYTES = 32 * 1024 * 1024;
const MAX_HEAP_MEGABYTES = 1024;
const INHERITED = [
  ...["PATH", "HOME", "TMPDIR", "TEMP", "TMP", "SystemRoot"],
  // A mail's time is told by the reader's clock.
  "TZ",
  ...["TOVIX_PDF_ENGINE", "TOVIX_LIBREOFFICE_PROGRAM"],
];

export type ExtractedText =
  | {
      readonly ok: true;
      readonly text: string;
      /** Parts that are pictures whose characters could not be recognised with certainty. */
      readonly unread?: string;
      /** Whether typed words stand on each of them too. */
      readonly isUnreadTyped?: boolean;
    }
  | { readonly ok: false; readonly error: string };

export interface ExtractOptions {
  /** Ends the extraction script. */
  readonly signal?: AbortSignal | undefined;
  /** What the user has written with the file, such as its password. */
  readonly told?: string | undefined;
  /** Called as each page of a scan is read, which takes many seconds. */
  readonly onScanProgress?: ((progress: ScanProgress) => void) | undefined;
  /** Without advice on how to read it. */
  readonly isToJudge?: boolean;
  /** More variables for the script. */
  readonly env?: Readonly<Record<string, string>>;
}

/** The whole text of a file, which is read by what it holds, whatever its name. Never rejects. */
export async function extractFileText(
  filePath: string,
  options: ExtractOptions = {},
): Promise<ExtractedText> {
  const isPlain = documentFormatOf(filePath) === null;
  try {
    const { size } = await stat(filePath);
    if (size === 0) return { ok: false, error: "EMPTY_CONTENT" };
    if (isPlain && size > MAX_FILE_BYTES) return { ok: false, error: "FILE_TOO_LARGE" };
    const read = isPlain
      ? plainText(await readFile(filePath))
      : await runScript([...(options.isToJudge ? ["--to-judge"] : []), filePath], options);
    if (!read.ok || read.text.trim()) return read;
    return { ok: false, error: read.unread ? "RECOGNITION_UNSURE" : "EMPTY_CONTENT" };
  } catch (error) {
    return { ok: false, error: `EXTRACT_FAILED:${errorMessage(error)}` };
  }
}

/**
 * What several files hold, in their order, each once it is read, by one program. To compare them by, so without our notes and
 * headings. Empty for what can't be read.
 */
export const extractTexts = (filePaths: readonly string[]): AsyncGenerator<string, void> =>
  readEach("--own-words", filePaths);

/** What the user finds in each of the documents. None of one that can't be read. */
export async function readParts(filePaths: readonly string[]): Promise<DocumentPart[][]> {
  const documents: DocumentPart[][] = [];
  for await (const text of readEach("--for-user", filePaths)) documents.push(partsIn(text));
  return documents;
}

/** Of these files, the pictures whose words lie on their side or stand on their head, as far as that is known in time. */
export async function findTurnedPictures(filePaths: readonly string[]): Promise<string[]> {
  const pictures = filePaths.filter(isPicture);
  if (pictures.length === 0) return [];
  const turns: number[] = [];
  for await (const turn of linesOf("--turns", `${LONGEST_LOOK_MS / 1000}`, ...pictures))
    turns.push(Number(turn));
  return pictures.filter((_, index) => turns[index]);
}

/** As the extractor places them, in the picture's pixels. */
export type RecognisedWord = Readonly<Record<"left" | "top" | "right" | "bottom", number>> & {
  readonly text: string;
};

/** The words of a picture, by how many degrees it has to be turned for them to stand upright, or null where that isn't clear in time. */
export async function recogniseWords(
  picture: string,
  dotsPerInch: number,
): Promise<readonly RecognisedWord[] | number | null> {
  return await inLane(async () => {
    for await (const found of linesOf("--words", `${dotsPerInch}`, `${WORDS_SECONDS}`, picture))
      return JSON.parse(found);
    return null;
  });
}

async function* readEach(manner: string, filePaths: readonly string[]): AsyncGenerator<string, void> {
  for await (const line of linesOf(manner, ...filePaths)) yield textOf(parseAnswer(line)?.text);
}

async function* linesOf(...given: readonly string[]): AsyncGenerator<string, void> {
  const child = spawn(process.execPath, scriptArguments(...given), {
    env: scriptVariables(),
    stdio: ["ignore", "pipe", "ignore"],
    windowsHide: true,
  });
  const end = () => {
    if (child.exitCode === null) void killProcessTree(child.pid ?? 0, { graceMs: 0 });
  };
  const timer = setTimeout(end, EXTRACT_TIMEOUT_MS);
  child.on("error", end);
  try {
    yield* createInterface({ input: child.stdout });
  } finally {
    clearTimeout(timer);
    end();
  }
}

const scriptArguments = (...given: readonly string[]): string[] => [
  `--max-old-space-size=${MAX_HEAP_MEGABYTES}`,
  extractorScriptPath(),
  ...given,
];

const scriptVariables = () => ({
  ...Object.fromEntries(INHERITED.map((name) => [name, process.env[name]])),
  // There it keeps what it has recognised.
  ...folderVariables(),
});

function plainText(bytes: Buffer): ExtractedText {
  const text = decodeText(bytes);
  return isPlainText(text)
    ? { ok: true, text }
    : {
        ok: false,
        error: "EXTRACT_FAILED:The file holds neither plain text nor a document that can be read.",
      };
}

/**
 * Something of each part of a file, such as the sheets of a workbook or the files of an archive, with our notes on what nobody sees who
 * opens it. Empty for what can't be read in time. `isUnread` tells of a document that nobody knows, or not all of it. With `signal` it reads
 * on until that comes, and pictures too. A password may stand in what the user has `told`.
 */
export async function readEveryPart(
  filePath: string,
  bytes: number,
  signal?: AbortSignal,
  told?: string,
): Promise<{ readonly text: string; readonly isUnread?: boolean; readonly packed?: readonly string[] }> {
  const isAlone = isPicture(filePath);
  if (isAlone && !signal) return { text: "" };
  const limits = signal
    ? { signal }
    : { signal: AbortSignal.timeout(LONGEST_LOOK_MS), env: { [DUE_VARIABLE]: `${SCANS_READ_SECONDS}` } };
  const isPacked = isArchive(filePath);
  const look = () =>
    isPacked
      ? runScript(["--packed", filePath], { ...limits, told })
      : extractFileText(filePath, { ...limits, told, isToJudge: true });
  const read = await (isAlone ? inLane(look) : look());
  // The pages that were read by then are kept, and come at once.
  if (signal?.aborted) return readEveryPart(filePath, bytes, undefined, told);
  if (isPacked) return tellPacked(read, bytes);
  if (!read.ok)
    return { text: "", isUnread: documentFormatOf(filePath) !== null && read.error !== "EMPTY_CONTENT" };
  const isRead = !read.unread || read.isUnreadTyped === true;
  return { text: everyPartOf(withLocalTimes(read.text), bytes), isUnread: !isRead };
}

/** Each picture takes a processor, and a mail may bring thirty. */
const lanes: Promise<unknown>[] = [Promise.resolve(), Promise.resolve(), Promise.resolve()];

function inLane<Result>(work: () => Promise<Result>): Promise<Result> {
  const result = (lanes.shift() ?? Promise.resolve()).then(work);
  lanes.push(result);
  return result;
}

const NOT_READ = "[This could not be read.]";

function tellPacked(read: ExtractedText, bytes: number) {
  const files: readonly PackedFile<PackedText>[] = read.ok ? JSON.parse(read.text) : [];
  const isUnread = !read.ok || files.some(({ found }) => found === null || found.isUnread);
  if (files.every(({ found }) => (found?.text ?? null) === null)) return { text: "", isUnread };
  const texts = files.map(
    ({ name, found }) => `## In the archive: ${name}\n\n${withLocalTimes(found?.text ?? NOT_READ)}`,
  );
  const shares = sharesOf(
    texts.map((text) => Buffer.byteLength(text)),
    bytes,
  );
  return {
    text: texts.map((text, index) => everyPartOf(text, shares[index] ?? 0)).join("\n\n"),
    isUnread,
    packed: files.map(({ name }) => name),
  };
}

/** Whoever refuses a mail has read on its card what its files hold. The model is told the same, and waits for a few seconds only. */
const contentsRead = new Map<string, FileContents | null>();
const MOST_KEPT = 20;

/** Null for a file of which there is nothing to tell, or that can't be read. Of an archive it says that. */
export async function readFileContents(filePath: string, signal?: AbortSignal): Promise<FileContents | null> {
  const stats = statOrNull(filePath);
  const key = `${stats?.ino}:${stats?.ctimeMs}:${stats?.size}:${filePath}`;
  const known = contentsRead.get(key);
  if (known !== undefined) return known;
  const look = async (): Promise<FileContents | null | undefined> => {
    const read = await runScript(["--contents", filePath], { signal });
    return read.ok ? JSON.parse(read.text) : undefined;
  };
  let contents = await look();
  // An archive's files have some seconds together, which the first look of a day may take to load its programs.
  const isPartly = contents?.packed?.some((file) => file.contents.isUnread) === true;
  if (isPartly && !signal) contents = (await look()) ?? contents;
  if (contents === undefined) return isArchive(filePath) ? { isUnread: true } : null;
  if (isPartly && signal) return contents;
  contentsRead.set(key, contents);
  for (const former of [...contentsRead.keys()].slice(0, -MOST_KEPT)) contentsRead.delete(former);
  return contents;
}

/** Of all that a file, or one in an archive, tells beside its text, what may say who has made it. One by one, for the model. */
export async function findMakers(filePath: string): Promise<string[]> {
  if (documentFormatOf(filePath) === null && !isArchive(filePath)) return [];
  const contents = (await readFileContents(filePath, AbortSignal.timeout(LONGEST_LOOK_MS))) ?? {};
  const packed = (contents.packed ?? []).flatMap((file) =>
    makersIn(file.contents).map((name) => `${name} (in ${file.name})`),
  );
  return [...makersIn(contents), ...packed];
}

/** Those of the files that hold more than one sees, as far as that is known in time. `mail` has the words of the one that brings them. */
export async function findUnseen(files: readonly string[], mail: string) {
  const found: { name: string; unseen: ReturnType<typeof tellUnseen> }[] = [];
  const late = new AbortController();
  const look = async () => {
    for (const file of files) {
      const contents = (await readFileContents(file, late.signal)) ?? {};
      for (const one of [{ name: path.basename(file), contents }, ...(contents.packed ?? [])]) {
        const unseen = tellUnseen(one.contents, `${mail}\n${one.name}`, getLocale());
        if (unseen.length > 0) found.push({ name: one.name, unseen });
      }
    }
  };
  await withinTime(look(), LONGEST_LOOK_MS, () => late.abort());
  return [...found];
}

async function runScript(
  given: readonly string[],
  { signal, told = "", onScanProgress, env }: ExtractOptions,
): Promise<ExtractedText> {
  if (!existsSync(extractorScriptPath())) return { ok: false, error: "EXTRACTOR_MISSING" };
  const options = {
    env: {
      ...scriptVariables(),
      [PASSWORD_TEXT_VARIABLE]: passwordTextOf([told]),
      ...(onScanProgress && { [PROGRESS_VARIABLE]: "1" }),
      ...env,
    },
    maxBuffer: MAX_EXTRACT_OUTPUT_BYTES,
    windowsHide: true,
  } as const;
  const args = scriptArguments(...given);
  return await new Promise((resolve) => {
    let wasEnded = false;
    const end = () => {
      wasEnded = true;
      // Converters that the script has started would work on without it.
      void killProcessTree(child.pid ?? 0, { graceMs: 0 });
    };
    const child = execFile(process.execPath, args, options, (failure, output, complaint) => {
      clearTimeout(timer);
      signal?.removeEventListener("abort", end);
      const answer = parseAnswer(output);
      if (failure) {
        const error = textOf(answer?.error);
        // Only the file's own message was tried.
        const isLocked = error.startsWith("Error: LOCKED_FILE");
        const reason = isLocked ? LOCKED_FILE : error || whyItEnded(failure, complaint, wasEnded);
        resolve({ ok: false, error: `EXTRACT_FAILED:${reason}` });
      } else if (answer?.ok === true)
        resolve({
          ...{ ok: true, text: textOf(answer.text), unread: textOf(answer.unread) },
          ...(answer.isUnreadTyped === true && { isUnreadTyped: true }),
        });
      else
        resolve({
          ok: false,
          error: answer ? textOf(answer.error) || "EXTRACT_FAILED" : "EXTRACT_BAD_OUTPUT",
        });
    });
    child.stderr?.on("data", (complaint) => {
      const progress = scanProgressIn(`${complaint}`);
      if (progress) onScanProgress?.(progress);
    });
    // A time limit within `AbortSignal.any` may be collected as garbage, and then never comes.
    const timer = setTimeout(end, EXTRACT_TIMEOUT_MS);
    signal?.addEventListener("abort", end);
    if (signal?.aborted) end();
  });
}

function parseAnswer(output: string): LooseRecord | null {
  try {
    return fieldsOf(JSON.parse(output));
  } catch {
    return null;
  }
}

/** Of a script that gave no answer. The failure's own message is the command line and a stack. */
function whyItEnded(
  { code, signal, message }: ExecFileException,
  complaint: string,
  wasStopped: boolean,
): string {
  if (typeof code === "string") return message;
  if (wasStopped) return `Reading took more than ${EXTRACT_TIMEOUT_MS / 1000} s.`;
  if (complaint.includes("out of memory")) return "Reading took too much memory.";
  return `The reader ended with ${signal ?? `status ${code}`}.`;
}
