/*
 * Answers list, search and read commands from stored index records, as JSON. The command first
 * settles which conversation's record to use, through chooseRecord, and only then looks at the
 * command word. Records are read through readRecord, which gives null for a file it cannot use.
 * Whatever cannot be answered becomes a Refusal with a code, and a search or read is passed on to
 * queryDocumentQueryIndex.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import {
  DOCUMENT_QUERY_FOLDER,
  type DocumentQueryRecord,
  normalizeDocumentQueryRecord,
  queryDocumentQueryIndex,
  safeSegment,
} from "../../shared/document-query/index.ts";
import { answerAsJson, Refusal, setting, type Terminal } from "../base/index.ts";

/**
 * Used at two levels: in each session's folder, and directly in the index folder.
 */
const LATEST = "latest.json";
/**
 * The word after one of these is its value and must stay out of the query. `--latest` takes no
 * value, so it is not listed.
 */
const OPTIONS_WITH_VALUE = ["--limit", "--session", "--turn"];
const FORMS = ["list", 'search "query" --limit 8', "read <chunkId>", 'search "query" --session <sessionId>'];

/** Answers from the index that the application wrote of a turn's documents. It never opens a document itself. */
export const queryDocuments = answerAsJson(
  async (terminal) => {
    const { args } = terminal;
    // This comes before the command is checked, so without any index even an unknown command
    // answers NO_INDEX.
    const record = chooseRecord(terminal);
    if (!record)
      throw new Refusal("NO_INDEX", { message: "No Tovix document query index has been written yet." });
    const { sessionId, turnId, createdAt, index } = record;
    const [command, chunkId] = args;
    if (command === "list")
      return { sessionId, turnId, createdAt, documents: index.documents, chunks: index.chunks };
    if (command !== "read" && command !== "search")
      throw new Refusal("USAGE", { usage: FORMS.map((form) => `node "${terminal.script}" ${form}`) });
    if (command === "read" && !chunkId) throw new Refusal("MISSING_CHUNK_ID");

    // Position 0 is the command itself. In `search rent --limit 8`, "rent" stays, `--limit` goes
    // for its dashes and "8" for the option before it.
    const isWord = (word: string, at: number) =>
      at > 0 && !word.startsWith("--") && !OPTIONS_WITH_VALUE.includes(args[at - 1] ?? "");
    // Without `--limit` the limit is Number(""), which is 0.
    const search = { query: args.filter(isWord).join(" "), limit: Number(optionOf(args, "--limit")) };
    const answer = queryDocumentQueryIndex(record, command === "read" ? { chunkId } : search);
    if (!answer.ok) throw new Refusal(answer.error);
    return { ...answer.record, matches: answer.matches };
  },
  (error) => ({ error: String(error) }),
);

/**
 * Gives an empty string both for an absent option and for one that ends the line, so callers can
 * fall back with `||`.
 */
const optionOf = (args: readonly string[], name: string) =>
  (args.includes(name) && args[args.indexOf(name) + 1]) || "";

/** With several conversations and none named it asks, since a guess would answer from another one's documents. */
function chooseRecord({ args, env }: Terminal): DocumentQueryRecord | null {
  const userData = setting(env, "TOVIX_USER_DATA_DIR");
  if (!userData) throw new Error("TOVIX_USER_DATA_DIR not set (run inside the Tovix app)");
  const read = (...names: string[]) => readRecord(path.join(userData, DOCUMENT_QUERY_FOLDER, ...names));
  // A session named on the command line wins over the one in the environment.
  const [session, turn] = [
    optionOf(args, "--session") || setting(env, "TOVIX_SESSION_ID"),
    optionOf(args, "--turn"),
  ];
  // Both names become parts of a path, hence safeSegment: a/b is looked up as a_b. A turn is used
  // only together with a session.
  if (session) return read("sessions", safeSegment(session), turn ? `${safeSegment(turn)}.json` : LATEST);
  // Reached only when no session is named, by option or environment.
  if (args.includes("--latest")) return read(LATEST);

  const folder = path.join(userData, DOCUMENT_QUERY_FOLDER, "sessions");
  // An unreadable record turns into an empty list, which flatMap drops, so it does not count as a
  // conversation.
  const records = (existsSync(folder) ? readdirSync(folder) : []).flatMap(
    (name) => read("sessions", name, LATEST) ?? [],
  );
  // A single conversation needs no choice. With none, the index folder's own latest record is
  // tried, and null from there leads to NO_INDEX.
  if (records.length < 2) return records[0] ?? read(LATEST);
  throw new Refusal("AMBIGUOUS_SESSION", {
    message: "More than one Tovix session has indexed documents. Rerun with --session <sessionId>.",
    sessions: records.map(summaryOf),
  });
}

function readRecord(file: string): DocumentQueryRecord | null {
  try {
    return normalizeDocumentQueryRecord(JSON.parse(readFileSync(file, "utf8")));
  } catch {
    // Missing or broken: the user attaches the document again in both cases.
    return null;
  }
}

/**
 * Gives counts and labels without the excerpts, enough to pick a session from.
 */
function summaryOf({ sessionId, turnId, createdAt, index: { documents, chunks } }: DocumentQueryRecord) {
  return {
    sessionId,
    turnId,
    createdAt,
    documentCount: documents.length,
    chunkCount: chunks.length,
    documents: documents.map(({ id, label }) => ({ id, label })),
  };
}
