import { Secrets } from "./secrets.ts";

/** A key store in memory that a test can lock. What one sealed, any other opens. */
export function memorySecrets() {
  const state = { locked: false };
  const scramble = async (bytes: Uint8Array) => {
    if (state.locked) throw new Error("locked");
    return Buffer.from(bytes.map((byte) => byte ^ 0x5a));
  };
  const secrets = new Secrets({
    seal: (text) => scramble(Buffer.from(text)),
    unseal: async (sealed) => (await scramble(sealed)).toString(),
  });
  return Object.assign(state, { secrets });
}
