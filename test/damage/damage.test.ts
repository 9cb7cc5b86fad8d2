/*
 * Damages the stored data of a profile, or takes away its room on the disk, and checks that the
 * application recovers what it can and tells the user about the rest. Files are changed between a
 * stop and a new start on the same folders. What was kept is then judged by the page, by the
 * stored conversation and by the messages that the model receives. The tests share one gateway and
 * one profile, and each of them must leave a running application in the shared variable.
 */
import { execFileSync } from "node:child_process";
import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readFileSync,
  rmSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { type Db, openDatabase } from "../../src/main/store/db/index.ts";
import {
  type ApplicationFolders,
  endRun,
  makeFolders,
  type RunningApplication,
  startApplication,
} from "../bench/application.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";
import { beginConversation, rowOf, script, startDesk } from "../page/desk.ts";

// Most of these start the application several times.
vi.setConfig({ testTimeout: 240_000 });

/**
 * The application is replaced at each restart. The helpers below read the variable when they are
 * called, and so they follow the change.
 */
let gateway: ScriptedGateway;
let folders: ApplicationFolders;
let app: RunningApplication;

beforeAll(async () => {
  gateway = await startGateway();
  folders = makeFolders();
  app = await startDesk(gateway, folders);
});

afterAll(() => endRun(app, gateway));

const dataFile = (name: string) => path.join(folders.userData, name);
const shown = (text: string) => app.page.getByText(text).filter({ visible: true }).first().waitFor();
const banner = (text: string) => app.page.locator(".startup-health-banner").filter({ hasText: text });
const lastRequest = () => JSON.stringify(gateway.turns().at(-1)?.body.messages);

async function ask(question: string, answer: string): Promise<void> {
  gateway.reply(answer);
  await app.say(question);
  // The first 20 characters are enough to recognise an answer: of the long one in the first test
  // they are "A long answer. More ".
  await shown(answer.slice(0, 20));
  await app.untilTurnEnds();
}

async function restart(meanwhile: () => void = () => undefined): Promise<void> {
  await app.stop();
  // Runs while no application has the profile open, so files can be removed or overwritten without
  // being written back.
  meanwhile();
  app = await startDesk(gateway, folders);
}

async function storedTexts(): Promise<unknown[]> {
  const { activeSessionId } = await app.client("getFullState");
  const page = await app.client("getSessionConversation", activeSessionId ?? "", { preferLocal: true });
  // On a failure the answer itself becomes the only element, so a failed comparison shows the
  // error instead of an empty list.
  return page.ok ? page.conversation.map(({ content }) => content) : [page];
}

function inDatabase<Result>(use: (db: Db) => Result): Result {
  const db = openDatabase(dataFile("messages.db"));
  try {
    return use(db);
  } finally {
    // Closed even when the callback throws, so that the application can open the database
    // afterwards.
    db.close();
  }
}

test("a lost list of workspaces, a damaged message and a garbled lock hide nothing without a word", async () => {
  await ask("First question.", `A long answer. ${"More words. ".repeat(60)}The very end.`);
  // Kept in memory, because the second restart deletes both the list and its backup, and the third
  // puts this copy back.
  const list = readFileSync(dataFile("projects.json"));
  await restart(() => {
    // Only the main file goes here, so the list can be restored from its backup. The lock is
    // filled with 1200 bytes that are no lock, and the start must get past it.
    rmSync(dataFile("projects.json"));
    writeFileSync(dataFile("instance.lock"), "stray bytes ".repeat(100));
  });
  await shown("The very end.");
  await banner("(projects.json) was missing or damaged and has been restored").waitFor();

  await restart(() => {
    for (const name of ["projects.json", "projects.json.bak"]) rmSync(dataFile(name));
  });
  await banner("are hidden (1)").waitFor();
  // With both copies gone a fresh workspace is active, and it has no messages. The old
  // conversation is counted as hidden in the banner.
  expect(await storedTexts()).toEqual([]);

  await restart(() => {
    writeFileSync(dataFile("projects.json"), list);
    // Replaces the envelope of the assistant's messages with a single zero byte, and leaves the
    // other columns as they are.
    inDatabase((db) => db.run("UPDATE messages SET envelope_blob = x'00' WHERE role = 'assistant'"));
  });
  await shown("First question.");
  await shown("A long answer.");
  await banner("A stored message is damaged").waitFor();
  await ask("Second question.", "Second answer.");
  // The answer is about 750 characters long, and its very end still reaches the model, although
  // the envelope can no longer be read.
  expect(lastRequest()).toContain("The very end.");
});

test("zeroed pages in the database are repaired, at the start and at a send, and the user is told", async () => {
  await beginConversation(app.page, "Zeroed");
  await ask("First question.", "First answer.");
  // Returns a function for restart to call once the application has stopped. The pages are looked
  // up first, since the query needs a database that is still whole.
  const zeroPagesOf =
    (...patterns: string[]) =>
    () => {
      // SQLite's dbstat table lists the pages of each table and index by name, and GLOB selects
      // the names.
      const pagesOf = "SELECT pageno, pgsize FROM dbstat WHERE name GLOB ?";
      const pages = inDatabase((db) =>
        patterns.flatMap((pattern) => db.all<{ pageno: number; pgsize: number }>(pagesOf, pattern)),
      );
      // The mode r+ writes into the existing file without cutting it short.
      const descriptor = openSync(dataFile("messages.db"), "r+");
      // Pages are numbered from 1, so page 3 of 4096 bytes each begins at byte 8192.
      for (const { pageno, pgsize } of pages)
        writeSync(descriptor, Buffer.alloc(pgsize), 0, pgsize, (pageno - 1) * pgsize);
      closeSync(descriptor);
    };
  // These tables belong to the full-text index, which can be built again from the messages. That
  // is why the banner may say that nothing was lost.
  await restart(zeroPagesOf("messages_fts_[di]*"));
  await ask("Second question.", "Second answer.");
  await banner("No message was lost").waitFor();

  // These tables are not the search index, so the banner is more careful here. The messages are
  // all there even so, as the count below shows.
  await restart(zeroPagesOf("turn_*", "task_*"));
  await banner("some messages may be missing").waitFor();
  await ask("Third question.", "Third answer.");
  // Three questions and three answers.
  expect(await storedTexts()).toHaveLength(6);
  expect(lastRequest()).toContain("First answer.");
});

// The limit holds for any user, and for the main process alone: the engine goes on answering.
describe.runIf(process.platform === "linux")("a disk that takes no more", () => {
  // The colon after the number sets the soft limit alone. The hard limit stays as it was, so the
  // soft one can be raised again without special rights.
  const limitFileSize = (bytes: number | "unlimited") =>
    execFileSync("prlimit", ["--pid", String(app.process.pid), `--fsize=${bytes}:`]);

  test("an answer that streams meanwhile is kept, the user is told, and it is stored when there is room", async () => {
    await beginConversation(app.page, "Full disk");
    // Empties the record of turns, so that the count at the end covers this test only.
    gateway.forget();
    let goOn: () => void = () => undefined;
    const until = new Promise<void>((resolve) => {
      // The function given to a Promise runs at once, so goOn is already the real resolver when
      // the gateway starts to wait.
      goOn = resolve;
    });
    gateway.reply([{ text: "The beginning. " }, { until }, { text: "And the end.", pieces: 4 }]);
    await app.say("Tell me.");
    await shown("The beginning.");
    // Set after the beginning has arrived and before the rest is let go, so the room runs out in
    // the middle of an answer.
    limitFileSize(0);
    goOn();
    await shown("And the end.");
    await app.untilTurnEnds();
    await banner("not saved yet").waitFor();

    // The page loses what it held, so the text shown after this must come from the main process.
    await app.page.reload();
    await shown("The beginning. And the end.");
    await banner("not saved yet").waitFor();
    await app.say("Is this one lost?");
    await shown("could not be saved");
    // A message that cannot be stored is not sent. Its words stay in the prompt for another try.
    expect(await app.page.locator("#promptInput").inputValue()).toBe("Is this one lost?");

    limitFileSize("unlimited");
    await banner("not saved yet").waitFor({ state: "detached" });
    // The process is killed as soon as the banner has gone, so the answer must already be on the
    // disk by then and cannot wait for an orderly end.
    await app.kill();
    app = await startDesk(gateway, folders);
    await shown("The beginning. And the end.");
    await ask("Go on.", "Going on.");
    expect(await storedTexts()).toEqual(["Tell me.", "The beginning. And the end.", "Go on.", "Going on."]);
    // Two turns, "Tell me." and "Go on.". The refused question never reached the gateway.
    expect([gateway.turns().length, lastRequest().includes("And the end.")]).toEqual([2, true]);
  });

  test("every change is refused in words, and is not there before or after a restart", async () => {
    const [first] = (await app.client("getFullState")).projects;
    const [firstId, firstSessionId] = [first?.id ?? "", first?.sessions[0]?.id ?? ""];
    const other = path.join(folders.root, "other");
    mkdirSync(other);
    script(folders, { dialogs: { folder: [[other]] } });
    await app.client("addProject");
    await app.client("createSession", "Second", firstId);
    // Long enough that the list of workspaces fits under a limit that the index passes.
    for (let count = 0; count < 5; count += 1) await app.client("createSession", "More", firstId);
    await app.page.reload();
    // Picks out the parts that the refused changes would touch, so that unrelated state cannot
    // disturb the comparison.
    const stateOf = async () => {
      const { activeProjectId, activeSessionId, projects } = await app.client("getFullState");
      return { activeProjectId, activeSessionId, projects };
    };
    const before = await stateOf();
    const second = before.projects.find(({ id }) => id !== firstId);
    const refusal = { ok: false, error: "DISK_FULL" };

    // Ten bytes above the present size let the list be written once more at nearly the same
    // length, while a larger file is refused. Below, a limit of 0 refuses any write to a file.
    limitFileSize(readFileSync(dataFile("projects.json")).length + 10);
    expect(await app.client("switchSession", second?.sessions[0]?.id ?? "")).toEqual(refusal);
    expect(await app.client("switchProject", second?.id ?? "")).toEqual(refusal);
    expect(await app.client("createSession", "New", second?.id ?? "")).toEqual(refusal);
    expect(await app.client("removeProject", firstId)).toEqual(refusal);
    limitFileSize(0);
    expect(await app.client("renameProject", firstId, "Renamed")).toEqual(refusal);
    expect(await app.client("renameSession", firstSessionId, "Renamed")).toEqual(refusal);
    expect(await app.client("archiveSession", firstSessionId)).toEqual(refusal);
    expect(await app.client("setSessionPermission", firstSessionId, "full")).toEqual(refusal);
    expect(await app.client("setLocale", "ar")).toEqual(refusal);
    // The same refusal by way of the menu, where the user has to read a sentence and not a code.
    await rowOf(app.page, "Second").click({ button: "right" });
    await app.page.getByRole("menuitem", { name: "Delete" }).click();
    await shown("The disk is full");

    // Compared in the running application first, so a change that was refused on the disk must not
    // linger in memory.
    expect([await stateOf(), await app.client("getLocale")]).toMatchObject([before, { locale: "en" }]);
    await app.kill();
    // The limit belonged to the killed process, so the new one can write again. It shows what
    // really is on the disk.
    app = await startDesk(gateway, folders);
    expect(await stateOf()).toEqual(before);
  });
});

test("a start beside another profile leaves its folder alone, whether an application runs in it or not", async () => {
  await beginConversation(app.page, "Beside");
  await ask("First question.", "First answer.");
  // Placed beside the first profile under the same parent folder, where a search for older data
  // could come upon it.
  const beside = { ...folders, userData: path.join(path.dirname(folders.userData), "second") };
  // In the first round the application still runs in the neighbouring profile, in the second it
  // has been stopped.
  for (const isRunning of [true, false]) {
    if (!isRunning) await app.stop();
    const second = await startApplication({ folders: beside });
    const { projects } = await second.client("getFullState");
    await second.stop();
    // One session without messages: nothing of the neighbour's conversation was taken over.
    expect(projects.flatMap(({ sessions }) => sessions.map(({ messageCount }) => messageCount))).toEqual([0]);
  }
  app = await startDesk(gateway, folders);
  // The first profile was not moved away as a backup, and the conversation below goes on with all
  // four texts.
  expect(existsSync(`${folders.userData}.migrated-backup`)).toBe(false);
  await ask("Second question.", "Second answer.");
  expect(await storedTexts()).toHaveLength(4);
});
