import type { AuthoringKind } from "../../shared/channels/index.ts";
import { $, client, showToast, t, typeInstead } from "../base/index.ts";
import type { CharacterAuthoring, CharacterAuthoringMarker } from "../composer/index.ts";

export const AUTHORING_KINDS: readonly AuthoringKind[] = ["character", "persona", "worldBook"];
const ADJUSTMENT = "characterWorldsAdjustment";

const kindOf = (text: string | undefined) => AUTHORING_KINDS.find((kind) => kind === text);

/** The mark on the prompt input that makes the next message create a character, or revise a draft. */
export const characterAuthoring: CharacterAuthoring = {
  readCharacterAuthoringMarker({ dataset }, text): CharacterAuthoringMarker | null {
    const { characterAdjustedReceipt: receiptId, characterAuthoringStarter: starter } = dataset;
    if (receiptId) return { kind: ADJUSTMENT, receiptId, name: dataset.characterAdjustedName ?? "" };
    const kind = kindOf(dataset.characterAuthoringKind);
    // Whoever deletes the starter sends a plain message.
    return kind && starter && text.startsWith(starter) ? { kind, starter } : null;
  },
  clearCharacterAuthoringMarker({ dataset }) {
    delete dataset.characterAuthoringKind;
    delete dataset.characterAuthoringStarter;
    delete dataset.characterAdjustedReceipt;
    delete dataset.characterAdjustedName;
  },
  restoreCharacterAuthoringMarker({ dataset }, { kind, starter, receiptId, name = "" }) {
    if (receiptId) {
      Object.assign(dataset, { characterAdjustedReceipt: receiptId, characterAdjustedName: name });
      $("characterAdjustedName")?.replaceChildren(name);
    } else Object.assign(dataset, { characterAuthoringKind: kind, characterAuthoringStarter: starter });
  },
  async characterAuthoringOptions({ kind, receiptId }, sessionId) {
    if (!receiptId) return { characterAuthoringKind: kindOf(kind) };
    const handle = await adjustmentHandle(sessionId, receiptId);
    if (!handle) showToast(t("character.receipt.adjustGone"));
    return handle ? { characterWorldsAdjustmentHandle: handle } : null;
  },
};

/** Asked for at the send: a handle lives for minutes and only in this run, while the marker is kept with the words. */
async function adjustmentHandle(sessionId: string, receiptId: string): Promise<string | null> {
  const tokens = await client.characterWorlds.getReceiptActions(sessionId, receiptId);
  if (!tokens.ok) return null;
  const actionToken = tokens.actions.adjust;
  const answer = await client.characterWorlds.adjustTarget({ sessionId, receiptId, actionToken });
  return answer.ok ? answer.authoringContextHandle : null;
}

/** The latest wish counts, so the other form of the marker goes. */
function markPromptInput(marker: CharacterAuthoringMarker | null): HTMLTextAreaElement | null {
  const input = $("promptInput");
  if (!(input instanceof HTMLTextAreaElement)) return null;
  characterAuthoring.clearCharacterAuthoringMarker(input);
  if (marker) characterAuthoring.restoreCharacterAuthoringMarker(input, marker);
  // The event has the composer keep the marker with its draft.
  input.dispatchEvent(new Event("input", { bubbles: true }));
  input.focus();
  return input;
}

/** Begins a message that asks for a new character. Nothing is sent. False on a page without a composer. */
export function startCharacterAuthoring(): boolean {
  const starter = t("character.library.aiCreateCharacterPrompt");
  const input = markPromptInput({ kind: "character", starter });
  if (!input) return false;
  const written = input.value.trim();
  const wish = written.startsWith(starter) ? written.slice(starter.length).trim() : written;
  typeInstead(input, `${starter}\n${wish}`);
  return true;
}

/** Lets the next message revise the receipt's draft. The words stay as they are. */
export function startCharacterAdjustment(receiptId: string, name: string): void {
  markPromptInput({ kind: ADJUSTMENT, receiptId, name });
}

/** The way out: the words stay, and go as an ordinary message. */
export function bindAdjustmentCancel(): void {
  $("characterAdjustmentCancelBtn")?.addEventListener("click", () => markPromptInput(null));
}
