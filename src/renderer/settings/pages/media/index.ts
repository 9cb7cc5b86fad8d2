/*
 * Keeps the state behind the media cards and sends their changes. Both kinds of change go through
 * `change`, which refuses while busy, sends the request and hands the answer to `stored`. Drafts
 * and key store faults live here, under keys such as "image/" plus the provider id, because the
 * cards are drawn anew and hold nothing.
 */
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

  /** Why the key that was typed last could not be saved, by kind and provider, as long as there is no key store. */
  const keyStoreFaults = new Map<string, () => string>();

  // Null means that nothing was sent. A refused request still comes back as an answer, so
  // `saveKeys` can tell the two apart.
  async function change(
    send: () => Promise<IpcResult<MediaOverview>>,
  ): Promise<IpcResult<MediaOverview> | null> {
    if (refuseWhileBusy(context, "toast.mediaBusy")) return null;
    const answer = await send();
    stored.take(answer);
    if (!answer.ok) showToast(changeRefusedText(answer, "toast.mediaSwitchFailed", "toast.mediaBusy"));
    return answer;
  }

  const actions: MediaActions = {
    setChoice: (choice) => change(() => client.setMediaChoice(choice)),
    draftOf(modality, { id }) {
      const draft = drafts.get(`${modality}/${id}`) ?? {};
      // Stored at once, even when new and empty: the card writes into this very object, and text
      // typed into an unstored one would be gone at the next draw.
      drafts.set(`${modality}/${id}`, draft);
      return draft;
    },
    keyStoreFaultOf: (modality, { id }) => keyStoreFaults.get(`${modality}/${id}`)?.(),
    async saveKeys(modality, { id, label }, values, withoutEncryption) {
      // Spreading undefined adds nothing, so the request has the `withoutEncryption` entry only
      // when it was asked for.
      const request = { provider: id, values, ...(withoutEncryption && { withoutEncryption }) };
      const answer = await change(() => client.setMediaProviderKey(request));
      if (!answer) return;
      // Each answer drops the faults of all providers; at most the one just tried gets a fault
      // again below.
      keyStoreFaults.clear();
      // Dropped only on success, so after a refusal the typed keys are still in the form.
      if (answer.ok) drafts.delete(`${modality}/${id}`);
      else if (answer.error === "KEY_STORE_UNAVAILABLE")
        keyStoreFaults.set(`${modality}/${id}`, () =>
          changeRefusedText(answer, "toast.mediaSwitchFailed", "toast.mediaBusy"),
        );
      // Drafts and faults have changed since `change` handed over the answer, so the cards must be
      // drawn once more.
      context.redraw();
      if (!answer.ok) return;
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
