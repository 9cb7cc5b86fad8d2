/*
 * Times single appends and reads of the newest page in the message store, then the same work as
 * bare SQL on the same database. The order matters: the long conversation is filled, its pages are
 * read, and only then do the appends begin, so the reads meet exactly 100,000 messages. Each call
 * is timed by itself, and the sums, averages and longest calls are taken from those lists.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { BlobStore } from "../src/main/store/blobs/index.ts";
import type { Db } from "../src/main/store/db/index.ts";
import { MessageStore } from "../src/main/store/messages/index.ts";
import { openMessageDatabase } from "../src/main/store/schema/index.ts";

const APPENDS = 1000;
const LONG = 100_000;
const PAGES = 200;
const TEXT_LENGTH = 2048;

/** Appends and reads in a new and in a very long conversation, beside the plain SQL for the same rows. */
export async function run(): Promise<{ name: string; value: number }[]> {
  const folder = mkdtempSync(path.join(tmpdir(), "bench-messages-"));
  const db = openMessageDatabase(path.join(folder, "messages.db"));
  const store = new MessageStore(db, new BlobStore(path.join(folder, "blobs")));
  // Made before any clock runs, and used by the store and by plain SQL alike, so that both write
  // the same content.
  const messages = Array.from({ length: APPENDS }, (_, seed) => messageOf(seed));
  const appendTo = (session: string) => messages.map((message) => time(() => store.append(session, message)));
  try {
    // What lies behind the newest messages is short: it takes its time to fill in, and no page reads it.
    const old = Array.from({ length: APPENDS }, () => ({ role: "user" as const, content: "said long ago" }));
    // Counting starts at APPENDS because the next line adds the last thousand: 99 rounds of short
    // messages and one of long ones make 100,000.
    for (let filled = APPENDS; filled < LONG; filled += APPENDS) store.bulkInsert("long", old);
    store.bulkInsert("long", messages);
    // Stands between the filling and the first timed read, so that its own cost lands in no
    // figure.
    db.checkpoint();
    const pages = repeat(PAGES, () => store.getPage("long"));
    const plainPages = repeat(PAGES, () => selectPlainly(db));
    const short = appendTo("short");
    // Each append makes the conversation longer, from 100,000 to 101,000 messages.
    const long = appendTo("long");
    const plain = messages.map((message, index) => time(() => insertPlainly(db, message, index + 1)));
    return [
      { name: `append ${APPENDS} messages of 2 KB, ms`, value: sum(short) },
      { name: `the same behind ${LONG} messages, ms`, value: sum(long) },
      { name: "the same as plain SQL, ms", value: sum(plain) },
      { name: "longest append, ms (goal: under 50)", value: longest([...short, ...long]) },
      { name: `newest page of ${LONG} messages, ms (goal: under 5)`, value: sum(pages) / PAGES },
      { name: "longest newest page, ms", value: longest(pages) },
      { name: "the same rows as plain SQL, ms", value: sum(plainPages) / PAGES },
    ].map(({ name, value }) => ({ name, value: Number(value.toFixed(2)) }));
  } finally {
    // The store works on db, so it is closed while the database is still open.
    store.close();
    db.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** No two messages are alike, so that packing them costs what it costs with real ones. */
function messageOf(seed: number) {
  // The state must not start at 0, because multiplying would keep it there; hence seed + 1.
  let state = seed + 1;
  let content = "";
  while (content.length < TEXT_LENGTH) {
    // Seed 0 starts at 1 and goes to 48,271; modulo 5000 that is 3271, which is "2iv" in base 36.
    // The product stays far below 2^53, so no digits are lost, and the same seed gives the same
    // text in each run.
    state = (state * 48_271) % 2_147_483_647;
    content += `${(state % 5000).toString(36)} `;
  }
  // The last word may run past the limit, so the text is cut to exactly 2048 characters.
  return { role: "user" as const, content: content.slice(0, TEXT_LENGTH), turnId: `turn_${seed}` };
}

function insertPlainly(db: Db, message: ReturnType<typeof messageOf>, seq: number): void {
  db.run(
    `INSERT INTO messages (session_id, seq, id, role, created_at, preview, envelope_blob)
     VALUES ('plain', ?, ?, 'user', ?, ?, ?)`,
    seq,
    `plain_${seq}`,
    Date.now(),
    message.content.slice(0, 500),
    JSON.stringify(message),
  );
}

/**
 * Reads 50 rows, which all lie among the thousand long messages at the end.
 */
function selectPlainly(db: Db): unknown {
  return db.all("SELECT * FROM messages WHERE session_id = 'long' ORDER BY seq DESC LIMIT 50");
}

function time(work: () => void): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

const repeat = (times: number, work: () => void) => Array.from({ length: times }, () => time(work));
const sum = (times: readonly number[]) => times.reduce((total, time) => total + time, 0);
/**
 * An empty list would give -Infinity. The largest one here has 2000 entries, few enough to spread
 * into arguments.
 */
const longest = (times: readonly number[]) => Math.max(...times);
