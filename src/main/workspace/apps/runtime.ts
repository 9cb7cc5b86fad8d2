/*
 * Reads two records from a folder, the workspace's own and the app manifest it points to, and
 * joins them with the result file of the last run into one plain description. Nothing is started
 * or kept: each call reads the disk anew. Paths named in those records are checked against the
 * folder before they are opened, and a workspace record of another kind, a half-done update or an
 * unusable manifest ends in null.
 */
import { statSync } from "node:fs";
import path from "node:path";
import {
  fieldsOf,
  firstText,
  firstUnits,
  type LooseRecord,
  listOf,
  numberOf,
  plainText,
  recordOf,
  recordsOf,
  textOf,
} from "../../../shared/values/index.ts";
import { isFolderOrInside } from "../../base/index.ts";
import { APP_MANIFEST_FILE, readSmallRecord, readWorkspaceAppManifest } from "../packs/app-manifest.ts";
import { APP_KIND, MANIFEST_ENTRY } from "../packs/format.ts";
import { hasUnfinishedUpdate } from "./unfinished-update.ts";

const MAX_LISTED = 100;
const MAX_REPORTS = 20;
/**
 * Counted for each language: of five texts the first three stay.
 */
const MAX_EXAMPLES = 3;
const MAX_EXAMPLE_CHARS = 200;

/** How the app in a folder is run, and how its last run ended. Null for a folder that holds no whole app. */
export function readWorkspaceAppRuntime(folder: string) {
  // An empty folder would otherwise make the path relative to the working directory of the
  // process.
  const workspace = folder ? readSmallRecord(path.join(folder, MANIFEST_ENTRY)) : null;
  if (workspace?.kind !== APP_KIND || hasUnfinishedUpdate(folder)) return null;
  const runtime = fieldsOf(workspace.appRuntime);
  const manifestPath = textOf(runtime.manifestPath) || APP_MANIFEST_FILE;
  const app = isSafe(folder, manifestPath) ? readWorkspaceAppManifest(folder, manifestPath) : null;
  if (!app) return null;

  const entrypoints = new Map(
    Object.entries(fieldsOf(app.entrypoints)).map(([name, given]) => [name, entrypointOf(fieldsOf(given))]),
  );
  // The first in the manifest's order, or an empty name when it has none; the lookup below then
  // finds nothing and adds no path.
  const [firstEntrypoint = ""] = entrypoints.keys();
  const defaultEntrypoint = textOf(runtime.defaultEntrypoint).trim() || firstEntrypoint;
  const [protocol, policy] = [recordOf(app.resultProtocol), recordOf(app.dataPolicy)];
  const declared = firstText(
    runtime.resultPath,
    entrypoints.get(defaultEntrypoint)?.resultPath,
    protocol?.resultPath,
  );
  // The check comes after the choice: a path that leads out of the folder gives null, and the next
  // candidate is not tried. Without a path there is no last result either.
  const resultPath = isSafe(folder, declared) ? declared : null;
  // The manifest goes first: with an empty version there and "1.2.0" in the workspace record, the
  // answer is "1.2.0".
  const either = (field: string) => plainText(app[field] || workspace[field]).trim();
  return {
    appId: either("appId"),
    name: either("name"),
    version: either("version"),
    examples: examplesOf(app),
    manifestPath,
    defaultEntrypoint,
    resultPath,
    capabilities: listOf(app.capabilities).slice(0, MAX_LISTED),
    skills: listOf(app.skills).slice(0, MAX_LISTED),
    runtimePacks: listOf(app.runtimePacks).slice(0, MAX_LISTED),
    dataPolicy: policy && {
      model: textOf(policy.model),
      search: textOf(policy.search),
      marketData: textOf(policy.marketData),
      userSuppliedKeysRequired: policy.userSuppliedKeysRequired === true,
    },
    entrypoints: Object.fromEntries(entrypoints),
    resultProtocol: protocol && {
      resultPath: textOf(protocol.resultPath),
      blocks: textsOf(protocol.blocks),
      files: textsOf(protocol.files),
    },
    lastResult: resultPath && readLastResult(folder, resultPath),
  };
}

/** What one can ask of the app, by language. */
const examplesOf = ({ examples }: LooseRecord): Record<string, string[]> =>
  Object.fromEntries(
    Object.entries(fieldsOf(examples)).map(([locale, texts]) => [
      locale,
      textsOf(texts)
        .slice(0, MAX_EXAMPLES)
        .map((text) => firstUnits(text, MAX_EXAMPLE_CHARS)),
    ]),
  );

const textsOf = (list: unknown) => listOf(list).map(plainText);

/**
 * Resolved before it is compared: in /apps/film, "out/../a.json" passes, while "out/../../a.json"
 * becomes /apps/a.json and fails.
 */
const isSafe = (folder: string, relative: string) =>
  relative !== "" && !path.isAbsolute(relative) && isFolderOrInside(folder, path.resolve(folder, relative));

const entrypointOf = (given: LooseRecord) => ({
  command: textOf(given.command),
  args: textsOf(given.args),
  cwd: textOf(given.cwd) || ".",
  timeoutSeconds: numberOf(given.timeoutSeconds) ?? 0,
  stageEventType: textOf(given.stageEventType),
  resultPath: textOf(given.resultPath),
});

function readLastResult(folder: string, resultPath: string) {
  const file = path.join(folder, resultPath);
  const result = readSmallRecord(file);
  if (!result) return null;
  const reports = recordsOf(result.reports)
    .slice(0, MAX_REPORTS)
    .map((report) => {
      const given = textOf(report.path);
      // An absolute path within the folder is made relative, /apps/film/out/a.html to out/a.html.
      // Others are passed on as given, without being opened.
      const isOwn = path.isAbsolute(given) && isFolderOrInside(folder, given);
      return {
        name: textOf(report.name) || path.basename(given),
        path: isOwn ? path.relative(folder, given) : given,
        sizeBytes: numberOf(report.sizeBytes) ?? 0,
      };
    });
  // The literal true is required here, so the text "true" counts as not ok.
  return {
    ok: result.ok === true,
    status: textOf(result.status),
    updatedAt: statSync(file).mtime.toISOString(),
    resultPath,
    reports,
    diagnosticReport: textOf(result.diagnosticReport),
    error: textOf(result.error),
  };
}
