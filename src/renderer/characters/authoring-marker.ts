import type { AuthoringKind } from "../../shared/channels/index.ts";
import { $, t, typeInstead } from "../base/index.ts";
import type { CharacterAuthoring, CharacterAuthoringMarker } from "../composer/index.ts";

export const AUTHORING_KINDS: readonly AuthoringKind[] = ["character", "persona", "worldBook"];
const ADJUSTMENT = "characterWorldsAdjustment";

const kindOf = (text: string | undefined) => AUTHORING_KINDS.find((kind) => kind === text);

/** The mark on the prompt input that makes the next message create a character, or revise a draft. */
export const characterAuthoring: CharacterAuthoring = {
  readCharacterAuthoringMarker({ dataset }, text): CharacterAuthoringMarker | null {
    const { characterWorldsAdjustmentHandle: adjustmentHandle, characterAuthoringStarter: starter } = dataset;
    if (adjustmentHandle) return { kind: ADJUSTMENT, adjustmentHandle };
    const kind = kindOf(dataset.characterAuthoringKind);
    // Whoever deletes the starter sends a plain message.
    return kind && starter && text.startsWith(starter) ? { kind, starter } : null;
  },
  clearCharacterAuthoringMarker({ dataset }) {
    delete dataset.characterAuthoringKind;
    delete dataset.characterAuthoringStarter;
    delete dataset.characterWorldsAdjustmentHandle;
  },
  restoreCharacterAuthoringMarker({ dataset }, { kind, starter, adjustmentHandle }) {
    if (adjustmentHandle) dataset.characterWorldsAdjustmentHandle = adjustmentHandle;
    else Object.assign(dataset, { characterAuthoringKind: kind, characterAuthoringStarter: starter });
  },
  characterAuthoringOptions: ({ kind, adjustmentHandle }) =>
    adjustmentHandle
      ? { characterWorldsAdjustmentHandle: adjustmentHandle }
      : { characterAuthoringKind: kindOf(kind) },
};

/** The latest wish counts, so the other form of the marker goes. */
function markPromptInput(marker: CharacterAuthoringMarker): HTMLTextAreaElement | null {
  const input = $("promptInput");
  if (!(input instanceof HTMLTextAreaElement)) return null;
  characterAuthoring.clearCharacterAuthoringMarker(input);
  characterAuthoring.restoreCharacterAuthoringMarker(input, marker);
  input.focus();
  return input;
}

/** Begins a message that asks for a new character. Nothing is sent. False on a page without a composer. */
export function startCharacterAuthoring(): boolean {
  const starter = t("character.library.aiCreateCharacterPrompt");
  const input = markPromptInput({ kind: "character", starter });
  if (!input) return false;
  const written = input.value.trim();
  typeInstead(input, written.startsWith(starter) ? written : [starter, written].filter(Boolean).join("\n"));
  return true;
}

/** Lets the next message revise the draft that the handle stands for. The words stay as they are. */
export function startCharacterAdjustment(adjustmentHandle: string): void {
  // The event has the composer keep the marker with its draft.
  markPromptInput({ kind: ADJUSTMENT, adjustmentHandle })?.dispatchEvent(
    new Event("input", { bubbles: true }),
  );
}
