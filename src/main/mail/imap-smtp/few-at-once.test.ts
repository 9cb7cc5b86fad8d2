/*
 * Runs 25 calls for one account through the queue, first with work that succeeds, then with work
 * that times out, then again to see that the failures gave their places back.
 */
import { setImmediate as round } from "node:timers/promises";
import { expect, test } from "vitest";
import { fewAtOnce } from "./few-at-once.ts";

test("all of many mails are read, four at once, and nobody waits on for a server that does not answer", async () => {
  let running = 0;
  let most = 0;
  const read = async (uid: number) => {
    running += 1;
    most = Math.max(most, running);
    // Without this pause each read would end before the next began, and `most` would be 1.
    await round();
    running -= 1;
    return uid;
  };
  const uids = Array.from({ length: 25 }, (_, index) => index);
  const readAll = () => Promise.all(uids.map((uid) => fewAtOnce("ann", () => read(uid))));
  expect(await readAll()).toEqual(uids);
  expect(most).toBe(4);

  let tries = 0;
  const fail = async () => {
    tries += 1;
    await round();
    throw Object.assign(new Error("Silent"), { code: "ETIMEDOUT" });
  };
  const failed = await Promise.allSettled(uids.map(() => fewAtOnce("ann", fail)));
  expect(failed.every(({ status }) => status === "rejected")).toBe(true);
  // Four had begun. The first failure rejects the 21 that wait, so their work never runs.
  expect(tries).toBe(4);
  expect(await readAll()).toEqual(uids);
});
