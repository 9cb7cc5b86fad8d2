/*
 * Checks which files count as the work of a finished turn, which ones its answer hands over, how
 * paths are found in text and which result blocks are shown. Most cases put real files on disk,
 * describe a turn by its answer, its tool calls and its file changes, and compare the outcome as
 * short strings. Dates decide many of them, so files are written either as new or as an hour old,
 * measured against one start time that the tests share.
 */
import { appendFileSync, mkdirSync, renameSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { cpuMsOf } from "../../../../shared/testing/cpu-time.ts";
import { folderForTest } from "../../../../shared/testing/folders.ts";
import { userHome } from "../../../config/index.ts";
import {
  buildTurnArtifacts,
  buildTurnResultBlocks,
  declaredBlocks,
  type FinishedTurn,
  filesHandedOver,
} from "./index.ts";
import { collectPathLikeStrings, resolveCandidatePath } from "./path-scan.ts";

let folder: string;
/**
 * Taken once on loading, before a test has written anything. A file of age 0 is therefore newer
 * than the start of the turn, and one of age HOUR is older.
 */
const startedAt = Date.now();

beforeEach(() => {
  // The blank is meant: whole paths that the cases put into an answer then hold one even where the
  // file's own name does not.
  folder = folderForTest("my artifacts-");
  vi.stubEnv("TOVIX_USER_DATA_DIR", path.join(folder, "data"));
  vi.stubEnv("TOVIX_HOME", folderForTest("home-"));
});

/**
 * Gives back the absolute path. A negative age puts the date into the future. The content is a
 * single byte, which is why the mail results further down state a size of 1.
 */
function write(name: string, ageMs = 0): string {
  const file = path.join(folder, name);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, "x");
  const time = new Date(Date.now() - ageMs);
  utimesSync(file, time, time);
  return file;
}

/**
 * Refuses each registration, so the cases rest on paths, sources and marks and not on what a
 * registration would add.
 */
const register = () => ({ ok: false, error: "NOT_FOUND" }) as const;
/**
 * The turn is spread last, so a case can replace the folder or the start. An entry reads like
 * "a.pdf file_change,tool_output moved": path, sources joined by commas, then the mark if there is
 * one.
 */
const found = (turn: FinishedTurn) =>
  buildTurnArtifacts({ workspacePath: folder, startedAt, ...turn }, register).map(
    ({ relativePath, source, isMoved }) => `${relativePath} ${source}${isMoved ? " moved" : ""}`,
  );

const HOUR = 3_600_000;

describe("the files of a turn", () => {
  it("are those that it wrote and those that it names and that are new, pictures first", () => {
    write("song.mp3");
    write("out/chart.png");
    write("out/报告.docx");
    write("old.pdf", HOUR);
    // The Chinese comma directly behind chart.png must end the path. Two named files are expected
    // to be missing: old.pdf is an hour older than the turn, and /etc/x.pdf lies outside the
    // folder.
    const assistantText = "See ./song.mp3, out/chart.png，and old.pdf or ./old.pdf; also /etc/x.pdf";
    expect(found({ assistantText, fileChanges: [{ filePath: "out/报告.docx" }] })).toEqual([
      "out/chart.png assistant_text",
      "song.mp3 assistant_text",
      "out/报告.docx file_change",
    ]);
  });

  it("do not include what it only read, nor guides, unless it wrote them", () => {
    const guide = write("guide.md");
    write("AGENTS.md");
    const reads = { name: "read", input: { filePath: guide }, result: `${guide}` };
    const assistantText = "From ./guide.md and ./AGENTS.md";
    expect(found({ assistantText, tools: [reads] })).toEqual([]);
    // The answer and the read call stay the same in both halves, so these writes alone make the
    // difference.
    const writes = ["guide.md", "AGENTS.md"].map((filePath) => ({ name: "write", input: { filePath } }));
    expect(found({ assistantText, tools: [reads, ...writes] })).toEqual([
      "guide.md tool_write,assistant_text",
      "AGENTS.md tool_write,assistant_text",
    ]);
  });

  it("do not include the draft of a skill, nor scratch files that the answer passes over", () => {
    const filePath = write("data/learned-skills-inbox/report/SKILL.md");
    // Registered before the variable is set, so it also runs when the expectation fails.
    // `beforeEach` sets the other two variables anew but would leave TMPDIR pointing at this
    // folder.
    onTestFinished(() => void vi.unstubAllEnvs());
    vi.stubEnv("TMPDIR", folder);
    const scratch = ["opencode/notes.md", "client/.tovix-work/page-1.png"].map((name) => write(name));
    const writes = [filePath, ...scratch].map((name) => ({ name: "write", input: { filePath: name } }));
    expect(found({ tools: writes })).toEqual([]);
  });

  it("do not include the pieces of a film, unless the answer names them", () => {
    const [clip, film] = ["clip.mp4", "film.mp4"].map((name) => write(`generated-assets/${name}`));
    const record = write("generated-assets/.film-cache/v-1.json");
    // This record names the clip and not the film, and that is what tells the piece from the
    // finished work. Both lie in the same folder and both are among the changes.
    writeFileSync(record, JSON.stringify({ path: clip }));
    const fileChanges = [clip, film].map((filePath) => ({ filePath }));
    expect(found({ fileChanges })).toEqual(["generated-assets/film.mp4 file_change"]);
    expect(found({ fileChanges, assistantText: `Stopped after ${clip}` })).toHaveLength(2);
  });

  it("do not include what a call failed to write", () => {
    // Each call writes the file, also for the status "failed", so it exists in all cases and the
    // status has to decide. A failed edit followed by one that worked gives a single entry.
    const call = (status: string) => ({ name: "edit", status, input: { filePath: write("plan.md") } });
    expect(found({ tools: [call("failed")] })).toEqual([]);
    expect(found({ tools: [call("failed"), call("done")] })).toEqual(["plan.md tool_write"]);
    // The patch renames, so the file to show is the target. plan.md is on disk from the calls
    // above, while draft.md never was.
    const patchText = "*** Update File: draft.md\n*** Move to: plan.md\n@@\n";
    expect(found({ tools: [{ name: "apply_patch", input: { patchText } }] })).toEqual(["plan.md tool_write"]);
  });

  it("count for a command only when they changed since it began", () => {
    write("a.png");
    write("b.png", HOUR);
    // The command mentions both pictures in the same manner. Only the date separates them: b.png
    // is an hour older than the start of the call.
    const tool = { name: "bash", input: { command: "render ./a.png ./b.png" }, result: "", startedAt };
    expect(found({ tools: [tool] })).toEqual(["a.png tool_output"]);
  });

  it("are not what a command lists of another conversation's, nor one alone of very many", () => {
    const names = Array.from({ length: 40 }, (_, index) => `letters/${index}.docx`);
    const [first = ""] = names.map((name) => write(name));
    const list = { name: "bash", input: { command: "ls letters" }, result: `${first}\n…`, startedAt };
    // The empty list matters. In the test before this one `fileChanges` is absent and the output
    // of a command counts; here the changes are known to be none, so a path that it prints is no
    // proof.
    expect(found({ fileChanges: [], tools: [list] })).toEqual([]);
    const fileChanges = names.map((filePath) => ({ filePath }));
    // The answer names only the folder. Without the rule, 0.docx would stand alone for forty
    // files, merely because the listing printed its whole path.
    const turn = { fileChanges, tools: [list], assistantText: `All 40 are in [letters](${folder}/letters).` };
    expect(found(turn)).toEqual([]);
    expect(found({ ...turn, assistantText: "Look at 0.docx first." })).toHaveLength(1);
  });

  // The first three answers contain the absolute path, once percent-encoded in a link; the others
  // ignore it and write the name in quotes, in code or with an escaped blank. In the second, "and
  // more.pdf" must not be drawn into the path.
  it.each([
    ["sales.csv", (file: string) => `Saved ${file}, as asked.`],
    ["out/Q1 sales.csv", (file: string) => `Saved ${file} and more.pdf`],
    ["out/Q1 sales.csv", (file: string) => `[It](${encodeURI(file)})`],
    ["out/Q1 sales.csv", () => "It's in 'out/Q1 sales.csv'."],
    ["Q1 sales.csv", () => "See `Q1 sales.csv`."],
    ["out/Q1 sales.csv", () => "See out/Q1\\ sales.csv"],
  ])("include %j, although its path has blanks (%#)", (name, answer) => {
    expect(found({ assistantText: answer(write(name)) })).toEqual([`${name} assistant_text`]);
  });

  // Many of these names touch other letters. By the rules of `namesFileIn`, Chinese letters before
  // a name don't join it, a single و before العقد.docx passes as a prefix, and the Korean ending
  // behind plan.pdf is not Latin, so the name has ended. Escaped underscores and curly apostrophes
  // are evened out first.
  it.each([
    ["bees.pptx", "Your presentation is ready: **bees.pptx**."],
    ["cv.docx", "I have saved it as cv.docx"],
    ["支出.xlsx", "表格已生成支出.xlsx，请查看。"],
    ["Q1 sales.zip", "All in **Q1 sales.zip**"],
    ["my_trip.ics", "- my\\_trip.ics: open it in your calendar"],
    ["notes.txt", "[Notes](./notes.txt)"],
    ["out/plan.odt", "Here is out/plan.odt"],
    ["العقد.docx", "أعددت الفاتورة.pdf والعقد.docx"],
    ["offer.pdf", "جهّزت الملف وoffer.pdf"],
    ["合同（终稿） v2.docx", "已生成发票.pdf和合同（终稿） v2.docx、清单.xlsx"],
    ["Ann's plan.docx", "See **Ann’s plan.docx**"],
    ["plan.pdf", "plan.pdf를 만들었습니다"],
  ])("include %j as it is named in a sentence", (name, assistantText) => {
    write(name);
    const script = { fileChanges: [{ filePath: path.join(folder, name) }] };
    // A name without a folder must also be found when no change is reported, hence the empty turn.
    // The pattern accepts "assistant_text" alone as well as "file_change,assistant_text".
    for (const turn of name.includes("/") ? [script] : [script, {}])
      expect(found({ ...turn, assistantText })).toEqual([
        expect.stringMatching(`^${name} .*assistant_text$`),
      ]);
  });

  it("are not those that merely have a similar name, another folder, or an earlier date", () => {
    for (const name of ["plan.txt", "report.doc", "out/notes.txt", "عقد.txt"]) write(name);
    write("old.txt", HOUR);
    // Each near miss fails for its own reason: "plan.txt" follows an r, "report.doc" goes on with
    // an x, "plans" is not the folder "out", and the ا in العقد is not among the accepted
    // prefixes. old.txt is named exactly but is too old.
    const assistantText = "See floorplan.txt, report.docx, plans/notes.txt, العقد.txt and old.txt.";
    const fileChanges = [{ filePath: "out/notes.txt" }];
    expect(found({ assistantText, fileChanges })).toEqual([]);
  });

  it("begin with what the answer names, since the page shows only the first of many", () => {
    const names = ["chart.png", "parts/1.xlsx", "parts/2.xlsx", "summary.xlsx"];
    const fileChanges = names.map((name) => ({ filePath: write(name) }));
    const files = found({ fileChanges, assistantText: "The sums are in summary.xlsx." });
    // The named table moves ahead even of the picture; the other three keep their order.
    expect(files.map((file) => file.split(" ")[0])).toEqual(["summary.xlsx", ...names.slice(0, 3)]);
  });

  it("are no files that were only moved, unless the answer names them", () => {
    // The files keep their date of an hour ago, as a move leaves it. Being named brings oil.jpg
    // back into the list, but it stays marked as moved.
    const fileChanges = ["oil.jpg", "tea.jpg", "list.pdf"].map((name) => ({
      filePath: write(`sorted/${name}`, HOUR),
      movedFrom: name,
    }));
    const named = "sorted/oil.jpg file_change,assistant_text moved";
    expect(found({ fileChanges, assistantText: "Sorted. See oil.jpg." })).toEqual([named]);
  });

  it("are not what the user may have saved meanwhile, unless the answer names it", () => {
    // Both changes are equally unclear, so the answer alone decides. Unlike a moved file,
    // north.csv carries no mark.
    const fileChanges = ["budget.csv", "north.csv"].map((name) => ({
      filePath: write(name),
      userWork: "unclear",
    }));
    expect(found({ fileChanges, assistantText: "See north.csv." })).toEqual([
      "north.csv file_change,assistant_text",
    ]);
  });

  it("are the sender's own when they came with a mail, until the turn changes them", () => {
    const saved = write("Mail attachments/offer.pdf");
    // The result is JSON text, as a tool hands it on, and its size fits the one byte that `write`
    // puts into the file.
    const result = JSON.stringify({ ok: true, path: saved, size: 1 });
    const tool = { name: "mail_save_attachment", result };
    const fileChanges = [{ filePath: saved }];
    const source = "Mail attachments/offer.pdf file_change,tool_output";
    const tools = [{ ...tool, endedAt: Date.now() }];
    expect(found({ fileChanges, tools })).toEqual([`${source} moved`]);
    // Here the call ended an hour before the file's date, so the file has changed since it was
    // saved and loses the mark.
    expect(found({ fileChanges, tools: [{ ...tool, endedAt: startedAt - HOUR }] })).toEqual([source]);

    // The same byte under another name, dated an hour ahead. A copy still counts as the sender's
    // although its date is later than the end of the call.
    const elsewhere = { fileChanges: [{ filePath: write("To print/1.pdf", -HOUR) }], tools };
    expect(found(elsewhere)).toContain("To print/1.pdf file_change moved");
    // Replaces the copy by the saved file itself, so nothing is left at the path that the tool
    // reported.
    renameSync(saved, path.join(folder, "To print/1.pdf"));
    expect(found(elsewhere)).toEqual(["To print/1.pdf file_change moved"]);
    // Nine bytes in place of one: the content is no longer what came with the mail, so the file is
    // now the turn's work.
    writeFileSync(path.join(folder, "To print/1.pdf"), "filled in");
    expect(found(elsewhere)).toEqual(["To print/1.pdf file_change"]);
  });

  it("are others' work when a call has brought them with an earlier date, as from an archive", () => {
    const filePath = write("thesis.pdf", HOUR);
    // The change points to its call by `toolId`. Added during the call and yet dated an hour
    // before the turn, the file must have existed elsewhere.
    const turn = {
      fileChanges: [{ filePath, status: "added", toolId: "call_1" }],
      tools: [{ id: "call_1", name: "bash", input: { command: "unzip papers.zip" } }],
    };
    expect(found(turn)).toEqual(["thesis.pdf file_change moved"]);
    // A job has made it, or an earlier turn whose work is to be checked.
    expect(found({ ...turn, tools: [] })).toEqual(["thesis.pdf file_change"]);
    // An expected path adds the source "inherited_delivery" and takes the mark away, although call
    // and date are as before.
    const toCheck = { ...turn, expectedArtifactPaths: [filePath] };
    expect(found(toCheck)).toEqual(["thesis.pdf inherited_delivery,file_change"]);
  });

  it.each([
    ["", ""],
    ["a project in ", "shop/"],
  ])(
    "are no files that git has brought with another branch of %sthe folder, unless the answer names them",
    (_, place) => {
      // The repository is once the workspace itself and once the folder shop/ in it, so its log
      // has to be found in both places.
      const names = ["web/index.html", "chart.png"];
      const fileChanges = names.map((name) => ({ filePath: write(place + name) }));
      const pull = {
        name: "bash",
        input: { command: "git pull" },
        result: ` ${place}web/index.html | 2 +-`,
        startedAt,
      };
      const log = write(`${place}.git/logs/HEAD`);
      // One line of git's log of HEAD: the commit before, the commit after, who, the time in
      // seconds, the zone, then a tab and the action. Date.now() is in milliseconds, hence the
      // division.
      const entry = (after: string, what: string) =>
        `a1 ${after} Ann <ann@example.test> ${Math.floor(Date.now() / 1000)} +0000\t${what}\n`;
      // The checkout goes from a1 to a1, so it starts a branch without bringing files, and the
      // commit is work done here. Both files therefore still count.
      writeFileSync(
        log,
        entry("a1", "checkout: moving from main to new") + entry("b2", "commit: Add a chart"),
      );
      expect(found({ fileChanges })).toHaveLength(2);
      // Only this entry brings work from elsewhere. After it, web/index.html drops out and
      // chart.png stays because the answer names it.
      appendFileSync(log, entry("b2", "pull: Fast-forward"));
      const named = `${place}chart.png file_change,assistant_text`;
      expect(found({ fileChanges, tools: [pull], assistantText: "Pulled. See chart.png." })).toEqual([named]);
    },
  );

  it("are no texts of a project that were changed with it, unless the answer hands them over", () => {
    const names = ["CHANGELOG.md", "demo/index.html", "logo.png"];
    const changed = names.map((name) => ({ filePath: write(name), status: "modified" }));
    const fileChanges = [...changed, { filePath: write("notes.md"), status: "added" }];
    const tools = [{ name: "edit", input: { filePath: names[0] } }];
    const turn = { fileChanges, tools, assistantText: "Mended, with a line in CHANGELOG.md." };
    expect(found(turn)).toHaveLength(4);
    // This file alone turns the folder into a project. The two modified texts then drop out, even
    // CHANGELOG.md, which was edited and is mentioned; the picture and the newly added text
    // remain.
    write(".git/HEAD");
    expect(found(turn)).toEqual(["logo.png file_change", "notes.md file_change"]);
    const inProject = {
      workspacePath: folder,
      startedAt,
      ...turn,
      assistantText: path.join(folder, "CHANGELOG.md"),
    };
    const made = buildTurnArtifacts(inProject, register);
    expect(filesHandedOver(inProject, made, register).map(({ fileName }) => fileName)).toEqual([names[0]]);
    // Picture and new note as before, and the modified page because it was expected.
    expect(found({ ...turn, expectedArtifactPaths: ["demo/index.html"] })).toHaveLength(3);
    // Its conflict was settled as git has the text now, so it's no change.
    const settled = { ...turn, fileChanges: fileChanges.slice(1) };
    expect(found(settled)).toEqual(["logo.png file_change", "notes.md file_change"]);
    // Drafts are never among the changes.
    const filePath = write(".tovix-work/draft.md");
    const draft = {
      fileChanges: [],
      tools: [{ name: "write", input: { filePath } }],
      assistantText: filePath,
    };
    expect(found(draft)).toEqual([".tovix-work/draft.md tool_write,assistant_text"]);
  });

  it("are also what a command has made whose changes nobody has found yet", () => {
    const tools = [{ name: "bash", result: `Saved ${write("out/chart.png")}`, startedAt }];
    expect(found({ tools, fileChanges: [] })).toEqual([]);
    // An empty list of changes proves nothing while the comparison is still to come, so the output
    // of the command is believed here.
    expect(found({ tools, fileChanges: [], isUncompared: true })).toEqual(["out/chart.png tool_output"]);
  });

  it("include a picture that was made and looked at, also among many changed files", () => {
    const made = write("cover.jpg");
    const moved = Array.from({ length: 40 }, (_, index) => ({ filePath: `clips/${index}.mp3` }));
    const tools = [{ name: "read", input: { filePath: made } }];
    // With 41 changes the file is listed for the answer's sake only: its source lacks
    // "file_change". That it was also read must not remove it, as reading does with files the turn
    // did not change.
    const fileChanges = [{ filePath: made }, ...moved];
    expect(found({ fileChanges, tools, assistantText: made })).toEqual(["cover.jpg assistant_text"]);
  });

  it("include what the answer names, although it is too old for a later command that mentions it", () => {
    const file = write("a.csv");
    // The command starts an hour after the file's date, so its mention cannot count. It must not
    // spoil the mention in the answer either.
    const later = { name: "bash", input: { command: "wc ./a.csv" }, startedAt: startedAt + HOUR };
    expect(found({ tools: [later], assistantText: file })).toEqual(["a.csv assistant_text"]);
  });

  it("leave out the system's own skills, unless the turn changed them", () => {
    const file = write("resources/skills/x/readme.md");
    expect(found({ tools: [{ name: "bash", result: file }] })).toEqual([]);
    expect(found({ fileChanges: [{ filePath: file }] })).toHaveLength(1);
  });
});

describe("the files that an answer hands over without having made them", () => {
  // By default nothing counts as made, so a case sees what the answer alone achieves.
  const handedOver = (assistantText: string, made: ReturnType<typeof buildTurnArtifacts> = []) =>
    filesHandedOver({ workspacePath: folder, startedAt, assistantText }, made, register).map(
      ({ relativePath }) => relativePath,
    );

  // The files are an hour old, so newness cannot let them in. `filesNamedWhole` tries the longest
  // rest of the line first and shortens it until a file exists; that keeps "Letter (new) to the
  // hall.docx" whole and drops ". Click Open below."
  it.each([
    ["Letter (new) to the hall.docx", (file: string) => `It's here: ${file}. Click Open below.`],
    ["Ann's plan.docx", (file: string) => `[Ann's plan](${encodeURI(file)})`],
    ["2024/backup.zip", (file: string) => `- **${file}**\n- [Folder](${path.dirname(file)})`],
    ["my_trip.ics", (file: string) => `See ${file.replace("_", "\\_")}`],
    ["报告.txt", (file: string) => `文件在${file}，请查看`],
  ])("are those named by their whole path: %j", (name, answer) => {
    expect(handedOver(answer(write(name, HOUR)))).toEqual([name]);
  });

  it("may lie elsewhere in the home folder, as on the desktop", () => {
    const file = path.join(userHome(), "List of fees.xlsx");
    writeFileSync(file, "x");
    // Outside the workspace the whole path stands in `relativePath`.
    expect(handedOver(`It is on your desktop: ${file}`)).toEqual([file]);
  });

  it("are not those that it speaks of, lists, has made, or that are private", () => {
    const file = write("src/main.py", HOUR);
    // The first two are not whole paths, ":12" points to a line in the file, the added x leads to
    // no file, and the last is a folder.
    expect(handedOver(`main.py, src/main.py and ${file}:12 call it; ${file}x and ${folder} do not.`)).toEqual(
      [],
    );
    const many = Array.from({ length: 20 }, (_, index) => write(`src/${index}.py`, HOUR));
    // Twenty whole paths in a row are a listing, not a delivery.
    expect(handedOver(many.join("\n"))).toEqual([]);
    const turn = { workspacePath: folder, startedAt, assistantText: write("new.docx") };
    expect(handedOver(turn.assistantText, buildTurnArtifacts(turn, register))).toEqual([]);
    // src/ now stands below the private heading, so even a whole path on its own hands nothing
    // over.
    writeFileSync(path.join(folder, ".ignore"), "# private\nsrc/\n");
    expect(handedOver(file)).toEqual([]);
  });

  it("are also a private one from a mail, whose name the model was not told, and no other that is private", () => {
    const saved = write("Mail attachments/Ann Lee.docx", HOUR);
    // Six bytes, so the size of 1 in the result below fits the other attachment only.
    writeFileSync(write("Mail attachments/Bo Li.docx"), "longer");
    writeFileSync(path.join(folder, ".ignore"), "# private\nMail attachments/\n");
    // No file has this name. The answer repeats it as the tool gave it, and the real file must be
    // found from it.
    const place = path.join(path.dirname(saved), "kept-private-by-the-user");
    const result = { content: JSON.stringify({ ok: true, path: place, size: 1 }), truncated: false };
    const turn = {
      ...{ workspacePath: folder, startedAt, assistantText: `Saved: ${place}` },
      tools: [{ name: "mail_save_attachment", result, endedAt: Date.now() }],
    };
    expect(buildTurnArtifacts(turn, register)).toEqual([]);
    expect(filesHandedOver(turn, [], register).map(({ path }) => path)).toEqual([saved]);
  });
});

describe("paths in a text", () => {
  // The web address is passed over while the file address stays whole. In the last text a.png has
  // no folder, 1/2 has no extension, and .mdx must not be cut down to .md.
  it.each([
    ["C:\\work\\a.docx.", ["C:\\work\\a.docx"]],
    ["见/tmp/甲.pdf和out/b.png。", ["/tmp/甲.pdf", "out/b.png"]],
    ["https://example.com/a.png file:///tmp/b.png", ["file:///tmp/b.png"]],
    ["a.png 1/2 x/y.mdx", []],
  ])("of %j are %j", (text, paths) => {
    expect([...collectPathLikeStrings(text)]).toEqual(paths);
  });

  it("are few, and found fast in whatever a tool answers", () => {
    const many = Array.from({ length: 100 }, (_, index) => ({ deep: [`out/${index}.png`] }));
    // Paths are also gathered from lists within objects, and gathering stops at 64 of the 100.
    expect(collectPathLikeStrings(many).size).toBe(64);
    const cpuMs = cpuMsOf(() => {
      // Up to 240,000 characters of near matches. A search that starts over at each position would
      // take far longer than the limit allows.
      for (const piece of ["a/", ".md", "a.md", "/", "ab"]) collectPathLikeStrings(piece.repeat(60_000));
    });
    expect(cpuMs).toBeLessThan(500);
  });

  it("lead to files of the workspace", () => {
    // The blank in front and the "),"  behind are stripped. A file address needs no workspace,
    // whereas a relative path without one leads nowhere and gives "".
    expect(resolveCandidatePath(" out/a.pdf),", "/w")).toBe(path.resolve("/w/out/a.pdf"));
    expect(resolveCandidatePath("file:///w/a%20b.pdf", "")).toBe(path.resolve("/w/a b.pdf"));
    expect(resolveCandidatePath("out/a.pdf", "")).toBe("");
  });
});

describe("result blocks", () => {
  it("put what tools declared first, and show a file once", () => {
    // Both sides know a.html, and the declared block wins, with an id made from the path. Entries
    // without a type or a path, the null and the text block are dropped. The image is numbered 1
    // for its position among the content blocks.
    const blocks = buildTurnResultBlocks({
      extraBlocks: [{ type: " table ", rows: [] }, { type: "html", path: "/w/a.html" }, { rows: [] }, null],
      artifacts: [{ id: "1", path: "/w/a.html" }, { id: "2", path: "/w/b.PDF" }, { id: "3" }],
      contentBlocks: [{ blockType: "text" }, { blockType: "image", data: "QQ==", mediaType: "image/jpeg" }],
    });
    expect(blocks).toMatchObject([
      { type: "table", id: expect.stringMatching(/^block:table:\d+$/) },
      { type: "html", id: "artifact:/w/a.html" },
      { type: "artifact", id: "2", artifactType: "pdf", ext: ".pdf" },
      { id: "content:image:1", artifactType: "image", mimeType: "image/jpeg", alt: "Assistant image" },
    ]);
  });

  it("are read from the text of our own tool servers, and not from what a command prints", () => {
    const text = JSON.stringify({ ok: true, blocks: [{ type: "chart" }] });
    // The JSON follows a warning from the shell, and `content` is cut off and unreadable, so the
    // blocks can only come from the full text.
    const fullText = `bash: warning: setlocale: LC_ALL: cannot change locale\n${text}\n`;
    const result = { content: "{cut", truncated: true, fullText };
    for (const name of ["tovix_tool_broker_chart", "tovix_tb_chart"])
      expect(declaredBlocks([{ id: "1", name, result }])).toEqual([{ type: "chart" }]);
    for (const name of ["webfetch", "bash"]) expect(declaredBlocks([{ id: "1", name, result }])).toEqual([]);
    // Blocks in a structured result are taken whatever the tool is called; the name matters only
    // for text.
    expect(declaredBlocks([{ id: "1", name: "other", result: { resultBlocks: [1] } }])).toEqual([1]);
  });

  it("that a command has shown give way to what it shows from the same file later", () => {
    const command = (id: string, ...shown: (readonly [file: string, ...titles: string[]])[]) => {
      const shownData = shown.map(([file, ...titles]) => ({
        file,
        blocks: titles.map((title) => ({ title })),
      }));
      return { id, name: "bash", result: "", metadata: { shownData } };
    };
    const titles = (...tools: ReturnType<typeof command>[]) =>
      declaredBlocks(tools).map((block) => (block as { title: string }).title);
    const first = command("1", ["/a", "Sales", "Costs"], ["/b", "Stock"]);
    // Setting a key again keeps its place in the map, so the corrected block still stands before
    // "Stock".
    expect(titles(first, command("2", ["/a", "Sales, corrected"]))).toEqual(["Sales, corrected", "Stock"]);
    // Showing /a with no blocks removes both of its earlier ones. "Stock" comes from /b and from
    // /c with equal content and is kept once.
    expect(titles(first, command("2", ["/a"]), command("3", ["/c", "Stock"]))).toEqual(["Stock"]);
    expect(declaredBlocks([{ ...first, name: "stranger_show" }])).toEqual([]);
  });

  it("that ask for a look at a copy before it goes out are left out once a mail, whose card says so, has brought it", () => {
    const [copy, zip, other] = [write("copy.pdf"), write("all.zip"), write("other.pdf")];
    const shown = { file: copy, blocks: ["Look through copy.pdf"], isToldOnCard: true };
    const made = { id: "1", name: "bash", result: "", metadata: { shownData: [shown] } };
    const toldAfter = (...sent: string[]) => {
      const input = { attachments: sent.map((file) => ({ path: file })) };
      return declaredBlocks([made, { id: "2", name: "mail_send_mail", input, result: '{"ok":true}' }]);
    };
    // A mail with another file changes nothing, one with the copy removes the request, and so does
    // one with an archive, since any file may be inside it.
    expect([toldAfter(other), toldAfter(copy), toldAfter(zip)]).toEqual([shown.blocks, [], []]);
  });
});
