/*
 * Checks routing at two levels. A table runs routeTurn on small sets of made-up options and
 * compares the chosen id and reason, or the error. The later tests start the whole model service
 * on a fixture, publish service presets or save custom ones, and ask the router which model
 * answers a conversation. They also overwrite or remove the stored files in between, so the order
 * of steps within a test matters.
 */
import { mkdirSync, rmSync } from "node:fs";
import { expect, test } from "vitest";
import { canonicalModelId, legacyAliases } from "../identity.ts";
import { modelsFixture } from "../models-fixture.ts";
import { servicePreset } from "../service-fixture.ts";
import { type RouteQuestion, routeTurn } from "./route-turn.ts";
import { normalizeOption } from "./selection.ts";

/**
 * Each key serves as the option's id. What an entry leaves out is filled in by normalizeOption: no
 * rating, cost or window means null, tools count as present and vision as absent. The entry
 * "toolless" has the highest quality at no cost, so it would win the first case if the tool filter
 * let it through.
 */
const MODELS = {
  base: { routing: { quality: 0.7, cost: 5 }, limits: { contextTokens: 100 } },
  weak: { routing: { quality: 0.6, cost: 1 } },
  cheap: { routing: { quality: 0.7, cost: 2 }, limits: { contextTokens: 100 } },
  Twin: { routing: { quality: 0.7, cost: 2 } },
  best: { routing: { quality: 0.9, cost: 9 }, limits: { contextTokens: 200 } },
  seeing: { routing: { quality: 0.8, cost: 20 }, capabilities: { vision: true } },
  priceless: { routing: { quality: 0.8 } },
  unrated: {},
  toolless: { routing: { quality: 1, cost: 0 }, capabilities: { toolCall: false } },
};
const manual = (manualModelId: string) => ({ selection: { mode: "manual", manualModelId } });
/**
 * This replaces the default requirements of the table's call as a whole, so the rows that use it
 * do not ask for tools.
 */
const needs = (contextTokens: number, more = {}) => ({ requirements: { contextTokens, ...more } });

// In the first row the floor of 0.7 removes "weak" and the tool filter "toolless"; "cheap" and
// "Twin" then tie at cost 2 and the id decides. One more character makes the text complex, and
// "best" wins by quality. A need of 150 tokens rules out the two windows of 100, and 999 rules out
// all three unless maintenance of the context is allowed. Where "base" is not in the pool there is
// no floor, so "weak" may answer.
test.each<[string, Partial<RouteQuestion>, string]>([
  ["base weak Twin cheap best toolless", { text: "x".repeat(6000) }, "cheap cost_with_quality_floor"],
  ["base cheap best", { text: "x".repeat(6001) }, "best quality_priority"],
  ["base cheap best", { files: [{}, {}, {}, {}] }, "best quality_priority"],
  ["base cheap priceless", {}, "priceless quality_priority"],
  ["best base unrated", {}, "base baseline_no_ranking"],
  ["unrated cheap", {}, "cheap baseline_no_ranking"],
  ["base best seeing", { files: [{ path: "/a/B.PNG" }] }, "seeing vision_capability"],
  ["base cheap best", needs(150), "best cost_with_quality_floor"],
  ["base cheap best", needs(999), "NO_ELIGIBLE_MODEL"],
  ["base cheap best", needs(999, { allowContextMaintenance: true }), "cheap cost_with_quality_floor"],
  ["base weak best", { selection: { autoModelIds: ["weak", "gone"] } }, "weak cost_with_quality_floor"],
  ["base", { selection: { autoModelIds: ["gone"] } }, "NO_ELIGIBLE_MODEL"],
  ["base weak", manual("weak"), "weak user_selected"],
  ["base", manual("gone"), "INVALID_MODEL_SELECTION"],
  ["base toolless", manual("toolless"), "INVALID_MODEL_SELECTION"],
  ["base weak", { ...manual("base"), pinnedModelId: "weak" }, "weak inherited_turn"],
  ["", {}, "NO_MODEL_AVAILABLE"],
])("among [%s], case %#", (names, question, expected) => {
  // An empty list of names splits into one empty id, which normalizeOption refuses; the empty
  // array then drops it, and the last row really runs without options.
  const options = names
    .split(" ")
    .flatMap((id) => normalizeOption({ id, model: id, ...MODELS[id as keyof typeof MODELS] }) ?? []);
  // The row is spread last, so its fields override the defaults set before it.
  const route = routeTurn({ options, fallbackId: "base", requirements: { tools: true }, ...question });
  expect(route.error ?? `${route.model?.id} ${route.reason}`).toBe(expected);
});

test("each conversation keeps its model, also when the service renames it, and no preset gets another's settings", async () => {
  const bench = modelsFixture();
  const [pro, fast] = [servicePreset("pro", { env: { TOVIX_MODEL_RECIPES: "{}" } }), servicePreset("fast")];
  bench.writeSettings({ TOVIX_OPENCODE_API_KEY: "file-key", TOVIX_MAX_OUTPUT_TOKENS: "5", VISION_KEY: "v" });
  bench.service.publish(pro, fast, servicePreset("off", { enabled: false }));
  // A bare selection without a schemaVersion is the earlier form of the file and holds for every
  // conversation that has no choice of its own.
  bench.write("model-selection.json", manual(fast.id).selection);
  const { router, presets } = await bench.start();
  const modelOf = (sessionId: string) => router.resolveTurnModel({ sessionId }).model?.modelID;
  const { models } = router.listModelSelectionPublic();
  expect(models.map(({ modelID }) => modelID)).toEqual(["pro", "fast"]);

  // A refused choice must leave nothing behind; the next line then stores a valid one for "a"
  // alone.
  expect(router.setModelSelectionPreference(manual("gone").selection, "a").ok).toBe(false);
  router.setModelSelectionPreference(manual(canonicalModelId(pro.id, "pro")).selection, "a");
  // "constructor" is a name that plain objects inherit. It must get the default like any unknown
  // conversation, which is why the store looks only at own properties.
  expect([modelOf("a"), modelOf("b"), modelOf("constructor")]).toEqual(["pro", "fast", "fast"]);
  const { execution } = router.resolveTurnModel({ sessionId: "b" });
  if (!execution) throw new Error("No route.");
  // The comparison covers the whole environment, so the key and the output limit from the settings
  // file would fail it if they leaked into the preset's. Only VISION_KEY is expected to come over
  // from there.
  expect(execution.env).toEqual({
    ...fast.env,
    VISION_KEY: "v",
    TOVIX_OPENCODE_PROVIDER_ID: models[1]?.providerID,
  });
  const receipt = { selectionId: fast.id, modelId: "fast", providerId: "anthropic" };
  expect(router.matchesLegacyModelReceipt(receipt, execution.model)).toBe(true);
  // The same receipt marked with identity version 2 must no longer pass as a legacy one.
  expect(router.matchesLegacyModelReceipt({ ...receipt, identityVersion: 2 }, execution.model)).toBe(false);

  presets.setActivePreset(fast.id);
  // The old id now belongs to a different model, while "fast" lives on under a new id. Both the
  // conversation and the active preset have to follow the model and not the id.
  const renamed = servicePreset("fast", { id: `${fast.id}--2`, env: { TOVIX_API_KEY: "tovixgw.new.token" } });
  bench.service.publish(pro, servicePreset("other", { id: fast.id }), renamed);
  expect([modelOf("b"), presets.getActivePresetId()]).toEqual(["fast", renamed.id]);
  // An execution resolved before the rename must pick up the new token when it is refreshed.
  expect(router.refreshModelExecution(execution).env.TOVIX_API_KEY).toBe("tovixgw.new.token");
  // With "fast" out of the catalogue a refresh has to throw, since handing back the settings of
  // "pro" would change the model in the middle of a turn.
  bench.service.publish(pro);
  expect(() => router.refreshModelExecution(execution)).toThrow("MODEL_SNAPSHOT_UNAVAILABLE");
});

test("what is known of one model is not said of another", async () => {
  const bench = modelsFixture();
  // The window of 8000 tokens describes the model named in this file, "small", and must cause a
  // hint for that one only.
  bench.writeSettings({
    ...{ TOVIX_API_BASE_URL: "http://localhost:9/v1", VISION_KEY: "v" },
    ...{ TOVIX_MODEL: "small", TOVIX_CONTEXT_WINDOW_TOKENS: "8000" },
  });
  const models = await bench.start();
  expect(models.getSetupHint()?.code).toBe("MODEL_WINDOW_TOO_SMALL");
  // The custom preset shares the address of the file's model but names another one, so the small
  // window must not be held against it.
  const own = { label: "Own", model: "own", baseUrl: "http://localhost:9/v1", requestBodyOverlay: {} };
  await models.customPresets.saveCustomPresetWithProbe(own);
  expect(models.getSetupHint()).toBeNull();
  bench.service.publish(servicePreset("pro"));
  models.presets.setActivePreset(servicePreset("pro").id);
  const env = models.resolveTovixEnv();
  // The file's window must not reach "pro", whereas VISION_KEY belongs to no particular model and
  // stays.
  expect([env.TOVIX_MODEL, env.TOVIX_CONTEXT_WINDOW_TOKENS, env.VISION_KEY]).toEqual(["pro", undefined, "v"]);
});

test("a conversation whose model is gone is answered by the current one, and can go back to automatic", async () => {
  const bench = modelsFixture();
  bench.writeSettings({ TOVIX_API_BASE_URL: "http://localhost:9/v1", TOVIX_MODEL: "file" });
  const { customPresets, presets, router } = await bench.start();
  const own = { baseUrl: "http://localhost:9/v1", requestBodyOverlay: {} };
  const ids = ["a", "b"].map((label) => `custom-${label}`);
  for (const label of ["a", "b"])
    await customPresets.saveCustomPresetWithProbe({ ...own, label, model: label });
  const { selection } = manual("custom-b");
  expect(router.setModelSelectionPreference(selection, "s").ok).toBe(true);
  presets.setActivePreset("custom-a");
  const answering = () => {
    const { ok, reason, model } = router.resolveTurnModel({ sessionId: "s" });
    return [ok, reason, model?.modelID];
  };
  // The stored choice still names custom-b, but the turn is answered by the active preset, and the
  // reason tells the user so.
  expect(answering()).toEqual([true, "chosen_model_gone", "a"]);
  // A pinned model gets no such substitute: the turn is refused.
  expect(router.resolveTurnModel({ sessionId: "s", pinnedModelId: "custom-b" }).ok).toBe(false);

  for (const id of ids) customPresets.deleteCustomPreset(id);
  // With both presets deleted the result is still ok but has no model, so ok alone does not prove
  // that there is one.
  expect(answering()).toEqual([true, "chosen_model_gone", undefined]);
  expect(router.setModelSelectionPreference(selection, "s").ok).toBe(false);
  // Naming a missing model is refused, yet automatic mode must be accepted even with nothing to
  // choose from, or the conversation could not leave its lost choice.
  expect(router.setModelSelectionPreference({ mode: "auto" }, "s").ok).toBe(true);
  expect(answering()).toEqual([true, "catalog_unavailable", undefined]);
});

test("an id that one catalogue gave two meanings is never carried over", () => {
  const [one, other] = [servicePreset("a"), servicePreset("b", { id: servicePreset("a").id })];
  // The inner call sees one id with two models and marks it null; seeing the first model again
  // does not undo that. The outer call is given a catalogue without the conflict and must keep the
  // mark.
  expect(legacyAliases([one], legacyAliases([one, other, one]))).toEqual({ [one.id]: null });
});

test("a damaged file of selections keeps nobody from a model, and a refused one is not taken for empty", async () => {
  const bench = modelsFixture();
  const [pro, fast] = [servicePreset("pro"), servicePreset("fast")];
  bench.service.publish(pro, fast);
  const { router } = await bench.start();
  router.setModelSelectionPreference(manual(canonicalModelId(fast.id, "fast")).selection, "a");
  const modelOf = (sessionId: string) => router.resolveTurnModel({ sessionId }).model?.modelID;
  // Only the main file is damaged here, so the choice has to come from the backup. Once that is
  // damaged too, the selection is lost and the default "pro" answers.
  bench.write("model-selection.json", "{");
  expect(modelOf("a")).toBe("fast");
  bench.write("model-selection.json.bak", "{");
  expect(modelOf("a")).toBe("pro");
  expect(router.setModelSelectionPreference({}, "a").ok).toBe(true);

  for (const name of ["model-selection.json", "model-selection.json.bak"]) rmSync(bench.file(name));
  // A directory in the file's place makes reading fail, which differs from a missing or damaged
  // file. The files are removed first because the directory could not be created over one.
  mkdirSync(bench.file("model-selection.json"));
  expect(router.resolveTurnModel({}).error).toBe("MODEL_SELECTION_READ_FAILED");
  // A selection passed with the request is enough to route even while the store cannot be read.
  // Saving fails, as it has to read the store before it writes.
  expect(router.resolveTurnModel({ selection: {} }).ok).toBe(true);
  expect(router.setModelSelectionPreference({})).toEqual({ ok: false, error: "MODEL_SELECTION_SAVE_FAILED" });
});
