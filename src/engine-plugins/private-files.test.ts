/*
 * Asks the functions of `private-files.ts` which places a tool call may open, and what the model
 * is told where it may not. The folders, `.ignore` lists, links and JSON records are real ones on
 * disk, so that odd cases such as a missing file behave as in use. Stubbed environment variables
 * say where the application's data or the trash lies; the whole process shares them, so each test
 * puts them back at its end. The order of steps counts where a list is written halfway through a
 * test, since the answers after it differ.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { refusalIn } from "../shared/engine-plugins/index.ts";
import { folderForTest } from "../shared/testing/folders.ts";
import { describePrivateFolder, findPrivatePlace, notesOnList, refusalOfPrivate } from "./private-files.ts";

it("keeps closed what another workspace calls private, and open the workspace that lies in such a place", () => {
  const folder = folderForTest();
  vi.stubEnv("TOVIX_USER_DATA_DIR", folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  const home = path.join(folder, "home");
  const firm = path.join(home, "firm");
  const client = path.join(firm, "clients", "Weber");
  mkdirSync(path.join(client, "notes"), { recursive: true });
  // These names hold signs that mean something in ignore rules: brackets with and without a
  // backslash, `*`, `!`, `#` and `\`. The checks further down expect each to close the file or
  // folder of that literal name.
  writeFileSync(
    path.join(firm, ".ignore"),
    "# private\nclients\nDeed [signed]*.pdf\nDeed \\[new\\].pdf\nBörse\n!Pay\n#Private\nA\\B\n",
  );
  // A folder can't be read as a list. `read` answers "" for it, so `home` adds no names, and the
  // list of `firm` must still count.
  mkdirSync(path.join(home, ".ignore"));
  symlinkSync(firm, path.join(folder, "link"));
  // `firm` is known only by its link here, while the calls below use its real path.
  const projects = [home, path.join(folder, "link"), client, path.join(folder, "gone")];
  writeFileSync(
    path.join(folder, "projects.json"),
    JSON.stringify({ projects: projects.map((path) => ({ path })) }),
  );
  const copy = path.join(folder, "file-staging", "1.txt");
  const list = path.join(home, "list.txt");
  const originals = [path.join(client, "1.txt")];
  // The first copy belongs to no conversation, so a message can open it. The second belongs to
  // "here".
  const files = [{ copy }, { copy: list, sessionId: "here" }].map((file) => ({ ...file, originals }));
  writeFileSync(path.join(folder, "copied-files.json"), JSON.stringify({ files }));
  const isOpen = (workspace: string, filePath: string, ...messages: string[]) =>
    findPrivatePlace(workspace, { filePath }, { messages }) === undefined;
  expect(isOpen(home, "firm/clients/Weber/1.txt")).toBe(false);
  // It names what conversations have made, also when that is gone.
  for (const name of ["version-held/firm/clients/Weber/1.txt", "artifact-manifest.json"])
    expect(isOpen(home, `.tovix-work/${name}`), name).toBe(false);
  expect(isOpen(folder, path.join(client, "notes"))).toBe(false);
  // Neither is created, and no record here names them: what lies in the data folder is closed
  // unless it is excepted, as the places in the next loop are.
  for (const told of ["messages.db", "a-new-store/1.json"]) {
    expect(isOpen(home, path.join(folder, told)), told).toBe(false);
    expect(refusalOfPrivate(home, path.join(folder, told))).toMatch(
      /^Tovix keeps this for itself\..*`job_logs`/,
    );
  }
  for (const needed of ["tovix-config/skills/a/SKILL.md", "file-staging/2.txt", "browser-output/1.yml"])
    expect(isOpen(home, path.join(folder, needed)), needed).toBe(true);
  // The bare name is not enough, since `placesClosedTo` looks for the copy's whole path in the
  // messages.
  expect(isOpen(home, copy, "Read 1.txt")).toBe(false);
  expect(isOpen(home, copy, `source path: ${copy}`)).toBe(true);
  const closedTo = (sessionId: string) => findPrivatePlace(home, { path: "list.txt" }, { sessionId });
  // A closed place comes back as the call wrote it, here relative and not resolved.
  expect(["here", "there"].map(closedTo)).toEqual([undefined, "list.txt"]);
  // Who names a file that another conversation has written hasn't opened it for this one.
  expect(isOpen(home, list, `source path: ${list}`)).toBe(false);
  expect(refusalOfPrivate(home, "list.txt", { sessionId: "there" })).toMatch(
    /^Another conversation has this .* call `read` with this path now/,
  );
  // None of these exists on disk, so the names alone decide. "Börse" is asked for with its dots as
  // a separate character, as some file systems spell it.
  for (const name of [
    ...["Deed [signed]*.pdf", "Deed [new].pdf", "Börse/1.txt".normalize("NFD")],
    ...["!Pay/1.txt", "#Private/1.txt", "A\\B/1.txt"],
  ])
    expect(isOpen(firm, name), name).toBe(false);
  expect(isOpen(home, "firm/1.txt")).toBe(true);
  expect(isOpen(client, "notes/1.txt")).toBe(true);
});

it("closes the user's trash as soon as they keep something private, also to tools", () => {
  const folder = folderForTest();
  vi.stubEnv("HOME", path.join(folder, "home"));
  vi.stubEnv("XDG_DATA_HOME", undefined);
  onTestFinished(() => void vi.unstubAllEnvs());
  const deleted = path.join(folder, "home/.local/share/Trash/info/Anna.txt.trashinfo");
  expect(findPrivatePlace(folder, { filePath: deleted })).toBeUndefined();
  // "Pupils" has no tie to the deleted file: that something is private is enough to close the
  // trash.
  writeFileSync(path.join(folder, ".ignore"), "# private\nPupils\n");
  expect(findPrivatePlace(folder, { filePath: deleted })).toBe(deleted);
  expect(refusalOfPrivate(folder, deleted)).toMatch(
    /^This lies in the user's trash.* call `read` with this path/,
  );
});

it("says that the application has closed a file, and names no other one", () => {
  const folder = folderForTest();
  vi.stubEnv("TOVIX_USER_DATA_DIR", folder);
  onTestFinished(() => void vi.unstubAllEnvs());
  const work = path.join(folder, "work");
  mkdirSync(work);
  writeFileSync(path.join(work, ".ignore"), "# private\nPay\nbank.csv\n");
  // `reasonFor` blames the application only for an entry with an `original`, so `Pay` counts as
  // closed by the user.
  const places = {
    Pay: { identity: "2", since: 1 },
    "bank.csv": { identity: "1", since: 1, isOwn: true, original: path.join(work, "Pay", "Ann leaves.xlsx") },
  };
  writeFileSync(path.join(folder, "private-places.json"), JSON.stringify({ [work]: places }));
  const refusal = (filePath: string) => refusalOfPrivate(work, filePath);
  expect(refusal("Pay/Ann leaves.xlsx")).toMatch(/^The user keeps this private: `.ignore` names it/);
  expect(refusal("bank.csv")).toMatch(
    /^Tovix has closed this, not the user, since it seems to say .* can open it: `.ignore` names it/,
  );
  // The path of the `original` would itself give away a private name.
  expect(refusal("bank.csv")).not.toMatch(/Pay|Ann/);
  // The page shows no failure: the user is asked next.
  expect(refusalIn(refusal("bank.csv"))).toEqual({ refused: true, userAnswer: "private" });
  expect(refusalIn(describePrivateFolder("Wages", ["May.pdf"], true))).toEqual({
    refused: true,
    userAnswer: "names",
  });
});

it("closes a file outside the workspace by its path from there, and says which new lines close nothing", () => {
  const folder = folderForTest();
  vi.stubEnv("TOVIX_USER_DATA_DIR", path.join(folder, "data"));
  onTestFinished(() => void vi.unstubAllEnvs());
  const [work, downloads] = ["work", "Downloads"].map((name) => path.join(folder, name));
  for (const place of [work, downloads]) mkdirSync(place ?? "");
  const file = path.join(downloads ?? "", "customers.csv");
  writeFileSync(file, "Ann Lee");
  const list = (...names: string[]) =>
    writeFileSync(path.join(work ?? "", ".ignore"), ["# private", ...names].join("\n"));
  const isOpen = () => findPrivatePlace(work ?? "", { filePath: file }) === undefined;
  // To other programs, what begins with "/" lies in the workspace.
  list("gone.txt", file, "*.csv", "..");
  // "gone.txt" was on the list before, so the note passes over it although it is missing. Nor may
  // ".." close anything, or `customers.csv` would be shut with it.
  const [note, ...others] = notesOnList(work ?? "", "gone.txt", true);
  expect([isOpen(), others]).toEqual([true, []]);
  expect(note).toContain(`close nothing, since nothing is there: ${JSON.stringify(file.slice(1))}, "*.csv".`);
  expect(note).toContain("`../Downloads/list.csv`");
  list("gone.txt", "../Downloads/customers.csv");
  expect(notesOnList(work ?? "", "gone.txt", false)).toEqual([]);
  // The same list gave no note with `false`: the remark about people is for lines that the model
  // has written.
  expect([isOpen(), notesOnList(work ?? "", "gone.txt", true)]).toEqual([
    false,
    [expect.stringContaining("not to people")],
  ]);
});
