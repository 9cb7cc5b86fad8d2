import { client, createLatest } from "../../base/index.ts";
import { runtimeStore } from "../../live-turn/index.ts";
import type { ControlStore } from "./control-store.ts";
import { loadSwitchNotices } from "./switch-notices.ts";

const SECOND_TRY_MS = 2000;

/** Reads the binding of the conversation on screen. */
export type LoadBinding = () => Promise<void>;

/**
 * Until a read succeeds the banner may name the wrong role. So one that fails is made again after a moment, and
 * then whenever a turn of the conversation starts.
 */
export function createBindingReader(control: ControlStore): LoadBinding {
  const reads = createLatest();
  let secondTry: ReturnType<typeof setTimeout> | undefined;
  let unread: { turnId: string | null } | null = null;
  let selections = 0;

  const latestTurn = () => runtimeStore.peekRuntimeSession(control.state.sessionId ?? "");
  const latestTurnId = () => latestTurn()?.liveTurn?.turnId ?? null;

  function showApplication(): void {
    const { characterApplication: told, turnId } = latestTurn() ?? {};
    const application = told
      ? {
          status: told.status,
          revisionId: told.revisionId,
          reason: told.reason,
          isRunning: Boolean(turnId),
        }
      : null;
    control.visit()?.dispatch({ type: "application.updated", application });
  }

  /** False when the binding is still to be read. */
  async function read(): Promise<boolean> {
    clearTimeout(secondTry);
    unread = null;
    const visit = control.visit();
    if (!visit) return true;
    const isLatest = reads.begin();
    const selectionsBefore = selections;
    const answer = await client.characterWorlds.getSessionCharacterBinding(visit.sessionId);
    if (!isLatest() || visit.isOver()) return true;
    // A choice has overtaken this read, which would bring back the role before it.
    const isOvertaken = control.state.selecting || selections !== selectionsBefore;
    if (isOvertaken || !answer.ok) {
      if (!answer.ok) visit.dispatch({ type: "binding.loadFailed", error: answer.error });
      unread = { turnId: latestTurnId() };
      return false;
    }
    const { binding, characterName, updates } = answer;
    const newerRevisionId = updates?.character?.currentRevisionId ?? null;
    visit.dispatch({ type: "binding.loaded", binding, characterName, newerRevisionId });
    showApplication();
    void loadSwitchNotices(visit, binding.bindingVersion);
    return true;
  }

  control.subscribe((state, before) => {
    if (state.selecting && !before.selecting) selections += 1;
  });
  runtimeStore.subscribeRuntime(() => {
    showApplication();
    if (unread && ![null, unread.turnId].includes(latestTurnId())) void read();
  });
  return async () => {
    if (!(await read())) secondTry = setTimeout(read, SECOND_TRY_MS);
  };
}
