import type { ModelCatalogStatus } from "../../../shared/channels/index.ts";
import { errorMessage, getLogger, OWNER_ONLY, recordDocument, StorageError } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import type { OpenedSecrets } from "../../secrets/index.ts";
import type { ServiceModelCatalog } from "../../service/index.ts";
import { resolveActivePresetId } from "../identity.ts";
import type { RemoteModelConfig } from "../remote.ts";
import {
  customPresetRecord,
  type ModelPreset,
  presetHasOwnModelConnection,
  servicePresetRecord,
} from "./preset.ts";
import {
  countRepairableCustomPresetIds,
  DEFAULT_GATEWAY,
  isCustomId,
  type OwnConnection,
  readUserChoice,
  serializeUserChoice,
  type UserModelChoice,
} from "./user-choice.ts";

const NO_CATALOG: ServiceModelCatalog = { activePresetId: "", presets: [] };

const log = getLogger("models");
const settingsFile = () => userDataPath("model-settings.json");

/** The presets at one moment. */
export interface PresetState {
  readonly choice: UserModelChoice;
  readonly catalog: ServiceModelCatalog;
  readonly catalogStatus: ModelCatalogStatus;
  /** The service's, then the user's. */
  readonly presets: readonly ModelPreset[];
  readonly active: ModelPreset | null;
}

/** Keeps the user's choices, and joins them with what the service offers. */
export class PresetStore {
  readonly #document = recordDocument(settingsFile, { mode: OWNER_ONLY, backup: "same" });
  readonly #remote: RemoteModelConfig;
  readonly #keys: OpenedSecrets;
  #choice: UserModelChoice | null = null;
  #lastCatalog = NO_CATALOG;

  constructor(remote: RemoteModelConfig, keys: OpenedSecrets) {
    this.#remote = remote;
    this.#keys = keys;
  }

  read(): PresetState {
    return this.#stateOf(this.#loadUserChoice());
  }

  /** Throws a `StorageError` and changes nothing when the file cannot be written. */
  change(change: (state: PresetState) => Partial<UserModelChoice>): void {
    const state = this.read();
    if (!this.#choice) throw new StorageError(settingsFile(), "It cannot be read.");
    this.#persistUserChoice({ ...state.choice, ...change(state) });
  }

  reloadPresets(): void {
    this.#choice = null;
    this.#lastCatalog = NO_CATALOG;
  }

  /** Opens the keys that are still closed, and protects those that stand in the clear. Never rejects. */
  async openKeys(): Promise<void> {
    const { customPresets, apiGateway } = this.#loadUserChoice();
    const keys = [...customPresets, apiGateway].map(({ key }) => key);
    await this.#keys.open(keys);
    const protect = await this.#keys.protectClearOnes(keys);
    if (!protect) return;
    const withProtectedKey = <Own extends OwnConnection>(own: Own): Own => ({
      ...own,
      key: protect(own.key),
    });
    this.#mendFile(() =>
      this.change(({ choice }) => ({
        customPresets: choice.customPresets.map(withProtectedKey),
        apiGateway: withProtectedKey(choice.apiGateway),
      })),
    );
  }

  /** The entries in the file that get a new id when it is loaded. */
  countRepairableIds(): number {
    return countRepairableCustomPresetIds(this.#document.readOr({}), this.#serviceIds());
  }

  /** A catalogue that ran out stays until the next one comes, so that the page goes on showing its model. */
  #loadCatalog(): Pick<PresetState, "catalog" | "catalogStatus"> {
    const { status, catalog } = this.#remote.getRemoteModelCatalogStateSync();
    if (status === "stale") return { catalog: this.#lastCatalog, catalogStatus: status };
    this.#lastCatalog = catalog?.presets.length ? catalog : NO_CATALOG;
    return {
      catalog: this.#lastCatalog,
      catalogStatus: this.#lastCatalog === NO_CATALOG ? "unavailable" : "ready",
    };
  }

  #serviceIds(): Set<string> {
    return new Set(this.#loadCatalog().catalog.presets.map(({ id }) => id));
  }

  #stateOf(choice: UserModelChoice): PresetState {
    const { catalog, catalogStatus } = this.#loadCatalog();
    const presets = [
      ...catalog.presets.map(servicePresetRecord),
      ...choice.customPresets.filter(({ model }) => model).map(customPresetRecord),
    ];
    const storedId = choice.activePresetId;
    // Whoever chose the service's models is not handed to a provider of their own while those are away.
    const waitsForService =
      catalog === NO_CATALOG && (storedId ? !isCustomId(storedId) : catalogStatus === "stale");
    const activeId = waitsForService
      ? ""
      : resolveActivePresetId(storedId, catalog, presets, this.#remote.getRemoteModelIdentityAliasesSync());
    return {
      choice,
      catalog,
      catalogStatus,
      presets,
      active: presets.find(({ id }) => id === activeId) ?? null,
    };
  }

  #loadUserChoice(): UserModelChoice {
    if (this.#choice) return this.#choice;
    const read = this.#document.read();
    const { choice: stored, isMended } = readUserChoice(
      read.state === "ok" ? read.value : {},
      this.#serviceIds(),
    );
    // Not kept: the next call reads again.
    if (read.state === "unreadable") return stored;
    const hasIdleGateway =
      stored.apiGateway.mode === "custom" && presetHasOwnModelConnection(this.#stateOf(stored).active);
    const choice = hasIdleGateway ? { ...stored, apiGateway: DEFAULT_GATEWAY } : stored;
    this.#choice = choice;
    if (isMended || hasIdleGateway) this.#mendFile(() => this.#persistUserChoice(choice));
    return choice;
  }

  #persistUserChoice(choice: UserModelChoice): void {
    this.#document.write(serializeUserChoice(choice));
    this.#choice = choice;
  }

  /** Nobody asked for this write. When it fails, the next start mends the file in the same way. */
  #mendFile(write: () => void): void {
    try {
      write();
    } catch (error) {
      log.warn("the model settings stay in their earlier form: %s", errorMessage(error));
    }
  }
}
