/*
 * Builds engine documents through the two public builders and reads them back as parsed JSON, or
 * as text where fingerprints are taken. `shared` stands for a server with many conversations,
 * `own` for one that serves a single conversation. Both start from the same minimal model
 * settings, so a test names only the options it is about.
 */
import { expect, test } from "vitest";
import {
  buildOpencodeConfig,
  buildSharedBaseConfig,
  configFingerprints,
  modelConfigDiagnostics,
} from "./index.ts";
import { engineConfigServices } from "./services-fixture.ts";
import type { ConversationConfigOptions, EngineConfigResult, SharedConfigOptions } from "./types.ts";

const tovixEnv = { TOVIX_MODEL: "m", TOVIX_API_KEY: "k", TOVIX_API_BASE_URL: "https://gateway" };

/**
 * A refused document has null as its content; throwing the reason here keeps that null from
 * reaching `JSON.parse`.
 */
function textOf(result: EngineConfigResult): string {
  if (!result.ok) throw new Error(result.reason);
  return result.configContent;
}
/**
 * Options are spread last, so a `tovixEnv` among them replaces the default one whole; tests that
 * add a variable must spread the old ones in again.
 */
const sharedText = (options: SharedConfigOptions = {}) =>
  textOf(buildSharedBaseConfig({ tovixEnv, ...options }, engineConfigServices));
const shared = (options: SharedConfigOptions = {}) => JSON.parse(sharedText(options));
const own = (options: ConversationConfigOptions) =>
  JSON.parse(textOf(buildOpencodeConfig({ tovixEnv, ...options }, engineConfigServices)));

test("the shared document holds everything in its fixed order, and leaves out what is empty", () => {
  const document = shared({
    mcpServers: {
      one: { command: "/node", args: ["a"], env: { KEY: "v" } },
      two: { command: "/node", args: [], env: {} },
      none: { command: "", args: [], env: {} },
    },
    pluginPaths: ["/p/b.ts", "", "/p/a.ts"],
    basePrompt: " The assistant. ",
    subagentPrompt: "The helper.",
  });
  // Key order is part of the check, because the text decides which server is used. Skills,
  // instructions and a shell were not given and so have no key.
  expect(Object.keys(document)).toEqual([
    ...[
      "$schema",
      "model",
      "provider",
      "small_model",
      "agent",
      "mcp",
      "compaction",
      "attachment",
      "snapshot",
    ],
    ...["experimental", "permission", "plugin"],
  ]);
  expect(document).toMatchObject({
    small_model: "tovix/m",
    mcp: { one: { type: "local", command: ["/node", "a"], environment: { KEY: "v" } } },
    plugin: ["/p/b.ts", "/p/a.ts"],
  });
  // Empty `args` add nothing to the command, and an empty `env` leaves out `environment`
  // altogether.
  expect(document.mcp.two).toEqual({ type: "local", command: ["/node"] });
  expect(document.mcp).not.toHaveProperty("none");
  // With no separate model set for sub-agents, they get the main one. `build` and `plan` name no
  // model of their own.
  const subAgent = { model: "tovix/m", prompt: "The helper.", steps: 60 };
  const primary = { prompt: "The assistant.", steps: 160 };
  expect(document.agent).toEqual({
    ...{ general: subAgent, explore: subAgent, build: primary, plan: primary },
    ...{ compaction: { model: "tovix/m" }, title: { model: "tovix/m" } },
  });
  // The blank path is filtered out first, which leaves an empty list and therefore no key.
  expect(shared({ basePrompt: " ", pluginPaths: [""] })).not.toHaveProperty("plugin");
  expect(shared({ basePrompt: " " }).agent.build).toEqual({ steps: 160 });
});

test("only a positive whole number replaces the limit of steps", () => {
  const steps = (TOVIX_OPENCODE_MAX_STEPS: string) =>
    shared({ tovixEnv: { ...tovixEnv, TOVIX_OPENCODE_MAX_STEPS } }).agent.build.steps;
  // `12.5` is a number but not a whole one, and `abc` becomes NaN; both fall back to 160, as do
  // zero and negative values.
  expect(["250", "0", "-3", "12.5", "abc"].map(steps)).toEqual([250, 160, 160, 160, 160]);
});

test("the shared rules ask before every change, also by tool servers, and never speak of sub-agents", () => {
  const { permission } = shared({ disallowedTools: ["WebSearch", "WebFetch"] });
  expect(permission).toMatchObject({ read: "allow", websearch: "deny", webfetch: "deny" });
  for (const tool of ["edit", "write", "bash", "external_directory", "tovix_process_jobs_job_start"])
    expect(permission[tool], tool).toBe("ask");
  expect(permission).not.toHaveProperty("task");
  // Denying the shell by name also denies the tool that starts background jobs, which could run
  // the same commands.
  expect(shared({ disallowedTools: ["Bash"] }).permission.tovix_process_jobs_job_start).toBe("deny");
  // The shared rules have no entry for `task`, so denying it appends one at the end.
  expect(Object.keys(shared({ disallowedTools: ["task"] }).permission).at(-1)).toBe("task");
});

test("an engine for one conversation alone carries that conversation's mode", () => {
  const rules = (permissionMode?: "plan" | "ask" | "full") => own({ permissionMode }).permission;
  expect(rules("plan")).toMatchObject({ read: "allow", edit: "deny", bash: "deny", task: "deny" });
  // Of several patterns that match, the engine takes the last: the general one must come first.
  expect(Object.entries(rules("full").bash)[0]).toEqual(["*", "allow"]);
  expect(rules("full").bash["rm -rf /*"]).toBe("ask");
  // Without a mode, edits are allowed except for paths that lead out through `../`; the later
  // pattern wins there.
  expect(rules().edit).toEqual({ "*": "allow", "../*": "ask" });
  expect(rules().bash["git push*"]).toBe("ask");
  expect(own({ instructionsPaths: ["", "/guide.md"] }).instructions).toEqual(["/guide.md"]);
  // A persona takes the place of the instruction files, so the two never appear together.
  const withPrompt = own({ instructionsPaths: ["/guide.md"], agentPrompt: "Persona" });
  expect(withPrompt).not.toHaveProperty("instructions");
});

test("without a model there is no document", () => {
  expect(buildSharedBaseConfig({}, engineConfigServices)).toMatchObject({
    ok: false,
    reason: "no model selected (TOVIX_MODEL missing)",
    configContent: null,
  });
});

test("fingerprints change with models, tool servers and limits only", () => {
  const print = (options: SharedConfigOptions = {}) => configFingerprints(sharedText(options));
  const before = print();
  expect(before.modelConfigFingerprint).toMatch(/^[0-9a-f]{16}$/);
  // Prompts and plug-ins do change the text of the document, but neither fingerprint.
  expect(print({ basePrompt: "Other", pluginPaths: ["/p"] })).toEqual(before);
  // Both limits reach the tool fingerprint: the first through the permissions, the second through
  // the agents' steps, here 3 instead of 160.
  for (const limits of [{ disallowedTools: ["task"] }, { engineLimits: { maxSteps: 3 } }])
    expect(print(limits).toolConfigFingerprint).not.toBe(before.toolConfigFingerprint);
  const tools = print({ mcpServers: { one: { command: "/node", args: [], env: {} } } });
  expect(tools.modelConfigFingerprint).toBe(before.modelConfigFingerprint);
  expect(tools.toolConfigFingerprint).not.toBe(before.toolConfigFingerprint);
  // The new model name also lands in the sub-agents' settings, yet the tool fingerprint must stay
  // the same.
  const models = print({ tovixEnv: { ...tovixEnv, TOVIX_MODEL: "other" } });
  expect(models.modelConfigFingerprint).not.toBe(before.modelConfigFingerprint);
  expect(models.toolConfigFingerprint).toBe(before.toolConfigFingerprint);
  expect(configFingerprints("{broken")).toEqual({ modelConfigFingerprint: "", toolConfigFingerprint: "" });
});

test("the line for the log names options, but no credentials and no values", () => {
  // `baseURL` carries a password in its value, so only its name may show; `Authorization` and
  // `apiKey` must not appear even by name.
  const options = { headers: {}, Authorization: "s", apiKey: "s", baseURL: "https://u:p@host" };
  const models = { "a/b": { options: { top_k: 1 } } };
  const audit = (model: string) =>
    modelConfigDiagnostics(JSON.stringify({ model, provider: { own: { options, models } } }));
  // Only the first slash separates the provider: `own/a/b` is model `a/b` of `own`. The option
  // names come out sorted.
  expect(audit("own/a/b")).toEqual({
    model: "own/a/b",
    provider: "own",
    providerOptions: "baseURL,headers",
    modelOptions: "top_k",
  });
  // Without a slash no provider can be told, and a dash marks each empty list.
  expect(audit("own")).toEqual({ model: "own", provider: "", providerOptions: "-", modelOptions: "-" });
  expect(modelConfigDiagnostics("{broken")).toBeNull();
});
