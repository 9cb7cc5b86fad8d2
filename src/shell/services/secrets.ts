import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { errorMessage } from "../../shared/values/index.ts";
import type { ShellSecrets } from "../types.ts";
import { type KeyStoreEntry, systemKeyStoreEntry } from "./key-store-entry.ts";

const FORMAT_VERSION = 1;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Seals with AES-256-GCM: version, nonce, tag, text. The key never leaves the key store and this process. */
export function createSecrets(
  appName: string,
  openEntry: () => KeyStoreEntry | Promise<KeyStoreEntry> = () => systemKeyStoreEntry(appName),
): ShellSecrets {
  let pendingKey: Promise<Buffer> | null = null;

  /** A key store that was locked may answer later, so only a success is kept. */
  function sealingKey(): Promise<Buffer> {
    pendingKey ??= loadOrCreateKey(openEntry).catch((error: unknown) => {
      pendingKey = null;
      const reason = errorMessage(error);
      throw new Error(`The system's key store does not answer, so nothing can be protected: ${reason}`, {
        cause: error,
      });
    });
    return pendingKey;
  }

  return {
    isAvailable: () =>
      sealingKey().then(
        () => true,
        () => false,
      ),
    async seal(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv("aes-256-gcm", await sealingKey(), nonce);
      const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([Buffer.of(FORMAT_VERSION), nonce, cipher.getAuthTag(), body]);
    },
    async unseal(sealed) {
      const bytes = Buffer.from(sealed);
      const bodyStart = 1 + NONCE_BYTES + TAG_BYTES;
      if (bytes.length < bodyStart || bytes[0] !== FORMAT_VERSION) {
        throw new Error("These bytes are not a sealed text.");
      }
      const key = await sealingKey();
      const decipher = createDecipheriv("aes-256-gcm", key, bytes.subarray(1, 1 + NONCE_BYTES));
      decipher.setAuthTag(bytes.subarray(1 + NONCE_BYTES, bodyStart));
      try {
        return Buffer.concat([decipher.update(bytes.subarray(bodyStart)), decipher.final()]).toString("utf8");
      } catch (error) {
        throw new Error("The sealed text is damaged or was sealed with another key.", { cause: error });
      }
    },
  };
}

async function loadOrCreateKey(openEntry: () => KeyStoreEntry | Promise<KeyStoreEntry>): Promise<Buffer> {
  const entry = await openEntry();
  const stored = await entry.getPassword();
  if (stored) return decodeKey(stored);
  await entry.setPassword(randomBytes(32).toString("base64"));
  // Read back: another process may have stored its key in the same moment, and both must use one.
  const kept = await entry.getPassword();
  if (!kept) throw new Error("the key was not kept");
  return decodeKey(kept);
}

function decodeKey(text: string): Buffer {
  const key = Buffer.from(text, "base64");
  // Never replaced by a new one: texts sealed with it may still be recovered.
  if (key.length !== 32) throw new Error("the stored key is damaged");
  return key;
}
