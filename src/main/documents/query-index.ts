/*
 * Cuts extracted texts into chunks and describes them in an index, which can be printed into a
 * prompt or written to disk as JSON. The index is built first, and the other two exported
 * functions take it as it is; both treat one without documents or chunks as nothing. A chunk
 * carries offsets, a heading and an excerpt but not its text, so it can be resolved only against
 * exactly the text that the index was built from.
 */
import {
  DOCUMENT_QUERY_FOLDER,
  type DocumentChunk,
  type DocumentQueryIndex,
  type DocumentQueryRecord,
  safeSegment,
} from "../../shared/document-query/index.ts";
import { firstUnits } from "../../shared/values/index.ts";
import { writeJsonFileAtomic } from "../base/index.ts";
import { noteCopy, userDataPath } from "../config/index.ts";
import { escapeLocalPathText } from "../engine-text/index.ts";

const MAX_CHUNK_CHARS = 1200;
/** A window is not pulled back to a paragraph break that lies nearer to its start. */
const MIN_CHUNK_CHARS = 240;
const MAX_EXCERPT_CHARS = 220;
const MAX_HEADING_CHARS = 120;
const MAX_TITLE_LINE_CHARS = 80;
const MAX_PROMPT_CHUNKS = 12;
/**
 * The global flag is there for matchAll. The calls to search and replace do not depend on
 * lastIndex; test or exec on this shared pattern would carry a position from one call to the next.
 */
const HEADING_MARKS = /^#{1,6}[^\S\n]+(?=\S)/gm;

export interface DocumentText {
  readonly label: string;
  readonly path: string;
  /** Where the whole text is kept. */
  readonly textPath?: string;
  readonly text: string;
  /** Its rows make no passages: each sheet is one. */
  readonly isTable?: boolean;
}

/**
 * The end is exclusive, as slice expects.
 */
type Range = readonly [start: number, end: number];

export function buildDocumentQueryIndex(texts: readonly DocumentText[]): DocumentQueryIndex {
  // Blank texts go before the numbering, so ids have no gaps: of three texts with a blank one in
  // the middle, the last becomes doc2.
  const named = texts
    .filter(({ text }) => text.trim())
    .map(({ label, path, textPath, text, isTable = false }, position) => {
      const id = `doc${position + 1}`;
      return { id, label: label || path || id, path, ...(textPath && { textPath }), text, isTable };
    });
  return {
    schemaVersion: 1,
    documents: named.map(({ text, isTable: _, ...document }) => ({ ...document, charLength: text.length })),
    chunks: named.flatMap(({ id, label, text, isTable }) => chunksOf(id, label, text, isTable)),
  };
}

/**
 * Two or more headings cut a text at each heading: with headings at 0 and 500 in 900 characters,
 * the ranges are 0-500 and 500-900. A single heading says too little about the structure, so such
 * a text is cut into windows, unless it is a table, which is never windowed.
 */
function chunksOf(documentId: string, label: string, text: string, isTable: boolean): DocumentChunk[] {
  const headings = [...text.matchAll(HEADING_MARKS)].map(({ index }) => index);
  const starts = isTable && headings.length === 0 ? [0] : headings;
  const ranges =
    starts.length > 1 || isTable
      ? starts.map((start, position): Range => [start, starts[position + 1] ?? text.length])
      : windowsOf(text);
  // Ranges of mere whitespace are dropped before the chunks are numbered, so chunk numbers run on
  // without gaps.
  return ranges
    .filter((range) => text.slice(...range).trim())
    .map(([charStart, charEnd], position) => {
      const content = text.slice(charStart, charEnd);
      const chunkId = `${documentId}-chunk${position + 1}`;
      const hints = { heading: headingOf(content), excerpt: excerptOf(content) };
      return { documentId, chunkId, label, charStart, charEnd, ...hints };
    });
}

/**
 * Windows never overlap, and between them only whitespace is left out. With a paragraph break at
 * 1000 in a text of 3000 characters, the first window is 0-1000 and the next starts at 1002 or at
 * the first character after further whitespace.
 */
function windowsOf(text: string): Range[] {
  const windows: Range[] = [];
  for (let start = 0; start < text.length; ) {
    let end = Math.min(start + MAX_CHUNK_CHARS, text.length);
    // The two extra characters let a break count that begins exactly at the window's end.
    const paragraphBreak = text.slice(start, end + 2).lastIndexOf("\n\n");
    if (end < text.length && paragraphBreak > MIN_CHUNK_CHARS) end = start + paragraphBreak;
    windows.push([start, end]);
    // Past the end of the text charAt gives an empty string, which is no whitespace, so this stops
    // there.
    for (start = end; /\s/.test(text.charAt(start)); ) start++;
  }
  return windows;
}

/**
 * A marked heading anywhere in the chunk wins over a short line above it. Failing that, the first
 * line of at most 80 characters serves, without its final colon; with neither, the heading is
 * empty.
 */
function headingOf(content: string): string {
  const lines = content.split("\n").flatMap((line) => line.trim() || []);
  const heading = lines.find((line) => line.search(HEADING_MARKS) === 0)?.replace(HEADING_MARKS, "");
  const title = lines.find((line) => line.length <= MAX_TITLE_LINE_CHARS)?.replace(/[:：]$/, "");
  return firstUnits(heading ?? title ?? "", MAX_HEADING_CHARS);
}

/** Reads no further than it needs: a chunk may be a whole sheet. */
function excerptOf(content: string): string {
  let line = "";
  for (const [word] of content.matchAll(/\S+/g)) {
    line = line ? `${line} ${word}` : word;
    // One unit is kept free for the ellipsis, so the excerpt stays within its limit.
    if (line.length > MAX_EXCERPT_CHARS) return `${firstUnits(line, MAX_EXCERPT_CHARS - 1)}…`;
  }
  return line;
}

const isEmpty = ({ documents, chunks }: DocumentQueryIndex) => documents.length === 0 || chunks.length === 0;

export function formatDocumentQueryIndexForPrompt(index: DocumentQueryIndex): string {
  if (isEmpty(index)) return "";
  // The limit counts the chunks of all documents together, in order. Of 15 chunks 12 are listed
  // and 3 reported as omitted, so a later document may be named above without a chunk of its own.
  const omitted = index.chunks.length - MAX_PROMPT_CHUNKS;
  return [
    "[Document Query Index]",
    "Use chunk ids, document labels, and source paths when citing uploaded document evidence. This is a lightweight index over already extracted text, not a separate retrieval tool; verify claims against shown excerpts or extracted text.",
    "Documents:",
    ...index.documents.map(
      ({ id, label, path, charLength }) => `- ${id}: ${label}${path && ` — ${path}`} (${charLength} chars)`,
    ),
    "Chunks:",
    ...index.chunks
      .slice(0, MAX_PROMPT_CHUNKS)
      .map(
        ({ chunkId, label, heading, charStart, charEnd, excerpt }) =>
          `- ${chunkId} (${label}${heading && `, ${heading}`}, chars ${charStart}-${charEnd}): ${excerpt}`,
      ),
    ...(omitted > 0 ? [`- ${omitted} additional chunks omitted from prompt index.`] : []),
    "[End Document Query Index]",
  ]
    .map(escapeLocalPathText)
    .join("\n");
}

/** For the query script of later steps and turns. Null when there is nothing to keep; a failed write is thrown. */
export function persistDocumentQueryIndex(
  input: Pick<DocumentQueryRecord, "sessionId" | "turnId" | "index" | "extractedPaths">,
): DocumentQueryRecord | null {
  const { sessionId, turnId, index } = input;
  if (isEmpty(index)) return null;
  const extractedPaths = input.extractedPaths.filter(Boolean);
  const createdAt = new Date().toISOString();
  const record = { schemaVersion: 1, sessionId, turnId, createdAt, extractedPaths, index };
  const session = ["sessions", safeSegment(sessionId)];
  // The turn's file keeps this record under its own name, while the two latest files, of the
  // session and of all sessions, are replaced by each later record. If one write throws, the files
  // after it stay as they were.
  for (const names of [
    [...session, `${safeSegment(turnId)}.json`],
    [...session, "latest.json"],
    ["latest.json"],
  ]) {
    const file = userDataPath(DOCUMENT_QUERY_FOLDER, ...names);
    noteCopy(
      file,
      index.documents.map(({ path }) => path),
      sessionId,
    );
    writeJsonFileAtomic(file, record, { isExpendable: true });
  }
  return record;
}
