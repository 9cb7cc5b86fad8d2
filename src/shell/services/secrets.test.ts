/*
 * Checks sealing, unsealing and the handling of the key with a key store kept in memory. Several
 * createSecrets instances over one entry act as restarts or parallel processes, and a new entry
 * acts as another machine.
 */
import { expect, test } from "vitest";
import type { KeyStoreEntry } from "./key-store-entry.ts";
import { createSecrets } from "./secrets.ts";

function memoryEntry(kept: string | null = null): KeyStoreEntry {
  return {
    getPassword: async () => kept,
    setPassword: async (password) => {
      kept = password;
    },
  };
}

test("a sealed text opens again after a restart, and nowhere else", async () => {
  const entry = memoryEntry();
  const text = "sk-κλειδί-密钥";
  // Both instances find no key and each stores its own; only because they read back do they end up
  // with the same one.
  const [sealed, again] = await Promise.all([1, 2].map(() => createSecrets("app", () => entry).seal(text)));
  if (!sealed || !again) throw new Error("Nothing was sealed.");
  expect(Buffer.from(sealed).includes(text)).toBe(false);
  // Each seal draws a new nonce, so equal texts give different bytes.
  expect(sealed).not.toEqual(again);

  const restarted = createSecrets("app", () => entry);
  expect(await restarted.unseal(sealed)).toBe(text);
  expect(await restarted.unseal(again)).toBe(text);

  const damaged = Uint8Array.from(sealed);
  // The last byte belongs to the encrypted text; one flipped bit makes the tag check fail.
  damaged[damaged.length - 1] = (damaged.at(-1) ?? 0) ^ 1;
  await expect(restarted.unseal(damaged)).rejects.toThrow("damaged");
  // Ten bytes are fewer than the 29 of version, nonce and tag.
  await expect(restarted.unseal(sealed.subarray(0, 10))).rejects.toThrow("not a sealed text");
  await expect(createSecrets("app", () => memoryEntry()).unseal(sealed)).rejects.toThrow("another key");
});

test("without a key store nothing is sealed; one that is unlocked later serves without a restart", async () => {
  let isLocked = true;
  const entry = memoryEntry();
  const secrets = createSecrets("app", () => {
    if (isLocked) throw new Error("locked");
    return entry;
  });
  expect(await secrets.isAvailable()).toBe(false);
  await expect(secrets.seal("x")).rejects.toThrow("locked");
  isLocked = false;
  // The failed attempts above were not remembered, so the key store is opened anew here.
  expect(await secrets.unseal(await secrets.seal("x"))).toBe("x");
});

test("a damaged key in the store is reported and never overwritten", async () => {
  // Eight base64 characters hold at most six bytes, far from the 32 of a key.
  const entry = memoryEntry("c2hvcnQ=");
  await expect(createSecrets("app", () => entry).seal("x")).rejects.toThrow("damaged");
  expect(await entry.getPassword()).toBe("c2hvcnQ=");
});
