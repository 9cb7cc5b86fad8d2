/*
 * Checks the pool by what its runners were made ready with. The tests ask for runners with the
 * lazy option and then look at their spawnOptions: the configuration text, the permission mode,
 * and the environment, which is built only when buildEnv is called. Each test starts with a new
 * data folder, a settings file that names a model, and a new pool. A test that needs other
 * services makes a pool of its own from a changed copy.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import { agentConfigDir } from "../../config/index.ts";
import { engineNeighbours } from "../provision/neighbours-fixture.ts";
import { type PoolServices, SessionRunnerPool } from "./index.ts";

const services: PoolServices = {
  ...engineNeighbours,
  buildAgentBasePersona: () => "You help.",
  buildAgentSubagentPersona: () => "You help the helper.",
  refreshRemoteConfigForSend: async () => ({ ok: true }),
};
const env = { TOVIX_API_BASE_URL: "http://127.0.0.1:1", TOVIX_API_KEY: "secret", TOVIX_MODEL: "chat-model" };

let root: string;
let pool: SessionRunnerPool;

beforeEach(() => {
  root = dataFolderForTest();
  vi.stubEnv("TOVIX_HOME", root);
  vi.stubEnv("SHELL", "");
  // Node's own executable, a file that is sure to exist wherever the tests run.
  vi.stubEnv("OPENCODE_BIN", process.execPath);
  vi.spyOn(process.stdout, "write").mockReturnValue(true);
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
  mkdirSync(agentConfigDir(), { recursive: true });
  // A conversation that brings no modelExecution gets its model from this file. Some tests empty
  // it later to take the model away.
  writeFileSync(path.join(agentConfigDir(), "settings.json"), JSON.stringify({ env }));
  pool = new SessionRunnerPool(services);
});

afterEach(() => {
  vi.restoreAllMocks();
});

const lazy = { lazy: true };
/** What the runner of a conversation was made ready with, for a model with these findings. */
function optionsFor(more: Record<string, string>, changed: Partial<PoolServices> = {}) {
  const modelExecution = { model: { providerID: "tovix", modelID: "chat-model" }, env: { ...env, ...more } };
  const extra = { modelExecution, disallowedTools: ["task", "webfetch"] };
  // A new pool for each call, so nothing is carried over from services or findings of an earlier
  // one.
  const options = new SessionRunnerPool({ ...services, ...changed }).ensure(
    "a",
    root,
    extra,
    lazy,
  ).spawnOptions;
  // The environment is built here and not by ensure. The empty defaults let a missing option show
  // up as a failed expectation instead of a parse error.
  return { env: options?.buildEnv?.() ?? {}, config: JSON.parse(options?.opencodeConfig ?? "{}") };
}

describe("without valid settings", () => {
  // A copy, because the tests change it while a pool is holding it. The shared services stay as
  // they are.
  const broken = { ...services };
  const model = (modelID: string) => ({ modelExecution: { model: { providerID: "tovix", modelID }, env } });

  test.each([
    ["persona", { buildAgentBasePersona: () => " " }, "TOVIX_BASE_PERSONA_UNAVAILABLE"],
    ["model", {}, "OPENCODE_CONFIG_INVALID:no model selected (TOVIX_MODEL missing)"],
  ])("a runner goes on with those that it had: no %s", (_case, change, error) => {
    // Replaces the pool from beforeEach, which holds the unchanged services and would not notice
    // the change.
    pool = new SessionRunnerPool(broken);
    const runner = pool.ensure("a", root, {}, lazy);
    const options = runner.spawnOptions;
    // For the model case this changes nothing, and the emptied settings file below is what takes
    // the model away. In the persona case both are missing, and the expected error shows that the
    // persona is reported first.
    Object.assign(broken, change);
    writeFileSync(path.join(agentConfigDir(), "settings.json"), "{}");
    expect(pool.ensure("a", root, {}, lazy)).toBe(runner);
    // The same object, not just an equal one: the failed renewal has not touched what the runner
    // had.
    expect(runner.spawnOptions).toBe(options);
    // With requireFreshConfig the old settings are no way out, and the error reaches the caller. A
    // conversation without a runner, as "b" below, has none to go on with either.
    expect(() => pool.ensure("a", root, {}, { lazy: true, requireFreshConfig: true })).toThrow(error);
    expect(() => pool.ensure("b", root, {}, lazy)).toThrow(error);
    // The failed attempt must not leave a runner without settings in the pool.
    expect(pool.has("b")).toBe(false);
    // The cases share this object, so the next one needs its persona back.
    Object.assign(broken, services);
  });

  test("but not for another model", () => {
    pool = new SessionRunnerPool(broken);
    const runner = pool.ensure("a", root, model("chat-model"), lazy);
    // Here the model comes with each call and the settings file stays, so the persona is the only
    // thing that goes missing.
    broken.buildAgentBasePersona = () => "";
    expect(pool.ensure("a", root, model("chat-model"), lazy)).toBe(runner);
    // Going on with the old settings would send the turn to a model that was not asked for.
    expect(() => pool.ensure("a", root, model("other"), lazy)).toThrow("TOVIX_BASE_PERSONA_UNAVAILABLE");
  });
});

describe("the engine's environment", () => {
  test("is built for a start only: each message makes the runner ready, and mostly meets an engine that runs", () => {
    // This service supplies a part of the environment, so a call to it would show that ensure had
    // built one.
    const getRuntimeEnvExtras = vi.fn(() => ({}));
    const runner = new SessionRunnerPool({ ...services, getRuntimeEnvExtras }).ensure("a", root, {}, lazy);
    expect(getRuntimeEnvExtras).not.toHaveBeenCalled();
    expect(runner.spawnOptions?.buildEnv?.().PATH).toBeTruthy();
  });

  const GUIDE_LIMIT = "TOVIX_OPENCODE_SYSTEM_PROMPT_MAX_CHARS";

  // An empty value counts as 0 and sets no limit, which leaves the 8000 of the lite grade. From
  // 3000 go 1200 for the engine's note and 9 for the base prompt "You help.", which gives 1791.
  // From 20000 the same sum leaves 18791, so the lower 8000 holds.
  test.each([
    ["", "8000"],
    // The engine's own words take the rest.
    ["3000", "1791"],
    ["20000", "8000"],
  ])("spares a weak model a guide over its limit (probed: %j)", (probed, limit) => {
    const { env, config } = optionsFor({ TOVIX_MODEL_CAPABILITY_GRADE: "lite", [GUIDE_LIMIT]: probed });
    expect(env).toMatchObject({ TOVIX_MODEL_CAPABILITY_GRADE: "lite", [GUIDE_LIMIT]: limit });
    // The disallowed tools given by optionsFor arrive in the configuration as denials.
    expect(config.permission).toMatchObject({ task: "deny", webfetch: "deny" });
  });

  test("says nothing of a grade that is switched off, also when it is the reduced one", () => {
    vi.stubEnv("TOVIX_ENABLE_CAPABILITY_GRADING", "0");
    // The error makes the full environment fail, so that the reduced one is used. The check for
    // PATH shows that an environment came out all the same.
    const failing = {
      ensureRuntimeNodeShim: () => {
        throw new Error("disk full");
      },
    };
    const { env } = optionsFor({ TOVIX_MODEL_CAPABILITY_GRADE: "lite" }, failing);
    expect(env.PATH).toBeTruthy();
    expect(env).not.toHaveProperty("TOVIX_MODEL_CAPABILITY_GRADE");
    // The guide limit goes with the grade: nothing was probed, so the lite grade would have been
    // the only reason for one.
    expect(env).not.toHaveProperty(GUIDE_LIMIT);
  });

  test.each([
    ["none", {}, undefined],
    ["the user's", { npm_config_registry: "https://mine" }, "https://mine"],
    ["the application's", { TOVIX_NPM_REGISTRY: "https://ours" }, "https://ours"],
    ["off", { TOVIX_NPM_REGISTRY: "off", npm_config_registry: "https://mine" }, undefined],
  ])("names the package registry that somebody chose: %s", (_case, chosen, expected) => {
    // Clears what the machine running the tests may have set, which would otherwise decide the
    // result.
    for (const key of ["npm_config_registry", "NPM_CONFIG_REGISTRY", "TOVIX_NPM_REGISTRY"]) {
      vi.stubEnv(key, undefined);
    }
    for (const [key, value] of Object.entries(chosen)) vi.stubEnv(key, value);
    expect(optionsFor({}).env.npm_config_registry).toBe(expected);
  });

  test("leaves room in the model's context, and a smaller budget as it is", () => {
    // 1001 * 0.85 is 850.85, rounded down to 850. A given 500 is smaller and stays, while 5000 is
    // cut to 850.
    const resolveContextBudget = vi.fn(() => ({ usableInputTokens: 1001 }));
    const window = { TOVIX_CONTEXT_WINDOW_TOKENS: "2000" };
    const budget = (given?: string) => {
      const extras: Record<string, string> = given ? { TOVIX_CONTEXT_TOKEN_BUDGET: given } : {};
      const getRuntimeEnvExtras = () => extras;
      return optionsFor(window, { resolveContextBudget, getRuntimeEnvExtras }).env.TOVIX_CONTEXT_TOKEN_BUDGET;
    };
    expect([budget(), budget("500"), budget("5000")]).toEqual(["850", "500", "850"]);
    // The window is set as text and has to arrive as a number.
    expect(resolveContextBudget).toHaveBeenCalledWith({ contextWindowTokens: 2000 });
  });
});

test("a new permission mode reaches every runner and ends only the idle engines", () => {
  const runners = ["busy", "idle", "own"].map((id) => pool.ensure(id, root, {}, lazy));
  // No engine runs in this test, so both answers are set by hand. Only "busy" counts as working.
  for (const runner of runners) {
    vi.spyOn(runner, "isAlive").mockReturnValue(true);
    vi.spyOn(runner, "isBusy").mockReturnValue(runner.sessionId === "busy");
  }
  expect(pool.applyPermissionMode("plan", (id) => id !== "own")).toEqual({ ok: true, restarted: ["idle"] });
  // The busy runner takes the new mode without being ended, the idle one has no mode left after
  // its end, and "own", which the filter leaves out, keeps "ask".
  expect(runners.map(({ spawnOptions }) => spawnOptions?.permissionMode)).toEqual(["plan", undefined, "ask"]);
  // Ending the idle engine does not take its conversation out of the pool.
  expect(pool.getSessionIds()).toEqual(["busy", "idle", "own"]);
});

test("a runner that is ended while it takes new settings is replaced, without the session that it gave up", () => {
  const runner = pool.ensure("a", root, {}, lazy);
  // Ends the session from within the call that hands over the settings, the moment at which ensure
  // would otherwise return a runner that the pool no longer holds.
  vi.spyOn(runner, "ensureProcess").mockImplementation(() => pool.terminateSession("a"));
  const fresh = pool.ensure("a", root, { resumeSessionId: "given-up" }, lazy);
  expect(fresh).not.toBe(runner);
  expect(pool.get("a")).toBe(fresh);
  // The session to resume was asked for in this very call, yet the replacement must start without
  // it.
  expect(fresh.spawnOptions).toMatchObject({ resumeSessionId: null });
});

test("a gateway that refuses its token gets the settings of now, for the same model", async () => {
  // Gives back the execution it received with only the environment replaced, so the model stays
  // the same.
  const refreshModelExecution = vi.fn((execution) => ({
    ...execution,
    env: { ...env, TOVIX_API_KEY: "renewed" },
  }));
  pool = new SessionRunnerPool({ ...services, refreshModelExecution });
  const modelExecution = { model: { providerID: "tovix", modelID: "chat-model" }, env };
  const runner = pool.ensure("a", root, { modelExecution }, lazy);
  const refresh = () =>
    runner.spawnOptions?.refreshManagedModelConfig?.({
      sessionId: "a",
      reason: "gateway_token_invalid",
      error: "",
    });
  expect(await refresh()).toEqual({ ok: true });
  // The runner is the one from before, and its options now hold the new key.
  expect(runner.spawnOptions?.opencodeConfig).toContain("renewed");
  // A failure while the new settings are applied has to come back as a result with its message. It
  // must not reject, since the refresh is awaited in the middle of a turn.
  refreshModelExecution.mockImplementation(() => {
    throw new Error("MODEL_SNAPSHOT_UNAVAILABLE");
  });
  expect(await refresh()).toEqual({ ok: false, error: "MODEL_SNAPSHOT_UNAVAILABLE" });
});
