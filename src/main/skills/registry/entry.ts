/*
 * Turns one raw entry of a skill catalogue into a typed record, or into null. Id, version and
 * source are the only parts that can sink an entry; the others get a default, null or an empty
 * text. The source is built by one of two functions, each of which checks the form of its own
 * parts. The capability contract comes last, since the entry's layer and risk level serve as its
 * fallback.
 */
import { isSecureAddress } from "../../../shared/addresses/index.ts";
import type { SkillCapabilityContract } from "../../../shared/records/index.ts";
import { fieldsOf, isPlainRecord, type LooseRecord, numberOf, textOf } from "../../../shared/values/index.ts";
import { isSkillId, plainText } from "../manifest/index.ts";
import { normalizeSkillCapabilityContract } from "./capability-contract.ts";

/** From a locale to a text. */
export type TextsByLocale = Readonly<Record<string, string>> | null;

export interface RepositorySource {
  readonly sourceType: "github";
  readonly github: { readonly repo: string; readonly path: string; readonly ref: string };
}

export interface PackageSource {
  readonly sourceType: "zip";
  readonly downloadUrl: string;
  /** In lower case. */
  readonly sha256: string;
}

/**
 * Compare `sourceType` before reading `github` or `downloadUrl`: each exists on one side of the
 * union only.
 */
export type SkillRegistryEntry = (RepositorySource | PackageSource) & {
  readonly id: string;
  readonly name: string;
  readonly name_i18n: TextsByLocale;
  readonly description: string;
  readonly description_i18n: TextsByLocale;
  readonly latestVersion: string;
  readonly minAppVersion: string | null;
  readonly sizeBytes: number | null;
  readonly changelog: string;
  readonly channel: string;
  readonly category: string | null;
  readonly categoryLabel: string | null;
  readonly categoryLabel_i18n: TextsByLocale;
  readonly publisher: string | null;
  readonly sourceRepo: string | null;
  readonly capabilityLayer: string;
  /**
   * Kept as published, unlike the level in the contract. An unknown word such as "severe" stays
   * here, while the contract falls back to "low" if its block names no valid level.
   */
  readonly riskLevel: string;
  /** The background sync installs it without being asked. */
  readonly defaultEligible: boolean;
  readonly featured: boolean;
  /**
   * True unless the entry says exactly `false`.
   */
  readonly displayInCatalog: boolean;
  /** "tovix" for the publisher's own skills, "bundled-vendor" for those of others that it hands on. */
  readonly sourceKind: string | null;
  readonly contentRevision: string | null;
  readonly changelog_i18n: TextsByLocale;
  readonly capability: SkillCapabilityContract;
};

/** A registry decides which code the agent runs, so plain http is for this machine only. */
export function isValidRegistryUrl(value: unknown): boolean {
  // The spaces are cut for the check alone. Whoever uses the address has to trim it too, as
  // `packageOf` does.
  return isSecureAddress(textOf(value).trim());
}

/** Null for an entry without a valid id, a version or a source of a safe form. */
export function normalizeRegistryEntry(input: unknown, capabilityBlock?: unknown): SkillRegistryEntry | null {
  const raw = fieldsOf(input);
  const { id } = raw;
  // Turns an empty text into null, so that the `??` defaults below also replace "".
  const text = (field: string) => plainText(raw[field]) || null;
  const latestVersion = text("latestVersion");
  // A `github` block makes it a repository entry even without a `sourceType`. If that block is
  // refused, the entry's package fields are not tried instead.
  const source =
    raw.sourceType === "github" || isPlainRecord(raw.github) ? repositoryOf(raw) : packageOf(raw);
  if (!isSkillId(id) || !latestVersion || !source) return null;
  const capabilityLayer = text("capabilityLayer") ?? "core";
  const riskLevel = text("riskLevel") ?? "low";
  return {
    id,
    name: text("name") ?? id,
    name_i18n: normalizeStringMap(raw.name_i18n),
    description: text("description") ?? "",
    description_i18n: normalizeStringMap(raw.description_i18n),
    latestVersion,
    minAppVersion: text("minAppVersion"),
    sizeBytes: numberOf(raw.sizeBytes),
    changelog: text("changelog") ?? "",
    channel: text("channel") ?? "stable",
    category: text("category"),
    categoryLabel: text("categoryLabel"),
    categoryLabel_i18n: normalizeStringMap(raw.categoryLabel_i18n),
    publisher: text("publisher"),
    sourceRepo: text("sourceRepo"),
    capabilityLayer,
    riskLevel,
    defaultEligible: Boolean(raw.defaultEligible),
    featured: Boolean(raw.featured),
    displayInCatalog: raw.displayInCatalog !== false,
    sourceKind: text("sourceKind"),
    contentRevision: text("contentRevision"),
    changelog_i18n: normalizeStringMap(raw.changelog_i18n),
    capability: normalizeSkillCapabilityContract(capabilityBlock ?? raw.capability, {
      capabilityLayer,
      riskLevel,
    }),
    ...source,
  };
}

/**
 * Blank texts are dropped, and null stands for a map without any: { en: " Notes ", de: " " } gives
 * { en: "Notes" }.
 */
export function normalizeStringMap(input: unknown): TextsByLocale {
  const texts = Object.entries(fieldsOf(input))
    .map(([locale, value]) => [locale, textOf(value).trim()] as const)
    .filter(([locale, value]) => locale && value);
  return texts.length > 0 ? Object.fromEntries(texts) : null;
}

function repositoryOf(raw: LooseRecord): RepositorySource | null {
  const given = fieldsOf(raw.github);
  const [repo, path, ref] = [plainText(given.repo), plainText(given.path), plainText(given.ref) || "main"];
  // The repository is an owner and a name with one slash between them, while a ref may have
  // several, as in "feature/x". The path must not be empty, start at the root or climb with "..".
  const isSafe =
    /^[\w.-]+\/[\w.-]+$/.test(repo) &&
    /^[\w./-]{1,128}$/.test(ref) &&
    /^[^/]/.test(path) &&
    !path.includes("..");
  return isSafe ? { sourceType: "github", github: { repo, path, ref } } : null;
}

/**
 * The digest may come in capitals but is not trimmed, so one with a space around it is refused
 * along with its entry.
 */
function packageOf(raw: LooseRecord): PackageSource | null {
  const [downloadUrl, sha256] = [textOf(raw.downloadUrl).trim(), textOf(raw.sha256).toLowerCase()];
  const isSafe = isValidRegistryUrl(downloadUrl) && /^[0-9a-f]{64}$/.test(sha256);
  return isSafe ? { sourceType: "zip", downloadUrl, sha256 } : null;
}
