/*
 * Sends changes of the models through one gate: nothing goes out while the context refuses it as
 * busy, the answer is handed to the store that the page draws from, and a success is announced to
 * the context. Activating and removing build on that gate and tell the outcome in a toast.
 * Activating also holds the id of the pending preset, so that the controls can show it before the
 * answer arrives.
 */
import type { IpcResult, ModelOverview } from "../../../../shared/channels/index.ts";
import { client, showToast, t, tModel } from "../../../base/index.ts";
import type { PageContext } from "../../sheet/page.ts";
import { changeRefusedText } from "../../sheet/refusals.ts";
import { createStored, refuseWhileBusy, type Stored } from "../../sheet/stored.ts";

/** The way of every change of the models: not while a turn runs, and its answer is what the page shows next. */
export interface ModelChanges {
  readonly stored: Stored<ModelOverview>;
  /** The preset that is being made the active one. Checking it may take seconds. */
  readonly switchingTo: string | null;
  /** Null when nothing was sent. */
  send<Answer extends IpcResult<ModelOverview>>(call: () => Promise<Answer>): Promise<Answer | null>;
  activate(presetId: string): Promise<void>;
  remove(presetId: string): Promise<boolean>;
}

export function createModelChanges(context: PageContext): ModelChanges {
  const stored = createStored<ModelOverview>(context, client.listModels);
  let switchingTo: string | null = null;

  const send: ModelChanges["send"] = async (call) => {
    // `call` has not run at this point, so callers take null as nothing to report.
    if (refuseWhileBusy(context, "toast.modelBusy")) return null;
    const answer = await call();
    stored.take(answer);
    if (answer.ok) context.onModelsChanged();
    return answer;
  };

  return {
    stored,
    send,
    get switchingTo() {
      return switchingTo;
    },
    async activate(presetId) {
      // Set before sending, so that the select already shows the choice; the second redraw puts it
      // back if nothing was changed.
      switchingTo = presetId;
      context.redraw();
      const answer = await send(() => client.setActiveModel(presetId));
      // Another activation may have begun during the wait: if A is answered after B was chosen, B
      // stays marked until its own answer.
      if (switchingTo === presetId) switchingTo = null;
      context.redraw();
      if (answer?.ok) {
        const label = tModel(answer.presets.find(({ id }) => id === answer.activePresetId) ?? {});
        showToast(t("toast.modelSwitched", { label: label || t("settings.nav.model") }), "success");
      } else if (answer) showToast(changeRefusedText(answer, "toast.modelSwitchFailed", "toast.modelBusy"));
    },
    async remove(presetId) {
      const answer = await send(() => client.deleteCustomModel(presetId));
      if (answer?.ok) showToast(t("toast.modelCustomDeleted"), "success");
      else if (answer)
        showToast(changeRefusedText(answer, "toast.modelCustomDeleteFailed", "toast.modelBusy"));
      // False stands for a refusal and for a request that was not sent, so a caller may drop its
      // state for the preset only on true.
      return answer?.ok === true;
    },
  };
}
