/*
 * Drives the model channels by name, as a page would, without a shell. `open` collects the
 * registered handlers in a map, takes the models from the shared fixture and gives them a small
 * fake engine that the tests steer. The first test holds back the service's refresh and then the
 * model's probe, and checks that lists still answer and that runners end only after the probe. The
 * second checks the codes of refused calls.
 */
import { expect, test, vi } from "vitest";
import { type ModelChannelContext, registerModelChannels } from "../../src/main/channels/models.ts";
import { modelsFixture } from "../../src/main/models/models-fixture.ts";
import { servicePreset } from "../../src/main/models/service-fixture.ts";
import { gatewayFixture } from "./gateway-fixture.ts";

async function open() {
  const bench = modelsFixture();
  const models = await bench.start();
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  // `Map.set` takes the same two arguments as a registration, name and handler, so the bound
  // method serves as `handle`.
  const channels = { handle: handlers.set.bind(handlers), push: vi.fn() };
  const engine = {
    refreshRemoteConfigForSend: vi.fn(async () => ({ ok: true })),
    withRunnerChange: (change: () => unknown) => change(),
    buildLiveEngineEnvPatch: () => ({}),
    terminateIdleRunners: vi.fn(),
  };
  const sessions = { activeSessionId: null, findById: () => null };
  const context = { shell: { channels }, engine, sessions, models, warmUpEngine: () => undefined };
  registerModelChannels(context as unknown as ModelChannelContext);
  const call = (channel: string, argument?: unknown) => handlers.get(channel)?.(argument);
  return { ...bench, models, channels, engine, call };
}

test("the list waits for neither service nor probe, and ends runners only when their settings changed", async () => {
  const { call, engine, channels, service, models } = await open();
  let answerProbe: () => void = () => undefined;
  const until = new Promise<void>((resolve) => {
    answerProbe = resolve;
  });
  const { url, requests } = await gatewayFixture({
    probe: ({ body }) => (body.tools ? undefined : [{ until }, { text: "PONG" }]),
  });
  // The overlay keeps this save from probing. A probe here would wait for `answerProbe`, and the
  // awaited save would hang.
  await call("models:save-custom", { label: "A", model: "m", baseUrl: url, requestBodyOverlay: {} });
  // This refresh never settles, so the list can only answer from what is already saved.
  engine.refreshRemoteConfigForSend.mockReturnValueOnce(new Promise(() => undefined));
  expect(await call("models:list")).toMatchObject({ ok: true, activePresetId: "custom-a" });

  engine.refreshRemoteConfigForSend.mockImplementationOnce(async () => {
    service.publish(servicePreset("pro"));
    return { ok: true };
  });
  await call("models:list");
  await expect.poll(() => requests.length).toBe(1);
  expect(channels.push).toHaveBeenCalledWith(
    "models:changed",
    expect.objectContaining({ managedByService: true }),
  );
  // The probe is open and its result unknown, so no runner may be ended yet.
  expect(engine.terminateIdleRunners).not.toHaveBeenCalled();

  answerProbe();
  await expect.poll(() => engine.terminateIdleRunners.mock.calls.length).toBeGreaterThan(0);
  expect(models.resolveTovixEnv().TOVIX_MODEL_CAPABILITY_GRADE).toBe("full");
});

test("refusals say what is wrong", async () => {
  const { call, keyStore } = await open();
  keyStore.locked = true;
  const model = {
    label: "A",
    model: "m",
    baseUrl: "http://127.0.0.1:9",
    apiKey: "12345678",
    requestBodyOverlay: { a: 1 },
  };
  expect(await call("models:save-custom", model)).toEqual({
    ok: false,
    error: "KEY_STORE_UNAVAILABLE",
  });
  // `findById` gives null for whatever id it gets, and both channels must report that before they
  // use the empty selection.
  for (const channel of ["models:selection-list", "models:set-selection"])
    expect(await call(channel, { sessionId: "gone", selection: {} })).toEqual({
      ok: false,
      error: "SESSION_NOT_FOUND",
    });
});
