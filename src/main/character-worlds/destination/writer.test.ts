/*
 * Runs the real writer against a fake broker whose reservation can be told to fail, hang or answer
 * late. `setUp` merges such habits into a reservation that otherwise succeeds, and gives back a
 * spy on `release` and a clock set by hand. The cases follow a capability from approval through
 * write and release to close, with most weight on what happens when a step fails or its outcome
 * stays open.
 */
import { describe, expect, it, vi } from "vitest";
import { exportError } from "./errors.ts";
import {
  DESTINATION_BROKER_PROTOCOL,
  DESTINATION_RESERVATION_PROTOCOL,
  type DestinationReservation,
  type Reconciliation,
} from "./protocol.ts";
import { CharacterDestinationWriter, type DestinationWriterOptions } from "./writer.ts";

const CARD = Buffer.from("card");
/**
 * Matches on the code and the named extra fields only, so other properties of an error do not
 * matter.
 */
const coded = (code: string, more = {}) => expect.objectContaining({ code, ...more });
const failing = () => Promise.reject(new Error("EIO: /home/ann/cards"));
const never = () => new Promise<never>(() => undefined);

function setUp(
  habits: Partial<DestinationReservation> = {},
  options: Partial<DestinationWriterOptions> = {},
) {
  // Drives only the expiry of capabilities. The deadlines passed to the broker still come from the
  // real `Date.now`.
  const clock = { now: 0 };
  // One spy serves all reservations of a test, so its call count is a total over every capability.
  const release = vi.fn(habits.release ?? (async () => true));
  const reserve = async (): Promise<DestinationReservation> => ({
    protocol: DESTINATION_RESERVATION_PROTOCOL,
    fileName: "ann.json",
    write: async () => ({}),
    // A path on purpose: the result must fall back to the reservation's bare "ann.json".
    commit: async () => ({ fileName: "/home/ann/ann.json" }),
    reconcile: never,
    ...habits,
    release,
  });
  const broker = { protocol: DESTINATION_BROKER_PROTOCOL, reserve };
  const writer = new CharacterDestinationWriter({ broker, now: () => clock.now, ...options });
  return { writer, release, clock, approve: () => writer.approve("/anywhere") };
}

describe("a capability", () => {
  it("serves one write, within ten minutes, and its result names no path", async () => {
    const { writer, approve, clock, release } = setUp();
    const [used, expired] = [await approve(), await approve()];
    // The first call claims the capability before it first awaits, so the second, started in the
    // same tick, already finds it taken.
    const [first, second] = await Promise.allSettled([writer.write(used, CARD), writer.write(used, CARD)]);
    expect(first).toMatchObject({
      value: { fileName: "ann.json", publication: "trusted_broker_transaction" },
    });
    expect(second).toMatchObject({ reason: coded("EXPORT_DESTINATION_INVALID") });
    clock.now = 600_000;
    await expect(writer.write(expired, CARD)).rejects.toEqual(coded("EXPORT_DESTINATION_INVALID"));
    // One release follows the commit of `used`, the other the refusal of `expired`.
    expect(release).toHaveBeenCalledTimes(2);
  });

  it("gives way to a new one unless it is being written", async () => {
    const { writer, approve } = setUp({ write: never }, { maxCapabilities: 1 });
    const evicted = await approve();
    // Not awaited, because this write never settles. It holds the only place, so the next approval
    // finds nothing to evict.
    void writer.write(await approve(), CARD);
    expect(await writer.release(evicted)).toBe(false);
    await expect(approve()).rejects.toEqual(coded("EXPORT_DESTINATION_BUSY"));
  });
});

describe("a release that fails", () => {
  it("hides neither the cause of a failed write nor blocks later approvals, and is tried again at close", async () => {
    const { writer, approve, clock, release } = setUp(
      { write: failing, release: failing },
      { maxCapabilities: 1 },
    );
    // The broker's own message contains a path; the caller must get the fixed text instead.
    const failure = coded("EXPORT_WRITE_FAILED", { message: "Character export could not be written" });
    await expect(writer.write(await approve(), CARD)).rejects.toEqual(failure);
    clock.now = 600_000;
    await approve();
    await approve();
    // Three reservations are still held: that of the failed write, that of the first approval,
    // which the second pushed out, and that of the second.
    const failures = Array(3).fill("EXPORT_RELEASE_FAILED");
    await expect(writer.close()).rejects.toEqual(coded("EXPORT_CLOSE_FAILED", { failures }));
    release.mockResolvedValue(true);
    await writer.close();
  });

  it("after a commit is only a warning", async () => {
    const { writer, approve } = setUp({ release: failing });
    const { maintenanceWarnings } = await writer.write(await approve(), CARD);
    expect(maintenanceWarnings).toEqual(["EXPORT_RELEASE_MAINTENANCE_REQUIRED"]);
  });
});

it("protects a commit of unknown outcome from every release until the outcome is known", async () => {
  let tell = (_: Reconciliation): void => undefined;
  const { writer, approve, release, clock } = setUp({
    commit: () => Promise.reject(exportError("EXPORT_COMMIT_OUTCOME_UNKNOWN")),
    reconcile: () =>
      new Promise((resolve) => {
        // Keeps the resolver, so the test decides when the broker's late answer arrives.
        tell = resolve;
      }),
  });
  const capability = await approve();
  const unknown = coded("EXPORT_COMMIT_OUTCOME_UNKNOWN", { recovery: { action: "reconcile", capability } });
  await expect(writer.write(capability, CARD)).rejects.toEqual(unknown);
  await expect(writer.cancel(capability)).rejects.toEqual(unknown);
  expect(await writer.release(capability)).toBe(false);
  // Past its lifetime, and with another approval made, the undecided capability must still be
  // held.
  clock.now = 600_000;
  await writer.release(await approve());
  const unknownCapabilities = [capability];
  await expect(writer.close()).rejects.toEqual(
    coded("EXPORT_CLOSE_OUTCOME_UNKNOWN", { unknownCapabilities }),
  );
  // The single call belongs to the second capability, which was released on request.
  expect(release).toHaveBeenCalledTimes(1);

  tell({ status: "committed", result: {} });
  // Polls because the answer reaches the entry asynchronously. The 4 bytes are the length of
  // "card", as the broker's result is empty.
  await expect
    .poll(() => writer.reconcile(capability))
    .toMatchObject({ status: "committed", result: { bytes: 4 } });
  await writer.close();
});

it("releases what an approval reserved while the writer closed", async () => {
  const { writer, approve, release } = setUp();
  // Approval starts before the close and so passes the closed check; the abort stops it
  // afterwards. The expectation is attached at once so that the rejection has a handler.
  const overtaken = expect(approve()).rejects.toEqual(coded("EXPORT_DESTINATION_CLOSED"));
  await writer.close();
  await overtaken;
  expect(release).toHaveBeenCalledTimes(1);
});
