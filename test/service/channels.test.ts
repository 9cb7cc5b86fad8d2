/*
 * Calls the account channels as the shell would and checks what they answer and what they set off.
 * The helper channelsOf registers them with a shell that merely collects the handlers, and ask
 * then runs one by its name. Behind them stand a real service on a bench and a mocked
 * terminateIdleRunners.
 */
import { expect, test, vi } from "vitest";
import { registerServiceChannels } from "../../src/main/channels/index.ts";
import { RemoteConfigRefresh } from "../../src/main/runtime/provision/config-refresh.ts";
import type { Service } from "../../src/main/service/index.ts";
import { SMS_CODE, tamper } from "../bench/service.ts";
import { benchService, installation } from "./installation.ts";

const LOGIN = { phone: "1", code: SMS_CODE };

function channelsOf(service: Service) {
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  // Uses the real refresh on the same service, so a sign-in through a channel fetches its
  // configuration from the bench.
  const refresh = new RemoteConfigRefresh(service);
  const terminateIdleRunners = vi.fn();
  registerServiceChannels({
    service,
    shell: {
      channels: { handle: (name: string, handler: () => unknown) => handlers.set(name, handler) } as never,
    },
    engine: { refreshRemoteConfigForSend: (options) => refresh.refresh(options), terminateIdleRunners },
  });
  return { terminateIdleRunners, ask: (name: string, payload?: unknown) => handlers.get(name)?.(payload) };
}

test("while accounts are off, their channels ask the service nothing", async () => {
  const bench = await benchService();
  const service = installation(bench.env).start();
  bench.next("/api/client/bootstrap", tamper({ features: { accountLogin: false } }));
  await service.refreshClientBootstrap();
  const { ask } = channelsOf(service);

  expect(await ask("account:status")).toEqual({ ok: true, loggedIn: false, disabled: true });
  for (const name of ["account:sms-send", "account:sms-login", "account:organizations"])
    expect(await ask(name, LOGIN)).toEqual({ ok: false, error: "ACCOUNT_FEATURE_DISABLED" });
  // Choosing an organization is no error while accounts are off; it succeeds with none chosen.
  expect(await ask("account:set-current-organization", "org-1")).toEqual({ ok: true, organizationId: "" });
  // No device was registered, so not even the preparation for an account request went out.
  expect(bench.devices.size).toBe(0);
});

test("a sign-in stands when its configuration fails, and ends idle runners only when it came", async () => {
  const bench = await benchService();
  const { ask, terminateIdleRunners } = channelsOf(installation(bench.env).start());
  // Spoils one answer only: the first sign-in meets it, the second gets a valid configuration and
  // may end the idle runners.
  bench.next("/api/client/config", tamper({ signature: "" }));

  const failed = { ok: true, modelConfigReady: false, modelConfigError: "CONFIG_SIGNATURE_INVALID" };
  expect(await ask("account:sms-login", LOGIN)).toMatchObject(failed);
  expect(await ask("account:status")).toMatchObject({ loggedIn: true });
  expect(terminateIdleRunners).not.toHaveBeenCalled();
  expect(await ask("account:sms-login", LOGIN)).toMatchObject({
    modelConfigReady: true,
    modelConfigError: "",
  });
  expect(terminateIdleRunners).toHaveBeenCalledOnce();
});
