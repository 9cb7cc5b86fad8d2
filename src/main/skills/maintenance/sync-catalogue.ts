/*
 * Builds the next catalogue in a staged copy beside the current one and swaps it in after the
 * whole result has passed validation. Each configured source is downloaded skill by skill into the
 * copy, and its entries are merged into a registry held in memory, which is then checked against
 * the registry on disk. A failure at any step before the swap therefore leaves the catalogue and
 * its registry alone. A run without `apply` does the same downloads and checks, then stops short
 * of the swap and reports the differences.
 */
import { cpSync, readFileSync, rmSync } from "node:fs";
import path from "node:path";
import { z } from "zod";
import { fieldsOf, type LooseRecord, recordsOf } from "../../../shared/values/index.ts";
import {
  COMMIT_ID,
  downloadGithubPath,
  type Fetch,
  openPackage,
  validateManifest,
} from "../install/index.ts";
import { buildManifestFromSkillMd, isSkillId, SKILL_MD_FILE } from "../manifest/index.ts";
import { entryRevision, skillContentRevision, skillDirectoryFiles } from "../registry/index.ts";
import { diffRegistries, mergeExternalEntries, skillsById, validateCandidate } from "./sync-policy.ts";
import { applyCatalogTransaction } from "./transaction.ts";

const sourceSchema = z.object({
  /** With a dash and a folder's name it makes that skill's id. */
  prefix: z.string(),
  allowedIdPrefixes: z.array(z.string().min(1)),
  repo: z.string(),
  path: z.string(),
  ref: z.string().regex(COMMIT_ID, "a full commit id, since a branch can change after its review"),
  category: z.string(),
  categoryLabel: z.string(),
  publisher: z.string(),
  includeOnly: z.array(z.string()),
});

const sourcesSchema = z.object({
  categories: z.array(z.looseObject({ id: z.string(), label: z.string() })),
  sources: z.array(sourceSchema),
  remoteIndexes: z.array(z.looseObject({ name: z.string(), url: z.string() })),
});

export interface SyncOptions {
  readonly resourcesDir: string;
  readonly fetch: Fetch;
  readonly allowAdditions: boolean;
  /** Without it nothing is changed, and the answer says what would be. */
  readonly apply: boolean;
}

const readJson = (file: string): unknown => JSON.parse(readFileSync(file, "utf8"));

/**
 * Refreshes the offline catalogue and its registry from the sources in `catalog-sources.json`. `filesOnly` names the
 * changed skills whose entry reads as before.
 */
export async function syncCatalogue({ resourcesDir, fetch, allowAdditions, apply }: SyncOptions) {
  const catalogDir = path.join(resourcesDir, "skills-catalog");
  // The process id keeps two runs at the same time from sharing one staged folder.
  const stagedCatalogDir = `${catalogDir}.staged-${process.pid}`;
  const registryPath = path.join(resourcesDir, "skills-registry", "registry.json");
  const sourcesPath = path.join(path.dirname(registryPath), "catalog-sources.json");
  const { categories, sources, remoteIndexes } = sourcesSchema.parse(readJson(sourcesPath));
  const baseline = fieldsOf(readJson(registryPath));
  const known = skillsById(baseline);
  const declared = recordsOf(baseline.categories);
  // A category the registry already declares stays as it is there, even if the sources give it
  // another label.
  const newCategories = categories.filter(({ id }) => !declared.some((category) => category.id === id));
  let registry: LooseRecord = { ...baseline, categories: [...declared, ...newCategories], remoteIndexes };
  try {
    // The copy starts complete, so skills that no source mentions are carried over into the new
    // catalogue.
    cpSync(catalogDir, stagedCatalogDir, { recursive: true });
    for (const source of sources) {
      const entries: LooseRecord[] = [];
      for (const name of source.includeOnly) {
        const id = `${source.prefix}-${name}`;
        // This must come before the id becomes part of a path, because `stageSkill` deletes that
        // folder first. A name such as x/../../.. would otherwise lead out of the staged copy.
        if (!isSkillId(id)) throw new Error(`Invalid skill id: ${id}`);
        // An unknown skill is left out here already, which spares its download.
        if (!allowAdditions && !known.has(id)) continue;
        entries.push(await stageSkill({ id, name, source, folder: path.join(stagedCatalogDir, id) }, fetch));
      }
      const { allowedIdPrefixes } = source;
      // Merged source by source, so that each one is held to its own prefixes and not to those of
      // the others.
      registry = mergeExternalEntries(registry, entries, { allowedIdPrefixes, allowAdditions });
    }
    const { ok, errors } = validateCandidate(registry, baseline);
    if (!ok) throw new Error(errors.join("\n"));
    if (apply) applyCatalogTransaction({ catalogDir, stagedCatalogDir, registryPath, registry });
  } finally {
    // Runs after a failure and after a mere report too. `force` lets it pass when the folder is no
    // longer there.
    rmSync(stagedCatalogDir, { recursive: true, force: true });
  }
  const diff = diffRegistries(baseline, registry);
  const synced = skillsById(registry);
  const readsAsBefore = (id: string) =>
    entryRevision(fieldsOf(known.get(id))) === entryRevision(fieldsOf(synced.get(id)));
  // An id lands here when `stable` tells its two entries apart but `entryRevision` does not, as
  // when a guide's text changes and its name and description stay.
  return { ...diff, filesOnly: diff.changed.filter(readsAsBefore) };
}

interface OutsideSkill {
  readonly id: string;
  /** Its folder's name in the source. */
  readonly name: string;
  readonly source: z.infer<typeof sourceSchema>;
  readonly folder: string;
}

/** Downloads the skill, checks it as an install would, and answers its registry entry. */
async function stageSkill({ id, name, source, folder }: OutsideSkill, fetch: Fetch): Promise<LooseRecord> {
  const { repo, ref, category, categoryLabel, publisher } = source;
  const github = { repo, path: path.posix.join(source.path, name), ref };
  // The folder may hold the former version from the copy. Without this, files the source has since
  // dropped would remain in the catalogue.
  rmSync(folder, { recursive: true, force: true });
  await downloadGithubPath(fetch, github, folder);
  const { root, given } = openPackage(folder);
  const skillMd = readFileSync(path.join(root, SKILL_MD_FILE), "utf8");
  // A manifest that comes with the package is preferred; otherwise one is built from the guide.
  // Both go through the same validation.
  const manifest = validateManifest(given ?? buildManifestFromSkillMd({ skillId: id, skillMd }));
  // The folder and the registry entry are named by `id`, so a package that calls itself something
  // else would be filed under the wrong name.
  if (manifest.id !== id) throw new Error(`The manifest of ${id} names another skill: ${manifest.id}`);
  const entry = {
    ...{ id, name: manifest.name, description: manifest.description, latestVersion: manifest.version },
    ...{ category, categoryLabel, publisher, sourceRepo: repo, sourceType: "github", github },
  };
  // The revision is computed from the finished entry together with the guide and the folder's
  // files, so it can be added only at the end.
  return {
    ...entry,
    contentRevision: skillContentRevision(entry, skillMd, given, skillDirectoryFiles(root)),
  };
}
