import { type ExecFileException, execFile } from "node:child_process";
import { existsSync } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import path from "node:path";
import { fieldsOf, type LooseRecord, textOf } from "../../shared/values/index.ts";
import { decodeText, errorMessage, isPlainText } from "../base/index.ts";
import { extractorScriptPath } from "../config/index.ts";
import { IMAGE_EXTENSIONS, OFFICE_EXTENSIONS } from "./extensions.ts";

const MAX_FILE_BYTES = 20 * 1024 * 1024;
const EXTRACT_TIMEOUT_MS = 180_000;
const MAX_EXTRACT_OUTPUT_BYTES = 32 * 1024 * 1024;
const MAX_HEAP_MEGABYTES = 1024;
const INHERITED = ["PATH", "HOME", "TMPDIR", "TEMP", "TMP", "SystemRoot", "TOVIX_PDF_ENGINE"];

export type ExtractedText =
  { readonly ok: true; readonly text: string } | { readonly ok: false; readonly error: string };

export interface ExtractOptions {
  /** Ends the extraction script. */
  readonly signal?: AbortSignal | undefined;
  /** More variables for the script. */
  readonly env?: Readonly<Record<string, string>>;
}

/** The whole text of a file. What is no PDF, Office file or picture is read as plain text. Never rejects. */
export async function extractFileText(
  filePath: string,
  options: ExtractOptions = {},
): Promise<ExtractedText> {
  const extension = path.extname(filePath).toLowerCase();
  const needsScript = OFFICE_EXTENSIONS.has(extension) || IMAGE_EXTENSIONS.has(extension);
  try {
    const { size } = await stat(filePath);
    if (size === 0) return { ok: false, error: "EMPTY_CONTENT" };
    if (!needsScript && size > MAX_FILE_BYTES) return { ok: false, error: "FILE_TOO_LARGE" };
    const read: ExtractedText = needsScript
      ? await extractOfficeText(filePath, options)
      : plainText(await readFile(filePath));
    return read.ok && !read.text.trim() ? { ok: false, error: "EMPTY_CONTENT" } : read;
  } catch (error) {
    return { ok: false, error: `EXTRACT_FAILED:${errorMessage(error)}` };
  }
}

function plainText(bytes: Buffer): ExtractedText {
  const text = decodeText(bytes);
  return isPlainText(text)
    ? { ok: true, text }
    : { ok: false, error: "EXTRACT_FAILED:The file holds no plain text." };
}

async function extractOfficeText(filePath: string, { signal, env }: ExtractOptions): Promise<ExtractedText> {
  const script = extractorScriptPath();
  if (!existsSync(script)) return { ok: false, error: "EXTRACTOR_MISSING" };
  const options = {
    env: { ...Object.fromEntries(INHERITED.map((name) => [name, process.env[name]])), ...env },
    signal,
    timeout: EXTRACT_TIMEOUT_MS,
    killSignal: "SIGKILL",
    maxBuffer: MAX_EXTRACT_OUTPUT_BYTES,
    windowsHide: true,
  } as const;
  const args = [`--max-old-space-size=${MAX_HEAP_MEGABYTES}`, script, filePath];
  return await new Promise((resolve) => {
    execFile(process.execPath, args, options, (failure, output, complaint) => {
      const answer = parseAnswer(output);
      if (failure) {
        const reason = textOf(answer?.error) || whyItEnded(failure, complaint);
        resolve({ ok: false, error: `EXTRACT_FAILED:${reason}` });
      } else if (answer?.ok === true) resolve({ ok: true, text: textOf(answer.text) });
      else
        resolve({
          ok: false,
          error: answer ? textOf(answer.error) || "EXTRACT_FAILED" : "EXTRACT_BAD_OUTPUT",
        });
    });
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
function whyItEnded({ code, killed, signal, message }: ExecFileException, complaint: string): string {
  if (typeof code === "string") return message;
  if (killed) return `Reading took more than ${EXTRACT_TIMEOUT_MS / 1000} s.`;
  if (complaint.includes("out of memory")) return "Reading took too much memory.";
  return `The reader ended with ${signal ?? `status ${code}`}.`;
}
