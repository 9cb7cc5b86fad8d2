/*
 * Exercises ProjectManager on real files in a fresh folder for each test. Most checks change the
 * list through one manager and then build a second one, which knows only what was stored, so they
 * cover the file as well as the memory. The first group is about what loading accepts, repairs or
 * refuses; the second is about the operations, including that a failed one leaves the list as it
 * was.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { PROJECT_ROOT } from "../config/index.ts";
import { ProjectManager } from "./index.ts";

let root: string;
let file: string;
/**
 * Its parent folder is not made in advance, so a test can put a file in its way.
 */
let defaultPath: string;

beforeEach(() => {
  root = folderForTest();
  file = path.join(root, "data", "projects.json");
  defaultPath = path.join(root, "home", "Tovix Workbench");
  // Leads the manager to the same projects.json that the helpers read and write, so it has to be
  // set before a manager is made.
  vi.stubEnv("TOVIX_USER_DATA_DIR", path.join(root, "data"));
});

afterEach(() => {
  vi.unstubAllEnvs();
});

function folder(name: string): string {
  const dir = path.join(root, name);
  mkdirSync(dir, { recursive: true });
  return dir;
}

/**
 * A text is written as it is, which allows broken JSON; anything else is serialised first.
 */
function store(document: unknown): void {
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, typeof document === "string" ? document : JSON.stringify(document));
}

const APP = { appId: "app", name: "App", version: "1.0.0" };

/**
 * Acts as a new start of the application: nothing is carried over from earlier managers except
 * what lies on disk.
 */
function load(readWorkspaceAppRuntime: (dir: string) => typeof APP | null = () => null): ProjectManager {
  const manager = new ProjectManager({ defaultPath, readWorkspaceAppRuntime });
  manager.load();
  return manager;
}

const onDisk = () => JSON.parse(readFileSync(file, "utf8"));

describe("loading the workspace list", () => {
  it("starts with one workspace on a first launch, but leaves an emptied list empty", () => {
    const first = load();
    expect(first.getActive()).toMatchObject({ name: "Tovix Workbench", path: defaultPath });
    expect(existsSync(defaultPath)).toBe(true);
    expect(Object.keys(onDisk())).toEqual(["workspaceOrderVersion", "activeProjectId", "projects"]);
    expect(load().projects).toEqual(first.projects);

    // A stored empty list is a choice of the user, unlike a missing file, so no default workspace
    // is added. The unknown active id becomes null.
    store({ workspaceOrderVersion: 1, activeProjectId: "gone", projects: [] });
    const empty = load();
    expect([empty.getActive(), empty.activeProjectId]).toEqual([null, null]);
  });

  it("starts without a workspace where no folder can be made, and makes it when that has passed", () => {
    // A plain file named "home" makes creating the default folder fail. The manager then stores
    // nothing, so the next start can try again.
    writeFileSync(path.join(root, "home"), "in the way");
    const manager = load();
    expect([manager.projects, manager.getActive(), existsSync(file)]).toEqual([[], null, false]);
    const own = manager.add(folder("a"));
    expect(load().projects).toEqual([own]);

    // The backup has to go too, or it would be restored and this would not count as a first
    // launch. rmSync throws for a missing path, so the line also shows that the backup existed.
    for (const name of [file, `${file}.bak`, path.join(root, "home")]) rmSync(name);
    expect(load().getActive()?.path).toBe(defaultPath);
  });

  it("puts workspaces that an earlier version had pinned on top, once", () => {
    const [a, b] = [folder("a"), folder("b")];
    const entries = [
      { id: "a", name: "A", path: a, color: "red" },
      { id: "b", name: "B", path: b, pinned: true },
    ];
    // There is no workspaceOrderVersion here, which marks a list whose pins still have to be
    // turned into an order.
    store({ activeProjectId: "a", projects: entries });
    expect(load().projects.map(({ id }) => id)).toEqual(["b", "a"]);
    // The repaired list was saved during loading: the pin is gone, while the unknown field "color"
    // is kept.
    expect(onDisk()).toEqual({
      workspaceOrderVersion: 1,
      activeProjectId: "a",
      projects: [
        { id: "b", name: "B", path: b },
        { id: "a", name: "A", path: a, color: "red" },
      ],
    });
    // With a version present the pin no longer moves anything, and a version higher than the
    // current one is not lowered.
    store({ workspaceOrderVersion: 3, activeProjectId: "a", projects: entries });
    const current = load();
    expect(current.projects.map(({ id }) => id)).toEqual(["a", "b"]);
    expect(current.workspaceOrderVersion).toBe(3);
  });

  it("keeps the path of a folder that is missing for the moment, and refuses to work there", () => {
    const drive = path.join(root, "drive", "reports");
    store({
      workspaceOrderVersion: 1,
      activeProjectId: "d",
      projects: [{ id: "d", name: "D", path: drive }],
    });
    const manager = load();
    expect(manager.find("d")?.path).toBe(drive);
    // The folder is checked at each call, so the workspace becomes usable below as soon as the
    // folder exists, without another load.
    expect(manager.workingFolder("d")).toEqual({ ok: false, error: "INVALID_WORKDIR" });
    mkdirSync(drive, { recursive: true });
    expect(manager.workingFolder("d")).toEqual({ ok: true, path: drive });
    expect(manager.workingFolder("x")).toEqual({ ok: false, error: "NOT_FOUND" });
  });

  it("works in folders that are called as an application's are, but not in its own", () => {
    const web = folder("site/resources/app/pages");
    const archive = folder("old.asar/notes");
    const first = load();
    for (const each of [web, archive]) first.add(each);
    // Added folders go on top, so the last one comes first. The reload shows that neither path was
    // taken for an application package and moved.
    expect(load().projects.map((project) => project.path)).toEqual([archive, web, defaultPath]);
    vi.stubEnv("TOVIX_IS_PACKAGED", "1");
    expect(() => first.add(path.join(PROJECT_ROOT, "src"))).toThrow("INVALID_WORKDIR");
  });

  it("moves workspaces out of the application's own package", () => {
    store({
      workspaceOrderVersion: 1,
      activeProjectId: "unknown",
      projects: [
        { id: "p", name: "resources", path: "C:\\Programs\\Old\\Resources\\App\\work" },
        { id: "q", name: "Mine", path: "/opt/old/resources/app.asar/work" },
        "no record",
      ],
    });
    const manager = load();
    // Both package paths, whatever their letter case or separators, and the entry that is no
    // record end at the default folder. No entry is dropped.
    expect(manager.projects.map((project) => project.path)).toEqual([defaultPath, defaultPath, defaultPath]);
    // "Mine" survives the move, while "resources" gives way to the default folder's name.
    expect(manager.projects.map(({ name }) => name)).toEqual(["Tovix Workbench", "Mine", "Tovix Workbench"]);
    // The stored active id matches no workspace, so the first one takes its place and the repair
    // is saved.
    expect(onDisk().activeProjectId).toBe("p");
    expect(manager.workingFolder("p").ok).toBe(true);
  });

  // "{}" is valid JSON but holds no list, and it must be treated as damage rather than as an
  // emptied list.
  it.each<[string, () => void]>([
    ["gone", () => rmSync(file)],
    ["damaged", () => store("{ broken")],
    ["emptied", () => store("{}")],
  ])("comes back whole from its backup when the file is %s", (_, damage) => {
    const first = load();
    first.add(folder("a"));
    damage();
    // The backup includes the folder added last, so it is no write behind the file.
    expect(load().getAppState()).toEqual(first.getAppState());
    expect(onDisk().projects).toEqual(first.projects);
  });

  // Not even an empty file counts as a first launch. Starting afresh would overwrite what might
  // still be rescued by hand.
  it.each(["{ broken", "", "[]", '{"projects":{}}'])(
    "leaves a damaged file without a backup as it is: %j",
    (text) => {
      store(text);
      expect(() => load()).toThrow();
      expect(readFileSync(file, "utf8")).toBe(text);
    },
  );
});

describe("changing the workspace list", () => {
  it("adds new folders on top under names of their own, finds known ones and refuses what is no folder", () => {
    const manager = load();
    const a = manager.add(folder("a"));
    const b = manager.add(folder("b"));
    expect(manager.projects.slice(0, 2)).toEqual([b, a]);
    // A known path yields the very same record and becomes active, but does not move: b stays on
    // top.
    expect(manager.add(a.path)).toBe(a);
    expect(manager.projects[0]).toBe(b);
    expect(onDisk().activeProjectId).toBe(a.id);
    // The list shows names only.
    const { id, name } = manager.add(folder("other/a"));
    // "a" and "a (2)" are taken, so the next is "a (3)". With its own id given, a workspace does
    // not compete with itself and keeps "a (2)".
    expect([name, manager.freeName("a"), manager.freeName(name, id)]).toEqual(["a (2)", "a (3)", "a (2)"]);
    expect([manager.remove(id), manager.switchTo(a.id)]).toEqual(["OK", true]);
    expect(() => manager.add(path.join(root, "nowhere"))).toThrow("INVALID_WORKDIR");
    expect(manager.projects).toHaveLength(3);
  });

  it("reorders only by a complete list of ids", () => {
    const manager = load();
    // The third entry is read after both additions, when the default workspace has sunk to the
    // bottom. The list is then b, a, default, so these ids ask for a real change.
    const ids = [manager.add(folder("a")).id, manager.add(folder("b")).id, manager.projects[2]?.id];
    const before = manager.projects.map(({ id }) => id);
    // One id missing, one unknown, one doubled, and two values that are no arrays. "abc" has the
    // length of the list, so a check of length alone would let it through.
    for (const wrong of [ids.slice(1), [...ids.slice(1), "x"], [ids[0], ids[0], ids[1]], "abc", null]) {
      expect(() => manager.reorder(wrong)).toThrow("INVALID_PROJECT_ORDER");
    }
    expect(manager.projects.map(({ id }) => id)).toEqual(before);
    manager.reorder(ids);
    expect(load().projects.map(({ id }) => id)).toEqual(ids);
  });

  it("activates the neighbour of a removed active workspace", () => {
    const manager = load();
    for (const name of ["c", "b", "a"]) manager.add(folder(name));
    // Each addition goes on top, so adding c, b, a gives the order a, b, c, default.
    const [a, b, c, last] = manager.projects.map(({ id }) => id) as [string, string, string, string];
    manager.switchTo(c);
    expect(manager.remove(a)).toBe("OK");
    expect(manager.activeProjectId).toBe(c);
    // The list is b, c, default by now. Removing index 1 activates index 0, which is b; removing b
    // at index 0 then activates what moves up into its place.
    manager.remove(c);
    expect(manager.activeProjectId).toBe(b);
    manager.remove(b);
    expect(manager.activeProjectId).toBe(last);
    manager.remove(last);
    expect([manager.activeProjectId, manager.remove(last)]).toEqual([null, "NOT_FOUND"]);
    // Removal only takes entries off the list; the folder stays on disk.
    expect(existsSync(defaultPath)).toBe(true);
  });

  it("cuts long names and survives a broken workspace app", () => {
    const manager = load(() => {
      throw new Error("broken manifest");
    });
    const id = manager.projects[0]?.id ?? "";
    // The emoji consists of several code units. It is dropped whole, since a cut through it would
    // leave a broken character.
    expect(manager.rename(id, `${"n".repeat(59)}👩🏽`)).toBe(true);
    expect([manager.rename(id, ""), manager.rename("x", "name")]).toEqual([false, false]);
    // The reader threw, so the summary simply comes without a workspaceApp.
    expect(manager.getAppState().projects).toEqual([{ id, name: "n".repeat(59), path: defaultPath }]);
    expect(load(() => APP).getAppState().projects[0]?.workspaceApp).toEqual(APP);
  });

  it("changes nothing that cannot be stored, nor what goes with a change that fails", () => {
    const manager = load();
    const first = manager.getActive()?.id ?? "";
    const second = manager.add(folder("a")).id;
    const before = manager.getAppState();
    const switchAndFail = () => {
      // This change is already on disk when the error comes, so undoing it takes a second write as
      // well as the old fields.
      manager.switchTo(first);
      throw new Error("on purpose");
    };
    expect(() => manager.undoOnFailure(switchAndFail)).toThrow("on purpose");
    expect(load().getAppState()).toEqual(before);

    // A folder in place of the file makes each write fail.
    rmSync(file);
    mkdirSync(file);
    // The second workspace is active and on top, so every one of these would change something and
    // has to write.
    for (const change of [
      () => manager.reorder([first, second]),
      () => manager.add(folder("b")),
      () => manager.switchTo(first),
      () => manager.rename(first, "Other"),
      () => manager.remove(second),
    ]) {
      expect(change).toThrow("cannot be written");
      // The fields are set only after the write has succeeded, so memory still matches the state
      // before.
      expect(manager.getAppState()).toEqual(before);
    }
  });
});
