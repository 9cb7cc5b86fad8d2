/*
 * Puts one question to the same scripted model by three routes: the application's own call, the
 * connectivity check and the client used by scripts. Each route has to cope with the model's
 * peculiarity by itself or through the settings of the row.
 */
import { expect, test } from "vitest";
import { askModel } from "../../src/main/models/index.ts";
import { connectivityFinding } from "../../src/main/support/checks/model-endpoint.ts";
import { askModel as askFromScript, modelConnectionOf } from "../../src/skill-scripts/base/index.ts";
import type { GatewayOptions } from "../bench/gateway.ts";
import { gatewayFixture } from "./gateway-fixture.ts";

const NEWER_FIELD = { TOVIX_OPENCODE_BODY_OVERLAY_JSON: '{"max_completion_tokens":16384}' };

test.each<[string, GatewayOptions, Record<string, string>]>([
  ["refuses max_tokens and temperature", { refuses: ["max_tokens", "temperature"] }, {}],
  ["was found to want the newer field", { refuses: ["max_tokens", "temperature"] }, NEWER_FIELD],
  ["thinks for 3,000 tokens first", { thinksFor: 3000 }, {}],
  ["speaks the other protocol", { refuses: ["temperature"] }, { TOVIX_OPENCODE_PROTOCOL: "anthropic" }],
])(
  "the application, its diagnostics and its scripts can ask a model that %s",
  async (_name, options, settings) => {
    const { url, replyAside, requests } = await gatewayFixture(options);
    replyAside("Every Monday.");
    const env = { TOVIX_API_BASE_URL: url, TOVIX_API_KEY: "key", TOVIX_MODEL: "m", ...settings };
    const question = { system: "Be brief.", user: "When?" };
    // The row that thinks for 3,000 tokens is asked with a maxTokens of 300 and must still yield
    // the answer.
    expect(await askModel(env, { ...question, maxTokens: 300, timeoutMs: 10_000 })).toMatchObject({
      ok: true,
      texts: expect.arrayContaining(["Every Monday."]),
    });
    // A stored overlay spares the refused first attempt. This is counted before the other two
    // routes send requests of their own.
    if ("TOVIX_OPENCODE_BODY_OVERLAY_JSON" in settings) expect(requests).toHaveLength(1);
    expect(await connectivityFinding(env)).toMatchObject({ code: "DIAG_PROBE_PASSED" });
    const connection = modelConnectionOf({ ANTHROPIC_BASE_URL: url, ANTHROPIC_AUTH_TOKEN: "key", ...env });
    // A missing connection makes the left side null or undefined, which fails here.
    expect(connection && (await askFromScript(connection, question, { timeoutMs: 10_000 }))).toBe(
      "Every Monday.",
    );
  },
);
