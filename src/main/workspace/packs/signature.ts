import { createHash } from "node:crypto";
import { compareCodeUnits, plainText } from "../../../shared/values/index.ts";
import { verifyDetached, type ZipArchive } from "../../base/index.ts";
import { hidden, MANIFEST_ENTRY, PackFailure } from "./format.ts";
import type { OpenPack } from "./reader.ts";

/** The statement that a publisher signs, of a download's bytes or of a pack's content. */
export function assertSigned(
  statement: { appId: string; sha256: string },
  signature: string,
  publicKey: string,
): void {
  if (!signature) throw new PackFailure("SIGNATURE_MISSING");
  if (!verifyDetached(statement, signature, publicKey)) throw new PackFailure("SIGNATURE_INVALID");
}

/** An unsigned app passes unless the environment forbids it: exports carry no signature. */
export async function verifyLocalApp({ manifest, zip }: OpenPack, publicKey: string): Promise<void> {
  const signature = plainText(manifest.signature);
  if (!signature && process.env.TOVIX_REQUIRE_APP_SIGNATURE !== "1") return;
  const sha256 = await computePackContentSha256(zip);
  assertSigned({ appId: plainText(manifest.appId).trim(), sha256 }, signature, publicKey);
}

/** Over all but the manifests, which hold the signature. */
async function computePackContentSha256(zip: ZipArchive): Promise<string> {
  const hash = createHash("sha256");
  const covered = [...zip.values()].filter(
    ({ name }) => name !== MANIFEST_ENTRY && name !== hidden(MANIFEST_ENTRY),
  );
  for (const entry of covered.sort((one, other) => compareCodeUnits(one.name, other.name))) {
    hash.update(`${Buffer.byteLength(entry.name)}:${entry.name}:${entry.declaredBytes}:`);
    for await (const piece of entry.pieces()) hash.update(piece);
  }
  return hash.digest("hex");
}
