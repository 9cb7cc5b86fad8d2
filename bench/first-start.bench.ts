/*
 * Starts the application repeatedly on two sets of folders, one left empty and one filled with old
 * conversation files, and compares the starts. Both sets first get an unmeasured start, because
 * the old files are added to a workspace that this start creates. The next start of the full set
 * carries the import and is reported by itself. Only then come the alternating starts for the
 * medians, and last a few sends on each set. One scripted gateway serves them all.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import {
  type ApplicationFolders,
  makeFolders,
  type RunningApplication,
  removeFolders,
  startApplication,
} from "../test/bench/application.ts";
import { type ScriptedGateway, startGateway } from "../test/bench/gateway.ts";
import { type Figure, median, rounded } from "./figures.ts";
import { longestWaitDuring } from "./main-loop.ts";
import { costOf, processorTimeOf } from "./process-figures.ts";
import { enterToRequest, untilEngineRests } from "./workbench.ts";

const CONVERSATIONS = 2000;
const STARTS = 5;
const MESSAGES = 8;
/**
 * One limit for both waits of `untilImported`: for the files to go, and for the writing after them
 * to calm down.
 */
const IMPORT_LIMIT_MS = 180_000;

/**
 * The real application with 2,000 conversations, beside an empty one. At its first start they are the files of an
 * earlier version, which move into the database.
 */
export async function run(): Promise<Figure[]> {
  const gateway = await startGateway();
  const [empty, full] = [makeFolders(), makeFolders()];
  // Runs one whole life of the application: start, optional `use`, stop. The stop sits in a
  // `finally`, so a failing `use` leaves no process holding the folders that the next start needs.
  const start = async <Result>(
    folders: ApplicationFolders,
    use?: (app: RunningApplication) => Promise<Result>,
  ) => {
    const before = performance.now();
    const app = await startApplication({ gatewayUrl: gateway.url, folders });
    // Both figures are read before `use` runs, so importing or sending is not part of them.
    const [took, processorTime] = [performance.now() - before, processorTimeOf(app.process.pid)];
    try {
      return { took, processorTime, result: await use?.(app) };
    } finally {
      await app.stop();
    }
  };
  try {
    await start(empty);
    await start(full);
    // `start` has awaited the stop by now, so nothing else is writing the index while it is read
    // and replaced.
    writeOldConversations(full);
    // Has to come before the rounds below. It returns once the old files are gone, so those later
    // starts measure a database that is already filled.
    const first = await start(full, (app) => longestWaitDuring(app.page, () => untilImported(app)));
    // In turns, so that whatever else the machine is at weighs on both alike.
    const rounds = [];
    for (let count = 0; count < STARTS; count += 1)
      rounds.push([await start(empty), await start(full)] as const);
    const few = rounds.map(([one]) => one);
    const many = rounds.map(([, other]) => other);
    // With five starts this is the third in order, so one or two slow outliers do not move it.
    const middle = (starts: typeof few, figure: "took" | "processorTime") =>
      median(starts.map((one) => one[figure]));
    const sendWithFew = (await start(empty, (app) => sendMessages(app, gateway))).result;
    const sendWithMany = (await start(full, (app) => sendMessages(app, gateway))).result;
    // Two digits matter for the ratio: with one, 1.26 and 1.34 would both read 1.3.
    return rounded(
      [
        {
          name: "start to a usable window, empty, median, ms (goal: under 1500)",
          value: middle(few, "took"),
        },
        { name: "  main process until then, ms of processor time", value: middle(few, "processorTime") },
        { name: "the same with 2,000 conversations, ms", value: middle(many, "took") },
        { name: "  main process until then, ms of processor time", value: middle(many, "processorTime") },
        {
          name: "  times the empty start (goal: at most 1.25)",
          value: middle(many, "took") / middle(few, "took"),
        },
        { name: "first start on 2,000 conversations of an earlier version, ms", value: first.took },
        {
          name: "  longest wait of the page while they are imported, ms (goal: under 50)",
          value: first.result?.longest ?? Number.NaN,
        },
        { name: "Enter to the model request, empty, median, ms", value: sendWithFew?.wait ?? Number.NaN },
        { name: "  written for a short turn, KB", value: sendWithFew?.written ?? Number.NaN },
        { name: "the same with 2,000 conversations, ms", value: sendWithMany?.wait ?? Number.NaN },
        { name: "  written for a short turn, KB", value: sendWithMany?.written ?? Number.NaN },
      ],
      2,
    );
  } finally {
    await gateway.stop();
    for (const folders of [empty, full]) removeFolders(folders);
  }
}

/**
 * The first message after the rest is sent but not counted. The eight that follow go one after
 * another, each awaited before the next, so their waits do not overlap.
 */
async function sendMessages(app: RunningApplication, gateway: ScriptedGateway) {
  await untilEngineRests(app);
  await enterToRequest(app, gateway);
  const waits: number[] = [];
  const { written } = await costOf(app.process.pid, async () => {
    while (waits.length < MESSAGES) waits.push(await enterToRequest(app, gateway));
  });
  // The bytes cover all eight messages together: 400,000 written would give 50 KB for each turn.
  return { wait: median(waits), written: written / 1000 / MESSAGES };
}

const transcriptsOf = ({ userData }: ApplicationFolders) => path.join(userData, "session-messages");

/** A file that was imported leaves its folder. After the last one, the records are brought to today's form. */
async function untilImported(app: RunningApplication): Promise<void> {
  const folder = transcriptsOf(app.folders);
  const deadline = performance.now() + IMPORT_LIMIT_MS;
  // A missing folder counts as imported. It is asked for first because `readdirSync` throws when
  // the folder does not exist.
  while (existsSync(folder) && readdirSync(folder).some((name) => name.endsWith(".json"))) {
    if (performance.now() > deadline) throw new Error("The old conversations were not imported in time.");
    await pause(250);
  }
  // The requests that watch the page's wait write next to nothing.
  while ((await costOf(app.process.pid, () => pause(1000))).written > 100_000) {
    if (performance.now() > deadline) throw new Error("The work after the import did not end in time.");
  }
}

/** Adds them to the one workspace of an application that is stopped. */
function writeOldConversations(folders: ApplicationFolders): void {
  const indexFile = path.join(folders.userData, "sessions-index.json");
  const index = JSON.parse(readFileSync(indexFile, "utf8")) as { sessions: Record<string, object[]> };
  // The index maps a project's id to its list of conversations; only the first entry is used.
  const [workspace] = Object.entries(index.sessions);
  if (!workspace) throw new Error("The first start made no workspace.");
  const [projectId, sessions] = workspace;
  mkdirSync(transcriptsOf(folders), { recursive: true });
  const time = "2025-01-01T00:00:00.000Z";
  for (let number = 0; number < CONVERSATIONS; number += 1) {
    const id = `conversation-${number}`;
    // Even positions are the user's and odd ones the assistant's. Each text has 440 characters
    // after its number, so a conversation holds about 9 KB and the whole set 40,000 messages.
    const messages = Array.from({ length: 20 }, (_, at) => ({
      id: `${id}-${at}`,
      role: at % 2 ? "assistant" : "user",
      content: `${number}.${at} ${"some words ".repeat(40)}`,
      timestamp: time,
    }));
    writeFileSync(path.join(transcriptsOf(folders), `${id}.json`), JSON.stringify({ messages }));
    const title = `Conversation ${number}`;
    // `sessions` is the very array inside `index`, so pushing here is what changes the index
    // written after the loop. The id must match the name of the transcript file.
    sessions.push({ id, projectId, title, createdAt: time, updatedAt: time, messageCount: messages.length });
  }
  writeFileSync(indexFile, JSON.stringify(index));
}
