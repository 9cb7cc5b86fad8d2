import {
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
  sign,
  verify,
} from "node:crypto";
import { stableStringify } from "./canonical-json.ts";

export function base64urlEncode(data: string | Uint8Array): string {
  return Buffer.from(data as Uint8Array).toString("base64url");
}

/** Reads the text with or without its trailing "="; nothing gives no bytes. */
export function base64urlDecode(text: string | null | undefined): Buffer {
  return Buffer.from(text ?? "", "base64url");
}

/** Both keys as PEM text. */
export function createSigningKeys(): { publicKey: string; privateKey: string } {
  return generateKeyPairSync("ed25519", {
    publicKeyEncoding: { type: "spki", format: "pem" },
    privateKeyEncoding: { type: "pkcs8", format: "pem" },
  });
}

function requireEd25519(key: KeyObject): KeyObject {
  if (key.asymmetricKeyType !== "ed25519") throw new Error("Only Ed25519 keys sign and verify.");
  return key;
}

/** True only for a valid signature over the payload's canonical text; every failure is a plain false. */
export function verifyDetached(
  payload: unknown,
  signature: string | null | undefined,
  publicKeyPem: string | null | undefined,
): boolean {
  if (!signature || !publicKeyPem) return false;
  try {
    const key = requireEd25519(createPublicKey(publicKeyPem));
    return verify(null, Buffer.from(stableStringify(payload)), key, base64urlDecode(signature));
  } catch {
    return false;
  }
}

export function signDetached(payload: unknown, privateKeyPem: string): string {
  const key = requireEd25519(createPrivateKey(privateKeyPem));
  return base64urlEncode(sign(null, Buffer.from(stableStringify(payload)), key));
}
