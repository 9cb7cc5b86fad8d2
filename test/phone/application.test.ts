/*
 * Plays one phone's story through the running application, with a scripted gateway giving the
 * model's answers and a bench service acting as account and relay. The steps build on each other:
 * sign-in, pairing in the window, ten sends of one command, a hard kill, ten more sends to a
 * second process, and at last a sign-out. What the relay received and how many turns the gateway
 * saw are the evidence, so the order of the steps and the emptying of the frames decide what the
 * later counts mean.
 */
import { expect, onTestFinished, test } from "vitest";
import { endRun, makeFolders, startApplication } from "../bench/application.ts";
import { startGateway } from "../bench/gateway.ts";
import { lacksKeyStore, startKeyStore } from "../bench/key-store.ts";
import { SMS_CODE, startService } from "../bench/service.ts";
import { channelLines, untilQuiet } from "../bench/story.ts";

const PATIENT = { timeout: 90_000 };

test("a command sent twenty times around a hard kill is one turn, and a sign-out cuts the phone off", async ({
  skip,
}) => {
  skip(lacksKeyStore(), "Needs the package gnome-keyring");
  const folders = makeFolders();
  const gateway = await startGateway();
  const [service, keyStore] = await Promise.all([startService({ gatewayUrl: gateway.url }), startKeyStore()]);
  // Both starts get the same folders and environment, so the second process works on what the
  // first one left behind.
  const start = () =>
    startApplication({ folders, gatewayUrl: gateway.url, env: { ...service.env, ...keyStore.env } });
  let app = await start();
  // The closure reads app when the test ends, so it ends the process started after the kill and
  // not the dead one.
  onTestFinished(() => endRun(app, gateway, service, keyStore));
  const { relay } = service;
  expect(await app.client("loginAccountWithSms", { phone: "1", code: SMS_CODE })).toMatchObject({ ok: true });
  expect(service.asked("/api/mobile/pairing/list")).toEqual([]);

  await app.page.locator("#accountMenuBtn").click();
  await app.page.getByRole("menuitem", { name: "Phone control" }).click();
  await app.page.locator("#mobilePairStartBtn").click();
  expect(await app.page.locator("#mobilePairCode").innerText()).toBe(`${service.url}#pairing-token`);
  expect(await app.page.locator("#mobilePairQr").getAttribute("src")).toMatch(/^data:image\/png/);
  const phone = relay.addPhone("phone-1");
  await app.page.getByRole("button", { name: "Approve" }).click();
  await expect.poll(phone.isConnected, PATIENT).toBe(true);

  const note = { name: "note.txt", mimeType: "text/plain", dataBase64: btoa("add-1") };
  const command = { type: "command", commandId: "c1", text: "ask-1", attachments: [note] };
  // The id stays c1 in both rounds. The total is 10 each time, not 10 and then 20, because the
  // relay's frames are emptied between the rounds.
  const sendTenTimes = async (total: number) => {
    for (let sent = 0; sent < 10; sent += 1) phone.send(command);
    await expect.poll(() => relay.received("command.admitted").length, PATIENT).toBe(total);
  };
  gateway.reply("answer-1");
  await sendTenTimes(10);
  await expect.poll(() => relay.received("turn.ended"), PATIENT).toMatchObject([{ status: "completed" }]);
  await expect
    .poll(() => relay.frames.at(-1), PATIENT)
    .toMatchObject({
      type: "session.context",
      phase: "idle",
      recent: [{ text: "ask-1" }, { role: "assistant", text: "answer-1" }],
    });
  // Read before the frames are emptied below; the history check at the end needs it.
  const sessionId = String(relay.frames.at(-1)?.sessionId);
  expect(JSON.stringify(gateway.turns()[0]?.body.messages)).toContain("note.txt");

  await app.kill();
  // The relay must have seen the old line drop first, or a late frame of the first process could
  // count for the second.
  await expect.poll(phone.isConnected, PATIENT).toBe(false);
  relay.frames.length = 0;
  app = await start();
  // Whatever it has missed, a phone learns how things stand.
  await expect.poll(() => relay.frames, PATIENT).toMatchObject([{ phase: "idle", recent: [{}, {}] }]);
  await sendTenTimes(10);
  expect(relay.received("command.admitted").at(-1)).toMatchObject({ state: "terminal" });
  phone.send({ ...command, text: "ask-2" });
  phone.send({ ...command, commandId: "c2", mobileDeviceId: "another-phone" });
  await expect
    .poll(() => relay.received("command.rejected").map(({ code }) => code), PATIENT)
    .toEqual(["IDEMPOTENCY_CONFLICT", "SESSION_OWNERSHIP_MISMATCH"]);

  await app.client("logoutAccount");
  // Sent while the line may still be open: the closing counts of one turn and ten admissions prove
  // that it had no effect.
  phone.send({ type: "command", commandId: "c3", text: "ask-3" });
  await expect.poll(phone.isConnected, PATIENT).toBe(false);
  await untilQuiet(app, sessionId);
  expect(await channelLines(app, sessionId)).toEqual(["ask-1", "completed answer-1"]);
  expect([gateway.turns().length, relay.received("command.admitted").length]).toEqual([1, 10]);
  expect(relay.tokens.filter((token) => app.output().includes(token))).toEqual([]);
}, 300_000);
