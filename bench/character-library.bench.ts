/*
 * Fills a temporary character library with a thousand entries and times its listing, then writes
 * three extreme cards to disk and imports them. Each import goes through the service in two steps:
 * the preview parses the file and hands out a token, and the commit stores what that token stands
 * for. Around both steps a short timer records how long the main thread worked without a break,
 * while the processor time is that of the whole process.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { type CharacterWorlds, openCharacterWorlds } from "../src/main/character-worlds/index.ts";
import { cardJson, cardPng } from "../src/main/character-worlds/testing/cards.ts";
import { PROJECT_ROOT } from "../src/main/config/index.ts";
import { BlobStore, openMessageDatabase } from "../src/main/store/index.ts";
import { cpuMsOf } from "../src/shared/testing/cpu-time.ts";
import { type Figure, median, rounded } from "./figures.ts";

const CHARACTERS = 1000;
const ownerScope = "bench";
const LONG_FIELDS = [
  "description",
  "personality",
  "scenario",
  "first_mes",
  "mes_example",
  "creator_notes",
  "system_prompt",
  "post_history_instructions",
];

/** Imports the largest card that the limits allow, and lists a large library. Processor time, for a busy machine. */
export async function run(): Promise<Figure[]> {
  const folder = mkdtempSync(path.join(tmpdir(), "bench-characters-"));
  const db = openMessageDatabase(path.join(folder, "messages.db"));
  const area = openCharacterWorlds({
    stores: { db, blobs: new BlobStore(path.join(folder, "blobs")) },
    homeFolder: folder,
    scriptsDir: path.join(PROJECT_ROOT, "dist", "main"),
    resolveOwnerScope: () => ownerScope,
    readRollout: () => null,
  });
  try {
    const { characters } = area.repository;
    for (let index = 0; index < CHARACTERS; index++)
      characters.create({ ownerScope, canonical: { name: `No. ${index}` } });
    // The time includes turning the list into JSON as well as reading it.
    const lists = Array.from({ length: 9 }, () => cpuMsOf(() => JSON.stringify(characters.list(ownerScope))));
    const figures = [{ name: `list ${CHARACTERS} characters, ms (goal: under 50)`, value: median(lists) }];
    // The last card holds 160 lists of 10,000 nulls, 1.6 million values. In memory they are one
    // shared list, but JSON writes it out 160 times.
    const cards = {
      "largest JSON card": largestCard("Jason"),
      "largest PNG card": cardPng({ card: largestCard("Ping") }),
      "card with the most values": cardJson({ data: { values: Array(160).fill(Array(10_000).fill(null)) } }),
    };
    for (const [what, bytes] of Object.entries(cards)) {
      // The label serves as file name and has no extension, so the path does not tell JSON from
      // PNG.
      writeFileSync(path.join(folder, what), bytes);
      figures.push(...(await importFigures(area, path.join(folder, what), what)));
    }
    return rounded(figures);
  } finally {
    // The service is closed before the database that it was given, and the folder goes last, when
    // nothing holds its files open.
    await area.service.close();
    db.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Eight fields of almost 1 MiB each, of words that pack like real text. */
function largestCard(name: string): Buffer {
  // A fixed seed gives the same card on every run. It runs on through all eight fields, so their
  // texts differ.
  let seed = 1;
  const word = () => {
    // The product stays below 2 ** 53, so the remainder is exact.
    seed = (seed * 48_271) % 2_147_483_647;
    // Values run from 46,656, which is 1000 in base 36, to 1,551,355, still below 36 ** 4. So all
    // 5,000 possible words have four characters.
    return (46_656 + (seed % 5000) * 301).toString(36);
  };
  // 209,600 words of four characters and the spaces between them make 1,047,999 characters, 577
  // short of 1 MiB.
  const text = () => Array.from({ length: 209_600 }, word).join(" ");
  return cardJson({ name, data: Object.fromEntries(LONG_FIELDS.map((field) => [field, text()])) });
}

async function importFigures(
  { service }: CharacterWorlds,
  sourcePath: string,
  what: string,
): Promise<Figure[]> {
  const preview = await measure(() => service.previewImport({ ownerScope, sourcePath }));
  if (!preview.result.ok) throw new Error(`The ${what} was not taken for a card.`);
  const { previewToken } = preview.result;
  const commit = await measure(() => service.commitImport({ ownerScope, previewToken }));
  return [
    { name: `${what}: read and parse, ms (goal: under 3000)`, value: preview.cpuMs },
    { name: `${what}: longest pause of the main loop, ms (goal: under 50)`, value: preview.longestPauseMs },
    { name: `${what}: longest pause while it is stored, ms`, value: commit.longestPauseMs },
  ];
}

/** The time for which the main thread has run. Where the system does not tell it, the clock's. */
function mainThreadMs(): number {
  if (process.platform !== "linux") return performance.now();
  // The first number in that file is the thread's running time in nanoseconds; parseInt stops at
  // the space after it.
  return Number.parseInt(readFileSync("/proc/thread-self/schedstat", "utf8"), 10) / 1e6;
}

async function measure<Result>(work: () => Promise<Result>) {
  const before = process.cpuUsage();
  let lastTurn = mainThreadMs();
  let longestPauseMs = 0;
  // The main thread's running time between two turns of the timer is work that let no timer in. On
  // Linux, waiting adds nothing to it.
  const turn = () => {
    const now = mainThreadMs();
    longestPauseMs = Math.max(longestPauseMs, now - lastTurn);
    lastTurn = now;
  };
  const timer = setInterval(turn, 2);
  const result = await work().finally(() => clearInterval(timer));
  // Counts the stretch after the last tick, which would otherwise be lost, or the whole work if
  // the timer never fired.
  turn();
  // cpuUsage counts all threads of the process, in microseconds, so work handed to a worker thread
  // is included.
  const { user, system } = process.cpuUsage(before);
  return { result, longestPauseMs, cpuMs: (user + system) / 1000 };
}
