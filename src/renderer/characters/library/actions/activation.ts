/*
 * Binds a library character to the conversation on screen and reports the outcome as a notice. The
 * character is first resolved to an installed one, then the conversation's binding version is
 * read, and both go into the activation request. A refusal at any step ends the sequence and
 * becomes the notice.
 */
import { client, store } from "../../../base/index.ts";
import { installOfficialCharacter } from "../../official.ts";
import type { LibraryItem } from "../model/items.ts";
import type { LibraryNotice } from "../model/notices.ts";
import { answerOf, type LibraryActionsContext, noticeOfRefusal } from "./context.ts";

/** Gives the conversation on screen this character. One activation runs at a time. */
export async function activateItem(context: LibraryActionsContext, item: LibraryItem): Promise<void> {
  // Read once, so the activation stays with this conversation even if the user turns to another
  // while it runs.
  const sessionId = store.get("activeSessionId");
  if (!sessionId || context.getState().activating) return;
  context.dispatch({ type: "activation.started" });
  const notice = await bind(sessionId, item);
  context.dispatch({ type: "activation.ended" });
  context.dispatch({ type: "notice.set", notice });
  if (notice.code === "activated") context.onActivated(sessionId);
}

async function bind(sessionId: string, item: LibraryItem): Promise<LibraryNotice> {
  const target = await answerOf(installOfficialCharacter({ ...item, displayName: item.name }));
  if ("error" in target) return noticeOfRefusal(target);
  const current = await answerOf(client.characterWorlds.getSessionCharacterBinding(sessionId));
  // The version read here guards the request below: if the binding changes in between, the refusal
  // is told as a conflict.
  if (!current.ok) return noticeOfRefusal(current);
  const answer = await answerOf(
    client.characterWorlds.activateLibraryItem({
      sessionId,
      kind: "character",
      revisionId: target.currentRevisionId,
      expectedBindingVersion: current.binding.bindingVersion,
    }),
  );
  return answer.ok ? { code: "activated", params: { name: target.displayName } } : noticeOfRefusal(answer);
}
