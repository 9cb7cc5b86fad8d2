/*
 * Fetches an app's package into a file and checks it before anything is unpacked. The address
 * comes from the catalogue's entry, or from the service when the entry has none. The digest
 * computed while downloading is held against the entry's and then against the signature.
 */
import { isSecureAddress } from "../../../shared/addresses/index.ts";
import { fieldsOf, type LooseRecord, plainText, textOf } from "../../../shared/values/index.ts";
import { downloadArtifactToFile, errorMessage } from "../../base/index.ts";
import { PackFailure } from "../packs/format.ts";
import { assertSigned } from "../packs/signature.ts";
import type { AppNeighbours } from "./neighbours.ts";

const WORKSPACE_APP_DOWNLOAD_TIMEOUT_MS = 600_000;

/** Answers the file's digest. Throws unless the publisher has signed exactly these bytes for this app. */
export async function downloadWorkspaceApp(
  { service, loadPublicKey }: AppNeighbours,
  app: LooseRecord,
  file: string,
): Promise<string> {
  const appId = plainText(app.id).trim();
  const address =
    textOf(app.downloadUrl).trim() || (await askForAddress(service, appId, textOf(app.channel)));
  // Stands after both ways of getting an address, so one given by the service is held to the same
  // rule as one from the catalogue.
  if (!isSecureAddress(address)) throw new PackFailure("INVALID_APP_DOWNLOAD_URL");
  const options = {
    fetch: service.proxyAwareFetch,
    timeoutMs: WORKSPACE_APP_DOWNLOAD_TIMEOUT_MS,
    maxBytes: Infinity,
  };
  const { sha256 } = await downloadArtifactToFile(address, file, options).catch((error: unknown) => {
    // An error text that begins with "HTTP 404" becomes DOWNLOAD_FAILED_404; an error without a
    // status is thrown on unchanged.
    const status = /^HTTP (\d+)/.exec(errorMessage(error))?.[1];
    throw status ? new PackFailure(`DOWNLOAD_FAILED_${status}`) : error;
  });
  // The entry may lack a checksum. The signature is checked in either case, over the digest of
  // what was really received.
  if (app.sha256 && textOf(app.sha256).toLowerCase() !== sha256) throw new PackFailure("CHECKSUM_MISMATCH");
  assertSigned({ appId, sha256 }, textOf(app.signature), loadPublicKey());
  return sha256;
}

async function askForAddress(
  service: AppNeighbours["service"],
  appId: string,
  channel: string,
): Promise<string> {
  const answer = await service.workspaceAppDownload(appId, channel || undefined);
  if (!answer.ok) throw new PackFailure("WORKSPACE_APP_DOWNLOAD_UNAVAILABLE");
  return textOf(fieldsOf(answer.json.app).downloadUrl).trim();
}
