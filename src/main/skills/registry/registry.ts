import { fieldsOf, type LooseRecord, recordsOf } from "../../../shared/values/index.ts";
import { plainText } from "../manifest/index.ts";
import {
  normalizeRegistryEntry,
  normalizeStringMap,
  type SkillRegistryEntry,
  type TextsByLocale,
} from "./entry.ts";
import { registryRevision } from "./revisions.ts";

export interface RegistryCategory {
  readonly id: string;
  readonly label: string;
  readonly label_i18n: TextsByLocale;
}

/** A catalogue of skills that can be installed: the one that ships, or the service's. */
export interface SkillRegistry {
  readonly schemaVersion: 1;
  readonly updatedAt: string | null;
  readonly publisher: string;
  readonly publisher_i18n: TextsByLocale;
  readonly registryUrl: string | null;
  readonly categories: readonly RegistryCategory[];
  /** The blocks as they were published. Each entry has its own as a whole contract. */
  readonly capabilities: Readonly<LooseRecord>;
  /** Links to catalogues of others, unchecked. */
  readonly remoteIndexes: readonly LooseRecord[];
  /** Two entries may share an id. */
  readonly skills: readonly SkillRegistryEntry[];
  readonly registryRevision: string;
  readonly sourceUrl: string;
  /** Null for the registry that ships. */
  readonly fetchedAt: string | null;
  /** Skills of the built-in registry were added to the service's. */
  readonly bundledSupplement?: boolean;
  /** The service listed no skill, so all are the built-in registry's. */
  readonly bundledFallback?: boolean;
}

export type RegistryOrigin = Pick<SkillRegistry, "sourceUrl" | "fetchedAt">;

/** Null for what is no registry document. An entry that breaks a rule is left out, and the rest counts. */
export function parseRegistryJson(content: unknown, origin: RegistryOrigin): SkillRegistry | null {
  const document = fieldsOf(content);
  if (document.schemaVersion !== 1 || !Array.isArray(document.skills)) return null;
  const capabilities = fieldsOf(document.capabilities);
  const blocks = new Map<unknown, unknown>(Object.entries(capabilities));
  const parsed = {
    schemaVersion: 1 as const,
    updatedAt: plainText(document.updatedAt) || null,
    publisher: plainText(document.publisher),
    publisher_i18n: normalizeStringMap(document.publisher_i18n),
    registryUrl: plainText(document.registryUrl) || null,
    categories: mergeCategoryLists(document.categories),
    capabilities,
    remoteIndexes: recordsOf(document.remoteIndexes),
    skills: recordsOf(document.skills).flatMap(
      (raw) => normalizeRegistryEntry(raw, blocks.get(raw.id)) ?? [],
    ),
  };
  return { ...origin, ...parsed, registryRevision: registryRevision(parsed) };
}

/** Without a version the first entry of the id. */
export function findRegistryEntry(
  registry: SkillRegistry | null,
  id: string,
  version?: string,
): SkillRegistryEntry | undefined {
  return registry?.skills.find((entry) => entry.id === id && (!version || entry.latestVersion === version));
}

/** The service's registry, filled up with the built-in one. Of two entries with one id the service's counts. */
export function mergeRegistries(
  primary: SkillRegistry | null,
  bundled: SkillRegistry | null,
): SkillRegistry | null {
  if (!primary || !bundled?.skills.length) return primary ?? bundled;
  const categories = mergeCategoryLists(primary.categories, bundled.categories);
  if (primary.skills.length === 0) {
    const { sourceUrl, fetchedAt } = primary;
    const { publisher, publisher_i18n } = primary.publisher ? primary : bundled;
    return { ...bundled, sourceUrl, fetchedAt, publisher, publisher_i18n, categories, bundledFallback: true };
  }
  const skills = [
    ...new Map([...bundled.skills, ...primary.skills].map((entry) => [entry.id, entry])).values(),
  ];
  const indexes = [...primary.remoteIndexes, ...bundled.remoteIndexes];
  return {
    ...primary,
    skills,
    categories,
    capabilities: Object.fromEntries(skills.map(({ id, capability }) => [id, capability])),
    remoteIndexes: indexes.filter(
      ({ url }, at) => url && indexes.findIndex((index) => index.url === url) === at,
    ),
    bundledSupplement: bundled.skills.some(({ id }) => !findRegistryEntry(primary, id)),
    bundledFallback: false,
  };
}

/** Those that the registry declares, else those that its skills name. */
export function categoriesForRegistry({ categories, skills }: SkillRegistry): readonly RegistryCategory[] {
  if (categories.length > 0) return categories;
  const firstOfEach = skills.filter(
    (entry) => skills.find(({ category }) => category === entry.category) === entry,
  );
  return mergeCategoryLists(
    firstOfEach.map((entry) => ({
      id: entry.category,
      label: entry.categoryLabel,
      label_i18n: entry.categoryLabel_i18n,
    })),
  );
}

/** Of two categories with one id the later gives the texts and the earlier the place. */
function mergeCategoryLists(...lists: unknown[]): RegistryCategory[] {
  const merged = new Map<string, RegistryCategory>();
  for (const raw of lists.flatMap(recordsOf)) {
    const id = plainText(raw.id);
    if (id)
      merged.set(id, {
        id,
        label: plainText(raw.label) || id,
        label_i18n: normalizeStringMap(raw.label_i18n),
      });
  }
  return [...merged.values()];
}
