/*
 * Checks the migrations of the message database by running them for real. One file is stopped at
 * every version with the next step cut short, and each copy must end with the schema of a new file
 * and its rows intact. Further tests pin the schema of the first 24 steps by digest, complete a
 * table that was there before its step, and try rows that the constraints and triggers must
 * refuse. The tests on disk share one temporary folder, and `beforeAll` records the schema they
 * compare with.
 */
import { createHash } from "node:crypto";
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type Db, openDatabase } from "../db/index.ts";
import { MIGRATIONS, openMessageDatabase } from "./index.ts";

/**
 * Each text is a number padded to 500 digits, so the rows hold about 300,000 characters, far more
 * than the cache of one page in `powerCuts`. The zeros leave the value alone: the texts add up to
 * 600 * 601 / 2 = 180300, and a lost or doubled row would change that sum.
 */
const OLD_TURNS = 600;

/** Rows as each version could have left them, and what must be found of them at the end. */
const KEEPSAKES = [
  {
    since: 1,
    insert: `INSERT INTO messages (session_id, seq, id, role, created_at, preview)
      VALUES ('s', 1, 'msg_1', 'user', 1, 'the whole world')`,
    find: "SELECT rowid AS found FROM messages_fts WHERE messages_fts MATCH 'world'",
    found: 1,
  },
  {
    since: 2,
    insert: `WITH RECURSIVE seq (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM seq WHERE n < ${OLD_TURNS})
      INSERT INTO turn_inputs (session_id, admitted_seq, turn_id, user_text, created_at)
      SELECT 's', n, 'turn_' || n, printf('%0500d', n), 1 FROM seq`,
    find: `SELECT sum(user_text) AS found FROM turn_inputs
      WHERE migration_status = 'legacy_ambiguous' AND migration_reason = 'no_authoritative_owner'`,
    found: (OLD_TURNS * (OLD_TURNS + 1)) / 2,
  },
  {
    since: 3,
    insert: `BEGIN;
      INSERT INTO world_book_entities VALUES ('book', 'me', 'Book', 'rev', NULL, 1, 1);
      INSERT INTO world_book_revisions VALUES ('rev', 'book', 'me', NULL, 1, '{}', 'hash', 1);
      INSERT INTO persona_entities VALUES ('persona', 'me', 'Persona', 'rev', NULL, 1, 1);
      INSERT INTO persona_revisions VALUES ('rev', 'persona', 'me', NULL, 1, '{}', 'hash', 1);
      COMMIT;`,
    find: `SELECT book.revision_hash || ' ' || persona.revision_hash AS found
      FROM world_book_revisions AS book, persona_revisions AS persona`,
    found: "legacy:rev legacy:rev",
  },
];

let folder: string;
let schemaOfNewFile: unknown[];

beforeAll(() => {
  folder = mkdtempSync(path.join(tmpdir(), "schema-"));
  const db = openMessageDatabase(path.join(folder, "new.db"));
  schemaOfNewFile = schemaOf(db);
  db.close();
});

afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * The order is fixed by type and name, because an upgraded file may have created its objects in
 * another sequence. The `sql` text is compared too, so even a difference in spacing counts.
 */
const schemaOf = (db: Db) =>
  db.all("SELECT type, name, tbl_name, sql FROM sqlite_schema ORDER BY type, name");

/** Takes each step in turn, and keeps what lies on the disk when the power fails just before its commit. */
function powerCuts(): { version: number; filePath: string }[] {
  // The database needs a folder of its own: the whole folder is copied for each cut, and the cuts
  // lie beside it, so no cut contains an earlier one.
  const filePath = path.join(folder, "old", "messages.db");
  const db = openDatabase(filePath);
  // Unfinished pages reach the write-ahead log only when they no longer fit into memory.
  db.exec("PRAGMA cache_size = 1");
  // The index of a step is the version a file has before that step. The copy `cut-5` therefore
  // holds version 5 with the sixth step unfinished.
  const cuts = MIGRATIONS.map((step, version) => {
    const cut = path.join(folder, `cut-${version}`);
    // The copy is made inside the step, while its changes are not yet committed. The `-shm` file
    // stays behind because it is only an index of the write-ahead log, which SQLite rebuilds on
    // opening.
    const cutShort = (target: Db) => {
      step(target);
      cpSync(path.dirname(filePath), cut, { recursive: true, filter: (file) => !file.endsWith("-shm") });
    };
    // The file has all steps before this one already, so only the last entry of the list is new to
    // it. The original then commits the step and goes on to the next; only the copy stays cut
    // short.
    db.migrate([...MIGRATIONS.slice(0, version), cutShort]);
    // After the step at index 1 the file is at version 2, so the rows with `since: 2` go in here
    // and are first found in the cut of version 2. The check `since <= version` in the test below
    // relies on this.
    for (const { since, insert } of KEEPSAKES) if (since === version + 1) db.exec(insert);
    return { version, filePath: path.join(cut, "messages.db") };
  });
  db.close();
  return cuts;
}

it("brings files of every version, each with a step cut short, to the schema of a new file with all their rows", () => {
  for (const { version, filePath } of powerCuts()) {
    // Opening the copy makes SQLite ignore whatever was not committed, and the interrupted step
    // then runs again from its beginning.
    const db = openMessageDatabase(filePath);
    expect(schemaOf(db), `from version ${version}`).toEqual(schemaOfNewFile);
    for (const { since, find, found } of KEEPSAKES) {
      if (since <= version) expect(db.get(find), `from version ${version}`).toEqual({ found });
    }
    // Both checks are needed, since `integrity_check` does not report rows whose foreign key
    // points nowhere.
    expect(db.all("PRAGMA integrity_check")).toEqual([{ integrity_check: "ok" }]);
    expect(db.all("PRAGMA foreign_key_check")).toEqual([]);
    db.close();
  }
});

it("leaves the steps that files out there have taken as they were", () => {
  const db = openDatabase(":memory:");
  db.migrate(MIGRATIONS.slice(0, 24));
  // Line breaks inside the SQL appear in the JSON as a backslash and an `n`, so the pattern takes
  // those as well as real white space. Indentation may change without touching the digest; any
  // other character may not.
  const text = JSON.stringify(schemaOf(db)).replace(/(\\n|\s)+/g, " ");
  // A change of the schema is a new step at the end of the list: old files never take an edited one.
  expect(createHash("sha256").update(text).digest("hex")).toBe(
    "f519a0c5e40ed8d1b0c423a87570c5f8b8a0976b64fd6d89ea465cc15d961930",
  );
  db.close();
});

it("gives a table of an earlier build the columns it lacks", () => {
  const db = openDatabase(":memory:");
  // Stops just before `migrateTaskLifecycleSchema`, the 22nd step, so that this step meets a table
  // of its name with fewer columns and a row in it.
  db.migrate(MIGRATIONS.slice(0, 21));
  db.exec(`
    CREATE TABLE task_lifecycles (
      session_id TEXT, owner_scope TEXT, task_id TEXT, turn_id TEXT, status TEXT, graph_id TEXT, updated_at INTEGER
    );
    INSERT INTO task_lifecycles (turn_id) VALUES ('turn_1');
  `);
  db.migrate(MIGRATIONS);
  expect(db.all("SELECT turn_id, delivery_status, process_job_id FROM task_lifecycles")).toEqual([
    { turn_id: "turn_1", delivery_status: "pending", process_job_id: "" },
  ]);
  db.close();
});

it("refuses rows that break the rules of characters, worlds and receipts", () => {
  const db = openMessageDatabase(":memory:");
  // `original` is inserted as raw SQL and so brings its own quotes. The id doubles as
  // `revision_hash`, which keeps two revisions of one entity from clashing there before the rule
  // under test applies.
  const revision = (kind: string, id: string, number: number, original: string) => `
    INSERT INTO ${kind}_revisions (id, entity_id, owner_scope, revision_number, display_name, source_kind,
      source_format, source_container, canonical_json, source_json, canonical_hash, revision_hash, created_at,
      original_hash)
    VALUES ('${id}', 'one', 'me', ${number}, '', '', '', '', '{}', '', '', '${id}', 1, ${original});`;
  // "é" takes two bytes, and `repeat` drops a fraction: 255 gives 127 of them and one "m". A type
  // of 256 bytes has only 128 characters, so a limit that counted characters would let it pass.
  const blob = (kind: string, owner: string, mimeBytes: number, purpose: string) => `
    INSERT INTO ${kind}_revision_blobs VALUES
      ('first', '${owner}', 'blob', 0, '${"é".repeat(mimeBytes / 2)}${"m".repeat(mimeBytes % 2)}', '${purpose}');`;
  const original = `'${"a".repeat(64)}'`;

  db.exec("INSERT INTO blobs VALUES ('blob', 1, NULL, 0, 1)");
  for (const kind of ["character", "persona", "world_book"]) {
    const entity = `INSERT INTO ${kind}_entities VALUES ('one', 'me', '', 'first', NULL, 1, 1);`;
    // The entity names its current revision, which does not exist yet. Alone it fails; together
    // with the revision in one transaction it passes, as the foreign key is checked only at the
    // commit.
    expect(() => db.transaction(() => db.exec(entity))()).toThrow("FOREIGN KEY");
    db.transaction(() => db.exec(entity + revision(kind, "first", 1, original)))();
    // Both texts are exactly as long as allowed, 255 and 256 bytes, so the refusals below show
    // where the limits lie.
    db.exec(blob(kind, "me", 255, "p".repeat(256)));

    // Each statement breaks one rule. The update changes no value, yet the trigger fires all the
    // same, and 129 times "é" is 258 bytes in only 129 characters.
    const refused = [
      [`UPDATE ${kind}_revisions SET display_name = display_name`, `${kind}_revisions rows are immutable`],
      [`DELETE FROM ${kind}_revisions`, `${kind}_revisions rows are immutable`],
      [`DELETE FROM ${kind}_revision_blobs`, `${kind}_revision_blobs rows are immutable`],
      [revision(kind, "second", 2, original), "original_hash"],
      [revision(kind, "second", 2, `'${"A".repeat(64)}'`), "CHECK"],
      [blob(kind, "me", 256, "mime"), "CHECK"],
      [blob(kind, "me", 1, "é".repeat(129)), "CHECK"],
      [blob(kind, "you", 1, "owner"), "FOREIGN KEY"],
    ] as const;
    for (const [sql, message] of refused) expect(() => db.exec(sql), sql).toThrow(message);
  }
  db.exec(
    `INSERT INTO character_worlds_receipts VALUES ('r', 'me', 's', 't', 'call', 'persona', 'e', 'v', '{}', 1)`,
  );
  expect(() => db.exec("DELETE FROM character_worlds_receipts")).toThrow(
    "character_worlds_receipts are immutable",
  );
  db.close();
});
