/*
 * Runs the source authority on real folders and links, and the worker pool on real threads. The
 * authority gets a replaceable `open`, through which a test changes the file between two steps of
 * one read. The pool gets either the built worker or a short script that misbehaves in one way.
 * Pool tests check both the caller's answer and the count of active workers, since a slot is freed
 * only later, when the thread has exited.
 */
import { appendFileSync, chmodSync, mkdirSync, renameSync, symlinkSync, writeFileSync } from "node:fs";
import { type FileHandle, lstat, open } from "node:fs/promises";
import path from "node:path";
import { describe, expect, it, onTestFinished } from "vitest";
import { cardJson, cardPng } from "../testing/cards.ts";
import { builtScripts, testFolder } from "../testing/library.ts";
import { CharacterSourceAuthority } from "./source-authority.ts";
import { CharacterImportWorkerPool, type WorkerPoolOptions } from "./worker-pool.ts";

const workerFile = path.join(builtScripts(), "import-worker.js");
const coded = (code: string, more = {}) => expect.objectContaining({ code, ...more });

describe("the source authority", () => {
  function setUp(opening: typeof open = open) {
    const at = testFolder("home", "home/cards", "outside");
    // Eight bytes is exactly the `maxBytes` below, so these files also show that the limit itself
    // is allowed; the nine bytes of `large.json` are one too many.
    for (const folder of ["home/cards", "outside"]) writeFileSync(at(folder, "a.json"), "12345678");
    const fileSystem = { lstat, open: opening };
    return { at, authority: new CharacterSourceAuthority({ roots: [at("home")], maxBytes: 8, fileSystem }) };
  }

  it("reads only regular files below its root", async () => {
    const { at, authority } = setUp();
    writeFileSync(at("home", "large.json"), "123456789");
    symlinkSync(at("home/cards"), at("home", "in"));
    symlinkSync(at("outside"), at("home", "out"));
    symlinkSync(at("home/cards/a.json"), at("home", "link.json"));
    // A linked folder is followed as long as it leads to a place under the root, and the
    // fingerprint then names the real path, not the one asked for.
    const { bytes, fingerprint } = await authority.read("in/a.json");
    expect([String(bytes), fingerprint.canonicalPath]).toEqual(["12345678", at("home/cards/a.json")]);
    // The code depends on how far a path gets. `nowhere/a.json` has no folder to resolve, so no
    // root accepts it and it is unauthorized; `missing.json` lies in a folder that is accepted, so
    // only its own status fails.
    for (const [source, code] of [
      [at("outside/a.json"), "UNAUTHORIZED"],
      ["../outside/a.json", "UNAUTHORIZED"],
      ["out/a.json", "UNAUTHORIZED"],
      ["nowhere/a.json", "UNAUTHORIZED"],
      ["a\0/a.json", "UNAUTHORIZED"],
      ["missing.json", "UNAVAILABLE"],
      ["link.json", "SYMLINK"],
      [at("home"), "NOT_FILE"],
      ["cards", "NOT_FILE"],
      ["large.json", "TOO_LARGE"],
    ] as const)
      await expect(authority.read(source), source).rejects.toEqual(coded(`IMPORT_SOURCE_${code}`));
  });

  it("keeps its root through a change of permissions, but not another folder under its name", async () => {
    const { at, authority } = setUp();
    chmodSync(at("home"), 0o711);
    await authority.read("cards/a.json");
    // Renamed and not deleted: the old folder keeps its inode, so the new one under the same name
    // must have another.
    renameSync(at("home"), at("former"));
    mkdirSync(at("home"));
    await expect(authority.read("cards/a.json")).rejects.toEqual(coded("IMPORT_SOURCE_ROOT_CHANGED"));
  });

  it.each(["before the open", "during the read"])(
    "refuses a file that changes %s, and closes it",
    async (when) => {
      let handle: FileHandle | undefined;
      const { authority } = setUp(async (file, flags) => {
        // This falls between the status taken at admission and the open, so the sizes are 8 and 9
        // and the read stops before its first chunk.
        if (when === "before the open") appendFileSync(file, "x");
        handle = await open(file, flags);
        // Bound before the method is replaced, or the replacement would call itself.
        const read = handle.read.bind(handle) as (...args: unknown[]) => unknown;
        return Object.assign(handle, {
          read(...args: unknown[]) {
            // The buffer was sized for 8 bytes, so the read still fills it completely; only the
            // second status, with its 9 bytes, shows the change.
            appendFileSync(file, "x");
            return read(...args);
          },
        });
      });
      await expect(authority.read("cards/a.json")).rejects.toEqual(coded("IMPORT_SOURCE_CHANGED"));
      // Node sets the descriptor of a closed handle to -1.
      expect(handle?.fd).toBe(-1);
    },
  );
});

describe("the worker pool", () => {
  /** With a script, that runs in place of the real worker. */
  function setUp(script?: string, options: Partial<WorkerPoolOptions> = {}) {
    const file = script ? testFolder()("worker.cjs") : workerFile;
    const prelude = `const port = require("node:worker_threads").parentPort, v8 = require("node:v8");`;
    // The script runs inside the message handler, so it can use `jobId`, `port` and `v8`.
    if (script) writeFileSync(file, `${prelude} port.on("message", ({ jobId }) => { ${script} });`);
    const pool = new CharacterImportWorkerPool({ workerFile: file, timeoutMs: 60_000, ...options });
    // Also ends workers that would never stop by themselves when a test fails halfway.
    onTestFinished(() => pool.close());
    return pool;
  }

  it("tells cards, broken cards and ordinary files apart", async () => {
    const pool = setUp();
    const files = [
      cardPng({ animated: true }),
      Buffer.from("notes"),
      Buffer.from('{"port": '),
      cardJson({ data: { personality: "Keeps a long list.\n".repeat(5000) } }),
      cardPng({ damage: "noCard" }),
      cardPng({ damage: "wrongCrc" }),
      cardJson({ damage: "tooDeep" }),
    ];
    const ordinary = { value: { kind: "ordinaryAttachment" } };
    // The results keep the order of `files`, although two workers run at once and may finish in
    // any order. Seven files fit the defaults: two slots and a queue of eight.
    expect(await Promise.allSettled(files.map((bytes) => pool.parse(bytes)))).toMatchObject([
      { value: { card: { container: "apng", canonical: { name: "Ann" }, isLong: false } } },
      ...[ordinary, ordinary],
      { value: { card: { isLong: true } } },
      ordinary,
      { reason: coded("PNG_CRC_INVALID") },
      {
        reason: coded("CARD_DEPTH_EXCEEDED", {
          limit: "maxDepth",
          message: "Character card could not be parsed",
        }),
      },
    ]);
    // The pool moves a copy to the worker; had it moved the caller's own buffer, this one would
    // now be empty.
    expect(files[0]).toEqual(cardPng({ animated: true }));
  });

  // The first book is refused for its number of entries, with no text in them. The second has only
  // five, but 1,500,000 characters in all: 4,500,000 bytes in UTF-8, and 9,000,000 if each is
  // written as a six-character JSON escape.
  it.each([
    ["many entries", 5500, "", coded("WORLD_BOOK_LIMIT_EXCEEDED", { limitKind: "dataNodes" })],
    ["text that is stored escaped", 5, "\u200b".repeat(300_000), coded("WORLD_BOOK_DATA_TOO_LARGE")],
  ])("refuses a book of %s, which the library could not store", async (_, count, content, refusal) => {
    const card = cardJson({ book: { entries: Array(count).fill({ content }) } });
    await expect(setUp().parse(card)).rejects.toEqual(refusal);
  });

  it.each([
    ["throws", "throw new Error()", "IMPORT_WORKER_CRASH"],
    ["exits", "process.exit(0)", "IMPORT_WORKER_CRASH"],
    ["fills its heap", "for (const all = []; ; ) all.push(new Array(1e5).fill(0.5))", "IMPORT_WORKER_CRASH"],
    ["answers for another job", "port.postMessage({ jobId: 'x', ok: false })", "IMPORT_WORKER_PROTOCOL"],
    [
      "names a foreign code",
      "port.postMessage({ jobId, ok: false, error: { code: 'EIO' } })",
      "IMPORT_WORKER_PROTOCOL",
    ],
    [
      "answers no card",
      "port.postMessage({ jobId, ok: true, payload: v8.serialize({ ok: true }) })",
      "IMPORT_WORKER_PROTOCOL",
    ],
  ])("outlives a worker that %s", async (_, script, code) => {
    const pool = setUp(script);
    await expect(pool.parse(cardJson())).rejects.toEqual(coded(code));
    // Polled, because the caller is answered before the thread has exited.
    await expect.poll(() => pool.stats().active).toBe(0);
  });

  it("ends a worker that takes too long", async () => {
    // The loop never returns to its event loop, so only a termination from outside can end it.
    const pool = setUp("for (;;);", { timeoutMs: 50 });
    await expect(pool.parse(cardJson())).rejects.toEqual(coded("IMPORT_PARSE_TIMEOUT"));
    await expect.poll(() => pool.stats().active).toBe(0);
  });

  it("bounds its queue, frees the place of a cancelled job, and ends all at close", async () => {
    const pool = setUp("", { maxConcurrency: 1, maxQueue: 2, maxQueuedBytes: 10 });
    const giveUp = new AbortController();
    const ask = (length: number, options = {}) =>
      pool.parse(Buffer.alloc(length), options).catch(({ code }) => code);
    // The first job takes the free slot, so its 99 bytes do not count against the queue. The
    // second fills the 10 queued bytes, and the third would make 11, so it is busy.
    const jobs = [ask(99), ask(10, { signal: giveUp.signal }), ask(1)];
    giveUp.abort();
    // The abort has emptied the queue. Two jobs fill its two places, and the last is refused by
    // number, not by bytes.
    jobs.push(ask(1), ask(1), ask(1));
    expect(pool.stats()).toEqual({ active: 1, queued: 2 });
    // Nothing was awaited since the first job, so no worker's answer can come in before `close`
    // settles them all.
    await pool.close();
    const [closed, busy] = ["IMPORT_WORKER_CLOSED", "IMPORT_PARSE_BUSY"];
    expect(await Promise.all(jobs)).toEqual([closed, "IMPORT_PARSE_CANCELLED", busy, closed, closed, busy]);
    expect(pool.stats()).toEqual({ active: 0, queued: 0 });
  });
});
