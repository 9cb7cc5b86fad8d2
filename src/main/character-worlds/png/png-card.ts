/*
 * Reads a character card from raw bytes: data without the PNG signature goes to the JSON parser,
 * the rest through the embedded payloads. `inspectPng` supplies the card chunks, one shared reader
 * decodes and parses them, and the results are gathered per keyword into valid payloads, distinct
 * ones and errors. The choice is made only after both keywords are gathered. What was passed over
 * becomes warnings, while a conflict within the chosen keyword or the lack of a valid payload
 * throws.
 */
import {
  type CardParseOptions,
  type CardWarning,
  type ParsedCharacterCard,
  parseJsonCharacterCard,
} from "../cards/index.ts";
import {
  type CodedError,
  cardError,
  type ImportLimitOverrides,
  type ImportLimits,
  isCodedError,
  resolveImportLimits,
} from "../limits/index.ts";
import { deepFreeze } from "../plain-data/index.ts";
import { isPngSignature } from "./chunks.ts";
import { PAYLOAD_LIMIT_CODE, PayloadDecoder } from "./payload-decoder.ts";
import { type CardKeyword, inspectPng, type PngCardChunk } from "./png-structure.ts";

/**
 * The decoded bytes are kept beside the parsed card because payloads are compared by bytes.
 */
interface Payload {
  readonly keyword: CardKeyword;
  readonly json: Buffer;
  readonly parsed: ParsedCharacterCard;
}

export interface EmbeddedCardResult extends Payload {
  readonly container: "png" | "apng";
  /** One for each payload that was set aside. */
  readonly warnings: readonly CardWarning[];
}

/** What the chunks of one keyword yielded, in file order. */
interface Candidates {
  readonly keyword: CardKeyword;
  readonly valid: Payload[];
  readonly distinct: Payload[];
  readonly errors: CodedError[];
}

/** A card from the bytes of a JSON, PNG or APNG file. Its work belongs in a worker thread. */
export function parseCharacterCard(bytes: Uint8Array, options: CardParseOptions = {}): ParsedCharacterCard {
  if (!isPngSignature(bytes)) return parseJsonCharacterCard(bytes, options);
  const { parsed, container, warnings } = extractEmbeddedCard(bytes, options.limits);
  // Warnings from the container are added after those of the card itself.
  const compatibility = {
    ...parsed.compatibility,
    warnings: [...parsed.compatibility.warnings, ...warnings],
  };
  return deepFreeze({ ...parsed, compatibility, container });
}

/** The "ccv3" payload wins over the "chara" one. Every chunk is read all the same, so that conflicts are found. */
export function extractEmbeddedCard(bytes: Uint8Array, overrides?: ImportLimitOverrides): EmbeddedCardResult {
  const limits = resolveImportLimits(overrides);
  const { cardChunks, container } = inspectPng(bytes, limits);
  const readPayload = payloadReader(limits);
  // Both calls draw on the same decoder allowance, and the "ccv3" chunks draw first, wherever they
  // stand in the file.
  const v3 = collectCandidates("ccv3", cardChunks, readPayload);
  const mirror = collectCandidates("chara", cardChunks, readPayload);

  // One valid "ccv3" payload is enough to choose that keyword, even if other "ccv3" chunks failed.
  const chosen = v3.valid.length > 0 ? v3 : mirror;
  // A second distinct payload is a conflict. Two identical chunks leave one distinct entry and
  // pass.
  const [payload, rival] = chosen.distinct;
  if (rival)
    throw cardError("PNG_PAYLOAD_CONFLICT", "PNG card payload chunks conflict", { keyword: chosen.keyword });
  // Reached only when neither keyword has a valid payload. The first "ccv3" error is then
  // preferred, and the general error is left for files without any card chunk.
  if (!payload)
    throw (
      v3.errors[0] ??
      mirror.errors[0] ??
      cardError("NOT_A_CHARACTER_CARD", "PNG has no character card payload")
    );
  const choice = chosen === v3 ? warningsOfMirror(payload, mirror) : warningsOfDowngrade(v3);
  return {
    ...payload,
    container,
    warnings: [...warningsOfKeyword(v3), ...warningsOfKeyword(mirror), ...choice],
  };
}

/** Most files carry one payload under both keywords; it is parsed once. */
function payloadReader(limits: ImportLimits): (chunk: PngCardChunk) => Payload {
  const decoder = new PayloadDecoder(limits.maxPngDecodedPayloadBytes);
  const parses: { json: Buffer; outcome: ParsedCharacterCard | CodedError }[] = [];
  return (chunk) => {
    const json = decoder.decode(chunk);
    // Failed parses are remembered too, so repeated bad bytes give the same error without another
    // parse.
    const earlier = parses.find((parse) => parse.json.equals(json));
    const outcome = earlier?.outcome ?? attempt(() => parseJsonCharacterCard(json, { limits }));
    parses.push({ json, outcome });
    if (outcome instanceof Error) throw outcome;
    // Checked outside the remembered outcome, as it depends on the keyword. The same V2 bytes
    // under both keywords fail as "ccv3" but stay valid as "chara", so the file still yields a
    // card.
    if (chunk.keyword === "ccv3" && outcome.format !== "v3_json")
      throw cardError("PNG_PAYLOAD_VERSION_MISMATCH", "ccv3 payload is not a V3 card");
    return { keyword: chunk.keyword, json, parsed: outcome };
  };
}

/** Answers an error that spoils one chunk only, and throws one that ends the whole file. */
function attempt<Value>(read: () => Value): Value | CodedError {
  try {
    return read();
  } catch (error) {
    // The allowance is shared by the whole file, so running out of it is not the fault of one
    // chunk and must not be skipped like other coded errors.
    if (isCodedError(error) && error.code !== PAYLOAD_LIMIT_CODE) return error;
    throw error;
  }
}

function collectCandidates(
  keyword: CardKeyword,
  chunks: readonly PngCardChunk[],
  readPayload: (chunk: PngCardChunk) => Payload,
): Candidates {
  const candidates: Candidates = { keyword, valid: [], distinct: [], errors: [] };
  for (const chunk of chunks) {
    if (chunk.keyword !== keyword) continue;
    const outcome = attempt(() => readPayload(chunk));
    if (outcome instanceof Error) {
      candidates.errors.push(outcome);
      continue;
    }
    candidates.valid.push(outcome);
    // Equality is by bytes, not by meaning: the same card with different spacing counts as two
    // distinct payloads.
    if (!candidates.distinct.some(({ json }) => json.equals(outcome.json))) candidates.distinct.push(outcome);
  }
  return candidates;
}

const MIRROR_SET_ASIDE = { selectedKeyword: "ccv3", ignoredKeyword: "chara" };

/** A conflict is met here only among "chara" payloads that a "ccv3" one has overruled. */
function warningsOfKeyword({ keyword, valid, distinct, errors }: Candidates): CardWarning[] {
  const warnings: CardWarning[] = [];
  // Payloads A, A and B give one conflict warning with a count of 2, and no separate one for the
  // repeated A.
  if (distinct.length > 1)
    warnings.push({
      code: "PNG_MIRROR_CONFLICT_IGNORED",
      ...MIRROR_SET_ASIDE,
      conflictingPayloads: distinct.length,
    });
  else if (valid.length > 1)
    warnings.push({ code: "PNG_DUPLICATE_PAYLOAD_DEDUPED", keyword, count: valid.length });
  // With no valid payload these errors are not reported here. They surface as a downgrade or
  // invalid mirror warning, or as the thrown error.
  if (valid.length > 0 && errors[0])
    warnings.push({
      code: "PNG_INVALID_PAYLOAD_IGNORED",
      keyword,
      count: errors.length,
      reason: errors[0].code,
    });
  return warnings;
}

function warningsOfMirror(
  chosen: Payload,
  { distinct: [mirrored, rival], errors: [error] }: Candidates,
): CardWarning[] {
  // `warningsOfKeyword` has already reported a conflict among the mirrors, so nothing is added.
  if (rival) return [];
  if (mirrored) {
    const code = mirrored.json.equals(chosen.json)
      ? "PNG_DUPLICATE_MIRROR_DEDUPED"
      : "PNG_PAYLOAD_PRECEDENCE";
    return [{ code, ...MIRROR_SET_ASIDE }];
  }
  // Neither a mirror nor an error means that the file has no "chara" chunk, which deserves no
  // warning.
  if (!error) return [];
  return [
    {
      code: "PNG_INVALID_MIRROR_IGNORED",
      selectedKeyword: "ccv3",
      invalidKeyword: "chara",
      reason: error.code,
    },
  ];
}

function warningsOfDowngrade({ errors: [error] }: Candidates): CardWarning[] {
  // Without an error there was no "ccv3" chunk at all, so choosing "chara" is no downgrade.
  if (!error) return [];
  return [
    { code: "PNG_PAYLOAD_DOWNGRADE", selectedKeyword: "chara", invalidKeyword: "ccv3", reason: error.code },
  ];
}
