import { rm } from "node:fs/promises";
import path from "node:path";
import { isSecureAddress } from "../../shared/addresses/index.ts";
import { fieldsOf, type LooseRecord, textOf } from "../../shared/values/index.ts";
import {
  downloadArtifactToFile,
  errorMessage,
  replacePackDirectory,
  storageFailureOf,
} from "../base/index.ts";
import { extractLegalPackArchive } from "./archive.ts";
import {
  isVersion,
  LEGAL_CHARACTER_ID,
  MAX_ARCHIVE_BYTES,
  PACK_ID,
  type ReportProgress,
} from "./contract.ts";
import {
  type InstalledLegalPack,
  installedLegalKnowledgePack,
  legalKnowledgePackVersionPath,
  recordInstalledPack,
} from "./pack-state.ts";

/** A large pack on a slow line takes long; one that stands still is given up soon. */
const DOWNLOAD_LIMITS = { maxBytes: MAX_ARCHIVE_BYTES, timeoutMs: 60 * 60_000, stallMs: 60_000 };

/** The publisher's service, which stands on the same floor. */
export interface LegalPackService {
  legalKnowledgePackArtifact(
    characterId: string,
  ): Promise<
    { readonly ok: true; readonly json: LooseRecord } | { readonly ok: false; readonly error: string }
  >;
  proxyAwareFetch(url: string, options: RequestInit): Promise<Response>;
}

export interface InstallOptions {
  readonly rootDir: string;
  readonly service: LegalPackService;
  /** Also replaces the version that is installed. */
  readonly force: boolean;
  readonly onProgress: ReportProgress;
}

export type InstallResult =
  | ({ readonly ok: true; readonly skipped: boolean } & InstalledLegalPack)
  | { readonly ok: false; readonly error: string };

type LegalPackArtifact = Readonly<Record<"version" | "url" | "sha256", string> & { sizeBytes: number }>;

/**
 * Brings the pack to the version that the service names. The service is always asked: without it nobody knows
 * whether the installed law still holds. A failure leaves an earlier install as it is. One run at a time.
 */
export async function installLegalKnowledgePack(options: InstallOptions): Promise<InstallResult> {
  const answer = await options.service.legalKnowledgePackArtifact(LEGAL_CHARACTER_ID);
  if (!answer.ok) return { ok: false, error: answer.error || "LEGAL_KB_RESOLVE_FAILED" };
  try {
    const artifact = checkedArtifact(fieldsOf(answer.json.artifact));
    const installed = installedLegalKnowledgePack(options.rootDir);
    if (installed?.version === artifact.version && !options.force)
      return { ok: true, skipped: true, ...installed };
    return { ok: true, skipped: false, ...(await downloadAndPlace(artifact, options)) };
  } catch (error) {
    return { ok: false, error: storageFailureOf(error) ?? errorMessage(error) };
  }
}

function checkedArtifact(fields: LooseRecord): LegalPackArtifact {
  const url = textOf(fields.url);
  const version = textOf(fields.version).trim();
  if (fields.packId !== PACK_ID || fields.characterId !== LEGAL_CHARACTER_ID || !isSecureAddress(url))
    throw new Error("LEGAL_KB_ARTIFACT_INVALID");
  if (!isVersion(version)) throw new Error("LEGAL_KB_VERSION_INVALID");
  return {
    url,
    version,
    sha256: textOf(fields.sha256).toLowerCase(),
    sizeBytes: Number(fields.sizeBytes) || 0,
  };
}

async function downloadAndPlace(
  { url, version, sha256, sizeBytes }: LegalPackArtifact,
  { rootDir, service, onProgress }: InstallOptions,
): Promise<InstalledLegalPack> {
  // One name for every run, so that the next run removes what a crash has left.
  const work = path.join(rootDir, `.${PACK_ID}.installing`);
  const archive = path.join(work, "pack.zip");
  const staged = path.join(work, "pack");
  const removeWork = () => rm(work, { recursive: true, force: true });
  await removeWork();
  try {
    const downloaded = await downloadArtifactToFile(url, archive, {
      ...DOWNLOAD_LIMITS,
      fetch: (address, request) => service.proxyAwareFetch(address, request),
      onProgress: (writtenBytes, total) =>
        onProgress({ phase: "downloading", writtenBytes, totalBytes: total || sizeBytes }),
    });
    if (downloaded.sha256 !== sha256) throw new Error("CHECKSUM_MISMATCH");
    onProgress({ phase: "installing" });
    const manifest = await extractLegalPackArchive(archive, staged);
    if (manifest.contentVersion !== version) throw new Error("LEGAL_KB_VERSION_MISMATCH");
    const pack = { version, path: legalKnowledgePackVersionPath(rootDir, version) };
    await replacePackDirectory(staged, pack.path);
    recordInstalledPack(rootDir, pack, sha256);
    return pack;
  } finally {
    await removeWork();
  }
}
