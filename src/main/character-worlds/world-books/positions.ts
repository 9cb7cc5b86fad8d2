import { type InsertionPosition, POSITION_ORDER } from "./records.ts";

/** The names that cards use for insertion positions, and our own. */
export const POSITION_STRINGS: ReadonlyMap<string, InsertionPosition> = new Map<string, InsertionPosition>([
  ["before_char", "before_character"],
  ["after_char", "after_character"],
  ["before_em", "before_examples"],
  ["after_em", "after_examples"],
  ["before_an", "author_note_top"],
  ["after_an", "author_note_bottom"],
  ...POSITION_ORDER.map((position) => [position, position] as const),
]);
