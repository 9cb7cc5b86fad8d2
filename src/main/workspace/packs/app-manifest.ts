/*
 * Reads the JSON manifest in a folder and turns it into the facts and path lists that an export of
 * a workspace app goes by. A null from the innermost read passes straight up to the caller, so a
 * missing, oversized, unreadable or foreign manifest all look the same there. Once a record is
 * accepted, its fields are still coerced one by one, because nothing has checked their shape.
 */
import { statSync } from "node:fs";
import path from "node:path";
import type { WorkspaceAppExportInfo } from "../../../shared/channels/index.ts";
import {
  fieldsOf,
  type LooseRecord,
  plainText,
  recordOf,
  textOf,
  uniqueStrings,
} from "../../../shared/values/index.ts";
import { readJsonFile } from "../../base/index.ts";
import { MAX_TEXT_BYTES } from "./format.ts";
import { normalizePathList } from "./relative-paths.ts";

export const APP_MANIFEST_FILE = "tovix-app.json";

/** A record from a stranger's folder. Null for whatever is not a small regular file that holds one. */
export function readSmallRecord(file: string): LooseRecord | null {
  try {
    const stats = statSync(file, { throwIfNoEntry: false });
    // The size is looked at before the content, so an oversized file is not loaded at all; one of
    // exactly MAX_TEXT_BYTES still passes. A missing file gives no stats instead of an error, and
    // so ends as null too.
    const read = stats?.isFile() && stats.size <= MAX_TEXT_BYTES ? readJsonFile(file) : null;
    return read?.state === "ok" ? recordOf(read.value) : null;
  } catch {
    return null;
  }
}

export function readWorkspaceAppManifest(folder: string, name = APP_MANIFEST_FILE): LooseRecord | null {
  const manifest = readSmallRecord(path.join(folder, name));
  return manifest?.type === "workspace_app" ? manifest : null;
}

/** Null for a folder that is no workspace app. */
export function workspaceAppExportInfo(folder: string): WorkspaceAppExportInfo | null {
  const manifest = readWorkspaceAppManifest(folder);
  if (!manifest) return null;
  const [rules, policy] = [fieldsOf(manifest.export), fieldsOf(manifest.dataPolicy)];
  // Several pairs of parentheses add up: "Local (a; b) and (c)" gives a, b and c, which join the
  // paths that the manifest lists outright.
  const located = extractDataLocationPaths(textOf(policy.dataLocation));
  return {
    appId: plainText(manifest.appId).trim(),
    name: plainText(manifest.name).trim(),
    version: plainText(manifest.version).trim(),
    publisher: plainText(manifest.publisher).trim(),
    requiredSkills: uniqueStrings(manifest.requiredSkills),
    requiredRuntimePacks: uniqueStrings(manifest.requiredRuntimePacks),
    dataPaths: normalizePathList(rules.dataPaths, rules.includeDataPaths, policy.dataPaths, located),
    excludePaths: normalizePathList(rules.exclude, rules.excludePaths),
    confirmPaths: normalizePathList(rules.confirm, rules.confirmPaths),
  };
}

/** A sentence such as "Kept on this machine (cases, data/records)" names folders between its parentheses. */
const extractDataLocationPaths = (sentence: string) =>
  [...sentence.matchAll(/\(([^()]*)\)/g)].flatMap(([, list = ""]) => list.split(/[,;，；\s]+/));
