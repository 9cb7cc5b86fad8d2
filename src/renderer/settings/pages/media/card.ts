/*
 * Draws the card of one kind of media: the choice between the service and own keys, the provider
 * picker, and an editor for the keys of an own provider. Data flows down from the `MediaOverview`
 * through `drawCard`, `drawProvider` and `drawKeyEditor`, and changes leave through
 * `MediaActions`. The card keeps no state itself; typed text goes into the draft object that
 * `draftOf` hands out.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import type { MediaChoice, MediaModality, MediaOverview } from "../../../../shared/channels/index.ts";
import { hasText, t } from "../../../base/index.ts";
import { button, form, labelled, note, select, textField } from "../../sheet/controls.ts";

type Provider = MediaOverview["providers"][number];

/**
 * `title` and `modelLabel` are ends of text keys under `settings.`, while `modality` and
 * `modelField` index the overview's data. `as const` keeps them as literal types, so a misspelt
 * name does not compile.
 */
export const MODALITIES = [
  { modality: "image", title: "mediaImage", modelField: "imageModel", modelLabel: "mediaModelImage" },
  { modality: "video", title: "mediaVideo", modelField: "videoModel", modelLabel: "mediaModelVideo" },
  { modality: "speech", title: "mediaSpeech", modelField: "speechModel", modelLabel: "mediaModelSpeech" },
] as const;
type Kind = (typeof MODALITIES)[number];

/** As the providers' own consoles name them, in every language. */
const FIELD_LABELS: Record<string, string> = {
  apiKey: "API Key",
  accessKey: "AccessKey",
  secretKey: "SecretKey",
  groupId: "GroupId",
};

export interface MediaActions {
  /**
   * An empty `provider` means automatic choice for the service, and nothing picked yet for own
   * keys.
   */
  setChoice(choice: MediaChoice & { modality: MediaModality }): unknown;
  /** What was typed and not saved yet, by field. */
  draftOf(modality: MediaModality, provider: Provider): Record<string, string>;
  saveKeys(
    modality: MediaModality,
    provider: Provider,
    values: Record<string, string>,
    withoutEncryption?: true,
  ): unknown;
  /**
   * A text takes the place of the key status and brings up the offer to save without encryption;
   * undefined means that there is nothing to report.
   */
  keyStoreFaultOf(modality: MediaModality, provider: Provider): string | undefined;
}

/** What the main process calls them is Chinese in part. */
function labelOf({ providers }: MediaOverview, id: string): string {
  // Tries the translated name, then the provider's own label, then the bare id, which covers an id
  // that `providers` does not list.
  const key = `settings.mediaProvider.${id}`;
  return hasText(key) ? t(key) : (providers.find((provider) => provider.id === id)?.label ?? id);
}

function providerIdsOf(
  data: MediaOverview,
  modality: MediaModality,
  source: MediaChoice["source"],
): string[] {
  if (source === "service") return data.serviceProvidersByModality[modality];
  // A provider is left out only when `byok` is exactly false; one that does not state it is
  // offered.
  return data.providers
    .filter((each) => each.byok !== false && each.modalities.includes(modality))
    .map(({ id }) => id);
}

/**
 * For the service, an empty provider reads as automatic. For own keys it gives an empty text, and
 * `drawCard` then leaves out the line. A picked own provider gets one suffix when its keys are
 * present and another while they are pending.
 */
function choiceText(data: MediaOverview, { source, provider }: MediaChoice): string {
  if (!provider) return source === "own" ? "" : t("settings.mediaAuto");
  if (source === "service") return labelOf(data, provider);
  const suffix = data.keysPresent[provider] ? "settings.mediaOwnSuffix" : "settings.mediaOwnPending";
  return labelOf(data, provider) + t(suffix);
}

export function drawCard(kind: Kind, data: MediaOverview, actions: MediaActions): TemplateResult {
  const { modality } = kind;
  const choice = data[modality];
  const chosen = choiceText(data, choice);
  const sourceButton = (source: MediaChoice["source"], label: string) => {
    // A provider is carried over to the other source only if that source offers it for this kind.
    // With "a" chosen and just "b" on offer, the button sends an empty provider.
    const provider = providerIdsOf(data, modality, source).includes(choice.provider) ? choice.provider : "";
    return html`<button type="button" class="btn" data-source=${source} aria-pressed=${choice.source === source}
      @click=${() => actions.setChoice({ modality, source, provider })}>${t(label)}</button>`;
  };
  return html`<section class="settings-card" data-modality=${modality} aria-labelledby="media-${modality}">
    <div class="settings-row">
      <div>
        <h4 id="media-${modality}">${t(`settings.${kind.title}`)}</h4>
        ${chosen ? note(`${t("settings.mediaCurrent")}: ${chosen}`) : nothing}
      </div>
      <div class="media-sources">
        ${sourceButton("service", "settings.mediaUseOurs")}${sourceButton("own", "settings.mediaUseOwn")}
      </div>
    </div>
    ${drawProvider(kind, data, actions)}
  </section>`;
}

function drawProvider(kind: Kind, data: MediaOverview, actions: MediaActions): TemplateResult {
  const { modality } = kind;
  const { source, provider } = data[modality];
  const ids = providerIdsOf(data, modality, source);
  // Only the service ends here. With own keys and no providers, the picker is still drawn with its
  // single empty entry.
  if (source === "service" && ids.length === 0)
    return html`<div class="settings-row">${note(t("settings.mediaServiceEmpty"))}</div>`;

  const id = `media-${modality}-provider`;
  // Its empty value equals that of a choice without a provider, so this entry is the one selected
  // then.
  const none = {
    value: "",
    label: t(source === "own" ? "settings.mediaPickProvider" : "settings.mediaAuto"),
  };
  const control = select({
    id,
    options: [none, ...ids.map((value) => ({ value, label: labelOf(data, value) }))],
    value: provider,
    onChange: (chosen) => actions.setChoice({ modality, source, provider: chosen }),
  });
  // Also undefined while nothing is picked or when the id is not in the list; the key editor is
  // left out in both cases.
  const own = source === "own" ? data.providers.find((each) => each.id === provider) : undefined;
  return html`<div class="settings-form">${labelled(id, t("settings.mediaProvider"), control)}</div>
    ${own ? drawKeyEditor(kind, own, data, actions) : nothing}`;
}

function drawKeyEditor(
  { modality, modelField, modelLabel }: Kind,
  provider: Provider,
  data: MediaOverview,
  actions: MediaActions,
): TemplateResult {
  // This is the live object, not a copy: the input handlers below write into it, and the next draw
  // reads from it.
  const draft = actions.draftOf(modality, provider);
  const storedModel = data.modelIds[provider.id]?.[modelField] ?? "";
  // `??` lets a cleared field stay empty; with `||` the stored model would jump back in as soon as
  // the user deleted it. Key fields have no stored value to show and start empty.
  const textOf = (name: string) => draft[name] ?? (name === modelField ? storedModel : "");
  const field = (name: string, label: string, placeholder = "") =>
    textField({
      id: `media-${modality}-${name}`,
      label,
      placeholder,
      kind: name === "groupId" || name === modelField ? "code" : "password",
      value: textOf(name),
      onInput: (value) => {
        draft[name] = value;
      },
    });
  const save = (withoutEncryption?: true) => {
    // Sends the model and all the provider's fields, touched or not. With a stored image model
    // "m", the one field `apiKey` and " k " typed, the values are `imageModel` "m" and `apiKey`
    // "k"; an untouched key goes out as an empty string.
    const values = [modelField, ...provider.fields].map((name) => [name, textOf(name).trim()]);
    actions.saveKeys(modality, provider, Object.fromEntries(values), withoutEncryption);
  };
  const fault = actions.keyStoreFaultOf(modality, provider);
  const hasKeys = data.keysPresent[provider.id];
  // The wrapper keeps anything that `form` may pass to its handler from being taken for
  // `withoutEncryption`.
  return form(
    () => save(),
    html`<p class="settings-status is-${hasKeys && !fault ? "success" : "warning"}">
        ${fault ?? t(hasKeys ? "settings.mediaKeyOn" : "settings.mediaKeyMissing")}
      </p>
      ${provider.id === "volcengine" ? note(t("settings.mediaVolcHint")) : nothing}
      <div class="settings-pair">
        ${provider.fields.map((name) => field(name, FIELD_LABELS[name] ?? name))}
        ${field(modelField, t(`settings.${modelLabel}`), t("settings.mediaModelPlaceholder"))}
      </div>
      ${note(`${t("settings.mediaModelHint")} ${t("settings.mediaKeyDesc")}`)}
      ${fault ? note(t("settings.modelSaveInClearRisk")) : nothing}
      <div class="settings-actions">
        ${button({ label: t("settings.mediaSave"), look: "main" })}
        ${fault ? button({ label: t("settings.modelSaveInClear"), onClick: () => save(true) }) : nothing}
      </div>`,
  );
}
