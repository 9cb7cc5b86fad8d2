/*
 * Answers the store's list of apps, each entry joined with what the local records say about its
 * installed copies. The live answer of the service comes first and is kept in a cache file; when
 * the service fails, the cached list stands in and is marked as such. Each entry is then brought
 * into a fixed form before its id is used to look up copies. An update that was left unfinished
 * counts as one still to be made.
 */
import type {
  InstalledWorkspaceApp,
  IpcResult,
  WorkspaceAppCatalog,
  WorkspaceAppEntry,
} from "../../../shared/channels/index.ts";
import {
  fieldsOf,
  type LooseRecord,
  plainText,
  recordsOf,
  textOf,
  uniqueStrings,
} from "../../../shared/values/index.ts";
import { errorMessage, getLogger, readJsonFile, writeJsonFileAtomic } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import type { ServiceResult } from "../../service/index.ts";
import { installedCopiesOf } from "./installed-apps.ts";
import type { AppNeighbours } from "./neighbours.ts";
import { isAvailable, openableCopy } from "./placement.ts";
import { hasUnfinishedUpdate } from "./unfinished-update.ts";

const catalogCachePath = () => userDataPath("workspace-apps-catalog-cache.json");

/** The service's catalogue, else its last one, with what is installed of it. */
export async function listWorkspaceApps(neighbours: AppNeighbours): Promise<IpcResult<WorkspaceAppCatalog>> {
  const live = await neighbours.service.workspaceAppCatalog();
  // The address goes along because a cached list is good only for the service that it came from.
  const result = withCatalogCacheFallback(live, neighbours.serviceAddress());
  if (!result.ok) return result;
  const { publisher, updatedAt, apps } = result.json;
  const entries = recordsOf(apps).map((entry) => attachInstalledState(neighbours, entry));
  return {
    ...result,
    json: { ...result.json, publisher: textOf(publisher), updatedAt: textOf(updatedAt), apps: entries },
  };
}

/**
 * A live success is passed on as it is, even without a list of apps, but only one with a list
 * replaces the cache. After a failure the cache answers if it can, and otherwise the failure
 * itself is returned.
 */
function withCatalogCacheFallback(live: ServiceResult, service: string): ServiceResult {
  if (live.ok) {
    if (Array.isArray(live.json.apps)) cacheCatalogResult(live.json, service);
    return live;
  }
  const read = readJsonFile(catalogCachePath());
  const cache = fieldsOf(read.state === "ok" && read.value);
  const json = fieldsOf(cache.json);
  // A cache that names no service is taken for the present one's. One from another service is left
  // unused, since its apps may not exist here.
  if (!Array.isArray(json.apps) || (cache.service ?? service) !== service) return live;
  // The caller gets a success, so these fields are the only sign that the list is old and why the
  // live request failed.
  const origin = {
    cached: true,
    stale: true,
    cachedAt: cache.cachedAt ?? null,
    liveError: live.error || "SERVICE_REQUEST_FAILED",
    liveDetail: live.detail ?? "",
    liveStatus: live.status ?? null,
  };
  return { ok: true, json, ...origin };
}

function cacheCatalogResult(json: LooseRecord, service: string): void {
  // A failed write is only logged: the live list is already at hand and must still reach the
  // caller.
  try {
    const cache = { schemaVersion: 1, cachedAt: new Date().toISOString(), service, json };
    writeJsonFileAtomic(catalogCachePath(), cache, { isExpendable: true });
  } catch (error) {
    getLogger("apps").warn("the catalogue was not kept: %s", errorMessage(error));
  }
}

/** Empty for a copy that may hold files of two versions. */
const versionOf = ({ path, version, catalogVersion }: InstalledWorkspaceApp): string =>
  hasUnfinishedUpdate(path) ? "" : version || catalogVersion;

function attachInstalledState(
  { projects, compareSemver }: AppNeighbours,
  given: LooseRecord,
): WorkspaceAppEntry {
  // The entry is spread first, so fields not named here pass through while the cleaned values
  // replace the raw ones. The id is trimmed because the records are looked up by exact equality.
  const entry = {
    ...given,
    id: plainText(given.id).trim(),
    name: plainText(given.name),
    latestVersion: plainText(given.latestVersion),
    downloadUrl: textOf(given.downloadUrl),
    requiredSkillPackages: uniqueStrings(given.requiredSkillPackages),
    requiredRuntimePacks: uniqueStrings(given.requiredRuntimePacks),
  };
  const copies = installedCopiesOf(entry.id);
  const { active, instances } = copies;
  if (!active)
    return { ...entry, installed: false, installedCount: 0, installedInstances: [], updateAvailable: false };
  const installedInstances = instances.map((instance) => ({
    ...instance,
    version: versionOf(instance),
    available: isAvailable(projects, instance),
  }));
  // Found separately from `active`: the installed fields below describe the active copy, the
  // available ones the copy that can be opened, if there is one.
  const available = openableCopy(projects, copies);
  const installedVersion = versionOf(active);
  // With 1.3.0 in the catalogue and 1.2.0 installed the comparison is above 0. An empty version is
  // not compared; if an unfinished update emptied it, `updateAvailable` is still set by its second
  // condition.
  const isOutdated = installedVersion !== "" && compareSemver(entry.latestVersion, installedVersion) > 0;
  return {
    ...entry,
    installed: true,
    installedVersion,
    installedAt: active.installedAt,
    installedProjectId: active.projectId,
    installedPath: active.path,
    installedCount: instances.length,
    installedInstances,
    installedAvailable: available !== undefined,
    installedAvailableProjectId: available?.projectId ?? null,
    installedAvailablePath: available?.path ?? null,
    updateAvailable: isOutdated || hasUnfinishedUpdate(active.path),
  };
}
