/** A thread that parses one card file. The pool ends it afterwards, so nothing of one file meets the next. */
import { serialize } from "node:v8";
import { parentPort } from "node:worker_threads";
import { fieldsOf } from "../../../shared/values/index.ts";
import { jsonCardCandidate, type ParsedCharacterCard } from "../cards/index.ts";
import { isLongCard } from "../compile/index.ts";
import { codeOf } from "../file-access/index.ts";
import { MAX_CHARACTER_WORKER_RESULT_BYTES } from "../limits/index.ts";
import { isPngSignature, parseCharacterCard } from "../png/index.ts";
import { prepareCard } from "./prepared-card.ts";
import {
  boundedDetails,
  type ImportedCard,
  type ImportWorkerReply,
  ORDINARY_ATTACHMENT,
} from "./worker-protocol.ts";

/**
 * Counted in characters of the text form: a field of 32,768 still passes, one of 32,769 is left
 * out.
 */
const MAX_SHOWN_FIELD_CHARS = 32 * 1024;

function parse(bytes: Uint8Array): object {
  // A PNG skips the JSON test, so `json` stays null and cannot turn a PNG's parse error into an
  // ordinary attachment below.
  const json = isPngSignature(bytes) ? null : jsonCardCandidate(bytes);
  if (json && !json.container) return ORDINARY_ATTACHMENT;
  try {
    return importedCardOf(parseCharacterCard(bytes), bytes);
  } catch (error) {
    // Broken JSON that never looked like a card is just a file.
    if (codeOf(error) === "NOT_A_CHARACTER_CARD" || (json && !json.marked)) return ORDINARY_ATTACHMENT;
    throw error;
  }
}

function importedCardOf(card: ParsedCharacterCard, file: Uint8Array): ImportedCard {
  // `preserved` is named only to keep it out of `facts`; `prepareCard` still gets it through the
  // whole card.
  const { canonical, preserved, characterBook, ...facts } = card;
  // A list is measured as its joined text, so many short items can add up to a long field.
  const isShort = ([, value]: [string, unknown]) => String(value).length <= MAX_SHOWN_FIELD_CHARS;
  return {
    ...facts,
    canonical: Object.fromEntries(Object.entries(canonical).filter(isShort)),
    bookSummary: characterBook?.summary ?? null,
    isLong: isLongCard({ ...canonical }),
    prepared: prepareCard(card, file),
  };
}

function answer({ jobId, bytes }: Record<string, unknown>): ImportWorkerReply {
  const failure = (code: string, details = {}) =>
    ({ jobId, ok: false, error: { ...details, code } }) as const;
  // A malformed request is answered, not thrown, because a throw here would end the thread without
  // a reply.
  if (typeof jobId !== "string" || !(bytes instanceof Uint8Array)) return failure("IMPORT_WORKER_PROTOCOL");
  try {
    const serialized = serialize(parse(bytes));
    // Measured after serializing, because `readReply` holds the payload to the same limit.
    if (serialized.length > MAX_CHARACTER_WORKER_RESULT_BYTES)
      return failure("IMPORT_WORKER_RESULT_TOO_LARGE");
    // The copy has a buffer of its own, with nothing else in it, which can then be moved to the
    // main thread.
    return { jobId, ok: true, payload: new Uint8Array(serialized) };
  } catch (error) {
    const code = codeOf(error);
    // This tests only the form of a code. `EIO` passes here, and `readReply` then replaces it
    // because it is not on its list.
    return failure(/^[A-Z0-9_]{3,80}$/.test(code) ? code : "IMPORT_PARSE_FAILED", boundedDetails(error));
  }
}

parentPort?.on("message", (request) => {
  const reply = answer(fieldsOf(request));
  parentPort?.postMessage(reply, reply.ok ? [reply.payload.buffer as ArrayBuffer] : []);
});
