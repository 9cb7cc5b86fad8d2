import { announce, client, t } from "../../../base/index.ts";
import { installOfficialCharacter } from "../../official.ts";
import type { ControlStore, Visit } from "../control-store.ts";
import { type ControlCharacter, effectiveBindingUpdates } from "../state.ts";
import { shownName } from "../words.ts";

export interface BindingContext {
  readonly control: ControlStore;
  /** Reads anew who answers in the conversation on screen. */
  reload(): Promise<unknown>;
}

/** Shows the choice at once and then stores it; null chooses the assistant itself. True when it holds. */
export async function selectMode(context: BindingContext, chosen: ControlCharacter | null): Promise<boolean> {
  const { control } = context;
  const visit = control.visit();
  const { selecting, bindingVersion } = control.state;
  if (!visit || selecting) return false;
  visit.dispatch({
    type: "selection.started",
    characterRevisionId: chosen?.currentRevisionId || null,
    characterName: chosen?.displayName ?? "",
  });
  const character = chosen && (await installOfficialCharacter(chosen));
  if (character && "error" in character) {
    visit.dispatch({ type: "selection.failed", error: character.error });
    return false;
  }
  const name = character?.displayName ?? "";
  const revisionId = character?.currentRevisionId;
  if (!(await writeBinding(context, visit, { bindingVersion, revisionId, name }))) return false;
  announce(
    character ? t("character.status.selected", { name: shownName(name) }) : t("character.status.native"),
  );
  return true;
}

/** Moves the conversation on to the current revision of its character. */
export async function applyBindingUpdates(context: BindingContext): Promise<void> {
  const { control } = context;
  const visit = control.visit();
  const { selecting, characterRevisionId, characterName: name } = control.state;
  const revisionId = effectiveBindingUpdates(control.state);
  if (!visit || !revisionId || selecting) return;
  visit.dispatch({ type: "updateapply.started" });
  const fresh = await client.characterWorlds.getSessionCharacterBinding(visit.sessionId);
  if (visit.isOver()) return;
  // With another character bound meanwhile, the write would bring the old one back.
  if (!fresh.ok || fresh.binding.characterRevisionId !== characterRevisionId) {
    visit.dispatch(
      fresh.ok ? { type: "updateapply.finished" } : { type: "selection.failed", error: fresh.error },
    );
    void context.reload();
    return;
  }
  const { bindingVersion } = fresh.binding;
  if (await writeBinding(context, visit, { bindingVersion, revisionId, name }))
    announce(t("character.status.updateApplied"));
}

/** True when it was stored and the visit still lasts. */
async function writeBinding(
  { control, reload }: BindingContext,
  visit: Visit,
  { bindingVersion, revisionId, name }: { bindingVersion: number; revisionId?: string; name: string },
): Promise<boolean> {
  const { sessionId } = visit;
  const answer = await client.characterWorlds.setSessionCharacterBinding({
    sessionId,
    expectedBindingVersion: bindingVersion,
    mode: revisionId ? "character" : "native",
    characterRevisionId: revisionId,
  });
  if (answer.ok) visit.dispatch({ type: "selection.settled", binding: answer.binding, characterName: name });
  else if ("currentBinding" in answer)
    visit.dispatch({ type: "binding.conflict", currentBinding: answer.currentBinding });
  else visit.dispatch({ type: "selection.failed", error: answer.error });
  // Also for whoever has left and come back: the read at the return may have come before the write.
  if (control.state.sessionId === sessionId) void reload();
  return answer.ok && !visit.isOver();
}
