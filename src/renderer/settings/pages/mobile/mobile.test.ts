import { expect, test } from "vitest";
import { startPageBench } from "../../../base/testing/bench.ts";
import { useSheet } from "../../testing/sheet-fixture.ts";

const { inPage, at, bench, calls, textOf, answer, open, press } = useSheet(() =>
  startPageBench({ entry: "settings/testing/entry.ts" }),
);
const waiting = (...ids: string[]) =>
  answer("mobilePairingPollPending", {
    ok: true,
    grants: ids.map((id) => ({ grantId: id, mobileDeviceId: id, status: "pending" })),
  });

test.each([
  [
    "must be connected to an online service",
    { ok: true, capabilities: null, capabilityError: "NO_SERVICE_URL" },
  ],
  ["has switched off use by phone", { ok: false, code: "MOBILE_COMMAND_DISABLED" }],
])("what stands in the way of pairing is told: %s, and offers nothing", async (sentence, status) => {
  await answer("mobilePairingStatus", status);
  for (const list of ["mobilePairingPollPending", "mobilePairingListDevices"] as const)
    await answer(list, { ok: false, code: "ACCOUNT_LOGIN_REQUIRED" });
  await open("mobile");
  await textOf("#mobilePairObstacle").toContain(sentence);
  expect(await at("#mobilePairStartBtn").count()).toBe(0);
});

test("a poll moves no row and frees no busy button, and ends with the page", async () => {
  const { clock } = bench().page;
  await clock.install();
  await answer("mobilePairingStatus", { ok: true, capabilities: {}, capabilityError: null });
  await answer("mobilePairingListDevices", { ok: false, code: "SERVICE_REQUEST_FAILED" });
  await waiting("mine");
  await inPage((base) => {
    base.main.answers.mobilePairingApprove = () => new Promise(() => undefined);
  });
  await open("mobile");
  await at("#mobilePairPendingList .btn-main").click();
  await waiting("stranger", "mine");
  await clock.fastForward(3_000);
  await textOf("#mobilePairPendingList .settings-row-name").toBe("Phone mine|Phone stranger");
  await press("Enter");
  expect(await calls("mobilePairingApprove")).toEqual([["mine"]]);
  await textOf("#mobilePairDeviceList").not.toContain("No phone is paired");

  await press("Escape");
  const polls = (await calls("mobilePairingPollPending")).length;
  await clock.fastForward(9_000);
  expect(await calls("mobilePairingPollPending")).toHaveLength(polls);
});
