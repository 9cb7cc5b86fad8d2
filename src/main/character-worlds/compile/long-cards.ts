import { type LooseRecord, textOf } from "../../../shared/values/index.ts";
import { CHARACTER_CONTEXT_MAX_TOKENS } from "../../engine-text/index.ts";
import { CARD_TEXTS, lacksCardText } from "./candidates.ts";
import { Compilation, profileOf } from "./compilation.ts";
import { compileCharacterContext } from "./compiler.ts";
import type { CardRevision, CompilerInput } from "./records.ts";

const SNAPSHOT: CompilerInput["snapshot"] = {
  ...{ schemaVersion: 1, mode: "character", bindingVersion: 0, snapshotStatus: "ready" },
  ...{ characterRevisionId: "card", personaRevisionId: null, compatibilityProfile: "" },
};

/** Enough for an entry with its heading. */
const PASSAGE_CHARS = 400;
/** A list of traits may run on without the end of a sentence. It is cut at its blanks, if it has any. */
const PARTS_OF_SENTENCE = /.{1,2000}(?:\s|$)|.{1,2000}/gsu;

/** Whether the character has only the beginning of its card in mind, also with a model that takes much. */
export function isLongCard(canonical: LooseRecord): boolean {
  const profile = profileOf({ id: "card", canonical });
  const length = CARD_TEXTS.reduce((sum, field) => sum + textOf(profile[field]).length, 0);
  // Whoever lists the library asks this of each card, and so short a one always has room.
  if (length < CHARACTER_CONTEXT_MAX_TOKENS / 2) return false;
  const context = compileCharacterContext({ snapshot: SNAPSHOT, revision: { id: "card", canonical } });
  return context.status === "compiled" && lacksCardText(context.omitted);
}

/** The texts of a card as the character would be told them, in pieces that each make sense. */
export function passagesOf({ id, canonical }: CardRevision): string[] {
  const profile = profileOf({ id, canonical });
  const run = new Compilation({ snapshot: SNAPSHOT });
  run.prepareName(profile.name);
  return CARD_TEXTS.flatMap((field) =>
    joinShort(piecesOf(textOf(profile[field]))).map((passage) => run.prepareField(field, passage)),
  ).filter(Boolean);
}

/** Lines, and the sentences of a line that is too long for a passage. */
function piecesOf(text: string): string[] {
  return text.split(/(?<=\n)/).flatMap((line) => {
    if (line.length <= PASSAGE_CHARS) return line;
    const sentences = new Intl.Segmenter(undefined, { granularity: "sentence" }).segment(line);
    return Array.from(sentences).flatMap(({ segment }) => segment.match(PARTS_OF_SENTENCE) ?? []);
  });
}

function joinShort(pieces: readonly string[]): string[] {
  const passages: string[] = [];
  for (const piece of pieces) {
    const last = passages.at(-1);
    if (last !== undefined && last.length + piece.length <= PASSAGE_CHARS)
      passages[passages.length - 1] = last + piece;
    else passages.push(piece);
  }
  return passages;
}
