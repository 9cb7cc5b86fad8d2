import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import path from "node:path";
import { firstUnits } from "../../shared/values/index.ts";
import { ensureWorkFolder, errorMessage, getLogger, writeFileAtomic } from "../base/index.ts";
import {
  escapeLocalPathText,
  extractLayerText,
  extractUserOriginalRequest,
  type LayerTitle,
  layerBlockOf,
  userRequestBlock,
} from "../engine-text/index.ts";

const DEFAULT_THRESHOLD_CHARS = 40_000;
const DEFAULT_PREVIEW_CHARS = 6000;
const LITE_PREVIEW_CHARS = 1500;
const HEAD_SHARE = 0.7;

/** In the order of the prompt. */
const LAYERS: readonly LayerTitle[] = [
  "platform_context",
  "extracted_attachments",
  "execution_constraints",
  "user_original_request",
];

/** In the order in which they get the room of a staged prompt. */
const LAYERS_BY_WEIGHT: readonly LayerTitle[] = [
  "user_original_request",
  "execution_constraints",
  "platform_context",
  "extracted_attachments",
];

export interface StagedInput {
  readonly staged: boolean;
  /** The text to send. */
  readonly text: string;
}

/** Saves a very long prompt into the workspace, and answers one that names the file. Any failure leaves it as it is. */
export function stageLargeInputText(input: {
  readonly text: string;
  readonly cwd: string;
  readonly grade?: string;
}): StagedInput {
  const { text, cwd } = input;
  const threshold = settingOr("TOVIX_LARGE_INPUT_STAGE_CHARS", DEFAULT_THRESHOLD_CHARS);
  if (process.env.TOVIX_LARGE_INPUT_STAGE === "0" || text.length <= threshold || !cwd)
    return { staged: false, text };
  try {
    const filePath = saveInput(text, cwd);
    const isLite = input.grade?.toLowerCase() === "lite";
    const directiveFor = (bulk: string) => directive(filePath, text.length, bulk, isLite);
    return { staged: true, text: shortened(text, threshold, directiveFor) };
  } catch (error) {
    getLogger("large-input").warn("not staged: %s", errorMessage(error));
    return { staged: false, text };
  }
}

function settingOr(name: string, fallback: number): number {
  const value = Number(process.env[name]);
  return Number.isFinite(value) && value >= 1 ? Math.floor(value) : fallback;
}

function saveInput(text: string, cwd: string): string {
  const hash = createHash("sha1").update(text).digest("hex").slice(0, 12);
  const filePath = path.join(ensureWorkFolder(cwd, "inbox"), `input-${hash}.txt`);
  if (!existsSync(filePath)) writeFileAtomic(filePath, text, { isExpendable: true });
  return filePath;
}

/** Only the layers that find no room give way to the directive: a long document must not push out the request. */
function shortened(text: string, threshold: number, directiveFor: (bulk: string) => string): string {
  if (!layerBlockOf(text, "user_original_request")) return directiveFor(text);
  let room = threshold;
  const kept = LAYERS_BY_WEIGHT.filter((title) => {
    const { length } = extractLayerText(text, title);
    const fits = length <= room;
    if (fits) room -= length;
    return fits;
  });
  const blocks = LAYERS.filter((title) => kept.includes(title)).map((title) => layerBlockOf(text, title));
  if (!kept.includes("user_original_request"))
    return [...blocks, userRequestBlock(directiveFor(extractUserOriginalRequest(text)))].join("\n\n").trim();
  const bulk = LAYERS.filter((title) => !kept.includes(title)).map((title) =>
    extractLayerText(text, title, { stripIntro: false }),
  );
  return bulk.length > 0 ? [directiveFor(bulk.join("\n\n")), ...blocks].filter(Boolean).join("\n\n") : text;
}

function directive(filePath: string, length: number, bulk: string, isLite: boolean): string {
  const previewChars = settingOr(
    "TOVIX_LARGE_INPUT_PREVIEW_CHARS",
    isLite ? LITE_PREVIEW_CHARS : DEFAULT_PREVIEW_CHARS,
  );
  const shownPath = escapeLocalPathText(filePath);
  return [
    `[Large input: ${length} chars pasted into this message were saved to a workspace file to keep the model context small — the full content is NOT inlined below.]`,
    `Source path: ${shownPath}`,
    "",
    isLite
      ? recipeForLiteModels(filePath)
      : "Work with it via the tovix_file_intelligence tool based on the request in the preview: inspect_file first, then index/query for targeted retrieval, or sample_file/extract_file_range — do NOT assume the preview is the whole content, and never claim full coverage from the preview alone.",
    "",
    "--- preview (head + tail of the full input; the user's instruction is usually here) ---",
    headTailPreview(bulk, previewChars),
    "--- end preview ---",
  ].join("\n");
}

function recipeForLiteModels(filePath: string): string {
  const pathArgument = `{ "path": ${JSON.stringify(filePath)} }`;
  return [
    "You MUST retrieve from the file with the tovix_file_intelligence tool — do NOT read the whole file (a blind read returns only a truncated head and you will answer wrong). Follow these steps:",
    `1) inspect_file ${pathArgument}`,
    `2) index ${pathArgument}  → note the returned indexId`,
    `3) query { "indexId": "<from step 2>", "query": "<the user's goal from the preview>", "limit": 5 }`,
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
