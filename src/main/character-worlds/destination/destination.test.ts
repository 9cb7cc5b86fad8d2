/*
 * Runs exports against real helper processes forked from the built script. `setUp` stacks the
 * writer on the dialog broker, which makes one reference broker for each folder, and records the
 * forked children in order of creation. Tests then stop, resume or kill a helper and judge the
 * outcome by error codes, by how the process ended and by what is left in the folders. Some go
 * straight to a broker, to pass a deadline or an abort signal of their own.
 */
import { type ChildProcess, fork } from "node:child_process";
import { once } from "node:events";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { describe, expect, it, onTestFinished } from "vitest";
import { builtScripts, testFolder } from "../testing/library.ts";
import { type DialogBrokerOptions, DialogDestinationBroker } from "./dialog-broker.ts";
import { AUTH_VARIABLE } from "./protocol.ts";
import { ReferenceDestinationBroker } from "./reference-broker.ts";
import { CharacterDestinationWriter } from "./writer.ts";

const helperFile = path.join(builtScripts(), "destination-broker-helper.js");
const CARD = Buffer.from("the card");
const coded = (code: string) => expect.objectContaining({ code });
/**
 * A running child has null in both fields; a normal exit fills the first and a signal the second.
 * A missing child counts as ended, since undefined is not null.
 */
const hasEnded = (child?: ChildProcess) => child?.exitCode !== null || child.signalCode !== null;

/** Real helper processes, which a test can hold with SIGSTOP as a slow drive would. */
function setUp(options: Partial<DialogBrokerOptions> = {}) {
  const at = testFolder("cards", "second", "third");
  const helpers: ChildProcess[] = [];
  const forkProcess = ((...args: Parameters<typeof fork>) => {
    helpers.push(fork(...args));
    return helpers.at(-1);
  }) as typeof fork;
  const createBroker = (approvedParent: string) =>
    new ReferenceDestinationBroker({ approvedParent, helperFile, forkProcess, requestTimeoutMs: 30_000 });
  const broker = new DialogDestinationBroker({ createBroker, ...options });
  // Long limits, so that in the tests of a slow helper the short deadline from `soon` runs out
  // first.
  const timeouts = { reserveTimeoutMs: 30_000, commitTimeoutMs: 30_000, closeTimeoutMs: 30_000 };
  const writer = new CharacterDestinationWriter({ broker, ownsBroker: true, ...timeouts });
  onTestFinished(() => {
    // SIGKILL also ends a helper that a test left stopped; SIGTERM would stay pending until it
    // resumed.
    for (const helper of helpers) helper.kill("SIGKILL");
  });
  const save = async (...parts: string[]) => writer.write(await writer.approve(at(...parts)), CARD);
  // Reaches the helper forked last, so a test that starts several must mind the order.
  const signal = (name: NodeJS.Signals) => helpers.at(-1)?.kill(name);
  return { at, helpers, createBroker, broker, writer, save, signal };
}

/**
 * A function, because the deadline is a point in time and has to be counted from each call.
 */
const soon = () => ({ deadline: Date.now() + 100 });

describe("an export", () => {
  it("makes a private file in the chosen folder, with one helper for that folder however it is named", async () => {
    const { at, helpers, writer, save } = setUp();
    symlinkSync(at("cards"), at("link"));
    // Both saves start together under two names of one folder. The single helper checked below
    // shows that the names are resolved before a broker is chosen.
    const [first] = await Promise.all([save("cards", "a.png"), save("link", "b.png")]);
    expect(first).toMatchObject({
      bytes: 8,
      fileName: "a.png",
      atomicVisibility: false,
      maintenanceWarnings: [],
    });
    expect(readFileSync(at("cards", "b.png"))).toEqual(CARD);
    // The mask drops the file type bits and leaves the permissions: read and write for the owner
    // only.
    expect(statSync(at("cards", "a.png")).mode & 0o777).toBe(0o600);
    expect(helpers).toHaveLength(1);

    // Approval already creates a file under the chosen name. Closing the writer has to remove it,
    // or it would show in the listing below.
    await writer.approve(at("cards", "never-written.png"));
    await writer.close();
    expect(readdirSync(at("cards"))).toEqual(["a.png", "b.png"]);
    await expect.poll(() => helpers[0]?.exitCode).toBe(0);
    await expect(save("cards", "late.png")).rejects.toEqual(coded("EXPORT_DESTINATION_CLOSED"));
  });

  it("replaces nothing, follows no link and takes no odd name", async () => {
    const { at, writer } = setUp();
    writeFileSync(at("cards", "taken.png"), "mine");
    symlinkSync(at("second", "target.png"), at("cards", "link.png"));
    // Windows reserves `con` even with an extension, gives the colon a meaning of its own and
    // strips a final dot or space. The last name has only 88 characters but 84 × 3 + 4 = 256 bytes
    // in UTF-8, one more than the 255 that common file systems allow.
    const names = ["con.json", ".card.png", "a:b.png", "card.", "card ", `${"字".repeat(84)}.png`];
    const refused: [string, string][] = [
      [at("cards", "taken.png"), "EXPORT_DESTINATION_EXISTS"],
      [at("cards", "link.png"), "EXPORT_DESTINATION_SYMLINK"],
      [at("missing", "a.png"), "EXPORT_DESTINATION_UNAUTHORIZED"],
      ["cards/a.png", "EXPORT_DESTINATION_UNAUTHORIZED"],
      ...names.map((name): [string, string] => [at("cards", name), "EXPORT_DESTINATION_INVALID"]),
    ];
    // The target doubles as the assertion's message, so a failure tells which case it was.
    for (const [target, code] of refused)
      await expect(writer.approve(target), target).rejects.toEqual(coded(code));
    expect(readFileSync(at("cards", "taken.png"), "utf8")).toBe("mine");
    // A write that followed the link would have created `target.png` here.
    expect(readdirSync(at("second"))).toEqual([]);
  });

  it("lands in the folder that has the name now, after a rename and after a deletion", async () => {
    const { at, helpers, save } = setUp();
    await save("cards", "a.png");
    // The first helper goes on working in the renamed folder. The new folder has the same path but
    // another identity, so the next save needs a new helper.
    renameSync(at("cards"), at("old"));
    mkdirSync(at("cards"));
    await save("cards", "b.png");
    expect([readdirSync(at("old")), readdirSync(at("cards"))]).toEqual([["a.png"], ["b.png"]]);
    rmSync(at("cards"), { recursive: true });
    mkdirSync(at("cards"));
    await save("cards", "c.png");
    expect(readdirSync(at("cards"))).toEqual(["c.png"]);
    // Three saves made three helpers. The first two lost their folder's name and were closed; the
    // third serves the current folder.
    await expect.poll(() => helpers.map(hasEnded)).toEqual([true, true, false]);
  });

  it("fails when another file took the reserved name, and leaves that file alone", async () => {
    const { at, writer } = setUp();
    const capability = await writer.approve(at("cards", "a.png"));
    // Moving the reserved file away and putting another in its place keeps the name but changes
    // the file behind it, which the write has to notice.
    renameSync(at("cards", "a.png"), at("cards", "moved.png"));
    writeFileSync(at("cards", "a.png"), "somebody else's");
    await expect(writer.write(capability, CARD)).rejects.toEqual(coded("EXPORT_RESERVATION_CHANGED"));
    expect(readFileSync(at("cards", "a.png"), "utf8")).toBe("somebody else's");
  });

  it("tells the cause when its helper has died, and the next one gets a new helper", async () => {
    const { at, helpers, writer, save, signal } = setUp();
    const capability = await writer.approve(at("cards", "a.png"));
    signal("SIGKILL");
    await expect(writer.write(capability, CARD)).rejects.toEqual(coded("EXPORT_BROKER_FAILURE"));
    // Unheard, the second of these would end the process.
    for (const message of ["first", "second"]) helpers[0]?.emit("error", new Error(message));
    // A killed helper cannot clean up, so the reserved file has to be removed from outside it.
    await expect.poll(() => readdirSync(at("cards"))).toEqual([]);
    await save("cards", "a.png");
    await writer.close();
  });
});

describe("a slow helper", () => {
  it("is ended after a write that took too long, and removes its unfinished file", async () => {
    const { at, helpers, broker, signal } = setUp();
    const reservation = await broker.reserve(at("cards", "a.png"));
    signal("SIGSTOP");
    await expect(reservation.write(CARD, soon())).rejects.toEqual(coded("EXPORT_BROKER_TIMEOUT"));
    signal("SIGCONT");
    expect(await reservation.release()).toBe(true);
    // Code 0 shows that the resumed helper went through its own clean-up and was not killed.
    await expect.poll(() => helpers[0]?.exitCode).toBe(0);
    expect(readdirSync(at("cards"))).toEqual([]);
  });

  it("is killed when it heeds neither the closed channel nor the request to end", async () => {
    const { at, helpers, broker, signal } = setUp();
    const reservation = await broker.reserve(at("cards", "a.png"));
    signal("SIGSTOP");
    await expect(reservation.write(CARD, soon())).rejects.toThrow();
    // The helper is never resumed here, and a stopped process acts on neither a closed channel nor
    // SIGTERM.
    await expect.poll(() => helpers[0]?.signalCode).toBe("SIGKILL");
  });

  it("keeps the file of a commit that is answered late, and refuses release and close until then", async () => {
    const { at, createBroker, signal } = setUp();
    const broker = createBroker(at("cards"));
    const reservation = await broker.reserve({ fileName: "a.png" });
    await reservation.write(CARD);
    signal("SIGSTOP");
    // The order matters: the commit has to time out first, and only then do release and close meet
    // an unknown outcome. Wrapping the calls in functions keeps each from starting before the one
    // ahead has failed.
    for (const call of [() => reservation.commit(soon()), () => reservation.release(), () => broker.close()])
      await expect(call()).rejects.toEqual(coded("EXPORT_COMMIT_OUTCOME_UNKNOWN"));
    signal("SIGCONT");
    expect(await reservation.reconcile()).toMatchObject({ status: "committed", result: { bytes: 8 } });
    await broker.close();
    expect(readFileSync(at("cards", "a.png"))).toEqual(CARD);
  });

  it("undoes a reservation whose caller has given up", async () => {
    const { at, createBroker, signal } = setUp();
    const broker = createBroker(at("cards"));
    // The helper has to be up before it is stopped, so that the 50 ms run out on the reservation
    // and not on the start.
    await broker.ready();
    signal("SIGSTOP");
    const abandoned = broker.reserve({ fileName: "a.png" }, { signal: AbortSignal.timeout(50) });
    await expect(abandoned).rejects.toEqual(coded("EXPORT_WRITE_CANCELLED"));
    signal("SIGCONT");
    // The helper takes messages in order, so an answer for `b.png` means that the earlier request
    // for `a.png` has been dealt with.
    await broker.reserve({ fileName: "b.png" });
    expect(readdirSync(at("cards"))).toEqual(["b.png"]);
  });
});

describe("helpers", () => {
  it("make room by the idle one that was used least recently, never by a busy one", async () => {
    const { at, helpers, broker, writer, save } = setUp({ maxParentBrokers: 2 });
    // An approval that is not yet written keeps this folder busy. It is the oldest of the three,
    // yet the third save must close the helper of `second`.
    const busy = await writer.approve(at("cards", "a.png"));
    await save("second", "a.png");
    await save("third", "a.png");
    expect(broker.stats().parents).toBe(2);
    await expect.poll(() => helpers.map(hasEnded)).toEqual([false, true, false]);
    await writer.write(busy, CARD);
  });

  it("let go of their folder once they are idle", async () => {
    const { helpers, save } = setUp({ idleCloseMs: 20 });
    await save("cards", "a.png");
    await expect.poll(() => helpers[0]?.exitCode).toBe(0);
  });

  it("serve nobody who lacks the authentication value", async () => {
    const at = testFolder();
    const start = (auth: string) =>
      fork(helperFile, { cwd: at(), env: { [AUTH_VARIABLE]: auth }, execArgv: [] });
    expect((await once(start("a".repeat(63)), "exit"))[0]).toBe(70);
    const helper = start("a".repeat(64));
    // The first message is the helper's greeting. It has to be taken off before the request goes
    // out, or it would pass for the answer.
    await once(helper, "message");
    helper.send({ auth: "b".repeat(64), id: "1", type: "reserve", payload: { fileName: "a.png" } });
    expect((await once(helper, "message"))[0]).toMatchObject({ error: { code: "EXPORT_BROKER_PROTOCOL" } });
    helper.disconnect();
    expect(existsSync(at("a.png"))).toBe(false);
  });
});
