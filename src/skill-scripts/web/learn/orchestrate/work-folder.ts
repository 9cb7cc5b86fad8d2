import { existsSync, readdirSync, rmSync } from "node:fs";
import { mkdir, rm } from "node:fs/promises";
import path from "node:path";
import { fieldsOf, textOf } from "../../../../shared/values/index.ts";
import { authRecipePathOf, joinUrl, storageStateOf } from "../../../../shared/web-systems/index.ts";
import { readJsonFile, type Terminal } from "../../../base/index.ts";
import { keepAllowed, sessionStorePath, writeSessionFileSecure } from "../../login/index.ts";
import { normalizeUrl } from "../common/addresses.ts";
import { RESULT_FILE, SPEC_FILE } from "../common/work-files.ts";
import type { LearningOptions, WorkPaths } from "./learning-options.ts";

const STOP_SIGNALS = ["SIGTERM", "SIGINT"] as const;

const readRecord = async (file: string) => fieldsOf(await readJsonFile(file));
const removeAll = (files: readonly string[]) =>
  Promise.all(files.map((file) => rm(file, { recursive: true, force: true })));
const specFileIn = ({ workDir }: WorkPaths) => path.join(workDir, SPEC_FILE);
const resultFileIn = ({ workDir }: WorkPaths) => path.join(workDir, RESULT_FILE);

/** What the user is to be told. It stands in the summary too, since the log of a run is too long to read. */
export async function readWhatWasLearned(paths: WorkPaths) {
  const { systemId, learned, notLearned, actionsWithoutRequest } = await readRecord(resultFileIn(paths));
  return { systemId, learned, notLearned, actionsWithoutRequest };
}

/** Systems share the default folder. Only our own files are removed, since the caller may have named any folder. */
export async function prepareWorkFolder({ paths, baseUrl }: LearningOptions): Promise<void> {
  const { workDir, ...files } = paths;
  await mkdir(workDir, { recursive: true });
  // An earlier run's summary would tell of success when this one fails. Its recordings are there if it was killed.
  await removeAll([paths.summary, resultFileIn(paths), paths.advice]);
  removeRecordings(paths);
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

function removeRecordings({ bootstrapHar, expandedHar, closureDir }: WorkPaths): void {
  const ofPasses = existsSync(closureDir)
    ? readdirSync(closureDir).filter((name) => name.endsWith(".har"))
    : [];
  for (const file of [bootstrapHar, expandedHar, ...ofPasses.map((name) => path.join(closureDir, name))])
    rmSync(file, { force: true });
}

/** Recordings hold the system's answers, so they go when the work ends, fails or is stopped. */
export async function withRecordings<Result>(paths: WorkPaths, work: () => Promise<Result>): Promise<Result> {
  const onStop = (signal: NodeJS.Signals) => {
    removeRecordings(paths);
    process.kill(process.pid, signal);
  };
  for (const signal of STOP_SIGNALS) process.once(signal, onStop);
  try {
    return await work();
  } finally {
    for (const signal of STOP_SIGNALS) process.off(signal, onStop);
    removeRecordings(paths);
  }
}

/** The skill's tools look for session and recipe under the id of the spec, which need not be that of the capture. */
export async function handOverSignIn(
  { paths, sessionFile, allowedDomains }: LearningOptions,
  { cwd, env }: Terminal,
): Promise<void> {
  const target = sessionStorePath(textOf((await readRecord(specFileIn(paths))).id), env);
  const captured = path.resolve(cwd, sessionFile);
  if (captured !== target) {
    const session = storageStateOf(await readJsonFile(captured));
    await writeSessionFileSecure(target, keepAllowed(session, allowedDomains));
  }
  if (existsSync(paths.authRecipe))
    await writeSessionFileSecure(authRecipePathOf(target), await readRecord(paths.authRecipe));
}
