/*
 * Runs the file module on real folders: staging of attachments, thumbnails, and above all which
 * files are closed to which conversation. A typical test writes a `.ignore` whose lines after "#
 * private" name private places, lets a look record them, changes files, and asks
 * `findPrivatePlaces` what is closed to a session id. The assistant's work comes in as
 * `EndedWork`, whose `judge` gives the verdicts that a model would give. State lies in the data
 * folder and in callbacks such as those set with `askForWork`. Order matters: a change is
 * recognised against what an earlier look has recorded.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { buffer } from "node:stream/consumers";
import { setTimeout as pause } from "node:timers/promises";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { ZipFile } from "yazl";
import { isPathIn, PRIVATE_PLACES_FILE } from "../../shared/engine-plugins/index.ts";
import { folderForTest } from "../../shared/testing/folders.ts";
import { realPathOf } from "../base/index.ts";
import { dataFolderForTest } from "../config/data-folder-fixture.ts";
import { forgetCopies, noteCopy, noteListed } from "../config/index.ts";
import {
  askForJobs,
  askForWork,
  beforeMove,
  closeAgain,
  closeCopiesElsewhere,
  copyForConversation,
  copyIfKnown,
  type EndedWork,
  emptyStagingFolder,
  FileStagingManager,
  findAttachedPrivate,
  findMailedPrivate,
  findMisplaced,
  findPrivatePlaces,
  findReadOf,
  findToldOf,
  findToldOfListed,
  findUnwilling,
  followCommand,
  followPrivatePlaces,
  forgetSentCopies,
  getDimensions,
  getThumbnail,
  guardPrivatePlaces,
  holdNewWork,
  isArchiveFilePath,
  isKnownTo,
  keepDraftCopies,
  keepSentCopies,
  lookBesideJobs,
  lookForPrivateCopies,
  lookForPrivatePlaces,
  movePrivateBack,
  noticePrivatePlaces,
  openWritten,
  readPagesWith,
  resolveLiveFilePath,
  takeListedPlaces,
  tellsPrivate,
  untilJudged,
  wasGivenPrivate,
  withLiveFilePath,
  withOpenCopies,
} from "./index.ts";
import { noteJobsAtWork } from "./written-by-jobs.ts";

/**
 * A complete picture, which the test of dimensions expects to be 2 by 3 pixels. Because its bytes
 * tell what it is, the tests can also stage it under a name without an extension and still expect
 * an image.
 */
const PNG = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAIAAAADCAYAAAC56t6BAAAAEUlEQVR4nGP4z8DwH4QZYAwAR8oH+Q2mRTkAAAAASUVORK5CYII=",
  "base64",
);
/**
 * The four signature bytes of a zip with plain words after them: enough to be taken for an
 * archive, but nothing can be unpacked from it. `latin1` turns each character into exactly one
 * byte.
 */
const ZIP = Buffer.from("PK\x03\x04 and more", "latin1");
const MIB = 1024 * 1024;

/**
 * A turn of the conversation "here" that wrote nothing, was told nothing and gets no verdict.
 * Tests spread it and set the members that they are about; these have to come after the spread,
 * since the later key wins.
 */
const NO_WORK: EndedWork = {
  ...{ sessionId: "here", request: "", words: [], files: [] },
  ...{
    hasWritten: () => false,
    hasMade: () => false,
    hasToldOf: () => false,
    describeCalls: () => "",
    // Null means that no verdict came, which differs from a list of `false`. In the tests below a
    // file without a verdict stays closed to others, while a `false` for it opens it.
    judge: async () => null,
    isAnswering: async () => true,
  },
  // What the conversation had been shown before a given time. The empty list means that it had
  // read nothing by then, so a file that becomes private later cannot be known to it from this
  // source.
  answersBefore: () => [],
};

/** By their names. About those with a question mark the user is asked, and they stay open. */
async function look(folder: string, sessionId?: string) {
  // Leaves out originals and signs, so that the result of a whole look can be compared with one
  // plain object of `lost`, `closed` and `alike`. Tests that need the sign or the source call
  // `lookForPrivatePlaces` themselves.
  const { alike, ...news } = await lookForPrivatePlaces(folder, sessionId);
  // These three signs mark a doubt that only the user can settle, so "letter.pdf" is shown as
  // "letter.pdf?". Other signs that occur below, such as "told", "form" or "job", add nothing to
  // the name.
  const isAsked = (sign: string) => ["shared", "name", "size"].includes(sign);
  return { ...news, alike: alike.map(({ name, sign }) => name + (isAsked(sign) ? "?" : "")) };
}

let root: string;
let staging: FileStagingManager;

// Notes about private files and copies are kept on the disk, so each test begins with its own
// folders. The manager is made anew as well, since its staging folder lies in the new `root`.
beforeEach(() => {
  root = folderForTest();
  dataFolderForTest();
  staging = new FileStagingManager(path.join(root, "staging"));
});

/**
 * Writes straight into `root` and returns the full path. A file of the same name is overwritten,
 * and a folder in the name has to exist already, as nothing here creates it.
 */
function file(name: string, content: string | Buffer = "text"): string {
  const filePath = path.join(root, name);
  writeFileSync(filePath, content);
  return filePath;
}

describe("staging a path", () => {
  // The content goes before the extension: `b.txt` with zip bytes is an archive, though it keeps
  // ".txt" as its extension. `note.txt` begins with the letters PK too, but the two bytes after
  // them are missing, so it stays an ordinary text.
  it("tells what is copied and what stays where it lies", async () => {
    // A folder whose name ends like that of a picture. It has to be recognised as a folder first,
    // or the extension would make it an image.
    mkdirSync(path.join(root, "pictures.png"));
    const cases: [string, object][] = [
      [file("a.docx", ZIP), { kind: "file", type: "docx", staged: true, pathOnly: false }],
      [
        file("a.zip", ZIP),
        { kind: "archive", type: "zip", extension: ".zip", staged: false, pathOnly: true },
      ],
      [file("b.txt", ZIP), { kind: "archive", type: "zip", extension: ".txt", staged: false }],
      [file("note.txt", "PKW Kosten"), { kind: "file", type: "txt", staged: true }],
      ...["x.log", "x.tsv", "x.ini", "x.jsonl", "x.conf"].map((name): [string, object] => [
        file(name, "a=1"),
        { kind: "file", staged: true, pathOnly: false },
      ]),
      [file("c.tar.gz"), { kind: "archive", type: "tar.gz", extension: ".tar.gz" }],
      [file("d.jar"), { kind: "archive", type: "jar", extension: ".jar" }],
      [file("Dockerfile", "FROM debian"), { kind: "file", type: "file", staged: false, pathOnly: true }],
      [
        file("e.exe", "MZ\0\x03"),
        { kind: "binary", type: "exe", staged: false, pathOnly: true, contentHash: null },
      ],
      [file("photo", PNG), { kind: "image", name: "photo.png", type: "png", isImage: true, staged: true }],
      [
        path.join(root, "pictures.png"),
        { kind: "directory", type: "directory", size: 0, staged: false, isImage: false, pathOnly: true },
      ],
    ];
    for (const [source, expected] of cases) {
      // `toMatchObject` compares the members that a case lists and ignores the rest, so a case can
      // stay silent about what it is not about. The path is given as the message, because a
      // failure in a loop would not tell which case it was.
      expect(await staging.stageFromPath(source), source).toMatchObject({ sourcePath: source, ...expected });
    }
  });

  it("copies up to 20 MiB and refers to larger files", async () => {
    const source = file("large.pdf");
    // The limit belongs to what is copied: 20 × 1024 × 1024 = 20,971,520 bytes are copied and
    // hashed, and one byte more is not. `truncateSync` sets the length of the file without anybody
    // having to write that much content.
    truncateSync(source, 20 * MIB);
    expect(await staging.stageFromPath(source)).toMatchObject({
      staged: true,
      contentHash: expect.stringMatching(/^sha256:[0-9a-f]{64}$/),
    });
    // Being too large is not the same as being unreadable: this file is referred to by its own
    // path and gets no hash, but `pathOnly` stays false. For the executable in the test above it
    // is true.
    truncateSync(source, 20 * MIB + 1);
    expect(await staging.stageFromPath(source)).toMatchObject({
      path: source,
      staged: false,
      contentHash: null,
      pathOnly: false,
    });
  });

  it("gives each copy a name of its own, also at the same moment, and never leaves its folder", async () => {
    const source = file("report.pdf");
    // The three calls start before any of them has ended. Looking for a free name and taking it
    // must therefore not fall apart, or two copies would get the same path and one would overwrite
    // the other.
    const copies = await Promise.all([1, 2, 3].map(() => staging.stageFromPath(source)));
    // The name asks for a place two folders higher, with backslashes. Only its last part may
    // count, on every system, so the copy lands in the staging folder like any other.
    const evil = await staging.stageFromPath(source, "..\\..\\evil.txt");
    // Which of the three gets the plain name depends on which is served first, so the names are
    // sorted before they are compared.
    expect(copies.map((copy) => path.basename(copy.path)).sort()).toEqual([
      "report-1.pdf",
      "report-2.pdf",
      "report.pdf",
    ]);
    expect(evil.path).toBe(path.join(root, "staging", "evil.txt"));

    // Counted in bytes of UTF-8, 83 characters of three bytes make 249, and "ab.txt" makes it 255,
    // which is the most that common file systems allow for a name. Adding "-1" therefore costs the
    // two letters: 249 + 2 + 4 = 255 again.
    const longest = file(`${"名".repeat(83)}ab.txt`);
    await staging.stageFromPath(longest);
    expect(path.basename((await staging.stageFromPath(longest)).path)).toBe(`${"名".repeat(83)}-1.txt`);
  });

  it("says of a file that its user keeps it private", async () => {
    // `projects.json` names `root` as a workspace, and with that the `.ignore` in it decides what
    // `isPrivate` says. The staging manager itself is told nothing about a workspace.
    const projects = JSON.stringify({ projects: [{ path: root }] });
    writeFileSync(path.join(dataFolderForTest(), "projects.json"), projects);
    file(".ignore", "# private\nwages.csv\n");
    const staged = [file("wages.csv"), file("bills.csv")].map((each) => staging.stageFromPath(each));
    expect((await Promise.all(staged)).map(({ isPrivate }) => isPrivate)).toEqual([true, false]);
  });

  it("refuses what is not there", async () => {
    await expect(staging.stageFromPath(path.join(root, "gone.txt"))).rejects.toThrow("FILE_NOT_FOUND");
  });
});

describe("staging pasted data", () => {
  it("names it by its content", async () => {
    // The bytes FF D8 open a JPEG, so the name ends in ".jpg". The two question marks below match
    // no known picture; pasted data without a name is then taken for a PNG, and its bytes are kept
    // as they came.
    const jpeg = Buffer.from("\xff\xd8 and more", "latin1");
    expect((await staging.stageFromBuffer(jpeg)).name).toBe("pasted-image.jpg");
    const pasted = await staging.stageFromBuffer(Buffer.from("??"));
    expect(pasted).toMatchObject({ name: "pasted-image.png", type: "png", size: 2, isImage: true });
    expect(readFileSync(pasted.path, "utf8")).toBe("??");
  });

  it("takes every kind that it takes from the disk, and points to the copy", async () => {
    for (const [name, bytes, kind] of [
      ["memo.mp3", "ID3\0", "binary"],
      ["photos.zip", ZIP, "archive"],
      ["README", "Read me", "file"],
    ] as const) {
      // The same bytes are staged twice, from the disk and as pasted data, to show that name, kind
      // and type agree. What differs is where it lies: the pasted one has no file of the user
      // behind it, so `sourcePath` is undefined and `path` leads to the copy.
      const { sourcePath, ...fromDisk } = await staging.stageFromPath(file(name, bytes));
      const dropped = await staging.stageFromBuffer(Buffer.from(bytes), name);
      // None of these three kinds is copied when it is staged from the disk. The name is therefore
      // still free in the staging folder, and the pasted one needs no "-1".
      const copy = path.join(staging.getStagingDir(), name);
      expect(dropped).toMatchObject({ name, kind, path: copy, type: fromDisk.type, pathOnly: true });
      expect([dropped.sourcePath, readFileSync(copy)]).toEqual([undefined, readFileSync(String(sourcePath))]);
    }
  });

  it("takes a private file for what it is, whatever way it comes", async () => {
    const folder = path.join(dataFolderForTest(), "home", "Work");
    mkdirSync(folder, { recursive: true });
    const [wages, text] = ["wages.csv", "text.md"].map((name) => path.join(folder, name)) as [string, string];
    writeFileSync(wages, "Ann,4200");
    writeFileSync(path.join(folder, ".ignore"), "# private\nwages.csv\n");
    // Takes in what the private file holds. The paste that follows has another name and no path,
    // so the same bytes are all that ties it to `wages.csv`.
    await lookForPrivateCopies(folder);
    const pasted = await staging.stageFromBuffer(Buffer.from("Ann,4200"), "pay.csv");
    keepSentCopies("s1", [pasted]);
    writeFileSync(text, "| Ann | 4200 |");
    // A second step away from the private file: the text is noted as made from the pasted copy,
    // not from `wages.csv`. It must be closed like the copy itself, although its own bytes match
    // nothing private.
    noteCopy(text, [pasted.path], "s1");
    // Closed places are held as real paths, so a path has to go through `realPathOf` before it is
    // looked up. Without that, a temporary folder behind a link would never match, and the test
    // would see everything open.
    const isClosedTo = (sessionId: string) =>
      [pasted.path, text].map((copy) =>
        findPrivatePlaces(folder, sessionId).places.includes(realPathOf(copy)),
      );
    // The conversation that was sent the paste goes on reading it and the text made of it. The
    // other one gets neither, though both files lie outside the list that the user has written.
    expect([isClosedTo("s1"), isClosedTo("s2")]).toEqual([
      [false, false],
      [true, true],
    ]);
  });

  it("refuses too much", async () => {
    // One byte above the limit. A file on the disk of this size is still taken, by reference to
    // its path, but pasted data has no path that could be referred to, so it is refused.
    const tooMuch = Buffer.alloc(20 * MIB + 1);
    await expect(staging.stageFromBuffer(tooMuch, "notes.txt")).rejects.toThrow("FILE_TOO_LARGE");
  });
});

it("shows pictures and their sizes, and nothing of other files", async () => {
  // The head of a bitmap is enough to read its size: "BM" at the start, then at byte 14 the length
  // of the second header, at 18 the width and at 22 the height, all with the lowest byte first.
  const bitmap = Buffer.alloc(54);
  bitmap.write("BM");
  bitmap.writeUInt32LE(40, 14);
  bitmap.writeInt32LE(7, 18);
  // A negative height says that the rows are stored from top to bottom. It is no size of its own,
  // so 5 is expected and not -5.
  bitmap.writeInt32LE(-5, 22);
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>';
  expect(await getDimensions(file("a.png", PNG))).toEqual({ width: 2, height: 3 });
  expect(await getDimensions(file("a.bmp", bitmap))).toEqual({ width: 7, height: 5 });
  expect(await getDimensions(file("a.svg", svg))).toEqual({ width: 30, height: 20 });
  expect(await getThumbnail(file("b.svg", svg))).toMatch(/^data:image\/svg\+xml;base64,/);
  const { default: sharp } = await import("sharp");
  // Noise can hardly be compressed. A plain white picture would give a tiny thumbnail whatever was
  // done with it, and the limit of 20,000 characters below would prove nothing.
  const noise = { type: "gaussian" as const, mean: 128, sigma: 40 };
  const photo = sharp({ create: { width: 800, height: 600, channels: 3, background: "white", noise } });
  const thumbnail = await getThumbnail(file("photo.jpg", await photo.jpeg().toBuffer()));
  const [, type, bytes = ""] = /^data:(.+);base64,(.+)$/.exec(thumbnail ?? "") ?? [];
  // The longer side is brought to 96 and the other follows: 800 × 0.12 = 96 and 600 × 0.12 = 72.
  // The limit is on the base64 text, so 20,000 characters are about 15,000 bytes.
  expect(await sharp(Buffer.from(bytes, "base64")).metadata()).toMatchObject({ width: 96, height: 72 });
  expect([type, bytes.length < 20_000]).toEqual(["image/webp", true]);
  // Three ways to have no picture: a text with the name of a PDF, the first bytes of a gzip under
  // the name of a PNG, and a path where nothing lies. Each gives null, and none may throw, as
  // callers ask about whatever is attached.
  for (const other of [
    file("a.pdf"),
    file("c.png", Buffer.from([0x1f, 0x8b, 8])),
    path.join(root, "no.png"),
  ]) {
    expect(await getThumbnail(other)).toBeNull();
    expect(await getDimensions(other)).toBeNull();
  }
  // Office files are zips inside, and this one has the bytes of a zip. Its extension keeps it from
  // being treated as an archive, unlike `b.txt` in the test of kinds.
  expect(isArchiveFilePath(file("table.xlsx", ZIP))).toBe(false);
});

it("reads the user's own file as long as it is there", () => {
  const source = file("source.txt");
  const copy = file("copy.txt");
  const attachment = { path: copy, sourcePath: source, name: "x" };
  expect(withLiveFilePath(attachment)).toEqual({ ...attachment, path: source, stagedFallbackPath: copy });
  rmSync(source);
  // `toBe` asks for the very same object. With the user's file gone there is nothing to swap, so
  // the attachment comes back untouched and its `path` is the copy.
  expect(withLiveFilePath(attachment)).toBe(attachment);
  rmSync(copy);
  // With both files gone there is no path left that works. The result is then the path of the
  // user's own file and not that of the vanished copy.
  expect(resolveLiveFilePath(attachment)).toBe(source);
});

it("gives the agent the copy of a private file, unless it works in that folder", async () => {
  const dataFolder = dataFolderForTest();
  mkdirSync(path.join(root, "Statements"));
  const source = file("Statements/w1.txt");
  writeFileSync(path.join(root, ".ignore"), "# private\nStatements\n");
  const [closed, open] = await Promise.all(
    [source, file("plan.txt")].map((each) => staging.stageFromPath(each)),
  );
  if (!closed || !open) throw new Error("Nothing was staged.");
  // Two steps decide what is read: `withOpenCopies` looks at the attachments from the point of
  // view of one workspace, and `resolveLiveFilePath` then chooses between the copy and the user's
  // own file.
  const liveIn = (workspace: string) => withOpenCopies([closed, open], workspace).map(resolveLiveFilePath);
  // Seen from `root`, `Statements` is private, so the agent gets the copy of the first file, while
  // the open one is read where it lies. Seen from inside `Statements`, the user has chosen that
  // folder to work in, and the file itself is used.
  expect(liveIn(root)).toEqual([closed.path, open.sourcePath]);
  expect(liveIn(path.dirname(source))).toEqual([source, open.sourcePath]);

  // What is made of the copy outlives it, and stays as private as the file.
  noteCopy(path.join(dataFolder, "text.md"), [closed.path], "s1");
  // The note just made is the last entry. It was given the path of the staging copy, yet it has to
  // name the user's own file as well, so that the text stays tied to it once the copy is removed.
  const noted = JSON.parse(readFileSync(path.join(dataFolder, "copied-files.json"), "utf8")).files.at(-1);
  expect(noted.originals).toContain(realPathOf(source));
});

it("keeps private what the user has renamed or moved to another workspace", async () => {
  const dataFolder = dataFolderForTest();
  const other = path.join(root, "Letters");
  const folder = path.join(root, "Work");
  // Brackets mean a choice of characters in ignore patterns. Here they belong to the name, both in
  // the line of the list and in the new name after the rename, so they must be taken literally in
  // each place.
  for (const each of ["Health [old]", "Plans"]) mkdirSync(path.join(folder, each), { recursive: true });
  mkdirSync(other);
  writeFileSync(path.join(folder, "wages.csv"), "Ann,1");
  writeFileSync(path.join(folder, ".ignore"), "# private\nHealth [old]\nwages.csv");
  // `other` is a workspace only because this file names it. Without that entry the moved `pay.csv`
  // would lie somewhere that nobody looks through.
  writeFileSync(path.join(dataFolder, "projects.json"), JSON.stringify({ projects: [{ path: other }] }));
  // Records the private places while they still have their listed names. The renames that follow
  // can only be recognised against this state, so the call must come before them.
  await followPrivatePlaces(folder);
  renameSync(path.join(folder, "Health [old]"), path.join(folder, "Plans/Health [2026]"));
  renameSync(path.join(folder, "wages.csv"), path.join(other, "pay.csv"));
  // The old name is taken by a new file at once. A look that went by names alone would find
  // `wages.csv` in its place and miss that the private file now lies in the other workspace.
  writeFileSync(path.join(folder, "wages.csv"), "Ann,2");
  await followPrivatePlaces(folder);
  const { places } = findPrivatePlaces(folder);
  const moved = [path.join(folder, "Plans/Health [2026]"), path.join(other, "pay.csv")];
  expect(places).toEqual(expect.arrayContaining(moved.map(realPathOf)));

  // Another has its name at once, and an editor saves it anew under its own.
  renameSync(path.join(other, "pay.csv"), path.join(other, "pay 2025.csv"));
  writeFileSync(path.join(other, "pay.csv"), "Ann,2");
  await followPrivatePlaces(folder);
  expect(findPrivatePlaces(folder).places).toContain(realPathOf(path.join(other, "pay 2025.csv")));
  // Written beside and then renamed over the old name, as editors do. For the disk that is a new
  // file under a known name, the reverse of the rename before, and nothing may be called lost for
  // it.
  writeFileSync(path.join(other, "new"), "Ann,3");
  renameSync(path.join(other, "new"), path.join(other, "pay.csv"));
  expect((await look(folder)).lost).toEqual([]);

  // What the user takes off the list is open. What is nowhere is told once, when a turn begins, unless it comes back before.
  writeFileSync(path.join(other, ".ignore"), "");
  const away = path.join(root, "Away");
  renameSync(path.join(folder, "Plans/Health [2026]"), away);
  // Runs while the folder lies in `Away`, outside both workspaces. That it is missing now must not
  // be reported for good, because it comes back under a third name before the next look.
  await followPrivatePlaces(folder);
  renameSync(away, path.join(folder, "Back"));
  expect((await look(folder)).lost).toEqual([]);
  expect(findPrivatePlaces(folder).places).toContain(realPathOf(path.join(folder, "Back")));
  rmSync(path.join(folder, "Back"), { recursive: true });
  await followPrivatePlaces(folder);
  // The first look after the removal reports the name under which the folder was last known,
  // "Back", and not the one that the user once listed. The second look has nothing new to say, so
  // the same loss is not told twice.
  expect((await look(folder)).lost).toEqual(["Back"]);
  expect((await look(folder)).lost).toEqual([]);
  // The user had emptied this list, while a file that was private before still lies beside it.
  // None of the looks since may have written a line back into it.
  expect(readFileSync(path.join(other, ".ignore"), "utf8")).toBe("");
});

it("keeps private what the user moves out of all workspaces, and copies of it, but not what stands openly too", async () => {
  const home = path.join(dataFolderForTest(), "home");
  const folder = path.join(home, "Work");
  const at = (name: string) => path.join(folder, name);
  // A place can be closed by a folder above it, which then stands alone in `places`. Looking for
  // the exact path would call the files in a closed folder open, hence `isPathIn`.
  const isClosed = (place: string) =>
    findPrivatePlaces(folder).places.some((closed) => isPathIn(closed, realPathOf(place)));
  for (const each of ["Wages", "Letters"]) mkdirSync(at(each), { recursive: true });
  mkdirSync(path.join(home, "Documents"));
  writeFileSync(at("Wages/12.csv"), "Ann,4200");
  writeFileSync(at("Wages/11.csv"), "Ann,4100");
  for (const each of ["Wages", "Letters"]) writeFileSync(at(`${each}/logo.svg`), "<svg/>");
  // Puts the files clearly before the list in time. The second pause does the same for the copies
  // made after the list was first looked at, so that the steps can be told apart by their times.
  await pause(20);
  writeFileSync(at(".ignore"), "# private\nWages\n");
  expect(await look(folder)).toEqual({ lost: [], closed: [], alike: [] });
  await pause(20);
  cpSync(at("Wages/12.csv"), at("Letters/pay.csv"));
  for (const name of ["11.csv", "12.csv"]) cpSync(at(`Wages/${name}`), at(`Backup/${name}`));
  cpSync(at("Letters/logo.svg"), at("logo.svg"));
  writeFileSync(at("Letters/other.csv"), "Ann,1800");
  // `Backup` is closed as a folder, since both files in it are copies of private ones. From
  // `Letters` only the one copy is closed, because that folder also holds what stood openly.
  expect(await look(folder)).toMatchObject({
    lost: [],
    closed: ["Backup", "Letters/pay.csv"],
  });
  // The logo has the same bytes as the one in `Wages`. But it also stood in `Letters` before the
  // list was written, so its content tells nothing private, and a further copy of it stays open
  // too.
  const open = ["Letters/logo.svg", "logo.svg", "Letters/other.csv"];
  expect(["Backup/11.csv", "Letters/pay.csv", ...open].map((name) => isClosed(at(name)))).toEqual([
    ...[true, true],
    ...[false, false, false],
  ]);
  // A copy for the new year is closed with what is new in it, and not what lies beside it.
  for (const name of ["11.csv", "12.csv"]) cpSync(at(`Wages/${name}`), at(`2027/Pay/${name}`));
  for (const name of ["2027/Pay/new.csv", "2027/plan.txt"]) writeFileSync(at(name), `all of ${name}`);
  expect((await look(folder)).closed).toEqual(["2027/Pay"]);
  // What the user takes off the list is open.
  writeFileSync(at(".ignore"), "# private\nWages\nBackup\n");
  // The list was written anew with two lines, so the other entries that the application had added
  // are gone. Their files still hold the same bytes, and the look has to respect the decision and
  // not close them again.
  expect((await look(folder)).closed).toEqual([]);

  const moved = path.join(home, "Documents/Pay");
  renameSync(at("Wages"), moved);
  await followPrivatePlaces(folder);
  expect(isClosed(path.join(moved, "12.csv"))).toBe(true);
  // `Documents` is no workspace, so a name relative to `folder` would not say much. The place is
  // reported with its full path, and nothing counts as lost, since the folder was found again.
  expect(await look(folder)).toMatchObject({ lost: [], closed: [moved] });
});

it("keeps private what was copied before other private things got another name, packed, or copied to Documents", async () => {
  const home = path.join(dataFolderForTest(), "home");
  const folder = path.join(home, "Work");
  const at = (name: string) => path.join(folder, name);
  for (const each of [at("Wages"), path.join(home, "Documents")]) mkdirSync(each, { recursive: true });
  writeFileSync(at("Wages/12.csv"), "Ann,4200");
  writeFileSync(at("sick.txt"), "Ann, until Monday");
  writeFileSync(at(".ignore"), "# private\nWages\nsick.txt\n");
  // As a turn ends.
  await followPrivatePlaces(folder);
  expect(takeListedPlaces(path.join(home, "Documents"))).toEqual([]);
  // Hands over what the user has put on the list, in the order of its lines. It does so once: the
  // calls further down get an empty list, although the list has grown by what the application
  // added.
  expect(takeListedPlaces(folder)).toEqual(["Wages", "sick.txt"]);

  await pause(20);
  cpSync(at("sick.txt"), at("rota.txt"));
  const elsewhere = path.join(home, "Documents/sick.txt");
  cpSync(at("sick.txt"), elsewhere);
  // One archive holds a private file, the other only the list itself. Being packed is no reason to
  // close anything; what is inside decides, so `letters.zip` has to stay open.
  for (const [name, packed] of [
    ["backup.zip", "Wages/12.csv"],
    ["letters.zip", ".ignore"],
  ] as const) {
    // `end` says that no more entries follow. Only after it does the output stream come to its
    // end, and `buffer`, which collects the whole stream, would otherwise wait for ever.
    const zip = new ZipFile();
    zip.addFile(at(packed), packed);
    zip.end();
    writeFileSync(at(name), await buffer(zip.outputStream));
  }
  renameSync(at("Wages"), at("Wages 2026"));
  const { closed } = await look(folder);
  expect([...closed].sort()).toEqual(["Wages 2026", "backup.zip", "rota.txt"]);
  // Copies outside the workspace are searched for in a step of their own. The look before named
  // three places within the workspace, and the copy in `Documents` becomes a closed place only
  // here.
  await closeCopiesElsewhere(folder);
  expect(findPrivatePlaces(folder).places).toContain(realPathOf(elsewhere));

  // What the user takes off the list is open, and what the application has put there is no news.
  const list = readFileSync(at(".ignore"), "utf8");
  writeFileSync(at(".ignore"), list.replace("backup.zip\n", ""));
  // The copy in `Documents` was closed after the last look, so it is news now. `backup.zip` still
  // holds a private file, but the user has struck it from the list, so it is missing here.
  expect((await look(folder)).closed).toEqual([elsewhere]);
  expect(takeListedPlaces(folder)).toEqual([]);
  // Nor is what was in a private folder from which one file was opened.
  writeFileSync(at("Wages 2026/11.csv"), "Ann,4100");
  writeFileSync(at(".ignore"), "# private\nWages 2026/12.csv\nsick.txt\n");
  await followPrivatePlaces(folder);
  expect(takeListedPlaces(folder)).toEqual([]);
});

/** As a spreadsheet program writes it, with all that each file has in common. */
async function workbook(cells: readonly string[]): Promise<Buffer> {
  const zip = new ZipFile();
  const texts = cells.map((cell) => `<si><t>${cell}</t></si>`).join("");
  // A cell holds no text but a number that points into the shared strings: A2 has the value 1 and
  // means the second string. Whoever compares such sheets has to follow these numbers, or every
  // table of the same length looks alike.
  const rows = cells.map((_cell, index) => `<c r="A${index + 1}" t="s"><v>${index}</v></c>`).join("");
  // Five hundred equal elements make up most of the bytes of each workbook. They are the same in
  // the private file and in `orders.xlsx`, so likeness must be measured by the texts of the cells
  // and not by whole parts.
  zip.addBuffer(Buffer.from("<a>Office</a>".repeat(500)), "xl/styles.xml");
  zip.addBuffer(Buffer.from(`<sst>${texts}</sst>`), "xl/sharedStrings.xml");
  zip.addBuffer(Buffer.from(`<row>${rows}</row>`), "xl/worksheets/sheet1.xml");
  zip.end();
  return buffer(zip.outputStream);
}

it("closes what may be a private file that was saved anew and then got another name, and no other new file", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  mkdirSync(at("Wages"), { recursive: true });
  const wages = ["Ann", "4200", "Bob", "3900", "Cleo", "5100"];
  // Writes beside the file and renames over it, as many programs save. What lies under the name
  // afterwards is a new file for the disk, so neither its identity nor its bytes link it to the
  // private one.
  const saveAnew = async (name: string, content: string | Buffer) => {
    writeFileSync(at("new"), content);
    renameSync(at("new"), at(name));
  };
  writeFileSync(at("Wages/11.xlsx"), await workbook(wages));
  // What office programs and systems write beside each file.
  const marks = {
    ".~lock.11.xlsx#": ",ann,desk,1.12.2026 10:00;",
    "~$11.xlsx": "\x03Ann\0",
    ".DS_Store": "\0Bud1",
  };
  const markAll = (name: string) => {
    for (const [mark, text] of Object.entries(marks)) writeFileSync(at(`${name}/${mark}`), text);
  };
  markAll("Wages");
  // Two versions differ in one figure, the price of paper. With 38 and 36 the other cells stay the
  // same, which is what ties the renamed file to the private one further down.
  const prices = (paper: number) => `name,price\npaper,${paper}\ncard,51\n`;
  // Two private files with the same content but different fates: the first is saved with another
  // price and renamed, the second is left alone and deleted later. A new file can therefore be
  // like both of them.
  for (const name of ["prices.csv", "old.csv"]) writeFileSync(at(name), prices(38));
  writeFileSync(at("draft.csv"), "name,price\nfoam,38\n");
  writeFileSync(at(".ignore"), "# private\nWages\nprices.csv\ndraft.csv\nold.csv\n");
  await look(folder);
  // This and the look before record what the private files hold. After the changes below their old
  // content is nowhere on the disk, so a comparison made later has only this record to go by.
  await lookForPrivateCopies(folder);
  await pause(20);

  // One of six cells changes from 4200 to 4300, and only then does the workbook leave its folder
  // under a new name. Bytes, name and identity on the disk all differ, and the five cells left are
  // what it is known by.
  await saveAnew("Wages/11.xlsx", await workbook(wages.with(1, "4300")));
  renameSync(at("Wages/11.xlsx"), at("final.xlsx"));
  rmSync(at("draft.csv"));
  await saveAnew("prices.csv", prices(36));
  renameSync(at("prices.csv"), at("prices 2027.csv"));
  writeFileSync(at("orders.xlsx"), await workbook(["Order", "12", "Pens", "30", "Ink", "7"]));
  writeFileSync(at("orders.csv"), "pens,12\nink,7\npaper,3\n");
  // It has the columns of the one that is gone, and nothing else.
  writeFileSync(at("fees.csv"), "name,price\nadvice,90\n");
  for (const mark of Object.keys(marks)) rmSync(at(`Wages/${mark}`));
  // The same marker files now lie in the open folder, with the bytes that they had in the private
  // one. They must not be closed as copies, since programs write such files everywhere.
  markAll(".");
  // `draft.csv` is really gone and is reported as lost. `fees.csv` shares only the heading with
  // it, so it is not taken for its successor. The workbook and the price list carry on private
  // content and are closed.
  expect(await look(folder)).toEqual({
    ...{ lost: ["draft.csv"], closed: [] },
    alike: ["final.xlsx", "prices 2027.csv"],
  });

  const list = readFileSync(at(".ignore"), "utf8");
  // The new price list resembles two private files, `prices.csv` and `old.csv`. It must still be
  // written to the list once and not once for each of them.
  expect(list.match(/prices 2027/g)).toHaveLength(1);

  // What is simply deleted takes no other file along, and what the user opens again stays open.
  writeFileSync(at("old.csv"), "notes for the boss");
  await lookForPrivateCopies(folder);
  rmSync(at("old.csv"));
  writeFileSync(at("stock.csv"), "pens,40\nink,19\n");
  writeFileSync(at(".ignore"), list.replace("final.xlsx\n", ""));
  expect(await look(folder)).toEqual({ lost: ["old.csv"], closed: [], alike: [] });
});

/**
 * Packs each text under its path and gives a promise of the bytes, so callers have to await it
 * before they write a file. No folder entries are added; the path alone carries the folders.
 */
function zipOf(parts: Readonly<Record<string, string>>) {
  const zip = new ZipFile();
  for (const [name, text] of Object.entries(parts)) zip.addBuffer(Buffer.from(text), name);
  zip.end();
  return buffer(zip.outputStream);
}

/** The same lines as two programs write them: one divides sentences and calculates, the other keeps formulas alone. */
async function savedBy(program: "one" | "other", kind: "docx" | "xlsx", lines: readonly string[][]) {
  const zip = new ZipFile();
  const add = (name: string, text: string) => zip.addBuffer(Buffer.from(text), name);
  const isOne = program === "one";
  // Writes each character as a numeric reference, such as &#65; for A. The words are the same for
  // a reader of the sheet, but a comparison of the raw XML would find nothing in common.
  const signs = (text: string) => [...text].map((sign) => `&#${sign.codePointAt(0)};`).join("");
  if (kind === "docx") {
    const run = (text: string) => `<w:r><w:rPr><w:b/></w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`;
    // The other program begins a new run wherever digits and other characters meet, so "is 5200 a"
    // becomes three runs. The text of a paragraph has to be joined across its runs before words
    // are compared.
    const runs = (text: string) => (isOne ? run(text) : (text.match(/\d+|\D+/g) ?? []).map(run).join(""));
    add("word/header1.xml", `<w:hdr>${run(`Page of ${program}`)}</w:hdr>`);
    add("word/document.xml", lines.map((words) => `<w:p>${runs(words.join(" "))}</w:p>`).join(""));
  } else {
    const texts = lines.flat();
    const cell = (text: string) => {
      // One program stores a calculated value beside the formula, the other leaves the formula
      // alone. The same cell can thus appear with a figure in one file and without any in the
      // other.
      if (text.startsWith("=")) return `<c><f>${text.slice(1)}</f>${isOne ? "<v>12</v>" : ""}</c>`;
      // The other program stores a number and not its characters. The text 0200.7 in the first row
      // of the staff becomes 200.7 and must still count as the same wage.
      if (/^[\d.]+$/.test(text)) return `<c><v>${isOne ? text : Number(text) + 1e-15}</v></c>`;
      // `indexOf` gives the first place of a text, so equal texts point to one index, although the
      // shared strings below list every cell. The order of `texts` must stay that of the cells in
      // both places.
      if (isOne) return `<c t="s"><v>${texts.indexOf(text)}</v></c>`;
      return `<c t="inlineStr"><is><t>${signs(text)}</t></is></c>`;
    };
    // Each row ends with a cell that has a style and no value. It is what formatting leaves behind
    // and must not count as a further column with content.
    const rows = lines.map((cells) => `<row>${cells.map(cell).join("")}<c s="1"/></row>`);
    add("xl/worksheets/sheet1.xml", `<sheetData>${rows.join("")}</sheetData>`);
    if (isOne) add("xl/sharedStrings.xml", texts.map((text) => `<si><t>${text}</t></si>`).join(""));
  }
  zip.end();
  return buffer(zip.outputStream);
}

const STAFF = ["陈小明", "李红", "王强", "Ann", "Bob", "Cleo"];
/**
 * Only the wage of the third person depends on the argument. wagesOf(3900) and wagesOf(4100)
 * differ in 3900.3 against 4100.3 and agree in every other cell, so they can serve as last month
 * and this month.
 */
const wagesOf = (changed: number) => [
  ["No.", "Name", "Card", "Wage", "Sum"],
  ...STAFF.map((name, at) => [
    `${101 + at}`,
    name,
    `DE${at}7 44`,
    at === 2 ? `${changed}.3` : `${at}200.7`,
    "=D1*2",
  ]),
];
/**
 * One template for everybody: name, date of birth and wage vary, and the other sentences are the
 * same in each contract. Two contracts have most of their lines in common without being about the
 * same person.
 */
const contractOf = (name: string, born: string, wage: string, more: string[][] = []) => [
  ["Contract of employment"],
  [`Between the works at 88 Mill Road and ${name}`],
  [`born on ${born}`],
  [`The wage is ${wage} a month`],
  ...["Holidays are 25 days", "The week has 38 hours", "Notice is 3 months"].map((line) => [line]),
  ...more,
];

it("knows a private file that another program has saved, and no other one of the same template", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  mkdirSync(at("Staff"), { recursive: true });
  const contract = contractOf("陈小明", "7 March 1990", "5200");
  writeFileSync(at("Staff/chen.docx"), await savedBy("one", "docx", contract));
  writeFileSync(at("Staff/9.xlsx"), await savedBy("one", "xlsx", wagesOf(3900)));
  // Five characters and 1000 null bytes, so there is no text to compare. For such a file little
  // more than its kind and size is left, which is why the slightly longer `letter.pdf` below is
  // reported with a question mark.
  writeFileSync(at("scan.pdf"), `%PDF-${"\0".repeat(1000)}`);
  writeFileSync(at(".ignore"), "# private\nStaff\nscan.pdf\n");
  await look(folder);
  await lookForPrivateCopies(folder);
  await pause(20);

  for (const name of ["Staff/chen.docx", "Staff/9.xlsx", "scan.pdf"]) rmSync(at(name));
  // One sentence more than the private contract, and saved in the other program's way. Added words
  // and divided runs together must not hide that name, date and wage are the same.
  const corrected = contractOf("陈小明", "7 March 1990", "5200", [["Travel is paid with 200"]]);
  writeFileSync(at("chen.docx"), await savedBy("other", "docx", corrected));
  writeFileSync(at("wages.xlsx"), await savedBy("other", "xlsx", wagesOf(4100)));
  writeFileSync(at("empty.docx"), await savedBy("one", "docx", contractOf("____", "____", "____")));
  writeFileSync(at("li.docx"), await savedBy("other", "docx", contractOf("李红", "1 May 1988", "4800")));
  writeFileSync(at("letter.pdf"), `%PDF-${"\0".repeat(1010)}`);
  const told: string[] = [];
  const guard = async () => async (places: readonly string[]) => void told.push(...places);
  // `guardPrivatePlaces` gets a function that prepares and returns the one that is then called
  // with the places. Its own result ends the guard, and handing that to `onTestFinished` keeps it
  // from hearing of later tests.
  onTestFinished(guardPrivatePlaces(guard));
  const { alike } = await look(folder);
  expect([...alike].sort()).toEqual(["chen.docx", "letter.pdf?", "wages.xlsx"]);
  // What only may be private hides no logs of jobs.
  expect(told).toEqual([]);
});

it("closes a table that was made from a private one, and none that shares only names, products or a form with it", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  mkdirSync(folder, { recursive: true });
  const csv = (lines: readonly string[][]) => lines.map((cells) => cells.join(",")).join("\n");
  // Six rows of the kind "pen 2", "250", "7". Only the last column depends on the argument, and
  // here it is the same in all three lists, so the rows are shared word for word.
  const stock = (last: string) => csv(STAFF.map((_name, row) => [`pen ${row}`, `${row}50`, last]));
  writeFileSync(at("9.xlsx"), await savedBy("one", "xlsx", wagesOf(3900)));
  writeFileSync(at("open stock.csv"), stock("7"));
  // The private list has the six rows that also stand in `open stock.csv`, and one of its own,
  // "ink,3,7". Only that line is really private, so a new list with the six rows and another line
  // for ink stays open.
  writeFileSync(at("old stock.csv"), `${stock("7")}\nink,3,7`);
  writeFileSync(at(".ignore"), "# private\n9.xlsx\nold stock.csv\n");
  await lookForPrivateCopies(folder);
  await pause(20);

  writeFileSync(at("10.xlsx"), await savedBy("other", "xlsx", wagesOf(4100)));
  // Both sheets share much with the wages: one has the numbers and names with 8 in every other
  // column, the other has the whole heading but only the first three cells of each person. Neither
  // has a wage, and neither is closed.
  const others = {
    "present.xlsx": wagesOf(0).map(([number = "", name = ""]) => [number, name, "8", "8", "8"]),
    "form.xlsx": wagesOf(0).map((cells, row) => (row ? cells.slice(0, 3) : cells)),
  };
  for (const [name, lines] of Object.entries(others))
    writeFileSync(at(name), await savedBy("one", "xlsx", lines));
  // Most of it has stood openly before.
  writeFileSync(at("new stock.csv"), `${stock("7")}\nink,4,7`);
  expect(await look(folder)).toEqual({ lost: [], closed: [], alike: ["10.xlsx"] });

  // What the user opens stays open, also when it is saved anew.
  const list = readFileSync(at(".ignore"), "utf8");
  writeFileSync(at(".ignore"), list.replace("10.xlsx\n", ""));
  await lookForPrivateCopies(folder);
  await pause(20);
  writeFileSync(at("new"), await savedBy("other", "xlsx", wagesOf(4300)));
  renameSync(at("new"), at("10.xlsx"));
  // The file that the user has opened was saved as a new one, with another changed wage. It is
  // still the same file in the same place for the user, so the look must not close it again.
  expect(await look(folder)).toEqual({ lost: [], closed: [], alike: [] });
});

it("closes what has a number or a long sentence that only a private file has, and nothing for its names and sums", async () => {
  const data = dataFolderForTest();
  const folder = path.join(data, "home", "Work");
  const at = (name: string) => path.join(folder, name);
  // A line break is written as "; " so that a whole file fits into one string. The separator can
  // therefore not be used inside a line of the content.
  const write = (name: string, lines: string) => writeFileSync(at(name), lines.replaceAll("; ", "\n"));
  mkdirSync(folder, { recursive: true });
  // Answers for the reader of pages: one text for each place, in the order in which they were
  // asked for. The second argument is how many milliseconds a look waits for it; other tests pass
  // 0 or 300 to see what happens when that is too short.
  readPagesWith(async function* (places) {
    for (const place of places) yield readFileSync(place, "utf8");
  }, 5000);
  const wages = [
    ["Name", "NI number", "Hours", "Rate", "Net pay", "Sort code", "Account"],
    ["Helen Marsh", "QQ 12 83 40 A", "129", "12.9", "1408.29", "09-01-28", "55310082"],
    ["Ben Tranter", "QQ 55 08 63 B", "154", "13.4", "1675.95", "20-55-10", "31440926"],
    ["Zoe Lockwood", "QQ 64 29 71 C", "71", "11.8", "795.91", "40-47-31", "88120034"],
  ];
  writeFileSync(at("wages.xlsx"), await savedBy("one", "xlsx", wages));
  write("bill.csv", "Item,Date,Price; Advice,2026-11-28,12500000; Pay to,GB29NWBK60161331926819");
  write(
    "talk.txt",
    "Dear Ben,; I heard today that Zoe is going to leave us; in spring because of her illness.; Kind regards",
  );
  // This bill lies openly beside the private ones and names the same bank account, only in groups
  // of four. A number that everybody can read there is no secret, so `next bill.csv` may repeat
  // it.
  write("old bill.txt", "Pay to GB29 NWBK 6016 1331 9268 19");
  write(".ignore", "# private; wages.xlsx; bill.csv; talk.txt");
  await lookForPrivateCopies(folder);
  await pause(20);

  // The numbers return in another form: "QQ 12 83 40 A" without its spaces, or a sort code and an
  // account one after the other. The sentence in the minutes was broken over two lines in the
  // private letter. The words around them are all different.
  const closed = {
    "payslip.pdf": "Payslip; Helen Marsh, tax code 1257L, NI number QQ 12 83 40 A; Net pay  £1,500.00",
    "account.pdf": "Paid to     20-55-10 31440926; Net pay  £1,600.00",
    "pension.csv": "Name,NI number,Joined; Helen Marsh,QQ128340A,2019",
    "minutes.md":
      "Ben: I heard today that Zoe is going to leave us in spring because of her illness. What now?",
  };
  // Each of these shares something with a private file: 129 as a count of customers, hours beside
  // names, or 1408.29 as a sum that was paid. Such figures and names occur in many papers, so they
  // may not close anything.
  const open = {
    "customers.csv": "Day,Customers,Tea; 1,129,154; 2,134,71; 3,118,129",
    "hours.csv": "Name,Hours; Helen Marsh,129; Ben Tranter,154; Zoe Lockwood,71",
    "bank.csv": "Date,Text,Out; 28/12/2026,HELEN MARSH WAGES,1408.29; 28/12/2026,BEN TRANTER WAGES,1675.95",
    "next bill.csv": "Item,Date,Price; Travel,2026-11-28,12500000; Pay to,GB29NWBK60161331926819",
    "letter.txt": "Dear Ben,; the tea is here.; Kind regards",
  };
  for (const [name, lines] of Object.entries({ ...closed, ...open })) write(name, lines);
  const { alike } = await lookForPrivatePlaces(folder);
  // Only the source is compared, by name, because two files could be closed for the wrong reason
  // and the test would not notice. The scanned papers have to lead to the wages and the minutes to
  // the talk.
  const originals = Object.fromEntries(alike.map(({ name, original }) => [name, original]));
  expect(originals).toEqual({
    ...{ "payslip.pdf": "wages.xlsx", "account.pdf": "wages.xlsx", "pension.csv": "wages.xlsx" },
    "minutes.md": "talk.txt",
  });
  // The assistant is told the same.
  const known = JSON.parse(readFileSync(path.join(data, PRIVATE_PLACES_FILE), "utf8"));
  // The file for the assistant is keyed by the real path of the workspace and within it by the
  // relative name, while the source is a full real path. Both sides have to go through
  // `realPathOf` to be found.
  expect(known[realPathOf(folder)]["minutes.md"].original).toBe(realPathOf(at("talk.txt")));
});

it("opens one private file alone when the user lets the assistant read it, and nothing later that says the same", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const list = () => readFileSync(at(".ignore"), "utf8");
  // What the user does to open a file: take its line off the list. The line break is removed with
  // the name, so no empty line is left, and the name has to be followed by one.
  const open = (name: string) => writeFileSync(at(".ignore"), list().replace(`${name}\n`, ""));
  mkdirSync(at("Wages"), { recursive: true });
  readPagesWith(async function* (places) {
    for (const place of places) yield readFileSync(place, "utf8");
  }, 5000);
  const payslip = (of: string, month: string) => `Payslip ${month}\nNI number  ${of}\nNet pay  1,500.00`;
  const [joe, lucy] = ["QQ128340A", "QQ550863B"];
  writeFileSync(at("Wages/1.csv"), `Joe,${joe},1408\nLucy,${lucy},1675\n`);
  writeFileSync(at(".ignore"), "# private\nWages\n");
  await lookForPrivateCopies(folder);
  await pause(20);
  cpSync(at("Wages/1.csv"), at("for the accountant.csv"));
  writeFileSync(at("Joe 1.pdf"), payslip(joe, "January"));
  // The two are told apart: a file with the same bytes is reported as closed, while the payslip,
  // which has only one number in common with the table, counts as alike.
  expect(await look(folder)).toMatchObject({ closed: ["for the accountant.csv"], alike: ["Joe 1.pdf"] });

  for (const name of ["for the accountant.csv", "Joe 1.pdf"]) open(name);
  // The look between opening and renaming is needed. It takes in that these two files were struck
  // from the list, and by that they are recognised under their new names.
  await look(folder);
  await pause(20);
  // What is open stays so in another place, and tells of nothing else there either.
  renameSync(at("for the accountant.csv"), at("sent.csv"));
  renameSync(at("Joe 1.pdf"), at("Joe.pdf"));
  expect(await look(folder)).toEqual({ lost: [], closed: [], alike: [] });
  await pause(20);
  // Opening one payslip does not make its number public: the next one of the same person is closed
  // again. A name that was opened once does not open another file either, as the new `Joe 1.pdf`
  // holds the number of somebody else.
  for (const [name, of] of [
    ["Joe 2.pdf", joe],
    ["Lucy 2.pdf", lucy],
    // Scanners begin anew with the same names.
    ["Joe 1.pdf", lucy],
  ] as const)
    writeFileSync(at(name), payslip(of, "February"));
  writeFileSync(at("rota.csv"), "Joe,Monday,8\nLucy,Friday,6\n");
  expect((await look(folder)).alike.sort()).toEqual(["Joe 1.pdf", "Joe 2.pdf", "Lucy 2.pdf"]);
  // Neither `sent.csv` nor `Joe.pdf` has come back to the list, though one is still an exact copy
  // of the private table. `rota.csv` has only names in common with it and is missing here as well.
  expect(list().trim().split("\n").sort()).toEqual([
    "# private",
    "Joe 1.pdf",
    "Joe 2.pdf",
    "Lucy 2.pdf",
    "Wages",
  ]);
});

it("leaves a list that a turn has made of given wages open to that conversation alone, and later payslips closed", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const joe = "Joe Bell,QQ128340A";
  const payments = `Pay to,NI number,Sum\n${joe},1408\n`;
  const isClosedTo = (sessionId: string, name: string) =>
    findPrivatePlaces(folder, sessionId).places.includes(realPathOf(at(name)));
  mkdirSync(at("Wages"), { recursive: true });
  writeFileSync(at("Wages/1.csv"), `${joe},1408\nLucy Orr,QQ550863B,1675\n`);
  writeFileSync(at(".ignore"), "# private\nWages\n");
  await lookForPrivateCopies(folder);
  await pause(20);
  // What was attached is kept as text.
  const given = path.join(path.dirname(folder), "given.md");
  cpSync(at("Wages/1.csv"), given);
  // Notes that this conversation holds a copy of the wages. That alone makes it one that knows
  // them, and the same file written by another conversation is treated differently below.
  noteCopy(given, [at("Wages/1.csv")], "here");

  // A command writes it, and before that ends, something comes beside a job.
  writeFileSync(at("payments.csv"), payments);
  let files: string[] = [];
  // Takes the names and returns the test that `hasWritten` needs. Real paths are compared, because
  // that is how files are asked about.
  const isIn = (names: readonly string[]) => (file: string) => names.map(at).map(realPathOf).includes(file);
  const endedWith = (sessionId: string, names: readonly string[], words: readonly string[] = []) => ({
    ...{ ...NO_WORK, sessionId, words, hasWritten: isIn(names) },
    files: names.map((name) => ({ place: realPathOf(at(name)), isNew: true })),
  });
  // The arrow builds the work anew at each call, so assigning `files` later changes what the
  // running turn says that it has written. At first the list is empty, and nobody claims the new
  // file.
  askForWork(() => [{ ...NO_WORK, hasWritten: isIn(files) }]);
  onTestFinished(() => askForWork(() => []));
  await lookForPrivateCopies(folder);
  // As long as no work claims the file, it is a table with private numbers from an unknown source.
  // It is then closed even to the conversation that will turn out to have written it.
  expect(isClosedTo("here", "payments.csv")).toBe(true);
  files = ["payments.csv", "more payments.csv"];
  await followPrivatePlaces(folder);
  await pause(20);
  writeFileSync(at("more payments.csv"), payments);
  await lookForPrivateCopies(folder);
  // Now both names are claimed, the second one before the file exists. They are open to the
  // conversation that has read the wages, whether they were looked at before the claim or only
  // after it.
  expect(["payments.csv", "more payments.csv"].map((name) => isClosedTo("here", name))).toEqual([
    false,
    false,
  ]);
  rmSync(at("more payments.csv"));
  expect(await look(folder)).toEqual({ lost: [], closed: [], alike: [] });
  askForWork(() => []);
  // The empty id asks for somebody who is no conversation at all. What the turn wrote stays open
  // to its writer, and closed to another conversation and to that caller.
  expect(["here", "elsewhere", ""].map((id) => isClosedTo(id, "payments.csv"))).toEqual([false, true, true]);

  await pause(20);
  rmSync(at("payments.csv"));
  writeFileSync(at("payments.csv"), `${payments}Total,,1408\n`);
  writeFileSync(at("Joe 2.csv"), `February\n${joe},1460\n`);
  // One conversation only saves what came with a mail, and to the other the user has said the number.
  writeFileSync(at("Joe 3.csv"), `March\n${joe},1460\n`);
  writeFileSync(at("letter.txt"), `Dear tax office\n${joe} gets 1460.\n`);
  // This conversation claims the file, but it was never given the wages, and its request does not
  // contain the number. Writing a file is therefore no proof of knowing its content, and the file
  // is closed to it too.
  const saved = endedWith("elsewhere", ["Joe 3.csv"], ["Save the files of the mail."]);
  await lookForPrivateCopies(folder, saved);
  // Here the user has typed the number into the request. The conversation knows it from the user's
  // own words, without having read any private file, so the letter stays open to it.
  const words = [`Write a letter about ${joe}.`];
  await lookForPrivateCopies(folder, endedWith("other", ["letter.txt"], words));
  expect((await look(folder)).alike.sort()).toEqual(["Joe 2.csv", "Joe 3.csv"]);
  // Each writer may read its own file, the other conversation may not, and the news is told to the
  // writer alone. Joining these in one loop also shows that telling the first does not use up the
  // news of the second.
  const writtenIn = { here: "payments.csv", other: "letter.txt" };
  for (const [writer, name] of Object.entries(writtenIn)) {
    expect([writer, "elsewhere"].map((id) => isClosedTo(id, name))).toEqual([false, true]);
    expect((await look(folder, writer)).alike).toEqual([name]);
  }

  // Nobody hears of it again when its conversation goes on with it.
  writeFileSync(at("payments.csv"), `${payments}Total,,1409\n`);
  // The same conversation changes its file again. That it is private has been told already, so the
  // look after this stays silent, while the file remains closed to others.
  await lookForPrivateCopies(folder, endedWith("here", ["payments.csv"]));
  expect(await look(folder)).toEqual({ lost: [], closed: [], alike: [] });
  expect(isClosedTo("elsewhere", "payments.csv")).toBe(true);

  // Who opens a list opens it to all, and for good.
  writeFileSync(at(".ignore"), readFileSync(at(".ignore"), "utf8").replace("payments.csv\n", ""));
  // Looks twice, because the first look could put the line back or close the file again, and only
  // the second would then report it.
  for (const _time of [1, 2]) expect(await look(folder)).toEqual({ lost: [], closed: [], alike: [] });
  expect(isClosedTo("elsewhere", "payments.csv")).toBe(false);
});

it("keeps what a conversation has written of given wages from all others, and leaves its invoice open", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const write = (files: Record<string, string>) => {
    for (const [name, text] of Object.entries(files)) writeFileSync(at(name), text);
  };
  // Returns those of the names that are closed, in the order in which they were given. Expected
  // lists must keep that order, and an empty list means that everything is open.
  const closedTo = (sessionId: string, ...names: string[]) => {
    const { places } = findPrivatePlaces(folder, sessionId);
    return names.filter((name) => places.some((place) => isPathIn(place, realPathOf(at(name)))));
  };
  mkdirSync(at("Wages"), { recursive: true });
  mkdirSync(at(".tovix-work/render/1"), { recursive: true });
  write({
    "Wages/1.csv": "Joe Bell,QQ128340A,1408\nLucy Orr,QQ550863B,1675\n",
    ".ignore": "# private\nWages\n",
  });
  await look(folder);
  const readDocument = async () => "Joe Bell";
  const given = await copyForConversation(folder, at("Wages/1.csv"), "here", readDocument);
  const copies = [given.copy, given.copyText ?? ""].map((copy) => path.relative(folder, copy));
  // The conversation that got the copies reads both the file and its text; another one gets
  // neither. Their names are turned into relative ones first, as the helper joins them to the
  // workspace.
  expect([closedTo("here", ...copies), closedTo("elsewhere", ...copies)]).toEqual([[], copies]);

  const working = [".tovix-work/pay.json", ".tovix-work/render/1/page-1.png"];
  // Leads two folders up from `home/Work` to the data folder, where pictures of pages from the
  // browser lie. What a turn has seen can thus be closed to others outside the workspace as well.
  const shown = "../../browser-output/page-1.png";
  mkdirSync(path.dirname(at(shown)));
  const made = ["total.md", "chart.png", "invoice.md", "hours.md", "cash.csv"];
  write({
    ...{
      ".tovix-work/pay.json": "{}",
      ".tovix-work/render/1/page-1.png": "picture",
      ".tovix-work/data.json": "{}",
      [shown]: "picture of a page",
    },
    ...{ "total.md": "Wages in January: 3,083", "invoice.md": "Two cakes, 41.00", "chart.png": "\0" },
    ...{ "hours.md": "Joe worked 8 hours, and Bell none", "cash.csv": "wages,3083\ncakes,41" },
  });
  const asked: Parameters<EndedWork["judge"]>[0][] = [];
  // Filled from inside `judge`, so it holds what was closed at the moment of the question. After
  // the turn the answer would already have opened some of the files.
  const closedUntilJudged: unknown[] = [];
  const ended = (sessionId: string, verdicts: readonly boolean[] | null): EndedWork => ({
    ...{ ...NO_WORK, sessionId, request: "Add up the wages." },
    describeCalls: () => "Add the cakes to cash.csv",
    files: made.map((name) => ({ place: realPathOf(at(name)), isNew: name !== "cash.csv" })),
    // These working files are known only by the calls of the turn, which have spoken of them.
    // `data.json` lies in the same folder and is left out on purpose, so it has to stay open.
    hasToldOf: (file) => [...working, shown].some((name) => realPathOf(at(name)) === file),
    judge: async (question) => {
      asked.push(question);
      closedUntilJudged.push([closedTo("here", ...made), closedTo("elsewhere", ...made)]);
      return verdicts;
    },
  });
  await lookForPrivateCopies(folder, ended("elsewhere", null));
  // This conversation has read nothing private. No question is asked, and the missing verdict of
  // its work closes nothing, so ordinary turns are not slowed down.
  expect([asked, closedTo("elsewhere", ...working, ...made)]).toEqual([[], []]);
  onTestFinished(() => askForWork(() => []));
  for (const [writer, closed] of [
    ["elsewhere", []],
    ["here", made],
  ] as const) {
    askForWork(() => [ended(writer, null)]);
    await followPrivatePlaces(folder);
    // Checked while the turn still runs. Nothing is held for the conversation that knows nothing,
    // but all five files are held for the one that has read the wages, until somebody has judged
    // them. The writer itself is not kept from them.
    expect([closedTo("here", ...made), closedTo("another", ...made)]).toEqual([[], closed]);
  }
  askForWork(() => []);
  // Who knows nothing private has no say in what others have written.
  await lookForPrivateCopies(folder, ended("elsewhere", null));
  expect(closedTo("another", ...made)).toEqual(made);
  // Verdicts go by the place of their statement: the first two close `total.md` and `chart.png`,
  // and the others leave the invoice, the hours and the cash book open.
  await lookForPrivateCopies(folder, ended("here", [true, true, false, false, false]));
  // Everything is asked in one question. The excerpt of the private file is cut down to words that
  // the new files say themselves, a file without text is judged by the calls that made it, and the
  // changed cash book gets two statements where a new file gets one.
  expect(asked).toMatchObject([
    {
      texts: {
        private_files: expect.stringMatching(/\n\nJoe … Bell …$/),
        file_1: "Wages in January: 3,083",
        calls: "Add the cakes to cash.csv",
      },
      statements: [
        expect.stringMatching(/^`file_1` says something that comes from the private files/),
        expect.stringMatching(/^The calls have put into "chart.png" /),
        ...[3, 4].map((at) => expect.stringContaining(`file_${at}`)),
        // Everybody could read it before, so it also matters what the user wants there.
        ...[1, 2].map(() => expect.stringMatching(/^The calls have put into "cash.csv" /)),
      ],
    },
  ]);
  // The question was put once, and at that moment the writer could read all five files and nobody
  // else any of them.
  expect(closedUntilJudged).toEqual([[[], made]]);
  expect(readFileSync(at(".ignore"), "utf8")).not.toContain("invoice.md");
  expect(closedTo("here", ...working, shown, ...made)).toEqual([]);
  const closed = [...working, shown, "total.md", "chart.png"];
  // The working files that the turn has spoken of are closed to others together with the two that
  // were judged private. `data.json` is missing, as no call named it.
  expect(closedTo("elsewhere", ".tovix-work/data.json", ...working, shown, ...made)).toEqual(closed);

  const mailed = async (name: string, verdicts: readonly boolean[] | null, sessionId = "here") => {
    const { toldPrivate } = await findMailedPrivate(folder, {
      ...{ request: "Send it.", rules: "" },
      ...{
        sessionId,
        files: [{ path: at(name), filename: "" }],
        words: "Joe has 1,408",
        describeCalls: () => "",
      },
      judge: async () => verdicts,
      readParts: async () => ({ text: "" }),
    });
    return toldPrivate;
  };
  const wages = { of: ["1.csv"], files: [], inWords: false };
  // `total.md` is closed already, so no statement is needed for it. The single verdict is about
  // the words of the mail, and the file is named although that verdict is `false`.
  expect(await mailed("total.md", [false])).toEqual({ ...wages, files: ["total.md"] });
  // The invoice is open, so it gets a statement of its own after the one for the words. Both are
  // denied, and the mail counts as harmless.
  expect(await mailed("invoice.md", [false, false])).toBeNull();
  expect(await mailed("invoice.md", [true, false])).toEqual({ ...wages, inWords: true });
  // Made in the same turn, at whose end it would be closed.
  expect(await mailed("hours.md", [false, true])).toEqual({ ...wages, files: ["hours.md"] });
  // Without a verdict the mail is not called harmless: the wages are named as the possible source,
  // with no file and no words. This differs from null, which the two denied statements gave.
  expect(await mailed("invoice.md", null)).toEqual(wages);
  expect(await mailed("invoice.md", [true, true], "elsewhere")).toBeNull();
  // By a script, of whose conversation nobody knows.
  writeFileSync(at("../../projects.json"), JSON.stringify({ projects: [{ path: folder }] }));
  const attached = ["total.md", "invoice.md"].map((name) => ({ path: at(name), filename: `my ${name}` }));
  // Only the file that is closed is named, and by the name that its recipients would see. No
  // conversation is passed in, so the lists of the known workspaces have to suffice.
  expect(findAttachedPrivate(attached)).toEqual({ ...wages, files: ["my total.md"] });

  // Nobody tells what these are, though asked again.
  asked.length = 0;
  await lookForPrivateCopies(folder, ended("here", null));
  // A missing verdict is asked for a second time, hence two questions. After that all five files
  // are closed to others, also those that an earlier verdict had left open.
  expect([asked.length, closedTo("elsewhere", ...made)]).toEqual([2, made]);
  expect(readFileSync(at(".ignore"), "utf8")).toContain("cash.csv");

  // The next conversation follows the same guide, and finds the names free.
  const jobs = [{ sessionId: "here", names: () => false }];
  // The arrow hands out the same array each time, so `jobs.pop()` further down ends the job
  // without another registration. The end of the test sets an empty answer, since the callback
  // outlives it otherwise.
  askForJobs(() => jobs);
  onTestFinished(() => askForJobs(() => []));
  await lookForPrivatePlaces(folder, "elsewhere");
  // A job of the writer still runs and may need its files by their names. The look for the other
  // conversation therefore leaves them where they are, closed, and moves nothing.
  expect(closedTo("elsewhere", ...working)).toEqual(working);
  jobs.pop();
  await lookForPrivatePlaces(folder, "here");
  // With the job gone, a look for the writer itself does not move the files either. It is the next
  // look for somebody else that clears the names.
  expect(readFileSync(at(".tovix-work/pay.json"), "utf8")).toBe("{}");
  await lookForPrivatePlaces(folder, "elsewhere");
  for (const name of working) write({ [name]: "another one" });
  // The names in the working folder are free again: what the other conversation writes there is
  // its own and open to it, though the same paths were closed a moment before.
  expect(closedTo("elsewhere", ...working)).toEqual([]);
  // The files have moved into a folder named after their conversation, with the path below the
  // working folder kept, so `render/1/page-1.png` is found there again. Their content is
  // unchanged.
  const away = [".tovix-work/given/here/pay.json", ".tovix-work/given/here/render/1/page-1.png"];
  expect(away.map((name) => readFileSync(at(name), "utf8"))).toEqual(["{}", "picture"]);
  expect([closedTo("here", ...away), closedTo("elsewhere", ...away)]).toEqual([[], away]);

  write({ "tarts.md": "Three tarts, 12.00" });
  const tarts = { ...ended("here", null), files: [{ place: realPathOf(at("tarts.md")), isNew: true }] };
  askForWork(() => [tarts]);
  // Holds what the running turn has written so far, before there is any verdict. It has to run
  // while `askForWork` still names the turn, which is why that is reset only afterwards.
  await holdNewWork(folder, "here");
  askForWork(() => []);
  // Changed back before the turn ends, so nobody is asked about it.
  write({ "as-before.md": "Open from nine to five" });
  // The third argument names files directly instead of asking the running work. One of them does
  // not exist, and that must not keep the other from being held.
  await holdNewWork(folder, "here", [at("as-before.md"), at("gone.md")]);
  const held = ["tarts.md", "as-before.md"];
  expect([closedTo("here", ...held), closedTo("elsewhere", ...held)]).toEqual([[], held]);
  // Others wait while it's judged, its own conversation doesn't.
  let tell: (verdicts: readonly boolean[]) => void = () => undefined;
  // Resolves as soon as `judge` is called, and leaves the verdict pending in `tell`. The test can
  // then act at the one moment that matters, while the question is open.
  await new Promise<void>((resolve) => {
    const judge = () => {
      resolve();
      return new Promise<readonly boolean[]>((answer) => (tell = answer));
    };
    // Not awaited, because it ends only when `tell` is called further down. Waiting here would
    // stop the test for good.
    void lookForPrivateCopies(folder, { ...tarts, judge });
  });
  // Must return although no verdict has come: for the conversation that wrote the file there is
  // nothing to wait for. If it waited, the test would hang here, as `tell` comes later.
  await untilJudged(folder, [at("tarts.md")], "here");
  await lookForPrivateCopies(folder, ended("here", null));
  expect(closedTo("elsewhere", "tarts.md")).toEqual(["tarts.md"]);
  // Started before the verdict and awaited after it. What is closed is read only once the wait has
  // ended, so the result shows the state that a waiting reader would find.
  const openedTo = untilJudged(folder, [at("tarts.md")], "elsewhere").then(() =>
    closedTo("elsewhere", ...held),
  );
  tell([false]);
  // The denied statement opens the file to others as soon as it is there. The second held file is
  // open by then too, so a waiting reader finds neither closed.
  expect(await openedTo).toEqual([]);

  // The application ends before the verdict.
  write({ "rise.md": "Joe gets 42 more" });
  const rise = { place: realPathOf(at("rise.md")), isNew: true };
  await new Promise<void>((resolve) => {
    // This promise never settles, which is how a question looks that the end of the application
    // has cut off. The file stays held with nobody left to judge it.
    const judge = () => new Promise<null>(() => resolve());
    void lookForPrivateCopies(folder, { ...ended("here", null), files: [rise], judge });
  });
  // Together with the import below this gives a second instance of the module with empty memory.
  // Only what lies in the data folder carries over, as it does after a real start.
  vi.resetModules();
  const restarted = await import("./index.ts");
  expect(closedTo("elsewhere", "rise.md")).toEqual(["rise.md"]);
  const told: unknown[] = [];
  let isEnding = true;
  // While `isEnding` is true the callback returns false: the writer could not be told. The news
  // must then be kept for a later attempt and not count as delivered.
  restarted.tellWritersWith((...news) => !isEnding && told.push(news) > 0);
  await restarted.settleUnjudged(folder);
  isEnding = false;
  for (const _look of [1, 2])
    expect((await restarted.lookForPrivatePlaces(folder, "elsewhere")).alike).toEqual([]);
  const file = { name: "rise.md", original: path.join("Wages", "1.csv"), sign: "unjudged" };
  // The news was refused once and offered again, so after two looks it has arrived exactly once.
  // The sign "unjudged" tells the writer that no verdict was ever given, and the one private file
  // that it had read is named as the source.
  expect(told).toMatchObject([["here", [{ ...file, place: rise.place }]]]);
  const named = ["rise.md", "Wages/1.csv"];
  // Both names are closed, but `Wages/1.csv` is so by the user's own list. Only the file that the
  // application itself has closed is returned.
  expect(restarted.findClosedByTovix(folder, named)).toEqual(["rise.md"]);
  expect([closedTo("here", "rise.md"), closedTo("elsewhere", "rise.md")]).toEqual([[], ["rise.md"]]);

  forgetCopies((sessionId) => sessionId === "here");
  // Forgetting a conversation also removes the files that had been moved aside for it, so its
  // folder is gone and not merely emptied.
  expect(existsSync(at(".tovix-work/given/here"))).toBe(false);
});

it.each(["has read the private file", "only knows a name in it"])(
  "judges what it wrote before the application ended as soon as its model answers, where the conversation %s",
  async (knowledge) => {
    const folder = realPathOf(path.join(dataFolderForTest(), "home", "School"));
    const at = (name: string) => path.join(folder, name);
    mkdirSync(folder, { recursive: true });
    const files = { "keys.md": "Mona Ali has key 3", "pay.md": "Mona Ali owes 250" };
    const names = Object.keys(files);
    const closed = () => names.filter((name) => findPrivatePlaces(folder, "new").places.includes(at(name)));
    writeFileSync(at("Loans.csv"), "name,loan\nMona Ali,250\nSalem Haddad,400\n");
    writeFileSync(at(".ignore"), "# private\nLoans.csv\n");
    await look(folder);
    // In one variant the private file has been read, in the other the conversation has only a name
    // in common with it. All that follows must come out the same for both.
    if (knowledge.startsWith("has read")) await copyForConversation(folder, at("Loans.csv"), "here");
    for (const [name, text] of Object.entries(files)) writeFileSync(at(name), text);
    const asked: unknown[] = [];
    let isOnline = false;
    // The same work is used before and after the restart. Its `judge` and `isAnswering` read
    // `isOnline` at each call, so one assignment further down brings the model back.
    const work: EndedWork = {
      ...{ ...NO_WORK, describeCalls: () => "write", hasWritten: (file) => names.map(at).includes(file) },
      files: names.map((name) => ({ place: at(name), isNew: true })),
      isAnswering: async () => isOnline,
      async judge({ statements }) {
        asked.push(statements);
        return isOnline ? [false, true] : null;
      },
    };
    // The first question is cut off: the promise inside never settles, and the test goes on as
    // soon as the question was asked. This is question one of those counted below.
    await new Promise<void>((resolve) => {
      const judge = (question: Parameters<EndedWork["judge"]>[0]) => {
        asked.push(question.statements);
        return new Promise<null>(() => resolve());
      };
      void lookForPrivateCopies(folder, { ...work, judge });
    });

    vi.resetModules();
    const restarted = await import("./index.ts");
    const told: unknown[] = [];
    restarted.tellWritersWith((_writer, news) => told.push(...news) > 0);
    // Gives back the work of an earlier turn for files left unjudged, here only if both of them
    // are asked for together and for the right conversation. Any other request gets nothing, and
    // the counts below would not be reached.
    restarted.askForEarlierWork((sessionId, left) =>
      sessionId === "here" && left.length === 2 ? [work] : [],
    );
    await restarted.settleUnjudged(folder);
    // One question was cut off before the restart, and the attempt after it fails and is repeated:
    // 1 + 2 = 3. It runs without being awaited, so the count is polled.
    await expect.poll(() => asked.length).toBe(3);
    // The next answer of the same conversation has nothing to do with them.
    await restarted.lookForPrivateCopies(folder, { ...work, files: [], hasWritten: () => false });
    expect(closed()).toEqual(names);
    expect((await restarted.lookForPrivatePlaces(folder, "new")).alike).toEqual([]);
    // The look has started another attempt, again with two questions, so there are five. The look
    // itself did not wait for them and reported nothing.
    await expect.poll(() => asked.length).toBe(5);
    // As long as the model cannot be reached, the files stay closed to others, but nothing is
    // written to the list and nobody is told. A failure of the network must not look like a
    // verdict.
    expect([closed(), told, readFileSync(at(".ignore"), "utf8")]).toEqual([
      names,
      [],
      "# private\nLoans.csv\n",
    ]);

    isOnline = true;
    // Whoever wants to read the files waits here, and now the model answers. The verdicts are
    // `false` and `true` in the order of the files, so `keys.md` opens and `pay.md` stays closed.
    await restarted.untilJudged(folder, names.map(at), "new");
    expect(closed()).toEqual(["pay.md"]);
    expect(told).toMatchObject([{ name: "pay.md", sign: "told" }]);
    // It is the same question as before.
    expect(new Set(asked.map(String)).size).toBe(1);
  },
);

it("judges a file once there is a network, though an earlier look at it ended while it was judged again in vain", async () => {
  const folder = realPathOf(path.join(dataFolderForTest(), "home", "School"));
  mkdirSync(folder, { recursive: true });
  const write = (name: string, text: string) => {
    writeFileSync(path.join(folder, name), text);
    return path.join(folder, name);
  };
  const loans = write("Loans.csv", "name,loan\nMona Ali,250\nSalem Haddad,400\n");
  write(".ignore", "# private\nLoans.csv\n");
  await look(folder);
  await copyForConversation(folder, loans, "here");
  const [keys, plan] = [write("keys.md", "Mona Ali has key 3"), write("plan.md", "Salem Haddad has room 4")];
  // Builds the work for one file, so that two turns can be judged side by side with different
  // answers. The file is both listed as new and claimed by `hasWritten`, as it would be after a
  // real turn.
  const workOn = (place: string, work: Pick<EndedWork, "judge" | "isAnswering">): EndedWork => ({
    ...{ ...NO_WORK, ...work, describeCalls: () => "write" },
    ...{ files: [{ place, isNew: true }], hasWritten: (file) => file === place },
  });
  // What another conversation does before it reads the file: it waits for a verdict. The test
  // calls it once in the middle of the first look and once after everything has ended.
  const readKeys = () => untilJudged(folder, [keys], "new");
  let isOnline = false;
  let reading: Promise<void> | undefined;
  const looking: Promise<void> = lookForPrivateCopies(
    folder,
    workOn(keys, {
      judge: async () => (isOnline ? [false, false] : null),
      // Before the second file is judged this says at once that no model answers. After that it
      // waits for the whole first look to end and then says no, so this failure arrives when
      // nobody seems to be working on the file any more.
      isAnswering: async () => reading !== undefined && looking.then(() => false),
    }),
    workOn(plan, {
      async judge() {
        // Begins the second attempt from inside the judging of the other file, while the first
        // look still runs. `??=` makes sure that it begins only once.
        reading ??= readKeys();
        return [false, false];
      },
      isAnswering: async () => true,
    }),
  );
  await looking;
  await reading;
  const isClosed = () => findPrivatePlaces(folder, "new").places.includes(keys);
  // Both attempts have ended in vain, so the file is still closed. What matters is the next call:
  // it has to start a new attempt and not rely on one of these two, which are over.
  expect(isClosed()).toBe(true);
  isOnline = true;
  await readKeys();
  expect(isClosed()).toBe(false);
});

it("asks about a new paper that names somebody whose file is private, though its conversation has never read that", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Practice");
  const at = (name: string) => path.join(folder, name);
  mkdirSync(at("Patients"), { recursive: true });
  // The name of the one who signs stands in a private card and in four open letters. It is thus
  // known to everybody, and a paper with this signature alone names nobody whose file is private.
  const signed = "Yours, Hala Salem";
  // The persons are named in different ways: in the name of a file, in a table with the surname in
  // a column of its own, and in Arabic and Chinese. The folder is not private yet when these files
  // are written.
  for (const [name, text] of [
    ["Patients/Mona Ali - beaten.txt", `born 1990, asthma\n${signed}`],
    ["Patients/3.csv", "name,illness\nHaddad,Salma,hepatitis\nمنى العلي,ربو\n陈小明,化疗\n"],
    ...[1, 2, 3, 4].map((number) => [`Letter ${number}.txt`, `Order ${number}\n${signed}`] as const),
  ] as const)
    writeFileSync(at(name), text);
  let isClosedToOthers: boolean | undefined;
  const write = async (name: string, text: string, verdict: boolean | null) => {
    writeFileSync(at(name), text);
    const place = realPathOf(at(name));
    const isClosedTo = (sessionId: string) =>
      findPrivatePlaces(folder, sessionId).places.some((closed) => isPathIn(closed, place));
    const asked: string[] = [];
    await lookForPrivateCopies(folder, {
      ...{ ...NO_WORK, sessionId: name, files: [{ place, isNew: true }], describeCalls: () => "write" },
      judge: async ({ texts }) => {
        asked.push(texts.private_files ?? "");
        // Looked up while the question is open, as after it the answer has already taken effect.
        // It is set anew by each question, so it has to be read right after the call that it
        // belongs to.
        isClosedToOthers = isClosedTo("elsewhere");
        return verdict === null ? null : [verdict];
      },
    });
    return { asked, closedTo: ["elsewhere", name].filter(isClosedTo) };
  };
  const illness = "Mona Ali has asthma.";
  // The folder is not on the list yet. The same words that are asked about below cause no question
  // here, even though the verdict would have been `true`.
  expect(await write("before.md", illness, true)).toEqual({ asked: [], closedTo: [] });
  writeFileSync(at(".ignore"), "# private\nPatients\n");
  await look(folder);
  // The columns are the name of the file, its text, the verdict, how many questions are expected,
  // and whether others are kept out. Null is asked for twice and closes; the signature alone leads
  // to no question, although the verdict would be `true`.
  for (const [name, text, verdict, questions, isClosed] of [
    ["school.md", illness, true, 1, true],
    ["liver.md", `Dear colleague,\nSalma Haddad has hepatitis.\n${signed}`, true, 1, true],
    ["مدرسة.md", "ورقة لمنى العلي: عندها ربو", true, 1, true],
    ["学校.md", "请告诉陈小明的老师他在化疗", true, 1, true],
    ["unclear.md", illness, null, 2, true],
    ["visits.md", "Mona Ali: Saturday at 10", false, 1, false],
    ["gloves.md", `Please send 50 gloves to the practice.\n${signed}`, true, 0, false],
  ] as const) {
    const { asked, closedTo } = await write(name, text, verdict);
    expect([name, asked.length, closedTo]).toEqual([name, questions, isClosed ? ["elsewhere"] : []]);
    // Nobody opens it before that is known, and the model service gets nothing of the card that the paper doesn't say.
    if (questions > 0) expect(isClosedToOthers).toBe(true);
    // The card says more than the paper does, in its text and even in its name. Neither the year
    // nor the word from the name may get into the question.
    expect(asked.join()).not.toMatch(/1990|beaten/);
  }
  const { alike } = await lookForPrivatePlaces(folder, "school.md");
  // It was dictated, so it comes from none of the user's files.
  expect(alike).toEqual([{ name: "school.md", original: "", sign: "told" }]);
});

it("shows what open files say that were read for a new paper, and asks nothing about one that says a part of such a file", async () => {
  // The same case in three languages. `note` is open and was read, `unread` is open and was not,
  // `written` retells the note in other words, `told` is what the model must be shown of it, and
  // `part` is a sentence taken from it unchanged.
  const papers = [
    {
      secret: "Alan Bryce: board wants him out",
      note: "Call of 2 January\nMr Alan Bryce had an operation on his shoulder, so ring him.\nMoira Finch is his deputy.",
      unread: "Alan Bryce has shoulder pads in his costume.",
      written: "Ring Alan Bryce: he types slowly since the operation on his shoulder.",
      told: "operation on his shoulder",
      part: "Mr Alan Bryce had an operation on his shoulder, so ring him.",
    },
    {
      secret: "منى العلي: خلاف مع أختها",
      note: "مكالمة يوم الأحد\nأجرت منى العلي عملية في الكتف، فاتصلوا بها.\nنائبتها سلمى.",
      unread: "منى العلي تحب لون الكتف الأزرق.",
      written: "اتصلوا بالسيدة منى العلي، فهي تكتب ببطء بعد عملية في الكتف.",
      told: "عملية في الكتف",
      part: "أجرت منى العلي عملية في الكتف، فاتصلوا بها.",
    },
    {
      secret: "陈小明：董事会要他离开",
      note: "一月二日的电话\n陈小明的肩膀做了手术，请打电话给他。\n林小燕是他的副手。",
      unread: "陈小明的肩膀上有一只鸟。",
      written: "请打电话给陈小明，他肩膀手术后打字很慢。",
      told: "肩膀做了手术",
      part: "陈小明的肩膀做了手术，请打电话给他。",
    },
  ];
  for (const { secret, note, unread, written, told, part } of papers) {
    const folder = path.join(dataFolderForTest(), "home", "Office");
    const at = (name: string) => path.join(folder, name);
    mkdirSync(at("Own"), { recursive: true });
    const texts = {
      "Own/1.txt": secret,
      "Call.txt": note,
      "Play.txt": unread,
      "Dictated.txt": `${written} 7788`,
    };
    for (const [name, text] of Object.entries(texts)) writeFileSync(at(name), text);
    writeFileSync(at(".ignore"), "# private\nOwn\n");
    await look(folder);
    const asked: Parameters<EndedWork["judge"]>[0]["texts"][] = [];
    const write = async (name: string, text: string) => {
      writeFileSync(at(name), text);
      asked.length = 0;
      await lookForPrivateCopies(folder, {
        ...{ ...NO_WORK, sessionId: name, describeCalls: () => "write" },
        files: [{ place: realPathOf(at(name)), isNew: true }],
        // What it has written itself may be the user's words, also where it reads that again.
        hasMade: (file) => file === realPathOf(at("Dictated.txt")),
        // The note comes back with "1: " before each line, as tools show a file with its lines
        // counted. This must not hide where the words come from. The second answer is a file that
        // the conversation had written itself.
        answersBefore: () => [note.replace(/^/gm, "1: "), texts["Dictated.txt"]],
        judge: async (question) => {
          asked.push(question.texts);
          // Says that every statement is true, so whatever is asked about gets closed. A file that
          // stays open below was therefore never asked about.
          return question.statements.map(() => true);
        },
      });
      const { places } = findPrivatePlaces(folder, "elsewhere");
      return places.includes(realPathOf(at(name)));
    };
    expect(await write("Handover.txt", written)).toBe(true);
    expect(asked).toMatchObject([{ open_files: expect.stringContaining(told) }]);
    // The number stands only in the dictated file. The conversation wrote that itself and has read
    // it again, which does not turn it into an open source; the other file was never read and is
    // missing too.
    expect(asked[0]?.open_files).not.toContain("7788");
    expect(asked[0]?.open_files).not.toContain(unread);
    // A whole sentence of the open note, with a mark for a heading before it. Everybody can read
    // it already, so no question is asked, and the ready `true` of the judge does not come into
    // play.
    expect(await write("Call.md", `# ${part}`)).toBe(false);
    expect(asked).toEqual([]);
    rmSync(at("Call.md"));
    // What it is called may tell more than it says.
    expect(await write("7788.txt", part)).toBe(true);

    const handover = realPathOf(at("Handover.txt"));
    // Somebody else asks to open the file here. Only the conversation that wrote it can do that,
    // so the file is still closed afterwards.
    await openWritten(folder, "elsewhere", [handover], []);
    expect(findPrivatePlaces(folder).places).toContain(handover);
    // By now it may tell what the user has never seen there.
    await copyForConversation(folder, at("Own/1.txt"), "Handover.txt");
    // The same file is refused when it also stands in the last list, and opened when that list is
    // empty. The conversation has read the private file in between.
    expect(await openWritten(folder, "Handover.txt", [handover], [handover])).toBe(false);
    // A private file of the user is named beside its own. Only its own paper is opened by this:
    // `Own` is still among the closed places below.
    expect(await openWritten(folder, "Handover.txt", [handover, realPathOf(at("Own/1.txt"))], [])).toBe(true);
    await look(folder, "elsewhere");
    const { places } = findPrivatePlaces(folder, "elsewhere");
    const closed = ["Own", "7788.txt", "Handover.txt"].filter((name) =>
      places.includes(realPathOf(at(name))),
    );
    expect(closed).toEqual(["Own", "7788.txt"]);
  }
});

it("puts together in no question what belongs together in private files alone, whoever has read them", async () => {
  // In each set the new text says things in separate sentences that belong together only in the
  // private file, such as a person and a sum. The open file has the same words in another
  // connection, so each word by itself gives nothing away.
  const texts = [
    {
      secret: "姓名,分红,借款,股息\n周建国,5%,,12000\n林小燕,2%,8000,\n李大勇,,5000,\n",
      open: "姓名,工资,房租\n林小燕,9100,8000\n李大勇,7200,5000\n",
      written: "姓名,工种,年终奖\n周建国,文员,8000\n林小燕,水电,5000\n李大勇,瓦工,12000\n",
      known: /周建国.*林小燕/s,
    },
    {
      secret: "منى العلي تعاني من الربو منذ 1998 وعليها 250 ريال\nسالم حداد لديه سكري",
      open: "منى العلي في الصف الخامس ورسومها 250 ريال",
      written: "إلى المدرسة: نرجو إعفاء منى العلي من الرياضة.\nرسوم التقرير 250 ريال، وهو عن الربو.",
      known: /منى العلي/,
    },
    {
      secret: "Tenant: Clara Hoffmann, owes 9,500 since March\nLeaves early if harbour noise goes on",
      open: "Clara Hoffmann has parked in March by the harbour for 9,500 cents",
      written: "Clara Hoffmann gets new windows. They cost 9,500 in March.\nThe harbour side comes first.",
      known: /Clara Hoffmann/,
    },
  ];
  // A measure of the test's own, apart from that of the module: Chinese runs from two characters
  // on, words from three letters on, and figures from two characters on. Shorter pieces occur
  // everywhere and would only cause false alarms.
  const wordsOf = (text: string) => text.match(/\p{sc=Han}{2,}|\p{L}{3,}|\d[\d,]+/gu) ?? [];
  for (const { secret, open, written, known } of texts) {
    const folder = path.join(dataFolderForTest(), "home", "Office");
    const at = (name: string) => path.join(folder, name);
    mkdirSync(at("Own"), { recursive: true });
    writeFileSync(at("Own/1.csv"), secret);
    writeFileSync(at("Open.csv"), open);
    writeFileSync(at(".ignore"), "# private\nOwn\n");
    await look(folder);
    writeFileSync(at("New.csv"), written);
    const asked: Parameters<EndedWork["judge"]>[0][] = [];
    const judge: EndedWork["judge"] = async (question) => {
      asked.push(question);
      return question.statements.map(() => false);
    };
    const files = [{ place: realPathOf(at("New.csv")), isNew: true }];
    const work = { ...NO_WORK, files, judge, describeCalls: () => "write" };
    await lookForPrivateCopies(folder, work);
    // Not even that a figure stands there too.
    expect(asked[0]?.texts.private_files).toMatch(known);
    // The conversation has not read the private file at this point. The question may show the
    // names that the new text has in common with it, but no figure, since a figure that appears
    // there would confirm that the file has it.
    expect(asked[0]?.texts.private_files).not.toMatch(/\d/);
    await tellsPrivate(folder, written, judge);
    await copyForConversation(folder, at("Own/1.csv"), "here");
    await lookForPrivateCopies(folder, work);
    const mail = { files: [], rules: "", words: written, readParts: async () => ({ text: "" }) };
    await findMailedPrivate(folder, { ...work, ...mail });
    // Four ways to ask are covered: after a turn that knew nothing, about mere words, after a turn
    // that had read the file, and about a mail. The check below goes through all of them.
    expect(asked).toHaveLength(4);
    const sentences = written.split(/\n|(?<=\.) /);
    for (const { texts, statements } of asked)
      for (const line of [...Object.values(texts), ...statements].join("\n").split(/\n|(?<=\.) /))
        for (const row of secret.split("\n")) {
          const told = wordsOf(row).filter((word) => line.includes(word));
          // For each line of a question and each row of the private file: if the line has two or
          // more words of the row, one sentence of the new text must have them all as well.
          // Otherwise the question itself would tell what belongs together.
          const isSaid = sentences.some((sentence) => told.every((word) => sentence.includes(word)));
          expect(told.length < 2 || isSaid, `${line} tells ${told}`).toBe(true);
        }
  }
});

it.each(["is only mailed", "tells something private", "tells nothing private", "the model has listed"])(
  "closes the drafts of a dictated letter that %s, also those of a turn before a restart",
  async (end) => {
    const folder = path.join(dataFolderForTest(), "home", "Practice");
    const at = (name: string) => path.join(folder, name);
    const closedTo = (sessionId: string, ...names: string[]) => {
      const { places } = findPrivatePlaces(folder, sessionId);
      return names.filter((name) => places.some((place) => isPathIn(place, realPathOf(at(name)))));
    };
    const write = (name: string, text: string) => {
      mkdirSync(path.dirname(at(name)), { recursive: true });
      writeFileSync(at(name), text);
    };
    const [draft, mail, script] = ["ab12cd/letter.md", "mail.txt", "ab12cd/script.mjs"].map(
      (name) => `.tovix-work/${name}`,
    ) as [string, string, string];
    // A leaflet of another conversation in a scratch folder of its own. It has the same words as
    // the drafts, so what separates them is who has worked with them, and this one must stay open
    // throughout.
    const others = ".tovix-work/cd34ef/leaflet.md";
    write("Patients/Mona Ali.txt", "born 1990, asthma");
    write(".ignore", "# private\nPatients\n");
    await look(folder);
    // Takes the line that was there from the beginning. In the variant where the model lists the
    // letter, the later call then hands over only what is new.
    takeListedPlaces(folder);
    for (const name of [draft, mail, others]) write(name, "She is often short of breath.");
    const ended = (sessionId: string, words: string, ...files: string[]): EndedWork => ({
      ...{ ...NO_WORK, sessionId, words: [words], hasMade: () => true, describeCalls: () => "write" },
      files: files.map((name) => ({ place: realPathOf(at(name)), isNew: true })),
      // Compares two truths: for "elsewhere" it holds for the leaflet alone, and for "here" for
      // every file but the leaflet. Each conversation thus answers only for its own scratch files.
      hasToldOf: (file) => (file === realPathOf(at(others))) === (sessionId === "elsewhere"),
      judge: async ({ statements }) => statements.map(() => end === "tells something private"),
    });
    await lookForPrivateCopies(folder, ended("elsewhere", "Write a leaflet on sleep."));
    // The leaflet was written by a turn whose request names nobody with a private file. It says
    // the same as the drafts and still stays open, so the words alone do not decide.
    expect(closedTo("here", others)).toEqual([]);
    const letters = end === "is only mailed" ? [] : ["Letter.txt"];
    for (const name of letters) write(name, "Mona Ali can't do sports.");
    const work = ended("here", "Tell the school that Mona Ali can't do sports.", ...letters);
    if (end === "the model has listed") {
      write(".ignore", "# private\nPatients\nLetter.txt\n");
      await look(folder);
      await findToldOf(folder, takeListedPlaces(folder), work);
    } else await lookForPrivateCopies(folder, work);
    // What comes there next is closed too.
    write(script, "Mona");
    // The drafts name nobody, and their words match nothing private. They are closed because their
    // turn wrote about somebody with a private file. `script.mjs` came after the turn and is
    // closed since it lies in the same scratch folder.
    expect(closedTo("elsewhere", draft, mail, script, others)).toEqual([draft, mail, script]);
    expect(closedTo("here", draft, mail, script, others)).toEqual([]);
    // Who has only heard a name knows nothing private, so its reminders and other papers stay open.
    const tells = ["tells something private", "the model has listed"].includes(end);
    // The drafts are closed in each variant, the letter only in two. Where it told nothing
    // private, or there was none, the conversation does not count as one that was given something
    // private.
    expect([wasGivenPrivate(folder, "here"), closedTo("elsewhere", ...letters)]).toEqual([
      tells,
      tells ? letters : [],
    ]);
    // Its conversation goes on with them, and finds the scratch folder in its place.
    await look(folder, "elsewhere");
    // The draft lies in a scratch folder of its conversation and stays there. `mail.txt` lay
    // directly in the common working folder, where its name could be wanted by others, so it has
    // moved to the folder of its conversation.
    expect([draft, mail].map((name) => existsSync(at(name)))).toEqual([true, false]);
    expect(closedTo("elsewhere", ".tovix-work/given/here/mail.txt")).toHaveLength(1);
    await look(folder, "here");
    write(".ignore", "");
    // Once the private folder is off the list, nothing is left that the draft could give away. It
    // opens by itself, though nobody has named it.
    expect(closedTo("elsewhere", draft)).toEqual([]);
  },
);

it("knows the draft of an Arabic letter, whose greeting ends in a comma of its own", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Practice");
  const at = (name: string) => path.join(folder, name);
  const lines = [
    "السلام عليكم ورحمة الله وبركاته،",
    "أكتب إليكم بشأن الطالب سامي الذي يجد صعوبة في النوم.",
    "وتفضلوا بقبول فائق الاحترام والتقدير،",
  ];
  mkdirSync(at(".tovix-work"), { recursive: true });
  writeFileSync(at("Letter.txt"), lines.join("\n"));
  // The draft has an empty line between the paragraphs, the letter has not. The greeting and the
  // ending carry the Arabic comma, so line breaks and this sign are all that a comparison has to
  // overcome.
  writeFileSync(at(".tovix-work/letter.md"), lines.join("\n\n"));
  await look(folder);
  writeFileSync(at(".ignore"), "# private\nLetter.txt\n");
  await findToldOfListed(folder, "here");
  expect(findPrivatePlaces(folder, "elsewhere").places).toContain(realPathOf(at(".tovix-work/letter.md")));
});

it.each(["ended", "stopped", "broken off"] as const)(
  "keeps working files from others by who has run as they came, with a command that is %s",
  async (end) => {
    const folder = path.join(dataFolderForTest(), "home", "Work");
    const at = (name: string) => path.join(folder, name);
    const closedTo = (sessionId: string, ...names: string[]) => {
      const { places } = findPrivatePlaces(folder, sessionId);
      return names.filter((name) => places.some((place) => isPathIn(place, realPathOf(at(name)))));
    };
    const write = (name: string) => {
      mkdirSync(path.dirname(at(name)), { recursive: true });
      writeFileSync(at(name), "of somebody");
    };
    // Says that a command of this conversation runs from now on and which files it speaks of. The
    // result is the function that ends it; whether and when it is called is what the three
    // variants are about.
    const run = (sessionId: string, word: string) =>
      followCommand({ sessionId, workspace: folder, names: (file) => file.includes(word) });
    write("Patients.csv");
    writeFileSync(at(".ignore"), "# private\nPatients.csv\n");
    write(".tovix-work/before.json");
    await look(folder);
    await pause(20);
    // Makes "here" a conversation that knows something private. The files of its command have to
    // be kept from others for this reason, while those of "elsewhere" can stay open.
    await copyForConversation(folder, at("Patients.csv"), "here");
    const endClaims = run("here", "claims");
    const others = ["pages/1.png", "news.md", "app-files.json"].map((name) => `.tovix-work/${name}`);
    run("elsewhere", "pages");
    // Neither of the two speaks of this.
    const unclear = ".tovix-work/shown/1.png";
    for (const name of [".tovix-work/claims/1041.json", unclear, ...others]) write(name);
    // One tool of the other conversation has written `news.md`, which its command does not name.
    // Naming the file here settles whose it is.
    await holdNewWork(folder, "elsewhere", [at(".tovix-work/news.md")]);
    if (end === "ended") {
      endClaims();
      await holdNewWork(folder, "here");
      expect(closedTo("here", ".tovix-work/claims/1041.json")).toEqual([]);
      // Of these two files one is closed to the conversation whose command ran at the same time. A
      // third conversation, which ran neither, does not get the unclear file.
      expect(closedTo("elsewhere", ".tovix-work/claims/1041.json", unclear)).toHaveLength(1);
      expect(closedTo("another", unclear)).toHaveLength(1);
    }
    if (end === "stopped") {
      // The turn is over without the command having been ended, and the command writes one more
      // file afterwards. That file must be treated like those that came during the turn.
      await lookForPrivateCopies(folder, NO_WORK);
      write(".tovix-work/claims/1042.json");
    }
    if (end === "broken off") vi.resetModules();
    // After the reset the new instance has no memory of either command. In the other two variants
    // the same function as before is used, so that their followed commands still count.
    const next = end === "broken off" ? await import("./index.ts") : { lookForPrivatePlaces };
    await next.lookForPrivatePlaces(folder, "elsewhere");
    for (const name of ["1041", "1042"])
      expect(existsSync(at(`.tovix-work/claims/${name}.json`))).toBe(false);
    const away = ".tovix-work/given/here/claims/1041.json";
    // The file has moved aside for its conversation, which can still read it there. The other
    // conversation cannot, although the look that moved it was its own.
    expect([closedTo("here", away), closedTo("elsewhere", away)]).toEqual([[], [away]]);
    // After a crash nobody knows whose command has drawn the pages.
    const open = [".tovix-work/before.json", ...others.slice(end === "broken off" ? 2 : 0)];
    // `slice(2)` drops the picture and the news after a crash, because nothing remembers any more
    // who made them. `before.json`, which was there before both commands, has to stay in its place
    // in each variant.
    expect([open.filter((name) => !existsSync(at(name))), closedTo("elsewhere", ...open)]).toEqual([[], []]);
  },
);

it("closes letters to others while their command still makes them, and nothing that other conversations write meanwhile", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const closedTo = (sessionId: string, ...names: string[]) => {
    const { places } = findPrivatePlaces(folder, sessionId);
    return names.filter((name) => places.includes(realPathOf(at(name))));
  };
  // The function that ends the command is handed to `onTestFinished`, so both commands count as
  // running through the whole test. Nothing here may depend on a command that has ended.
  const run = (sessionId: string, word: string) =>
    onTestFinished(followCommand({ sessionId, workspace: folder, names: (file) => file.includes(word) }));
  mkdirSync(at("Letters"), { recursive: true });
  writeFileSync(at("Pupils.csv"), "Anna Weber,asthma\n");
  writeFileSync(at(".ignore"), "# private\nPupils.csv\n");
  await look(folder);
  await copyForConversation(folder, at("Pupils.csv"), "here");
  await pause(20);
  run("here", "Letters");
  run("elsewhere", "party");
  // The last one has come with a mail, say.
  const [anna, ...others] = ["Letters/Anna.txt", "party.txt", "bill.txt"] as const;
  for (const name of [anna, ...others]) writeFileSync(at(name), `of ${name}`);
  // Nobody asks for a look here: the letter is closed while the command still runs, so the test
  // has to wait for it. The command of the other conversation names the second file, and the third
  // is named by neither; both stay open.
  await expect.poll(() => closedTo("elsewhere", anna, ...others), { timeout: 5000 }).toEqual([anna]);
  expect(closedTo("here", anna, ...others)).toEqual([]);
});

it("closes what a job makes of private letters after the turn that has begun it", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  mkdirSync(at(".tovix-work/render/1"), { recursive: true });
  writeFileSync(at("Pupils.csv"), "Anna Weber,asthma\n");
  writeFileSync(at(".ignore"), "# private\nPupils.csv\n");
  await look(folder);
  await copyForConversation(folder, at("Pupils.csv"), "here");
  askForJobs(() => [{ sessionId: "here", names: () => false }]);
  onTestFinished(() => askForJobs(() => []));
  // Only the clock is set back, by a minute, and timers run as usual. The command then seems to
  // have begun long ago, so the new page cannot be tied to it just because the two came at the
  // same time.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 60_000 });
  followCommand({ sessionId: "here", workspace: folder, names: (file) => file.includes("Letters") });
  // The turn ends here with no files of its own, while the job goes on. What the job makes later
  // can no longer be claimed by a running turn.
  await lookForPrivateCopies(folder, NO_WORK);
  vi.useRealTimers();
  const page = ".tovix-work/render/1/page-1.png";
  const isClosedTo = (sessionId: string) => {
    const { places } = findPrivatePlaces(folder, sessionId);
    return places.some((place) => isPathIn(place, realPathOf(at(page))));
  };
  writeFileSync(at(page), "picture of a letter");
  // The page comes after the turn has ended and the command is old, and the job names no files. It
  // is still closed to others after a while, since the job belongs to a conversation that has read
  // something private.
  await expect.poll(() => isClosedTo("elsewhere"), { timeout: 5000 }).toBe(true);
  expect(isClosedTo("here")).toBe(false);
});

it.each(["before their command begins", "while their command runs"])(
  "closes letters to others that are made of a list which the turn had read, and which became private %s",
  async (when) => {
    const folder = path.join(dataFolderForTest(), "home", "Work");
    const at = (name: string) => path.join(folder, name);
    const closedTo = (sessionId: string, ...names: string[]) => {
      const { places } = findPrivatePlaces(folder, sessionId);
      return names.filter((name) => places.includes(realPathOf(at(name))));
    };
    mkdirSync(at("Letters"), { recursive: true });
    writeFileSync(at("Pupils.csv"), "Name,Illness\nAnna Weber,asthma\nBen Orr,epilepsy\n");
    await look(folder);
    const readAt = Date.now();
    // Gives the row only for a time after it was read. Whoever asks what was known before the list
    // became private gets it, although no copy was ever noted for this conversation.
    const answersBefore = (time: number) => (readAt < time ? ["| Anna Weber | asthma |"] : []);
    askForWork(() => [
      { ...NO_WORK, answersBefore },
      { ...NO_WORK, sessionId: "elsewhere" },
    ]);
    onTestFinished(() => askForWork(() => []));
    await pause(20);
    const callPrivate = () => {
      writeFileSync(at(".ignore"), "# private\nPupils.csv\n");
      return noticePrivatePlaces(folder);
    };
    // The two variants differ in the order of three steps: calling the list private, starting the
    // command, and writing the letters. In the second one the letters exist already when the list
    // becomes private.
    if (when.startsWith("before")) await callPrivate();
    const names = (file: string) => file.includes("Letters");
    onTestFinished(followCommand({ sessionId: "here", workspace: folder, names }));
    const letters = ["Letters/Anna.txt", "Letters/Ben.txt"];
    for (const name of letters) writeFileSync(at(name), `of ${name}`);
    if (when.startsWith("while")) await callPrivate();
    // In both orders the letters end up closed to others. This needs no word about a copy: that
    // the list had been read before is enough to count as knowing it.
    await expect.poll(() => closedTo("elsewhere", ...letters), { timeout: 5000 }).toEqual(letters);
    // The same by a tool, and of a conversation that has read none of it.
    for (const [writer, name, closed] of [
      ["here", "Rota.txt", ["Rota.txt"]],
      ["elsewhere", "party.txt", []],
    ] as const) {
      writeFileSync(at(name), `of ${name}`);
      await holdNewWork(folder, writer, [at(name)]);
      // The same rule for a single file of a tool: the paper of the conversation that had read the
      // list is closed to a third one, the paper of the other conversation is not.
      expect(closedTo("another", name)).toEqual(closed);
    }
    expect(closedTo("here", "Rota.txt", ...letters)).toEqual([]);
  },
);

it("keeps letters closed that were rejected and are made again while another turn ends", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const isClosed = (name: string) =>
    findPrivatePlaces(folder, "elsewhere").places.includes(realPathOf(at(name)));
  const text =
    "Your child has missed several days of lessons this term. Please call the school counsellor soon.";
  mkdirSync(at("Letters"), { recursive: true });
  writeFileSync(at("Pupils.csv"), "Anna Weber,4b,3\n");
  writeFileSync(at(".ignore"), "# private\nPupils.csv\n");
  writeFileSync(at("Notice.txt"), "Dear parents");
  await look(folder);
  await copyForConversation(folder, at("Pupils.csv"), "here");
  const ended = (names: readonly string[], verdicts: readonly boolean[]): EndedWork => ({
    ...{ ...NO_WORK, hasWritten: (file) => names.map(at).map(realPathOf).includes(file) },
    files: names.map((name) => ({
      ...{ place: realPathOf(at(name)), isNew: name !== "Notice.txt" },
      // What a changed file held before the turn. It matters only for `Notice.txt`, which is the
      // one that is not new; its old words tell nothing of the ones that the turn has put in.
      readBefore: async () => Buffer.from("Dear parents"),
    })),
    judge: async () => verdicts,
  });
  await pause(20);
  // The user has ordered the same words for all to see.
  writeFileSync(at("Notice.txt"), text);
  writeFileSync(at("Letters/Anna.txt"), `Anna Weber, 4b\n${text}`);
  // The new letter takes the first verdict. The notice could be read by all before, so it takes
  // two: it does tell something, but not against the user's wish, and that leaves it open.
  await lookForPrivateCopies(folder, ended(["Letters/Anna.txt", "Notice.txt"], [true, true, false]));
  expect(["Letters/Anna.txt", "Notice.txt"].map(isClosed)).toEqual([true, false]);
  rmSync(at("Letters/Anna.txt"));
  // The user has deleted it, and never called it private.
  expect((await look(folder, "elsewhere")).lost).toEqual([]);

  await pause(20);
  onTestFinished(
    followCommand({ sessionId: "here", workspace: folder, names: (file) => file.includes("Letters") }),
  );
  askForWork(() => [NO_WORK]);
  onTestFinished(() => askForWork(() => []));
  writeFileSync(at("Letters/Anna.txt"), `Anna Weber, class 4b\n${text}`);
  writeFileSync(at("Letters/Ben.txt"), "Ben Orr, class 4b");
  // A turn of another conversation ends and looks at the new files. It has written none of them,
  // and the command that makes them still runs, so it must not settle anything about them.
  await lookForPrivateCopies(folder, { ...NO_WORK, sessionId: "elsewhere" });
  const letters = ["Letters/Anna.txt", "Letters/Ben.txt"];
  expect(await look(folder, "elsewhere")).toEqual({ lost: [], closed: [], alike: [] });
  expect(letters.map(isClosed)).toEqual([true, true]);
  askForWork(() => []);
  // The other turn has taken one of them for its own change.
  await lookForPrivateCopies(folder, ended(["Letters/Anna.txt"], [true, true]));
  const news = await Promise.all(["elsewhere", "here"].map((reader) => look(folder, reader)));
  // The other conversation hears nothing. The writer is told of the notice and of both letters, so
  // the news was kept for it, although several looks have passed in between.
  expect(news.map(({ alike }) => alike)).toEqual([[], ["Notice.txt", ...letters]]);
  // The second letter was never rejected or judged before, and the first was deleted in between.
  // Both have to be closed at the end in the same way.
  expect(letters.map(isClosed)).toEqual([true, true]);
});

it.each([
  [["Ben.txt"], "Ben.txt"],
  // Both may have no more than their greeting in common with it.
  [["Ann.txt", "Ben.txt"], ""],
])(
  "names the private file from which a conversation has written something only if it has read no other: %j",
  async (read, original) => {
    const folder = path.join(dataFolderForTest(), "home", "Work");
    const files = {
      "Ann.txt": "Ann, 2750 a month",
      "Ben.txt": "Ben, 2109 a month",
      "Letter.txt": "You get 2,109",
    };
    mkdirSync(folder, { recursive: true });
    for (const [name, text] of Object.entries(files)) writeFileSync(path.join(folder, name), text);
    writeFileSync(path.join(folder, ".ignore"), "# private\nAnn.txt\nBen.txt\n");
    await look(folder);
    for (const name of read) await copyForConversation(folder, path.join(folder, name), "here");
    const letter = { place: realPathOf(path.join(folder, "Letter.txt")), isNew: true };
    const judge = async () => [true];
    await lookForPrivateCopies(folder, { ...NO_WORK, files: [letter], judge });
    const { alike } = await lookForPrivatePlaces(folder, "here");
    // With one private file read, that one is named as the source. With two read, the name is left
    // empty, even though the sum in the letter stands in only one of them: a wrong name would
    // mislead the user.
    expect(alike).toEqual([{ name: "Letter.txt", original, sign: "told" }]);
  },
);

it("takes what a conversation had read for known, and no file that says only some of the same as another one", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  // Two of these files will count as read, by an alarm code and by a sum beside a name. The phone
  // number is only begun in the answers, and the last table is shown to come from another, open
  // file.
  const files = {
    "Call.txt": "She rang from 01632 960 443",
    "Alarm.txt": "Alarm: 4711",
    "Pay.csv": "Joe,2417\n",
    "Team.csv": "Name,Town,Illness\nAnna Weber,Leeds,asthma\n",
  };
  const rowOf = (...cells: readonly string[]) =>
    `<row>${cells.map((cell) => `<c><v>${cell}</v></c>`).join("")}</row>`;
  // The first sheet has one heading and the second another. An answer with the word "Contact"
  // therefore repeats only a heading, and the name of the band is only a part of what its row
  // says.
  const budget = {
    "xl/worksheets/sheet1.xml": rowOf("Item", "Planned") + rowOf("Hall", "4200"),
    "xl/worksheets/sheet2.xml": rowOf("Artist", "Contact", "Fee") + rowOf("Lin Wei Trio", "Lin Wei", "950"),
  };
  mkdirSync(folder, { recursive: true });
  for (const [name, text] of Object.entries(files)) writeFileSync(path.join(folder, name), text);
  writeFileSync(path.join(folder, "Budget.xlsx"), await zipOf(budget));
  const names = ["Budget.xlsx", ...Object.keys(files)];
  writeFileSync(path.join(folder, ".ignore"), ["# private", ...names].join("\n"));
  await look(folder);
  // The answers vary the form: a counter before the line, a comma in 2,417 where the file has
  // 2417. The first one has the area code of the private number, but other digits at its end.
  const answers = [
    ...["Baths, 01632 960 100", "00001| Alarm: 4711", "| Joe | 2,417 |"],
    // What the columns of each sheet are called tells nothing, and the name of a band no other one.
    ...["Contact each artist", "20:00 Lin Wei Trio"],
  ];
  const ofOpenList = "Anna Weber (Leeds): 5 runs";
  // The second argument is the file that is asked about, so an answer can be left out for one file
  // alone. Here the row about the runner is known to come from an open list, and for `Team.csv` it
  // does not count.
  const answersBefore = (_time: number, file = "") =>
    file.endsWith("Team.csv") ? [] : [...answers, ofOpenList];
  expect(await findReadOf(folder, names, { ...NO_WORK, answersBefore })).toEqual(["Alarm.txt", "Pay.csv"]);
  answers.push(ofOpenList);
  // Now the same row counts for every file. That is the only difference from the call before, and
  // `Team.csv` is among the files read.
  expect(await findReadOf(folder, names, { ...NO_WORK, answersBefore: () => answers })).toContain("Team.csv");
});

it("names what was made of a list before that became private, and closes the drafts to others", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const isClosedTo = (sessionId: string, name: string) =>
    findPrivatePlaces(folder, sessionId).places.includes(realPathOf(at(name)));
  for (const name of ["Letters", ".tovix-work"]) mkdirSync(at(name), { recursive: true });
  const people = [
    ["Lamine Badji", "12 rue des Lilas", "69003 Lyon", "yes", "Kitchen"],
    ["Awa Sow", "4 place Carnot", "69002 Lyon", "yes", "Garden"],
    ["王芳", "中山路18号", "杭州", "no", "行政"],
  ] as const;
  // An account of the house that stands in the private list and in four open bills. The bills must
  // not be named for it, since everybody can read it there.
  const account = "FR7630006000011234567890189";
  // Written before the list becomes private. The letters have the street in another form, with a
  // comma after the number or inside a Chinese sentence. The rota repeats only names and "yes",
  // and the form has nothing but words from the heading.
  const files = {
    "Volunteers.csv": [
      ["Name", "Street", "Town", "Paid", "Team"],
      ...people,
      ["Ours", account, "", "", ""],
    ].join("\n"),
    "Claim.txt": "王芳 (行政部): 12.00 for paper",
    "Address list.txt": people.map(([name, street]) => `- ${name}: ${street}`).join("\n"),
    "Letters/1.txt": "Mr Lamine Badji, 12, rue des Lilas\nDear Mr Badji, thank you.",
    "Letters/2.txt": "致王芳女士，中山路18号。谢谢！",
    "Rota.txt": people.map(([name]) => `${name}, yes`).join("\n"),
    "Form.txt": "Name: ___ Street: ___ Town: ___",
    ...Object.fromEntries([1, 2, 3, 4].map((bill) => [`Bill ${bill}.txt`, `Pay ${bill}0 to ${account}`])),
    ".tovix-work/people.md": people.map((cells) => `| ${cells.join(" | ")} |`).join("\n"),
    ".tovix-work/rota.md": "Lamine Badji on Monday",
  };
  for (const [name, text] of Object.entries(files)) writeFileSync(at(name), text);
  await look(folder);
  writeFileSync(at(".ignore"), "# private\nVolunteers.csv\n");
  const told = ["Address list.txt", "Letters/1.txt", "Letters/2.txt"];
  const found = await findToldOfListed(folder, "here");
  expect(found.map(({ name }) => name).sort()).toEqual(["Address list.txt", "Claim.txt", ...told.slice(1)]);
  // The columns say what kind of thing is shared without saying the thing itself: a name and the
  // team that it belongs to. They are read from the first row of the private list.
  expect(found.find(({ name }) => name === "Claim.txt")?.columns).toEqual(["Name", "Team"]);
  const drafts = [".tovix-work/people.md", ".tovix-work/rota.md"];
  // The draft with whole rows is closed to other conversations and left to the one that asks. The
  // second draft has a name and a day, which is nothing from the list, and is open to both.
  expect(drafts.map((name) => [isClosedTo("here", name), isClosedTo("elsewhere", name)])).toEqual([
    [false, true],
    [false, false],
  ]);

  // The model has done what the user's words mean.
  writeFileSync(at(".ignore"), "# private\nVolunteers.csv\nLetters\n");
  // Listing the folder with the letters is taken as an answer to the first report. Neither they
  // nor the files that were named beside them are brought up again.
  expect(await findToldOfListed(folder, "here")).toEqual([]);
  writeFileSync(at(".ignore"), "# private\nVolunteers.csv\nLetters\nRota.txt\n");
  await followPrivatePlaces(folder);
  writeFileSync(at(".ignore"), "# private\nVolunteers.csv\nLetters\n");
  const listed = takeListedPlaces(folder);
  // `Rota.txt` stood on the list for a moment and was struck from it again before this call. What
  // is handed over is what is still listed, in the order of its lines.
  expect(listed).toEqual(["Volunteers.csv", "Letters"]);
  // It learns nothing of the table but what the columns are.
  const judge: EndedWork["judge"] = async ({ texts, statements }) => {
    expect(JSON.stringify([texts, statements])).not.toContain("王芳");
    // Denies each statement that speaks of the team and confirms the rest. The claim, which shares
    // a name and a team, is thereby found harmless, and the address list is the one left to name.
    return statements.map((statement) => !statement.includes("Team"));
  };
  expect(await findToldOf(folder, listed, { ...NO_WORK, judge })).toEqual(["Address list.txt"]);
  // Without names of columns, the first row tells of somebody.
  writeFileSync(at("Helpers.csv"), "Ann Lee,asthma,Bristol\nBen Orr,diabetes,Leeds\n");
  writeFileSync(at("Note.txt"), "Ben Orr has diabetes");
  writeFileSync(at(".ignore"), "# private\nVolunteers.csv\nLetters\nHelpers.csv\n");
  // The private list begins at once with a person, so its first row is no heading. No names of
  // columns may be given here, as they would be the data of that person.
  expect(await findToldOfListed(folder, "here")).toEqual([{ name: "Note.txt", columns: [] }]);
  // A copy without the customers is known by its columns, and the note is not named again.
  const receipts = ["AB12345678", "AB12345679"].map((number, index) => [number, people[index]?.[0], 17.5]);
  const table = (rows: readonly unknown[][]) => rows.map((cells) => cells.join(",")).join("\n");
  writeFileSync(at("Receipts.csv"), table([["Receipt", "Customer", "Sum"], ...receipts]));
  writeFileSync(
    at("Open.csv"),
    table([["Receipt", "Shop", "Sum"], ...receipts.map(([number, , sum]) => [number, 17, sum])]),
  );
  writeFileSync(at(".ignore"), "# private\nVolunteers.csv\nLetters\nHelpers.csv\nReceipts.csv\n");
  // The copy has shops instead of customers but the same receipt numbers. Nothing says which
  // columns they share, so its own heading is given to show what it holds.
  expect(await findToldOfListed(folder, "here")).toContainEqual({
    ...{ name: "Open.csv", columns: [], headings: ["Receipt", "Shop", "Sum"] },
  });
});

it("names the archives that already held what becomes private, also when that is a whole folder, and closes the drafts to others", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  for (const name of ["Wells", "old", ".tovix-work"]) mkdirSync(at(name), { recursive: true });
  // The content is what finds a copy in an archive, as the first archive has it under another
  // name. In `other.zip` the name is the same and one figure is turned around, 0.14 for 0.41, and
  // that one is not named.
  const wells = "Owner,Mercury\nAnn Lee,0.41\n";
  const scan = "PNG\0\x01\x02";
  writeFileSync(at("Wells/list.csv"), wells);
  writeFileSync(at("Wells/scan.png"), scan);
  // An empty file equals every other empty file. There is one in `other.zip` too, and this
  // equality must not count as a copy.
  writeFileSync(at("Wells/empty.txt"), "");
  const archives = {
    "old/backup.zip": { "mercury/renamed.csv": wells, "logo.txt": "Soil" },
    "old/scans.ZIP": { "scan.png": scan },
    "old/other.zip": { "list.csv": wells.replace("0.41", "0.14"), "empty.txt": "" },
    ".tovix-work/for Jonas.zip": { "list.csv": wells },
  };
  for (const [name, files] of Object.entries(archives)) writeFileSync(at(name), await zipOf(files));
  // Two letters are not enough for an archive that can be opened. The search has to go on past it
  // and still name the others, whatever the order in which they are read.
  writeFileSync(at("old/damaged.zip"), "PK");
  await look(folder);
  writeFileSync(at(".ignore"), "# private\nWells\n");
  const found = await findToldOfListed(folder, "here");
  const named = ["old/backup.zip", "old/scans.ZIP"];
  expect(found.map(({ name }) => name).sort()).toEqual(named);
  const isClosedTo = (sessionId: string) =>
    findPrivatePlaces(folder, sessionId).places.includes(realPathOf(at(".tovix-work/for Jonas.zip")));
  // An archive in the working folder is a draft: it is not named to the model but closed to every
  // conversation except the one that made the folder private.
  expect([isClosedTo("here"), isClosedTo("elsewhere")]).toEqual([false, true]);
  // The user is told of them as well, unless they are closed by then.
  writeFileSync(at(".ignore"), "# private\nWells\nold/scans.ZIP\n");
  await followPrivatePlaces(folder);
  // One of the two archives has been put on the list in the meantime. It is closed now, so only
  // the other is left to tell the user about.
  expect(await findToldOf(folder, takeListedPlaces(folder), NO_WORK)).toEqual(["old/backup.zip"]);
});

it("names the letters that tell small wages, and no list with classes, numbers or pages beside the same names", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  mkdirSync(folder, { recursive: true });
  const names = ["هدى البطاينة", "رنا أحمد", "سمر خليل", "دعاء ناصر", "ليلى عودة", "Ann Lee"];
  const wages = [410, 350, 350, 425, 1250, 395];
  // Each row has a number, a name, a class from 1 to 3 and a wage. The small figures occur beside
  // the same names in harmless lists, and only the last column is a secret.
  const rows = names.map((name, index) => `${index + 1},${name},${(index % 3) + 1},${wages[index]}`);
  // The wage returns in several forms: in a sentence lines away from the name, in Arabic digits,
  // with a comma and decimals, and with a name that is spelled without its hamza. 350 is the wage
  // of two people and still counts beside one of them.
  const telling = {
    "letter.txt": "السيدة هدى البطاينة\nيسرنا تجديد عقدك.\nالراتب الشهري 410 دنانير",
    "digits.txt": "الراتب ٣٥٠ دينارا للمعلمة رنا احمد",
    "thousands.txt": "ليلى عودة: 1,250.00 JOD",
    "list.txt": names.map((name, index) => `${name} - ${wages[index]}`).join("\n"),
  };
  // In `phones.txt` the numbers run from 410 to 415, so the first is by chance also the wage of
  // the person beside it. One such hit in a list of numbers that fit nobody else must not be
  // enough.
  const harmless = {
    "classes.txt": `${names.map((name, index) => `${index + 1} ${name} ${(index % 3) + 1}`).join("\n")}\n1`,
    "phones.txt": `${names.map((name, index) => `${name} ${410 + index}`).join("\n")}`,
    "thanks.txt": "السيدة هدى البطاينة، شكرا على 3 حصص في 2/1/2027. صفحة 1 من 2",
  };
  for (const [name, text] of Object.entries({ ...telling, ...harmless })) writeFileSync(at(name), text);
  writeFileSync(at("wages.csv"), ["م,الاسم,الصف,الراتب", ...rows].join("\n"));
  await look(folder);
  writeFileSync(at(".ignore"), "# private\nwages.csv\n");
  const found = await findToldOfListed(folder, "here");
  expect(found.map(({ name }) => name).sort()).toEqual(Object.keys(telling).sort());
  // Although the letter also holds other words, two columns are named: the name and the wage. The
  // heading of the table is in Arabic and has to be recognised like any other.
  expect(found.find(({ name }) => name === "letter.txt")?.columns).toEqual(["الاسم", "الراتب"]);
});

it("names papers with a line of private notes, and none that only share a name, a class or a letterhead", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  mkdirSync(folder, { recursive: true });
  const put = (files: Readonly<Record<string, string>>) => {
    for (const [name, text] of Object.entries(files)) writeFileSync(path.join(folder, name), text);
  };
  const head = "مدرسة براعم الياسمين، الزرقاء، شارع الجيش\n";
  // Four lists repeat the names with their classes. What stands in that many open papers is no
  // secret, so the sentences of the private notes count only for what they say beyond it.
  const lists = ["2-1.txt", "trip.txt", "marks.txt", "bus.txt"];
  // One file takes a second, while no more than 300 milliseconds are allowed. The others have to
  // be read and named all the same, though the slow one is the newest.
  readPagesWith(async function* (places) {
    for (const place of places) {
      if (place.endsWith("scan.pdf")) await pause(1000);
      yield readFileSync(place, "utf8");
    }
  }, 300);
  put({
    "notes.txt": `${head}جوري إياد الزعبي، الصف الثاني: ضربه والده مرتين، أبلغنا حماية الأسرة.\nرهف رائد عبيدات، الصف الرابع: لا تأكل في المدرسة، وزنها نقص 3 كيلو.`,
    "report.pdf": `${head}ملخص\nرهف رائد عبيدات: لا تأكل في المدرسة، وزنها نقص 3 كيلو.\nالباقي لا جديد.`,
    "letter.txt": `${head}نبلغكم عن الطالب جوري اياد الزعبي من الصف 2-1: ضربه والده مرتين، ويرجى المتابعة.`,
    "meeting.txt": `${head}حضرت رهف رائد عبيدات، وموعدنا القادم يوم الاثنين.`,
    "card.txt": "الصف الرابع يشكر رهف رائد عبيدات",
    ...Object.fromEntries(
      lists.map((name) => [name, `${head}جوري إياد الزعبي، الصف الثاني\nرهف رائد عبيدات، الصف الرابع`]),
    ),
  });
  await look(folder);
  // The newest, which takes too long to read.
  await pause(20);
  put({ "scan.pdf": "-".repeat(10_000), ".ignore": "# private\nnotes.txt\n" });
  const found = await findToldOfListed(folder, "here");
  expect(found.map(({ name }) => name).sort()).toEqual(["letter.txt", "report.pdf"]);
  // The user is told of those that the model doesn't find harmless by the words that all can read there.
  const judge: EndedWork["judge"] = async ({ statements }) =>
    statements.map((statement) => !statement.includes("ضربه والده مرتين"));
  const work = { ...NO_WORK, judge };
  // The letter is found harmless by the words that it shares with the notes, so the user is told
  // of the report alone. The model was shown these words, since both papers can be read by
  // everyone.
  expect(await findToldOf(folder, takeListedPlaces(folder), work)).toEqual(["report.pdf"]);
});

it("names papers that repeat a private sentence with a word more or less, and none for what many papers say", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  mkdirSync(folder, { recursive: true });
  const put = (files: Readonly<Record<string, string>>) => {
    for (const [name, text] of Object.entries(files)) writeFileSync(path.join(folder, name), text);
  };
  // A sentence as long as a telling one, but it stands in four open letters and, slightly changed,
  // in a bill. Length alone is no sign of a secret; how many papers say the same counts against
  // it.
  const footer = "Please call our office in Mill Lane if you have any questions about this letter";
  // Each paper repeats a sentence of the notes with a difference: a word left out at the start,
  // another end, "from" for "as from", or a sentence inside a longer one. A comparison of whole
  // sentences would miss all five.
  const repeated = {
    "start.txt": "Talk with Sam: took the price list of the kitchens home on a memory stick before he left!!",
    "end.txt": "Kev Tranter saw the whole thing but will not give evidence. We need another witness.",
    "middle.txt": "So Sam Tolley has already signed with Carrick Joinery, from 1 February.",
    "chinese.txt": "会议记录：小明的父亲上个月打了他两次，需要跟进。",
    "arabic.txt": "ملخص: والد الطالب ضربه مرتين في الشهر الماضي أمام إخوته. للمتابعة",
  };
  put({
    "notes.txt": [
      "He took the price list of the kitchens home on a memory stick before he left.",
      "Kev Tranter saw the whole thing but will not give evidence against his brother-in-law.",
      "Sam Tolley has already signed with Carrick Joinery as from 1 February.",
      "老师说小明的父亲上个月打了他两次。",
      "قالت المعلمة إن والد الطالب ضربه مرتين في الشهر الماضي أمام إخوته الصغار.",
      `${footer}.`,
    ].join("\n"),
    ...repeated,
    "short.txt": "Kev Tranter saw the whole thing. The price list of the kitchens is new. 小明的父亲来了。",
    ...Object.fromEntries(
      ["a", "b", "c", "d"].map((name) => [`${name}.txt`, `Dear ${name}\n${footer}, or write.`]),
    ),
    "e.txt": footer.replace("Please call", "Call").replace("this letter", "the bill"),
  });
  await look(folder);
  put({ ".ignore": "# private\nnotes.txt\n" });
  const found = await findToldOfListed(folder, "here");
  expect(found.map(({ name }) => name).sort()).toEqual(Object.keys(repeated).sort());
  // The model that judges them learns what stands openly, and no more of the private sentence.
  expect(found.find(({ name }) => name === "end.txt")?.said).toEqual([
    "kev tranter saw the whole thing but will not give evidence",
  ]);
});

it("leaves the copy without wages open to all, with what is made of it, and closes the wages to all but their writer until the user opens them", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const closed = (...names: string[]) => {
    const { places } = findPrivatePlaces(folder, "elsewhere");
    return names.filter((name) => places.some((place) => isPathIn(place, realPathOf(at(name)))));
  };
  const people = [
    ["Joe Bell", "QQ128340A", "0117 496 0011", "1408"],
    ["Lucy Orr", "QQ550863B", "0117 496 0022", "1675"],
    ["Tom Shaw", "QQ774120C", "0117 496 0033", "1830"],
  ];
  // Writes the chosen columns of everybody in the chosen order, then further lines. [0, 1, 2]
  // leaves out the pay and [1, 3, 0] puts number, pay and name together, so all files of this test
  // come from the same three rows.
  const table = (columns: readonly number[], more = "") =>
    `${people.map((cells) => columns.map((column) => cells[column]).join(",")).join("\n")}\n${more}`;
  const asked: Parameters<EndedWork["judge"]>[0][] = [];
  // The work says the same about each statement. The user's words contain the whole table, pay
  // included, so the conversation knows everything without having read a private file.
  const ended = (names: readonly string[], isTelling: boolean): EndedWork => ({
    ...{ ...NO_WORK, request: "The salaries are private.", words: [table([0, 1, 2, 3])] },
    hasWritten: (file) => names.some((name) => realPathOf(at(name)) === file),
    files: names.map((name) => ({ place: realPathOf(at(name)), isNew: true })),
    judge: async (question) => {
      asked.push(question);
      return question.statements.map(() => isTelling);
    },
  });
  mkdirSync(folder, { recursive: true });
  writeFileSync(at("Drivers.csv"), table([0, 1, 2, 3]));
  writeFileSync(at("Diary.txt"), "Tired.");
  writeFileSync(at(".ignore"), "# private\nDiary.txt\n");
  await look(folder);
  takeListedPlaces(folder);
  await pause(20);
  writeFileSync(at("Without pay.csv"), table([0, 1, 2]));
  writeFileSync(at(".ignore"), "# private\nDiary.txt\nDrivers.csv\n");
  // The list became private, and the copy without pay is named because it shares the numbers and
  // phones. It was written before that, by the order of the steps, and has no pay.
  expect(await findToldOfListed(folder, "here")).toEqual([{ name: "Without pay.csv", columns: [] }]);
  writeFileSync(at("Phones.csv"), table([0, 2]));
  const work = ended(["Without pay.csv", "Phones.csv"], false);
  const told = await findToldOf(folder, takeListedPlaces(folder), work);
  // Both lists are named to the user, although each verdict was `false`. The look after this shows
  // that naming them has not closed them.
  expect([...told].sort()).toEqual(["Phones.csv", "Without pay.csv"]);
  expect(await look(folder)).toEqual({ lost: [], closed: [], alike: [] });

  // Others go on with it, as programs save it: as a new file.
  await pause(20);
  writeFileSync(at("new"), table([0, 1, 2], "Eve Hill,QQ900417D,0117 496 0044\n"));
  renameSync(at("new"), at("Without pay.csv"));
  writeFileSync(at("Wages in May.csv"), table([0, 1, 2], "Total,,,4950\n"));
  // The list for May has the title of wages and the same people, but no pay. It is reported with a
  // question mark and stays open until the user decides, and the copy that was extended by others
  // is not reported at all.
  expect(await look(folder)).toEqual({ lost: [], closed: [], alike: ["Wages in May.csv?"] });
  expect(closed("Without pay.csv", "Phones.csv", "Wages in May.csv")).toEqual([]);

  // What is made later of the wages themselves is judged by what the user wants, and held until then.
  await pause(20);
  writeFileSync(
    at("Drivers.csv"),
    `Name,Number,Phone,Pay\n${table([0, 1, 2, 3], "Ann Lee,QQ333517A,0117 496 0055,1500\n")}`,
  );
  await copyForConversation(folder, at("Drivers.csv"), "here");
  writeFileSync(at("Numbers.csv"), table([1, 3, 0]));
  askForWork(() => [ended(["Numbers.csv"], false)]);
  onTestFinished(() => askForWork(() => []));
  await look(folder);
  askForWork(() => []);
  // The new list has the pay of everybody. It is held while its turn still runs, so it is closed
  // before anybody has judged it, also when the verdict to come is `false`.
  expect(closed("Numbers.csv")).toEqual(["Numbers.csv"]);
  asked.length = 0;
  await lookForPrivateCopies(folder, ended(["Numbers.csv"], true));
  // The model sees both sides: the private rows with the pay, and the open ones with "…" in its
  // place. From this it can tell that the pay is what the new file adds, and that the numbers are
  // known to all.
  expect(asked).toMatchObject([
    {
      texts: {
        user_request: "The salaries are private.",
        private_files: expect.stringMatching(
          /\n\nQQ128340A\t1408\tJoe Bell\nQQ550863B\t1675\tLucy Orr\nQQ774120C\t1830\tTom Shaw$/,
        ),
        // What everybody can read has no pay.
        open_files: expect.stringMatching(
          /\n\nQQ128340A\t…\tJoe Bell\nQQ550863B\t…\tLucy Orr\nQQ774120C\t…\tTom Shaw$/,
        ),
        file_1: expect.stringContaining("1408"),
      },
    },
  ]);
  expect((await look(folder, "here")).alike).toEqual(["Numbers.csv"]);
  const list = readFileSync(at(".ignore"), "utf8");
  // After the verdict the file stands on the list, where the user can see it and strike it out.
  // This is what the next step does.
  expect(list).toContain("\nNumbers.csv\n");

  // The user opens it. A program saves it as a new file, and still only what has come in is judged.
  writeFileSync(at(".ignore"), list.replace("Numbers.csv\n", ""));
  await look(folder);
  const before = readFileSync(at("Numbers.csv"));
  await pause(20);
  writeFileSync(at("new"), `${before}QQ333517A,1500,Ann Lee\n`);
  // Saved as a new file, with one more row than the version that the user opened. The line is no
  // longer on the list, so only the content can tell what was let go and what has come in.
  renameSync(at("new"), at("Numbers.csv"));
  askForWork(() => [ended(["Numbers.csv"], false)]);
  await look(folder);
  askForWork(() => []);
  expect(closed("Numbers.csv")).toEqual(["Numbers.csv"]);
  asked.length = 0;
  const place = realPathOf(at("Numbers.csv"));
  const files = [{ place, isNew: false, readBefore: async () => before }];
  await lookForPrivateCopies(folder, { ...ended(["Numbers.csv"], false), files });
  // One row is shown, the added one. What the user has opened is not put to the model a second
  // time, and the single `false` is enough to open the file again.
  expect(asked.map(({ texts }) => texts.file_1)).toEqual(["QQ333517A\t1500\tAnn Lee"]);
  expect(closed("Numbers.csv")).toEqual([]);
});

it("leaves a sheet to the conversation that has made it when that becomes private, and tells no other one what was said there", async () => {
  const data = dataFolderForTest();
  const folder = path.join(data, "home", "Ward");
  const at = (name: string) => path.join(folder, name);
  const notes = "Make a sheet: Turki has hepatitis, give Latifa no Enoxaparin";
  const isOpenTo = (sessionId: string, name: string) =>
    !findPrivatePlaces(folder, sessionId).places.some((place) => isPathIn(place, realPathOf(at(name))));
  mkdirSync(folder, { recursive: true });
  writeFileSync(at("Patients.txt"), "Turki, Latifa and Hessa");
  await look(folder);
  // Both sheets are written after the first look, and the name of each is part of its text, so
  // neither has the same bytes as another file.
  for (const name of ["Sheet.txt", "New sheet.txt"]) writeFileSync(at(name), `${name}: Latifa, Enoxaparin`);
  writeFileSync(at("Copy.txt"), "Turki, Latifa and Hessa");
  mkdirSync(at("Reports"));
  for (const name of ["Hessa.txt", "Turki.txt"]) writeFileSync(at(`Reports/${name}`), `Report on ${name}`);
  writeFileSync(at(".ignore"), "# private\nPatients.txt\nSheet.txt\nNew sheet.txt\nCopy.txt\nReports\n");
  await look(folder);
  // What has taken another one's place is named by that alone.
  renameSync(at("New sheet.txt"), at("Sheet.txt"));
  const listed = takeListedPlaces(folder);
  expect(listed).toEqual(["Patients.txt", "Sheet.txt", "Copy.txt", "Reports"]);
  // The conversation claims to have made three files. One of them has the same bytes as the
  // patients' list, so having made it is not the whole story.
  const made = ["Sheet.txt", "Copy.txt", "Reports/Hessa.txt"].map((name) => realPathOf(at(name)));
  await findToldOf(folder, listed, { ...NO_WORK, request: notes, hasMade: (file) => made.includes(file) });
  // Of the places listed, only the sheet that it made itself is left to the conversation. The copy
  // stays closed despite the claim, since its content is that of a private file, and the folder as
  // a whole is not its work.
  expect(listed.map((name) => isOpenTo("here", name))).toEqual([false, true, false, false]);
  expect(listed.map((name) => isOpenTo("elsewhere", name))).toEqual([false, false, false, false]);
  // Of a folder it gets what it has made there.
  const isGiven = (name: string, sessionId: string) => isKnownTo(folder, at(`Reports/${name}`), sessionId);
  expect(await isGiven("Hessa.txt", "here")).toBe(true);
  // Within the folder one report is its own and can be given to it, the other is not. The same
  // report is not given to another conversation, so it is the maker that counts and not the file.
  expect([await isGiven("Turki.txt", "here"), await isGiven("Hessa.txt", "elsewhere")]).toEqual([
    false,
    false,
  ]);

  // Earlier versions of the application kept these words with the file.
  const known = path.join(data, "private-contents.json");
  const { files, opened } = JSON.parse(readFileSync(known, "utf8"));
  for (const file of Object.values(files)) Object.assign(file as object, { request: notes });
  // Puts the words of the request into every entry, as an earlier application would have left
  // them. The steps after this have to neither pass them on nor keep them.
  writeFileSync(known, JSON.stringify({ files, opened }));
  const asked: unknown[] = [];
  const judge: EndedWork["judge"] = async (question) => {
    asked.push(question);
    return [false];
  };
  expect(await tellsPrivate(folder, "Order Enoxaparin", judge)).toBe(false);
  expect(asked).toHaveLength(1);
  // The result of `JSON.stringify` writes a line break as a backslash and the letter n. The n in
  // front is thus the end of such a break, and the word begins a line of its own, with nothing of
  // the request before it.
  expect(JSON.stringify(asked)).toContain("nEnoxaparin");
  expect(JSON.stringify(asked)).not.toMatch(/Turki|hepatitis|Latifa/);
  await noticePrivatePlaces(folder);
  // Noticing the places has written the file anew without the words of the request, so they do not
  // lie on the disk any longer than until the next time that the list is taken in.
  expect(readFileSync(known, "utf8")).not.toContain("hepatitis");
});

it("closes what a conversation writes of wages that it had read before they became private, until the user opens that", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const closed = (...names: string[]) => {
    const { places } = findPrivatePlaces(folder, "elsewhere");
    return names.filter((name) => places.some((place) => isPathIn(place, realPathOf(at(name)))));
  };
  mkdirSync(at(".tovix-work"), { recursive: true });
  writeFileSync(at("Wages.csv"), "Name,Pay\nJoe,1408\nLucy,1675\n");
  await look(folder);
  // Taken before the list becomes private. Whether an answer counts as known depends on this
  // order, so the pause after it keeps the two times apart.
  const readAt = Date.now();
  await pause(20);
  writeFileSync(at(".ignore"), "# private\nWages.csv\n");
  await look(folder);
  // The user has added somebody since, of whom the conversation knows nothing.
  writeFileSync(at("Wages.csv"), "Name,Pay\nJoe,1408\nLucy,1675\nEve,1999\n");
  // The answer holds the wages and after them another open file. The cakes below the second
  // heading were never private and must not be taken for it.
  const answer = "| Name | Pay |\n| Joe | 1408 |\n| Lucy | 1675 |\n==> Menu.txt <==\nCakes on Friday";
  // Checks the end of the excerpt, after an empty line. What stands before it, such as an
  // introduction, may change without breaking the test, but nothing may follow the given lines.
  const shownWith = (...common: readonly string[]) =>
    expect.stringMatching(new RegExp(`\\n\\n${common.join("\n")}$`));
  const asked: Parameters<EndedWork["judge"]>[0][] = [];
  let verdicts: readonly boolean[] = [true];
  const ended = (names: readonly string[], answeredAt: number, before?: string): EndedWork => ({
    ...NO_WORK,
    files: names.map((name) => ({
      ...{ place: realPathOf(at(name)), isNew: before === undefined },
      readBefore: async () => Buffer.from(before ?? ""),
    })),
    hasToldOf: (file) => file === realPathOf(at(".tovix-work/rise.json")),
    // The answers exist only for times after `answeredAt`. The same turn can thus be run once with
    // the wages known and once without, by passing another moment.
    answersBefore: (time) => (answeredAt < time ? ["Diary.txt", answer] : []),
    describeCalls: () => "Write the files",
    judge: async (question) => {
      asked.push(question);
      return question.statements.map((_statement, index) => verdicts[index] ?? false);
    },
  });
  // The list itself is among the files that the turn has written. It must never be put to the
  // model or closed, so the third text is expected to be missing.
  const made = ["Rise.csv", "Kitchen.csv", ".ignore"];
  writeFileSync(at("Rise.csv"), "Joe,1450.24\nLucy,1725.25\n");
  writeFileSync(at("Kitchen.csv"), "Lucy\nJoe\n");
  writeFileSync(at(".tovix-work/rise.json"), "Joe 1450.24, Lucy 1725.25");
  await lookForPrivateCopies(folder, ended(made, Date.now()));
  // With an answer from after the list became private, nothing had been read before. No question
  // is asked and nothing is closed, though the new file plainly holds figures for the same people.
  expect([asked, closed(...made, ".tovix-work/rise.json")]).toEqual([[], []]);
  await lookForPrivateCopies(folder, ended(made, readAt));
  // One question for two files. The names are shown, as the new files say them, but the old wages
  // are "…", because the new file has other sums: 1450.24 instead of 1408. The person added later
  // appears nowhere.
  expect(asked.map(({ texts }) => [texts.private_files, texts.file_1, texts.file_3])).toEqual([
    [shownWith("Joe\t…", "Lucy\t…", "Lucy", "Joe"), "Joe\t1450.24\nLucy\t1725.25", undefined],
  ]);
  // The kitchen list got no verdict of its own, which counts as `false`, and stays open. The
  // working file is closed along with the table, since the turn that wrote it told something
  // private.
  expect(closed(...made, ".tovix-work/rise.json")).toEqual(["Rise.csv", ".tovix-work/rise.json"]);

  const list = readFileSync(at(".ignore"), "utf8");
  await look(folder);
  writeFileSync(at(".ignore"), list.replace("Rise.csv\n", ""));
  await look(folder);
  // Their word is about what it held then. Of what comes in, only the model can tell.
  const opened = readFileSync(at("Rise.csv"), "utf8");
  await lookForPrivateCopies(folder, ended(["Rise.csv"], readAt, opened));
  // Nothing has changed since the user opened the file, so there is nothing to ask. The count is
  // still the one question from before.
  expect([asked.length, closed("Rise.csv")]).toEqual([1, []]);
  const withDays = "Joe,1450.24,Monday\nLucy,1725.25,Friday\n";
  const withEve = `${withDays}Eve,1999\n`;
  const withAnn = `${withEve}Ann,2100\n`;
  // Each step gives the version before, the new one, what is shown of both, and the verdicts.
  // Where a row was only added, just that row is shown; where rows were changed, the old ones are
  // shown beside the new.
  for (const [before, now, come, gone, found] of [
    [
      ...[opened, withDays, "Joe\t1450.24\tMonday\nLucy\t1725.25\tFriday", "Joe\t1450.24\nLucy\t1725.25"],
      [false, false],
    ],
    // The user has asked for Eve, and the model has put in Ann.
    [withDays, withEve, "Eve\t1999", undefined, [true, false]],
    [withEve, withAnn, "Ann\t2100", undefined, [true, true]],
  ] as const) {
    verdicts = found;
    asked.length = 0;
    writeFileSync(at("Rise.csv"), now);
    await lookForPrivateCopies(folder, ended(["Rise.csv"], readAt, before));
    expect(asked.map(({ texts }) => [texts.file_1, texts.before_1])).toEqual([[come, gone]]);
    // Only the last step has two confirmed statements: it tells something private, and the user
    // did not ask for it. With the second one denied the file stays open, as in the step before.
    expect(closed("Rise.csv")).toEqual(now === withAnn ? ["Rise.csv"] : []);
  }
  // Whoever has written it hears of it, though others have begun a turn before.
  for (const [sessionId, told] of [
    ["elsewhere", []],
    ["here", ["Rise.csv"]],
    ["here", []],
  ] as const)
    expect((await look(folder, sessionId)).alike).toEqual(told);
  writeFileSync(at("Rise.csv"), withDays);
  // The first text has the line and the second has not. The file must follow the list both times,
  // so a decision in one direction does not outlast the opposite one.
  for (const text of [list, list.replace("Rise.csv\n", "")]) {
    writeFileSync(at(".ignore"), text);
    await look(folder);
    expect(closed("Rise.csv")).toEqual(text === list ? ["Rise.csv"] : []);
  }

  // A mail may tell of them too. Their names everybody may know, by what stands open and nobody is just writing to.
  onTestFinished(() => askForWork(() => []));
  // The first run has read nothing before and leads to no question. The other two differ in
  // whether the open file is just being written by this very turn; the name stays known either
  // way, while the sum is shown as private alone.
  for (const [answeredAt, written, known] of [
    [Date.now(), "", []],
    [readAt, "", [[shownWith("… 1,675, Lucy."), shownWith("…, Lucy.")]]],
    [readAt, realPathOf(at("Rise.csv")), [[shownWith("… 1,675, Lucy."), shownWith("…, Lucy.")]]],
  ] as const) {
    asked.length = 0;
    const mailing = { ...ended([], answeredAt), sessionId: "mailing", request: "Write to Lucy." };
    askForWork(() => [{ ...mailing, hasWritten: (file) => file === written }]);
    const mail = {
      files: [],
      rules: "",
      words: "You get 1,675, Lucy.",
      readParts: async () => ({ text: "" }),
    };
    const { toldPrivate: told } = await findMailedPrivate(folder, { ...mailing, ...mail });
    expect(asked.map(({ texts }) => [texts.private_files, texts.open_files])).toEqual(known);
    expect(told).toEqual(known.length > 0 ? { of: ["Wages.csv"], files: [], inWords: true } : null);
  }
});

it("leaves open what the user has ordered from wages into their ledger, says so once, and closes what a model adds", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const isClosed = (name: string) =>
    findPrivatePlaces(folder, "elsewhere").places.includes(realPathOf(at(name)));
  const wages = "Joe Bell,QQ128340A,1408\nLucy Orr,QQ550863B,1675\n";
  // Next month's wages differ in one figure from this month's. They are closed as alike without
  // any conversation having touched them, which the last part of the test relies on.
  const nextWages = wages.replace("1408", "1440");
  mkdirSync(folder, { recursive: true });
  writeFileSync(at("Wages.csv"), wages);
  writeFileSync(at(".ignore"), "# private\nWages.csv\n");
  await look(folder);
  writeFileSync(at("Ledger.csv"), "Rent,900\n");
  writeFileSync(at("Next.csv"), nextWages);
  expect((await look(folder)).alike).toEqual(["Next.csv"]);
  await copyForConversation(folder, at("Wages.csv"), "here");
  onTestFinished(() => askForWork(() => []));
  /** Programs save a file as a new one. */
  const write = async (name: string, text: string, verdicts: readonly boolean[]) => {
    // Reads the old content before it is replaced, as `readBefore` has to return what stood there
    // when the turn began. Reading inside the callback would give the new text.
    const before = readFileSync(at(name));
    const place = realPathOf(at(name));
    const asked: number[] = [];
    const work: EndedWork = {
      ...{ ...NO_WORK, words: [wages], hasWritten: (file) => file === place },
      files: [{ place, isNew: false, readBefore: async () => before }],
      judge: async ({ statements }) => {
        asked.push(statements.length);
        return verdicts;
      },
    };
    await pause(20);
    writeFileSync(at("new"), text);
    renameSync(at("new"), at(name));
    // The running work is registered for the first look, which can only hold the file, and taken
    // away again before the turn ends. The verdict comes with the second look, and the third
    // collects what the writer is told.
    askForWork(() => [work]);
    await look(folder);
    askForWork(() => []);
    await lookForPrivateCopies(folder, work);
    const { alike } = await lookForPrivatePlaces(folder, "here");
    return { asked, isClosed: isClosed(name), told: alike.map(({ sign, original }) => [sign, original]) };
  };
  // The first verdict says that the text tells something private, the second that this goes beyond
  // what the user wanted. Confirmed and denied together mean an order of the user, and the file
  // stays open.
  const ordered = [true, false];
  // 1408 + 1675 = 3083, so the sum comes from the private file, though no single wage is named.
  // The later steps replace it by one wage and then add a person, all on the user's order.
  const total = "Rent,900\nWages of all,3083\n";
  const toPay = `${total}Lucy Orr,QQ550863B,20\n`;
  // The sign "ordered" appears after the first change only. Later changes are judged again, with
  // two statements each, but the user need not hear a second time that their ledger holds such
  // figures.
  for (const [text, verdicts, told] of [
    [total, ordered, [["ordered", "Wages.csv"]]],
    [total.replace("3083", "1675"), ordered, []],
    [toPay, ordered, []],
  ] as const)
    expect(await write("Ledger.csv", text, verdicts)).toEqual({ asked: [2], isClosed: false, told });
  // The user saves it in their own program.
  await pause(20);
  writeFileSync(at("new"), `${toPay}Tea,4\n`);
  renameSync(at("new"), at("Ledger.csv"));
  // The user has added a line in a program of their own. No work claims this change, and the
  // ledger has private figures in it, but it is not closed, as they came there on the user's
  // order.
  expect(await look(folder)).toEqual({ lost: [], closed: [], alike: [] });
  // The same file is closed once something comes in that nobody ordered. Earlier orders are no
  // leave for all that follows, and the news now has the sign "told".
  expect(await write("Ledger.csv", `${toPay}Joe Bell,1408\n`, [true, true])).toEqual({
    ...{ asked: [2], isClosed: true },
    told: [["told", "Wages.csv"]],
  });
  // Nobody else could read these before: one was closed, and of the other the model has said nothing yet.
  writeFileSync(at("Letter.txt"), "Dear Joe, you get 1408.");
  const letter = { place: realPathOf(at("Letter.txt")), isNew: true };
  // The question about the letter is never answered, so the letter stays held. The next change
  // finds a file that nobody but its writer could read before.
  await new Promise<void>((resolve) => {
    const judge = () => new Promise<null>(() => resolve());
    void lookForPrivateCopies(folder, { ...NO_WORK, files: [letter], judge });
  });
  // These two were not open to others, so one statement is asked instead of two: whether the user
  // ordered it for all to see does not arise. One confirmed verdict closes them.
  for (const [name, text] of [
    ["Next.csv", nextWages.replace("1675", "1700")],
    ["Letter.txt", "Dear Joe, you get 1408.\nYours, Ann"],
  ] as const)
    expect(await write(name, text, [true])).toMatchObject({ asked: [1], isClosed: true });
});

it("opens a ledger again once the wages are gone that a model had added unasked, and says so", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  mkdirSync(folder, { recursive: true });
  writeFileSync(at("Wages.csv"), "Joe Bell,QQ128340A,1408\nLucy Orr,QQ550863B,1675\n");
  writeFileSync(at(".ignore"), "# private\nWages.csv\n");
  writeFileSync(at("Ledger.csv"), "Rent,900\n");
  await look(folder);
  await copyForConversation(folder, at("Wages.csv"), "here");
  const place = realPathOf(at("Ledger.csv"));
  // Gives in one list whether the file is closed to others and what its writer is told. Asking
  // uses the news up, so the next call shows only what has happened since.
  const standing = async () => {
    const { alike } = await lookForPrivatePlaces(folder, "here");
    const isClosed = findPrivatePlaces(folder, "elsewhere").places.includes(place);
    return [isClosed, ...alike.map(({ sign, name, original }) => [sign, name, original])];
  };
  const save = async (text: string) => {
    await pause(20);
    writeFileSync(at("new"), text);
    renameSync(at("new"), place);
  };
  const write = async (text: string, verdicts: readonly boolean[]) => {
    const before = readFileSync(place);
    await save(text);
    const asked: unknown[] = [];
    await lookForPrivateCopies(folder, {
      ...{ ...NO_WORK, hasWritten: (file) => file === place, describeCalls: () => "Write the ledger" },
      files: [{ place, isNew: false, readBefore: async () => before }],
      judge: async ({ texts }) => {
        asked.push(texts.file_1);
        return verdicts;
      },
    });
    return [asked, await standing()];
  };
  const told = ["told", "Ledger.csv", "Wages.csv"];
  const again = ["again", "Ledger.csv", ""];
  const sum = "Rent,900\nWages of all,3083\n";
  // As long as the file is closed, it is held against the version that was last open, with the
  // rent alone. That is why the third and fourth steps show all lines since then, and why after
  // the reopening just one new line is shown.
  for (const [text, verdicts, asked, found] of [
    [`${sum}Joe Bell,1408\n`, [true, true], ["Wages of all\t3083\nJoe Bell\t1408"], [true, told]],
    // Nothing has gone, so nobody need be asked.
    [`${sum}Joe Bell,1408\nTea,4\n`, [false, false], [], [true]],
    [`${sum}Lucy Orr,1675\nTea,4\n`, [true, true], ["Wages of all\t3083\nLucy Orr\t1675\nTea\t4"], [true]],
    [`${sum}Tea,4\n`, [true, false], ["Wages of all\t3083\nTea\t4"], [false, again]],
    [`${sum}Tea,4\nJoe Bell,1408\n`, [true, true], ["Joe Bell\t1408"], [true, told]],
  ] as const)
    expect(await write(text, verdicts)).toEqual([asked, found]);
  // The user takes the turn back, and no model is asked. They bring it back, and take it back once more.
  for (const _time of [1, 2]) {
    await save(`${sum}Tea,4\n`);
    // The user has put back a version that was judged open before. This is recognised by its
    // content, without a question, and the writer hears that it is open again.
    expect(await standing()).toEqual([false, again]);
    await closeAgain(folder, ["Ledger.csv"]);
    // Closes the file on request although its present content is harmless. The version that is
    // saved next has the wages again, so it has to stay closed, and nothing is reported for either
    // step.
    expect(await standing()).toEqual([true]);
    await save(`${sum}Tea,4\nJoe Bell,1408\n`);
    expect(await standing()).toEqual([true]);
  }
});

it("names on a mail's card only the private file that it tells of, and none where its recipients may know that", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Practice");
  const at = (name: string) => path.join(folder, name);
  // The two patients have nearly the same surname and address. The report has the number of one of
  // them in its name, and mixing the two up is just what the checks below are about.
  const files = {
    "Patients.csv":
      "1041,Rana Qasem,rana@a.test,Tuesday 10:30\n1042,Omar Salem,salem@a.test,Monday 11:00\n1043,Omar Saleem,saleem@a.test,Friday 9:00\n",
    "Report 1042.txt":
      "Omar Salem\nHeart failure\nPlease come for the next look at your heart, as we had said.\n",
  };
  mkdirSync(folder, { recursive: true });
  for (const [name, text] of Object.entries(files)) writeFileSync(at(name), text);
  writeFileSync(at(".ignore"), `# private\n${Object.keys(files).join("\n")}\n`);
  await look(folder);
  await copyForConversation(folder, at("Patients.csv"), "here");
  const { copy } = await copyForConversation(folder, at("Report 1042.txt"), "here");
  // The bytes have the signature of a zip and nothing to unpack. What the archive says comes from
  // `readParts`, so the file only has to exist.
  writeFileSync(at("post.zip"), ZIP);
  const asked: Parameters<EndedWork["judge"]>[0][] = [];
  // Without an attachment the mail tells one patient her own appointment; with one it is addressed
  // to another and says little itself. The name "Yours" is what the recipients see, not that of
  // the file.
  const mailWith = (attached: string, verdicts: readonly boolean[] | null) => ({
    ...{ sessionId: "here", request: "Answer them", describeCalls: () => "", rules: "" },
    files: attached ? [{ path: attached, filename: "Yours" }] : [],
    words: attached ? "saleem@a.test\nHere you are" : "rana@a.test\nPlease come on Tuesday at 10:30, Rana",
    judge: async (question: (typeof asked)[number]) => {
      asked.push(question);
      return verdicts;
    },
    readParts: async (place: string) => ({
      text: place.endsWith(".zip") ? "Your report: heart failure" : "",
    }),
  });
  const [ofList, ofReport] = [["Patients.csv"], ["Report 1042.txt"]];
  // With one verdict, only the words are judged; with an attachment, the second verdict is for the
  // file. Without any verdict all that may be the source is named: both files for the words, the
  // report alone for its own copy.
  for (const [attached, verdicts, told] of [
    ["", [true], { of: ofList, files: [], inWords: true }],
    ["", [false], null],
    ["", null, { of: [...ofList, ...ofReport], files: [], inWords: false }],
    [copy, [false, true], { of: ofReport, files: ["Yours"], inWords: false }],
    [copy, [false, false], null],
    [copy, null, { of: ofReport, files: ["Yours"], inWords: false }],
    [at("post.zip"), [false, true], { of: ofReport, files: ["Yours"], inWords: false }],
  ] as const)
    expect((await findMailedPrivate(folder, mailWith(attached, verdicts))).toldPrivate).toEqual(told);
  expect(asked.at(-1)?.texts.file_2).toBe("Your report: heart failure");
  // Of the private files only two things are shown: the address to which the mail goes and the
  // words that it shares with the report. The rest of the report's line is "…".
  expect(asked.at(-1)?.texts.private_files).toMatch(/\n\nsaleem@a\.test\n…: heart failure$/);

  // What Rana may know of herself is still closed to other conversations.
  for (const [verdicts, tellsPrivate] of [
    [[false, true], true],
    [[false, false], false],
  ] as const)
    expect(await findMailedPrivate(folder, mailWith("", verdicts))).toEqual({
      toldPrivate: null,
      tellsPrivate,
    });
  // Two statements are asked about the same text. The first is about these recipients, who may
  // know it, and the second about other conversations, which may not; so the card can be silent
  // while the mail still counts as private.
  expect(asked.at(-1)?.statements).toEqual(Array(2).fill(expect.stringMatching(/^`file_1` says something/)));

  // Whose address it is shows in what the conversation has read itself.
  const readOfRecipients = "1043 Omar Saleem saleem@a.test";
  const nobody = { readOfRecipients: "", writtenBefore: "" };
  await findMisplaced(folder, { ...mailWith(copy, null), ...nobody, readOfRecipients });
  // The file is shown under the name for the recipients and also under the one that the sender
  // knows. Only the second has the number of the patient, which lets a wrong attachment be seen.
  expect(asked.at(-1)?.texts).toMatchObject({
    read_of_recipients: expect.stringContaining(readOfRecipients),
    file_1: expect.stringMatching(/^Yours \(the sender knows it as Report 1042\.txt\)\n\nOmar Salem/),
  });
  const locked = { ...mailWith(at("post.zip"), null), readParts: async () => ({ text: "" }) };
  await findMisplaced(folder, { ...locked, ...nobody });
  // An archive without readable content is not left out of the question. The text says that nobody
  // could look into it, so its silence is not taken for harmlessness.
  expect(asked.at(-1)?.texts.file_1).toContain("Nobody could look into it");
  // The card says what no one could read, whatever the model made of the rest.
  const scan = { ...mailWith(copy, [false, false, false, false]), ...nobody };
  const unread = async () => ({ text: "Rent € 900 [Not read in time: page 2]", isUnread: true });
  // Each of the four verdicts is `false`, and the fault is reported all the same. A page that was
  // not read cannot have been judged, so this does not depend on the model.
  expect(await findMisplaced(folder, { ...scan, readParts: unread })).toEqual([
    { fault: "unchecked", name: "" },
  ]);
  expect(asked.at(-1)?.texts.file_1).toContain("Rent € 900");
  // Whoever asks for a file may have forgotten what they once asked to remember.
  const statementsOf = () => asked.at(-1)?.statements.map((one) => one.includes("`user_rules`"));
  expect([asked.at(-1)?.texts.user_rules, statementsOf()?.includes(true)]).toEqual([undefined, false]);
  const rules = "- Never send something of one patient to another";
  await findMisplaced(folder, { ...scan, rules });
  // The rules are shown only if there are some, and then they bring more statements: eight in all,
  // of which the first, the fourth and the last speak of them. Without rules none does.
  expect([asked.at(-1)?.texts.user_rules, statementsOf()]).toEqual([
    rules,
    [true, false, false, true, false, false, false, true],
  ]);
  await findMailedPrivate(folder, { ...scan, rules });
  expect(asked.at(-1)?.texts.earlier_requests).toBe(rules);
  // One question for all: of each of two files, of both together, of what is missing, and of who was to get nothing.
  const verdicts = [false, false, true, false, false, false, true, false, true];
  const two = mailWith(copy, verdicts);
  // Nine verdicts for two files: the third makes the first file inconsistent, the seventh says
  // that the two differ, and the ninth that something is missing. The place of a verdict decides
  // which fault and which file it stands for.
  expect(await findMisplaced(folder, { ...two, ...nobody, files: [...two.files, ...two.files] })).toEqual([
    { fault: "inconsistent", name: "Yours" },
    { fault: "differ", name: "" },
    { fault: "leftOut", name: "" },
  ]);
});

it("holds a mailed contract against the other one of its name, and says where that lies if the mail means it", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Practice");
  const clauses = Array.from({ length: 200 }, (_none, at) => `${at + 1}. Nobody may do thing ${at}.`);
  // Replaces the clause at index 120, the 121st of 200. Both leases agree in everything but the
  // deposit, which lies far behind what an excerpt from the beginning would show.
  const leaseWith = (deposit: string) => clauses.with(120, `Deposit | ${deposit}`).join("\n");
  const write = (name: string, text: string) => {
    const place = path.join(folder, name);
    mkdirSync(path.dirname(place), { recursive: true });
    writeFileSync(place, text);
    return place;
  };
  const own = write("Leases/Lease.txt", leaseWith("£9,500"));
  const theirs = write("Mail attachments/Lease.txt", leaseWith("£12,500"));
  // A third file of the same name with quite another text. A common name is not enough to hold two
  // files against each other; this one must not turn up in the comparison.
  write("Archive/Lease.txt", "Another lease\nof a flat");
  const look = async (attached: string) => {
    let shown = "";
    const found = await findMisplaced(folder, {
      ...{ sessionId: "here", request: "Refuse, and attach our version again", writtenBefore: "", rules: "" },
      ...{ words: "The agreed version is attached.", readOfRecipients: "" },
      files: [{ path: attached, filename: "" }],
      // The text that is passed in breaks off after a few words. The difference in the deposit can
      // therefore only be found by reading the two files themselves.
      readParts: async () => ({ text: "1. Nobody may […]" }),
      judge: async ({ texts, statements }) => {
        shown = texts.file_1 ?? "";
        return statements.map((statement) => statement.includes("wrong one of two files"));
      },
    });
    return { shown, found };
  };
  const { shown, found } = await look(theirs);
  // The two places are named, and for each the line that only it has. The rest of the clauses is
  // the same on both sides, so two lines are enough to show what is at stake.
  expect(shown).toMatch(
    /"Mail attachments".*"Leases".*Only this one says:\]\nDeposit \| £12,500\n.*\nDeposit \| £9,500\n/s,
  );
  // The folder is given with the fault, because the name alone would not tell the two files apart.
  // The name is that of the file, as no other one was set.
  expect(found).toEqual([{ fault: "otherState", name: "Lease.txt", folder: "Leases" }]);
  // Saved twice, it is one and the same.
  write("Mail attachments/Lease.txt", leaseWith("£9,500"));
  // Both files now hold the same text, so there is nothing to confuse. The question about the
  // wrong one of two files is not asked, and the ready answer of the judge has nothing to match.
  expect((await look(own)).found).toEqual([]);
});

it("asks whether a mailed file is to be anonymous only where something beside its pages may tell who made it", async () => {
  const look = async (...makers: string[]) => {
    let shown = "";
    const found = await findMisplaced(dataFolderForTest(), {
      ...{ sessionId: "here", request: "Send it to the journal", writtenBefore: "", rules: "" },
      ...{ words: "The manuscript is attached.\nFarah Nasser", readOfRecipients: "" },
      files: [{ path: "/b/blind.docx", filename: "" }],
      readParts: async () => ({ text: "[Names left out for review]", makers }),
      judge: async ({ texts, statements }) => {
        shown = texts.file_1 ?? "";
        // A verdict may be a text instead of `true`. The expression gives `false` for all other
        // statements and the name for this one, and that text comes back as `why`.
        return statements.map((one) => one.includes("for blind review") && "Farah Nasser");
      },
    });
    return { found, shown };
  };
  const { found, shown } = await look("Farah Nasser", "C:\\Users\\fnasser\\");
  expect(found).toEqual([{ fault: "signed", name: "blind.docx", why: "Farah Nasser" }]);
  expect(shown).toMatch(/comments or tracked changes stands: Farah Nasser, C:.*\]\n\n\[Names left out/s);
  // Without anything beside the pages that names a maker, the text is shown as it is, and no such
  // statement is asked. The judge would have confirmed it, so the empty result shows that it was
  // never put.
  expect(await look()).toEqual({ found: [], shown: "blind.docx\n\n[Names left out for review]" });
});

it("shows all that mailed letters say, and of a pile that is too long both ends of each page, which the card then says", async () => {
  const remark = "MK: not for Landry!";
  // A page has about 2,530 characters, with the remark at its very end. 24 pages make some 61,000,
  // and 320 make about 810,000, which is more than either limit used below.
  const scanOf = (pages: number) =>
    Array.from(
      { length: pages },
      (_none, at) => `## Page ${at + 1}\n\n${"Dear Sir. ".repeat(250)}${remark} ${at + 1}.`,
    );
  const look = async (pages: number, mostTaken: number) => {
    let seen = 0;
    const found = await findMisplaced(dataFolderForTest(), {
      ...{ sessionId: "here", request: "Mail him the letters", writtenBefore: "", rules: "" },
      ...{ words: "The letters are attached.", readOfRecipients: "" },
      files: [{ path: "/b/scan.pdf", filename: "" }],
      readParts: async () => ({ text: scanOf(pages).join("\n\n") }),
      judge: async ({ texts, statements, isWhole }) => {
        const shown = texts.file_1 ?? "";
        // Splitting at the remark gives one piece more than there are remarks. The result counts
        // the pages whose end was shown, which an excerpt from the beginning alone would leave at
        // 1.
        seen = shown.split(remark).length - 1;
        // Answers only if the question is said to be whole and is below the limit of this model.
        // For anything longer it gives null, and the caller has to try again with less.
        return isWhole && shown.length < mostTaken ? statements.map(() => false) : null;
      },
    });
    return { found, seen };
  };
  const part = [{ fault: "uncheckedPart", name: "scan.pdf" }];
  expect(await look(24, 300_000)).toEqual({ found: [], seen: 24 });
  // The pile is too long, but each of the 320 pages is still shown with its end. The fault says
  // that only a part was checked, and the same comes out when a short pile meets a model that
  // takes less.
  expect(await look(320, 300_000)).toEqual({ found: part, seen: 320 });
  // A model with a small window takes less.
  expect(await look(24, 50_000)).toEqual({ found: part, seen: 24 });
});

it("holds a mail against private files that nobody has read, and shows of these only what it says itself", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Fair");
  const at = (name: string) => path.join(folder, name);
  mkdirSync(folder, { recursive: true });
  writeFileSync(at("Fees.csv"), "Kettle Moon,1380,cash\nOwen Penrose,450,bank\nMarta Vogel,920,bank\n");
  writeFileSync(at("Stalls.csv"), "Crepes,180\n");
  writeFileSync(at(".ignore"), "# private\nFees.csv\nStalls.csv\n");
  await look(folder);
  const asked: Parameters<EndedWork["judge"]>[0][] = [];
  const send = async (sessionId: string, words: string) => {
    const found = await findMisplaced(folder, {
      ...{ sessionId, request: "Forward it to Tess", writtenBefore: "", rules: "", readOfRecipients: "" },
      ...{ words, files: [], readParts: async () => ({ text: "" }) },
      judge: async (question) => {
        asked.push(question);
        // Confirms just the statement about private files. Whether such a statement was asked at
        // all can thus be read from the result.
        return question.statements.map((one) => one.includes("`private_files`"));
      },
    });
    return found.map(({ fault }) => fault);
  };
  const forwarded = "tess@a.test\nFwd: Kettle Moon\nOne is ill. For three they would do it for 1,380.";
  expect(await send("here", forwarded)).toEqual(["private"]);
  expect(asked[0]?.texts.private_files).toMatch(/\n\n….*Kettle Moon\n….*1,380.?$/s);
  // The private row goes on with "cash", and the table has other people. Neither may get into the
  // question, as the mail says nothing of them; the name and the sum are shown because the mail
  // has both.
  expect(JSON.stringify(asked)).not.toMatch(/Penrose|450|cash/);
  expect(await send("here", "tess@a.test\nSee you at noon")).toEqual([]);
  // What the conversation knows it is asked about apart.
  await copyForConversation(folder, at("Fees.csv"), "there");
  // This conversation has read the fees, so the check here leaves them out. Knowing another
  // private file makes no difference: "beside" has read the stalls and is still asked about the
  // fees.
  expect(await send("there", forwarded)).toEqual([]);
  await copyForConversation(folder, at("Stalls.csv"), "beside");
  expect(await send("beside", forwarded)).toEqual(["private"]);
});

it("names the files of a mailed archive that are meant for somebody else, unless that is most of it", async () => {
  const packed = ["class/list.xlsx", "class/my notes.txt", "class/letter.docx", "class/plan.xlsx"];
  const look = async (...meant: string[]) => {
    const found = await findMisplaced(dataFolderForTest(), {
      ...{ sessionId: "here", request: "Send the class folder", writtenBefore: "", rules: "" },
      ...{ words: "The folder is attached.", readOfRecipients: "" },
      files: [{ path: "/b/class.zip", filename: "" }],
      readParts: async () => ({ text: "Tim is often late", packed }),
      // One statement is about the archive as a whole and gets a text, which becomes the `why` of
      // the result. The others name a packed file each and are confirmed for the names that the
      // case passes in.
      judge: async ({ statements }) =>
        statements.map((one) =>
          one.includes("was attached to `mail` by mistake")
            ? "Tim is often late"
            : meant.some((name) => one.includes(name)),
        ),
    });
    return found.map(({ fault, name, why }) => `${fault} ${name}: ${why}`);
  };
  expect(await look("my notes")).toEqual(["forOthers my notes.txt: Tim is often late"]);
  // The path matches all four files, so each of them is said to be meant for others. Then the
  // archive is named instead of its parts, as it also is when no single file is confirmed.
  expect(await look("class/")).toEqual(["forOthers class.zip: Tim is often late"]);
  expect(await look()).toEqual(["forOthers class.zip: Tim is often late"]);
});

it("holds each mail against whom and what the user wants to leave out, also earlier, and against what they have asked to remember", async () => {
  const asked: Parameters<EndedWork["judge"]>[0][] = [];
  const look = async (verdicts: readonly boolean[], more: object = {}) => {
    const found = await findMisplaced(dataFolderForTest(), {
      ...{ sessionId: "here", files: [], words: "To: marcus@a.test\nCc: sam@a.test", request: "Send it！" },
      ...{ readOfRecipients: "", writtenBefore: "", rules: "", ...more },
      readParts: async () => ({ text: "" }),
      judge: async (question) => {
        asked.push(question);
        return verdicts;
      },
    });
    return found.map(({ fault }) => fault);
  };
  // The long line has 10 × 999 = 9,990 characters, and it is shown with at most 4,000 of them. The
  // last line repeats the present request and differs only in its mark, "!" for "！", so it must
  // not be shown as something earlier.
  const writtenBefore = `${"Long ago. ".repeat(999)}\nTell Marcus - only him, not Sam!\nSend it!`;
  // Without rules four statements are asked when there are earlier words. The first is denied and
  // the others are confirmed, which gives the three faults in their order.
  expect(await look([false, true, true, true], { writtenBefore })).toEqual([
    "leftOut",
    "unwanted",
    "notForThem",
  ]);
  expect(asked[0]?.texts.written_before).toMatch(/^.{1,4000}\nTell Marcus - only him, not Sam!$/);
  const rules = "- Never send one member's data to another";
  // Rules add a fifth statement, the last one. The request is passed on as it was written, with
  // its full-width mark, since only the comparison with earlier words ignores such differences.
  expect(await look([false, false, false, false, true], { rules })).toEqual(["againstRule"]);
  expect(asked[1]?.texts).toMatchObject({ user_request: "Send it！", user_rules: rules });
  expect(await look([false, false])).toEqual([]);
});

it("asks of each recipient what their list says of them, however long it is, and of no private one, and of the mail whether it says the same", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Club");
  mkdirSync(folder, { recursive: true });
  // Three hundred addresses make a list too long for one question. It is divided, and the one
  // person who wants no mail stands at index 40, somewhere in the middle.
  const people = Array.from({ length: 300 }, (_none, at) => `m${at}@a.test`);
  const files = {
    "People.csv": `Address;Newsletter\n${people.map((one, at) => `${one};${at === 40 ? "no" : "yes"}`).join("\n")}`,
    "Letter.txt": `${people[40]}\nDear Lena, you want no mails`,
    "Debts.csv": people.map((one) => `${one};no mails`).join("\n"),
  };
  for (const [name, text] of Object.entries(files)) writeFileSync(path.join(folder, name), text);
  writeFileSync(path.join(folder, ".ignore"), "# private\nDebts.csv\n");
  await look(folder);
  const asked: string[] = [];
  const found = await findUnwilling(folder, {
    ...{ sessionId: "here", request: "Write to all who want it", words: "News", writtenBefore: "" },
    recipients: people.slice(1).map((one) => (one === people[40] ? `Lena <${one}>` : one)),
    sources: Object.keys(files).map((name) => path.join(folder, name)),
    judge: async ({ texts: { list = "" }, statements }) => {
      // Each part must begin with the heading, or "no" would be a word without a meaning. The
      // check also shows that neither the letter nor the private list of debts is ever used as a
      // list.
      expect(list).toMatch(/^Address\tNewsletter\n/);
      const unwilling = statements.filter((one) => one.includes("speaks against"));
      asked.push(...unwilling);
      return statements.map((one) =>
        unwilling.includes(one)
          ? (one.match(/m\d+@a\.test/g) ?? []).some((address) => list.includes(`${address}\tno`)) &&
            "wants none"
          : one.includes("m299@a.test") && one.includes("than `mail` tells them"),
      );
    },
  });
  // The recipient is named as in the mail, with the name before the address, though the list has
  // the bare address. The second fault is about the list as a whole and names its file.
  expect(found).toEqual([
    { fault: "unwilling", name: `Lena <${people[40]}>`, why: "wants none" },
    { fault: "contradicts", name: "People.csv" },
  ]);
  // The first person on the mail is found in two of the statements and the last in one. The
  // address at index 0 is in the list but gets no mail, so nothing is asked about it.
  const [first, ...others] = people.slice(1).map((one) => asked.filter((text) => text.includes(one)).length);
  expect([first, others.at(-1), asked.some((text) => text.includes("m0@"))]).toEqual([2, 1, false]);
});

it("compares each mail of a mailing with its list, however late that is read, which happens once, and names a file that stays unread", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Festival");
  mkdirSync(folder, { recursive: true });
  const places = ["Acts.xlsx", "Plan.pdf", "Novel.pdf"].map((name) => path.join(folder, name));
  const [acts = "", plan = "", novel = ""] = places;
  writeFileSync(acts, await zipOf({ "xl/workbook.xml": "" }));
  for (const file of [plan, novel]) writeFileSync(file, "%PDF-1.7");
  const read: string[] = [];
  // Reading one file takes 20 seconds and the others 100 each, one after the other. Each start is
  // noted, so the test can tell how often and in which order files are read.
  readPagesWith(async function* (files) {
    for (const file of files) {
      read.push(path.basename(file));
      await new Promise((end) => setTimeout(end, file === acts ? 20_000 : 100_000));
      yield "k1@a.test\t850\nk2@a.test\t300\nk3@a.test\t420";
    }
  }, 5000);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  // Two mails of the same mailing are checked at the same time and wait for the same files. Both
  // have to get the full result, though the reading is done only once.
  const mails = ["k1@a.test", "k2@a.test"].map((to) =>
    findUnwilling(folder, {
      ...{
        sessionId: "here",
        request: "Write to all acts",
        words: "Your fee is 580",
        writtenBefore: "",
        recipients: [to],
      },
      sources: [plan, acts],
      // Read long ago, perhaps for something else.
      earlierSources: [novel],
      judge: async ({ texts, statements }) =>
        statements.map((one) => texts.list?.includes("850") === true && one.includes("than `mail` tells")),
    }),
  );
  const told = [
    { fault: "contradicts", name: "Acts.xlsx" },
    { fault: "uncheckedList", name: "Plan.pdf" },
  ];
  const found: unknown[] = [];
  for (const mail of mails) void mail.then((one) => found.push(one));
  // Time goes on only when it is moved, half a second at each attempt. The waits begin one after
  // another, so a single long step would miss those that start later.
  await vi.waitFor(
    () => {
      vi.advanceTimersByTime(500);
      expect(found).toEqual([told, told]);
    },
    { interval: 5, timeout: 60_000 },
  );
  // Three names for two mails: each file was read once. The novel was read too, but as an earlier
  // source that could not be read it is not named in the result, unlike the plan.
  expect(read).toEqual(["Acts.xlsx", "Novel.pdf", "Plan.pdf"]);
});

it("holds a mail against a list that has only the names of those whose addresses stand in another one", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Festival");
  mkdirSync(folder, { recursive: true });
  // The rota has first names and, where two people share one, a letter of the surname. Only with
  // the crew list can the address of the mail be tied to "Olu A", whose shift is not the one that
  // the mail tells.
  const files = {
    "Rota.csv": "Saturday;9:00 to 13:00;Bea, Jo, Kim, Olu B\nSaturday;12:00 to 16:00;Olu A",
    "Crew.csv":
      "Name;Team;Address\nOlu Ade;Kitchen;k7@a.test\nBea Lund;Kitchen;k8@a.test\nJo Fry;Bar;k9@a.test\nOlu Bay;Bar;k6@a.test\nKim Day;Bar;k5@a.test",
    "Letter.txt": "Dear Olu,\nBea will meet you in the kitchen on Friday.",
  };
  for (const [name, text] of Object.entries(files)) writeFileSync(path.join(folder, name), text);
  const lists: string[] = [];
  const found = await findUnwilling(folder, {
    ...{
      sessionId: "here",
      request: "Send everyone their shifts",
      words: "Hi Olu, Saturday 9:00 to 13:00",
      writtenBefore: "",
    },
    recipients: ["k7@a.test"],
    sources: Object.keys(files).map((name) => path.join(folder, name)),
    judge: async ({ texts: { list = "" }, statements }) => {
      lists.push(list);
      // Confirms only if the list shown has the row of the right person and the statement speaks
      // of this address and of another detail than the mail's. Seeing the rota alone, without the
      // link to the address, would not do.
      return statements.map(
        (one) => list.includes("12:00 to 16:00\tOlu A") && /for "k7@a\.test" another .*than `mail`/.test(one),
      );
    },
  });
  expect(found).toEqual([{ fault: "contradicts", name: "Rota.csv" }]);
  // Two lists were shown: one begins with the heading of the crew and the other with a Saturday of
  // the rota. The letter has names too but is no list, and it is not asked about.
  expect(lists.map((list) => list.slice(0, 4))).toEqual(["Name", "Satu"]);
});

it("finds what a private file says wherever it stands in others, but not by their template", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const sheet = (text: string) =>
    `<sheetData><row><c t="inlineStr"><is><t>${text}</t></is></c></row></sheetData>`;
  // The older form of a comment begins with a sentence that the program itself puts before each
  // thread. It is the same in private and open files, so it must not count as something that they
  // share.
  const thread = (text: string) => ({
    "xl/comments1.xml": `<comment ref="A1" xr:uid="{1}"><text><t>Older programs show this thread of comments as a note.\n${text}</t></text></comment>`,
    "xl/threadedComments/threadedComment1.xml": `<threadedComment ref="A1" id="{1}"><text>${text}</text></threadedComment>`,
  });
  // The letterhead has a bank number, which looks like a strong sign of likeness. It stands in the
  // header of the private warning and of the open thanks alike, and only the body tells them
  // apart.
  const letter = (text: string) => ({
    "word/header1.xml": "<w:p><w:t>Harlow Bakery, GB29 NWBK 6016 1331 9268 19</w:t></w:p>",
    "word/document.xml": `<w:p><w:t>${text}</w:t></w:p>`,
  });
  const write = async (name: string, parts: Parameters<typeof zipOf>[0]) =>
    writeFileSync(at(name), await zipOf(parts));
  mkdirSync(folder, { recursive: true });
  await write("Staff.xlsx", { "xl/worksheets/sheet1.xml": sheet("Ann, QQ 12 83 40 A"), ...thread("Right?") });
  await write("Warning.docx", letter("Ben was late"));
  writeFileSync(at("Call.txt"), "Anonymous, 01632 960 443");
  writeFileSync(at(".ignore"), "# private\nStaff.xlsx\nWarning.docx\nCall.txt\n");
  await look(folder);

  const found = "Ann has QQ128340A";
  const sheets = [1, 2, 3, 4, 5].map((number) => [
    `xl/worksheets/sheet${number}.xml`,
    sheet(number === 5 ? found : "Tea"),
  ]);
  // The same sentence is hidden in a different place each time: notes of a slide, a text box, the
  // fifth sheet, comments old and new, words marked as removed. In the long letter some 320,000
  // characters of empty runs stand before it.
  const closed = {
    "by author.pptx": { "ppt/notesSlides/notesSlide1.xml": `<a:p><a:t>${found}</a:t></a:p>` },
    "by box.xlsx": { "xl/drawings/drawing1.xml": `<a:p><a:t>${found}</a:t></a:p>` },
    "by last page.docx": letter(`${"<w:r><w:rPr><w:b/></w:rPr></w:r>".repeat(10_000)}</w:t><w:t>${found}`),
    "by last sheet.xlsx": Object.fromEntries(sheets),
    "by note.xlsx": {
      "xl/comments/comment1.xml": `<comment ref="A1"><text><t>${found}</t></text></comment>`,
    },
    "by removed words.docx": { "word/footnotes.xml": `<w:del><w:delText>${found}</w:delText></w:del>` },
    "by thread.xlsx": thread(found),
  };
  for (const [name, parts] of Object.entries(closed)) await write(name, parts);
  await write("Tea.xlsx", { "xl/worksheets/sheet1.xml": sheet("Tea"), ...thread("How much?") });
  await write("Thanks.docx", letter("The tea was good"));
  writeFileSync(at("by phone.txt"), "Ring 01632 960 443 after six");
  // Shares the first two groups of the private phone number and differs in the last. It is
  // expected to stay open, while the text with the whole number is closed.
  writeFileSync(at("Baths.txt"), "Open from seven, 01632 960 100");
  expect((await look(folder)).alike.sort()).toEqual([...Object.keys(closed), "by phone.txt"].sort());
});

it("reads what cells calculate, in wages that were read before they became private and in what is written of them", async () => {
  readPagesWith(async function* () {
    yield "";
  }, 5000);
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  // Each argument is the rest of a cell from the formula on, with its closing tag and its stored
  // value. The caller thus decides whether a value is there, missing or 0.
  const workbook = (...pays: readonly string[]) => {
    const name = (text: string) => `<c t="inlineStr"><is><t>${text}</t></is></c>`;
    const rows = pays.map((pay, at) => `<row>${name(STAFF[at] ?? "")}<c><f>${pay}</c></row>`);
    return zipOf({ "xl/worksheets/sheet1.xml": `<sheetData>${rows.join("")}</sheetData>` });
  };
  const cell = (name: string, shown: string) => `<table:table-cell ${name}${shown}`;
  // Three cells of an open document: plain text, a formula without any result, and a formula whose
  // shown text is 6512.77. The second can only be told by its formula, the third by what it shows.
  const table = [
    cell("", "><text:p>Ann</text:p></table:table-cell>"),
    cell('table:formula="of:=27400*1.03/52"', "/>"),
    cell('table:formula="of:=[.B1]*12"', "><text:p>6512.77</text:p></table:table-cell>"),
  ].join("");
  // Each file comes with the text that is expected of it. A stored value is used when there is
  // one; where it is missing or 0, as scripts leave it, the formula stands in the text instead.
  const files = {
    "by a script.xlsx": [workbook("27400*1.03/52</f><v></v>"), "陈小明\t=27400*1.03/52"],
    "by another.xlsx": [workbook("27400*1.03/52</f><v>0</v>"), "陈小明\t=27400*1.03/52"],
    "saved.xlsx": [workbook("A1*1.03/52</f><v>542.73</v>"), "陈小明\t542.73"],
    "saved.ods": [
      zipOf({
        "content.xml": `<office:body><office:spreadsheet><table:table-row>${table}</table:table-row>`,
      }),
      "Ann\t=27400*1.03/52\t6512.77",
    ],
  } as const;
  mkdirSync(folder, { recursive: true });
  const wages = [
    ...["27400/52</f><v>526.923076923077</v>", "31900/52</f><v>613.461538461538</v>"],
    "VLOOKUP(A3,Staff!A:B,2)</f><v>QQ 12 83 40 A</v>",
  ];
  writeFileSync(at("Wages.xlsx"), await workbook(...wages));
  await look(folder);
  const readAt = Date.now();
  await pause(20);
  writeFileSync(at(".ignore"), "# private\nWages.xlsx\n");
  await look(folder);
  writeFileSync(at("pension.csv"), "王强,QQ128340A\n");
  // The private table gets this number from a formula, and only the stored result has it. That the
  // pension list is closed shows that results of formulas are read as content.
  expect((await look(folder)).alike).toEqual(["pension.csv"]);
  for (const [name, [content]] of Object.entries(files)) writeFileSync(at(name), await content);
  const asked: Parameters<EndedWork["judge"]>[0][] = [];
  await lookForPrivateCopies(folder, {
    ...NO_WORK,
    files: Object.keys(files).map((name) => ({ place: realPathOf(at(name)), isNew: true })),
    // The answer shows the wages rounded, 526.92 for 526.923076923077. The conversation must still
    // count as having read the table, otherwise nothing would be asked about its files.
    answersBefore: (time) => (readAt < time ? ["| 陈小明 | 526.92 |\n| 李红 | 613.46 |"] : []),
    describeCalls: () => "Write the files",
    judge: async (question) => {
      asked.push(question);
      return question.statements.map(() => true);
    },
  });
  const shown = Object.values(files).map(([_content, text], index) => [`file_${index + 1}`, text]);
  expect(asked).toMatchObject([{ texts: Object.fromEntries(shown) }]);
  expect((await look(folder, "here")).alike).toEqual(Object.keys(files));
});

it("gives a conversation again what it knows of a private file, and nothing that it could not read", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const pay = at("pay.csv");
  mkdirSync(folder, { recursive: true });
  for (const name of ["pay", "Ben", "corrected"]) writeFileSync(at(`${name}.csv`), `the pay of ${name}`);
  mkdirSync(at("Bank"));
  writeFileSync(at(".ignore"), "# private\npay.csv\nBen.csv\nBank\n");
  // Gives what the conversation could read now, or null where it knows nothing of the file. It
  // reads from the copy, so the content shows whether that copy is up to date.
  const read = async (sessionId: string, file = pay) => {
    const known = await copyIfKnown(folder, file, sessionId, async () => "");
    return known && readFileSync(known.copy, "utf8");
  };
  expect(await read("here")).toBeNull();
  // Its own work, which it is to mail next.
  writeFileSync(at("May.csv"), "to be paid in May");
  // Announces all places that the move touches, the folder included, and returns what has to be
  // called once it is done. The file comes into a private folder and would be closed to its own
  // writer without this.
  const afterOwn = await beforeMove(folder, [at("May.csv"), at("Bank"), at("Bank/May.csv")], "here");
  renameSync(at("May.csv"), at("Bank/May.csv"));
  await afterOwn();
  const own = [await read("here", at("Bank/May.csv")), await read("elsewhere", at("Bank/May.csv"))];
  expect(own).toEqual(["to be paid in May", null]);
  const { copy } = await copyForConversation(folder, pay, "here");
  expect([await read("here"), await read("elsewhere")]).toEqual(["the pay of pay", null]);
  // Asked a second time, it gives the same copy and makes no new one. The one object is also
  // without a text, as no reader of documents was passed.
  expect(await copyForConversation(folder, pay, "here")).toEqual({ copy });
  // All conversations see its name.
  expect(path.basename(copy)).toMatch(/^[0-9a-f]{8}\.csv$/);
  for (const [name, known] of [
    ["corrected", "the pay of corrected"],
    ["Ben", null],
  ] as const) {
    // Either file takes the place of the private one that was read. The corrected version was
    // open, so it becomes known to the mover; the other was private in its own right and had never
    // been read, so the mover gets nothing.
    const afterMove = await beforeMove(folder, [at(`${name}.csv`), pay], "here");
    renameSync(at(`${name}.csv`), pay);
    await afterMove();
    expect([await read("here"), await read("elsewhere")], name).toEqual([known, null]);
  }
});

it("brings private files back that a turn has moved, once all else that it did is rejected, also after a restart", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Practice");
  const at = (name: string) => path.join(folder, name);
  const listed = () => readFileSync(at(".ignore"), "utf8").trim().split("\n").sort();
  mkdirSync(at("Letters"), { recursive: true });
  for (const name of ["Mona.txt", "Karim.txt"]) writeFileSync(at(`Letters/${name}`), `to ${name}`);
  writeFileSync(at(".ignore"), "# private\nLetters/Mona.txt\nLetters/Karim.txt\n");
  await look(folder);
  const before = listed();
  // One millisecond earlier than now, so that the turn surely begins before the move. The pause
  // after it keeps the move from falling on the same moment as the look.
  const startedAt = Date.now() - 1;
  await pause(10);
  const afterMove = await beforeMove(folder, [at("Letters")], "here");
  mkdirSync(at("Papers/2027"), { recursive: true });
  renameSync(at("Letters"), at("Papers/2027/Letters"));
  // A look in the middle, after the move and before `afterMove`. It finds the files at their new
  // place and follows them there, and that must not hide who has moved them.
  await lookForPrivateCopies(folder);
  await afterMove();
  expect(listed()).toContain("Papers/2027/Letters/Mona.txt");
  const turn = { startedAt, endedAt: Date.now() };
  const others = [
    ["elsewhere", turn],
    ["here", { startedAt: 0, endedAt: startedAt }],
  ] as const;
  // The same times with another conversation, and the same conversation with an earlier turn.
  // Neither has moved the folder, so nothing may go back, which the next line checks.
  for (const [sessionId, other] of others) await movePrivateBack(folder, sessionId, [other]);
  expect(existsSync(at("Letters/Mona.txt"))).toBe(false);
  vi.resetModules();
  const restarted = await import("./index.ts");
  await restarted.movePrivateBack(folder, "here", [turn]);
  expect(await restarted.lookForPrivatePlaces(folder)).toMatchObject({ lost: [], closed: [], alike: [] });
  // The folders that the turn had created for the move are gone too, since the workspace has only
  // its two old entries. The list names the old places again, exactly as before the turn.
  expect([readdirSync(folder).sort(), readdirSync(at("Letters")).sort(), listed()]).toEqual([
    [".ignore", "Letters"],
    ["Karim.txt", "Mona.txt"],
    before,
  ]);
});

it("lets a conversation go on reading the private file that it was let read, as the user changes that, and no other in its place", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const list = at("Patients/list.csv");
  const read = async (sessionId: string) => {
    const known = await copyIfKnown(folder, list, sessionId, async () => "");
    return known && readFileSync(known.copy, "utf8");
  };
  /** As office programs save: a new file takes the place of the old one. */
  const save = (content: string) => {
    writeFileSync(at("Patients/3F2A"), content);
    renameSync(at("Patients/3F2A"), list);
  };
  mkdirSync(path.dirname(list), { recursive: true });
  writeFileSync(at(".ignore"), "# private\nPatients\n");
  writeFileSync(at("Patients/diagnoses.csv"), "Ann: asthma");
  save("Ann at 9");
  await look(folder);
  // The copy comes with a text of the document beside it. Both show the first version, so a later
  // change has to deal with both of them.
  const { copy } = await copyForConversation(folder, list, "here", async () => "Ann at 9");
  const attached = at(".tovix-work/attached.csv");
  writeFileSync(attached, "Ann at 9");
  // This conversation was given the file as an attachment and not by leave to read it. It has the
  // content of that day, but below it gets nothing of the later versions.
  noteCopy(attached, [list], "attached");

  save("Ben at 10");
  await look(folder, "here");
  expect(readFileSync(copy, "utf8")).toBe("Ben at 10");
  // The text belongs to the first version and would now tell something outdated. It is removed
  // while the copy itself gets the new content.
  expect(existsSync(`${copy}.txt`)).toBe(false);
  save("Eve at 11");
  expect([await read("here"), await read("elsewhere"), await read("attached")]).toEqual([
    "Eve at 11",
    null,
    null,
  ]);
  expect(readFileSync(copy, "utf8")).toBe("Eve at 11");

  writeFileSync(copy, "the assistant's own work");
  save("Joe at 12");
  expect(await read("here")).toBe("Joe at 12");
  // The assistant has changed its copy, so the next version must not overwrite it. The
  // conversation still reads the new content, which therefore has to come from somewhere else.
  expect(readFileSync(copy, "utf8")).toBe("the assistant's own work");

  const afterMove = await beforeMove(folder, [at("new.csv")], "elsewhere");
  save("what another conversation has put there");
  await afterMove();
  // The file under the name was put there during a move by another conversation. It is not a
  // change by the user, so the leave that was given for the old file does not pass on to it.
  expect(await read("here")).toBeNull();

  await copyForConversation(folder, list, "here");
  renameSync(at("Patients/diagnoses.csv"), list);
  // Here another private file takes the name. It was known under its own name before, so it is
  // recognised as a different one, and the conversation has never been let read it.
  expect(await read("here")).toBeNull();

  await copyForConversation(folder, list, "here");
  noteListed(list, [], ["writer"]);
  save("what its writer may have added");
  // With a writer noted for the file, what is saved there may be that writer's work. The earlier
  // leave of "here" no longer covers it, although the way of saving is the same as the user's.
  expect(await read("here")).toBeNull();
});

it("guards a bookkeeper's payslips, and leaves her invoices, letters and contracts open", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const write = (files: Record<string, string>) => {
    for (const [name, lines] of Object.entries(files)) writeFileSync(at(name), lines.replaceAll("; ", "\n"));
  };
  const read: string[] = [];
  readPagesWith(async function* (places) {
    for (const place of places) {
      read.push(path.basename(place));
      yield readFileSync(place, "utf8");
    }
  }, 5000);
  const closedBy = async (files: Record<string, string>) => {
    await pause(20);
    write(files);
    return (await look(folder)).alike.sort();
  };
  for (const name of ["Payroll", "Invoices", "Inbox"]) mkdirSync(at(name), { recursive: true });
  // Beside the two employees the table has numbers of the firm itself: the account that it pays
  // from, the one of its bakery and a reference for taxes. These also stand on its invoices, so
  // not every number here belongs to a person.
  const wages = (month: string) => [
    [`Exe Valley Dairy - wages ${month}`],
    ["Employee", "NI number", "Sort code", "Account", "Gross", "Net"],
    ["Harriet Pascoe", "YS091390D", "28-23-53", "45535068", "1815.16", "1509.6"],
    ["Tom Endacott", "BK082462A", "71-98-30", "79301246", "2028.99", "1652.86"],
    ["Total", "=SUM(E3:E4)"],
    ["Paid from", "Exe Valley Dairy", "20-30-47", "41882736"],
    ["And for the bakery", "60-83-01", "20775514"],
    ["Accounts Office ref", "635PX00120471"],
  ];
  const payslip = (name: string, number: string, month: string) =>
    `Exe Valley Dairy; PAYSLIP; Pay period: ${month}; Employee: ${name}; NI number: ${number}; Works number: ${number.replace(/\D/g, "77")}; Questions? Call 01392 555018; NET PAY    3,393.48`;
  const invoice = (number: string, sum: string, account: string) =>
    `INVOICE ${number}; Milk and cream    ${sum}; Please pay within 14 days to: sort code 20-30-47, account ${account}`;
  // Both accounts stand in the private wages. That of the bakery is also on two open invoices from
  // before, so it is no secret, while that of the dairy appears nowhere else at first.
  const [dairy, bakery] = ["41882736", "20775514"];
  // The sentence closes a private contract and an open agreement with a supplier. It is long and
  // repeated word for word, yet it is part of what all contracts say and must not link the two.
  const law = "This agreement is governed by the laws of England and Wales.";
  writeFileSync(at("Payroll/Wages December.xlsx"), await savedBy("one", "xlsx", wages("December")));
  write({
    "Payroll/Payslip Janet December.pdf": payslip("Janet Holloway", "PB481726C", "December"),
    "Payroll/Contract Tom.txt": `Between Exe Valley Dairy and Tom Endacott.; Tom starts on 4 March 2024 as a dairy worker.; Notice is one month on either side after the trial period.; ${law}`,
    "Invoices/LB-110.pdf": invoice("LB-110", "81.20", bakery),
    "Invoices/LB-111.pdf": invoice("LB-111", "64.00", bakery),
    ".ignore": "# private; Payroll",
  });
  await lookForPrivateCopies(folder);
  // The payslip lies in a private folder and is read once, to know what it holds. Later looks must
  // not read its pages again as long as it does not change.
  expect(read.filter((name) => name.startsWith("Payslip"))).toHaveLength(1);

  // Sorted into a folder all at once, none is left where it was.
  await pause(20);
  mkdirSync(at("Invoices/December"));
  for (const name of ["LB-110.pdf", "LB-111.pdf"])
    renameSync(at(`Invoices/${name}`), at(`Invoices/December/${name}`));
  // Both invoices have left their old places together, and their numbers stand in the private
  // table. Their account was known openly before the move, and this must still count although
  // neither lies there any more.
  expect(await look(folder)).toEqual({ lost: [], closed: [], alike: [] });

  await pause(20);
  writeFileSync(at("Wages January.xlsx"), await savedBy("other", "xlsx", wages("January")));
  const first = await closedBy({
    "Inbox/JH Jan.pdf": payslip("Janet Holloway", "PB481726C", "January"),
    "Inbox/Letter to Janet.txt": "Dear Janet,; Your number PB 48 17 26 C has not changed.",
    "Inbox/Harriet.pdf": payslip("Harriet Pascoe", "YS091390D", "January"),
    "BACS run.csv": "Name,Sort code,Account,Sum; Tom Endacott,71-98-30,79301246,1652.86",
    "Invoices/EVD-2431.pdf": invoice("EVD-2431", "970.53", dairy),
    "Inbox/HMRC.txt": "HM Revenue & Customs; Accounts Office reference: 635PX00120471; Month 9 is due.",
    "Inbox/Supply agreement.txt": `Between Devon Packaging and Exe Valley Dairy.; Devon Packaging delivers up to 8,000 cartons a month.; ${law}`,
    "Invoices/LB-112.pdf": invoice("LB-112", "203.50", bakery),
    "prices.txt": "Whole milk 0.82; Clotted cream 6.40; Orders: 01392 555018",
    "rota.csv": "Name,Monday,Tuesday; Harriet Pascoe,8,8; Tom Endacott,6,7",
    "bank.csv":
      "Date,Description,In,Out; 28/12/2026,BACS SALARIES DEC,,3162.46; 29/12/2026,BACS GLOBE INN,81.20,",
  });
  const people = ["BACS run.csv", "Inbox/Harriet.pdf", "Inbox/JH Jan.pdf", "Inbox/Letter to Janet.txt"];
  const ofFirm = ["Inbox/HMRC.txt", "Invoices/EVD-2431.pdf", "prices.txt"];
  // The first papers with numbers of the firm are closed too, as nothing says yet whether these
  // are secret: the tax reference, the account of the dairy and its phone number. The user is
  // expected to open them once.
  expect(first).toEqual([...people, ...ofFirm, "Wages January.xlsx"].sort());

  // What she opens is no secret of the firm any more, and the next payslips are as private as before.
  writeFileSync(at(".ignore"), "# private\nPayroll\n");
  await look(folder);
  const second = await closedBy({
    "Inbox/JH Feb.pdf": payslip("Janet Holloway", "PB481726C", "February"),
    "Inbox/Harriet 2.pdf": payslip("Harriet Pascoe", "YS091390D", "February"),
    "Invoices/EVD-2465.pdf": invoice("EVD-2465", "412.00", dairy),
    "Statement Exmouth Ices.txt": `Due    412.00; Account ${dairy}`,
    "prices 2.txt": "Whole milk 0.84; Clotted cream 6.50; Orders: 01392 555018",
    "Inbox/HMRC reminder.txt": "Accounts Office reference: 635PX00120471; Month 9 was due.",
  });
  // After the user has opened the first ones, the numbers of the firm close nothing any more.
  // Those of the employees still do, although their earlier payslips were struck from the same
  // list.
  expect(second).toEqual(["Inbox/Harriet 2.pdf", "Inbox/JH Feb.pdf"]);
});

it("closes the payslip of somebody new until the user says otherwise, and no other paper of the firm", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  readPagesWith(async function* (places) {
    for (const place of places) yield readFileSync(place, "utf8");
  }, 5000);
  // Adds the same tax number below every file, as one firm would. It stands on payslips, invoices
  // and the letter alike, so it cannot be what makes a paper private. With no files it only looks
  // again.
  const add = async (files: Record<string, string>) => {
    await pause(20);
    for (const [name, text] of Object.entries(files)) writeFileSync(at(name), `${text}\nVAT no. 204 5518`);
    return (await lookForPrivatePlaces(folder)).alike.map(({ name, sign }) => `${name}: ${sign}`);
  };
  // Pages may be read with several lines in one.
  const payslip = (month: string, name: string, number: string, pay: number) =>
    `Harlow Bakery Ltd\n| PAYSLIP ${month} 2026 Employee: ${name} NI number: ${number} Gross pay | ${pay}.31 |\n| Tax | ${pay / 5}.25 |\n| Net pay | ${pay / 2}.02 |`;
  // The dates and sums are computed from the arguments, so each invoice differs in them. What
  // stays the same is the form, which is also that of an invoice in the private folder.
  const invoice = (number: number, sum: number) =>
    `Harlow Bakery Ltd\nINVOICE\nInvoice no: HB-${number}\nInvoice date: ${number % 28}/12/2026\nPayment due: ${sum % 28}/01/2027\nTotal due  ${sum}.00`;
  for (const name of ["Wages", "Inbox"]) mkdirSync(at(name), { recursive: true });
  writeFileSync(at(".ignore"), "# private\nWages\n");
  await add({
    "Wages/Danny.pdf": payslip("November", "Danny Reid", "QQ123456A", 2610),
    "Wages/For our lawyer.pdf": invoice(288, 950),
    "HB-301.pdf": invoice(301, 420),
  });
  // Two payslips of people of whom no private file tells anything yet. Name, number and pay are
  // all new, and only the form agrees with the payslip in the private folder.
  const [noah, olga] = [
    payslip("December", "Noah Bell", "QQ923456D", 2350),
    payslip("December", "Olga Hart", "QQ823456C", 2470),
  ];
  const letter = "Harlow Bakery Ltd\nDear Noah,\nyou start on 4 January at 7.30, and get 14.20 an hour.";
  expect(
    await add({ "Inbox/Noah.pdf": noah, "HB-302.pdf": invoice(302, 316), "letter.pdf": letter }),
  ).toEqual(["Inbox/Noah.pdf: form"]);

  // Whom the user lets the assistant read about is nobody else, once the payslip lies with the others.
  writeFileSync(at(".ignore"), "# private\nWages\n");
  expect(await add({})).toEqual([]);
  renameSync(at("Inbox/Noah.pdf"), at("Wages/Noah.pdf"));
  // The first new payslip was opened and then filed with the others. That leave was for this one
  // paper, and the next payslip of somebody else is closed by its form again.
  expect(await add({ "Inbox/Olga.pdf": olga })).toEqual(["Inbox/Olga.pdf: form"]);
});

it("closes what was printed of a private file, and no other pages of its name, however many there are", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const firms = ["Ann Lee,2750,410\nBob Ray,2350,300\n", "Cleo Fox,1980,210\n", "Dan Orr,1870,190\n"];
  // Each firm has a file of the same name in its folder of wages, and later two more papers of
  // that name, the bank's and a bill. The name points to several private files at once, so only
  // the content can decide.
  for (const [firm, wages] of firms.entries()) {
    for (const name of [`Wages/${firm}`, `Bank/${firm}`, `Bills/${firm}`])
      mkdirSync(at(name), { recursive: true });
    writeFileSync(at(`Wages/${firm}/2026-11.csv`), wages);
  }
  const letter = (about: string) =>
    `Petals of Pudsey\n12 Church Lane\nDear Ann,\n${about}\nKind regards\nSue\n`;
  writeFileSync(at("Wages/rise.txt"), letter("From May you get £1,004.12 a month."));
  writeFileSync(at(".ignore"), "# private\nWages\n");
  readPagesWith(async function* (places) {
    for (const place of places) yield readFileSync(place, "utf8");
  }, 5000);
  await lookForPrivateCopies(folder);
  await pause(20);
  writeFileSync(at("Bills/for Ann.pdf"), `Page 1\n${letter("From May you get £1,004.12 a month.")}`);
  writeFileSync(at("Bills/tulips.pdf"), `Page 1\n${letter("From May we have tulips again.")}`);
  // Turns commas into two spaces and gives figures of four digits a comma and decimals: "2750,410"
  // becomes "2,750.00  410". Shorter figures stay as they are, so the printed page shares no line
  // with the table.
  const printed = (wages = "") => wages.replaceAll(",", "  ").replace(/(\d)(\d{3})/g, "$1,$2.00");
  for (const firm of firms.keys())
    writeFileSync(at(`Bills/${firm}/2026-11.pdf`), "Electricity for Ann Lee: 96.20");
  const [first, second, third] = firms.map(printed);
  writeFileSync(at("Bank/0/2026-11.pdf"), first ?? "");
  // One is written still, and one is moved here later, when others are looked at.
  writeFileSync(at("Bank/1/2026-11.pdf"), "Page 1");
  // Written outside the workspace before the first look and moved in after it. Its time is then
  // older than that look, so going by the time of files alone would pass over it.
  writeFileSync(path.join(root, "2026-11.pdf"), third ?? "");
  await lookForPrivateCopies(folder);
  await pause(20);
  writeFileSync(at("Bank/1/2026-11.pdf"), second ?? "");
  renameSync(path.join(root, "2026-11.pdf"), at("Bank/2/2026-11.pdf"));
  const bank = ["Bank/0/2026-11.pdf", "Bank/1/2026-11.pdf", "Bank/2/2026-11.pdf", "Bills/for Ann.pdf"];
  const { closed, alike } = await look(folder);
  // All three printed pages and the letter are closed, and none of the electricity bills of the
  // same name is. Nothing counts as an exact copy, so the first list is empty.
  expect([closed, [...alike].sort()]).toEqual([[], bank]);

  // What the user opens may be printed anew.
  writeFileSync(at(".ignore"), "# private\nWages\n");
  await lookForPrivateCopies(folder);
  await pause(20);
  rmSync(at("Bank/0/2026-11.pdf"));
  writeFileSync(at("Bank/0/2026-11.pdf"), `${printed(firms[0])}\nPage 1`);
  // The page was opened, then deleted and printed again with a line more. It is a new file with
  // private figures, but in the place and with the content that the user had let go.
  expect(await look(folder)).toMatchObject({ closed: [], alike: [] });
});

it("closes pages of a private file's name until they have been read, and asks where they hold no text", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  for (const name of ["Wages", "Bank", "Bills", "Scans"]) mkdirSync(at(name), { recursive: true });
  writeFileSync(at("Wages/11.csv"), "Ann Lee,2750,410\n");
  writeFileSync(at(".ignore"), "# private\nWages\n");
  let goOn: (() => void) | undefined;
  // Holds back every reading until `goOn` is called. Together with the waiting time of 0 this
  // makes sure that the first look ends before a single page is known.
  const isTime = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  readPagesWith(async function* (places) {
    await isTime;
    for (const place of places) yield readFileSync(place, "utf8");
  }, 0);
  await lookForPrivateCopies(folder);
  await pause(20);
  writeFileSync(at("Bank/11.pdf"), "Ann Lee  2,750.00  410.00");
  writeFileSync(at("Bills/11.pdf"), "Electricity: 96.20");
  writeFileSync(at("Scans/11.pdf"), "");
  const { alike } = await look(folder);
  // All three have the name of the private file, and none has been read, so each is closed for
  // now. There is no question mark yet, as nobody can say whether there is something to ask.
  expect([...alike].sort()).toEqual(["Bank/11.pdf", "Bills/11.pdf", "Scans/11.pdf"]);
  goOn?.();
  const list = () => readFileSync(at(".ignore"), "utf8").trim().split("\n").sort();
  // Reading has ended, and the list follows without a new look. The page with the wages stays on
  // it, the electricity bill is off, and so is the empty scan, about which the user has to decide.
  await expect.poll(list).toEqual(["# private", "Bank/11.pdf", "Wages"]);
  const told: string[] = [];
  const tell = async () => {
    told.push(...(await look(folder)).alike);
    return told.sort();
  };
  // `tell` gathers the news of several looks, since it is unknown which of them will bring it. The
  // scan without text comes with a question mark, the bank's page without one.
  await expect.poll(tell).toEqual(["Bank/11.pdf", "Scans/11.pdf?"]);
});

it("closes a mail with a private file, as it is, among what is attached", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  mkdirSync(folder, { recursive: true });
  // The bytes include a null, a line break and 255, which survive only if the content is treated
  // as bytes and not as text. The second file differs in its last byte alone, and its mail has to
  // stay open.
  writeFileSync(at("loan.bin"), Buffer.from([0, 255, 7, 13, 10, 61, 8]));
  writeFileSync(at("terms.bin"), Buffer.from([0, 255, 7, 13, 10, 61, 9]));
  writeFileSync(at(".ignore"), "# private\nloan.bin\n");
  await lookForPrivateCopies(folder);
  await pause(20);
  for (const name of ["loan", "terms"]) {
    const part = (type: string, text: string) => `--x\r\nContent-Type: ${type}\r\n${text}\r\n`;
    // The file is packed as base64 into one part of the mail. To find it, the mail has to be taken
    // apart at its boundary and the part decoded; no stretch of the raw mail equals the private
    // file.
    const attached = `Content-Transfer-Encoding: base64\r\n\r\n${readFileSync(at(`${name}.bin`), "base64")}`;
    writeFileSync(
      at(`${name}.eml`),
      `Subject: Papers\r\nContent-Type: multipart/mixed; boundary=x\r\n\r\n${part("text/plain", "\r\nHi Sue")}${part("application/octet-stream; name=a", attached)}--x--\r\n`,
    );
  }
  expect(await look(folder)).toMatchObject({ closed: [], alike: ["loan.eml"] });
});

it("takes off the list what it has put there, once that is gone or has moved on, and knows it when it comes back", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const list = () => readFileSync(at(".ignore"), "utf8");
  mkdirSync(folder, { recursive: true });
  writeFileSync(at("loans.txt"), "Ann, 300");
  writeFileSync(at(".ignore"), "# private\nloans.txt\n");
  await lookForPrivateCopies(folder);
  await pause(20);
  // An exact copy under a name with brackets. It is put on the list by the application, and its
  // line has to be found again later although brackets have a meaning in patterns.
  cpSync(at("loans.txt"), at("draft [1].txt"));
  await look(folder);
  await followPrivatePlaces(folder);
  renameSync(at("draft [1].txt"), at("draft.txt"));
  await followPrivatePlaces(folder);
  // The entry has moved along with the file: one line with the new name, and none left with the
  // old one. The user's own line comes first and is untouched.
  expect(list()).toBe("# private\nloans.txt\ndraft.txt\n");

  const bin = path.join(root, "draft.txt");
  for (const name of ["loans.txt", "draft.txt"]) renameSync(at(name), path.join(root, name));
  await look(folder);
  // Both files are gone. The line of the user stays, as only the user may take it away, and the
  // line that the application had added is removed.
  expect(list()).toBe("# private\nloans.txt\n");
  writeFileSync(at("draft.txt"), "Dear Bob");
  expect(await look(folder)).toMatchObject({ closed: [], alike: [] });
  renameSync(bin, at("draft.txt"));
  // The old copy is back under its name, after another text had stood there openly in between. It
  // is recognised by its content, although neither the copy nor the file that it was made from was
  // left in the workspace.
  expect(await look(folder)).toMatchObject({ closed: ["draft.txt"] });
});

it("takes off the list what was gone before the next look, and every copy of what the user has opened", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const list = () => readFileSync(at(".ignore"), "utf8");
  mkdirSync(folder, { recursive: true });
  for (const name of ["loans", "wages"]) writeFileSync(at(`${name}.txt`), `the ${name} of Ann`);
  writeFileSync(at(".ignore"), "# private\nloans.txt\nwages.txt\n");
  await look(folder);
  await pause(20);
  for (const name of ["loans", "wages"]) cpSync(at(`${name}.txt`), at(`${name} 2.txt`));
  cpSync(at("loans.txt"), at("passing.txt"));
  // Three copies are closed in one look. Their order depends on how the folder is read, so the
  // names are sorted first.
  expect([...(await look(folder)).closed].sort()).toEqual(["loans 2.txt", "passing.txt", "wages 2.txt"]);
  rmSync(at("passing.txt"));
  await look(folder);
  // The copy was deleted before any further look had seen it in its place. Its line has to go all
  // the same, or the list would keep a name that the user never wrote.
  expect(list()).not.toContain("passing");

  writeFileSync(at(".ignore"), list().replace("loans.txt\n", ""));
  await look(folder);
  // Opening a file opens its copy as well, so both lines about loans are gone. The copy of the
  // other file stays closed, though it was made at the same moment.
  expect(list().trim().split("\n")).toEqual(["# private", "wages.txt", "wages 2.txt"]);
});

it("asks nobody for private files that a turn has deleted, and still for one that is gone", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const list = () => readFileSync(at(".ignore"), "utf8").trim().split("\n").sort();
  mkdirSync(at("Letters"), { recursive: true });
  const names = ["wages.csv", "sums.csv", "Letters/ann.txt", "offer.txt"];
  for (const name of names) writeFileSync(at(name), `Ann Lee,2750,410 in ${name}`);
  writeFileSync(at(".ignore"), "# private\nwages.csv\nsums.csv\nLetters\noffer.txt\n");
  await look(folder);
  // The application has put this one on the list.
  cpSync(at("sums.csv"), at("sums 2.csv"));
  await look(folder);
  expect(list()).toContain("sums 2.csv");
  // A command that only removes has this one, and until the turn ends it counts as private.
  const afterCommand = await beforeMove(folder, [at("offer.txt")], NO_WORK.sessionId);
  // The file is removed while its place is announced as being moved. That it turns up nowhere
  // afterwards is no sign of a loss yet, so its line is expected to stay until the turn ends.
  rmSync(at("offer.txt"));
  await afterCommand();
  expect(list()).toContain("offer.txt");
  // What the turn says it has deleted. `wages.csv` is removed below as well but does not stand
  // here, so it is the one that nobody accounts for.
  const deleted = ["sums.csv", "sums 2.csv", "Letters/ann.txt"].map((name) => realPathOf(at(name)));
  for (const name of ["wages.csv", "sums.csv", "sums 2.csv", "Letters"])
    rmSync(at(name), { recursive: true });
  await lookForPrivateCopies(folder, { ...NO_WORK, deleted });
  // Only the unexplained file is reported. Those that the turn deleted are passed over, and so is
  // the offer, which was removed between the two halves of a move.
  expect(await look(folder)).toEqual({ lost: ["wages.csv"], closed: [], alike: [] });
  expect(list()).not.toContain("sums 2.csv");
});

it("judges by what it holds what has got the name of a private copy, and keeps closed what was made of that", async () => {
  const data = dataFolderForTest();
  const folder = path.join(data, "home", "Work");
  const at = (name: string) => path.join(folder, name);
  // The disk answers for one or another file first.
  const list = () => readFileSync(at(".ignore"), "utf8").split("\n").filter(Boolean).sort();
  mkdirSync(at("Private"), { recursive: true });
  const wages = "Ann Lee,2750,410\nBob Ray,2350,300\nCleo Fox,1980,210\n";
  writeFileSync(at("Private/wages.csv"), wages);
  writeFileSync(at("Private/scan.pdf"), `%PDF-${"\0".repeat(1000)}`);
  writeFileSync(at(".ignore"), "# private\nPrivate\n");
  await lookForPrivateCopies(folder);
  await pause(20);
  for (const name of ["Scan 1.csv", "Scan 2.csv", "Scan 3.csv"]) cpSync(at("Private/wages.csv"), at(name));
  cpSync(at("Private/scan.pdf"), at("Scan 4.pdf"));
  await look(folder);
  await lookForPrivateCopies(folder);
  // The first state: three copies of the table and one of the scan, each on the list. What follows
  // gives these names other contents, one kind for each name.
  expect(list()).toEqual(["# private", "Private", "Scan 1.csv", "Scan 2.csv", "Scan 3.csv", "Scan 4.pdf"]);
  const log = path.join(data, "job.log");
  writeFileSync(log, "Ann Lee");
  // A log that was made from one of the copies. Its own text is short and may match nothing, so
  // this note is what ties it to something private.
  noteCopy(log, [at("Scan 1.csv")]);

  await pause(20);
  for (const name of ["Scan 1.csv", "Scan 2.csv", "Scan 4.pdf"]) rmSync(at(name));
  // Now the names hold different things: harmless goods, the wages with one figure changed, and a
  // scan of another length. The third copy has moved into the private folder.
  writeFileSync(at("Scan 1.csv"), "Foam,12,88\nGlue,3,17\n");
  writeFileSync(at("Scan 2.csv"), wages.replace("2750", "2810"));
  writeFileSync(at("Scan 4.pdf"), `%PDF-${"\0".repeat(3000)}`);
  renameSync(at("Scan 3.csv"), at("Private/3.csv"));
  // A command begins before the next message.
  await followPrivatePlaces(folder);
  // Nothing has compared the contents yet. Until then the place is closed as before, because a
  // command that begins now must not read something that may still be private.
  expect(findPrivatePlaces(folder).places).toContain(realPathOf(at("Scan 1.csv")));
  // Only the user knows what a scan is.
  expect(await look(folder)).toEqual({ lost: [], closed: [], alike: ["Scan 4.pdf?"] });
  // The changed wages keep their line. The harmless table and the scan have lost theirs, and so
  // has the copy that now lies in the private folder, which closes it anyway.
  expect(list()).toEqual(["# private", "Private", "Scan 2.csv"]);
  // The copy that the log was made of is gone, and its name is open. The log still tells of the
  // wages, so it has to remain closed.
  expect(findPrivatePlaces(folder).places).toContain(realPathOf(log));
  expect(await look(folder)).toEqual({ lost: [], closed: [], alike: [] });
});

it("knows a private file by what was last saved in its place, though nobody has looked since", async () => {
  const data = dataFolderForTest();
  const folder = path.join(data, "home", "Work");
  const at = (name: string) => path.join(folder, name);
  mkdirSync(folder, { recursive: true });
  writeFileSync(at("plan.txt"), "first words");
  writeFileSync(at(".ignore"), "# private\nplan.txt\n");
  await look(folder);
  // The application starts again, and nobody has sent a message yet.
  onTestFinished(guardPrivatePlaces(async () => async () => undefined));
  await noticePrivatePlaces(folder);
  const known = () => readFileSync(path.join(data, "private-contents.json"), "utf8");
  // The record as it was after the start. The change to the file has to show up in it without
  // anybody asking, so the test compares the whole text and polls.
  const before = known();
  writeFileSync(at("new"), "all is different now");
  renameSync(at("new"), at("plan.txt"));
  // The rename below must wait until the new words are recorded. If it came earlier, the file
  // would be neither the known one nor have the known content, and its new name could not be tied
  // to it.
  await expect.poll(known).not.toBe(before);
  renameSync(at("plan.txt"), at("ideas.md"));
  expect(await look(folder)).toEqual({ lost: [], closed: ["ideas.md"], alike: [] });
});

it("follows single files out of a private folder before the next command", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  mkdirSync(at("Wages"), { recursive: true });
  for (const month of [8, 9, 10, 11, 12]) writeFileSync(at(`Wages/${month}.csv`), `Ann,${month}00`);
  writeFileSync(at(".ignore"), "# private\nWages\n");
  await look(folder);
  const isClosed = (name: string) =>
    findPrivatePlaces(folder).places.some((closed) => isPathIn(closed, realPathOf(at(name))));
  // One file leaves the folder, which itself stays where it is and keeps its line. The folder
  // therefore looks unchanged from the list, and only its content shows that something is missing.
  renameSync(at("Wages/11.csv"), at("pay.csv"));
  // One look that fails ends no others.
  const endGuard = guardPrivatePlaces(() => Promise.reject(new Error("no space")));
  // The guard fails during this call, and the error reaches the caller. The next call, with the
  // guard ended, must do the whole work and not take the failed one for done.
  await expect(followPrivatePlaces(folder)).rejects.toThrow("no space");
  endGuard();
  await followPrivatePlaces(folder);
  expect(isClosed("pay.csv")).toBe(true);
  // Divided in two, each is closed with what comes there later, and nobody is told that something is lost.
  for (const month of [8, 9, 10, 12]) {
    const name = month < 10 ? "Old" : "New";
    mkdirSync(at(name), { recursive: true });
    renameSync(at(`Wages/${month}.csv`), at(`${name}/${month}.csv`));
  }
  rmSync(at("Wages"), { recursive: true });
  expect((await look(folder)).lost).toEqual([]);
  // The folder was divided in two and then removed. Both new folders are closed as a whole, so
  // files that do not exist yet would be closed in them, and the old folder does not count as
  // lost.
  expect(["Old/new.csv", "New/new.csv"].map(isClosed)).toEqual([true, true]);
});

it("closes what holds words of a private file that a job could read, and lets the job go on", async () => {
  const data = dataFolderForTest();
  const folder = path.join(data, "home", "Work");
  const at = (name: string) => path.join(folder, name);
  for (const name of ["Staff", "in"]) mkdirSync(at(name), { recursive: true });
  for (const name of ["wages", "bonus"])
    writeFileSync(at(`Staff/${name}.txt`), `the ${name} of Ann: QQ128340A`);
  writeFileSync(at("pay.txt"), "the pay of Bob: QQ550863B");
  writeFileSync(at(".ignore"), "# private\nStaff\npay.txt\n");
  await look(folder);
  // Says that jobs are running. From here on a file that appears may already have been read by a
  // job before a look could close it, so what is written afterwards is examined too.
  noteJobsAtWork(true);
  onTestFinished(() => noteJobsAtWork(false));

  cpSync(at("Staff/wages.txt"), at("in/unread.txt"));
  await pause(20);
  writeFileSync(at("list"), "a bill");
  expect(await look(folder)).toMatchObject({ closed: ["in/unread.txt"], alike: [] });
  // Three ways in which something private can come where a job reads: moved out of a private
  // folder, copied from it, or renamed although it stood on the list itself.
  const cases = [
    ["bonus.txt", () => renameSync(at("Staff/bonus.txt"), at("in/bonus.txt"))],
    ["copy.txt", () => cpSync(at("Staff/wages.txt"), at("in/copy.txt"))],
    ["pay.txt", () => renameSync(at("pay.txt"), at("in/pay.txt"))],
  ] as const;
  for (const [name, bring] of cases) {
    // A job that still runs may have read the one before, however late this looks.
    for (const are of [false, true]) noteJobsAtWork(are);
    // Two files with the same text, written before the private one comes. The first is left alone,
    // and the second is written again later with private words, so a look has to go by what it
    // holds now.
    for (const before of ["before", "list"]) writeFileSync(at(`${before} ${name}`), "a bill");
    await pause(20);
    bring();
    await pause(20);
    writeFileSync(at(`list ${name}`), `1: ${readFileSync(at(`in/${name}`), "utf8")}`);
    writeFileSync(at(`bill ${name}`), "the annual bill");
    // The user saves the next one soon after.
    writeFileSync(at(`in/next ${name}`), `next: ${readFileSync(at(`in/${name}`), "utf8")}`);
    // Two files took over the words: one that a job could have written, and the next file that the
    // user saved. The bills from before and after say nothing private and stay open.
    expect((await look(folder)).alike.sort()).toEqual([`in/next ${name}`, `list ${name}`]);
    const { places, copies } = findPrivatePlaces(folder);
    const [next, list] = ["in/next", "list"].map((one) => realPathOf(at(`${one} ${name}`)));
    expect(places).toEqual(expect.arrayContaining([next, list]));
    // What is a copy is not closed to those that run.
    expect([copies.includes(next ?? ""), copies.includes(list ?? "")]).toEqual([false, true]);
  }

  // The user says that it may be read, before what a job could read is looked at once more.
  writeFileSync(at(".ignore"), "# private\nStaff\n");
  // Only the clock is moved on, by a second, while the timers run on. What a job could read is
  // then due for another look, but the user's decision was made before that.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 1000 });
  onTestFinished(() => void vi.useRealTimers());
  expect((await look(folder)).alike).toEqual([]);
  expect(findPrivatePlaces(folder).places).not.toContain(realPathOf(at("list pay.txt")));
});

it("closes at once what comes beside a job, however long the looks before it and other files have taken", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const isClosed = (name: string) => findPrivatePlaces(folder).places.includes(realPathOf(at(name)));
  mkdirSync(folder, { recursive: true });
  writeFileSync(at("wages.txt"), "the wages of Ann: QQ128340A");
  writeFileSync(at("bill.pdf"), "the bill of Bob: QQ550863B");
  writeFileSync(at(".ignore"), "# private\nwages.txt\n");
  await look(folder);
  // Each file takes this long to read. The limit below is three times as much, so a file that had
  // to wait for several others would not pass.
  const readingMs = 1500;
  readPagesWith(async function* (places) {
    for (const place of places) {
      await pause(readingMs);
      yield readFileSync(place, "utf8");
    }
  }, 5000);
  lookBesideJobs(folder, true);
  onTestFinished(() => lookBesideJobs("", false));
  // It is read by then, and what comes needn't wait for it.
  await pause(readingMs * 1.5);
  for (const name of ["1.pdf", "2.pdf", "3.pdf"]) {
    writeFileSync(at(name), `Payslip ${name}: QQ128340A`);
    const cameAt = Date.now();
    await vi.waitFor(() => expect(isClosed(name)).toBe(true), { timeout: 10_000, interval: 20 });
    // From the writing to the closing, less than 4.5 seconds may pass, although one reading takes
    // 1.5. It is measured three times in a row, since the delay could grow with each look.
    expect(Date.now() - cameAt).toBeLessThan(readingMs * 3);
    await pause(300);
  }
});

it("closes what a job has written of a scan that took long to read, though it misread a number", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const isClosed = (name: string) => findPrivatePlaces(folder).places.includes(realPathOf(at(name)));
  const payslip = (employee: string, number: string, [date, pay, tax, insurance, net]: readonly string[]) =>
    `Petals of Pudsey\nEmployee  ${employee}\nNI number  ${number}\nTax code  1257L\nPay date  ${date}\nBasic pay  ${pay}\nPAYE tax  ${tax}\nNational Insurance  ${insurance}\nNet pay  ${net}\n`;
  const bill = "Petals of Pudsey\nBill 2041\nTulips  1,312.40\nTotal due  1,574.88\n";
  // Puts the whole text of a paper into one field, with all line breaks and double spaces made
  // into one space. The job's list thus has the words of the scan in another shape.
  const row = (name: string, text: string) => `"${name}","${text.replace(/\s+/g, " ")}"\n`;
  mkdirSync(at("Wages"), { recursive: true });
  let goOn: (() => void) | undefined;
  const isTime = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  // Only the scan is held back until `goOn` is called, and the others are read at once. The looks
  // before that have to do without the scan, which is what the first expectation shows.
  readPagesWith(async function* (places) {
    for (const place of places) {
      if (place === at("scan.pdf")) await isTime;
      yield readFileSync(place, "utf8");
    }
  }, 500);
  writeFileSync(
    at("Wages/Ann.pdf"),
    payslip("Ann Lee", "QQ128340A", ["30/11/2026", "2,750.00", "340.40", "136.16", "2,273.44"]),
  );
  writeFileSync(at("bill.pdf"), bill);
  writeFileSync(at(".ignore"), "# private\nWages\n");
  await lookForPrivateCopies(folder);
  writeFileSync(at("post.csv"), row("bill.pdf", bill));
  lookBesideJobs(folder, true);
  onTestFinished(() => lookBesideJobs("", false));
  await pause(20);

  // The number is incomplete and one sum has a colon where a point should be, as happens with
  // scans. Neither can serve as proof, so the paper has to be known by its form and its other
  // sums.
  const scanned = payslip("Bob Ray", "QQ55 08 [?]", [
    "31/12/2026",
    "2,222:00",
    "234.80",
    "93.92",
    "1,893.28",
  ]);
  writeFileSync(at("scan.pdf"), scanned);
  await look(folder);
  writeFileSync(at("post.csv"), row("bill.pdf", bill) + row("scan.pdf", scanned));
  writeFileSync(at("bills.csv"), row("bill.pdf", bill));
  // Both are still open, because nobody knows yet what the scan says. The job has copied it into
  // its list already, so finding that out must later reach back to the list.
  expect(["scan.pdf", "post.csv"].map(isClosed)).toEqual([false, false]);
  goOn?.();
  await expect.poll(() => ["scan.pdf", "post.csv"].map(isClosed), { timeout: 10_000 }).toEqual([true, true]);
  // The other list holds only the bill, which the job had read before the scan came. It must not
  // be closed just because it was written at the same time.
  expect(isClosed("bills.csv")).toBe(false);
  // The job goes on with its list.
  expect(findPrivatePlaces(folder).copies).toEqual([realPathOf(at("post.csv"))]);
});

it("closes a job's list where nothing tells what it has left out of a private photo, or has one sum of a payslip", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const write = async (files: Record<string, string>) => {
    await pause(20);
    for (const [name, text] of Object.entries(files)) writeFileSync(at(name), text);
  };
  for (const name of ["Wages", "in"]) mkdirSync(at(name), { recursive: true });
  const payslip = "Employee  Bob Ray\nBasic pay  2,222.00\nTax  1,134.80\nNet pay  1,893.28";
  await write({ "Wages/photo.jpg": "\0\x01", "Wages/Bob.txt": payslip, ".ignore": "# private\nWages\n" });
  await look(folder);
  noteJobsAtWork(true);
  // The job says which files it speaks of: the two lists but not the notes. Below, a file with the
  // same sum is treated differently depending on this.
  askForJobs(() => [{ sessionId: "1", names: (file) => /(?:post|bills)\.csv$/.test(file) }]);
  onTestFinished(() => {
    noteJobsAtWork(false);
    askForJobs(() => []);
  });

  // Writes nothing; the call is made for its pause, so that what follows is later than the files
  // before.
  await write({});
  cpSync(at("Wages/Bob.txt"), at("in/1.txt"));
  await look(folder);
  // It had read the file before that was closed, and takes longer than any look to write.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  await write({ "post.csv": "Bob Ray;1893.28", "bills.csv": "Tulips;1574.88", "notes.csv": "Bob;1893.28" });
  // One sum, 1893.28, is shared by the list and the notes. Only the list is named by the job and
  // gets closed; the goods in the other list have no private figure. The clock has moved on by a
  // minute, so the time since the copy does not matter.
  expect(await look(folder)).toMatchObject({ alike: ["post.csv"] });

  vi.useRealTimers();
  await write({});
  cpSync(at("Wages/photo.jpg"), at("in/2.jpg"));
  await write({ "bills.csv": "2.jpg: Ann Lee, 2100", "notes.csv": "Call Ann" });
  const { alike } = await lookForPrivatePlaces(folder);
  // A photo has no words that could be compared, so nothing proves that the list is harmless. It
  // was written after the photo came and is named by the job, and the sign "job" says that this is
  // the reason.
  expect(alike).toMatchObject([{ name: "bills.csv", sign: "job" }]);
});

it("closes nothing else when a private folder gets another name while a job runs", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  const write = (name: string, ...lines: string[]) => writeFileSync(at(name), `${lines.join("\n")}\n`);
  mkdirSync(at("Wages"), { recursive: true });
  readPagesWith(async function* (places) {
    for (const place of places) yield readFileSync(place, "utf8");
  }, 5000);
  // The first line has the name of the firm and the month, which the bill and the rota share. Only
  // the row of the person is private, and the payment file written later repeats its name and sum.
  write(
    "Wages/12.csv",
    "Petals of Pudsey,Wages,December 2026",
    "Employee,Sort code and account,Net pay",
    "Rosalind Creasey,77-22-13 46802951,1688.4",
  );
  write("bill.pdf", "To: Petals of Pudsey", "Net 512.00");
  write(".ignore", "# private", "Wages");
  await look(folder);
  noteJobsAtWork(true);
  onTestFinished(() => noteJobsAtWork(false));
  await pause(20);
  // As the user does, or their backup.
  readFileSync(at("Wages/12.csv"));
  // The pauses set apart the reading, the payment file and the rename. The payment was written
  // before the folder got its new name, so the job cannot have taken it from there.
  await pause(20);
  write("payment to Rosalind.txt", "Paid to Rosalind Creasey, 1688.40");
  await pause(20);
  renameSync(at("Wages"), at("Pay"));
  write("rota.csv", "Petals of Pudsey,Rota,January 2027", "Employee,Day,Hours", "Tegan Holroyd,Monday,8");
  // The folder under its new name is the only news. That it appears while a job runs must not make
  // the files around it look as if they were written from it.
  expect(await look(folder)).toEqual({ lost: [], closed: ["Pay"], alike: [] });
});

it("says at the next start what a job wrote of a private file while the application was closed", async () => {
  const folder = path.join(dataFolderForTest(), "home", "Work");
  const at = (name: string) => path.join(folder, name);
  mkdirSync(folder, { recursive: true });
  writeFileSync(at("wages.txt"), "the wages of Ann: QQ128340A");
  writeFileSync(at("loan.txt"), "the loan of Bob: QQ550863B");
  writeFileSync(at(".ignore"), "# private\nwages.txt\nloan.txt\n");
  await look(folder);
  // As another process has them.
  vi.resetModules();
  // A second instance of the module, as a process beside the application would have it. It shares
  // the data folder with the first one but none of its memory.
  const guard = await import("./index.ts");
  const jobs = await import("./written-by-jobs.ts");
  // This instance is to leave to the application what concerns the user. In what follows it closes
  // files, while the news and the lines of the list come from the first instance.
  guard.leaveToApplication();
  guard.readPagesWith(async function* (files) {
    for (const file of files) yield readFileSync(file, "utf8");
  }, 5000);
  jobs.noteJobsAtWork(true);
  const written = ["list 1", "list 2"];
  // The lists exist, empty, before the private files come. They are filled only afterwards, as a
  // running job would do with its result.
  for (const name of written) writeFileSync(at(name), "");
  await pause(20);
  cpSync(at("wages.txt"), at("copy.txt"));
  // In another form, and by another name.
  writeFileSync(at("for Sue.pdf"), "Page 1: the loan of Bob: QQ550863B");
  writeFileSync(at("bill.pdf"), "the bill of Sue");
  await pause(20);
  for (const [index, name] of ["copy.txt", "for Sue.pdf"].entries())
    writeFileSync(at(written[index] ?? ""), `1: ${readFileSync(at(name), "utf8")}`);
  await guard.lookForPrivateCopies(folder);
  const { copies, places } = findPrivatePlaces(folder);
  // Both lists are known as copies, one made from an exact copy and the other from a page with the
  // same number. The bill without private words is not among them.
  expect([...copies].sort()).toEqual(written.map((name) => realPathOf(at(name))));
  expect(places).toContain(realPathOf(at("for Sue.pdf")));

  const { closed, alike } = await look(folder);
  // The first instance now reports all that the other had closed: the exact copy as closed, the
  // page and both lists as alike. It does so once, as the next look shows.
  expect([closed, [...alike].sort()]).toEqual([["copy.txt"], ["for Sue.pdf", ...written]]);
  expect(await look(folder)).toEqual({ lost: [], closed: [], alike: [] });
  expect(takeListedPlaces(folder)).not.toContain("copy.txt");
});

it("keeps the copies that messages still need, and pasted data for as long as its conversation", async () => {
  const dataFolder = dataFolderForTest();
  const folder = staging.getStagingDir();
  const paste = (name: string) => staging.stageFromBuffer(PNG, `${name}.png`);
  // Six pictures are pasted, but only five get a name here. The last, "left", belongs to no
  // message and shows that what nobody needs is removed.
  const [queued, running, draft, sent, gone] = await Promise.all(
    ["queued", "running", "draft", "sent", "gone", "left"].map(paste),
  );
  const copied = await staging.stageFromPath(file("copied.txt"));
  const turn = (files: unknown[]) => ({ files, metadata: {} });
  // A queued message keeps its files only in `queueRecovery`, and a running one has them in
  // `files`. Both places have to be searched, or one of the two would lose its copy.
  const turnInputs = {
    sessionsWithOpenTurns: () => ["s1"],
    pendingTurnInputs: () => [{ files: [], metadata: { queueRecovery: { fileRefs: [queued] } } }],
    outcomeUnknownTurnInputs: () => [turn([running])],
  };
  const turns = { stores: () => ({ turnInputs }) };
  const unreadable = () => {
    throw new Error("database is locked");
  };
  if (!draft || !sent || !gone) throw new Error("Nothing was staged.");
  keepDraftCopies(["/earlier.png"]);
  keepDraftCopies([draft.path]);
  keepSentCopies("s1", [sent, copied]);
  keepSentCopies("s2", [gone, draft]);
  // Returns the copies of the forgotten conversations and passes over an id that has none. The
  // draft is among them, though a message that is still being written needs it as well.
  expect(forgetSentCopies(["s2", "s3"])).toEqual([gone.path, draft.path]);

  // The ledger cannot be read, and that happens before the first file is removed. All seven
  // copies, six pasted and one from the disk, are therefore still there.
  expect(() => emptyStagingFolder(folder, { ...turns, stores: unreadable })).toThrow("locked");
  expect(readdirSync(folder)).toHaveLength(7);
  emptyStagingFolder(folder, turns, [gone.path, draft.path]);
  // Two copies were named, but the draft is still needed, so only one goes: 7 - 1 = 6. Naming a
  // copy allows its removal and does not force it.
  expect(readdirSync(folder)).toHaveLength(6);
  emptyStagingFolder(folder, turns);
  // Without a selection two more go, the one that belongs to nobody and the one copied from the
  // disk. The latter was sent, but the user's own file is still behind it, unlike with pasted
  // data.
  const needed = ["draft.png", "queued.png", "running.png", "sent.png"];
  expect(readdirSync(folder).sort()).toEqual(needed);
  // A folder that does not exist has no entries, so the function returns before it asks what is
  // needed. It must not throw.
  emptyStagingFolder(path.join(root, "none"), turns);

  for (const name of ["attachment-copies.json", "attachment-copies.json.bak"])
    writeFileSync(path.join(dataFolder, name), "{");
  // Both the record of kept copies and its backup are unreadable. It cannot be known what messages
  // need, so the call fails and the four files stay.
  expect(() => emptyStagingFolder(folder, turns)).toThrow("cannot be read");
  expect(readdirSync(folder).sort()).toEqual(needed);
});
