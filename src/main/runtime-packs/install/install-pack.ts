/*
 * Takes a checked artifact through download, digest comparison, unpacking, a health check and the
 * final swap, all in a work folder under the packs' own folder. Each stage reports its phase and
 * sets the code that an exception from it would be answered with. Failures come back as values,
 * and the work folder is cleared at both ends.
 */
import { rm } from "node:fs/promises";
import path from "node:path";
import {
  downloadArtifactToFile,
  errorMessage,
  replacePackDirectory,
  storageFailureOf,
} from "../../base/index.ts";
import { runtimePackBaseDir } from "../../config/index.ts";
import { checkRuntimePackHealthAtPath } from "../health/pack-health.ts";
import { packDirIn, writeInstallRecord } from "../installed-packs.ts";
import { type PackFailure, packFailure } from "../pack-failure.ts";
import type { PackSpec } from "../specs.ts";
import type { PackArtifact, PackService } from "./artifact.ts";
import { unpackArchive } from "./unpack-later.ts";

/**
 * Applies only when the service names no size; otherwise that size is the limit.
 */
const MAX_PACK_BYTES = 8 * 1024 ** 3;
const DOWNLOAD_LIMITS = { timeoutMs: 2 * 60 * 60_000, stallMs: 20_000 };

export type InstallAnswer = { readonly ok: true; readonly path: string } | PackFailure;

export type InstallStep = {
  readonly phase: string;
  readonly writtenBytes?: number;
  readonly totalBytes?: number;
};

/** Downloads, unpacks and tries the pack beside its place. What was installed before stays until the new one works. */
export async function installPack(
  spec: PackSpec,
  { url, sha256, version, size }: PackArtifact,
  fetch: PackService["proxyAwareFetch"],
  report: (step: InstallStep) => void,
): Promise<InstallAnswer> {
  const baseDir = runtimePackBaseDir();
  const packDir = packDirIn(baseDir, spec.id);
  // Of a fixed name, so that the next install clears what a crash has left.
  const work = packDirIn(baseDir, `.installing-${spec.id}`);
  const archive = path.join(work, "archive");
  const unpacked = path.join(work, "unpacked");
  // Moves along with the stages: an exception while unpacking is answered as PACK_ARCHIVE_INVALID,
  // one while swapping as PACK_INSTALL_FAILED.
  let failureCode = "PACK_DOWNLOAD_FAILED";
  try {
    await rm(work, { recursive: true, force: true });
    const downloaded = await downloadArtifactToFile(url, archive, {
      ...DOWNLOAD_LIMITS,
      fetch,
      maxBytes: size || MAX_PACK_BYTES,
      onProgress: (writtenBytes, total) =>
        report({ phase: "downloading", writtenBytes, totalBytes: total || size }),
    });
    // Compared before anything of the archive is unpacked or run.
    if (downloaded.sha256 !== sha256) return packFailure("PACK_DIGEST_MISMATCH");

    failureCode = "PACK_ARCHIVE_INVALID";
    report({ phase: "extracting" });
    const format = await unpackArchive(archive, unpacked);

    failureCode = "PACK_INSTALL_FAILED";
    report({ phase: "verifying" });
    const health = await checkRuntimePackHealthAtPath(spec, unpacked);
    if (!health.ok) return packFailure("PACK_UNHEALTHY", health.error);
    await replacePackDirectory(unpacked, packDir);
    const installedAt = new Date().toISOString();
    // Written after the swap, so a failed swap leaves the earlier record as it was.
    writeInstallRecord(baseDir, spec.id, { installedAt, source: "artifact", version, sha256, format });
    return { ok: true, path: packDir };
  } catch (error) {
    // A storage failure, when one is recognized, says more than the stage in which it happened.
    return packFailure(storageFailureOf(error) ?? failureCode, errorMessage(error));
  } finally {
    // Errors are swallowed here, as a leftover folder must not turn a finished install into a
    // failure.
    await rm(work, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined);
  }
}
