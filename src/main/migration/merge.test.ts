/*
 * Runs the merge of earlier data folders on real files and databases, then checks both today's
 * folder and what became of the earlier one. Most tests lay out the two folders with the write and
 * store helpers, call migrateLegacyUserDataRoot and read files or rows back. The path helpers
 * share one folder variable, which is set anew before each test. Detection of earlier folders and
 * the merging of message lists are also tested directly.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import path from "node:path";
import { gzipSync } from "node:zlib";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { bindRuntimePaths } from "../config/index.ts";
import { mergeSessionMessages } from "../sessions/index.ts";
import { openDatabase } from "../store/db/index.ts";
import { openMessageDatabase } from "../store/schema/index.ts";
import { legacyUserDataRoots } from "./earlier-folders.ts";
import { migrateLegacyUserDataRoot } from "./merge-earlier-folders.ts";

/**
 * Set in beforeEach. The helpers below read it when called, so a path built at module level would
 * miss the test's folder.
 */
let folder = "";
const at = (...names: string[]) => path.join(folder, ...names);
const current = (...names: string[]) => at("tovix-workbench", ...names);
const earlier = (...names: string[]) => at("青岚", ...names);
const readJson = (file: string) => JSON.parse(readFileSync(file, "utf8"));

/**
 * A string goes to disk as it is, which lets a test place broken JSON; other content is serialized
 * first.
 */
function write(file: string, content: unknown): void {
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, typeof content === "string" ? content : JSON.stringify(content));
}

function store(file: string, rows: [session: string, id: string, envelope?: object][]): void {
  mkdirSync(path.dirname(file), { recursive: true });
  const db = openMessageDatabase(file);
  // The sequence counts through all rows given, not per conversation: a fourth row gets 4 even if
  // it is the first of its conversation. Tests that expect 1 there show that the merge numbers
  // anew.
  rows.forEach(([session, id, envelope], seq) => {
    const blob = envelope ? gzipSync(JSON.stringify(envelope)) : null;
    const insert =
      "INSERT INTO messages (session_id, seq, id, role, created_at, preview, envelope_blob) VALUES (?, ?, ?, 'user', 1, ?, ?)";
    db.run(insert, session, seq + 1, id, id, blob);
  });
  db.close();
}

function query(sql: string): unknown[] {
  const db = openDatabase(current("messages.db"));
  try {
    // Joins the columns of a row with spaces, so that a row reads like "x 1 x1" in the
    // expectations.
    return db.all(sql).map((row) => Object.values(row).join(" "));
  } finally {
    db.close();
  }
}

beforeEach(() => {
  folder = folderForTest();
  for (const name of ["APPDATA", "LOCALAPPDATA"]) vi.stubEnv(name, "");
  // Has to be empty here: with a value, legacyUserDataRoots finds no folders, as a later test
  // shows.
  vi.stubEnv("TOVIX_USER_DATA_DIR", "");
  bindRuntimePaths({ userData: current() });
  vi.stubEnv("TOVIX_HOME", folder);
  vi.stubEnv("TOVIX_DOCUMENTS_DIR", folder);
  vi.spyOn(console, "info").mockReturnValue();
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(process.stderr, "write").mockReturnValue(true);
  mkdirSync(current());
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

test("earlier data is added to today's and then set aside", () => {
  write(current("projects.json"), { activeProjectId: "A", projects: [{ id: "A", path: "/p" }] });
  write(current("sessions-index.json"), { activeSessionId: "a", sessions: { A: [{ id: "a" }] } });
  write(current("deleted-sessions.json"), { sessions: { gone: {} } });
  // B has the same path as today's A, so it must not appear as a second project, and its
  // conversation b has to end up under A. C is new and comes over with its own id.
  write(earlier("projects.json"), {
    projects: [
      { id: "B", path: "/p" },
      { id: "C", path: "/q" },
    ],
  });
  // The conversation "gone" is on today's list of deleted ones and must stay out.
  write(earlier("sessions-index.json"), { sessions: { B: [{ id: "b" }, { id: "gone" }], C: [{ id: "c" }] } });
  write(earlier("model-settings.json"), { key: "secret" });
  write(earlier("tovix-config", "skills", "mine", "SKILL.md"), "earlier");
  write(current("tovix-config", "skills", "own", "SKILL.md"), "current");
  write(earlier("opencode-shared", "opencode.db"), "earlier");
  write(earlier("opencode-shared", "opencode.db-wal"), "earlier log");
  write(current("opencode-shared", "opencode.db"), "current");

  migrateLegacyUserDataRoot();

  expect(readJson(current("projects.json"))).toEqual({
    activeProjectId: "A",
    projects: [
      { id: "A", path: "/p" },
      { id: "C", path: "/q" },
    ],
  });
  expect(readJson(current("sessions-index.json"))).toEqual({
    activeSessionId: "a",
    sessions: { A: [{ id: "a" }, { id: "b", projectId: "A" }], C: [{ id: "c", projectId: "C" }] },
  });
  // The mask keeps the bits for group and others: 0o600 gives 0, while 0o644 would give 0o044 and
  // fail.
  expect(statSync(current("model-settings.json")).mode & 0o077).toBe(0);
  expect(readdirSync(current("tovix-config", "skills")).sort()).toEqual(["mine", "own"]);
  // The log of another database would damage this one.
  expect(readdirSync(current("opencode-shared"))).toEqual(["opencode.db"]);
  // The earlier folder has been renamed, and under its new name it is no longer found as earlier
  // data.
  expect(readdirSync(folder).sort()).toEqual(["tovix-workbench", "青岚.migrated-backup"]);
  expect(legacyUserDataRoots()).toEqual([]);
});

test("earlier messages follow today's, with their images and without discarded conversations", () => {
  // The image file lies in a folder named after the first two characters of its hash, hence "aa"
  // further down.
  const hash = "a".repeat(64);
  const image = { __blobRef: hash, mime: "image/png", bytes: 3 };
  store(current("messages.db"), [
    ["x", "x1"],
    ["x", "x2"],
  ]);
  const db = openDatabase(current("messages.db"));
  // Marks the conversation as cleared in today's database, so its earlier message c1 must not
  // return.
  db.run("INSERT INTO schema_meta VALUES ('imported:cleared', 'cleared')");
  db.close();
  store(earlier("messages.db"), [
    ["x", "x2"],
    ["x", "old", { files: [{ url: image }] }],
    ["cleared", "c1"],
    ["y", "y1", { content: image }],
  ]);
  write(earlier("blobs", "aa", hash), "png");

  migrateLegacyUserDataRoot();

  // x2 is in both databases and stays single at its place. "old" follows as number 3, and y,
  // unknown today, starts at 1.
  expect(query("SELECT session_id, seq, id FROM messages ORDER BY 1, 2")).toEqual([
    "x 1 x1",
    "x 2 x2",
    "x 3 old",
    "y 1 y1",
  ]);
  // One blob row with two references: one from the file list of "old", one from the content of y1.
  expect(query("SELECT hash, refcount FROM blobs")).toEqual([`${hash} 2`]);
  expect(query("SELECT message_id FROM message_blobs ORDER BY 1")).toEqual(["old", "y1"]);
  expect(query("SELECT key, value FROM schema_meta WHERE value = 'done:db-merge' ORDER BY 1")).toEqual([
    "imported:x done:db-merge",
    "imported:y done:db-merge",
  ]);
  expect(readFileSync(current("blobs", "aa", hash), "utf8")).toBe("png");
});

test("a database comes over whole, with what stands only in its log", () => {
  store(earlier("messages.db"), [["x", "x1"]]);
  // Stays open during the migration on purpose: closing the last connection would let SQLite fold
  // the log into the main file, and the test would no longer cover a write that is only in the
  // log.
  const open = openDatabase(earlier("messages.db"));
  open.run("INSERT INTO schema_meta VALUES ('late', 'write')");
  migrateLegacyUserDataRoot();
  open.close();
  expect(query("SELECT value FROM schema_meta")).toEqual(["write"]);
  expect(query("SELECT id FROM messages")).toEqual(["x1"]);
});

test("a folder whose database is damaged stays, and brings nothing back that was removed since", () => {
  write(earlier("projects.json"), { projects: [{ id: "B", path: "/b" }] });
  write(earlier("tovix-config", "skills", "mine", "SKILL.md"), "earlier");
  write(earlier("messages.db"), "this is no database, however long it may be");
  migrateLegacyUserDataRoot();
  // The projects do come over in this first run, but the damaged database keeps the folder in
  // place and no database is made in today's.
  expect([existsSync(earlier()), existsSync(current("messages.db"))]).toEqual([true, false]);
  expect(readJson(current("projects.json")).projects).toHaveLength(1);

  // Stands for a user who removes what the first run brought. The earlier folder still holds both,
  // so the second run must know that these parts are done.
  write(current("projects.json"), { projects: [] });
  rmSync(current("tovix-config", "skills", "mine"), { recursive: true });
  migrateLegacyUserDataRoot();
  expect(readJson(current("projects.json")).projects).toEqual([]);
  expect(existsSync(current("tovix-config", "skills", "mine"))).toBe(false);

  // With a sound database in its place, the third run finishes the part that was left, and the
  // earlier folder goes.
  rmSync(earlier("messages.db"));
  store(earlier("messages.db"), [["x", "x1"]]);
  migrateLegacyUserDataRoot();
  expect(existsSync(earlier())).toBe(false);
  expect(query("SELECT id FROM messages")).toEqual(["x1"]);
});

test("a damaged list of today's is left alone, and the earlier folder with it", () => {
  write(current("sessions-index.json"), "{broken");
  write(earlier("sessions-index.json"), { sessions: { B: [{ id: "b" }] } });
  migrateLegacyUserDataRoot();
  // Compared as text, because parsing the broken content would throw.
  expect(readFileSync(current("sessions-index.json"), "utf8")).toBe("{broken");
  expect(existsSync(earlier("sessions-index.json"))).toBe(true);
});

test("workspaces, archives, other profiles and unknown folders are no earlier data", () => {
  for (const name of ["Tovix Workbench", "mine", "old.migrated-backup", "known", "half", "profile"]) {
    // Each folder gets a projects.json, and only "half" goes without tovix-config. As "half" is
    // not found, projects.json alone doesn't make a folder of unknown name count.
    write(at(name, "projects.json"), {});
    if (name !== "half") mkdirSync(at(name, "tovix-config"));
  }
  // The lock file is all that sets "profile" apart from "known", which is found.
  write(at("profile", "instance.lock"), "");
  write(at("tovix-agent", "my notes.md"), "");
  write(at("tovix-desktop", "sessions.json"), {});
  // Makes "mine" the workspace of a current project, which takes it off the list though its
  // content looks like earlier data.
  write(current("projects.json"), { projects: [{ id: "A", path: at("mine") }] });
  expect(legacyUserDataRoots()).toEqual([at("tovix-desktop"), at("known")]);

  vi.stubEnv("TOVIX_USER_DATA_DIR", current());
  expect(legacyUserDataRoots()).toEqual([]);
});

test("a folder that holds a workspace is merged and stays where it is", () => {
  mkdirSync(earlier("workspace"), { recursive: true });
  // The project's path points into the earlier folder, so renaming that folder would leave the
  // merged project without its workspace.
  write(earlier("projects.json"), { projects: [{ id: "B", path: earlier("workspace") }] });
  migrateLegacyUserDataRoot();
  expect(readJson(current("projects.json")).projects).toHaveLength(1);
  expect(existsSync(earlier("workspace"))).toBe(true);
});

// The first list holds "a" once and the second twice: one pair is matched, and the other "a" is
// added. The message with id 1 is in both and stays single, and "b" is new.
test("messages said twice stay twice, those that both lists hold stay single", () => {
  const said = (content: string) => ({ role: "user", content });
  expect(
    mergeSessionMessages([said("a"), { id: "1" }], [{ id: "1" }, said("a"), said("a"), said("b")]),
  ).toEqual([said("a"), { id: "1" }, said("a"), said("b")]);
});
