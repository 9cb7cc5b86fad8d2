import { expect, test } from "vitest";
import { base64urlEncode, redactSecrets } from "../base/index.ts";
import { viewOfConfig } from "./config-view.ts";
import { GATEWAY_TOKEN_PLACEHOLDER, GATEWAY_TOKEN_PREFIX, isGatewayToken } from "./gateway-token.ts";

const token = (payload: object) => `${GATEWAY_TOKEN_PREFIX}${base64urlEncode(JSON.stringify(payload))}.c2ln`;
const expiringIn = (minutes: number) => token({ expiresAt: new Date(minutes * 60_000).toISOString() });
const viewOf = (effectiveConfig: object) => viewOfConfig({ effectiveConfig });

test.each([
  ["a token with six minutes left", expiringIn(6), false],
  ["a provider's own key", "sk-own", false],
  ["a token with four minutes left", expiringIn(4), true],
  ["a token without expiry", token({}), true],
  ["a token that does not decode", `${GATEWAY_TOKEN_PREFIX}abc.def`, true],
  ["the placeholder", GATEWAY_TOKEN_PLACEHOLDER, true],
])("%s, in a preset that is not served or in the runtime's variables", (_name, key, isStale) => {
  const inPreset = { models: { presets: [{ enabled: false, env: { TOVIX_API_KEY: key } }] } };
  for (const config of [inPreset, { runtime: { env: { OPENAI_API_KEY: key } } }])
    expect(viewOf(config).tokensStaleAt <= 0).toBe(isStale);
});

test("a gateway token is known by its form, and kept out of logs", () => {
  expect([expiringIn(6), `${GATEWAY_TOKEN_PREFIX}abc.`, "sk-own"].map(isGatewayToken)).toEqual([
    true,
    false,
    false,
  ]);
  expect(redactSecrets(`refused ${expiringIn(6)} twice`)).toBe("refused [redacted] twice");
});

test("only well-formed entries of a configuration are served", () => {
  const provider = { id: "p", baseUrl: "https://p.test" };
  const view = viewOf({
    runtime: { env: { ZERO: 0, path: "x", A: "x", ["B".repeat(82)]: "x", EMPTY: "", NONE: null } },
    models: {
      presets: [{ id: "a", env: { TOVIX_MODEL: "m" }, capabilities: { toolCall: true } }, { id: "b" }, null],
      catalog: [
        { ...provider, protocol: "OpenAI", models: ["m", ""] },
        { ...provider, models: [] },
      ],
    },
    characterWorlds: { enabled: "true", limit: 1 },
  });
  expect(view.runtimeEnv).toEqual({ ZERO: "0" });
  expect(view.catalog).toEqual({
    activePresetId: "a",
    presets: [
      {
        id: "a",
        label: "a",
        description: "",
        capabilities: { toolCall: true, vision: false },
        routing: null,
        enabled: true,
        env: { TOVIX_MODEL: "m" },
      },
    ],
  });
  expect(view.providers).toEqual([{ ...provider, label: "p", protocol: "anthropic", models: ["m"] }]);
  expect(view.characterWorlds).toEqual({
    enabled: false,
    compatibilityProfile: "",
    minimumClientVersion: "",
  });
  expect(viewOf({ models: { source: "packaged", presets: [] } }).catalog).toBe(null);
});
