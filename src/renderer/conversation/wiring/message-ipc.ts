import { DISPATCH_OUTCOME_EVENT_TYPES, TERMINAL_EVENT_TYPES } from "../../../shared/records/index.ts";
import type { RuntimeEventBatch } from "../../../shared/runtime-events/index.ts";
import { client, showToast, store, t } from "../../base/index.ts";
import { addDiffEntry, onDiffEntriesChange, runtimeStore } from "../../live-turn/index.ts";
import { recountMessages } from "../chrome/conversation-pages.ts";
import { applySessionSwitch } from "../chrome/session-switch.ts";
import { refreshState, refreshStateLight } from "../chrome/state-refresh.ts";
import { updateTopbarTitles } from "../chrome/top-bar.ts";
import { pageParts } from "../page-parts.ts";
import { hasSessionView, renderRuntimeForSession, renderRuntimeSession } from "../view/index.ts";
import { syncComposerForActiveSession } from "./composer-sync.ts";
import { manageHeartbeat } from "./heartbeat.ts";
import { askLatestProposal, handleMemoryProposalEvents } from "./memory-proposals.ts";
import { handleSelfHealRetryEvents } from "./self-heal-toasts.ts";

/** Connects conversations to what the main process pushes. */
export function wireMessageIpc(): void {
  client.onRuntimeEvents(receiveBatch);
  client.onSessionTitled(showTitle);
  client.onFocusSession(({ sessionId }) => void focusSession(sessionId));
  client.onFileDiff((diff) => addDiffEntry(diff.sessionId, diff));
  // What was pushed while the main process was out of reach is gone.
  client.onConnection((isConnected) => isConnected && void refreshState());
  onDiffEntriesChange(showChangedFiles);
  runtimeStore.subscribeRuntime(showRuntimeChange);
  store.on("activeSessionId", (sessionId) => void askLatestProposal(sessionId));
}

const changesCount = ({ type }: RuntimeEventBatch["events"][number]): boolean =>
  [
    "user.committed",
    "assistant.supersedes",
    ...TERMINAL_EVENT_TYPES,
    ...DISPATCH_OUTCOME_EVENT_TYPES,
  ].includes(type);

function receiveBatch(batch: RuntimeEventBatch): void {
  const { events } = batch;
  handleMemoryProposalEvents(events);
  handleSelfHealRetryEvents(events);
  runtimeStore.applyRuntimeBatch(batch);
  // A text that changes in its place is no part of how the conversation looks as a whole.
  if (events.some(({ type }) => type === "assistant.checked") && hasSessionView(batch.sessionId))
    renderRuntimeSession(batch.sessionId, { force: true });
  if (events.some(changesCount)) void recountMessages(batch.sessionId);
  const begun = events.find(({ type }) => type === "turn.accepted" || type === "turn.started");
  if (begun?.sessionId) pageParts.touchSessionUsage(begun.sessionId, begun.ts);
  // An outside program has made the conversation.
  if (begun?.type === "turn.started" && !isListed(batch.sessionId)) void refreshStateLight();
}

const isListed = (sessionId: string) =>
  store.get("projects").some(({ sessions }) => sessions.some(({ id }) => id === sessionId));

function showTitle({ sessionId, title }: { sessionId: string; title: string }): void {
  const projects = store.get("projects").map((project) => ({
    ...project,
    sessions: project.sessions.map((session) => (session.id === sessionId ? { ...session, title } : session)),
  }));
  store.set("projects", projects);
  pageParts.renderProjectTree();
  updateTopbarTitles();
}

const CHANGED_FILES_PACE_MS = 100;
const withChangedFiles = new Set<string>();

/** A turn lists the files that it has changed. A command may have changed a thousand, and each is told by itself. */
function showChangedFiles(sessionId: string): void {
  if (withChangedFiles.size === 0)
    setTimeout(() => {
      // Their number is no part of how the turn looks.
      for (const id of withChangedFiles) if (hasSessionView(id)) renderRuntimeSession(id, { force: true });
      withChangedFiles.clear();
    }, CHANGED_FILES_PACE_MS);
  withChangedFiles.add(sessionId);
}

let shownQueue: unknown;

/** Conversations out of sight are drawn when they come on screen; only their marks in the tree change. */
function showRuntimeChange(): void {
  const sessionId = store.get("activeSessionId");
  if (sessionId && hasSessionView(sessionId)) {
    renderRuntimeForSession(sessionId);
    // Without a turn on screen, a message that begins or ends to wait changes nothing that is drawn above.
    const queue = runtimeStore.peekRuntimeSession(sessionId)?.queue;
    if (queue !== shownQueue) syncComposerForActiveSession();
    shownQueue = queue;
  }
  manageHeartbeat();
  pageParts.updateSessionRunningIndicators();
}

export async function focusSession(sessionId: string): Promise<void> {
  if (!sessionId) return;
  try {
    applySessionSwitch(await client.switchSession(sessionId), sessionId);
  } catch (error) {
    console.error("[session] the conversation was not opened:", error);
    showToast(t("toast.switchSessionFailed"));
  }
}
