/*
 * Finds out whether a newer release exists. Two lookups run side by side, one to the service and
 * one to a signed manifest, and `releaseOf` brings both answers into one shape so that
 * `preferNewerUpdate` can weigh them. Each lookup reports failure as a value with `ok: false`, and
 * what it throws is turned into such a value too.
 */
import type { UpdateState } from "../../shared/channels/index.ts";
import { fieldsOf, firstText, type LooseRecord, numberOf, textOf } from "../../shared/values/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { appVersion } from "../config/index.ts";
import type { Service, ServiceFailure } from "../service/index.ts";
import { currentPlatformKey, defaultManifestUrl, deriveAutoFeedUrl } from "./addresses.ts";
import { fetchSignedDocument } from "./signed-document.ts";
import { compareVersions } from "./versions.ts";

export type ReleaseService = Pick<Service, "latestRelease" | "loadPublicKey">;

type FoundRelease = { readonly ok: true } & Pick<
  UpdateState,
  "hasUpdate" | "latestVersion" | "force" | "notes" | "source" | "feedUrl" | "package"
>;

export type UpdateCheckResult = FoundRelease | ServiceFailure;

/** Asks the service and the signed manifest, and keeps the newer answer. Fails only when both do. */
export async function checkForUpdates(service: ReleaseService): Promise<UpdateCheckResult> {
  // Each lookup has its own `catch`: without it, one rejection would make `Promise.all` reject and
  // throw away the other's good answer.
  const [ofService, ofManifest] = await Promise.all([
    checkServiceUpdates(service).catch(failureAs("SERVICE_UPDATE_FAILED")),
    checkStaticUpdates(service).catch(failureAs("STATIC_UPDATE_FAILED")),
  ]);
  if (ofManifest.ok) return ofService.ok ? preferNewerUpdate(ofService, ofManifest) : ofManifest;
  // Having no manifest address is an ordinary set-up, so it is not logged. When both lookups fail,
  // the caller gets the service's error and the manifest's is found in the log alone.
  if (ofManifest.error !== "NO_MANIFEST_URL")
    getLogger("update-manager").warn("manifest: %s %s", ofManifest.error, ofManifest.detail ?? "");
  return ofService;
}

function preferNewerUpdate(ofService: FoundRelease, ofManifest: FoundRelease): FoundRelease {
  const isNewer = compareVersions(ofManifest.latestVersion, ofService.latestVersion) > 0;
  // On a tie the service's answer stays. The second condition matters when the service's version
  // has no number, such as "latest": it compares as equal to 2.0.0, yet only the manifest has an
  // update to offer.
  return isNewer || (ofManifest.hasUpdate && !ofService.hasUpdate) ? ofManifest : ofService;
}

async function checkServiceUpdates(service: ReleaseService): Promise<UpdateCheckResult> {
  const answer = await service.latestRelease(currentPlatformKey(), appVersion());
  if (!answer.ok) return answer;
  // `releaseOf` reads `size`, which the service calls `sizeBytes`.
  return releaseOf("service", answer.json, { ...answer.json, size: answer.json.sizeBytes });
}

async function checkStaticUpdates(service: ReleaseService): Promise<UpdateCheckResult> {
  const url = defaultManifestUrl();
  if (!url) return { ok: false, error: "NO_MANIFEST_URL" };
  const manifest = await fetchSignedDocument(url, service.loadPublicKey());
  if (!manifest.ok) return manifest;
  const download = fieldsOf(fieldsOf(manifest.document.platforms)[currentPlatformKey()]);
  // Stricter than for the service, whose release without an address still counts, with `package`
  // null.
  if (!textOf(download.url)) return { ok: false, error: "NO_PLATFORM_PACKAGE" };
  return releaseOf("static", manifest.document, download);
}

function releaseOf(
  source: FoundRelease["source"],
  release: LooseRecord,
  download: LooseRecord,
): FoundRelease {
  // A release that names no version takes the running one, which compares as equal and so is no
  // update.
  const latestVersion = firstText(release.version, appVersion());
  const url = textOf(download.url);
  return {
    ok: true,
    source,
    latestVersion,
    hasUpdate: compareVersions(latestVersion, appVersion()) > 0,
    force: release.force === true,
    notes: textOf(release.notes),
    feedUrl: firstText(release.feedUrl, release.autoFeedUrl, deriveAutoFeedUrl()),
    package: url ? { url, sha256: textOf(download.sha256), size: numberOf(download.size) } : null,
  };
}

function failureAs(code: string) {
  return (error: unknown): ServiceFailure => ({ ok: false, error: code, detail: errorMessage(error) });
}
