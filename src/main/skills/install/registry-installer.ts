/*
 * Installs or updates one skill from a registry entry and answers the outcome as an object instead
 * of throwing. An archive is downloaded, compared with its checksum and unpacked into a work
 * folder; a repository skill comes from the offline catalogue or, outside a packaged application,
 * from GitHub. Either way the folder goes to `installFolder`, which settles manifest and version,
 * then lets `placeSkill` swap the folder in and record it in the shared state. The work folder
 * lives only as long as its callback, so placing has to end inside it.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import { fieldsOf, type LooseRecord } from "../../../shared/values/index.ts";
import { isPackaged, userDataPath } from "../../config/index.ts";
import { entryOf, type InstalledSkills } from "../installed/index.ts";
import {
  buildManifestFromSkillMd,
  compareSemver,
  installedSkillDir,
  isAppVersionCompatible,
  PROTECTED_BUNDLED_IDS,
  resolveBundledCatalogDir,
  SKILL_MD_FILE,
} from "../manifest/index.ts";
import type { PackageSource, RepositorySource, SkillRegistryEntry } from "../registry/index.ts";
import { downloadFile, downloadGithubPath, type Fetch } from "./download.ts";
import { openPackage, validateManifest } from "./package-checks.ts";
import { answering, invalidPackage, SkillRefused } from "./refusal.ts";
import { copyDirRecursiveShipSafe, discardFolder, inWorkFolder, placeSkill } from "./skill-folder.ts";
import { unpackSkillPackage } from "./unpack.ts";

export const COMMIT_ID = /^[0-9a-f]{40}$/i;
/**
 * For a version that serves as a folder name. It allows no slash and starts with a word character,
 * so `1.2.0+b1` passes while `..` and an empty string do not.
 */
const FOLDER_NAME = /^\w[\w.+-]{0,99}$/;

/** Every check comes before the installed skill is touched: a refused package leaves it as it was. */
export function installFromRegistryEntry(
  installed: InstalledSkills,
  entry: SkillRegistryEntry,
  fetch: Fetch,
) {
  const { id } = entry;
  // `NETWORK` is the answer for what is neither a refusal nor a storage failure, such as an HTTP
  // error status from the code host.
  return answering("NETWORK", async () => {
    if (PROTECTED_BUNDLED_IDS.has(id)) throw new SkillRefused({ error: "BUNDLED_PROTECTED" });
    if (installed.isWorkspaceSkill(id)) throw invalidPackage("Skill could not be restored");
    if (!isAppVersionCompatible(entry.minAppVersion))
      throw invalidPackage("A newer version of the application is required");
    return await inWorkFolder(async (work) => {
      const folder = await (entry.sourceType === "zip"
        ? fetchPackage(entry, work, fetch)
        : fetchRepositoryFolder(entry, work, fetch));
      return { id, version: installFolder(installed, entry, folder) };
    });
  });
}

async function fetchPackage(
  { downloadUrl, sha256 }: PackageSource,
  work: string,
  fetch: Fetch,
): Promise<string> {
  const [file, folder] = [path.join(work, "skillpack.zip"), path.join(work, "unpacked")];
  if ((await downloadFile(fetch, downloadUrl, file)).sha256 !== sha256)
    throw new SkillRefused({ error: "CHECKSUM_MISMATCH" });
  await unpackSkillPackage(file, folder);
  return folder;
}

/** The offline catalogue comes first. Only a run from a clone asks the code host, and only for a fixed commit. */
async function fetchRepositoryFolder(
  { id, github }: RepositorySource & { id: string },
  work: string,
  fetch: Fetch,
): Promise<string> {
  const offline = resolveBundledCatalogDir(id);
  // Handed out in place and not copied to `work`, so nothing after this may change or delete the
  // folder.
  if (offline) return offline;
  if (isPackaged() || !COMMIT_ID.test(github.ref)) throw notBundled(id);
  await downloadGithubPath(fetch, github, work);
  return work;
}

function notBundled(id: string): SkillRefused {
  const detail = `Offline files for skill "${id}" are missing from the app package. Please update the application.`;
  return new SkillRefused({ error: "BUNDLED_MISSING", detail });
}

/** Answers the version that is installed now. */
function installFolder(installed: InstalledSkills, entry: SkillRegistryEntry, folder: string): string {
  const { id, latestVersion } = entry;
  const { root, given } = openPackage(folder);
  const skillMd = readFileSync(path.join(root, SKILL_MD_FILE), "utf8");
  const base: LooseRecord =
    given ?? buildManifestFromSkillMd({ skillId: id, skillMd, version: latestVersion });
  const isPackage = entry.sourceType === "zip";
  if (!isPackage && base.id && base.id !== id) throw invalidPackage("Skill ID does not match the directory");
  // Spread after `base`, these fields replace its values, so the registry's id wins over the one
  // in a zip package. `registryFields` comes last of all.
  const own = { schemaVersion: 1, id, version: base.version || latestVersion };
  const manifest = validateManifest({ ...base, ...own, ...(isPackage && registryFields(entry, base)) });
  const version = manifest.version ?? latestVersion;
  if (compareSemver(version, latestVersion) !== 0) {
    if (isPackage) throw invalidPackage("Manifest version does not match registry");
    // The offline catalogue is as old as this application. It serves a first install, but is no update to itself.
    const present = installed.readInstalledManifest(id);
    // Say the registry has 1.3.0 and the catalogue 1.2.0. With nothing installed, or 1.1.0,
    // version 1.2.0 is placed and answered. With 1.2.0 installed, the answer is `BUNDLED_MISSING`.
    if (present && compareSemver(version, present.version) <= 0) throw notBundled(id);
  }

  // Has to come before `placeSkill`, which discards the former folder once the new one is
  // recorded.
  if (isPackage) keepFormerVersion(installed, id);
  const updatedAt = new Date().toISOString();
  placeSkill(root, manifest, () =>
    installed.state.update((state) => {
      // A skill that was switched off stays off, and an update keeps the first `installedAt`. A
      // new skill starts switched on.
      const former = entryOf(state, id);
      state.skills[id] = {
        id,
        enabled: former?.enabled !== false,
        source: "remote",
        installedVersion: version,
        installedAt: former?.installedAt ?? updatedAt,
        updatedAt,
        ...(isPackage
          ? { sha256: entry.sha256 }
          : { githubRef: `${entry.github.repo}@${entry.github.ref}:${entry.github.path}` }),
      };
    }),
  );
  return version;
}

function registryFields(entry: SkillRegistryEntry, base: LooseRecord): LooseRecord {
  // Permissions come from the package's manifest; one that it does not name becomes false or
  // `none`.
  const { network, filesystem, subprocess } = fieldsOf(base.permissions);
  return {
    name: entry.name,
    description: entry.description || base.description || "",
    minAppVersion: entry.minAppVersion || base.minAppVersion || "0.1.0",
    category: entry.category || base.category || null,
    categoryLabel: entry.categoryLabel || base.categoryLabel || null,
    publisher: entry.publisher || base.publisher || "Tovix Workbench",
    capabilityLayer: entry.capabilityLayer,
    capability: entry.capability,
    riskLevel: entry.riskLevel,
    permissions: {
      network: Boolean(network),
      filesystem: filesystem || "none",
      subprocess: subprocess || "none",
    },
  };
}

/** For the user, who may have edited it. Nothing reads it back. */
function keepFormerVersion(installed: InstalledSkills, id: string): void {
  const version = installed.readInstalledManifest(id)?.version ?? "";
  // With nothing installed the version is empty, and there is nothing to keep.
  if (!FOLDER_NAME.test(version)) return;
  const backup = userDataPath("skills-backup", id, version);
  // Copying removes no files, so leftovers of an earlier backup of this version would mix with the
  // new one.
  discardFolder(backup);
  copyDirRecursiveShipSafe(installedSkillDir(id), backup);
}
