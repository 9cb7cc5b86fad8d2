import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { expect, test } from "vitest";
import { refusalSentence, sentenceFor, t } from "./index.ts";

const MAIN = fileURLToPath(new URL("../../../main", import.meta.url));

/** Where failures of turns, refusals of messages, notices and problems of stored data get their codes. */
const SOURCES = ["turn", "runtime", "app", "channels/turns.ts", "base/startup-problems.ts"];

const WAYS_TO_GIVE_A_CODE = [
  /\b(?:code|errorCode|failureCode|error|cause)(?::| =)[^,;\n"]*"([A-Z][A-Z_]{3,})"(?: : "([A-Z_]+)")?/g,
  /\bcode: "([a-z]\w+)"/g,
  /\b(?:preflightNotice|refusal)\("(\w+)"/g,
];

/** The main process acts on these itself, or they tell a programmer of a wrong call. */
const NEVER_SHOWN = new Set([
  ...["SESSION_ID_REQUIRED", "INVALID_SEQ", "INVALID_DRAIN", "MISSING_ADMISSION", "NO_KEY", "STALE_WAKE"],
  ...["QUEUE_ITEM_STALE", "DISPATCH_CAS_FAILED", "TURN_CLAIM_MISMATCH", "TIMEOUT"],
  ...["REVISION_UNAVAILABLE", "CONTEXT_COMPACTING"],
  // For the model, or for support.
  ...["VISION_FAILED", "DOCUMENT_FAILED", "UNCLASSIFIED_FAILURE", "NOT_READY"],
  ...["DOCUMENT_DELIVERY_UNVERIFIED", "EVIDENCE_UNVERIFIED"],
  // For the list of scheduled tasks, which has a sentence of its own.
  "SCOPE_MISSING",
  // Its words are the user's own.
  "turnSteered",
]);

function codesOfMainProcess(): Set<string> {
  const files = readdirSync(MAIN, { recursive: true, encoding: "utf8" })
    .map((file) => file.replaceAll(path.sep, "/"))
    .filter((file) => file.endsWith(".ts") && !/\.test\.ts$|fixture|testing/.test(file));
  const read = (file: string) => readFileSync(path.join(MAIN, file), "utf8");
  const given = files
    .filter((file) => SOURCES.some((source) => file === source || file.startsWith(`${source}/`)))
    .map(read)
    .flatMap((text) => WAYS_TO_GIVE_A_CODE.flatMap((way) => [...text.matchAll(way)]))
    .flatMap(([, ...codes]) => codes);
  const problems = read("base/startup-problems.ts").match(/(?<=\| ")[A-Z_]+/g) ?? [];
  return new Set([...given, ...problems].filter(Boolean));
}

test("every code that the main process may send has its sentence", () => {
  const codes = codesOfMainProcess();
  expect([...codes]).toEqual(expect.arrayContaining(["AUTH_FAILED", "longWait", "FILE_DAMAGED"]));
  expect([...codes].filter((code) => !NEVER_SHOWN.has(code) && sentenceFor({ code }) === null)).toEqual([]);
  expect([...NEVER_SHOWN].filter((code) => !codes.has(code))).toEqual([]);
});

test.each([
  [{ error: "NO_SESSION" }, t("code.NO_SESSION")],
  [{ error: "TURN_START_FAILED", params: { cause: "ENOSPC" } }, t("code.ENOSPC")],
  [{ error: "FILES_UNAVAILABLE", params: { detail: "a.pdf" } }, `${t("code.FILES_UNAVAILABLE")} (a.pdf)`],
  [{ error: "ODD", detail: "内部错误" }, "Not renamed. (ODD)"],
  [{}, "Not renamed."],
])("the refusal %j is told by its code", (refusal, sentence) => {
  expect(refusalSentence(refusal, "Not renamed.")).toBe(sentence);
});
