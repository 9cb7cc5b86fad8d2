import type { LooseRecord } from "../values/index.ts";
import { call, plain } from "./member.ts";
import type { IpcResult } from "./result.ts";

export interface EngineOverview {
  engine: string;
  supported: readonly string[];
  defaultEngine: string;
  envOverride: string | null;
}

/** How freely the agent may act, from looking only to full autonomy. */
export interface PermissionOverview {
  activeModeId: string;
  modes: readonly { id: string; label: string; description: string }[];
  /** False where nothing on this computer can hold a command: then its words alone decide whether it is asked about. */
  confinesCommands?: boolean;
}

export interface SearchSettings {
  providerId: string;
  /** Where searches go: another provider than the chosen one while that one lacks its key. */
  inUseId: string;
  searxngUrl: string;
  providers: { id: string; label: string; description: string }[];
}

export type MediaModality = "image" | "video" | "speech";

/** Whose keys pay for a kind of media, and which provider makes it; empty leaves the provider open. */
export interface MediaChoice {
  source: "service" | "own";
  provider: string;
}

/** Per kind the choice, and what there is to choose from. Stored keys are never shown. */
export interface MediaOverview extends Record<MediaModality, MediaChoice> {
  providers: { id: string; label: string; fields: string[]; modalities: MediaModality[]; byok?: false }[];
  serviceProviders: string[];
  serviceProvidersByModality: Record<MediaModality, string[]>;
  serviceSelection: Record<MediaModality, { providers: string[]; default: string }> | null;
  serviceContracts: LooseRecord | null;
  /** By provider: whether all its keys are stored. */
  keysPresent: Record<string, boolean>;
  modelIds: Record<string, { imageModel: string; videoModel: string; speechModel: string }>;
}

/** Every change refuses with "BUSY" while any conversation is being answered. */
export const engineSettingsMembers = {
  listEngines: call<IpcResult<EngineOverview>>("engine:list"),
  setActiveEngine: call<[engineId: string], IpcResult<EngineOverview, "BUSY">>("engine:set-active", plain),

  listPermissions: call<IpcResult<PermissionOverview>>("permissions:list"),
  setActivePermission: call<[modeId: string], IpcResult<PermissionOverview, "BUSY" | "NOT_FOUND">>(
    "permissions:set-active",
    plain,
  ),

  listSearchSettings: call<IpcResult<SearchSettings>>("search:list"),
  setSearchProvider: call<[providerId: string], IpcResult<SearchSettings, "BUSY" | "NOT_FOUND">>(
    "search:set-provider",
    plain,
  ),
  setSearxngUrl: call<[url: string], IpcResult<SearchSettings, "BUSY" | "INVALID_URL">>(
    "search:set-searxng-url",
    plain,
  ),

  listMediaProviders: call<IpcResult<MediaOverview>>("media-providers:list"),
  setMediaChoice: call<
    [choice: MediaChoice & { modality: MediaModality }],
    IpcResult<MediaOverview, "BUSY" | "BAD_MODALITY">
  >("media-providers:set-choice", plain),
  /** An empty key keeps the stored one. Without a key store, the user may have it saved as it is. */
  setMediaProviderKey: call<
    [request: { provider: string; values: Record<string, string>; withoutEncryption?: boolean }],
    IpcResult<MediaOverview, "BUSY" | "NOT_FOUND" | "KEY_STORE_UNAVAILABLE">
  >("media-providers:set-key", plain),
};
