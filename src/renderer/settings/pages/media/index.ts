import "./media.css";
import { html } from "lit-html";
import picture from "lucide-static/icons/image.svg?raw";
import type { IpcResult, MediaOverview } from "../../../../shared/channels/index.ts";
import { client, showToast, t } from "../../../base/index.ts";
import { lead } from "../../sheet/controls.ts";
import type { PageContext, PageView, SettingsPage } from "../../sheet/page.ts";
import { changeRefusedText } from "../../sheet/refusals.ts";
import { createStored, refuseWhileBusy } from "../../sheet/stored.ts";
import { drawCard, type MediaActions, MODALITIES } from "./card.ts";
import "./texts/index.ts";

export const mediaPage: SettingsPage = { id: "media", group: "assistant", icon: picture, create };

function create(context: PageContext): PageView {
  const stored = createStored<MediaOverview>(context, client.listMediaProviders);
  /** By kind and provider: a key that was typed for one provider is never sent for another. */
  const drafts = new Map<string, Record<string, string>>();

  async function change(send: () => Promise<IpcResult<MediaOverview>>): Promise<boolean> {
    if (refuseWhileBusy(context, "toast.mediaBusy")) return false;
    const answer = await send();
    stored.take(answer);
    if (!answer.ok) showToast(changeRefusedText(answer, "toast.mediaSwitchFailed", "toast.mediaBusy"));
    return answer.ok;
  }

  const actions: MediaActions = {
    setChoice: (choice) => change(() => client.setMediaChoice(choice)),
    draftOf(modality, { id }) {
      const draft = drafts.get(`${modality}/${id}`) ?? {};
      drafts.set(`${modality}/${id}`, draft);
      return draft;
    },
    async saveKeys(modality, { id, label }, values) {
      if (!(await change(() => client.setMediaProviderKey({ provider: id, values })))) return;
      drafts.delete(`${modality}/${id}`);
      context.redraw();
      showToast(t("toast.mediaSwitched", { label }), "success");
    },
  };
  return {
    refresh: stored.refresh,
    draw: () =>
      html`${lead(t("settings.mediaDesc"))}
      ${stored.draw((data) => MODALITIES.map((kind) => drawCard(kind, data, actions)))}`,
  };
}
