/*
 * Runs the document query command against index files in a scratch folder and checks its JSON
 * answer and exit status. Each row gives a command line, the files to write and the part of the
 * answer that matters.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../base/testing/index.ts";
import { queryDocuments } from "./query-documents.ts";

const record = (sessionId: string, turnId: string) => ({
  sessionId,
  turnId,
  index: {
    documents: [{ id: "doc1", label: "lease.pdf", path: "/w/lease.pdf" }],
    chunks: ["合同 rent", "合同条款 notice"].map((excerpt, at) => ({
      documentId: "doc1",
      chunkId: `doc1-chunk${at + 1}`,
      excerpt,
    })),
  },
});
/**
 * The folder is a_b while the record says a/b, as session names are made fit for a path. The
 * broken file must be skipped, so that this still counts as one conversation.
 */
const ONE = {
  "sessions/a_b/latest.json": record("a/b", "2"),
  "sessions/a_b/1.json": record("a/b", "1"),
  "sessions/broken/latest.json": "{",
};
const TWO = { ...ONE, "sessions/c/latest.json": record("c", "3"), "latest.json": record("c", "3") };
const best = { chunkId: "doc1-chunk2", documentLabel: "lease.pdf", documentPath: "/w/lease.pdf" };

// In "search 合 --limit rent" the word rent is taken as the option's value, leaving a single
// character, which is refused as an empty query.
test.each<[string, object, object]>([
  ["list", {}, { ok: false, error: "NO_INDEX" }],
  ["list", ONE, { ok: true, turnId: "2", documents: [{ id: "doc1" }] }],
  [
    "list",
    TWO,
    { error: "AMBIGUOUS_SESSION", sessions: [{ sessionId: "a/b", chunkCount: 2 }, { sessionId: "c" }] },
  ],
  ["list --latest", TWO, { sessionId: "c" }],
  ["list --session other", TWO, { error: "NO_INDEX" }],
  [
    "search --session a/b 合同条款 --turn 1 --limit 1",
    TWO,
    { turnId: "1", matches: [{ ...best, score: 5 }] },
  ],
  ["search 合 --limit rent", ONE, { error: "EMPTY_QUERY" }],
  ["read doc1-chunk2", ONE, { matches: [best] }],
  ["read", ONE, { error: "MISSING_CHUNK_ID" }],
  ["help", ONE, { error: "USAGE" }],
])("%s answers from the right conversation's index, or says why not: %#", async (line, files, expected) => {
  const userData = scratchFolder();
  for (const [name, content] of Object.entries(files)) {
    const file = path.join(userData, "document-query-index", name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, typeof content === "string" ? content : JSON.stringify(content));
  }
  const { stdout, status } = await runCommand(queryDocuments, {
    args: line.split(" "),
    env: { TOVIX_USER_DATA_DIR: userData },
  });
  // Only the members named in the row are compared.
  expect(JSON.parse(stdout)).toMatchObject(expected);
  // A refusal has to exit with 1, so that a calling script notices it.
  expect(status).toBe("error" in expected ? 1 : 0);
});
