import { fieldsOf, isPlainRecord } from "../../../shared/values/index.ts";
import { codedError } from "../limits/index.ts";
import type { WorldBookCanonical } from "../world-books/index.ts";
import type { WorldBookActivationInput } from "./records.ts";

/** Joins the parts of a seed. No part may hold it, so two identities never share a seed. */
export const SEED_SEPARATOR = "\u001f";

const holdsSeparator = (text: unknown) => typeof text === "string" && text.includes(SEED_SEPARATOR);

function demand(condition: unknown, message: string): void {
  if (!condition) throw codedError("WORLD_BOOK_ACTIVATION_INPUT", message);
}

/** Refuses an input that no activation can run on, and answers its book. */
export function checkedBookOf(input: WorldBookActivationInput): WorldBookCanonical {
  demand(isPlainRecord(input), "Activation input must be an object");
  const book = bookOf(input.bookRevision);
  demand(Array.isArray(book?.entries), "bookRevision must be a normalized world-book canonical");
  demand(Array.isArray(input.corpus?.units) && input.corpus.stats, "corpus must be a buildScanCorpus result");
  const { ownerScope, sessionId, turnId } = fieldsOf(input.seedIdentity);
  const identity = [ownerScope, sessionId, turnId];
  demand(
    identity.every((field) => typeof field === "string" && field !== ""),
    "seedIdentity requires ownerScope, sessionId, and turnId strings",
  );
  demand(
    ![...identity, input.revisionHash].some(holdsSeparator),
    "seed identity fields must not contain the U+001F separator",
  );
  demand(
    !book.entries.some(({ enabled, id }) => enabled && holdsSeparator(id)),
    "World book entry ids must not contain the U+001F separator",
  );
  return book;
}

/** A book may keep a key "canonical" of its source, so it is told from a revision by its entries. */
function bookOf(given: WorldBookActivationInput["bookRevision"]): WorldBookCanonical {
  const isBook = (value: typeof given): value is WorldBookCanonical => Array.isArray(fieldsOf(value).entries);
  return isBook(given) ? given : given?.canonical;
}
