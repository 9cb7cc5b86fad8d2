/*
 * Lets the user choose a search provider and, for "searxng", save its address. Drawing starts from
 * the stored settings, with text typed into the address field laid over them until a save succeeds
 * or the page is refreshed. The chosen provider and the one in use are separate values; when they
 * differ, a note names the one in use.
 */
import { html, nothing } from "lit-html";
import globe from "lucide-static/icons/globe.svg?raw";
import type { SearchSettings } from "../../../../shared/channels/index.ts";
import { client, showToast, t, tSearchProvider, tSearchProviderDesc } from "../../../base/index.ts";
import { button, form, lead, note, row, select, textField } from "../../sheet/controls.ts";
import type { PageContext, PageView, SettingsPage } from "../../sheet/page.ts";
import { changeRefusedText } from "../../sheet/refusals.ts";
import { createStored, refuseWhileBusy } from "../../sheet/stored.ts";
import "./texts/index.ts";

export const searchPage: SettingsPage = { id: "search", group: "assistant", icon: globe, create };

/**
 * Looks up the chosen provider unless another id is given. An id that is not in the list yields an
 * empty object, so the text functions still have something to read from.
 */
const providerOf = ({ providers, providerId }: SearchSettings, wanted = providerId) =>
  providers.find(({ id }) => id === wanted) ?? {};

const labelInUse = (settings: SearchSettings) => tSearchProvider(providerOf(settings, settings.inUseId));

function create(context: PageContext): PageView {
  const stored = createStored<SearchSettings>(context, client.listSearchSettings);
  /** Null while the field shows the stored address. */
  let typedUrl: string | null = null;

  async function switchProvider(providerId: string): Promise<void> {
    if (refuseWhileBusy(context, "toast.searchBusy")) return;
    const answer = await client.setSearchProvider(providerId);
    stored.take(answer);
    // The success text names the provider in use according to the answer, which can be another
    // than the one just picked.
    if (!answer.ok) showToast(changeRefusedText(answer, "toast.searchSwitchFailed", "toast.searchBusy"));
    else showToast(t("toast.searchSwitched", { label: labelInUse(answer) }), "success");
  }

  async function saveUrl(url: string): Promise<void> {
    if (refuseWhileBusy(context, "toast.searchSaveBusy")) return;
    const answer = await client.setSearxngUrl(url);
    // Dropped before the store takes the answer, so that drawing from then on shows the saved
    // address. A refused save keeps the typed text, and the user can correct it.
    if (answer.ok) typedUrl = null;
    stored.take(answer);
    // A field holding only spaces is trimmed to nothing before it gets here, so a successful save
    // of it is reported as cleared.
    if (answer.ok) showToast(t(url ? "toast.searchUrlSaved" : "toast.searchUrlCleared"), "success");
    else if (answer.error === "INVALID_URL") showToast(t("toast.searchUrlInvalid"));
    else showToast(changeRefusedText(answer, "toast.searchUrlFailed", "toast.searchSaveBusy"));
  }

  // The typed text is tested for null, not for being empty: with || a field that the user has
  // emptied would fall back to the stored address and could not be cleared. Typing only records
  // the text and asks for no redraw.
  const drawAddress = ({ searxngUrl }: SearchSettings) =>
    form(
      () => saveUrl((typedUrl ?? searxngUrl).trim()),
      html`<div class="settings-pair is-inline">
          ${textField({
            id: "searchSearxngUrl",
            kind: "url",
            label: t("settings.searxngUrl"),
            placeholder: t("settings.searxngPlaceholder"),
            value: typedUrl ?? searxngUrl,
            onInput: (value) => {
              typedUrl = value;
            },
          })}
          ${button({ id: "searchSaveSearxngUrlBtn", label: t("settings.searxngSave") })}
        </div>
        ${note(t("settings.searxngHint"))}`,
    );

  const draw = (settings: SearchSettings) => {
    const id = "searchProviderSelect";
    const options = settings.providers.map((provider) => ({
      value: provider.id,
      label: tSearchProvider(provider),
      title: tSearchProviderDesc(provider),
    }));
    const control = select({ id, options, value: settings.providerId, onChange: switchProvider });
    const insteadText = t("settings.searchWithoutKey", { label: labelInUse(settings) });
    return html`<div class="settings-card">
      ${row(id, t("settings.searchSelect"), tSearchProviderDesc(providerOf(settings)), control)}
      ${settings.providerId === "searxng" ? drawAddress(settings) : nothing}
    </div>
    ${settings.inUseId === settings.providerId ? nothing : note(insteadText)}`;
  };
  return {
    // Unsaved typing is discarded first, so the field goes back to the stored address.
    refresh() {
      typedUrl = null;
      return stored.refresh();
    },
    draw: () => html`${lead(t("settings.searchDesc"))}${stored.draw(draw)}`,
  };
}
