/*
 * Turns a stored document back into JSON text, putting each kept number spelling where the parsed
 * number stands. The data is copied and checked first, and the lexeme list is checked and loaded
 * into a map from JSON pointer to spelling. The recursive writer then builds the pointer of each
 * value as it descends and takes matching entries out of that shared map. Entries left at the end
 * name places the writer did not reach, so the whole call fails instead of dropping them.
 */
import { cardError, DEFAULT_IMPORT_LIMITS } from "../limits/index.ts";
import type { NumberLexeme } from "./bounded-json.ts";
import { DocumentMeter } from "./document-meter.ts";
import { isNumberLexeme } from "./json-number.ts";
import { escapePointerToken } from "./json-pointer.ts";
import {
  isBareRecord,
  isJsonArray,
  isJsonObject,
  type JsonValue,
  sortedMembers,
  storedMember,
} from "./json-value.ts";
import { assertPlainData, holdsOnlyElements } from "./validation.ts";

/**
 * Writes a `PreservedJsonDocument` as compact JSON with sorted keys and each number as the card spelled it. The
 * document may come from storage, so it is checked first. This text is for exports; hashes take `stableJson`.
 */
export function serializePreservedJson(document: unknown): string {
  if (!hasExactly(document, ["schemaVersion", "data", "numberLexemes"]) || document.schemaVersion !== 1)
    throw invalid("Preserved character document is invalid");
  const data = assertPlainData(document.data);
  // The map is used up by `write`, so it must be built anew for each call, and its size means
  // something only after `write` has returned.
  const unwritten = new Map(
    checkLexemes(document.numberLexemes).map((entry) => [entry.pointer, entry.lexeme]),
  );
  const text = write(data, "", unwritten);
  if (unwritten.size > 0) throw invalid("Numeric lexeme metadata contains an unknown path");
  return text;
}

/** Takes each lexeme that it writes out of `unwritten`. */
function write(value: JsonValue, pointer: string, unwritten: Map<string, string>): string {
  const lexeme = unwritten.get(pointer);
  if (lexeme !== undefined) {
    // A lexeme may stand at a null as well as at a number, and its text then replaces the null.
    // Strings, booleans, arrays and records are refused.
    if (value !== null && typeof value !== "number")
      throw invalid("Numeric lexeme metadata path is not numeric", pointer);
    unwritten.delete(pointer);
    return lexeme;
  }
  // With pointer "/a" and token 0 the member is written under "/a/0". Tokens are escaped, so a key
  // that itself holds a slash cannot be mistaken for two levels.
  const child = (token: string | number, member: JsonValue) =>
    write(member, `${pointer}/${escapePointerToken(token)}`, unwritten);
  if (isJsonArray(value)) return `[${value.map((item, index) => child(index, item)).join(",")}]`;
  if (!isJsonObject(value)) return JSON.stringify(value);
  const members = sortedMembers(value).map(([key, member]) => `${JSON.stringify(key)}:${child(key, member)}`);
  return `{${members.join(",")}}`;
}

function checkLexemes(list: unknown): NumberLexeme[] {
  if (!Array.isArray(list)) throw invalid("Preserved numeric lexemes must be an array");
  const meter = new DocumentMeter(DEFAULT_IMPORT_LIMITS);
  meter.require("maxNumberLexemes", list.length);
  // `holdsOnlyElements` lets holes pass, so the key count catches them: a list of length 3 with
  // one hole has two keys.
  if (!holdsOnlyElements(list) || Object.keys(list).length !== list.length)
    throw invalid("Preserved numeric lexeme array is invalid");

  const lexemes: NumberLexeme[] = [];
  for (const entry of list) {
    const previous = lexemes.at(-1);
    // Pointers must rise strictly in string order, so "/10" comes before "/9". This also rules out
    // duplicates, of which the map would silently keep the last.
    if (!isLexemeEntry(entry) || (previous && entry.pointer <= previous.pointer))
      throw invalid("Preserved numeric lexeme entry is invalid");
    lexemes.push(entry);
  }
  const bytesOf = (field: keyof NumberLexeme) =>
    lexemes.reduce((sum, entry) => sum + Buffer.byteLength(entry[field]), 0);
  meter.require("maxNumberLexemePathBytes", bytesOf("pointer"));
  meter.require("maxJsonBytes", bytesOf("lexeme"));
  return lexemes;
}

function isLexemeEntry(entry: unknown): entry is NumberLexeme {
  if (!hasExactly(entry, ["pointer", "lexeme"])) return false;
  const { pointer, lexeme } = entry;
  if (typeof pointer !== "string" || typeof lexeme !== "string") return false;
  // The empty pointer stands for the root, which covers a document that is a single number.
  return (pointer === "" || pointer.startsWith("/")) && isNumberLexeme(lexeme);
}

function hasExactly(value: unknown, keys: readonly string[]): value is Record<string, unknown> {
  if (!isBareRecord(value) || Reflect.ownKeys(value).length !== keys.length) return false;
  return keys.every((key) => storedMember(value, key));
}

function invalid(message: string, path = ""): Error {
  return cardError("CARD_JSON_INVALID", message, { path });
}
