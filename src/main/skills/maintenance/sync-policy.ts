/* The rules by which skills of outside sources get into the registry that ships. */

import { compareCodeUnits, type LooseRecord, recordsOf } from "../../../shared/values/index.ts";
import { stable } from "../registry/index.ts";

export interface RegistryDiff {
  readonly added: string[];
  readonly removed: string[];
  readonly changed: string[];
}

export interface CatalogValidation {
  readonly ok: boolean;
  readonly errors: string[];
}

const FIRST_PARTY_PREFIX = "tovix-";

/**
 * A missing id becomes the empty string, so all entries without one share a single key in
 * `skillsById`.
 */
const idOf = (entry: LooseRecord) => String(entry.id ?? "");

/** Of entries with one id, the first gives the place and the last the value. */
export const skillsById = ({ skills }: LooseRecord): Map<string, LooseRecord> =>
  new Map(recordsOf(skills).map((entry) => [idOf(entry), entry]));

export function diffRegistries(baseline: LooseRecord, candidate: LooseRecord): RegistryDiff {
  const [before, after] = [skillsById(baseline), skillsById(candidate)];
  // Leaves out the empty id, and sorts by code units so that the order does not depend on the
  // locale.
  const idsIn = (skills: typeof before) => [...skills.keys()].filter(Boolean).sort(compareCodeUnits);
  return {
    added: idsIn(after).filter((id) => !before.has(id)),
    removed: idsIn(before).filter((id) => !after.has(id)),
    changed: idsIn(after).filter((id) => before.has(id) && stable(before.get(id)) !== stable(after.get(id))),
  };
}

/** Answers a new registry. Throws for an entry outside its source's namespace, and for one that comes twice. */
export function mergeExternalEntries(
  current: LooseRecord,
  entries: readonly LooseRecord[],
  options: { readonly allowedIdPrefixes?: readonly string[]; readonly allowAdditions?: boolean } = {},
): LooseRecord {
  // The caller keeps its registry unchanged, which `syncCatalogue` needs to compare the result
  // with the baseline.
  const merged = structuredClone(current);
  const skills = skillsById(merged);
  const met = new Set<string>();
  for (const entry of structuredClone(entries)) {
    const id = idOf(entry);
    // Without any allowed prefixes every entry is refused, not let through.
    if (!id || !options.allowedIdPrefixes?.some((prefix) => id.startsWith(prefix)))
      throw new Error(`External skill id is outside its allowed namespace: ${id || "<empty>"}`);
    if (met.has(id)) throw new Error(`Duplicate external skill id: ${id}`);
    met.add(id);
    const former = skills.get(id);
    // An unknown skill is dropped silently, since leaving it out is the normal outcome when
    // additions were not asked for.
    if (!former && options.allowAdditions !== true) continue;
    // A kind that is already registered cannot be altered by the source: tovix stays tovix when
    // the entry claims other.
    const sourceKind = former?.sourceKind || entry.sourceKind || "bundled-vendor";
    // Fields the new entry does not mention survive from the former one. A known id keeps its
    // place in the map, and a new one goes to the end.
    skills.set(id, { ...former, ...entry, id, sourceKind });
  }
  return { ...merged, skills: [...skills.values()] };
}

export function validateCandidate(candidate: LooseRecord, baseline: LooseRecord): CatalogValidation {
  // Returns at once, because the checks below make sense only for a list of skills.
  if (candidate.schemaVersion !== 1 || !Array.isArray(candidate.skills))
    return { ok: false, errors: ["invalid registry schema"] };
  const skills = recordsOf(candidate.skills);
  const byId = skillsById(candidate);
  const categories = new Set(recordsOf(candidate.categories).map(({ id }) => id));
  // Three entries with two distinct ids give a map of size 2, which is less than 3. The message
  // appears once however many repeat.
  const errors = byId.size < skills.length ? ["duplicate skill ids"] : [];
  for (const skill of skills) {
    if (!skill.id) errors.push("skill without id");
    if (skill.category && !categories.has(skill.category))
      errors.push(`${idOf(skill)} uses undeclared category ${skill.category}`);
  }
  // Skills with the first-party prefix must come through a sync exactly as they were. The
  // comparison is by JSON text, so even another order of fields counts as a change.
  for (const [id, own] of skillsById(baseline)) {
    if (!id.startsWith(FIRST_PARTY_PREFIX)) continue;
    if (!byId.has(id)) errors.push(`required first-party skill removed: ${id}`);
    else if (JSON.stringify(byId.get(id)) !== JSON.stringify(own))
      errors.push(`first-party skill changed by external sync: ${id}`);
  }
  return { ok: errors.length === 0, errors };
}
