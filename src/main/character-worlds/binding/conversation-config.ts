/*
 * Turns unknown input into a deeply frozen conversation configuration, or throws. Both normalizers
 * end in the same check, which reads ids through idOf and gives up through invalid; configMode
 * then derives the mode from the presence of a character alone. As the result is frozen, a change
 * means building a new configuration.
 */
import { isPlainRecord, type Stored } from "../../../shared/values/index.ts";
import {
  deepFreeze,
  isWholeNumber,
  normalizeWorldBookBindings,
  optionalId,
  type WorldBookBinding,
} from "../../store/index.ts";

/** A conversation's character setup. Greeting, scene and group exist only beside a character. */
export interface ConversationConfig {
  readonly characterRevisionId: string | null;
  readonly personaRevisionId: string | null;
  readonly books: readonly WorldBookBinding[];
  readonly greetingIndex: number | null;
  readonly sceneId: string | null;
  readonly groupId: string | null;
}

const FIELDS = ["characterRevisionId", "personaRevisionId", "books", "greetingIndex", "sceneId", "groupId"];

/** Repairs nothing but an unsound greeting, which becomes null. */
export function normalizeConversationConfig(value: unknown = {}): ConversationConfig {
  // One unknown key rejects the whole input, so callers must strip members such as a mode before
  // they pass a record on.
  if (!isPlainRecord(value) || !Object.keys(value).every((key) => FIELDS.includes(key))) return invalid();
  const characterRevisionId = idOf(value.characterRevisionId);
  const { greetingIndex } = value;
  // Without a character, scene and group are not even looked at: an unsound id there gives null,
  // not an error.
  return deepFreeze({
    characterRevisionId,
    personaRevisionId: idOf(value.personaRevisionId),
    books: normalizeWorldBookBindings(value.books || []) ?? invalid(),
    greetingIndex: characterRevisionId && isWholeNumber(greetingIndex, 0) ? greetingIndex : null,
    sceneId: characterRevisionId && idOf(value.sceneId),
    groupId: characterRevisionId && idOf(value.groupId),
  });
}

/** Without persona and books: only the character card takes part in turns. */
export function projectCharacterCardConfig(config: Stored<ConversationConfig>): ConversationConfig {
  const { characterRevisionId, greetingIndex, sceneId, groupId } = config;
  return normalizeConversationConfig({ characterRevisionId, greetingIndex, sceneId, groupId });
}

export function configMode(config: Pick<ConversationConfig, "characterRevisionId">): "character" | "native" {
  return config.characterRevisionId ? "character" : "native";
}

function idOf(value: unknown): string | null {
  // Undefined from optionalId marks an unusable id and throws; null stands for an absent one and
  // is kept.
  const id = optionalId(value);
  return id === undefined ? invalid() : id;
}

function invalid(): never {
  throw new TypeError("conversation_config_invalid");
}
