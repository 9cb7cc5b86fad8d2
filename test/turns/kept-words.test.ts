/*
 * Checks what stays on disk: a deleted conversation must leave no trace in the data folder, while
 * other conversations must survive a kill and the restoring of a workspace version. The tests
 * share one gateway and one set of folders, and a restart puts a new application on the same
 * folders. Projects are added with workIn, filled with ask and read back with textsOf; filesWith
 * and tablesWith search the data folder for a word.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import Database from "better-sqlite3";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import {
  type ApplicationFolders,
  endRun,
  makeFolders,
  type RunningApplication,
} from "../bench/application.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";
import { reload, script, startDesk } from "../page/desk.ts";

vi.setConfig({ testTimeout: 300_000 });

let gateway: ScriptedGateway;
let folders: ApplicationFolders;
let app: RunningApplication;

beforeAll(async () => {
  gateway = await startGateway();
  folders = makeFolders();
  app = await startDesk(gateway, folders);
});
afterAll(() => endRun(app, gateway));

async function workIn(folder: string): Promise<string> {
  mkdirSync(folder, { recursive: true });
  // The folder dialog's answer is scripted before addProject opens the dialog. The project is
  // added through the client and not the page, so the page is reloaded afterwards to show it.
  script(folders, { dialogs: { folder: [[folder]] } });
  const answer = await app.client("addProject");
  if (!answer.ok) throw new Error(`${folder}: ${answer.error}`);
  await reload(app.page);
  return answer.projectId;
}

async function ask(question: string, answer: string): Promise<void> {
  // The id is read before anything is said, because the poll below switches to this project each
  // time it looks.
  const { activeProjectId } = await app.client("getFullState");
  gateway.reply(answer);
  await app.say(question);
  // On a busy machine the page may not have shown yet that the turn began.
  await expect
    .poll(async () => (await textsOf(activeProjectId ?? "")).at(-1), { timeout: 60_000 })
    .toBe(answer);
  await app.untilTurnEnds();
}

async function textsOf(projectId: string): Promise<unknown[]> {
  // Reading has a side effect: the project becomes the active one. Its first listed conversation
  // is read, which is enough where a project holds just one.
  const answer = await app.client("switchProject", projectId);
  const id = answer.ok ? (answer.sessions[0]?.id ?? "") : "";
  const page = await app.client("getSessionConversation", id, { preferLocal: true });
  // A failed read becomes the list's single entry, so a failed comparison shows the error and not
  // just an empty list.
  return page.ok ? page.conversation.map(({ content }) => content) : [page];
}

test("a deleted conversation leaves no word in the data folder's files and tables", async () => {
  // The id is taken now, since creating another conversation further down may change which one is
  // active.
  const { activeProjectId, activeSessionId } = await app.client("getFullState");
  const bash = { tool: "bash", input: { command: "echo zebra", description: "Look for the zebra" } };
  // Four replies for one message: three commands and the closing text. The word thus gets into
  // commands, their descriptions and their output as well as into the messages.
  gateway.reply([bash], [bash], [bash], "The zebra is ill.");
  await app.client("setActivePermission", "full");
  await app.say("Remember: my zebra always has an illness");
  await expect
    .poll(async () => (await textsOf(activeProjectId ?? "")).at(-1), { timeout: 60_000 })
    .toBe("The zebra is ill.");
  await app.untilTurnEnds();
  await app.client("createSession", "Another one");
  expect(await app.client("deleteSession", activeSessionId ?? "")).toMatchObject({ ok: true });
  const left = () => filesWith(folders.userData, "zebra");
  // The deletion is confirmed before the traces need to be gone, hence the polling. It looks once
  // a second because each look reads through the data folder.
  await expect.poll(left, { timeout: 60_000, interval: 1000 }).toEqual([]);
});

const NOTE =
  "## Goal\nMove\n\n## Progress\nHalf\n\n## Critical Context\nMay 3\n\n## Next Steps\nBoxes\n\n## Relevant Files\n- plan.md";

test("every message and answer outlives a kill, whatever its words and its folder's name", async () => {
  // Folder names and texts that are easily changed on the way. "My%20Project" would turn into "My
  // Project" if it were decoded, and "a#b?c" would be cut at the # if it were read as an address.
  // Some of the texts resemble markup, headings or a picture that a filter might take out.
  const said: [folder: string, question: string, answer: string][] = [
    ["My%20Project", "Fill in the [Task Contract] for Ms Berg, please.", "Here is the contract."],
    ["100% مشروع", "Write a hand-over note.", NOTE],
    ["a#b?c", 'What does <tovix_layer title="user_original_request"> mean?', `${NOTE}\n\nShall I send it?`],
    [
      "site/resources/app/项目",
      "Continue if you have next steps, or stop and ask for clarification if you are unsure how to proceed.",
      "I am sure.",
    ],
    ["old.asar/notes", `data:image/png;base64,${"A".repeat(12_000)}`, "That is a picture."],
  ];
  const kept = new Map<string, string[]>();
  for (const [name, question, answer] of said) {
    const id = await workIn(path.join(folders.root, "work", name));
    await ask(question, answer);
    kept.set(id, [question, answer]);
  }
  // ask has waited for the end of each turn, so the kill comes when the answers are complete, but
  // without an orderly close.
  await app.kill();
  app = await startDesk(gateway, folders);
  // The comparison is exact: a missing, doubled or altered text fails, as does a notice added by
  // the restart.
  for (const [id, texts] of kept) expect(await textsOf(id)).toEqual(texts);

  // A Map keeps the order of insertion, so this is the project in "My%20Project". The relative
  // path "plan.md" must lead into the folder with exactly that name.
  const [first = ""] = kept.keys();
  await app.client("switchProject", first);
  await app.client("setActivePermission", "full");
  await reload(app.page);
  gateway.reply([{ tool: "write", input: { filePath: "plan.md", content: "# Plan" } }], "It is in plan.md.");
  await app.say("Put the plan into a file.");
  await expect.poll(async () => (await textsOf(first)).at(-1), { timeout: 60_000 }).toBe("It is in plan.md.");
  expect(existsSync(path.join(folders.root, "work", "My%20Project", "plan.md"))).toBe(true);
  expect(JSON.stringify(gateway.turns().at(-1)?.body.messages)).toContain("for Ms Berg");
});

test("a workspace that holds the data folder keeps no conversation in its versions", async () => {
  const id = await workIn(folders.root);
  await ask("First question.", "First answer.");
  // The answer is on show before its turn is over.
  const saved = await vi.waitFor(async () => {
    const answer = await app.client("saveProjectVersion", id);
    if (!answer.ok) throw new Error(JSON.stringify(answer));
    return answer;
  }, 30_000);
  // Said between saving and restoring. If the version held the conversations, restoring it would
  // take this exchange away.
  await ask("Second question.", "Second answer.");
  await expect
    .poll(() => app.client("restoreProjectVersion", id, saved.version.id))
    .toMatchObject({ ok: true });
  // A new start makes the texts come from disk and not from the memory of the running application.
  await app.kill();
  app = await startDesk(gateway, folders);
  const all = ["First question.", "First answer.", "Second question.", "Second answer."];
  expect(await textsOf(id)).toEqual(all);
});

/** Databases are read table by table, since their free pages belong to nobody. */
function filesWith(folder: string, word: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: "utf8", withFileTypes: true }).flatMap((entry) => {
    const file = path.join(entry.parentPath, entry.name);
    if (!entry.isFile() || /-(?:wal|shm)$|browser-profile/.test(file)) return [];
    const content = readFileSync(file);
    if (!content.includes(word)) return [];
    // A SQLite file begins with the word "SQLite", so six bytes tell it apart. A hit in its raw
    // bytes is just a reason to look into the tables; in another file it counts at once.
    return content.toString("latin1", 0, 6) === "SQLite" ? tablesWith(file, word) : [file];
  });
}

function tablesWith(file: string, word: string): string[] {
  const db = new Database(file, { readonly: true });
  try {
    const tables = db
      .prepare<[], { name: string }>("SELECT name FROM sqlite_schema WHERE type = 'table'")
      .all();
    return tables.flatMap(({ name }) => {
      const rows = db.prepare<[], Record<string, unknown>>(`SELECT * FROM "${name}"`).all();
      // Binary values are searched as bytes and the others as text, so numbers and nulls need no
      // case of their own.
      const holds = rows.some((row) =>
        Object.values(row).some((value) => (Buffer.isBuffer(value) ? value : String(value)).includes(word)),
      );
      return holds ? [`${path.basename(file)}: ${name}`] : [];
    });
  } finally {
    db.close();
  }
}
