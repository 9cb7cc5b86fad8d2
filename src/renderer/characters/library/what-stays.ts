import { client, showActionToast, store, t, tellNames } from "../../base/index.ts";
import { sendCharacterEvent } from "../events.ts";
import { answerOf } from "./actions/context.ts";
import { nameInSentence } from "./view/parts.ts";

const UNTIL_CLICKED = 0;

/** The titles of the other conversations that go on with an earlier revision. The one on screen takes the new one over. */
export async function conversationsBehind(revisionId: string): Promise<string[]> {
  const answer = await answerOf(client.characterWorlds.listConversationsBehind(revisionId));
  if (!answer.ok) return [];
  return store
    .get("projects")
    .flatMap(({ sessions }) => sessions)
    .filter(({ id }) => id !== store.get("activeSessionId") && answer.sessionIds.includes(id))
    .map(({ title }) => title);
}

/**
 * Names the scheduled tasks that still tell what the revision has replaced, once the model has found them. The library may
 * be closed by then. `leave` answers whether it is.
 */
export async function tellOutdatedTasks(revisionId: string, leave: () => boolean): Promise<void> {
  const answer = await answerOf(
    client.characterWorlds.findOutdatedTasks(revisionId, store.get("activeSessionId")),
  );
  const [first] = answer.ok ? answer.tasks : [];
  if (answer.ok && !first) return;
  const message = answer.ok
    ? t("character.library.outdatedTasks", {
        tasks: tellNames(
          answer.tasks.map(({ title, words }) => `${nameInSentence(title)} (“${nameInSentence(words)}”)`),
        ),
      })
    : t("character.library.tasksNotChecked");
  const show = () => {
    if (!leave()) return { ok: false };
    sendCharacterEvent("character-worlds:tasks", { sessionId: first?.sessionId ?? "" });
    return { ok: true };
  };
  showActionToast(message, t("character.library.showTasks"), show, "info", UNTIL_CLICKED);
}
