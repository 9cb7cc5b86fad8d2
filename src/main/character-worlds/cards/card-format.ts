/*
 * Determines the format of a parsed card and the object that holds its fields, or throws. `spec`
 * and `spec_version` are judged separately: either is enough, but two that disagree are refused.
 * Only a root with neither is weighed as V1, by its keys.
 */
import { textOf } from "../../../shared/values/index.ts";
import { cardError } from "../limits/index.ts";
import { isJsonObject, type JsonObject, type NumberLexeme } from "../plain-data/index.ts";
import { NAME_KEYS } from "./character-fields.ts";
import type { CardFormat } from "./types.ts";

/** A V1 card has no marker, and much JSON has a `name`. These keys tell a card from the rest. */
const V1_STRONG_FIELDS = [
  "personality",
  "char_persona",
  "scenario",
  "world_scenario",
  "firstMessage",
  "first_mes",
  "char_greeting",
  "exampleDialogue",
  "mes_example",
  "example_dialogue",
];

export interface DetectedFormat {
  readonly format: CardFormat;
  /** The object that holds the character's fields: the root of a V1 card, else its `data`. */
  readonly fields: JsonObject;
}

export function detectFormat(root: JsonObject, numberLexemes: readonly NumberLexeme[]): DetectedFormat {
  const bySpec = formatBySpec(root);
  const byVersion = formatByVersion(root, numberLexemes);
  if (bySpec && byVersion && bySpec !== byVersion)
    throw cardError("CARD_FORMAT_CONFLICT", "Character card markers conflict", { path: "/spec_version" });

  const format = bySpec ?? byVersion;
  if (!format) {
    if (!looksLikeV1(root)) throw notACard("JSON is not a recognizable character card");
    return { format: "v1_json", fields: root };
  }
  if (!isJsonObject(root.data) || !nameKeyOf(root.data))
    throw notACard("Declared character card has no identity");
  return { format, fields: root.data };
}

/**
 * Asks only whether the key is present. A blank or non-text name still identifies a card here.
 */
export function nameKeyOf(fields: JsonObject): string | undefined {
  return NAME_KEYS.find((key) => Object.hasOwn(fields, key));
}

function formatBySpec({ spec }: JsonObject): CardFormat | null {
  if (spec === undefined) return null;
  if (spec === "chara_card_v2") return "v2_json";
  if (spec === "chara_card_v3") return "v3_json";
  throw notACard("Character card spec is not supported");
}

function formatByVersion(root: JsonObject, numberLexemes: readonly NumberLexeme[]): CardFormat | null {
  if (root.spec_version === undefined) return null;
  // A version written as a number is judged by its source text, since 3.10 would otherwise have
  // become 3.1.
  const written = numberLexemes.find(({ pointer }) => pointer === "/spec_version")?.lexeme;
  const declared = written ?? textOf(root.spec_version);
  // Accepts `2`, `3.0` and `3.10`, but not `3.01` or `4`.
  if (!/^[23](\.(0|[1-9]\d*))?$/.test(declared)) throw notACard("Character card version is not supported");
  return declared.startsWith("3") ? "v3_json" : "v2_json";
}

function looksLikeV1(root: JsonObject): boolean {
  const nameKey = nameKeyOf(root);
  const evidence = V1_STRONG_FIELDS.filter((key) => textOf(root[key]).trim()).length;
  // With `name`, one filled strong field is too little: a `personality` beside a blank `scenario`
  // counts as one and is refused. A rarer key such as `char_name` needs just one.
  return nameKey !== undefined && evidence >= (nameKey === "name" ? 2 : 1);
}

function notACard(message: string): Error {
  return cardError("NOT_A_CHARACTER_CARD", message);
}
