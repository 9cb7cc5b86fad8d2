/* Word, Excel and PowerPoint lock a file by encrypting its bytes. A container holds them and says how. */
import { Reader } from "@kenjiuno/msgreader/lib/Reader.js";
import { LOCKED_OFFICE_FILE, lockedMessage, passwordsIn } from "../locked-files/index.ts";

export const SEGMENT = 4096;

/** Each of them makes another key of the same password, or another beginning. */
export const KEYS_FOR = {
  proof: "fea7d2763b4b9e79",
  proofHash: "d7aa0f6d3061344e",
  key: "146e0be7abacd0d6",
  sealKey: "5fb2ad010cb9e1f6",
  seal: "a0677f02b22c8433",
};

/** A try takes a tenth of a second, and the shell tool ends after two minutes. */
const MOST_TRYING_MS = 30_000;

/** Those of Node.js. */
interface Ciphers {
  createHash(name: string): { update(bytes: Uint8Array): { digest(): Uint8Array } };
  createDecipheriv(
    name: string,
    key: Uint8Array,
    start: Uint8Array,
  ): { setAutoPadding(isPadded: boolean): { update(bytes: Uint8Array): Uint8Array } };
}

type Opened =
  | { readonly ok: true; readonly content: Uint8Array; readonly password: string }
  | { readonly ok: false; readonly error: "LOCKED_FILE" | "LOCKED_OTHERWISE"; readonly message: string };

/** With the password that stands somewhere in the text. */
export function openedOfficeFile(
  locked: Uint8Array,
  passwordText: string | undefined,
  ciphers: Ciphers,
): Opened {
  const lock = lockOf(locked, ciphers);
  if (!lock) return { ok: false, error: "LOCKED_OTHERWISE", message: LOCKED_OFFICE_FILE };
  const endsAt = Date.now() + MOST_TRYING_MS;
  for (const password of passwordsIn(passwordText ?? "", Number.POSITIVE_INFINITY)) {
    if (Date.now() > endsAt) break;
    const content = lock.open(password);
    if (content) return { ok: true, content, password };
  }
  return { ok: false, error: "LOCKED_FILE", message: lockedMessage(passwordText) };
}

/** Null with another password than its own. */
export const openedWith = (locked: Uint8Array, password: string, ciphers: Ciphers): Uint8Array | null =>
  lockOf(locked, ciphers)?.open(password) ?? null;

/** Null for the way of Office 2007, which wrote no description. */
function lockOf(locked: Uint8Array, { createHash, createDecipheriv }: Ciphers) {
  const reader = new Reader(new DataView(locked.buffer as ArrayBuffer, locked.byteOffset, locked.byteLength));
  reader.parse();
  const [description, body] = ["EncryptionInfo", "EncryptedPackage"].map((name) =>
    reader.rootFolder().readFile(name),
  );
  if (!description || !body) return null;
  const info = new TextDecoder().decode(description);
  const [ofContent, ofPassword] = ["keyData", "encryptedKey"].map((name) => {
    const [, attributes = ""] = new RegExp(`<(?:\\w+:)?${name}\\s([^>]*)>`).exec(info) ?? [];
    return new Map(
      Array.from(attributes.matchAll(/(\w+)="([^"]*)"/g), ([, key = "", value = ""]) => [key, value]),
    );
  });
  if (!ofContent?.size || !ofPassword?.size) return null;
  const method = (settings: ReadonlyMap<string, string>) => {
    const bytesOf = (name: string) =>
      Uint8Array.from(atob(settings.get(name) ?? ""), (one) => one.charCodeAt(0));
    const [bits, block] = [Number(settings.get("keyBits")), Number(settings.get("blockSize"))];
    const algorithm = settings.get("hashAlgorithm") ?? "";
    const hashOf = (bytes: Uint8Array) => createHash(algorithm).update(bytes).digest();
    const decrypted = (value: Uint8Array, key: Uint8Array, start: Uint8Array) =>
      createDecipheriv(`aes-${bits}-cbc`, fitted(key, bits / 8), fitted(start, block))
        .setAutoPadding(false)
        .update(value);
    return { bytesOf, hashOf, decrypted, salt: bytesOf("saltValue"), keyBytes: bits / 8 };
  };
  const [own, whole] = [method(ofPassword), method(ofContent)];
  const rounds = Number(ofPassword.get("spinCount"));
  return {
    open(password: string): Uint8Array | null {
      let hash = own.hashOf(joined([own.salt, inTwoBytes(password)]));
      const next = joined([number(0), hash]);
      const count = new DataView(next.buffer);
      for (let round = 0; round < rounds; round += 1) {
        count.setUint32(0, round, true);
        next.set(hash, 4);
        hash = own.hashOf(next);
      }
      const secretIn = (name: string, purpose: string) =>
        own.decrypted(own.bytesOf(name), own.hashOf(joined([hash, bytesOfHex(purpose)])), own.salt);
      const proof = secretIn("encryptedVerifierHashInput", KEYS_FOR.proof).subarray(0, own.salt.length);
      const proofHash = secretIn("encryptedVerifierHashValue", KEYS_FOR.proofHash);
      if (!own.hashOf(proof).every((byte, index) => byte === proofHash[index])) return null;
      const key = secretIn("encryptedKeyValue", KEYS_FOR.key).subarray(0, whole.keyBytes);
      const pieces: Uint8Array[] = [];
      for (let at = 8; at < body.length; at += SEGMENT) {
        const start = whole.hashOf(joined([whole.salt, number((at - 8) / SEGMENT)]));
        pieces.push(whole.decrypted(body.subarray(at, at + SEGMENT), key, start));
      }
      const length = new DataView(body.buffer, body.byteOffset).getUint32(0, true);
      return joined(pieces).subarray(0, length);
    },
  };
}

function joined(parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const all = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0));
  let end = 0;
  for (const part of parts) {
    all.set(part, end);
    end += part.length;
  }
  return all;
}

/** What is too short is filled up as Office does it. */
function fitted(bytes: Uint8Array, length: number): Uint8Array {
  const all = new Uint8Array(length).fill(0x36);
  all.set(bytes.subarray(0, length));
  return all;
}

const number = (value: number) => new Uint8Array(new Uint32Array([value]).buffer);

const inTwoBytes = (text: string) =>
  Uint8Array.from(
    Array.from({ length: 2 * text.length }, (_, at) => (text.charCodeAt(at >> 1) >> (at % 2 ? 8 : 0)) & 255),
  );

const bytesOfHex = (hex: string) =>
  Uint8Array.from(hex.match(/../g) ?? [], (byte) => Number.parseInt(byte, 16));
