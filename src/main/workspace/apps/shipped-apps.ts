import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import { buffer } from "node:stream/consumers";
import { fieldsOf, type LooseRecord, textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { readSmallRecord } from "../packs/app-manifest.ts";
import { legacyEntries, manifestEntry, manifestOf } from "../packs/contents.ts";
import { type IncludedFile, planWorkspaceExport } from "../packs/export-plan.ts";
import { FILES_PREFIX, MANIFEST_ENTRY, SKILLS_PREFIX } from "../packs/format.ts";
import { listSkillFiles } from "../packs/skills.ts";
import { zipped } from "../packs/writer.ts";

/** In an app's source folder: `entry` for the catalogue, `builtScripts` by their path in the app, and `conventions`. */
export const STORE_FILE = "store.json";

export interface PackedApp {
  /** Its entry in the catalogue, without what the service adds: address, digest and signature. */
  readonly entry: LooseRecord & { readonly id: string };
  readonly bytes: Uint8Array;
}

/** Packs each app of a folder of sources. One that cannot be packed is left out, and does not take the others along. */
export async function packShippedApps(sources: string, builtScriptsDir: string): Promise<PackedApp[]> {
  const apps: PackedApp[] = [];
  for (const name of await subfoldersOf(sources)) {
    try {
      apps.push(await packApp(path.join(sources, name), builtScriptsDir));
    } catch (error) {
      getLogger("apps").error("%s is not offered: %s", name, errorMessage(error));
    }
  }
  return apps;
}

async function packApp(source: string, builtScriptsDir: string): Promise<PackedApp> {
  const { files, workspaceApp: app } = await planWorkspaceExport(source);
  if (!app?.appId) throw new Error("Its manifest names no app.");
  const store = readSmallRecord(path.join(source, STORE_FILE)) ?? {};
  const isOwn = ({ relPath }: IncludedFile) =>
    relPath !== STORE_FILE && relPath !== MANIFEST_ENTRY && !relPath.startsWith(SKILLS_PREFIX);
  const scripts = Object.entries(fieldsOf(store.builtScripts)).map(async ([relPath, program]) => {
    const fullPath = path.join(builtScriptsDir, `${textOf(program)}.cjs`);
    return { relPath, fullPath, size: (await stat(fullPath)).size, isExecutable: true };
  });
  const skillsDir = path.join(source, SKILLS_PREFIX);
  const contents = {
    name: app.name,
    plan: { files: [...files.filter(isOwn), ...(await Promise.all(scripts))], workspaceApp: app },
    conventions: textOf(store.conventions).trim(),
    requiredSkills: [],
    workspaceSkills: await listSkillFiles(
      (await subfoldersOf(skillsDir)).map((id) => ({ id, dir: path.join(skillsDir, id), enabled: true })),
    ),
    automationCount: 0,
    sections: [],
    exportedAt: "",
  };
  // The installed folder holds the manifest too: that is what marks it as an app.
  const manifests = [FILES_PREFIX + MANIFEST_ENTRY, MANIFEST_ENTRY].map((name) =>
    manifestEntry(name, manifestOf(contents)),
  );
  const entry = {
    ...fieldsOf(store.entry),
    id: app.appId,
    name: app.name,
    latestVersion: app.version,
    requiredSkillPackages: app.requiredSkills,
    requiredRuntimePacks: app.requiredRuntimePacks,
  };
  return { entry, bytes: await buffer(zipped([...legacyEntries(contents), ...manifests])) };
}

async function subfoldersOf(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.flatMap((entry) => (entry.isDirectory() ? entry.name : [])).sort();
}
