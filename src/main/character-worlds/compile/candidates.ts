import type { LooseRecord } from "../../../shared/values/index.ts";
import type { Compilation } from "./compilation.ts";
import { preparePersonaCandidate } from "./persona-candidate.ts";
import type { CompilerInput, OmittedRow, PackingCandidate, Part, WorldUnit } from "./records.ts";
import { sceneCompileCandidates } from "./scene-candidates.ts";
import { worldCandidates } from "./world-envelope.ts";

/** The fields that a character is told. */
export const CARD_TEXTS = [
  ...["description", "personality", "scenario", "exampleDialogue"],
  ...["systemPrompt", "postHistoryInstructions", "creatorNotes"],
];

/** Whether a text of the card has found no room, or only its beginning has. */
export const lacksCardText = (omitted: readonly OmittedRow[]): boolean =>
  omitted.some(({ source, id }) => source === "character_field" && CARD_TEXTS.includes(id));

/** The card's fields that hold anything. */
export function prepareCharacterFields(profile: LooseRecord, run: Compilation): Part[] {
  const parts = CARD_TEXTS.map((field): Part => [field, run.prepareField(field, profile[field])]);
  return parts.filter(([, text]) => text);
}

/** The texts that read otherwise in the newer version. One that it no longer has is empty. */
export function changedCharacterFields(before: readonly Part[], now: readonly Part[]): Part[] {
  const textIn = (fields: readonly Part[], field: string) => new Map(fields).get(field) ?? "";
  return CARD_TEXTS.filter((field) => textIn(before, field) !== textIn(now, field)).map(
    (field): Part => [field, textIn(now, field)],
  );
}

/** In the order in which they get the budget. What a card means as instructions is data like the rest, and last. */
export function contextCandidates(
  input: CompilerInput,
  card: {
    readonly fields: readonly Part[];
    readonly changed: readonly Part[];
    readonly worldUnits: readonly WorldUnit[];
  },
  run: Compilation,
): PackingCandidate[] {
  const partsOf = (...names: string[]) => card.fields.filter(([field]) => names.includes(field));
  const imported = (type: string, field: string): PackingCandidate => ({
    type,
    compatibility: "imported_lower_authority",
    parts: partsOf(field),
  });
  const persona = preparePersonaCandidate(input, run);
  // A workspace pack brings memory too, so it is a stranger's text like the card's.
  const memory = run.redact("memory", input.sceneMemory?.text ?? "");
  return [
    {
      type: "character_definitions",
      compatibility: "tovix_native",
      parts: partsOf("description", "personality"),
    },
    { type: "newer_version", compatibility: "tovix_native", parts: card.changed },
    { type: "scenario", compatibility: "tovix_native", parts: partsOf("scenario") },
    ...(persona ? [persona] : []),
    { type: "scene_memory", compatibility: "narrative", parts: memory ? [["memory", memory]] : [] },
    ...(input.scene ? sceneCompileCandidates(input.scene, run) : []),
    ...worldCandidates(card.worldUnits, run),
    imported("example_dialogue", "exampleDialogue"),
    imported("creator_notes", "creatorNotes"),
    imported("imported_system_prompt", "systemPrompt"),
    imported("imported_post_history_instructions", "postHistoryInstructions"),
  ];
}
