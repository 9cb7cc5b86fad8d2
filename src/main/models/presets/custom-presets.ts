/*
 * Saves, updates, deletes and repairs the user's own model presets, trying their endpoints where
 * needed. A save or update runs through the check, which validates, opens keys, probes and
 * protects a new key; only then is the store changed, in one synchronous step. A repair probes
 * stored presets instead and writes back only their profile and overlay. Because probes take time,
 * the store is read again after each of them, and stored keys are compared and sent in their
 * opened form.
 */
import { isDeepStrictEqual } from "node:util";
import type {
  CustomModelInput,
  IpcResult,
  ModelOverview,
  Refusal,
  SavedModel,
} from "../../../shared/channels/index.ts";
import type { LooseRecord } from "../../../shared/values/index.ts";
import type { OpenedSecrets } from "../../secrets/index.ts";
import { isTransientProbeError, MODEL_DEFECT_CODES, type ProbeFailure } from "../probe/failure.ts";
import { checkMessagesEndpoint, type ProbeInput, probeCustomModelProfile } from "../probe/probe.ts";
import {
  type CompatibilityProfile,
  isCurrentProfile,
  normalizeCompatibilityProfile,
  normalizeRequestBodyOverlay,
} from "../probe/profile.ts";
import { validateCustomInput } from "./custom-input.ts";
import { defaultPresetId, type ModelPresets } from "./model-presets.ts";
import { customPresetRecord, publicPreset, seesPictures } from "./preset.ts";
import type { PresetStore } from "./preset-store.ts";
import { type CustomPresetEntry, isCustomId, makeCustomId } from "./user-choice.ts";
import { refused, validateApiKey, validateBaseUrl, wouldMoveKey } from "./validation.ts";

export type ProbeOptions = Pick<ProbeInput, "systemPromptProbeText" | "timeoutMs">;

export interface RepairOptions extends ProbeOptions {
  readonly activeOnly?: boolean;
  /** Probes current profiles too: an endpoint may change behind the same connection. */
  readonly force?: boolean;
}

export interface RepairResult {
  /**
   * Counts presets whose probe succeeded and whose connection was still the same when it ended.
   */
  repairedCount: number;
  /** Of the repaired ones, those whose profile is another now. */
  changedCount: number;
  /**
   * One preset's failed probe is noted here and does not stop the others.
   */
  readonly errors: { readonly id: string; readonly error: string }[];
}

type Unsaved = Omit<CustomPresetEntry, "id">;

/** `warning`: the endpoint could not be checked now, which is no reason to refuse it. */
type Checked = IpcResult<{ entry: Unsaved; warning?: string }>;

/** An overlay that is not the profile's own is the user's, and outlives every probe. */
function userOverlay({ requestBodyOverlay, compatibilityProfile }: Unsaved): LooseRecord | null {
  // Compared with the profile the entry holds now: if both overlays are equal, the overlay came
  // from the probe and may be replaced by the next one. Without a profile, any overlay counts as
  // the user's.
  return isDeepStrictEqual(requestBodyOverlay, compatibilityProfile?.requestBodyOverlay)
    ? null
    : requestBodyOverlay;
}

function withProfile<Entry extends Unsaved>(entry: Entry, probed: CompatibilityProfile): Entry {
  const compatibilityProfile = normalizeCompatibilityProfile(probed);
  // Reads the overlay against the old profile, so this has to use the entry before the new profile
  // is put in. The user's overlay wins, then the new profile's, then null.
  const requestBodyOverlay = userOverlay(entry) ?? compatibilityProfile?.requestBodyOverlay ?? null;
  return { ...entry, compatibilityProfile, requestBodyOverlay };
}

const customPresetSupportsCompatibilityProbe = ({ baseUrl, model, protocol }: Unsaved) =>
  Boolean(baseUrl && model) && protocol === "openai";

/** An Anthropic-compatible endpoint is only asked whether the model sees. */
const customPresetNeedsCompatibilityProbe = (entry: Unsaved) =>
  Boolean(entry.baseUrl && entry.model) &&
  (seesPictures(entry) === null ||
    (entry.protocol === "openai" && !isCurrentProfile(entry.compatibilityProfile)));

function probeRefusal({ error, fault, detail }: ProbeFailure): Refusal {
  // The fault is the most telling code and goes first, then an error that is a defect of the model
  // itself. Any other error becomes the general code, with the raw error still readable as the
  // reason.
  const code = fault ?? (MODEL_DEFECT_CODES.includes(error) ? error : "MODEL_PROBE_FAILED");
  return { ok: false, error: code, params: { reason: error, ...(detail && { detail }) } };
}

/**
 * The user's own model connections. Other changes may happen while a probe runs: its result is applied to the
 * choice that holds when it ends. A save rejects, and changes nothing, when the key store does not take a new key.
 */
export class CustomPresets {
  readonly #store: PresetStore;
  readonly #presets: ModelPresets;
  readonly #keys: OpenedSecrets;
  /** The running probes of repairs, by their connection. */
  readonly #probes = new Map<string, ReturnType<typeof probeCustomModelProfile>>();

  constructor(store: PresetStore, presets: ModelPresets, keys: OpenedSecrets) {
    this.#store = store;
    this.#presets = presets;
    this.#keys = keys;
  }

  /** The new preset becomes the active one. */
  async saveCustomPresetWithProbe(
    input: CustomModelInput,
    options: ProbeOptions = {},
  ): Promise<IpcResult<SavedModel>> {
    // Without a previous preset there is no stored key to fall back on, so the input is validated
    // as having none.
    const checked = await this.#check(input, null, options);
    if (!checked.ok) return checked;
    // Read only after the check, since presets may have been added while the probe ran. Nothing is
    // awaited from here to the change, so this choice is still the current one when it is written.
    const { presets, choice } = this.#store.read();
    // Ids of service presets and custom ones are both taken: one lookup over all presets serves
    // them by id.
    const taken = new Set([...presets, ...choice.customPresets].map(({ id }) => id));
    const entry = { id: makeCustomId(checked.entry.label, taken), ...checked.entry };
    this.#store.change(() => ({ customPresets: [...choice.customPresets, entry], activePresetId: entry.id }));
    return this.#saved(entry, checked.warning);
  }

  async updateCustomPresetWithProbe(
    presetId: string,
    input: CustomModelInput,
    options: ProbeOptions = {},
  ): Promise<IpcResult<SavedModel>> {
    if (!isCustomId(presetId)) return refused("NOT_CUSTOM");
    const previous = this.#find(presetId);
    if (!previous) return refused("NOT_FOUND");
    const checked = await this.#check(input, previous, options);
    if (!checked.ok) return checked;
    // The preset may have been deleted during the probe; the update must not bring it back.
    const current = this.#find(presetId);
    if (!current) return refused("NOT_FOUND");
    // The id comes from the current entry, and the checked values replace the ones that were
    // edited.
    const entry = { ...current, ...checked.entry };
    this.#replace(entry);
    return this.#saved(entry, checked.warning);
  }

  deleteCustomPreset(presetId: string): IpcResult<ModelOverview, "NOT_CUSTOM" | "NOT_FOUND"> {
    if (!isCustomId(presetId)) return refused("NOT_CUSTOM");
    if (!this.#find(presetId)) return refused("NOT_FOUND");
    // If the active preset goes, the service's default takes its place, or null when the service
    // has no presets. Deleting another one leaves the active id alone.
    this.#store.change((state) => ({
      customPresets: state.choice.customPresets.filter(({ id }) => id !== presetId),
      ...(state.choice.activePresetId === presetId && { activePresetId: defaultPresetId(state) }),
    }));
    return { ok: true, ...this.#presets.listPresetsPublic() };
  }

  /** Probes the presets whose profile is missing or outdated, one after another. Rejects only when a write fails. */
  async repairCustomPresetCompatibilityProfiles(options: RepairOptions = {}): Promise<RepairResult> {
    // Keys are opened first, or presets with a stored key could end up reported as locked instead
    // of probed.
    await this.#store.openKeys();
    const { choice, active } = this.#store.read();
    // With force, each openai preset with an address and a model is due, however current its
    // profile. Without it, a preset is due when it is unknown whether the model sees, or when an
    // openai profile is not current.
    const due = choice.customPresets
      .filter(({ id }) => !options.activeOnly || id === active?.id)
      .filter(options.force ? customPresetSupportsCompatibilityProbe : customPresetNeedsCompatibilityProbe);
    const result: RepairResult = { repairedCount: 0, changedCount: 0, errors: [] };
    for (const entry of due) {
      const probed = await this.#probeStored(entry, options);
      // Looked up anew because the preset may have been edited or deleted meanwhile. A result for
      // a connection that no longer holds is dropped uncounted; otherwise it goes onto the current
      // entry, so a label changed during the probe survives.
      const current = this.#find(entry.id);
      if (!probed.ok) result.errors.push({ id: entry.id, error: probed.error });
      else if (current && this.#sameCustomConnection(current, entry)) {
        const repaired = withProfile(current, probed.profile);
        this.#replace(repaired);
        result.repairedCount += 1;
        // Compared with the profile from before the probe, so a probe that confirms it counts as
        // repaired but not as changed.
        if (!isDeepStrictEqual(repaired.compatibilityProfile, entry.compatibilityProfile))
          result.changedCount += 1;
      }
    }
    return result;
  }

  /**
   * Validates, tries the connection unless it is known to work, and then has a new key protected: nobody need decide
   * how to keep a key that the provider refuses.
   */
  async #check(
    input: CustomModelInput,
    previous: CustomPresetEntry | null,
    options: ProbeOptions,
  ): Promise<Checked> {
    const valid = validateCustomInput(input, Boolean(previous?.key));
    if (!valid.ok) return valid;
    // Refused before anything is opened or sent: a stored key must not follow the preset to
    // another host unless the user types a key again.
    if (wouldMoveKey(previous, valid.fields.baseUrl, valid.newKey)) return refused("API_KEY_OF_OTHER_HOST");
    // The old key is opened even when a new one was typed, because the comparison of connections
    // below reads both. Typing the same key again thus counts as no change.
    await this.#keys.open([previous?.key]);
    const key = valid.newKey || previous?.key || null;
    await this.#keys.open([key]);
    const fresh: Unsaved = { ...valid.fields, key, compatibilityProfile: null, requestBodyOverlay: null };
    // Profile and overlay belong to one connection. If model, address, protocol or key differ,
    // they are not carried over and the entry starts without them.
    const kept = previous && this.#sameCustomConnection(previous, fresh) ? previous : null;
    const overlay = normalizeRequestBodyOverlay(input.requestBodyOverlay);
    const entry = {
      ...fresh,
      compatibilityProfile: kept?.compatibilityProfile ?? null,
      requestBodyOverlay: overlay ?? kept?.requestBodyOverlay ?? null,
    };
    // No probe is made in three cases: the input brings its own overlay, the connection is
    // unchanged and needs none, or it is unchanged and its key is locked. The last one lets a user
    // rename a preset while the key store is closed.
    const isKnown =
      overlay || (kept && (!customPresetNeedsCompatibilityProbe(entry) || this.#keys.isClosed(key)));
    // A changed connection cannot be tried with a key that will not open, so it is refused rather
    // than saved unchecked.
    if (!isKnown && this.#keys.isClosed(key)) return refused("API_KEY_LOCKED");
    const checked: Checked = isKnown ? { ok: true, entry } : await this.#tryConnection(entry, options);
    if (!checked.ok || !valid.newKey || input.withoutEncryption) return checked;
    // Protection comes last, and its rejection passes to the caller before the store is touched.
    // With withoutEncryption the entry keeps the key as typed.
    return { ...checked, entry: { ...checked.entry, key: await this.#keys.protect(valid.newKey) } };
  }

  async #tryConnection(entry: Unsaved, options: ProbeOptions): Promise<Checked> {
    const input = this.#probeInput(entry, options);
    if (entry.protocol === "anthropic") {
      // This small request alone decides whether the entry is accepted. The probe after it merely
      // adds a profile, and its failure is ignored.
      const failure = await checkMessagesEndpoint(input);
      if (!failure) {
        const probed = await probeCustomModelProfile(input);
        return { ok: true, entry: probed.ok ? withProfile(entry, probed.profile) : entry };
      }
      // So small a request proves nothing against the model.
      const isWrong = failure.fault && !isTransientProbeError(failure.error);
      // Only a failure with a fault that is not transient refuses the entry; any other one saves
      // it with a warning.
      return isWrong ? probeRefusal(failure) : { ok: true, entry, warning: failure.fault ?? failure.error };
    }
    const probed = await probeCustomModelProfile(input);
    if (probed.ok) return { ok: true, entry: withProfile(entry, probed.profile) };
    // An address ending in /api is tried again as /api/v1. One that already holds a version such
    // as /v1 is not, which also ends the recursion after a single step.
    if (probed.fault === "MODEL_ADDRESS_WRONG" && !/\/v\d/.test(entry.baseUrl)) {
      // Many leave out the version, with which the interface begins.
      const versioned = await this.#tryConnection({ ...entry, baseUrl: `${entry.baseUrl}/v1` }, options);
      // A second wrong address tells nothing new, so the first failure is reported below. Any
      // other outcome counts, and on success the entry carries the address with /v1.
      if (versioned.ok || versioned.error !== "MODEL_ADDRESS_WRONG") return versioned;
    }
    if (!isTransientProbeError(probed.error)) return probeRefusal(probed);
    return { ok: true, entry, warning: probed.fault ?? probed.error };
  }

  /** Whoever asks for the same connection while its probe runs gets that probe's result. */
  async #probeStored(entry: CustomPresetEntry, options: RepairOptions) {
    const { compatibilityProfile: profile } = entry;
    // A current profile is handed to the probe as already known; force withholds it.
    const known = !options.force && isCurrentProfile(profile) ? profile : null;
    const input = { ...this.#probeInput(entry, options), known };
    if (!validateBaseUrl(entry.baseUrl)) return refused("INVALID_BASE_URL");
    if (this.#keys.isClosed(entry.key)) return refused("API_KEY_LOCKED");
    // Passing false means the key as read has to stand by itself, with no stored one to excuse an
    // empty value.
    if (!validateApiKey(input.apiKey, entry.baseUrl, false)) return refused("INVALID_API_KEY");
    // The known profile is part of the name, so a forced probe does not share the result of one
    // that was given a profile.
    const connection = JSON.stringify([entry.baseUrl, entry.model, entry.key, known]);
    // The entry is removed whether the probe succeeds or fails, so a later request starts a new
    // one instead of getting an old result.
    const running =
      this.#probes.get(connection) ??
      probeCustomModelProfile(input).finally(() => this.#probes.delete(connection));
    // Nothing is awaited between the lookup and this line, so two callers cannot both start a
    // probe for one connection.
    this.#probes.set(connection, running);
    return running;
  }

  #probeInput({ protocol, baseUrl, model, key }: Unsaved, options: ProbeOptions): ProbeInput {
    const { systemPromptProbeText, timeoutMs } = options;
    return { protocol, baseUrl, model, apiKey: this.#keys.read(key), systemPromptProbeText, timeoutMs };
  }

  #sameCustomConnection(one: Unsaved, other: Unsaved): boolean {
    // Keys are compared as read, because a typed key and its protected form would differ as
    // stored.
    const connection = ({ model, baseUrl, protocol, key }: Unsaved) => [
      model,
      baseUrl,
      protocol,
      this.#keys.read(key),
    ];
    return isDeepStrictEqual(connection(one), connection(other));
  }

  #find(presetId: string): CustomPresetEntry | undefined {
    return this.#store.read().choice.customPresets.find(({ id }) => id === presetId);
  }

  #replace(entry: CustomPresetEntry): void {
    // Keeps the order of the list, and does nothing if the id is gone.
    this.#store.change(({ choice }) => ({
      customPresets: choice.customPresets.map((other) => (other.id === entry.id ? entry : other)),
    }));
  }

  #saved(entry: CustomPresetEntry, probeWarning: string | undefined): IpcResult<SavedModel> {
    // The overview is built after the change, so it already contains the entry. The warning fields
    // appear only when the endpoint could not be checked.
    return {
      ok: true,
      preset: publicPreset(customPresetRecord(entry), this.#keys),
      ...this.#presets.listPresetsPublic(),
      ...(probeWarning && { probeDeferred: true, probeWarning }),
    };
  }
}
