import { existsSync } from "node:fs";
import { mkdir, readdir, rm } from "node:fs/promises";
import path from "node:path";
import { fieldsOf, textOf } from "../../../../shared/values/index.ts";
import { authRecipePathOf, joinUrl } from "../../../../shared/web-systems/index.ts";
import { readJsonFile, type Terminal } from "../../../base/index.ts";
import { sessionStorePath, writeSessionFileSecure } from "../../login/index.ts";
import { normalizeUrl } from "../common/addresses.ts";
import { SPEC_FILE } from "../common/work-files.ts";
import type { LearningOptions, WorkPaths } from "./learning-options.ts";

const readRecord = async (file: string) => fieldsOf(await readJsonFile(file));
const removeAll = (files: readonly string[]) =>
  Promise.all(files.map((file) => rm(file, { recursive: true, force: true })));
const specFileIn = ({ workDir }: WorkPaths) => path.join(workDir, SPEC_FILE);

/** Systems share the default folder. Only our own files are removed, since the caller may have named any folder. */
export async function prepareWorkFolder({ paths, baseUrl }: LearningOptions): Promise<void> {
  const { workDir, ...files } = paths;
  await mkdir(workDir, { recursive: true });
  const addressOf = (url: string) => normalizeUrl(joinUrl(url, url));
  const documents = [
    paths.contracts,
    paths.frontendSource,
    paths.bootstrapScan,
    paths.expandedScan,
    paths.authRecipe,
  ];
  const earlier = await Promise.all(
    documents.map((file) =>
      readRecord(file).then(
        (one) => textOf(one.baseUrl),
        () => "",
      ),
    ),
  );
  if (earlier.some((url) => url && addressOf(url) !== addressOf(baseUrl)))
    await removeAll([...Object.values(files), specFileIn(paths)]);
}

/** They hold sign-in headers and the system's answers. */
export async function removeRecordings({ bootstrapHar, expandedHar, closureDir }: WorkPaths): Promise<void> {
  const ofPasses = existsSync(closureDir)
    ? (await readdir(closureDir)).filter((name) => name.endsWith(".har"))
    : [];
  await removeAll([bootstrapHar, expandedHar, ...ofPasses.map((name) => path.join(closureDir, name))]);
}

/** The skill's tools look for session and recipe under the id of the spec, which need not be that of the capture. */
export async function handOverSignIn(
  { paths, sessionFile }: LearningOptions,
  { cwd, env }: Terminal,
): Promise<void> {
  const target = sessionStorePath(textOf((await readRecord(specFileIn(paths))).id), env);
  const captured = path.resolve(cwd, sessionFile);
  if (captured !== target) await writeSessionFileSecure(target, await readRecord(captured));
  if (existsSync(paths.authRecipe))
    await writeSessionFileSecure(authRecipePathOf(target), await readRecord(paths.authRecipe));
}
