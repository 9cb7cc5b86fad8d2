/*
 * Covers the two pure functions that decide when profiles share an engine and when its output
 * holds a complete address. One test compares altered copies of a base profile with its signature,
 * the other gives pieces of output to the parser; neither starts an engine.
 */
import { expect, it } from "vitest";
import { parseListeningPort, serveSignature } from "./profile.ts";
import type { ServeProfile } from "./types.ts";

const profile: ServeProfile = {
  serverCommand: "/bin/opencode",
  cwd: "/folder/a",
  dataDir: "/data/opencode.db",
  env: { PATH: "/bin", TOVIX_API_KEY: "key", "10": "ten", "9": null },
  configContent: "{}",
};

it("tells profiles apart by all that the engine runs with, not by the conversation", () => {
  const signature = serveSignature(profile);
  // SHA-256 of {"10":"ten","9":"","PATH":"/bin","TOVIX_API_KEY":"key"}
  const envHash = "6ac9a9892660c5df7715e829cc0df5cc5717823f8e5bd8821ec96fdcc8e79490";
  expect(signature).toBe(
    `{"cmd":"/bin/opencode","dataDir":"/data/opencode.db","cfg":"{}","env":"${envHash}"}`,
  );
  // Differs from the base only where it must not count: the order of the keys, undefined in place
  // of null (both become an empty text), and the conversation's folder, which is filtered out.
  const env = { TOVIX_API_KEY: "key", "9": undefined, "10": "ten", PATH: "/bin", CLAUDE_CONFIG_DIR: "/c" };
  expect(serveSignature({ ...profile, cwd: "/folder/b", env })).toBe(signature);
  for (const change of [
    { serverCommand: "/opt/opencode" },
    { dataDir: "/other.db" },
    { configContent: "" },
    { env: { ...profile.env, TOVIX_API_KEY: "renewed" } },
  ])
    expect(serveSignature({ ...profile, ...change })).not.toBe(signature);
});

// A port needs two to five digits and then something else, so 7 is too short, and in 123456 a
// sixth digit follows the fifth.
it.each([
  ["opencode server listening on http://127.0.0.1:4096\n", { host: "127.0.0.1", port: 4096 }],
  ["starting\nLISTENING ON  https://localhost:80 now", { host: "localhost", port: 80 }],
  // The rest of the number may still be on its way.
  ["listening on http://127.0.0.1:40", null],
  ["listening on http://127.0.0.1:7\n", null],
  ["listening on http://127.0.0.1:123456\n", null],
])("reads the address from %j", (text, address) => {
  expect(parseListeningPort(text)).toEqual(address);
});
