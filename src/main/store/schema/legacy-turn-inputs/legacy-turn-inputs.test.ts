/*
 * Builds message databases at an early schema, opens them with all migrations, and checks which
 * owner, reason and keys each old turn ends up with. `writeOldTurns` and `writeScheduledRuns` put
 * their files into a folder made anew for each test. Both must run before `upgraded` or
 * `verdicts`, because these open the message database and thereby migrate it.
 */
import { createHash } from "node:crypto";
import { writeFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, expect, it } from "vitest";
import { folderForTest } from "../../../../shared/testing/folders.ts";
import { openDatabase, type SqlRow } from "../../db/index.ts";
import { MIGRATIONS, openMessageDatabase } from "../index.ts";

/**
 * Derives the owner scope independently of the migration. If the two derivations drift apart,
 * `verdicts` shows `?` in place of a name.
 */
const ownerOf = (kind: string, id: string) =>
  `profile:${kind}:${createHash("sha256").update(`tovix-character-worlds|${kind}|${id}`).digest("hex")}`;
const ANN = ownerOf("account", "ann");
const LAPTOP = ownerOf("device", "laptop");

interface OldTurn {
  session: string;
  /**
   * A string is stored as it stands, which lets a case supply broken JSON; anything else is
   * serialized first.
   */
  metadata: unknown;
  delivery?: string;
}

let folder: string;
/**
 * Reads `folder` when called, so it works only once `beforeEach` has run.
 */
const at = (name: string) => path.join(folder, name);

beforeEach(() => {
  folder = folderForTest();
});

/** A message database from before turn inputs had owners; the turns are `turn_0`, `turn_1` and so on. */
function writeOldTurns(turns: readonly OldTurn[]): void {
  const db = openDatabase(at("messages.db"));
  // Only the first five steps run here, which leaves the later ones to do when the file is opened
  // again.
  db.migrate(MIGRATIONS.slice(0, 5));
  // Lets the rows below go in without the rows that they may refer to. SQLite keeps this setting
  // per connection, so it ends with the close.
  db.exec("PRAGMA foreign_keys = OFF");
  for (const [id, owner] of Object.entries({ "rev-laptop": LAPTOP, "rev-nobody": "legacy_ambiguous" })) {
    db.run(
      `INSERT INTO character_revisions VALUES (?, ?, ?, NULL, 1, '', '', '', '', '', '', '', ?, 1, NULL)`,
      id,
      id,
      owner,
      id,
    );
  }
  // The index becomes both the sequence number and the turn id, so `turn_4` in a scheduled run
  // means the fifth turn of the list.
  for (const [index, { session, metadata, delivery }] of turns.entries()) {
    db.run(
      `INSERT INTO turn_inputs (session_id, admitted_seq, turn_id, delivery, metadata_json, created_at)
       VALUES (?, ?, ?, ?, ?, 1)`,
      session,
      index,
      `turn_${index}`,
      delivery ?? "queue",
      typeof metadata === "string" ? metadata : JSON.stringify(metadata),
    );
  }
  db.close();
}

function writeScheduledRuns(
  runs: readonly (readonly [id: string, owner: string, session: string, turn: string | null])[],
) {
  // The migration finds this file in the same folder as the message database, so name and place
  // both matter. A test that leaves it out has no scheduled runs at all.
  const db = openDatabase(at("scheduled-tasks.db"));
  db.exec(
    "CREATE TABLE scheduled_task_runs (id TEXT, owner_principal TEXT, execution_session_id TEXT, turn_id TEXT)",
  );
  // A run with a null turn can be found by its run id only.
  for (const run of runs) db.run("INSERT INTO scheduled_task_runs VALUES (?, ?, ?, ?)", ...run);
  db.close();
}

/**
 * Opening the database is what migrates it. Sorting by `admitted_seq` returns the rows in the
 * order in which the test wrote the turns.
 */
function upgraded(columns: string): SqlRow[] {
  const db = openMessageDatabase(at("messages.db"));
  const rows = db.all(`SELECT ${columns} FROM turn_inputs ORDER BY admitted_seq`);
  db.close();
  return rows;
}

/** Each turn as "owner reason barrier run". */
function verdicts(): string[] {
  const names = new Map([
    [ANN, "ann"],
    [LAPTOP, "laptop"],
    ["legacy_ambiguous", "nobody"],
  ]);
  return upgraded("*").map((row) => {
    const owner = names.get(String(row.owner_scope)) ?? "?";
    // Ties status to owner in every row: `owned` goes with a named owner, and any other status
    // with nobody. The verdict strings can therefore leave the status out.
    expect(row.migration_status === "owned").toBe(owner !== "nobody");
    return `${owner} ${row.migration_reason} ${row.scheduled_session_barrier} ${row.scheduled_task_run_id}`;
  });
}

/**
 * A binding that counts as proof in full. The case with `extra` shows that one more key is enough
 * to void it.
 */
const boundTo = (characterRevisionId: string) => ({
  schemaVersion: 1,
  bindingVersion: 1,
  mode: "character",
  snapshotStatus: "ready",
  characterRevisionId,
  compatibilityProfile: "default",
});
/**
 * The root counts as depth 1, so the innermost number of `nested(11)` stands at depth 12, which is
 * still allowed, and that of `nested(12)` at 13, which is not.
 */
const nested = (depth: number): unknown => (depth === 0 ? 1 : { deeper: nested(depth - 1) });

it("gives a turn to an owner only when a scheduled run or a character proves exactly one", () => {
  // The position of a case matters: the case at index 4 becomes `turn_4` in session `s4`, and the
  // scheduled runs below name both. Add new cases at the end, or adjust the runs.
  const cases: [metadata: unknown, verdict: string, delivery?: string][] = [
    [{ scheduledTaskRunId: "by-run" }, "ann scheduled_run_verified 0 by-run"],
    [{}, "ann scheduled_turn_verified 0 by-turn"],
    ["not JSON", "laptop scheduled_turn_verified 0 unread"],
    [{ scheduledTaskRunId: "other-turn" }, "nobody scheduled_turn_mismatch 1 other-turn"],
    [{}, "nobody scheduled_evidence_conflict 1 null"],
    [{ scheduledTaskRunId: "stranger" }, "nobody scheduled_owner_unresolved 0 stranger"],
    [
      { scheduledTaskRunId: "by-run", characterWorlds: boundTo("rev-laptop") },
      "nobody owner_evidence_conflict 0 by-run",
    ],
    [{ characterWorlds: boundTo("rev-laptop") }, "laptop character_revision_verified 0 null"],
    [{ characterWorlds: boundTo("rev-nobody") }, "nobody no_authoritative_owner 0 null"],
    [{ characterWorlds: { ...boundTo("rev-laptop"), extra: 1 } }, "nobody no_authoritative_owner 0 null"],
    [{ scheduledTaskRunId: "elsewhere" }, "nobody scheduled_identity_unverified 0 elsewhere"],
    [{ queueOrigin: "scheduled_task" }, "nobody scheduled_hint_unresolved 1 null"],
    [{ queueOrigin: "scheduled_task" }, "nobody scheduled_hint_unresolved 0 null", "direct"],
    [{ externalCommandId: "c", commandId: "c" }, "nobody external_identity_unverified 0 null"],
    [{ externalCommandId: "c", commandId: "d" }, "nobody metadata_identity_conflict 0 null"],
    [{ ownerScope: ANN, principal: "user:ann" }, "nobody no_authoritative_owner 0 null"],
    ['{"__proto__": {}}', "nobody metadata_invalid 0 null"],
    [nested(11), "nobody no_authoritative_owner 0 null"],
    [nested(12), "nobody metadata_invalid 0 null"],
    ["", "nobody metadata_corrupt 0 null"],
  ];
  // Each case gets a session of its own, since keys collide only within one session. Two cases
  // claim `by-run`, and in a shared session they would spoil each other.
  writeOldTurns(cases.map(([metadata, , delivery], index) => ({ session: `s${index}`, metadata, delivery })));
  // The odd rows are deliberate inputs: spaces around the parts of a principal are tolerated,
  // `team:ann` yields no owner, and two runs name `turn_4`, so neither proves anything.
  writeScheduledRuns([
    ["by-run", "user:ann", "s0", null],
    ["by-turn", " user: ann ", "s1", "turn_1"],
    ["unread", "device:laptop", "s2", "turn_2"],
    ["other-turn", "user:ann", "s3", "turn_99"],
    ["twice-1", "user:ann", "s4", "turn_4"],
    ["twice-2", "user:ann", "s4", "turn_4"],
    ["stranger", "team:ann", "s5", null],
    ["by-run", "user:ann", "s6", null],
    ["elsewhere", "user:ann", "another-session", null],
  ]);
  expect(verdicts()).toEqual(cases.map(([, verdict]) => verdict));
});

it("proves nothing by scheduled runs that cannot be read, and opens all the same", () => {
  const character = { characterWorlds: boundTo("rev-laptop") };
  writeOldTurns([
    { session: "a", metadata: { scheduledTaskRunId: "run", ...character } },
    { session: "b", metadata: character },
  ]);
  // The lookup now fails. The first turn mentions a run, so its character may not decide in place
  // of the unread evidence; the second has no such hint and goes by its character.
  writeFileSync(at("scheduled-tasks.db"), "damaged ".repeat(1000));
  expect(verdicts()).toEqual([
    "nobody scheduled_evidence_unavailable 0 run",
    "laptop character_revision_verified 0 null",
  ]);
});

it("trusts none of the turns that share an admission key, and leaves the key with the first", () => {
  writeScheduledRuns([["run", "user:ann", "s", null]]);
  // The third turn repeats the run of the first and the command of the second, so it pulls both
  // into conflict. The fourth uses the same command in another session, which is no repeat.
  writeOldTurns([
    { session: "s", metadata: { scheduledTaskRunId: "run" } },
    { session: "s", metadata: { commandId: "command", idempotencyKey: "key" } },
    { session: "s", metadata: { scheduledTaskRunId: "run", commandId: "command" } },
    { session: "other", metadata: { commandId: "command" } },
  ]);
  const columns = "migration_status AS status, scheduled_task_run_id AS run, external_command_id AS command";
  expect(upgraded(columns)).toEqual([
    { status: "quarantined_conflict", run: "run", command: null },
    { status: "quarantined_conflict", run: null, command: "command" },
    { status: "quarantined_conflict", run: null, command: null },
    { status: "legacy_ambiguous", run: null, command: "command" },
  ]);
});

it("names the devices of a phone command once in the whole file", () => {
  const command = {
    idempotencyKey: "key",
    payloadHash: "hash",
    desktopDeviceId: "desk",
    mobileDeviceId: "phone",
  };
  // Puts the command into the queue options instead of the top level, so the test also covers that
  // way of finding it.
  const queued = (externalCommand: unknown) => ({
    queueRecovery: { schemaVersion: 2, kind: "durable_queue", options: { externalCommand } },
  });
  // Turns 1 and 2 differ in session and command id but share devices and idempotency key, so only
  // the first gets the phone. Serializing drops the undefined device of the third, which then
  // keeps its earlier reason.
  writeOldTurns([
    { session: "a", metadata: queued({ ...command, commandId: "1" }) },
    { session: "b", metadata: queued({ ...command, commandId: "2" }) },
    { session: "c", metadata: queued({ ...command, commandId: "3", mobileDeviceId: undefined }) },
  ]);
  const columns = "external_mobile_device_id AS phone, migration_reason AS reason";
  expect(upgraded(columns)).toEqual([
    { phone: "phone", reason: "external_identity_unverified" },
    { phone: null, reason: "legacy_external_identity_duplicate" },
    { phone: null, reason: "external_identity_unverified" },
  ]);
});
