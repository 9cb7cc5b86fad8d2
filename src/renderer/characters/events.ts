/** What the control, the library and the cards in answers tell each other. None of them knows the others. */
interface CharacterEvents {
  "tovix:character-library-activated": { sessionId: string };
  /** The user has saved this revision by hand. */
  "character-worlds:revised": { revisionId: string };
  /** The user wants to see the scheduled tasks of a conversation, or of the one on screen. */
  "character-worlds:tasks": { sessionId: string };
  "character-worlds:preview-changed": { sessionId: string };
  "character-worlds:adjust": { sessionId: string; receiptId: string; name: string };
  "character-worlds:imported": { name: string; supported: number; inert: number; hasBook: boolean };
  /** A file was dropped onto the library, which can only be meant as a card. */
  "character-worlds:dropped": { sourcePath: string };
  "character-worlds:view": { entityId: string; revisionId: string };
}

export function sendCharacterEvent<Name extends keyof CharacterEvents>(
  name: Name,
  detail: CharacterEvents[Name],
): void {
  dispatchEvent(new CustomEvent(name, { detail }));
}

export function onCharacterEvent<Name extends keyof CharacterEvents>(
  name: Name,
  listener: (detail: CharacterEvents[Name]) => void,
): void {
  addEventListener(name, (event) => event instanceof CustomEvent && listener(event.detail));
}
