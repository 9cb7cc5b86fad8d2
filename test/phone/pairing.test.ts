/*
 * Drives the phone control inside the test process against a bench service and its relay. A helper
 * signs in and returns a start function; every call of it builds a new control over the same
 * signed-in service, which is how the tests play a restart. Pairing requests go through the
 * manager, while the phones and the relay's list of tokens tell what was really connected.
 * Scripted answers of the service make it refuse, stall or hang up at the step under test.
 */
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { getDeviceId } from "../../src/main/identity/index.ts";
import { PhoneControl } from "../../src/main/phone/index.ts";
import { relayUrlOf } from "../../src/main/phone/pairing/addresses.ts";
import { delay, hangUp, refuse, SMS_CODE } from "../bench/service.ts";
import { benchService, gate, installation } from "../service/installation.ts";

afterEach(() => void vi.useRealTimers());

async function signedIn() {
  const bench = await benchService();
  const service = installation(bench.env).start();
  await service.loginWithSms({ phone: "1", code: SMS_CODE });
  const start = () => {
    // The stubs know no project and no session, which is enough here because no phone in these
    // tests sends a command.
    const eventBus = { addObserver: () => () => undefined };
    const projects = { find: () => null, getActive: () => null };
    const sessions = { findById: () => null, listForProject: () => [] };
    const control = new PhoneControl({ service, eventBus, getDeviceId, projects, sessions } as never);
    // The link from the service to the control is made here by hand; without it a logout would not
    // reach the control.
    service.onPrincipalChange(() => control.handlePrincipalChange());
    onTestFinished(() => control.close());
    control.resume();
    return control;
  };
  return { bench, relay: bench.relay, service, start };
}

/**
 * Date is left alone, and requests over the network still take real time; only timeouts and
 * intervals wait for the test to advance them.
 */
const useFakeClock = () =>
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval"] });
/** With a fake clock, each look moves it on by a second. */
const until = (check: () => boolean) =>
  expect
    .poll(
      () => {
        if (vi.isFakeTimers()) vi.advanceTimersByTime(1_000);
        return check();
      },
      { timeout: 30_000, interval: 20 },
    )
    .toBe(true);

test("one phone is connected at a time, and a revoked one stays cut off though the service refused, also after a restart", async () => {
  const { bench, relay, start } = await signedIn();
  const manager = await start().pairing();
  const [first, second] = [relay.addPhone("a"), relay.addPhone("b")];
  await manager.approve(first.grantId);
  await until(first.isConnected);
  await manager.approve(second.grantId);
  await until(() => second.isConnected() && !first.isConnected());
  await manager.revoke(first.grantId);
  expect(await manager.status()).toMatchObject({ bridged: true });

  bench.next("/api/mobile/pairing/revoke", refuse("BUSY", 503));
  expect(await manager.revoke(second.grantId)).toEqual({ ok: false, code: "BUSY" });
  // The service did not carry out the revoke, so its list can still name the phone. Reading it
  // must not connect the phone again.
  await manager.listDevices();
  await until(() => !second.isConnected());
  // Two tokens are one connection each for a and b; a third would betray a reconnection.
  expect([(await manager.status()).bridged, relay.tokens.length]).toEqual([false, 2]);

  const restarted = await start().pairing();
  // Something must be waited for before a missing connection proves anything: once c has brought
  // the third token, b has had its chance and stayed off.
  const third = relay.addPhone("c", "active");
  await restarted.listDevices();
  await until(() => relay.tokens.length === 3);
  expect([second.isConnected(), third.isConnected()]).toEqual([false, true]);
});

test("an approval that is answered after the sign-out connects nothing", async () => {
  const { bench, relay, service, start } = await signedIn();
  const manager = await start().pairing();
  const answered = gate();
  bench.next("/api/mobile/pairing/approve", delay(answered.opened));
  const approval = manager.approve(relay.addPhone("a").grantId);
  // The request has to be on its way before the logout, or the test would not cover an answer that
  // comes too late.
  await until(() => bench.asked("/api/mobile/pairing/approve").length === 1);
  service.logout();
  answered.open();
  expect(await approval).toMatchObject({ bridged: false });
  expect(await manager.createChallenge()).toEqual({ ok: false, code: "ACCOUNT_LOGIN_REQUIRED" });
});

test("a phone of a direct code is connected, also after a start offline, and anew when its line went dead", async () => {
  const { bench, relay, service, start } = await signedIn();
  relay.addPhone("earlier", "active");
  useFakeClock();
  const control = start();
  await (await control.pairing()).createDirectCode();
  const phone = relay.addPhone("direct", "active");
  await until(phone.isConnected);
  control.close();
  await until(() => !phone.isConnected());

  // The first list request fails, so the connection depends on a later attempt, whose timer the
  // until helper moves forward.
  bench.next("/api/mobile/pairing/list", hangUp);
  start();
  await until(phone.isConnected);

  // The same user signs in again, and the token of the open connection is void.
  bench.tokens.clear();
  await service.loginWithSms({ phone: "1", code: SMS_CODE });
  const connections = relay.tokens.length;
  // The line stays open but silent. Only a token beyond the number noted before shows that the
  // control gave it up and connected anew.
  relay.answersPings = false;
  await until(() => relay.tokens.length > connections);
});

// An https base becomes a wss address with the relay path added, while the loopback address that
// already has the path comes back unchanged.
test.each([
  ["https://service.test/", "wss://service.test/api/mobile/relay"],
  ["ws://127.0.0.1:9/api/mobile/relay", "ws://127.0.0.1:9/api/mobile/relay"],
  ["ws://service.test", ""],
])("the relay of %s is %j", (base, relayUrl) => expect(relayUrlOf(base)).toBe(relayUrl));
