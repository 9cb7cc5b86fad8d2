/*
 * Runs the account side of a service against a bench service and checks how a sign-in is kept,
 * renewed and ended, and what becomes of the configuration and models that came with it. The
 * helper signedIn supplies a bench, an installation and a service with user 1 signed in. A test
 * then queues answers for a path with bench.next, calls the service, and reads its status, the
 * files the installation stored, or the requests the bench was asked. A second start from the same
 * home plays the restart: it shares the stored files and the key store but not the memory of the
 * first run.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { Secrets } from "../../src/main/secrets/index.ts";
import { delay, gatewayToken, hangUp, refuse, type Seam, SMS_CODE, tamper } from "../bench/service.ts";
import { benchService, gate, installation } from "./installation.ts";

const [RENEW, CONFIG, LOGOUT] = [
  "/api/auth/session/refresh",
  "/api/client/config",
  "/api/auth/session/logout",
];

/** With access tokens so short that each use renews one. */
async function signedIn({ isLocked = false } = {}) {
  const bench = await benchService();
  // Set before the sign-in, so that the very first token is already short. A test that needs a
  // lasting token raises this later and lets the next renewal fetch one.
  bench.accessSeconds = 30;
  const home = installation(bench.env);
  home.keyStore.locked = isLocked;
  const service = home.start();
  const signIn = (phone: string) => service.loginWithSms({ phone, code: SMS_CODE });
  await signIn("1");
  // Registered after the first sign-in, so the count starts at zero and holds only what the test
  // itself brings about.
  const changed = vi.fn();
  service.onPrincipalChange(changed);
  return { bench, home, service, signIn, changed };
}

test("a sign-in, its organization and its models outlive a restart, with no secret in the clear", async () => {
  const { bench, home, service } = await signedIn();
  expect(await service.loginWithSms({ phone: "2", code: "0" })).toMatchObject({ error: "SMS_CODE_INVALID" });
  expect(await service.fetchOrganizations()).toEqual({
    ok: true,
    organizations: [{ id: "org-1", name: "Acme" }],
  });
  expect(service.setCurrentOrganizationId(" org-1 ")).toBe("org-1");
  await service.refreshRemoteConfig();
  // The cache may reach the disk after the refresh has resolved, hence the poll.
  await expect.poll(() => home.stored("remote-config-cache.json")).not.toBe("");
  const stored = home.stored("account-state.json") + home.stored("remote-config-cache.json");
  for (const secret of [...bench.tokens, "TOVIX_API_KEY"]) expect(stored).not.toContain(secret);

  // With the 30-second tokens each call would renew and bring a different token; an hour lets the
  // two calls further down give equal answers.
  bench.accessSeconds = 3600;
  const again = home.start();
  expect(again.accountStatus().user?.id).toBe("user-1");
  expect(again.getCurrentOrganizationId()).toBe("org-1");
  // The stored models are there only some time after the start, while the user and the
  // organization can be read at once.
  await expect.poll(again.hasRemoteModelCatalogSync).toBe(true);
  const presets = [{ id: "standard", env: { TOVIX_MODEL: "another" } }];
  bench.accountConfig = { effectiveConfig: { models: { presets } } };
  await again.refreshRemoteConfig();
  expect(again.getRemoteModelIdentityAliasesSync().standard?.modelID).toBe("account-model");
  expect(await again.accessTokenForService()).toEqual(await again.accessTokenForService());
  // The organization was chosen by user 1 and must not carry over to the next user.
  await again.loginWithSms({ phone: "2", code: SMS_CODE });
  expect(again.getCurrentOrganizationId()).toBe("");
});

const badSignature = refuse("DEVICE_SIGNATURE_INVALID", 401);

// The columns are the name, the answers to successive renewal requests, the expected result and
// whether the sign-in survives. The status alone does not decide: a 401 for the device signature
// keeps the sign-in, a 401 for the session ends it, and so does an error sent with status 200.
test.each<[string, Seam[], object, boolean]>([
  ["no answer", [hangUp], { transient: true }, true],
  ["a rate limit", [refuse("SLOW", 429)], { error: "SLOW", transient: true }, true],
  ["a server's fault", [refuse("BUSY", 503)], { transient: true }, true],
  ["a device key that is then registered", [badSignature], { ok: true }, true],
  ["a device key that is refused twice", [badSignature, badSignature], { transient: true }, true],
  ["no token", [tamper({ accessToken: "" })], { error: "INVALID_ACCOUNT_TOKEN" }, true],
  ["a refusal", [refuse("SESSION_EXPIRED", 401)], { error: "SESSION_EXPIRED", status: 401 }, false],
  ["a refusal with status 200", [refuse("BANNED", 200)], { error: "BANNED" }, false],
])("a renewal that meets %s", async (_name, seams, answer, staysSignedIn) => {
  const { bench, home, service, changed } = await signedIn();
  bench.next(RENEW, ...seams);
  expect(await service.accessTokenForService()).toMatchObject(answer);
  // The fresh start shows that the outcome was also stored, not just held in memory by the running
  // service.
  for (const run of [service, home.start()])
    expect(run.accountStatus()).toMatchObject({ loggedIn: staysSignedIn, hasEnded: !staysSignedIn });
  expect(changed).toHaveBeenCalledTimes(staysSignedIn ? 0 : 1);
});

test.each(["refreshRemoteConfig", "fetchOrganizations"] as const)(
  "%s finds out that the service has ended the sign-in, though its last token should still hold",
  async (request) => {
    const { bench, service, changed } = await signedIn();
    bench.accessSeconds = 3600;
    await service.refreshRemoteConfig();
    // The bench forgets the hour-long token that the refresh just fetched. By the client's clock
    // it still holds, so only the answer to the next request can reveal the end.
    bench.tokens.clear();
    await service[request]();
    expect(service.accountStatus()).toMatchObject({ loggedIn: false, hasEnded: true });
    expect(changed).toHaveBeenCalledOnce();
    // A sign-out by the user clears hasEnded, which tells an end made by the service from one the
    // user chose.
    service.logout();
    expect(service.accountStatus().hasEnded).toBe(false);
  },
);

test.each(["granted", "refused"])(
  "a renewal that is %s after the next user signed in is dropped",
  async (end) => {
    const { bench, service, signIn } = await signedIn();
    const { open, opened } = gate();
    if (end === "refused") bench.tokens.clear();
    bench.next(RENEW, delay(opened));
    const renewal = service.accessTokenForService();
    // The renewal must have reached the bench before user 2 signs in; otherwise the sign-in could
    // come first and nothing would be overtaken.
    await expect.poll(() => bench.asked(RENEW)).toHaveLength(1);
    await signIn("2");
    open();
    expect(await renewal).toEqual({ ok: false, error: "ACCOUNT_LOGIN_REQUIRED" });
    expect(service.accountStatus().user?.id).toBe("user-2");
  },
);

test("a sign-out holds at once, also for the account's models, whatever the service does", async () => {
  const { bench, home, service, changed } = await signedIn();
  await service.refreshRemoteConfig();
  expect(service.hasRemoteModelCatalogSync()).toBe(true);
  bench.next(LOGOUT, hangUp);
  service.logout();
  // Nothing is awaited between logout and these checks, so the sign-out has to take effect
  // synchronously, before the service could answer.
  expect(changed).toHaveBeenCalledOnce();
  expect(service.getRemoteModelCatalogSync()).toBe(null);
  expect(service.getRemoteEffectiveConfigSync()).toBe(null);
  // The backup has to be emptied along with the state file, or it would still hold the sign-in.
  expect(home.stored("account-state.json") + home.stored("account-state.json.bak")).toBe("{}{}");
  await expect.poll(() => bench.asked(LOGOUT)).toHaveLength(1);
});

test("without a key store a sign-in and its models serve this run, and no secret is written", async () => {
  const { home, service } = await signedIn({ isLocked: true });
  expect(await service.refreshRemoteConfig()).toMatchObject({ ok: true });
  expect(service.hasRemoteModelCatalogSync()).toBe(true);
  expect(home.stored("account-state.json") + home.stored("device-state.json")).not.toMatch(
    /refreshToken|privateKey/,
  );
  expect(home.stored("remote-config-cache.json")).toBe("");
  expect(home.start().accountStatus().loggedIn).toBe(false);
});

test("a key store that is silent holds nothing up, and one that is locked signs out only until it opens", async () => {
  const { home } = await signedIn();
  // A promise that never settles: a start that waited for the key store would hang here.
  const silence = () => new Promise<never>(() => undefined);
  expect(home.start({}, new Secrets({ seal: silence, unseal: silence })).accountStatus().loggedIn).toBe(true);

  home.keyStore.locked = true;
  const service = home.start();
  const states: boolean[] = [];
  service.onPrincipalChange(() => states.push(service.accountStatus().loggedIn));
  expect(await service.refreshRemoteConfig()).toMatchObject({ ok: true });
  expect(service.hasRemoteModelCatalogSync()).toBe(false);
  home.keyStore.locked = false;
  await service.refreshRemoteConfig();
  expect(service.hasRemoteModelCatalogSync()).toBe(true);
  // The listener hears false when the locked store keeps the sign-in from being opened, and true
  // once a refresh finds the store open. The stored sign-in is therefore not discarded in between.
  expect(states).toEqual([false, true]);
});

test("a configuration that does not verify changes nothing, and a listener that fails harms no other", async () => {
  const { bench, service } = await signedIn();
  const heard = vi.fn();
  // This listener throws and comes first, so the second one is reached only if the failure is
  // contained.
  service.onRemoteConfigRefreshed(() => expect.unreachable());
  service.onRemoteConfigRefreshed(heard);
  await service.refreshRemoteConfig();
  const catalog = service.getRemoteModelCatalogSync();

  const invalid = { ok: false, error: "CONFIG_SIGNATURE_INVALID" };
  for (const members of [{ effectiveConfig: {} }, { expiresAt: "2000-01-01" }, { signature: "" }]) {
    bench.next(CONFIG, tamper(members));
    expect(await service.refreshRemoteConfig()).toEqual(invalid);
  }
  vi.stubEnv("TOVIX_PUBLISHER_PUBLIC_KEY", "");
  expect(await service.refreshRemoteConfig()).toEqual(invalid);
  // Compares identity, not content: a rejected configuration must not even rebuild the catalog.
  expect(service.getRemoteModelCatalogSync()).toBe(catalog);
  expect(heard).toHaveBeenCalledOnce();
});

test("a late answer never replaces a newer one, and one that began before a sign-in is asked for again", async () => {
  const { bench, service, signIn } = await signedIn();
  // Holds one refresh at the bench, runs the given action meanwhile, then lets the held answer go
  // and returns its result.
  async function lateRefresh(meanwhile: () => unknown) {
    const { open, opened } = gate();
    const before = bench.asked(CONFIG).length;
    bench.next(CONFIG, delay(opened));
    const refresh = service.refreshRemoteConfig();
    // Waits for the held request to arrive, so that it takes the queued delay and not a refresh
    // made by the action.
    await expect.poll(() => bench.asked(CONFIG)).toHaveLength(before + 1);
    await meanwhile();
    open();
    return refresh;
  }
  const overtaken = await lateRefresh(() => {
    bench.accountConfig = { ...bench.accountConfig, configVersion: "newer" };
    return service.refreshRemoteConfig();
  });
  expect(overtaken).toEqual({ ok: true, configVersion: "newer" });
  await lateRefresh(service.logout);
  expect(service.getRemoteModelCatalogStateSync().status).toBe("unavailable");
  // The held refresh began signed out. Its answer has no models for user 2, so they appear only if
  // the configuration is asked for again.
  await lateRefresh(() => signIn("2"));
  expect(service.hasRemoteModelCatalogSync()).toBe(true);
});

test("a token near its end takes the models away but not the characters; the expiry takes both", async () => {
  const { bench, service } = await signedIn();
  // Four minutes of life left already count as too few for the models, while the configuration
  // itself is still valid.
  const runtime = { env: { OPENAI_API_KEY: gatewayToken(4 * 60_000) } };
  const { effectiveConfig } = bench.accountConfig;
  for (const [config, hasCharacters] of [
    [{ effectiveConfig: { ...effectiveConfig, runtime } }, true],
    [{ effectiveConfig, expiresAt: "2000-01-01T00:00:00Z" }, undefined],
  ] as const) {
    bench.accountConfig = config;
    await service.refreshRemoteConfig();
    expect(service.getRemoteModelCatalogStateSync()).toEqual({ status: "stale", catalog: null });
    expect(service.getRemoteRuntimeEnvSync()).toEqual({});
    expect(service.getRemoteCharacterWorldsPolicySync()?.enabled).toBe(hasCharacters);
  }
});

test("a configuration is fetched anew shortly before its end, so that the characters stay", async () => {
  const { bench, service } = await signedIn();
  const start = Date.now();
  const inMinutes = (minutes: number) => start + minutes * 60_000;
  const expireAt = (time: number) => {
    bench.accountConfig = { ...bench.accountConfig, expiresAt: new Date(time).toISOString() };
  };
  expireAt(inMinutes(60));
  await service.refreshRemoteConfig();
  expireAt(inMinutes(120));
  // Only the date is faked; timers stay real, so requests to the bench proceed as usual.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  vi.setSystemTime(inMinutes(50));
  // Ten minutes before the end nothing is due, and null says that no request was made.
  expect(service.renewRemoteConfigWhenDue()).toBeNull();

  vi.setSystemTime(inMinutes(56));
  bench.next(CONFIG, refuse("BUSY", 500));
  expect(await service.renewRemoteConfigWhenDue()).toMatchObject({ ok: false });
  // At minute 56 renewal was due but failed. Asking again at once yields null, so a failing
  // service is not pressed; by minute 57.5 the next attempt is allowed.
  expect(service.renewRemoteConfigWhenDue()).toBeNull();
  vi.setSystemTime(inMinutes(57.5));
  expect(await service.renewRemoteConfigWhenDue()).toMatchObject({ ok: true });
  vi.setSystemTime(inMinutes(70));
  // Minute 70 lies past the first end at 60 but before the renewed one at 120.
  expect(service.getRemoteCharacterWorldsPolicySync()?.enabled).toBe(true);
});
