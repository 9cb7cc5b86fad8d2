/*
 * Plays the main process for tests of the settings: a table of usual answers works on a few
 * objects in memory, which the setters change and the getters read. The last statement hooks the
 * table to the global fakeMain, so that calls by member name end up here. The objects live as long
 * as the module, so what one call stores shows in the answers to later ones.
 */
import { isUrl } from "../../../shared/addresses/index.ts";
import type {
  AssistantClient,
  CustomModelInput,
  MediaChoice,
  MediaModality,
  MediaOverview,
  ModelOverview,
  ModelPreset,
} from "../../../shared/channels/index.ts";

/**
 * With never[] as parameters, a function with any parameter list fits in. The price is the cast
 * where an answer is called.
 */
type Answers = Partial<Record<keyof AssistantClient, (...values: never[]) => unknown>>;

/**
 * The given fields are spread last and win over each default, custom included. Without them, the
 * id "custom-x" gives custom true and "north" gives false.
 */
export const preset = (id: string, more: Partial<ModelPreset> = {}): ModelPreset => ({
  id,
  label: id,
  description: "",
  model: "",
  modelHaiku: "",
  modelSonnet: "",
  modelOpus: "",
  baseUrl: "",
  protocol: "",
  apiKeySet: false,
  apiKeyLocked: false,
  tlsSkipVerify: false,
  capabilities: { vision: false },
  custom: id.startsWith("custom-"),
  ...more,
});

/**
 * The same object is reachable as main.models, so a test can change it directly and the next
 * listModels answers with the change.
 */
const models: ModelOverview = {
  activePresetId: "",
  settingsFile: { path: "/data/settings.json", model: "" },
  apiGateway: {
    mode: "builtin",
    baseUrl: "",
    protocol: "",
    apiKeySet: false,
    apiKeyLocked: false,
    tlsSkipVerify: false,
    apiKeyHint: "",
    defaultBaseUrl: "",
    defaultApiKeySet: false,
  },
  managedByService: false,
  catalog: [
    { id: "north", label: "North", baseUrl: "https://north.test", protocol: "anthropic", models: ["n-1"] },
    {
      id: "south",
      label: "South",
      baseUrl: "https://south.test/v1",
      keysUrl: "https://keys.south.test/new",
      protocol: "openai",
      models: ["s-1", "s-2"],
    },
  ],
  presets: [],
};

const media: MediaOverview = {
  image: { source: "service", provider: "house" },
  video: { source: "service", provider: "" },
  speech: { source: "service", provider: "" },
  providers: [
    { id: "house", label: "House", fields: [], modalities: ["image"], byok: false },
    {
      id: "easel",
      label: "Easel",
      fields: ["apiKey", "groupId"],
      modalities: ["image", "video"],
    },
    { id: "brush", label: "Brush", fields: ["apiKey"], modalities: ["image"] },
  ],
  serviceProviders: [],
  serviceProvidersByModality: { image: ["house"], video: [], speech: [] },
  serviceSelection: null,
  serviceContracts: {},
  keysPresent: {},
  modelIds: {},
};

const named = (...ids: string[]) => ids.map((id) => ({ id, label: id, description: "" }));
const permissions = { activeModeId: "ask", modes: named("plan", "ask", "full") };
const search = {
  providerId: "iqs",
  inUseId: "iqs",
  searxngUrl: "",
  providers: named("iqs", "searxng", "duckduckgo"),
};
const language = { locale: "en", supported: ["zh-CN", "en", "ar"] };
const account = { loggedIn: false, user: { id: "u", phoneE164: "+8613800001234" }, organizationId: "" };

/** The main process of a settings test: what it has stored, and answers that a test puts before the usual ones. */
export const main = {
  models,
  features: { account: false } as Record<string, boolean>,
  isRunning: false,
  answers: {} as Answers,
};

/**
 * Changes the state in place and answers with a deep copy, so a caller cannot reach what is stored
 * through its answer, and a later change does not alter an answer already given. Fields are
 * replaced whole, not merged: to keep the rest of a nested object, the caller spreads it first, as
 * setModelApiGateway does.
 */
function stored<State extends object>(state: State, change: Partial<State> = {}) {
  return { ok: true, ...structuredClone(Object.assign(state, change)) };
}

/**
 * Splits the key off, so that it does not land in the preset, which only notes that one is set. A
 * preset with the same id is dropped before the new one is appended, so saving twice leaves one
 * entry, now at the end of the list.
 */
function savePreset(id: string, { apiKey, ...values }: CustomModelInput) {
  const saved = preset(id, { ...values, apiKeySet: true });
  return {
    ...stored(models, { presets: [...models.presets.filter((each) => each.id !== id), saved] }),
    preset: saved,
  };
}

/**
 * The satisfies at the end checks the member names against the client but keeps the type of each
 * function, so keyof typeof usual names just the members that are scripted here.
 */
export const usual = {
  getAppPolicy: () => ({ ok: true, features: main.features }),
  getAppVersion: () => ({ ok: true, version: "1.2.3" }),
  getUpdateState: () => ({ ok: true, phase: "idle", isClone: true, updatedAt: "" }),
  getLocale: () => stored(language),
  setLocale: (locale: string) => stored(language, { locale }),
  listModels: () => stored(models),
  // The id is made from the model, so saving model "m" twice gives "custom-m" both times and the
  // second replaces the first.
  saveCustomModel: (values: CustomModelInput) => savePreset(`custom-${values.model}`, values),
  updateCustomModel: savePreset,
  setActiveModel: (activePresetId: string) => stored(models, { activePresetId }),
  deleteCustomModel: (id: string) =>
    stored(models, { presets: models.presets.filter((each) => each.id !== id) }),
  setModelApiGateway: ({ baseUrl }: { baseUrl: string }) =>
    stored(models, {
      apiGateway: { ...models.apiGateway, mode: "custom", baseUrl, apiKeySet: true, apiKeyHint: "sk-…89" },
    }),
  listScheduledTasks: () => ({ ok: true, tasks: [], resting: { ofDevice: 0, ofAccounts: 0 } }),
  listWorkspaceApps: () => ({ ok: true, json: { apps: [] } }),
  listPermissions: () => stored(permissions),
  setActivePermission: (activeModeId: string) => stored(permissions, { activeModeId }),
  listSearchSettings: () => stored(search),
  setSearchProvider: (providerId: string) => stored(search, { providerId, inUseId: providerId }),
  // Only the origin is stored, so a path or query after the host is dropped. An address that isUrl
  // turns down leaves the stored one as it was.
  setSearxngUrl: (url: string) =>
    isUrl(url) ? stored(search, { searxngUrl: new URL(url).origin }) : { ok: false, error: "INVALID_URL" },
  listMediaProviders: () => stored(media),
  // The modality is split off to name the field that changes: a choice for "image" replaces
  // media.image alone, with an object that no longer holds the modality.
  setMediaChoice: ({ modality, ...choice }: MediaChoice & { modality: MediaModality }) =>
    stored(media, { [modality]: choice }),
  setMediaProviderKey: ({ provider }: { provider: string }) =>
    stored(media, { keysPresent: { [provider]: true } }),
  getAccountStatus: () => stored(account),
  sendAccountSmsCode: () => ({ ok: true, json: { cooldownSeconds: 2 } }),
  loginAccountWithSms: () => ({ ...stored(account, { loggedIn: true }), modelConfigReady: true }),
  logoutAccount: () => stored(account, { loggedIn: false }),
  fetchAccountOrganizations: () => ({ ok: true, organizations: [{ id: "o1", name: "Orchard" }] }),
  getCurrentOrganizationId: () => stored(account),
  setCurrentOrganizationId: (organizationId: string) => stored(account, { organizationId }),
} satisfies Answers;

// The two tables are merged at each call, so an answer that a test sets or deletes counts from the
// next call on. A member that neither table has gives undefined instead of throwing.
globalThis.fakeMain.answer = (member, values) => {
  const answers: Answers = { ...usual, ...main.answers };
  return answers[member as keyof AssistantClient]?.(...(values as never[]));
};
