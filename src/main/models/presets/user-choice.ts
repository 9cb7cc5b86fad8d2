import {
  fieldsOf,
  type LooseRecord,
  listOf,
  numberOf,
  recordsOf,
  textOf,
} from "../../../shared/values/index.ts";
import { type StoredSecret, storedSecretOf } from "../../secrets/index.ts";
import {
  type CompatibilityProfile,
  normalizeCompatibilityProfile,
  normalizeRequestBodyOverlay,
} from "../probe/profile.ts";
import { normalizeProtocol, protocolOf } from "../protocols.ts";
import type { ModelProtocol } from "../types.ts";

/* The content of `model-settings.json`, and how it is read and written. */

const CUSTOM_ID_PREFIX = "custom-";

/** An endpoint of the user's own. */
export interface OwnConnection {
  readonly baseUrl: string;
  readonly protocol: ModelProtocol;
  /** Only reported: certificates are always checked. */
  readonly tlsSkipVerify: boolean;
  /** As it stands in the file, so that a write never depends on the key store having opened it. */
  readonly key: StoredSecret | null;
}

/** Fields beyond these, as a later version may have stored them, are written back. */
export interface CustomPresetEntry extends OwnConnection {
  readonly id: string;
  readonly label: string;
  readonly model: string;
  readonly modelHaiku: string;
  readonly modelSonnet: string;
  readonly modelOpus: string;
  readonly modelSubagent: string;
  readonly description: string;
  /** Missing where the user did not give it. */
  readonly contextWindowTokens?: number | undefined;
  readonly compatibilityProfile: CompatibilityProfile | null;
  /** The one in use: the user's own, else the profile's. */
  readonly requestBodyOverlay: LooseRecord | null;
}

/** Serves the models of service presets that bring no connection. */
export interface ApiGatewaySettings extends OwnConnection {
  readonly mode: "builtin" | "custom";
}

export interface UserModelChoice {
  /** May name a preset that is gone. */
  readonly activePresetId: string | null;
  readonly customPresets: readonly CustomPresetEntry[];
  readonly apiGateway: ApiGatewaySettings;
}

export const isCustomId = (id: string) => id.startsWith(CUSTOM_ID_PREFIX);

const trimmed = (value: unknown) => textOf(value).trim();

function readConnection(stored: LooseRecord): OwnConnection {
  const baseUrl = trimmed(stored.baseUrl);
  return {
    baseUrl,
    protocol: protocolOf(stored.protocol, baseUrl),
    tlsSkipVerify: Boolean(stored.tlsSkipVerify && baseUrl),
    key: trimmed(stored.apiKey) || storedSecretOf(stored.apiKeyProtected),
  };
}

function normalizeApiGateway(value: unknown): ApiGatewaySettings {
  const stored = fieldsOf(value);
  return { mode: stored.mode === "custom" ? "custom" : "builtin", ...readConnection(stored) };
}

export const DEFAULT_GATEWAY = normalizeApiGateway(null);

function normalizeCustomPresetEntry(stored: LooseRecord): CustomPresetEntry {
  const { apiKey: _clear, apiKeyProtected: _protected, ...rest } = stored;
  const compatibilityProfile = normalizeCompatibilityProfile(stored.compatibilityProfile);
  return {
    ...rest,
    id: trimmed(stored.id),
    label: trimmed(stored.label),
    model: trimmed(stored.model),
    modelHaiku: trimmed(stored.modelHaiku),
    modelSonnet: trimmed(stored.modelSonnet),
    modelOpus: trimmed(stored.modelOpus),
    modelSubagent: trimmed(stored.modelSubagent),
    description: trimmed(stored.description),
    contextWindowTokens: numberOf(stored.contextWindowTokens) ?? undefined,
    ...readConnection(stored),
    compatibilityProfile,
    requestBodyOverlay:
      normalizeRequestBodyOverlay(stored.requestBodyOverlay) ??
      compatibilityProfile?.requestBodyOverlay ??
      null,
  };
}

function slugifyLabel(label: string): string {
  const words = label.toLowerCase().match(/[a-z0-9\u4e00-\u9fff]+/g);
  return words?.join("-") ?? "model";
}

export function makeCustomId(label: string, taken: ReadonlySet<string>): string {
  const base = CUSTOM_ID_PREFIX + slugifyLabel(label);
  let id = base;
  for (let number = 2; taken.has(id); number += 1) id = `${base}-${number}`;
  return id;
}

const isForeignId = (id: string, serviceIds: ReadonlySet<string>) => !isCustomId(id) || serviceIds.has(id);

export function countRepairableCustomPresetIds(stored: LooseRecord, serviceIds: ReadonlySet<string>): number {
  return recordsOf(stored.customPresets).filter(({ id }) => isForeignId(trimmed(id), serviceIds)).length;
}

const hasMissingProtocolMetadata = (connection: LooseRecord) =>
  Boolean(trimmed(connection.baseUrl)) && !normalizeProtocol(connection.protocol);

/** Reads a file of any age. `isMended` says that it should be written anew. */
export function readUserChoice(
  stored: LooseRecord,
  serviceIds: ReadonlySet<string>,
): { choice: UserModelChoice; isMended: boolean } {
  const entries = recordsOf(stored.customPresets);
  const gateway = fieldsOf(stored.apiGateway);
  const storedActiveId = trimmed(stored.activePresetId) || null;
  const taken = new Set(serviceIds);
  let activePresetId = storedActiveId;
  let hasNewIds = false;
  const customPresets = entries.map(normalizeCustomPresetEntry).map((entry) => {
    const needsId = isForeignId(entry.id, taken);
    const id = needsId ? makeCustomId(entry.label || entry.model || entry.id, taken) : entry.id;
    if (needsId && storedActiveId === entry.id) activePresetId = serviceIds.has(entry.id) ? null : id;
    hasNewIds ||= needsId;
    taken.add(id);
    return { ...entry, id };
  });
  const isMended =
    hasNewIds ||
    entries.length < listOf(stored.customPresets).length ||
    [...entries, ...(gateway.mode === "custom" ? [gateway] : [])].some(hasMissingProtocolMetadata);
  return { choice: { activePresetId, customPresets, apiGateway: normalizeApiGateway(gateway) }, isMended };
}

/** A key that was found in the clear stays so until the key store takes it: leaving it out would lose it. */
const keyFields = (key: StoredSecret | null) =>
  typeof key === "string" ? { apiKey: key } : { apiKeyProtected: key };

export function serializeUserChoice({
  activePresetId,
  customPresets,
  apiGateway,
}: UserModelChoice): LooseRecord {
  const { mode, baseUrl, protocol, tlsSkipVerify } = apiGateway;
  return {
    activePresetId,
    customPresets: customPresets.map(({ key, ...entry }) => ({ ...entry, ...keyFields(key) })),
    apiGateway: { mode, baseUrl, protocol, tlsSkipVerify, ...keyFields(apiGateway.key) },
  };
}
