/*
 * Signs documents for the publisher and fetches them for the application. Both sides leave the
 * `signature` member out of what is signed or verified, since a signature cannot cover itself.
 * Failures to fetch, parse or verify come back as a result with an error code.
 */
import { fieldsOf, type LooseRecord, textOf } from "../../shared/values/index.ts";
import { errorMessage, fetchArtifactBuffer, signDetached, verifyDetached } from "../base/index.ts";
import { proxyAwareFetch, type ServiceFailure } from "../service/index.ts";

const FETCH_LIMITS = { timeoutMs: 20_000, maxBytes: 1024 * 1024, attempts: 1 };

/** The publisher's side, for the manifest and for a feed's document alike. */
export function createUpdateManifest(payload: LooseRecord, privateKeyPem: string): LooseRecord {
  // Signing a document that already carries a signature replaces it, and the old one is not signed
  // along.
  const { signature: _earlier, ...unsigned } = payload;
  return { ...unsigned, signature: signDetached(unsigned, privateKeyPem) };
}

/** The document's members, once the publisher's signature over them holds. */
export async function fetchSignedDocument(
  url: string,
  publicKey: string,
): Promise<{ readonly ok: true; readonly document: LooseRecord } | ServiceFailure> {
  let parsed: unknown;
  try {
    // Text that is not JSON ends as `FETCH_FAILED` too, because the parsing shares this `try`.
    parsed = JSON.parse(String(await fetchArtifactBuffer(url, { fetch: proxyAwareFetch, ...FETCH_LIMITS })));
  } catch (error) {
    return { ok: false, error: "FETCH_FAILED", detail: errorMessage(error) };
  }
  const { signature, ...document } = fieldsOf(parsed);
  if (!signature) return { ok: false, error: "MISSING_SIGNATURE" };
  if (!verifyDetached(document, textOf(signature), publicKey)) return { ok: false, error: "BAD_SIGNATURE" };
  return { ok: true, document };
}
