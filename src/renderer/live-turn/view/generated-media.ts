import type { ToolRecord } from "../../../shared/records/index.ts";
import { decodePercents } from "../../../shared/values/index.ts";
import { mapPlainSegments } from "../../base/index.ts";
import type { LiveTurn } from "../model/index.ts";
import { generatedMediaFromPayload, parseGeneratedMedia, parseToolResult } from "../payload/reading.ts";
import type { GeneratedFile, GeneratedMediaBlock } from "./types.ts";

/*
 * Scripts declare the media that they made as `<generated_media>` elements in their output, and the agent at times
 * repeats one in its answer. A reader sees the media, never the markup.
 */

const ELEMENT = /<generated_media\b[^>]*>[\s\S]*?<\/generated_media>/g;
const TAG = /<(\/?generated_media\b[^>]*|file\b[^>]*)>/g;
/** Also with blanks and brackets in its path. */
const PICTURE = /!\[[^[\]]*\]\((?:<([^<>\n]+)>|((?:[^()<>"\n]|\([^()<>"\n]*\))+?))(?: +"[^"\n]*")?\)/g;

export const hasGeneratedMediaMarkup = (text: string): boolean => text.includes("<generated_media");

/** Media that an answer declares; what stands in code is only talked about. */
export function mediaEchoedInAnswer(text: string): GeneratedMediaBlock[] {
  return hasGeneratedMediaMarkup(text) ? parseGeneratedMedia(outsideCode(text)) : [];
}

/** The addresses of the pictures that the answer shows itself, as they stand there. */
export function picturesOf(answer: string): ReadonlySet<string> {
  if (!answer.includes("![")) return new Set();
  const pictures = [...outsideCode(answer).matchAll(PICTURE)];
  return new Set(
    pictures.map(([, bracketed, bare = ""]) => (bracketed ?? decodePercents(bare)).replace(/^\.\//, "")),
  );
}

const fileNameOf = (path: string) => path.split(/[\\/]/).at(-1) ?? "";

/**
 * The generated pictures that are not to stand below an answer: those that it shows itself, and all of them once it shows
 * another one from this computer. Then they are only what that was made from.
 */
export function picturesToLeaveOut(
  shown: ReadonlySet<string>,
  blocks: readonly GeneratedMediaBlock[],
): ReadonlySet<string> {
  const pictures = blocks.flatMap(({ type, files }) =>
    type === "image" ? files.map(({ path }) => path) : [],
  );
  const generated = new Set(pictures.map(fileNameOf));
  const names = new Set([...shown].filter((address) => !/^(?:https?|data):/i.test(address)).map(fileNameOf));
  const showsOther = [...names].some((name) => !generated.has(name));
  return new Set(pictures.filter((path) => showsOther || names.has(fileNameOf(path))));
}

function outsideCode(text: string): string {
  const spoken: string[] = [];
  mapPlainSegments(text, (plain) => {
    spoken.push(plain);
    return plain;
  });
  return spoken.join("\n");
}

/** Removes whole elements, and the gap that they leave. */
export const stripGeneratedMediaMarkers = (text: string): string =>
  mapPlainSegments(text, (plain) => plain.replace(ELEMENT, ""))
    .replace(/\n{3,}/g, "\n\n")
    .trim();

/** Makes visible text of tags that would vanish as unknown HTML. Code is shown as it is anyway. */
export function escapeGeneratedMediaMarkers(text: string): string {
  if (text.search(TAG) < 0) return text;
  return mapPlainSegments(text, (plain) => plain.replace(TAG, "&lt;$1&gt;"));
}

/** Two blocks with the same files are one. */
export const mediaKey = (block: GeneratedMediaBlock): string =>
  block.files.map(({ path }) => path).join("|") || JSON.stringify(block);

/** By the result that the call gave: a running turn is drawn again and again. */
const mediaOfResults = new WeakMap<object, readonly GeneratedMediaBlock[]>();

function mediaOf({ result }: ToolRecord): readonly GeneratedMediaBlock[] {
  if (typeof result !== "object" || result === null)
    return generatedMediaFromPayload(parseToolResult(result));
  const known = mediaOfResults.get(result) ?? generatedMediaFromPayload(parseToolResult(result));
  mediaOfResults.set(result, known);
  return known;
}

/** Adds the blocks that are not in the list yet. */
export function addMedia(known: GeneratedMediaBlock[], blocks: readonly GeneratedMediaBlock[]): void {
  const keys = new Set(known.map(mediaKey));
  for (const block of blocks) {
    const key = mediaKey(block);
    if (!keys.has(key)) known.push(block);
    keys.add(key);
  }
}

/** The media that the turn's tools made. */
export function collectHoistableMedia({ tools }: Pick<LiveTurn, "tools">): GeneratedMediaBlock[] {
  const media: GeneratedMediaBlock[] = [];
  for (const tool of tools.values()) addMedia(media, mediaOf(tool));
  return media;
}

/** All files in one group, each once and with its own type. */
export function groupHoistableMediaBlocks(
  blocks: readonly GeneratedMediaBlock[],
  leftOut: ReadonlySet<string>,
): GeneratedMediaBlock[] {
  const files = new Map<string, GeneratedFile>();
  for (const { type, files: own } of blocks)
    for (const file of own)
      if (file.path && !files.has(file.path) && !leftOut.has(file.path))
        files.set(file.path, { ...file, type: type || "file" });
  return files.size > 0 ? [{ type: "file", taskId: "", files: [...files.values()] }] : [];
}
