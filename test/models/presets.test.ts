/*
 * Checks the model settings from the outside: what a save accepts, where keys are stored and sent,
 * and which connection reaches the engine. `modelsFixture` holds the files, the key store and the
 * service, and a further `start` on the same bench shows what survived on disk. Saved presets, the
 * user's gateway, the service and the settings file compete for the connection, which tests read
 * back through `resolveTovixEnv` or `resolveTurnModel`. Scripted gateways record their requests,
 * so a test can also prove that a host was not asked.
 */
import { readdirSync, statSync } from "node:fs";
import { describe, expect, test } from "vitest";
import { createModels } from "../../src/main/models/models.ts";
import { modelsFixture } from "../../src/main/models/models-fixture.ts";
import { connectionOf } from "../../src/main/models/product-environment.ts";
import { resolveOpencodeModelConfig } from "../../src/main/models/provider-config.ts";
import { servicePreset } from "../../src/main/models/service-fixture.ts";
import type { Step } from "../bench/gateway.ts";
import { gatewayFixture } from "./gateway-fixture.ts";

const FILE = "model-settings.json";
const KEY = "own-key-123456";
const OVERLAY = "TOVIX_OPENCODE_BODY_OVERLAY_JSON";
/** With an overlay of the user's, a save asks no endpoint. */
const unprobed = {
  label: "Mine",
  model: "mine",
  baseUrl: "https://own.example/v1",
  apiKey: KEY,
  requestBodyOverlay: { a: 1 },
};

describe.each(["openai", "anthropic"])("a save for the protocol %s", (protocol) => {
  test("says which of address, key and model name is wrong, and stores only what may be right", async () => {
    const { keyStore, start } = modelsFixture();
    const { presets, customPresets } = await start();
    // How to keep a key is a question for one that works.
    keyStore.locked = true;
    const { url } = await gatewayFixture({ key: KEY, model: "m" });
    const elsewhere = await gatewayFixture();
    // Starts a further gateway that gives these steps to whatever the probe asks.
    const answering = async (...steps: Step[]) => (await gatewayFixture({ probe: () => steps })).url;
    const save = (more: object) =>
      customPresets.saveCustomPresetWithProbe({
        label: "A",
        model: "m",
        baseUrl: url,
        apiKey: KEY,
        protocol,
        ...more,
      });
    const moved = { status: 307, message: "", headers: { location: `${elsewhere.url}/messages` } };
    // Each entry spoils a save that would otherwise pass, so the code can be laid to that one
    // fault. The key store is locked meanwhile: a refusal that comes back as a code, not as a
    // rejection, shows that the check runs before the key is protected.
    const cases: [object, string][] = [
      [{ baseUrl: `${url}/models` }, "MODEL_ADDRESS_WRONG"],
      [{ baseUrl: url.replace("http:", "https:") }, "MODEL_ADDRESS_WRONG"],
      [{ baseUrl: await answering(moved) }, "MODEL_ADDRESS_WRONG"],
      [{ apiKey: "another-key" }, "MODEL_KEY_REFUSED"],
      [
        { baseUrl: await answering({ status: 400, message: `API key ${KEY} not valid.` }) },
        "MODEL_KEY_REFUSED",
      ],
      [{ model: "other" }, "MODEL_NAME_UNKNOWN"],
      [{ baseUrl: await answering({ status: 400, message: "Model Not Exist" }) }, "MODEL_NAME_UNKNOWN"],
      [{ baseUrl: url.replace("//", "//user:pw@") }, "INVALID_BASE_URL"],
      [{ baseUrl: "nonsense" }, "INVALID_BASE_URL"],
      [{ baseUrl: "https://own.example", apiKey: "" }, "INVALID_API_KEY"],
      [{ apiKey: "with\ttab-inside" }, "INVALID_API_KEY"],
      [{ label: " " }, "INVALID_LABEL"],
      [{ modelOpus: "a b" }, "INVALID_MODEL_OPUS"],
    ];
    for (const [wrong, error] of cases) {
      const answer = await save(wrong);
      expect(answer, JSON.stringify(wrong)).toMatchObject({ ok: false, error });
      // One of the gateways quotes the key in its message, and that text must not come back in the
      // answer.
      expect(JSON.stringify(answer)).not.toContain(KEY);
    }
    expect(presets.listPresetsPublic().presets).toEqual([]);
    // One case redirects to this gateway. No request here means that the probe did not follow, and
    // so did not carry the key along.
    expect(elsewhere.requests).toEqual([]);

    // The same save without a fault gets as far as the locked store and is rejected there.
    await expect(save({})).rejects.toThrow("unavailable");
    keyStore.locked = false;
    expect(await save({})).not.toHaveProperty("probeDeferred");
    const busy = await answering({ status: 429, message: "Later." });
    // A 429 says nothing against address, key or name, so the preset is stored with a warning. The
    // label A already gave the id `custom-a`, so this one becomes `custom-a-2`.
    expect(await save({ baseUrl: busy })).toMatchObject({
      activePresetId: "custom-a-2",
      probeWarning: "RATE_LIMITED",
    });
    // Once stopped, the gateway cannot be reached. That may pass, so the preset is stored all the
    // same and its probe is put off.
    await elsewhere.stop();
    expect(await save({ baseUrl: elsewhere.url })).toMatchObject({
      probeDeferred: true,
      probeWarning: "MODEL_ADDRESS_UNREACHABLE",
    });
  });
});

test("a locked key store loses no key, takes no new one, and serves the next send once it is open", async () => {
  const bench = modelsFixture();
  await (await bench.start()).customPresets.saveCustomPresetWithProbe(unprobed);
  expect(bench.read(FILE)).not.toContain(KEY);
  // The mask drops the file type and leaves the permissions: only the owner may read and write.
  // Windows has no such bits.
  if (process.platform !== "win32") expect(statSync(bench.file(FILE)).mode & 0o777).toBe(0o600);

  bench.keyStore.locked = true;
  const models = await bench.start();
  const { presets, customPresets } = models;
  presets.setActivePreset("custom-mine");
  // A blank key in an edit means that the stored one stays. It cannot be opened now, so the preset
  // reports it as locked and not as set, and the rename must not drop its record.
  const renamed = { ...unprobed, label: "Renamed", apiKey: "" };
  expect(await customPresets.updateCustomPresetWithProbe("custom-mine", renamed)).toMatchObject({
    preset: { label: "Renamed", apiKeySet: false, apiKeyLocked: true },
  });
  // The refused save has to leave the file exactly as it was, not half written.
  const before = bench.read(FILE);
  await expect(customPresets.saveCustomPresetWithProbe(unprobed)).rejects.toThrow("unavailable");
  expect(bench.read(FILE)).toBe(before);
  expect(models.getSetupHint()).toEqual({ code: "API_KEY_LOCKED" });

  bench.keyStore.locked = false;
  // No new start is needed: resolving the turn opens the key again. It also shows that the rename
  // under lock kept the record.
  expect((await models.resolveTurnModel({})).execution?.env.TOVIX_API_KEY).toBe(KEY);
});

test("a file of an earlier release is mended, and its keys are protected as soon as they can be", async () => {
  const bench = modelsFixture();
  const entry = { model: "m", baseUrl: "https://own.example/anthropic" };
  // Five kinds of entry: an id without the prefix and a key in the clear, a key in mere base64, an
  // id used twice, no id at all, and null.
  const customPresets = [
    { ...entry, id: "my-model", label: "GPT 4o (fast)", apiKey: KEY, later: true },
    { ...entry, id: "custom-a", label: "a", apiKeyProtected: { encrypted: false, data: btoa("second-key") } },
    { ...entry, id: "custom-a", label: "a" },
    { ...entry, label: "我的!" },
    null,
  ];
  bench.write(FILE, { activePresetId: "my-model", customPresets });
  bench.keyStore.locked = true;
  const { presets, activePresetId } = (await bench.start()).presets.listPresetsPublic();
  // The foreign id is rebuilt from the label, so "GPT 4o (fast)" gives `custom-gpt-4o-fast`. The
  // repeated `custom-a` gets `-2`, the entry without an id takes its label, and null is dropped.
  expect(presets.map(({ id }) => id)).toEqual([
    "custom-gpt-4o-fast",
    "custom-a",
    "custom-a-2",
    "custom-我的",
  ]);
  // The active id has to follow its entry to the new name, or the user's choice would be lost.
  expect(activePresetId).toBe("custom-gpt-4o-fast");

  bench.keyStore.locked = false;
  await bench.start();
  // The backup counts too: a key left in the clear there would undo the protection of the main
  // file. The second key was stored as base64, so it is found by its flag and not by its text.
  for (const name of [FILE, `${FILE}.bak`])
    expect(bench.read(name)).not.toMatch(/own-key|"encrypted": false/);
  // A field that this code does not know survives the rewriting.
  expect(bench.read(FILE)).toContain('"later": true');
  const models = await bench.start();
  // The entry names no protocol; `anthropic` comes from the end of its address.
  expect(models.resolveTovixEnv()).toMatchObject({
    TOVIX_API_KEY: KEY,
    TOVIX_OPENCODE_PROTOCOL: "anthropic",
  });
  expect(models.presets.listPresetsPublic().presets[1]?.apiKeySet).toBe(true);
});

test("a damaged file is kept beside the new one", async () => {
  const bench = modelsFixture();
  bench.write(FILE, '{"customPresets": [');
  await (await bench.start()).customPresets.saveCustomPresetWithProbe(unprobed);
  // Exactly one copy is expected, with the cut-off text unchanged, so the save may start a new
  // file without destroying what the user had.
  const copies = readdirSync(bench.file("")).filter((name) => name.includes(".corrupt-"));
  expect(copies.map(bench.read)).toEqual(['{"customPresets": [']);
});

test("a key goes to no host but its own, whatever the lower layers carry", async () => {
  const bench = modelsFixture();
  const models = await bench.start();
  // Reads the environment anew at each call, so every change below shows at once.
  const connection = () => connectionOf(models.resolveTovixEnv());
  expect(models.getSetupHint()?.code).toBe("NO_MODEL");
  const ofFile = { baseUrl: "https://file.example", apiKey: "file-key", model: "file" };
  bench.writeSettings({
    TOVIX_OPENCODE_BASE_URL: ofFile.baseUrl,
    ANTHROPIC_API_KEY: ofFile.apiKey,
    TOVIX_OPENCODE_MODEL: ofFile.model,
  });
  // Without a catalogue from the service the turn still goes out, on the connection of the
  // settings file.
  expect(await models.resolveTurnModel({})).toMatchObject({ ok: true, reason: "catalog_unavailable" });
  expect([connection(), models.getSetupHint()]).toEqual([ofFile, null]);

  bench.service.publish(servicePreset("pro"));
  // Address, key and model change together. A mix, such as the service's address with the file's
  // key, would send a key to a foreign host.
  expect(connection()).toEqual({
    baseUrl: "https://service.example/llm/v1",
    apiKey: "tovixgw.payload.signature",
    model: "pro",
  });

  // The service's environment now carries a key and a provider name of its own. The user's model
  // must take neither, while the unrelated `VISION_KEY` still passes through, as the last check
  // shows.
  bench.service.env = { TOVIX_OPENCODE_API_KEY: "tovixgw.a.b", TOVIX_GATEWAY_PROVIDER: "x", VISION_KEY: "v" };
  await models.customPresets.saveCustomPresetWithProbe(unprobed);
  expect(connection()).toEqual({ baseUrl: unprobed.baseUrl, apiKey: KEY, model: "mine" });
  // A loopback address may go without a key. The key must then be empty, although the file, the
  // service and the preset saved before could each fill the gap.
  const local = { ...unprobed, baseUrl: "http://localhost:9/v1", apiKey: "" };
  await models.customPresets.saveCustomPresetWithProbe(local);
  expect(connection()).toEqual({ baseUrl: local.baseUrl, apiKey: "", model: "mine" });
  expect(models.presets.getActiveModelConnectionStatus()).toMatchObject({ ok: true, source: "loopback" });
  expect(models.resolveTovixEnv()).toMatchObject({ VISION_KEY: "v" });
});

test("while the service's models are away, nothing goes to the user's own provider unasked", async () => {
  const bench = modelsFixture();
  const pro = servicePreset("pro");
  bench.service.publish(pro);
  const first = await bench.start();
  await first.customPresets.saveCustomPresetWithProbe(unprobed);
  // Restoring the default picks the service's preset and leaves the user's own stored, as the
  // count of 1 tells.
  expect(first.presets.diagnoseAndRestoreDefaultModel()).toMatchObject({
    activePresetId: pro.id,
    diagnostics: { wasCustomPreset: true, previousPresetId: "custom-mine", customPresetCount: 1 },
  });

  // The catalogue goes away while its preset is the chosen one; the selection still lists it,
  // marked as stale.
  bench.service.state = { status: "stale", catalog: null };
  expect(first.router.listModelSelectionPublic()).toMatchObject({
    catalogStatus: "stale",
    models: [{ modelID: "pro" }],
  });
  const models = await bench.start();
  // `custom-mine` is stored and would work, but the user chose a service model, so the turn is
  // refused instead of being sent there.
  expect(await models.resolveTurnModel({})).toMatchObject({ error: "MODEL_CATALOG_STALE" });
  bench.service.state = { status: "unavailable", catalog: null };
  expect(models.presets.getActiveModelConnectionStatus()).toMatchObject({
    error: "SERVICE_MODEL_CONFIG_UNAVAILABLE",
  });
  expect(models.getSetupHint()).toEqual({ code: "NO_MODEL_CHOSEN" });

  bench.service.publish(pro);
  models.presets.setActivePreset("custom-mine");
  // Deleting the active preset falls back to the service's, the only one left.
  expect(models.customPresets.deleteCustomPreset("custom-mine")).toMatchObject({
    activePresetId: pro.id,
    presets: [{}],
  });
});

test("the user's gateway serves only service presets that bring no connection", async () => {
  const { service, start } = modelsFixture();
  // `bare` names only a model and needs an address and key from elsewhere; `managed` brings its
  // own.
  const [bare, managed] = [{ ...servicePreset("bare"), env: { TOVIX_MODEL: "bare" } }, servicePreset("pro")];
  service.publish(bare, managed);
  const { presets } = await start();
  await presets.setApiGateway({ mode: "custom", baseUrl: "https://own.example/old", apiKey: KEY });
  // This call has no key. Case and trailing slashes do not make another host, so the stored key
  // stays. The hint shows its first three and last four characters: `own-key-123456` becomes
  // `own****3456`.
  expect(
    await presets.setApiGateway({ mode: "custom", baseUrl: "https://OWN.example/anthropic//" }),
  ).toMatchObject({
    apiGateway: { protocol: "anthropic", apiKeyHint: "own****3456" },
  });
  expect(connectionOf(presets.resolveTovixEnv())).toEqual({
    baseUrl: "https://own.example/anthropic",
    apiKey: KEY,
    model: "bare",
  });
  presets.setActivePreset(managed.id);
  // The chosen preset has its own connection, so the user's gateway is out of play and none of its
  // key is reported.
  expect(presets.listPresetsPublic().apiGateway).toMatchObject({ mode: "builtin", apiKeySet: false });
});

test("an edit with a blank key field takes the stored key to no other host", async () => {
  const { presets, customPresets } = await modelsFixture().start();
  const [own, other] = [await gatewayFixture(), await gatewayFixture()];
  // The key defaults to blank, as when the user leaves the field untouched.
  const edit = (baseUrl: string, apiKey = "") =>
    customPresets.updateCustomPresetWithProbe("custom-mine", { label: "Mine", model: "m", baseUrl, apiKey });
  await customPresets.saveCustomPresetWithProbe({ ...unprobed, baseUrl: own.url });
  await presets.setApiGateway({ mode: "custom", baseUrl: own.url, apiKey: KEY });

  const refusal = { ok: false, error: "API_KEY_OF_OTHER_HOST" };
  // The second address differs only in its scheme, and that too counts as another host for the
  // stored key.
  for (const baseUrl of [other.url, own.url.replace("http:", "https:")]) {
    expect(await edit(baseUrl)).toEqual(refusal);
    expect(await presets.setApiGateway({ mode: "custom", baseUrl })).toEqual(refusal);
  }
  // With a key of its own the new host is accepted, and the probe must carry that key and not the
  // old one.
  expect(await edit(other.url, "other-key-123456")).toMatchObject({ ok: true });
  expect(JSON.stringify(other.requests)).not.toContain(KEY);
});

test("a message to the user's own model does not wait for the service's stored configuration", async () => {
  const { service, keyStore, start } = modelsFixture();
  await (await start()).customPresets.saveCustomPresetWithProbe(unprobed);
  // This read never settles, so a turn that waited for it would hang until the test's time limit.
  service.whenCacheRead = () => new Promise(() => undefined);
  const route = await createModels({ secrets: keyStore.secrets, remote: service }).resolveTurnModel({});
  expect(connectionOf(route.execution?.env ?? {})).toMatchObject({ model: "mine", apiKey: KEY });
});

test("the service has the last word on each provider of the catalogue", async () => {
  const { service, start } = modelsFixture();
  const provider = { label: "L", baseUrl: "https://x.example", protocol: "openai", models: ["m"] } as const;
  // The service names `deepseek`, which the list already has, and `more`, which it has not. The
  // first is replaced in its place at index 1, the second goes to the end: 12 entries and 1 new
  // one make 13.
  service.getRemoteProviderCatalogSync = () => ["more", "deepseek"].map((id) => ({ ...provider, id }));
  const { catalog } = (await start()).presets.listPresetsPublic();
  expect(catalog).toHaveLength(13);
  expect([catalog[1], catalog[12]]).toMatchObject([{ id: "deepseek", label: "L" }, { id: "more" }]);
});

test("an address is put right: the scheme, a colon of another alphabet, the version, the operation", async () => {
  const { customPresets } = await modelsFixture().start();
  const { url } = await gatewayFixture();
  const root = url.replace("/v1", "");
  // The first lacks scheme and version, the second has a full-width colon and no version, the
  // third ends in an operation and a slash. All must be stored as `url`, which ends in `/v1`.
  for (const typed of [
    root.slice("http://".length),
    root.replace("://", "：//"),
    `${url}/chat/completions/`,
  ]) {
    const saved = await customPresets.saveCustomPresetWithProbe({ label: "A", model: "m", baseUrl: typed });
    expect(saved, typed).toMatchObject({ ok: true, preset: { baseUrl: url } });
  }
});

// Each row gives a model name, the gateway's behaviour and whether pictures count as seen. Slow
// thinking or a refused `temperature` must not be taken for blindness, and a wrong guess such as
// "A cat?" must not be taken for sight. In the last row the gateway refuses pictures and the
// answer is still true: for that name the probe does not decide.
test.each<[string, Parameters<typeof gatewayFixture>[0], boolean]>([
  ["unknown", {}, true],
  ["unknown", { thinksFor: 3000, refuses: ["temperature"] }, true],
  ["unknown", { refuses: ["pictures"] }, false],
  ["unknown", { probe: ({ userText }) => (userText.includes("picture") ? "A cat?" : undefined) }, false],
  ["openai/GPT-6.1-terra", { refuses: ["pictures"] }, true],
])(
  "whether the model %s sees pictures is one fact for page, turn and engine (%#)",
  async (model, options, sees) => {
    for (const protocol of ["openai", "anthropic"]) {
      const models = await modelsFixture().start();
      const { url } = await gatewayFixture(options);
      const saved = await models.customPresets.saveCustomPresetWithProbe({
        label: "A",
        model,
        baseUrl: url,
        protocol,
      });
      expect(saved).toMatchObject({ preset: { capabilities: { vision: sees } } });
      const { execution } = await models.resolveTurnModel({});
      // The turn's profile and the active preset must agree with what the save reported; otherwise
      // the page could offer pictures that the engine leaves out.
      expect([execution?.model.capabilities?.vision, models.activePresetSupportsVision()]).toEqual([
        sees,
        sees,
      ]);
      const config = resolveOpencodeModelConfig(
        execution?.env ?? {},
        { ...(execution && { modelProfile: execution.model }) },
        { getCurrentOrganizationId: () => "" },
      );
      // The engine's configuration names `image` only for a model that sees.
      expect(config.configContent?.includes('"image"')).toBe(sees);
    }
  },
);

test("a small window of the user's own model reaches the engine, which keeps a share of it for the answer", async () => {
  const { customPresets, presets } = await modelsFixture().start();
  const save = (contextWindow: string) =>
    customPresets.saveCustomPresetWithProbe({ ...unprobed, contextWindow });
  expect(await save("much")).toMatchObject({ ok: false, error: "INVALID_CONTEXT_WINDOW" });
  // The comma is accepted as a separator of thousands.
  expect(await save("32,768")).toMatchObject({ ok: true, preset: { contextWindowTokens: 32_768 } });
  const services = { getCurrentOrganizationId: () => "" };
  const { configContent } = resolveOpencodeModelConfig(presets.resolveTovixEnv(), {}, services);
  // A quarter of the window is kept for the answer here: 32768 / 4 = 8192.
  expect(configContent).toContain('"limit":{"context":32768,"output":8192}');
});

test("a model whose window is too small is told of before the first message", async () => {
  const models = await modelsFixture().start();
  // `8k` is a valid entry, so the save passes and only the hint warns.
  await models.customPresets.saveCustomPresetWithProbe({ ...unprobed, contextWindow: "8k" });
  expect(models.getSetupHint()).toEqual({ code: "MODEL_WINDOW_TOO_SMALL" });
});

test("a key is kept in the clear only when the user says so, and is blanked in what leaves the machine", async () => {
  const bench = modelsFixture();
  const { customPresets } = await bench.start();
  bench.keyStore.locked = true;
  await expect(customPresets.saveCustomPresetWithProbe(unprobed)).rejects.toThrow("unavailable");
  await customPresets.saveCustomPresetWithProbe({ ...unprobed, withoutEncryption: true });
  // The store is still locked at this start, so the key can only come from the file, where the
  // user allowed it in the clear.
  const again = await bench.start();
  expect(again.resolveTovixEnv().TOVIX_API_KEY).toBe(KEY);
  // What is to be blanked is looked up in this list, so a key that was never encrypted must be in
  // it too.
  expect(again.openedKeys()).toContain(KEY);
});

test("an edit probes only a changed connection, and a repair keeps the user's overlay", async () => {
  const models = await modelsFixture().start();
  const { customPresets } = models;
  const { url, requests } = await gatewayFixture({ key: KEY });
  await customPresets.saveCustomPresetWithProbe({ ...unprobed, baseUrl: url });
  // The user's overlay spared the endpoint, so the preset is still unprobed when the repair
  // begins.
  expect(requests).toEqual([]);
  const repair = () => customPresets.repairCustomPresetCompatibilityProfiles();
  // Both repairs run at once and report the same change. The count compared at the end shows that
  // they shared a single probe.
  expect(await Promise.all([repair(), repair()])).toMatchObject([{ changedCount: 1 }, { changedCount: 1 }]);
  // `splice(0)` empties the record and returns what was in it, so this is the cost of one probe
  // and later counts start from zero.
  const oneProbe = requests.splice(0).length;
  expect(models.resolveTovixEnv()).toMatchObject({
    [OVERLAY]: '{"a":1}',
    TOVIX_MODEL_CAPABILITY_GRADE: "full",
  });

  // Only the label differs, and neither key nor overlay is given. The connection is the same, so
  // nothing is asked and the overlay stays, even after another repair.
  const edit = { label: "Other", model: "mine", baseUrl: url };
  await customPresets.updateCustomPresetWithProbe("custom-mine", edit);
  await repair();
  expect([requests, models.resolveTovixEnv()[OVERLAY]]).toEqual([[], '{"a":1}']);
  // The model's name is part of the connection. A new name is probed at once, and the overlay made
  // for the old one is dropped.
  await customPresets.updateCustomPresetWithProbe("custom-mine", { ...edit, model: "other" });
  expect([requests.length, models.resolveTovixEnv()[OVERLAY]]).toEqual([oneProbe, undefined]);
});

test("where nothing but pictures is in doubt, a repair asks about them alone", async () => {
  const { customPresets } = await modelsFixture().start();
  const { url, requests } = await gatewayFixture({
    // A 503 is neither a yes nor a no, so the save leaves the question of pictures open while the
    // rest is settled.
    probe: ({ userText }) =>
      userText.includes("picture") ? [{ status: 503, message: "No channel for pictures." }] : undefined,
  });
  await customPresets.saveCustomPresetWithProbe({ label: "A", model: "m", baseUrl: url });
  // Emptied in place, because the gateway goes on writing to this same array.
  requests.length = 0;
  // The gateway still answers 503, so the repair learns nothing and changes nothing.
  expect(await customPresets.repairCustomPresetCompatibilityProfiles()).toMatchObject({ changedCount: 0 });
  expect(requests.map(({ userText }) => userText)).toEqual([expect.stringContaining("picture")]);
});

test("a repair's result is dropped when the connection changed meanwhile", async () => {
  const models = await modelsFixture().start();
  // `unprobed` brings an overlay and its own key, so this edit moves the preset to another address
  // without a probe.
  const change = () => models.customPresets.updateCustomPresetWithProbe("custom-mine", unprobed);
  const { url } = await gatewayFixture({
    // The edit starts when the probe's question arrives, and the answer waits until it is done.
    // The result then belongs to an address that the preset no longer has.
    probe: ({ userText }) => (userText === "Say OK." ? [{ until: change() }, { text: "OK" }] : undefined),
  });
  await models.customPresets.saveCustomPresetWithProbe({ ...unprobed, baseUrl: url });
  expect(await models.customPresets.repairCustomPresetCompatibilityProfiles()).toMatchObject({
    repairedCount: 0,
  });
  // Storing the late result must not bring the old address back either.
  expect(models.resolveTovixEnv().TOVIX_API_BASE_URL).toBe(unprobed.baseUrl);
});

test("a failed turn has the model probed again, once in ten minutes", async () => {
  const models = await modelsFixture().start();
  let thinks = false;
  const { url } = await gatewayFixture({
    // Once `thinks` is set, the model sends thoughts and no text unless the request carries
    // `chat_template_kwargs`. That is the fault the repair has to find a way round.
    probe: ({ body }) => (thinks && !body.chat_template_kwargs ? [{ thinking: "Hm." }] : undefined),
  });
  await models.customPresets.saveCustomPresetWithProbe({ label: "A", model: "m", baseUrl: url });
  // The time is passed in, so minutes go by without waiting: minute 11 is 660000 ms.
  const healAt = (minute: number, code = "RESPONSE_ERROR") =>
    models.attemptModelSelfHeal({ code, now: minute * 60_000 });
  // A code that a probe cannot mend is turned away without starting the cooldown; the next call,
  // in the same minute, is still attempted.
  expect(await healAt(0, "MODEL_OVERLOADED")).toEqual({ attempted: false, reason: "code_not_healable" });
  // An attempt that finds nothing to mend does start the cooldown: minute 5 falls within the ten,
  // minute 11 is past them.
  expect(await healAt(0)).toEqual({ attempted: true, healed: false, errors: [] });
  thinks = true;
  expect(await healAt(5)).toEqual({ attempted: false, reason: "cooldown" });
  expect(await healAt(11)).toMatchObject({ healed: true });
  // The repair is kept in the overlay, so the next turn already sends it.
  expect((await models.resolveTurnModel({})).execution?.env[OVERLAY]).toContain("enable_thinking");
});
