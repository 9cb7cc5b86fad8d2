/*
 * Reads, activates and ends a character trial for the conversation on screen, and reports each
 * stage to the control store as preview actions. Activating and ending share one path in `act`:
 * mark the preview as loading, make the request, read binding and trial again, and last report a
 * refusal. The requests carry the versions that the page was showing, so they speak about the
 * state the user saw.
 */
import type { IpcResult } from "../../../shared/channels/index.ts";
import { client, createLatest } from "../../base/index.ts";
import type { LoadBinding } from "./binding-reader.ts";
import type { ControlStore, Visit } from "./control-store.ts";
import type { CharacterPreviewState } from "./state.ts";

/** The trial of a drafted character in the conversation on screen. */
export interface PreviewController {
  load(): Promise<void>;
  /** Makes the draft the conversation's character. */
  activate(): Promise<void>;
  exit(): Promise<void>;
}

export function createCharacterPreviewController(
  control: ControlStore,
  loadBinding: LoadBinding,
): PreviewController {
  // Shared by the calls of `load`, so of two overlapping reads only the one begun last may report.
  const loads = createLatest();

  async function load(): Promise<void> {
    const visit = control.visit();
    if (!visit) return;
    const isLatest = loads.begin();
    visit.dispatch({ type: "preview.loading" });
    const answer = await client.characterWorlds.getPreview(visit.sessionId);
    if (!isLatest()) return;
    if (answer.ok) visit.dispatch({ type: "preview.loaded", preview: answer.preview });
    else visit.dispatch({ type: "preview.conflict", error: answer.error });
  }

  /** However it ends, the page then shows what is stored, and a failure beside it. */
  async function act(action: (visit: Visit, preview: CharacterPreviewState) => Promise<IpcResult>) {
    const visit = control.visit();
    // Taken before the loading mark goes out, so the action sends the versions shown at the click.
    // While a read or an action is under way, a new one is dropped.
    const { preview } = control.state;
    if (!visit || preview.loading) return;
    visit.dispatch({ type: "preview.loading" });
    const answer = await action(visit, preview);
    if (control.state.sessionId !== visit.sessionId) return;
    await Promise.all([loadBinding(), load()]);
    // Has to follow the reads, since `preview.loaded` sets `conflict` to null and would wipe the
    // refusal.
    if (!answer.ok) visit.dispatch({ type: "preview.conflict", error: answer.error });
  }

  return {
    load,
    activate: () => act(({ sessionId }, preview) => activatePreview(sessionId, preview)),
    exit: () =>
      act(({ sessionId }, { previewVersion }) =>
        client.characterWorlds.exitPreview(sessionId, previewVersion),
      ),
  };
}

/** A trial easily outlasts its token. While nothing else has changed, a fresh one asks for the very same thing. */
async function activatePreview(sessionId: string, shown: CharacterPreviewState): Promise<IpcResult> {
  const { previewVersion, bindingVersion } = shown;
  const activateWith = async (activation: CharacterPreviewState["activation"]): Promise<IpcResult> =>
    activation
      ? client.characterWorlds.activatePreview({
          sessionId,
          ...activation,
          expectedPreviewVersion: previewVersion,
          expectedBindingVersion: bindingVersion,
        })
      : { ok: false, error: "CHARACTER_RECEIPT_NOT_FOUND" };

  const answer = await activateWith(shown.activation);
  if (answer.ok || answer.error !== "CHARACTER_ACTION_FORBIDDEN") return answer;
  const fresh = await client.characterWorlds.getPreview(sessionId);
  const isUnchanged =
    fresh.ok &&
    fresh.preview.previewVersion === previewVersion &&
    fresh.preview.bindingVersion === bindingVersion;
  // With versions 3 and 7 on screen, a fresh 3 and 7 leads to one more try with the new
  // activation, while 4 and 7 gives back the first refusal.
  return isUnchanged ? activateWith(fresh.preview.activation) : answer;
}
