/*
 * Runs the complete set of start-up migrations through runDataMigrations on a data folder built
 * for each test, and checks the files and database rows that remain. The path helpers and the
 * start function share one folder variable and one mock for the engine cache, both renewed before
 * each test. Several tests start more than once, because what one start leaves on disk decides
 * what the next one does.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { installedCliBasename, legacyInstalledCliBasenames } from "../config/index.ts";
import { openDatabase } from "../store/db/index.ts";
import { runDataMigrations } from "./index.ts";

let folder = "";
const at = (...names: string[]) => path.join(folder, "data", ...names);
const readText = (...names: string[]) => readFileSync(at(...names), "utf8");
const readJson = (...names: string[]) => JSON.parse(readText(...names));
const resetSessionEngineCache = vi.fn();
const start = () => runDataMigrations({ resetSessionEngineCache });

function write(name: string, content: unknown): void {
  mkdirSync(path.dirname(at(name)), { recursive: true });
  writeFileSync(at(name), typeof content === "string" ? content : JSON.stringify(content));
}

beforeEach(() => {
  folder = folderForTest();
  for (const name of ["APPDATA", "LOCALAPPDATA"]) vi.stubEnv(name, "");
  // Points straight at the data folder. With this variable set, no earlier data folders are
  // searched for, so these tests cover only the steps within one folder.
  vi.stubEnv("TOVIX_USER_DATA_DIR", at());
  vi.stubEnv("TOVIX_HOME", folder);
  vi.stubEnv("TOVIX_DOCUMENTS_DIR", folder);
  // Kept fixed so that repeated starts count as the same version; the test about engine changes
  // raises it to 1.0.1.
  vi.stubEnv("TOVIX_APP_VERSION", "1.0.0");
  vi.stubEnv("OPENCODE_BIN", path.join(folder, "engine"));
  writeFileSync(path.join(folder, "engine"), "engine");
  vi.spyOn(console, "info").mockReturnValue();
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
  resetSessionEngineCache.mockReset();
  mkdirSync(at());
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

test("former names get their present ones, and a second start changes nothing", () => {
  // Takes the last two former names. Both files are present, and the one listed first has to win,
  // with the other one gone afterwards.
  const [firstCli = "", secondCli = ""] = legacyInstalledCliBasenames().slice(-2);
  write(`claude-bin/${firstCli}`, "first");
  write(`claude-bin/${secondCli}`, "second");
  write("tovix-config/skills/kept/SKILL.md", "today's");
  write("claude-config/skills/kept/SKILL.md", "earlier");
  write("claude-config/skills/mine/SKILL.md", "mine");
  write("claude-config/skills/claude-vision/SKILL.md", "vision");
  // A stray file that must not keep the emptied claude-config folder from being removed.
  write("claude-config/.DS_Store", "");
  // The spaces and line breaks around both guides are there to show the trimming: the earlier text
  // is appended under a heading, with one blank line before and after that heading.
  write("claude-config/CLAUDE.md", " old advice \n");
  write("tovix-config/AGENT.md", "advice\n\n");
  // The token "first" fills the empty TOVIX_API_KEY, so "second" comes too late. The empty model
  // gives no new key, and the base URL "old" loses to "new". None of the former keys remains.
  write("claude-config/settings.json", {
    theme: "dark",
    env: {
      ANTHROPIC_AUTH_TOKEN: "first",
      ANTHROPIC_API_KEY: "second",
      ANTHROPIC_MODEL: "",
      TOVIX_API_KEY: "",
      ANTHROPIC_BASE_URL: "old",
      TOVIX_API_BASE_URL: "new",
    },
  });
  write("skills-state.json", { skills: { "claude-vision": { id: "claude-vision", enabled: true } } });

  start();

  expect(readText("tovix-bin", installedCliBasename())).toBe("first");
  expect(readdirSync(at("tovix-bin"))).toHaveLength(1);
  expect(readdirSync(at("tovix-config", "skills")).sort()).toEqual(["kept", "mine", "tovix-vision"]);
  expect(readText("tovix-config", "skills", "kept", "SKILL.md")).toBe("today's");
  expect(readText("tovix-config", "AGENT.md")).toBe(
    "advice\n\n## Preserved Legacy Guide Content\n\nold advice\n",
  );
  expect(readJson("tovix-config", "settings.json")).toEqual({
    theme: "dark",
    env: { TOVIX_API_KEY: "first", TOVIX_API_BASE_URL: "new" },
  });
  expect(statSync(at("tovix-config", "settings.json")).mode & 0o077).toBe(0);
  expect(readJson("skills-state.json").skills).toEqual({
    "tovix-vision": { id: "tovix-vision", enabled: true },
  });
  for (const name of ["claude-bin", "claude-config", "tovix-config/CLAUDE.md"])
    expect(existsSync(at(name))).toBe(false);

  // The change time moves with a write or rename even when the content stays the same, so equal
  // stamps show that the second start didn't rewrite these files.
  const stamps = () =>
    readdirSync(at(), { recursive: true }).map((name) => `${name} ${statSync(at(String(name))).ctimeMs}`);
  const before = stamps();
  start();
  expect(stamps()).toEqual(before);
});

test("another engine or version starts every conversation afresh, the same one does not", () => {
  const session = { id: "a", agentResumeBinding: 1, legacyContextHydratedAt: "then" };
  const save = () =>
    write("sessions-index.json", { sessions: { p: [{ ...session, agentResumeId: "r" }, { id: "b" }] } });
  const resumeId = () => readJson("sessions-index.json").sessions.p[0].agentResumeId;
  // Only the first call throws. The expected calls for both "a" and "b" show that one failed reset
  // doesn't stop the next.
  resetSessionEngineCache.mockImplementationOnce(() => {
    throw new Error("in use");
  });
  save();
  start();
  // The first start has no earlier engine on record and counts as a change: the resume id moves to
  // the former ones and the hydration mark goes, while the binding stays.
  expect(readJson("sessions-index.json").sessions.p).toEqual([
    { id: "a", agentResumeBinding: 1, formerEngineSessionIds: ["r"] },
    { id: "b" },
  ]);
  expect(resetSessionEngineCache.mock.calls).toEqual([["a"], ["b"]]);
  // Puts the resume id back, so the next start shows that the same version leaves it alone.
  save();
  start();
  expect(resumeId()).toBe("r");
  vi.stubEnv("TOVIX_APP_VERSION", "1.0.1");
  start();
  expect(resumeId()).toBe(undefined);
});

test("a few orphan transcripts become conversations, many are only noted", () => {
  const transcript = (id: string, count: number) =>
    write(`session-messages/${id}.json`, { messages: Array(count).fill({ role: "user" }) });
  // The active project is the second in the list, so a recovery that simply took the first would
  // put the conversation under "o".
  write("projects.json", { activeProjectId: "p", projects: [{ id: "o" }, { id: "p" }] });
  write("deleted-sessions.json", { sessions: { deleted: {} } });
  // Only "one" qualifies: "empty" has no messages and "deleted" is on the list of deleted
  // conversations.
  for (const [id, count] of Object.entries({ one: 2, empty: 0, deleted: 3 })) transcript(id, count);
  start();
  const list = () => readJson("sessions.json").sessions.p;
  expect(list()).toMatchObject([
    { id: "one", title: "恢复的历史会话", messageCount: 2, recoveredFromLegacyMessages: true },
  ]);
  // Four new orphans beside a list that now holds "one" exceed the limit of three, so none of them
  // is added and the manifest counts all four.
  for (const id of ["a", "b", "c", "d"]) transcript(id, 1);
  start();
  expect(list()).toHaveLength(1);
  expect(readJson("legacy-message-recovery.json").skippedBulkOrphanRecovery).toMatchObject({
    count: 4,
    limit: 3,
  });
});

test("without a list of conversations every transcript gets one, and keeps it", () => {
  write("projects.json", { projects: [{ id: "p" }] });
  for (const id of ["a", "b", "c", "d", "e"])
    write(`session-messages/${id}.json`, { messages: [{ role: "user" }] });
  // The first start recovers all five because there is no list. The second finds five recovered
  // conversations and must not archive two of them, which the stored listWasLost flag prevents.
  for (const _start of [1, 2]) {
    start();
    const { p } = readJson("sessions.json").sessions;
    expect(p.map(({ id, status }: Record<string, string>) => `${id} ${status}`).sort()).toEqual(
      ["a", "b", "c", "d", "e"].map((id) => `${id} idle`),
    );
  }
});

test("of the conversations recovered in bulk the newest three stay in view, and those that were gone on with", () => {
  const dayOf = (day: number) => `2024-01-0${day}T00:00:00.000Z`;
  // There is no createdAt, so the comparison with updatedAt is against NaN and false: these count
  // as conversations nobody went on with.
  const recovered = (id: string, day: number) => ({ id, title: "恢复的历史会话", updatedAt: dayOf(day) });
  // Created in December and updated in January, so it counts as gone on with and takes up none of
  // the three places.
  const used = { ...recovered("used", 1), createdAt: "2023-12-01T00:00:00.000Z" };
  // Archived by an earlier migration although it was in use; the start has to bring it back to
  // idle.
  const wronged = { ...used, id: "wronged", status: "archived", recoveryArchivedByMigration: true };
  write("projects.json", { projects: [{ id: "p" }] });
  const sessions = {
    p: [
      ...[recovered("1", 1), recovered("5", 5), recovered("2", 2), recovered("4", 4), recovered("3", 3)],
      ...[used, wronged],
    ],
  };
  write("sessions-index.json", { activeSessionId: "1", sessions });
  start();
  const stored = readJson("sessions-index.json");
  const archived = stored.sessions.p.filter((session: { status?: string }) => session.status === "archived");
  // Of days 1 to 5 the newest three, 5, 4 and 3, stay. The active conversation "1" is among the
  // archived, so the newest visible one, "5", becomes active.
  expect(archived.map((session: { id: string }) => session.id)).toEqual(["1", "2"]);
  expect(stored.activeSessionId).toBe("5");
});

test("pasted guidance leaves the engine's database, and messages without anything to say", () => {
  mkdirSync(at("opencode-shared"));
  const db = openDatabase(at("opencode-shared", "opencode.db"));
  db.exec("CREATE TABLE message (id TEXT); CREATE TABLE part (data TEXT, message_id TEXT);");
  db.exec("INSERT INTO message VALUES ('guided'), ('both'), ('empty'), ('asked');");
  // Contains the same heading, but within a question that carries a turn id in its metadata, so it
  // has to stay.
  const question = JSON.stringify({ text: "What is # 青岚全局说明?", metadata: { tovixTurnId: "turn_1" } });
  db.run("INSERT INTO part VALUES (?, 'asked')", question);
  // "guided" loses its only part and goes with it. "both" loses the guidance but keeps "hello",
  // and so the message stays. "empty" never had a part and goes too.
  db.exec(
    `INSERT INTO part VALUES ('"# 青岚全局说明 …"', 'guided'), ('x # 青岚全局说明', 'both'), ('hello', 'both');`,
  );
  start();
  expect(db.all("SELECT * FROM message")).toEqual([{ id: "both" }, { id: "asked" }]);
  expect(db.all("SELECT data FROM part")).toEqual([{ data: question }, { data: "hello" }]);
  db.close();
});

test("a step that fails leaves its files alone and does not keep the others from running", () => {
  write("projects.json", { projects: [{ id: "p" }] });
  write("sessions-index.json", "{broken");
  // Would be an orphan to recover, but the damaged list stops the recovery, so that list must not
  // be replaced by a new one.
  write("session-messages/one.json", [{ role: "user" }]);
  write("claude-bin/tool", "tool");
  // A file with the name of the target folder makes the move of the tool fail.
  write("tovix-bin", "a file where the folder should be");
  write("claude-config/settings.json", {});
  start();
  expect(readText("sessions-index.json")).toBe("{broken");
  expect(readText("claude-bin", "tool")).toBe("tool");
  // The settings still arrive, although moving the tool failed and the list of conversations can't
  // be read.
  expect(existsSync(at("tovix-config", "settings.json"))).toBe(true);
});
