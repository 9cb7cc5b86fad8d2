import type { QueuedMessage } from "../../../shared/records/index.ts";
import { client, showToast } from "../../base/index.ts";
import type { PendingAttachment } from "../../content/index.ts";
import { runtimeStore } from "../../live-turn/index.ts";
import type { ComposerDrafts } from "../drafts.ts";
import { sendErrorMessage } from "./refusals.ts";

/** What the person wrote and what still waits behind the running turn. */
export function waitingMessages(sessionId: string): readonly QueuedMessage[] {
  const queue = runtimeStore.peekRuntimeSession(sessionId)?.queue ?? [];
  return queue.filter(({ composerVisible }) => composerVisible !== false);
}

/** Messages that were taken out of the queue unsent are words of the person: they go back into the composer. */
export function reclaimQueue(
  drafts: ComposerDrafts,
  sessionId: string,
  waiting: readonly QueuedMessage[],
): void {
  if (waiting.length === 0) return;
  const text = waiting.map((message) => message.text).join("\n\n");
  const files = waiting.flatMap((message) => message.files as readonly PendingAttachment[]);
  drafts.giveBack(sessionId, { text, files });
}

/** Stops the running turn, and with it all that waits. */
export async function stopTurn(drafts: ComposerDrafts, sessionId: string): Promise<void> {
  // Asked again, there is nothing left to take back.
  const waiting = runtimeStore.getTurnPhase(sessionId) === "stopping" ? [] : waitingMessages(sessionId);
  runtimeStore.markSessionStopping(sessionId);
  const answer = await client.interrupt(sessionId);
  if (answer.ok) {
    reclaimQueue(drafts, sessionId, waiting);
    return;
  }
  showToast(sendErrorMessage(answer));
  // It may go on: the page must not say that it stops.
  await runtimeStore.refreshRuntimeSession(sessionId);
}
