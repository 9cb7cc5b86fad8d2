import { expect, test } from "vitest";
import type { ProductEnvironment } from "../config/index.ts";
import { type ModelConfigOptions, resolveOpencodeModelConfig } from "./index.ts";

function resolve(
  env: ProductEnvironment,
  options: ModelConfigOptions = {},
  getCurrentOrganizationId = () => "org-1",
) {
  const services = { getCurrentOrganizationId };
  return resolveOpencodeModelConfig({ TOVIX_MODEL: "m", ...env }, options, services);
}

/** Resolves a configuration that must work, and gives its document beside it. */
function document(...parameters: Parameters<typeof resolve>) {
  const result = resolve(...parameters);
  if (!result.ok) throw new Error(result.reason);
  return { ...result, ...JSON.parse(result.configContent) };
}

test("the protocol decides the adapter and the form of the address", () => {
  const cases: [env: ProductEnvironment, provider: string, baseUrl: string][] = [
    [{ TOVIX_API_BASE_URL: " https://g/v1// " }, "tovix", "https://g/v1"],
    [{ TOVIX_API_BASE_URL: "https://g/Anthropic/" }, "anthropic", "https://g/Anthropic/v1"],
    [{ TOVIX_API_BASE_URL: "https://g/anthropic/v2" }, "anthropic", "https://g/anthropic/v2"],
    [{ TOVIX_API_BASE_URL: "https://g/anthropics" }, "tovix", "https://g/anthropics"],
    [
      { TOVIX_API_BASE_URL: "https://g/anthropic/", TOVIX_OPENCODE_PROTOCOL: "OpenAI" },
      "tovix",
      "https://g/anthropic",
    ],
    [{ TOVIX_OPENCODE_PROTOCOL: "anthropic" }, "anthropic", ""],
    [{ TOVIX_API_BASE_URL: "https://a", TOVIX_OPENCODE_BASE_URL: "https://b" }, "tovix", "https://b"],
    [{ TOVIX_OPENCODE_PROVIDER_ID: " own_1 " }, "own_1", ""],
    [{ TOVIX_OPENCODE_PROVIDER_ID: "two words" }, "tovix", ""],
    // The adapter is code that the engine loads.
    [{ TOVIX_OPENCODE_PROVIDER_NPM: "stranger" }, "tovix", ""],
  ];
  for (const [env, providerID, baseUrl] of cases) {
    const result = document(env);
    const npm = result.protocol === "anthropic" ? "@ai-sdk/anthropic" : "@ai-sdk/openai-compatible";
    expect(result, JSON.stringify(env)).toMatchObject({
      baseUrl,
      model: `${providerID}/m`,
      provider: { [providerID]: { npm } },
    });
  }
});

test("the key goes out in both forms, with the organization only beside a key", () => {
  const options = (...parameters: Parameters<typeof resolve>) =>
    document(...parameters).provider.tovix.options;
  expect(options({ TOVIX_API_KEY: "k" })).toEqual({
    includeUsage: false,
    apiKey: "k",
    headers: { Authorization: "Bearer k", "x-tovix-organization-id": "org-1" },
  });
  const noAccount = () => {
    throw new Error("no account");
  };
  expect(options({ TOVIX_API_KEY: "k" }, {}, noAccount).headers).toEqual({ Authorization: "Bearer k" });
  expect(options({})).toEqual({ includeUsage: false });
});

test("models are declared with what is known of them", () => {
  const { provider, diagnostics } = document(
    {
      TOVIX_MODEL: " deepseek-v4-pro[1m]",
      TOVIX_CONTEXT_WINDOW_TOKENS: "131072.9",
      TOVIX_OPENCODE_BODY_OVERLAY_JSON: '{"top_k":1}',
      TOVIX_MODEL_HAIKU: "small",
    },
    {
      modelPool: ["deepseek-v4-pro", "", "other"],
      modelProfile: { capabilities: { vision: false, filePartMimes: ["application/pdf"] } },
    },
  );
  expect(provider.tovix.models).toEqual({
    "deepseek-v4-pro": {
      options: { top_k: 1 },
      limit: { context: 131072, output: 0 },
      tool_call: true,
      modalities: { input: ["text", "pdf"], output: ["text"] },
    },
    other: { options: { top_k: 1 } },
  });
  expect(diagnostics).toMatchObject({
    forcedModel: "deepseek-v4-pro",
    subagentModel: "deepseek-v4-pro",
    ignoredTierModels: { haiku: "small" },
  });
  const id = "deepseek-v4-pro[1m]";
  expect(document({ TOVIX_MODEL: id, TOVIX_OPENCODE_PROTOCOL: "anthropic" }).model).toBe(`anthropic/${id}`);
});

test("models with a connection of their own join only as what they claim to be", () => {
  const env = { TOVIX_MODEL: "x", TOVIX_OPENCODE_PROVIDER_ID: "own", TOVIX_API_KEY: "own-key" };
  const { provider } = document(
    {},
    {
      modelPool: [
        { providerID: "own", modelID: "x", env },
        { providerID: "own", modelID: "y", env },
        { providerID: "else", modelID: "x", env },
        { providerID: "tovix", modelID: "x", env: { TOVIX_MODEL: "x" } },
        { providerID: "own", modelID: "x" },
      ],
    },
  );
  expect(Object.keys(provider)).toEqual(["tovix", "own"]);
  expect(provider.own).toMatchObject({ options: { apiKey: "own-key" }, models: { x: {} } });
  expect(Object.keys(provider.tovix.models)).toEqual(["m"]);
});

test("settings that cannot work are refused with their reason", () => {
  const overlay = (text: string) => ({ TOVIX_OPENCODE_BODY_OVERLAY_JSON: text, TOVIX_API_BASE_URL: "/llm" });
  const cases: [env: ProductEnvironment, reason: string, baseUrl: string][] = [
    [{ ...overlay("{"), TOVIX_MODEL: " " }, "no model selected (TOVIX_MODEL missing)", ""],
    [overlay("{"), "TOVIX_OPENCODE_BODY_OVERLAY_JSON is not valid JSON", "/llm"],
    [overlay("[1]"), "TOVIX_OPENCODE_BODY_OVERLAY_JSON must be a JSON object", "/llm"],
    [
      overlay(" "),
      "gateway base URL is a relative managed path (/llm); Tovix runtime needs an absolute URL",
      "/llm",
    ],
  ];
  for (const [env, reason, baseUrl] of cases) {
    const nothing = { model: null, tiers: null, configContent: null };
    expect(resolve(env)).toEqual({
      ok: false,
      reason,
      baseUrl,
      ...nothing,
      diagnostics: { modelRoute: expect.any(Object) },
    });
  }
});
