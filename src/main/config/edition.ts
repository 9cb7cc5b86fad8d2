/*
 * Works out which edition the application runs as, and its version and whether it is packaged. An
 * edition file is laid over a built-in row, with the environment having the first say about the
 * id. Nothing is cached, so a changed file or variable counts at the next call.
 */
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { fieldsOf, isPlainRecord } from "../../shared/values/index.ts";
import { hostFacts } from "./host.ts";
import { PROJECT_ROOT } from "./project-root.ts";

export interface AppEdition {
  id: string;
  label: string;
  /** No address is built in: a publisher names its service and its website in the edition file. */
  serviceApiBaseUrl: string;
  officialWebsiteUrl: string;
  features: { account: boolean; [feature: string]: unknown };
  [field: string]: unknown;
}

/**
 * Each key equals the `id` in its row and is lowercase, since ids are lowercased before the
 * lookup.
 */
export const EDITION_CONFIGS: Record<string, AppEdition> = {
  domestic: {
    id: "domestic",
    label: "Domestic",
    serviceApiBaseUrl: "",
    officialWebsiteUrl: "",
    features: { account: true },
  },
  overseas: {
    id: "overseas",
    label: "Overseas",
    serviceApiBaseUrl: "",
    officialWebsiteUrl: "",
    features: { account: false },
  },
};

export const DEFAULT_EDITION = "domestic";

export function normalizeEditionId(id: unknown): string {
  const text = String(id ?? "")
    .trim()
    .toLowerCase();
  // `hasOwn` keeps inherited names such as "constructor" from passing as editions.
  return Object.hasOwn(EDITION_CONFIGS, text) ? text : DEFAULT_EDITION;
}

/** A file that exists but cannot be read ends the search: a damaged override must not uncover another one. */
function readEditionFile(): Record<string, unknown> {
  const resourcesDir = hostFacts()?.resourcesDir;
  const candidates = [
    process.env.TOVIX_APP_EDITION_FILE,
    path.join(PROJECT_ROOT, "resources", "app-edition.json"),
    resourcesDir && path.join(resourcesDir, "resources", "app-edition.json"),
  ];
  for (const candidate of candidates) {
    if (!candidate || !existsSync(candidate)) continue;
    try {
      const parsed: unknown = JSON.parse(readFileSync(candidate, "utf8"));
      if (isPlainRecord(parsed)) return parsed;
    } catch {
      return {};
    }
  }
  return {};
}

export function appEdition(): AppEdition {
  const file = readEditionFile();
  // `||` lets a blank variable fall through to the file, which may name its edition under either
  // key.
  const id = normalizeEditionId(process.env.TOVIX_APP_EDITION || file.id || file.edition);
  const row = EDITION_CONFIGS[id] ?? EDITION_CONFIGS[DEFAULT_EDITION];
  if (!row) throw new Error(`config: edition "${id}" is unknown.`);
  const features = fieldsOf(file.features);
  // The order matters: `id` comes after the file's fields, so the normalized one replaces the raw
  // one. Features are merged singly, so a file that names one keeps the row's others.
  return { ...row, ...file, id, features: { ...row.features, ...features } };
}

export function appVersion(): string {
  return process.env.TOVIX_APP_VERSION || hostFacts()?.appVersion || "0.0.0";
}

export function isPackaged(): boolean {
  const override = process.env.TOVIX_IS_PACKAGED;
  return override ? override === "1" : (hostFacts()?.isPackaged ?? false);
}
