import type { CharacterCanonical } from "../plain-data/index.ts";

export type CharacterField = Exclude<keyof CharacterCanonical, "schemaVersion">;

interface FieldDefinition {
  readonly field: CharacterField;
  readonly kind: "text" | "list";
  /** The card keys that the field is read from; the first that a card holds wins. */
  readonly keys: readonly string[];
  /** Those of the keys that the report calls migrated. */
  readonly olderKeys: readonly string[];
  readonly exportKey: string;
}

function text(field: CharacterField, olderKeys: string[] = [], exportKey: string = field): FieldDefinition {
  return { field, kind: "text", keys: [field, ...olderKeys], olderKeys, exportKey };
}

function list(field: CharacterField, exportKey: string = field): FieldDefinition {
  return { field, kind: "list", keys: [...new Set([field, exportKey])], olderKeys: [], exportKey };
}

/** The same for all three card formats, in the order of the canonical record. */
export const FIELD_DEFINITIONS: readonly FieldDefinition[] = [
  text("name", ["char_name"]),
  text("description"),
  text("personality", ["char_persona"]),
  text("scenario", ["world_scenario"]),
  text("firstMessage", ["first_mes", "char_greeting"], "first_mes"),
  list("alternateGreetings", "alternate_greetings"),
  text("exampleDialogue", ["mes_example", "example_dialogue"], "mes_example"),
  text("creatorNotes", ["creator_notes"], "creator_notes"),
  text("systemPrompt", ["system_prompt"], "system_prompt"),
  text("postHistoryInstructions", ["post_history_instructions"], "post_history_instructions"),
  list("tags"),
  text("creator"),
  text("characterVersion", ["character_version"], "character_version"),
];

export const NAME_KEYS: readonly string[] = ["name", "char_name"];
