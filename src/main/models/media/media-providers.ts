/*
 * Keeps the user's choice of provider for each kind of media, together with own keys and models,
 * in one settings document, and works out from it what the skills get. Reads go through a copy in
 * memory, and changes go through the document and renew that copy. A stored choice is only a wish:
 * it is weighed against the stored keys and the service's current offer each time it is asked for.
 * The overview for the window tells which keys are present, while their values go only into the
 * spawn environment.
 */
import type { IpcResult, MediaChoice, MediaModality, MediaOverview } from "../../../shared/channels/index.ts";
import { fieldsOf, type LooseRecord, textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger, OWNER_ONLY, recordDocument } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import { type OpenedSecrets, storedSecretOf } from "../../secrets/index.ts";
import type { RemoteModelConfig } from "../remote.ts";
import {
  byModality,
  findProvider,
  MEDIA_PROVIDERS,
  type MediaProvider,
  MODALITIES,
  MODALITY_NAMES,
  SECRET_FIELDS,
  SERVICE_PROVIDER_ID,
} from "./providers.ts";
import { readServiceOffer } from "./service-offer.ts";

/** Both are empty when no provider makes this kind. */
export interface EffectiveMediaChoice {
  readonly provider: string;
  readonly source: MediaChoice["source"] | "";
}

/**
 * Brings a stored or incoming choice into a valid form. A source other than "own" counts as
 * "service", and a provider that does not make this kind becomes empty: "own" with "kling" for
 * speech gives "own" with "".
 */
function choiceOf(value: unknown, modality: MediaModality): MediaChoice {
  const { source, provider } = fieldsOf(value);
  return {
    source: source === "own" ? "own" : "service",
    provider: findProvider(provider, modality)?.id ?? "",
  };
}

const ownRecord = (settings: LooseRecord, providerId: string) =>
  fieldsOf(fieldsOf(settings.keys)[providerId]);

/**
 * Merges at each level, so other providers and the fields not named here stay. Adding a secretKey
 * to a kling record that holds an accessKey leaves both.
 */
const withOwnFields = (settings: LooseRecord, providerId: string, fields: LooseRecord): LooseRecord => ({
  ...settings,
  keys: { ...fieldsOf(settings.keys), [providerId]: { ...ownRecord(settings, providerId), ...fields } },
});

/**
 * Goes through the secret fields alone: minimax's groupId is not among them, so it is neither
 * opened nor protected here.
 */
function storedSecrets(settings: LooseRecord) {
  return MEDIA_PROVIDERS.flatMap(({ id }) =>
    SECRET_FIELDS.map((field) => ({ id, field, secret: storedSecretOf(ownRecord(settings, id)[field]) })),
  ).filter(({ secret }) => secret !== null);
}

/** Who makes images, video and speech, and with whose key. Keys leave it only in the skills' environment. */
export class MediaProviders {
  readonly #document = recordDocument(() => userDataPath("media-provider-settings.json"), {
    mode: OWNER_ONLY,
    backup: "same",
  });
  readonly #remote: RemoteModelConfig;
  readonly #keys: OpenedSecrets;
  /**
   * Null until a read gives a usable result; see #read.
   */
  #settings: LooseRecord | null = null;

  constructor(remote: RemoteModelConfig, keys: OpenedSecrets) {
    this.#remote = remote;
    this.#keys = keys;
  }

  /** Opens the keys that are still closed, and protects those that stand in the clear. Never rejects. */
  async openKeys(): Promise<void> {
    const secrets = storedSecrets(this.#read()).map(({ secret }) => secret);
    await this.#keys.open(secrets);
    const protect = await this.#keys.protectClearOnes(secrets);
    if (!protect) return;
    try {
      // The secrets are listed anew from the settings being changed. A key saved during the awaits
      // above would otherwise be overwritten by the earlier one.
      this.#change((settings) =>
        storedSecrets(settings).reduce(
          (next, { id, field, secret }) => withOwnFields(next, id, { [field]: protect(secret) }),
          settings,
        ),
      );
    } catch (error) {
      getLogger("models").warn("the media keys stay in their earlier form: %s", errorMessage(error));
    }
  }

  listMediaProvidersPublic(): MediaOverview {
    const settings = this.#read();
    const offer = readServiceOffer(this.#remote);
    // These two make up the flat serviceProviders list, without repeats: tovix and dashscope for
    // images with dashscope and kling for video give tovix, dashscope, kling. Providers for speech
    // stand only in the lists by kind.
    const { image, video } = offer.serviceProvidersByModality;
    const byProvider = <Value>(describe: (provider: MediaProvider) => Value) =>
      Object.fromEntries(MEDIA_PROVIDERS.map((provider) => [provider.id, describe(provider)]));
    return {
      ...byModality((modality) => choiceOf(settings[modality], modality)),
      providers: MEDIA_PROVIDERS.map(({ id, label, fields, modalities }) => ({
        id,
        label,
        fields: Object.keys(fields),
        modalities: [...modalities],
        ...(id === SERVICE_PROVIDER_ID && { byok: false }),
      })),
      serviceProviders: [...new Set([...image, ...video])],
      ...offer,
      keysPresent: byProvider((provider) => this.#hasKey(provider)),
      modelIds: byProvider((provider) => ({
        imageModel: this.#field(provider, "imageModel"),
        videoModel: this.#field(provider, "videoModel"),
        speechModel: this.#field(provider, "speechModel"),
      })),
    };
  }

  /** An own choice without its whole key falls back to the service's default, never to another own key. */
  getEffectiveMediaProviderChoices(): Record<MediaModality, EffectiveMediaChoice> {
    const { serviceProvidersByModality, serviceSelection } = readServiceOffer(this.#remote);
    return byModality((modality) => {
      const choice = choiceOf(this.#read()[modality], modality);
      const chosen = findProvider(choice.provider, modality);
      if (choice.source === "own" && chosen && this.#hasKey(chosen)) return choice;
      // In order of preference: the user's service provider, then the service's default. An own
      // choice enters as "", so its provider is not mistaken for a wish to use the service's key.
      const wanted = [
        choice.source === "service" ? choice.provider : "",
        serviceSelection?.[modality].default ?? "",
      ];
      // A provider that the service no longer offers is passed over. With kling wished for but
      // only dashscope offered and set as default, the result is dashscope.
      const provider = wanted.find((id) => serviceProvidersByModality[modality].includes(id));
      return provider ? { provider, source: "service" } : { provider: "", source: "" };
    });
  }

  getMediaProviderContracts(): LooseRecord | null {
    return readServiceOffer(this.#remote).serviceContracts;
  }

  /** What the media skills read. It lies over the service's environment. */
  getMediaProviderSpawnEnv(): Record<string, string> {
    const contracts = this.getMediaProviderContracts();
    const env: Record<string, string> = contracts
      ? { TOVIX_MEDIA_CONTRACTS_JSON: JSON.stringify(contracts) }
      : {};
    const choices = this.getEffectiveMediaProviderChoices();
    for (const modality of MODALITIES) {
      const provider = findProvider(choices[modality].provider, modality);
      // A kind without a provider gets no variable at all.
      if (!provider) continue;
      const { providerVariable, modelField, suffix } = MODALITY_NAMES[modality];
      env[providerVariable] = provider.id;
      // With the service's key the provider's name is enough, since the result lies over an
      // environment that holds the rest. The service's own provider has no key fields, so an own
      // choice of it ends here too.
      if (choices[modality].source !== "own" || provider.id === SERVICE_PROVIDER_ID) continue;
      for (const [field, variable] of Object.entries(provider.fields))
        env[variable] = this.#field(provider, field);
      // Set to empty and not left out: a missing name would let the service's value show through
      // from beneath.
      for (const variable of provider.gatewayVariables) env[variable] = "";
      const model = this.#field(provider, modelField);
      // The name is built from the provider's id and the kind's suffix: an own image model for
      // kling goes into KLING_IMAGE_MODEL, a speech model for dashscope into DASHSCOPE_TTS_MODEL.
      if (model) env[`${provider.id.toUpperCase()}_${suffix}_MODEL`] = model;
    }
    return env;
  }

  setModalityChoice(
    kind: string,
    source: string,
    provider: string,
  ): IpcResult<MediaOverview, "BAD_MODALITY"> {
    const modality = MODALITIES.find((known) => known === kind);
    if (!modality) return { ok: false, error: "BAD_MODALITY" };
    // An own choice is saved even while its key is incomplete. It takes effect by itself once the
    // key is whole.
    this.#change((settings) => ({ ...settings, [modality]: choiceOf({ source, provider }, modality) }));
    return { ok: true, ...this.listMediaProvidersPublic() };
  }

  /**
   * A blank key field keeps what is stored; a blank model returns to the default. Rejects without a key store, unless the
   * user wants the key saved as it is.
   */
  async setProviderKey(
    providerId: string,
    values: LooseRecord,
    { withoutEncryption }: { readonly withoutEncryption?: boolean | undefined } = {},
  ): Promise<IpcResult<MediaOverview, "NOT_FOUND">> {
    const provider = MEDIA_PROVIDERS.find(({ id }) => id === providerId);
    if (!provider) return { ok: false, error: "NOT_FOUND" };
    const fields: LooseRecord = {};
    for (const field of Object.keys(provider.fields)) {
      // Only the fields that the provider declares are taken over, so other entries in the values
      // are ignored.
      const value = textOf(values[field]).trim();
      const isProtected = SECRET_FIELDS.includes(field) && !withoutEncryption;
      if (value) fields[field] = isProtected ? await this.#keys.protect(value) : value;
    }
    // Unlike a key field, a blank model is stored as "", which later leaves its variable out. An
    // undefined one keeps the stored model.
    for (const { modelField } of Object.values(MODALITY_NAMES))
      if (values[modelField] !== undefined) fields[modelField] = textOf(values[modelField]).trim();
    // Everything is protected before this single write, so a rejection on the second of two keys
    // leaves the first unsaved as well.
    this.#change((settings) => withOwnFields(settings, providerId, fields));
    return { ok: true, ...this.listMediaProvidersPublic() };
  }

  #field({ id }: MediaProvider, field: string): string {
    return this.#keys.read(storedSecretOf(ownRecord(this.#read(), id)[field]));
  }

  /**
   * A provider without fields passes, as every() is true for an empty list; that is how the
   * service's own provider counts as having its key.
   */
  #hasKey(provider: MediaProvider): boolean {
    return Object.keys(provider.fields).every((field) => this.#field(provider, field));
  }

  #read(): LooseRecord {
    if (this.#settings) return this.#settings;
    const read = this.#document.read();
    // An unreadable file is not remembered: this call goes on with empty settings, and the next
    // one tries the file again. Any other state without a value is kept as empty settings.
    if (read.state !== "unreadable") this.#settings = read.state === "ok" ? read.value : {};
    return this.#settings ?? {};
  }

  #change(change: (settings: LooseRecord) => LooseRecord): void {
    // The change works on what the document hands over, and on the copy in memory only if that is
    // undefined. The result replaces the copy, so later reads see it at once.
    this.#settings = this.#document.update((stored = this.#settings ?? {}) => change(stored));
  }
}
