/*
 * Starts a composer for tests and hands out the means to drive it. `startComposer` has to run
 * first: it builds the composer, connects it to the page parts and fills the store with one
 * project of two conversations. From then on `happen` feeds events to the runtime store and `show`
 * changes the conversation, each followed by a sync of the composer. The scripted main process is
 * imported ahead of the other modules, so its answers are in place when they are evaluated.
 */
import type { LooseRecord } from "../../../shared/values/index.ts";
import { main, staged } from "./scripted-main.ts";

export * from "../../base/index.ts";
export { runtimeStore } from "../../live-turn/index.ts";
export * from "../index.ts";
export { main, staged };

import { aSessionSummary } from "../../../shared/records/records-fixture.ts";
import type { RuntimeEvent, RuntimeEventType } from "../../../shared/runtime-events/index.ts";
import { initI18n, store } from "../../base/index.ts";
import {
  connectPageParts,
  hasPendingUserQuestion,
  NO_PAGE_PARTS,
  respondPendingUserQuestionFromComposer,
  syncComposerForActiveSession,
} from "../../conversation/index.ts";
import { runtimeStore } from "../../live-turn/index.ts";
import { type CharacterAuthoring, type ComposerPage, initComposer } from "../index.ts";

/**
 * Counts across all conversations and turns and is not reset, so ids and batch numbers do not
 * repeat: the first event is "e1" with batch 1.
 */
let seq = 0;

/** What the main process tells of a conversation's turn. */
export function happen(
  type: RuntimeEventType,
  payload: LooseRecord = {},
  sessionId = "a",
  turnId = "t1",
): void {
  seq += 1;
  const event = { schemaVersion: 1, id: `e${seq}`, type, sessionId, turnId, seq, payload, ts: Date.now() };
  // The cast skips the check that the payload fits the type, so the test has to pass a fitting
  // one.
  const events = [{ ...event, source: "test" } as RuntimeEvent];
  runtimeStore.applyRuntimeBatch({ sessionId, batchSeq: seq, events });
  syncComposerForActiveSession();
}

/** Shows another conversation, as a click in the tree does. */
export function show(sessionId: string | null): void {
  store.set("activeSessionId", sessionId);
  syncComposerForActiveSession();
}

/** Keeps one mark on the input. */
const characters: CharacterAuthoring = {
  // The mark lives in the input's `data-mark`; a missing or empty one reads as null, and the text
  // plays no part.
  readCharacterAuthoringMarker: ({ dataset: { mark } }) => (mark ? { mark } : null),
  clearCharacterAuthoringMarker: (input) => void delete input.dataset.mark,
  restoreCharacterAuthoringMarker: (input, marker) => void Object.assign(input.dataset, marker),
  characterAuthoringOptions: async ({ mark }) => ({ characterWorldsAdjustmentHandle: mark }),
};

/** The composer beside two conversations, "a" on screen unless another one is named. */
export async function startComposer(
  more: Partial<ComposerPage> = {},
  shown: string | null = "a",
): Promise<void> {
  await initI18n();
  const composer = initComposer({
    hasPendingUserQuestion,
    respondPendingUserQuestionFromComposer,
    syncComposerForActiveSession,
    renderConversation: () => undefined,
    refreshStateLight: async () => undefined,
    touchSessionUsage: () => undefined,
    createSession: async () => undefined,
    characters,
    ...more,
  });
  connectPageParts({ ...NO_PAGE_PARTS, ...composer });
  // The projects are stored before one is made active, so whoever reacts to the active id can find
  // its project.
  store.set("projects", [
    {
      id: "p",
      name: "p",
      path: "/work",
      sessions: ["a", "b"].map((id) => aSessionSummary({ id, messageCount: 1 })),
    },
  ]);
  store.set("activeProjectId", "p");
  show(shown);
  await composer.refreshSessionPermissionSelect();
}
