/*
 * Drives the turn ledger over a database file in a test folder, from admission through claim,
 * promotion and end, and across a restart. The helpers share the connection, the ledger and the
 * current binding, which are set up anew before each test. Claiming, promoting and ending derive
 * the same attempt id from the turn id, so they can follow one another without passing it along.
 * Some tests write rows by SQL to reach states such as damaged columns or rows without a proven
 * identity.
 */
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import type { Db } from "../db/index.ts";
import { openMessageDatabase } from "../schema/index.ts";
import {
  type AdmissionInput,
  createQueueRecoveryEnvelope,
  fallbackSnapshot,
  type QueueRecoveryOption,
  type TurnBinding,
  type TurnInput,
  TurnInputStore,
  type TurnTerminalClaim,
} from "./index.ts";

const ME = "profile:account:me";
const SOMEBODY = "profile:device:somebody";
/**
 * A complete command identity. Tests spread it and change one field to get a forged or an
 * incomplete one.
 */
const PHONE = {
  commandId: "c1",
  idempotencyKey: "k1",
  payloadHash: "h1",
  desktopDeviceId: "d1",
  mobileDeviceId: "m1",
};

/**
 * Kept beside the connection so that `restart` opens the same file again and finds its rows.
 */
let folder: string;
let db: Db;
let ledger: TurnInputStore;
/**
 * Read anew whenever the ledger asks for the snapshot, so assigning it sets the character of later
 * admissions. With null, a turn is stored without `characterWorlds`.
 */
let binding: TurnBinding | null;

beforeEach(() => {
  folder = folderForTest();
  binding = null;
  open();
});

afterEach(() => {
  db.close();
});

/**
 * Replaces connection and ledger together, so that after `restart` no helper still works through
 * the closed one.
 */
function open(): void {
  db = openMessageDatabase(path.join(folder, "messages.db"));
  ledger = new TurnInputStore(db, { currentSnapshot: () => binding });
}

/** What the main process does at its start. */
function restart(): void {
  db.close();
  open();
  // A row still "dispatching" here becomes "outcome_unknown", while a "promoted" one keeps its
  // status.
  ledger.markInterruptedDispatches();
}

/**
 * The values stay unknown so that a test can pass an overlong key or a command with a field
 * missing.
 */
type Options = Partial<Record<QueueRecoveryOption, unknown>>;

const envelope = (options: Options = {}) =>
  createQueueRecoveryEnvelope({ item: { id: "item" }, options: { externalCommand: null, ...options } });

/**
 * The conversation and the owner are taken out of the third argument, so they do not end up in the
 * admission input. The rest is spread last and can replace the text: "t1" gets "text of t1" unless
 * `userText` is given.
 */
function queue(
  turnId: string,
  options: Options = {},
  { sessionId = "s1", ownerScope = ME, ...input }: Partial<AdmissionInput> & Record<string, unknown> = {},
) {
  return ledger.admitQueuedTurnInput(
    String(sessionId),
    { turnId, userText: `text of ${turnId}`, ...input },
    { ownerScope: String(ownerScope), queueRecoveryEnvelope: envelope(options) },
  );
}

/**
 * A test that passes its own attempt id must also name it when promoting or ending, because the
 * helpers below assume the default one.
 */
const claim = (turnId: string, attemptId = `attempt_${turnId}`) =>
  ledger.claimTurnInputDispatch("s1", turnId, { attemptId, ownerScope: ME, startedAt: 5 });

const promote = (turnId: string) =>
  ledger.markTurnInputPromoted(turnId, { dispatchAttemptId: `attempt_${turnId}` });

/**
 * The listed statuses leave out "admitted", so this is meant for turns that were claimed. The cast
 * lets a test pass a type that is no end at all, such as "turn.started".
 */
const end = (turnId: string, type = "turn.completed", from: Partial<TurnTerminalClaim> = {}) =>
  ledger.markTurnInputTerminal(
    {
      ownerScope: ME,
      sessionId: "s1",
      turnId,
      dispatchAttemptId: `attempt_${turnId}`,
      fromStatuses: ["dispatching", "promoted", "accepted", "outcome_unknown"],
      ...from,
    },
    type as "turn.completed",
  );

const ids = (turns: TurnInput[]) => turns.map((turn) => turn.turnId);
/**
 * Counts over all conversations and owners, so a row left behind by a refusal would show wherever
 * it landed.
 */
const count = () => db.get<{ rows: number }>("SELECT COUNT(*) AS rows FROM turn_inputs")?.rows;

describe("a message is admitted once", () => {
  it("answers a repeated turn with the first row, and refuses its id elsewhere", () => {
    expect(queue("t1")).toMatchObject({
      ok: true,
      inserted: true,
      duplicate: false,
      turn: { admittedSeq: 1 },
    });
    // The turn id decides, not the content: the repeat brings another text and still gets the
    // first one back.
    expect(queue("t1", {}, { userText: "other" })).toMatchObject({
      ok: true,
      inserted: false,
      duplicate: true,
      turn: { userText: "text of t1" },
    });
    // A turn id is taken for the whole ledger, not just for its conversation or owner.
    const elsewhere = { ok: false, error: "ADMISSION_CONFLICT_UNRESOLVED", turn: null };
    expect(queue("t1", {}, { sessionId: "s2" })).toMatchObject(elsewhere);
    expect(queue("t1", {}, { ownerScope: SOMEBODY })).toMatchObject(elsewhere);
    // The repeat and the two refusals used up no number, so the second stored message gets 2.
    expect(queue("t2")).toMatchObject({ turn: { admittedSeq: 2 } });
    expect(count()).toBe(2);
  });

  it("answers a repeated scheduled run with its first turn, whatever became of that", () => {
    queue("t1", { scheduledTaskRunId: "run" });
    claim("t1");
    end("t1");
    expect(queue("t2", { scheduledTaskRunId: "run" })).toMatchObject({
      duplicate: true,
      turn: { turnId: "t1", status: "completed" },
    });
    // A run is known only within its conversation, so "s2" admits the same run as a new turn.
    expect(queue("t3", { scheduledTaskRunId: "run" }, { sessionId: "s2" })).toMatchObject({ inserted: true });
    const found = ledger.findTurnInputByAdmissionKey("s1", ME, "scheduled_task_run_id", "run");
    expect(found?.turnId).toBe("t1");
  });

  it("knows a phone command again in every conversation, and tells a forged or foreign one apart", () => {
    expect(queue("t1", { externalCommand: PHONE })).toMatchObject({ inserted: true });
    // The repeat has another turn id and another conversation, so only the command's own identity
    // can lead back to "t1".
    const again = (change: object, input = {}) =>
      queue("t2", { externalCommand: { ...PHONE, ...change } }, { sessionId: "s2", ...input });
    expect(again({})).toMatchObject({ ok: true, duplicate: true, turn: { turnId: "t1" } });
    // The same command with another payload hash is no repeat. The caller gets the conflict
    // together with the turn that holds the key.
    expect(again({ payloadHash: "h2" })).toMatchObject({
      error: "IDEMPOTENCY_CONFLICT",
      duplicate: true,
      turn: { turnId: "t1" },
    });
    // Another owner learns that the identity is taken, but is not shown the turn.
    expect(again({}, { ownerScope: SOMEBODY })).toMatchObject({
      error: "EXTERNAL_IDENTITY_OWNERSHIP_MISMATCH",
      turn: null,
    });
    expect(ledger.findTurnInputByExternalIdentity(ME, PHONE)?.turnId).toBe("t1");
    expect(ledger.findTurnInputByExternalIdentity(SOMEBODY, PHONE)).toBeNull();
    expect(count()).toBe(1);
  });

  // The limit on keys counts bytes: the character in the last case takes three in UTF-8, so 200 of
  // them make 600.
  it.each([
    ["an incomplete phone command", { externalCommand: { ...PHONE, payloadHash: null } }],
    ["a phone command without an id", { externalCommand: { ...PHONE, commandId: undefined } }],
    ["a key of too many bytes", { scheduledTaskRunId: "写".repeat(200) }],
  ])("refuses %s", (_, options) => {
    expect(queue("t1", options)).toMatchObject({ ok: false, error: "ADMISSION_KEY_INVALID" });
  });

  it("refuses what an unproven row of an earlier version may have run", () => {
    // This row blocks scheduled runs in its conversation and holds a command id without the rest
    // of the identity, so neither kind of repeat can be ruled out.
    db.run(
      `INSERT INTO turn_inputs (session_id, admitted_seq, turn_id, created_at, scheduled_session_barrier,
         external_command_id) VALUES ('s1', 5, 'old', 1, 1, 'c1')`,
    );
    expect(queue("t1", { scheduledTaskRunId: "run" }).ok).toBe(false);
    expect(queue("t1", { externalCommand: PHONE })).toMatchObject({ error: "LEGACY_ADMISSION_AMBIGUOUS" });
    expect(ledger.getTurnInputByTurnId("old")).toBeNull();
    // A plain message carries no key that could clash and is admitted. Its number still follows
    // the hidden row: 5 gives 6.
    expect(queue("t1")).toMatchObject({ inserted: true, turn: { admittedSeq: 6 } });
    expect(ids(ledger.pendingTurnInputs("s1"))).toEqual(["t1"]);
  });

  it("queues a message that was echoed before, unless its run is another turn's already", () => {
    const echo = (turnId: string) =>
      ledger.admitTurnInput(
        "s1",
        { turnId, delivery: "local", userText: "shown", metadata: { echoed: true, mark: 1 } },
        { ownerScope: ME },
      );
    echo("t1");
    // The echoed row itself moves into the queue, hence neither inserted nor duplicate. It takes
    // the queued text, and the new metadata is laid over the echoed fields.
    expect(queue("t1", { scheduledTaskRunId: "run" }, { metadata: { fromQueue: true } })).toMatchObject({
      adopted: true,
      inserted: false,
      duplicate: false,
      turn: {
        delivery: "queue",
        userText: "text of t1",
        metadata: { echoed: true, mark: 1, fromQueue: true },
      },
    });
    echo("t2");
    // The run already belongs to "t1", so the echo of "t2" stays local and is not offered after
    // the restart.
    expect(queue("t2", { scheduledTaskRunId: "run" })).toMatchObject({
      duplicate: true,
      turn: { turnId: "t1" },
    });
    restart();
    expect(ids(ledger.pendingTurnInputs("s1"))).toEqual(["t1"]);
  });

  it("never accepts a message that could not run later", () => {
    binding = fallbackSnapshot();
    // Measures the envelope with an empty text, so that the filler brings it to exactly 65,536
    // bytes. Each "x" adds one byte, as JSON does not escape it.
    const room = 65_536 - Buffer.byteLength(JSON.stringify(envelope({ engineText: "" })));
    const tight = { engineText: "x".repeat(room) };
    expect(() => envelope(tight)).not.toThrow();
    // The envelope fits alone, but not together with the character snapshot stored beside it. The
    // message is refused at admission instead of being stored without what it needs to run.
    expect(queue("t1", tight)).toMatchObject({ ok: false, error: "QUEUE_RECOVERY_INVALID" });
    expect(count()).toBe(0);
    const admitted = queue(
      "t1",
      { engineText: "x".repeat(60_000) },
      { metadata: { notes: "y".repeat(9_000) } },
    );
    // The text and the notes make 69,000 bytes together, over the bound, so the caller's notes are
    // dropped and the ledger's two records stay.
    expect(Object.keys(admitted.turn?.metadata ?? {})).toEqual(["characterWorlds", "queueRecovery"]);
    expect(claim("t1").ok).toBe(true);
  });

  it("throws a refusal with its code, for a turn that starts at once", () => {
    queue("t1", {}, { sessionId: "s2" });
    // `admitTurnInput` returns the turn itself, so a refusal comes as an exception, where the
    // queued admission returns a result with `ok: false`.
    expect(() => ledger.admitTurnInput("s1", { turnId: "t1" }, { ownerScope: ME })).toThrow(
      expect.objectContaining({ code: "ADMISSION_CONFLICT_UNRESOLVED" }),
    );
  });
});

describe("a turn reaches the engine once and ends once", () => {
  it("gives the turn to the first of several attempts", () => {
    queue("t1");
    expect(claim("t1", "a")).toMatchObject({ ok: true, attemptId: "a", turn: { status: "dispatching" } });
    expect(claim("t1", "b")).toMatchObject({ reason: "STATUS", turn: { dispatchAttemptId: "a" } });
    // Only the attempt that holds the claim can promote the turn; the loser gets null and changes
    // nothing.
    expect(ledger.markTurnInputPromoted("t1", { dispatchAttemptId: "b" })).toBeNull();
    const patch = { dispatchAttemptId: "a", acceptedAt: 7, metadata: { queueRecovery: 1, route: "r" } };
    // The promotion time follows the given `acceptedAt`, and the patch's `queueRecovery` is
    // ignored in favour of the stored envelope.
    expect(ledger.markTurnInputPromoted("t1", patch)).toMatchObject({
      status: "promoted",
      acceptedAt: 7,
      promotedAt: 7,
      metadata: { route: "r", queueRecovery: { queueItemId: "item" } },
    });
    expect(ledger.markTurnInputPromoted("t1", patch)).toBeNull();
    expect(claim("t1", "b")).toMatchObject({ reason: "STATUS" });
  });

  it.each([
    ["another owner", "s1", { attemptId: "a", ownerScope: SOMEBODY }, "NOT_FOUND"],
    ["another conversation", "s2", { attemptId: "a", ownerScope: ME }, "NOT_FOUND"],
    ["too long an attempt", "s1", { attemptId: "a".repeat(513), ownerScope: ME }, "INVALID_CLAIM"],
  ])("refuses a claim with %s", (_, sessionId, wrong, reason) => {
    queue("t1");
    expect(ledger.claimTurnInputDispatch(sessionId, "t1", wrong)).toMatchObject({ ok: false, reason });
    // A refused claim leaves the turn "admitted", so the rightful one still succeeds.
    expect(claim("t1").ok).toBe(true);
  });

  it("runs a phone command only as what it was admitted as", () => {
    queue("t1", { externalCommand: PHONE });
    // Changes the column but not the envelope. The two no longer agree, so the turn can be neither
    // claimed nor offered as pending.
    db.run("UPDATE turn_inputs SET external_payload_hash = 'h2'");
    expect(claim("t1")).toMatchObject({ ok: false, reason: "INVALID_QUEUE_ENVELOPE" });
    expect(ledger.pendingTurnInputs("s1")).toEqual([]);
  });

  it("lets the first end win and shows it to the others", () => {
    queue("t1");
    claim("t1");
    promote("t1");
    // The turn is still open when the claim does not match, so its outcome counts as unknown. Once
    // it has ended, the same flag is false.
    const mismatch = { ok: false, reason: "TERMINAL_CLAIM_MISMATCH", outcomeUnknown: true };
    expect(end("t1", "turn.failed", { dispatchAttemptId: null })).toMatchObject(mismatch);
    expect(end("t1", "turn.failed", { dispatchAttemptId: "other" })).toMatchObject(mismatch);
    expect(end("t1", "turn.stalled")).toMatchObject({
      ok: true,
      turn: { status: "failed", terminalType: "turn.stalled" },
    });
    expect(end("t1")).toMatchObject({
      reason: "TERMINAL_IMMUTABLE",
      outcomeUnknown: false,
      turn: { terminalType: "turn.stalled" },
    });
    // A type that is no end is refused as an invalid claim, without showing the stored turn.
    expect(end("t1", "turn.started")).toMatchObject({ reason: "INVALID_TERMINAL_CLAIM", turn: null });
  });

  it("writes down once what a turn is asked to do", () => {
    queue("t1");
    const write = (taskCore: unknown) =>
      ledger.persistTurnTaskCore({ sessionId: "s1", turnId: "t1", ownerScope: ME, taskCore });
    expect(write({ goal: "a" })).toMatchObject({ ok: false, reason: "INVALID_TASK_CORE" });
    expect(write({ goal: "a", fingerprint: "f" })).toMatchObject({
      ok: true,
      turn: { taskCore: { goal: "a" } },
    });
    expect(write({ goal: "a", fingerprint: "f" })).toMatchObject({ ok: true, idempotent: true });
    // The fingerprint is the same but the goal differs, so an equal fingerprint alone does not
    // make a write a repeat.
    expect(write({ goal: "b", fingerprint: "f" })).toMatchObject({
      ok: false,
      reason: "TASK_CORE_IMMUTABLE",
      turn: { taskCore: { goal: "a" } },
    });
  });
});

describe("after a restart", () => {
  it("finds every turn where it stood, and offers only what never went to the engine", () => {
    // Leaves one turn in each position: "waiting" and "answered" are never claimed, "dispatching"
    // stops after the claim, "promoted" after the promotion, and "done" has ended.
    for (const turnId of ["waiting", "dispatching", "promoted", "done", "answered"]) queue(turnId);
    for (const turnId of ["dispatching", "promoted", "done"]) claim(turnId);
    for (const turnId of ["promoted", "done"]) promote(turnId);
    end("done");
    // A stored reply shows that the turn was answered although its row still says "admitted", so
    // it must not be offered again.
    db.run(
      `INSERT INTO messages (session_id, seq, id, role, turn_id, created_at)
       VALUES ('s1', 1, 'm', 'assistant', 'answered', 1)`,
    );
    restart();

    expect(ids(ledger.pendingTurnInputs("s1", ME))).toEqual(["waiting"]);
    expect(ledger.pendingTurnInputs("s1", SOMEBODY)).toEqual([]);
    const doubtful = ledger.outcomeUnknownTurnInputs("s1", ME);
    expect(doubtful.map((turn) => [turn.turnId, turn.status])).toEqual([
      ["dispatching", "outcome_unknown"],
      ["promoted", "promoted"],
    ]);
    for (const turnId of ["dispatching", "promoted", "done"]) expect(claim(turnId, "again").ok).toBe(false);
    // An unknown outcome can still be settled by the attempt that was dispatching before the
    // restart.
    expect(end("dispatching")).toMatchObject({ ok: true, turn: { status: "completed" } });
    expect(claim("waiting").ok).toBe(true);
  });

  it("reads damaged facts as none and a damaged binding as no character", () => {
    binding = fallbackSnapshot();
    queue("t1", {}, { files: [{ name: "a.txt" }] });
    // Broken text cannot be parsed, while `[1]` parses but is no record, and the snapshot lacks
    // most of its fields. Each column has to be read without throwing.
    db.run(
      `UPDATE turn_inputs SET metadata_json = '{broken', files_json = '{broken', task_core_json = '[1]',
         character_worlds_snapshot_json = '{"schemaVersion":1}'`,
    );
    expect(ledger.getTurnInputByTurnId("t1")).toMatchObject({
      files: [],
      taskCore: null,
      metadata: { characterWorlds: fallbackSnapshot() },
    });
    // The envelope was lost with the metadata, so the turn can be read but not run.
    expect(claim("t1")).toMatchObject({ reason: "INVALID_QUEUE_ENVELOPE" });
  });

  it("forgets the words of a deleted conversation, but not that its run was there", () => {
    queue("t1", { scheduledTaskRunId: "run", engineText: "secret" }, { userText: "secret" });
    claim("t1");
    end("t1");
    ledger.eraseConversation("s1");
    // Searches whole rows, because the word was stored both as the user's text and inside the
    // envelope.
    expect(JSON.stringify(db.all("SELECT * FROM turn_inputs"))).not.toContain("secret");
    expect(queue("t2", { scheduledTaskRunId: "run" })).toMatchObject({ duplicate: true });
  });
});

describe("the character of a turn", () => {
  const ready: TurnBinding = {
    schemaVersion: 1,
    mode: "character",
    bindingVersion: 3,
    characterRevisionId: "rev",
    personaRevisionId: null,
    compatibilityProfile: "p",
    snapshotStatus: "ready",
  };
  // Admits a direct turn that names its source and returns the character it received.
  const repeat = (turnId: string, sourceTurnId: string) =>
    ledger.admitTurnInput("s1", { turnId, delivery: "direct" }, { ownerScope: ME, sourceTurnId }).metadata
      .characterWorlds;

  it("is the one of its admission, and only the ledger sets it", () => {
    binding = ready;
    queue("t1", {}, { metadata: { characterWorlds: "forged", note: 1 } });
    binding = null;
    queue("t2", {}, { metadata: { ownerScope: SOMEBODY } });
    expect(ledger.getTurnInputByTurnId("t1")?.metadata).toMatchObject({ characterWorlds: ready, note: 1 });
    // An `ownerScope` in the caller's metadata is dropped, so it cannot pass for the owner given
    // at admission.
    expect(Object.keys(ledger.getTurnInputByTurnId("t2")?.metadata ?? {})).toEqual(["queueRecovery"]);
    // A snapshot that cannot be read does not stop the admission; the turn gets the fallback.
    ledger = new TurnInputStore(db, {
      currentSnapshot: () => {
        throw new Error("damaged");
      },
    });
    expect(queue("t3").turn?.metadata.characterWorlds).toEqual(fallbackSnapshot());
  });

  it("goes over to a turn that repeats it, while the revision is still there", () => {
    queue("plain");
    binding = ready;
    queue("bound");
    binding = null;
    expect(repeat("r1", "plain")).toBeUndefined();
    // The source names revision "rev", which has no row yet, so the fallback takes its place.
    expect(repeat("r2", "bound")).toEqual(fallbackSnapshot());
    // The revision is inserted without its entity "e", which enforced foreign keys could reject.
    db.exec("PRAGMA foreign_keys = OFF");
    db.run(
      `INSERT INTO character_revisions (id, entity_id, owner_scope, revision_number, display_name, source_kind,
         source_format, source_container, canonical_json, source_json, canonical_hash, revision_hash, created_at)
       VALUES ('rev', 'e', ?, 1, 'n', 'k', 'f', 'c', '{}', '{}', 'h', 'h', 1)`,
      ME,
    );
    expect(repeat("r3", "bound")).toEqual(ready);
    expect(repeat("r4", "")).toEqual(fallbackSnapshot());
    // "cancelled" is not among the inheritable statuses, so the character is not passed on even
    // though its revision now exists.
    db.run("UPDATE turn_inputs SET status = 'cancelled' WHERE turn_id = 'bound'");
    expect(repeat("r5", "bound")).toEqual(fallbackSnapshot());
  });
});
