/*
 * Asks the publisher's service for a pack's download and turns its loosely typed answer into a
 * checked artifact or a failure code. The local checks come first, so an unknown id or a Python
 * pack without a Python runtime never costs a request. The installer uses the same function to
 * tell whether a pack can be had and to start an install.
 */
import { isSecureAddress } from "../../../shared/addresses/index.ts";
import { fieldsOf, type LooseRecord, textOf } from "../../../shared/values/index.ts";
import { platformBundleKey } from "../../config/index.ts";
import { resolveVenvPython } from "../base-runtime.ts";
import { type PackFailure, packFailure } from "../pack-failure.ts";
import { type PackSpec, packSpec } from "../specs.ts";

/** The publisher's service, which stands on the same floor. */
export interface PackService {
  runtimePackArtifact(
    pack: string,
    platform: string,
  ): Promise<{ readonly ok: true; readonly json: LooseRecord } | PackFailure>;
  proxyAwareFetch(url: string, options: RequestInit): Promise<Response>;
}

export interface PackArtifact {
  readonly ok: true;
  readonly url: string;
  readonly sha256: string;
  readonly version: string | null;
  /** 0 when the service does not say. */
  readonly size: number;
}

export const needsPython = (spec: PackSpec): boolean => spec.pythonPath === true && !resolveVenvPython();

/** The download of a pack for this machine. It will be run, so one without a digest is refused. */
export async function findPackArtifact(
  service: PackService,
  id: string,
): Promise<PackArtifact | PackFailure> {
  const spec = packSpec(id);
  if (!spec) return packFailure("UNKNOWN_PACK");
  if (needsPython(spec)) return packFailure("PYTHON_RUNTIME_MISSING");
  const answer = await service.runtimePackArtifact(id, platformBundleKey());
  if (!answer.ok) return packFailure(answer.error, answer.detail);
  const artifact = fieldsOf(answer.json.artifact);
  const url = textOf(artifact.url);
  // Lower case, since the pattern below accepts only a to f and installPack compares digests as
  // plain strings.
  const sha256 = textOf(artifact.sha256).toLowerCase();
  if (!url) return packFailure("PACK_NOT_OFFERED");
  if (!isSecureAddress(url)) return packFailure("PACK_ADDRESS_INSECURE");
  if (!/^[\da-f]{64}$/.test(sha256)) return packFailure("PACK_DIGEST_MISSING");
  // An empty version becomes null; a size of "12" becomes 12, and a missing or unreadable one 0.
  return {
    ok: true,
    url,
    sha256,
    version: textOf(artifact.version) || null,
    size: Number(artifact.size) || 0,
  };
}
