import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import path from "node:path";
import { firstUnits } from "../../shared/values/index.ts";
import { ensureWorkFolder, errorMessage, getLogger, writeFileAtomic } from "../base/index.ts";
import { noteCopy } from "../config/index.ts";
import {
  escapeLocalPathText,
  extractUserOriginalRequest,
  layerBlockOf,
  userRequestBlock,
} from "../engine-text/index.ts";

const DEFAULT_THRESHOLD_CHARS = 40_000;
const DEFAULT_PREVIEW_CHARS = 6000;
const LITE_PREVIEW_CHARS = 1500;
const HEAD_SHARE = 0.7;

export interface StagedInput {
  readonly staged: boolean;
  /** The text to send. */
  readonly text: string;
}

/**
 * Saves a very long message into the workspace, and answers a prompt that names the file. Only the user's own words
 * go there: the other layers have limits of their own, and a search must not find our instructions among the user's
 * data. Any failure leaves the prompt as it is.
 */
export function stageLargeInputText(input: {
  readonly text: string;
  readonly cwd: string;
  readonly grade?: string;
  /** The conversation with which the file goes. */
  readonly sessionId?: string;
}): StagedInput {
  const { text, cwd } = input;
  const userBlock = layerBlockOf(text, "user_original_request");
  const words = userBlock ? extractUserOriginalRequest(text) : text;
  const threshold = settingOr("TOVIX_LARGE_INPUT_STAGE_CHARS", DEFAULT_THRESHOLD_CHARS);
  if (process.env.TOVIX_LARGE_INPUT_STAGE === "0" || words.length <= threshold || !cwd)
    return { staged: false, text };
  try {
    const short = directive(saveInput(words, input), words, input.grade?.toLowerCase() === "lite");
    return { staged: true, text: userBlock ? text.replace(userBlock, () => userRequestBlock(short)) : short };
  } catch (error) {
    getLogger("large-input").warn("not staged: %s", errorMessage(error));
    return { staged: false, text };
  }
}

function settingOr(name: string, fallback: number): number {
  const value = Number(process.env[name]);
  return Number.isFinite(value) && value >= 1 ? Math.floor(value) : fallback;
}

function saveInput(
  text: string,
  { cwd, sessionId }: { readonly cwd: string; readonly sessionId?: string },
): string {
  const hash = createHash("sha1").update(text).digest("hex").slice(0, 12);
  const filePath = path.join(ensureWorkFolder(cwd, "inbox"), `input-${hash}.txt`);
  noteCopy(filePath, [], sessionId);
  if (!existsSync(filePath)) writeFileAtomic(filePath, text, { isExpendable: true });
  return filePath;
}

function directive(filePath: string, words: string, isLite: boolean): string {
  const previewChars = settingOr(
    "TOVIX_LARGE_INPUT_PREVIEW_CHARS",
    isLite ? LITE_PREVIEW_CHARS : DEFAULT_PREVIEW_CHARS,
  );
  const shownPath = escapeLocalPathText(filePath);
  return [
    `[Large input: ${words.length} chars pasted into this message were saved to a workspace file to keep the model context small — the full content is NOT inlined below.]`,
    `Source path: ${shownPath}`,
    "",
    isLite
      ? recipeForLiteModels(filePath)
      : "Work with it via the tovix_file_intelligence tool based on the request in the preview: inspect_file first, then index_path/query_index for targeted retrieval, or sample_file/extract_file_range — do NOT assume the preview is the whole content, and never claim full coverage from the preview alone.",
    "",
    "--- preview (head + tail of the full input; the user's instruction is usually here) ---",
    headTailPreview(words, previewChars),
    "--- end preview ---",
  ].join("\n");
}

function recipeForLiteModels(filePath: string): string {
  const pathArgument = `{ "path": ${JSON.stringify(filePath)} }`;
  return [
    "You MUST retrieve from the file with the tovix_file_intelligence tool — do NOT read the whole file (a blind read returns only a truncated head and you will answer wrong). Follow these steps:",
    `1) inspect_file ${pathArgument}`,
    `2) index_path ${pathArgument}  → note the returned indexId`,
    `3) query_index { "indexId": "<from step 2>", "query": "<the user's goal from the preview>", "limit": 5 }`,
    "Answer ONLY from the retrieved chunks; state your coverage; never claim full coverage from the preview.",
  ].join("\n");
}

function headTailPreview(text: string, previewChars: number): string {
  if (text.length <= previewChars) return text;
  const headChars = Math.floor(HEAD_SHARE * previewChars);
  const head = firstUnits(text, headChars);
  // Not from the second half of a character.
  const tail = text.slice(headChars - previewChars).replace(/^[\udc00-\udfff]/, "");
  const omitted = text.length - head.length - tail.length;
  return `${head}\n\n[… ${omitted} chars omitted — the FULL text is in the saved file, not here …]\n\n${tail}`;
}
