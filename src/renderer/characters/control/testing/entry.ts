export * from "../../../base/index.ts";
export { runtimeStore } from "../../../live-turn/index.ts";
export { characterAuthoring } from "../../index.ts";
export { main } from "./scripted-main.ts";

import "../../../composer/index.ts";
import type { RuntimeEvent, RuntimeEventType } from "../../../../shared/runtime-events/index.ts";
import type { LooseRecord } from "../../../../shared/values/index.ts";
import { initCustomSelects, initI18n, store } from "../../../base/index.ts";
import { runtimeStore } from "../../../live-turn/index.ts";
import { sendCharacterEvent } from "../../events.ts";
import {
  type CharacterControl,
  initCharacterSessionControl,
  renderCharacterResultCard,
} from "../../index.ts";

/**
 * Assigned by startControl. drop and untilRoleHolds read it at call time, so calling them before
 * startControl has got that far throws.
 */
let control: CharacterControl;
let seq = 0;

/** The control, with conversation "a" on screen. */
export async function startControl(): Promise<void> {
  // Awaited first, so the control is created and conversation "a" is put on screen once the texts
  // are ready.
  await initI18n();
  initCustomSelects();
  control = initCharacterSessionControl();
  show("a");
}

export const show = (sessionId: string | null) => store.set("activeSessionId", sessionId);

export const drop = (path: string) => control.openCharacterImportPreview(path);

/** What the library tells of a save. */
export const saveByHand = (revisionId: string) =>
  sendCharacterEvent("character-worlds:revised", { revisionId });

export const untilRoleHolds = () => control.untilRoleHolds();

/** What the main process tells of a turn in conversation "a". */
export function happen(type: RuntimeEventType, payload: LooseRecord = {}, turnId = "t1"): void {
  // Raised before use, so the first event gets id "e1" and seq 1. The counter is shared by all
  // turns, which keeps ids distinct and the order rising even when turnId changes.
  seq += 1;
  const event = {
    schemaVersion: 1,
    id: `e${seq}`,
    type,
    sessionId: "a",
    turnId,
    seq,
    payload,
    ts: Date.now(),
  };
  const events = [{ ...event, source: "test" } as RuntimeEvent];
  // Each batch carries one event, so batchSeq and the event's own seq are the same number.
  runtimeStore.applyRuntimeBatch({ sessionId: "a", batchSeq: seq, events });
}

/** Puts the card of a draft of conversation "a" into the page. */
export function showReceipt(changes: LooseRecord = {}): string {
  const receipt = {
    schemaVersion: 1,
    kind: "character",
    receiptId: "r",
    displayName: "Eve",
    revisionNumber: 2,
  };
  // The changes are spread last and win over the defaults: { displayName: "Bo" } replaces "Eve",
  // and even type or provenance can be replaced.
  const block = { type: "character_worlds_receipt", provenance: "agent_draft", ...receipt, ...changes };
  const card = renderCharacterResultCard(block, { sessionId: "a" });
  // The newest card stands first in the body; cards put there earlier stay.
  document.body.prepend(card);
  return card.textContent;
}
