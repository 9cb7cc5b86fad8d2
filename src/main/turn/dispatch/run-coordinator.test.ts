/*
 * Drives the coordinator with drains that the tests hold open, count or make fail, and reads the
 * outcome from what each wake resolves to. Every test builds its own coordinator, so no boundary
 * carries over.
 */
import { EventEmitter, once } from "node:events";
import { expect, it, vi } from "vitest";
import { createRunCoordinator } from "./run-coordinator.ts";

it("runs one drain at a time, and of all that came meanwhile the latest", async () => {
  const coordinator = createRunCoordinator();
  const gate = new EventEmitter();
  const released = once(gate, "open");
  const drained: number[] = [];
  const drain = async ({ admittedSeq }: { admittedSeq: number }) => {
    drained.push(admittedSeq);
    await released;
  };
  const first = coordinator.wake("s", 1, drain);
  // Seq 1 must have left the pending slot first, or the next wakes would overwrite it and it would
  // never run.
  await expect.poll(() => drained).toEqual([1]);
  const others = [2, 3].map((seq) => coordinator.wake("s", seq, drain));
  expect(coordinator.isActive("s")).toBe(true);
  gate.emit("open");
  // Seq 3 replaced 2 in the slot, so the loop ran 1 and 3.
  expect(await first).toEqual({ ok: true, ran: 2 });
  expect(await Promise.all(others)).toEqual(Array(2).fill({ ok: true, joined: true }));
  expect([drained, coordinator.isActive("s")]).toEqual([[1, 3], false]);
});

it("refuses what was stopped, and never takes a stop back", async () => {
  const coordinator = createRunCoordinator();
  const drain = vi.fn();
  expect(await coordinator.wake("s", 1.5, drain)).toMatchObject({ error: "INVALID_SEQ" });
  expect(coordinator.interrupt("s", 7)).toEqual({ ok: true, boundarySeq: 7 });
  expect(coordinator.interrupt("s", 3)).toEqual({ ok: true, boundarySeq: 7 });
  // The boundary itself counts as stopped: 7 <= 7.
  expect(await coordinator.wake("s", 7, drain)).toMatchObject({ stale: true, error: "STALE_WAKE" });
  const stopped = coordinator.wake("s", 9, drain);
  // Without a number the pending seq, 9, becomes the boundary; the loop has not yet taken it, as
  // it starts in a microtask.
  expect(coordinator.interrupt("s")).toEqual({ ok: true, boundarySeq: 9 });
  expect(await stopped).toEqual({ ok: true, ran: 0 });
  expect(drain).not.toHaveBeenCalled();
});

it("tells of a drain that failed, and still runs what came after it", async () => {
  const coordinator = createRunCoordinator();
  const later = vi.fn();
  const failing = coordinator.wake("s", 1, () => {
    // This wake joins the failing loop and rejects with it, hence the catch, but seq 2 stays
    // pending for a new loop.
    void coordinator.wake("s", 2, later).catch(() => undefined);
    throw new Error("broken");
  });
  await expect(failing).rejects.toThrow("broken");
  await expect.poll(() => later).toHaveBeenCalledTimes(1);
});
