/*
 * Feeds made-up turns (a request, an answer, tool records and files on disk) to `checked` and pins
 * what comes back: the text the user sees, the assessment, and whether a second pass is asked for.
 * The first group is about delivered documents: the files are really written, while renders and
 * looks at pages are mostly plain tool records, and `prepareDocumentDeliveryRecovery` turns the
 * result into the files still owed a look. The second group is about answers on a source, where a
 * stubbed yes-or-no judge and an `EvidenceLedger` supply the ruling and the list of what was not
 * read. The last tests cover claims of success, coverage or freshness that no command backs. The
 * order of tool records and of file edits matters throughout, since a look counts only for what
 * was there before it.
 */
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import JSZip from "jszip";
import { PDFDocument } from "pdf-lib";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import type { TaskContract, ToolRecord, UnreadSource } from "../../../shared/records/index.ts";
import { folderForFile, folderForTest } from "../../../shared/testing/folders.ts";
import type { Command } from "../../../skill-scripts/base/index.ts";
import { runCommand } from "../../../skill-scripts/base/testing/index.ts";
import { lockFile } from "../../../skill-scripts/office/lock-file.ts";
import { noteSources } from "../../../skill-scripts/office/made-files.ts";
import { editPdf } from "../../../skill-scripts/office/pdf/edit-pdf.ts";
import { folderOfPictures } from "../../../skill-scripts/office/pdf/shown-pages.ts";
import { replaceText } from "../../../skill-scripts/office/templates/replace-text.ts";
import { makeWordDocument } from "../../../skill-scripts/office/word/make-document.ts";
import { dataFolderForTest } from "../../config/data-folder-fixture.ts";
import {
  documentDeliveryTurnIntelligence,
  prepareDocumentDeliveryRecovery,
} from "../documents/continuation.ts";
import {
  bash,
  call,
  checked,
  contractOfType,
  policyOf,
  read,
  researchContract,
  summaryOf,
} from "../evidence-fixture.ts";
import type { AskYesOrNo } from "../judge/yes-or-no.ts";
import { EvidenceLedger } from "../ledger/evidence-ledger.ts";
import { whenToCheck } from "./answer-finalizer.ts";

// Pauses end at once, so a check that waits before it reads a file again costs no time here. The
// other exports stay real. The mock is also the hook by which one test changes a file during the
// pause.
vi.mock("node:timers/promises", async (load) => ({
  ...(await load<object>()),
  setTimeout: vi.fn(async () => undefined),
}));

const folder = folderForFile("delivery ");

/**
 * Returns the shape in which artifacts are passed on; `ext` keeps its dot. Writing the same name
 * again replaces the file, so tests that share the folder need names of their own. Calls inside a
 * `describe` body or an `it.each` table run while tests are collected, before the first test
 * starts.
 */
function file(name: string, content: string | Buffer) {
  writeFileSync(path.join(folder, name), content);
  return { path: path.join(folder, name), ext: path.extname(name) };
}

/**
 * The smallest package these tests need: an empty content-types entry and one sheet with the XML
 * given. Compression matters for the huge sheet below, which stays a small file on disk and grows
 * only when it is unpacked.
 */
async function workbook(name: string, sheet: string | Buffer) {
  const zip = new JSZip().file("[Content_Types].xml", "").file("xl/worksheets/sheet1.xml", sheet);
  return file(name, await zip.generateAsync({ type: "nodebuffer", compression: "DEFLATE" }));
}

describe("a document that was asked for", () => {
  // The contract requires a document as output, which is what makes an unrendered or unseen file a
  // shortfall in the tests that use it.
  const taskContract = contractOfType("document_work", ["document_output"]);
  const asked = { userText: "Make a report", assistant: "I created the report.", taskContract };
  // A header and an end marker are enough for the file to pass as undamaged here. It has no real
  // pages, so page counts come from the render records.
  const pdf = file("report.pdf", "%PDF-1.7 %%EOF");
  const image = (page: number) => path.join(folder, `page-${page}.png`);
  const upTo = (last: number) => Array.from({ length: last }, (_, index) => index + 1);
  // The record of a successful render: `render(2)` prints 2 pages with the images page-1.png and
  // page-2.png. The image paths do not depend on `name`, so a render of other.pdf lists the same
  // pictures as one of report.pdf and differs from it in the command alone.
  const render = (pages: number, name = "report.pdf") =>
    bash(
      `node render_document.cjs ${name}`,
      JSON.stringify({ ok: true, pages, images: upTo(pages).map(image) }, null, 2),
    );
  // One read of a page picture per number, in the order given. A look has to come after the render
  // that lists the picture, so the place of this call among the tools decides whether it counts.
  const look = (...pages: number[]) => pages.map((page) => read(image(page)));
  const drawn = upTo(2).map((page) => `/w/.tovix-work/render/0a1b2c3d/page-${page}.png`);
  // One command with two answers: two indented JSON objects, one after the other, so the output as
  // a whole does not parse as JSON. The merge answer has pages but no images; the pictures have to
  // be found in the second object.
  const merged = bash(
    "node edit_pdf.cjs merge a.pdf /w/b.jpg report.pdf && node render_document.cjs report.pdf",
    [
      { madeFrom: ["/w/a.pdf", "/w/b.jpg"], pages: 2 },
      { pages: 2, images: drawn },
    ]
      .map((answer) => JSON.stringify(answer, null, 2))
      .join("\n"),
  );

  // The loop renders through `$file`, so the render call itself does not name the document. The
  // `source` in each answer tells whose pictures are whose: three belong to the slides, two to the
  // report. Looking at the report's two is enough, and the slides' three are not asked for.
  const drawnWithSlides = bash(
    "for file in slides.pptx report.pdf; do node render_document.cjs $file; done",
    [
      { source: "/w/slides.pptx", pages: 3, images: upTo(3).map((page) => `/w/render/1/page-${page}.png`) },
      { source: pdf.path, pages: 2, images: upTo(2).map(image) },
    ]
      .map((answer) => JSON.stringify(answer, null, 2))
      .join("\n"),
  );

  // Each row gives the tool records and what is then missing. Without a successful render of this
  // very file, "render" is missing, whatever was looked at; with one, "visual_inspection" is
  // missing until enough pages were seen after it. Of 13 pages, 1, 3, 5, 7, 9 and 13 will do,
  // while 1 to 6 will not: as many pages, but the last one is not among them. After a new render
  // with 2 pages instead of 3, the two new looks suffice.
  it.each<[string, ToolRecord[], string[]]>([
    ["drawn together with the slides that it was made from", [drawnWithSlides, ...look(1, 2)], []],
    ["drawn together with slides, one page unseen", [drawnWithSlides, ...look(1)], ["visual_inspection"]],
    ["every page seen", [render(2), ...look(1, 2)], []],
    [
      "seen through the vision script",
      [render(1), bash(`echo '{"image":"${image(1)}"}' | node vision.cjs`)],
      [],
    ],
    ["with photos merged into it", [merged, ...drawn.map((page) => read(page))], []],
    ["rendered again with a page fewer", [render(3), ...look(1), render(2), ...look(1, 2)], []],
    ["a sample of a long one", [render(13), ...look(1, 3, 5, 7, 9, 13)], []],
    ["a sample without the last page", [render(13), ...look(1, 2, 3, 4, 5, 6)], ["visual_inspection"]],
    ["seen before it was rendered", [...look(1), render(1)], ["visual_inspection"]],
    ["another file rendered", [render(1, "other.pdf"), ...look(1)], ["render"]],
    ["a render that failed", [bash("node render_document.cjs report.pdf", "", 1), ...look(1)], ["render"]],
    [
      "only the guide read",
      [read("SKILL.md", "node render_document.cjs report.pdf"), ...look(1)],
      ["render"],
    ],
  ])("%s", async (_, tools, missing) => {
    const result = await checked({ ...asked, tools, artifacts: [pdf] });
    expect(result.documentDelivery?.missing).toEqual(missing);
    const isWhole = missing.length === 0;
    // Both flags follow from the list: with nothing missing the assessment is ok and no retry is
    // asked for, and with anything missing both turn over.
    expect([result.assessment?.ok, !result.triggerDocumentVerifyRetry]).toEqual([isWhole, isWhole]);
    expect(result.assistant).toBe(asked.assistant);
    // A model that cannot see pictures owes no look, so the same rows pass without a retry, those
    // without a render included.
    const blind = await checked({ ...asked, tools, artifacts: [pdf], seesPictures: false });
    expect([blind.assessment?.ok, blind.triggerDocumentVerifyRetry]).toEqual([true, false]);
  });

  it("needs no second look at what the conversation has shown, as it is or in another form", async () => {
    dataFolderForTest();
    const cwd = folderForTest();
    const at = (name: string) => path.join(cwd, name);
    const run = (command: Command, ...args: string[]) => runCommand(command, { cwd, args });
    const document = (name: string) => ({ path: at(name), ext: path.extname(name) });
    writeFileSync(at("a.md"), "Results");
    writeFileSync(at("b.md"), "Dear editor");
    writeFileSync(at("none.json"), "{}");
    // An empty map leaves the text of paper.docx alone, while this one changes the letter. The two
    // files give a derived document with the same words and one with new words.
    writeFileSync(at("edits.json"), '{"Dear editor": "Dear Dr Weber"}');
    await run(makeWordDocument, "a.md", "paper.docx");
    await run(makeWordDocument, "b.md", "letter.docx");
    // The picture folder is worked out from the bytes the file has at this moment. Calling this
    // before and after an edit therefore stands for looks at two different states, even though the
    // name is the same.
    const looked = (name: string, pages: number, ...seen: number[]) => {
      const folder = folderOfPictures(readFileSync(at(name)), cwd);
      const images = upTo(pages).map((page) => path.join(folder, `page-${page}.png`));
      // Pages count from 1 and the list from 0, hence the `- 1`.
      return [
        bash(`node render_document.cjs ${name}`, JSON.stringify({ ok: true, pages, images })),
        ...seen.map((page) => read(images[page - 1] ?? "")),
      ];
    };
    // Has to be built before letter.docx is edited below, or the looks would belong to the edited
    // letter. Of the paper only pages 1 and 5 of 8 were seen, and that still covers the copies
    // derived from it.
    const before = [...looked("paper.docx", 8, 1, 5), ...looked("letter.docx", 2, 1, 2)];
    // Gives the names of the files that still need a look, or an empty list when there is no
    // recovery. The conversation has two turns: the earlier one with the looks in `before`, and
    // the present one with `tools`.
    const left = async (names: string[], ...tools: ToolRecord[]) => {
      const turn = { ...asked, tools, artifacts: names.map(document), workspacePath: cwd };
      const result = await checked({ ...turn, turnsSoFar: () => [{ tools: before }, { tools }] });
      const owed = prepareDocumentDeliveryRecovery({ documentDelivery: result.documentDelivery });
      // The retry flag and the recovery are two views of one result, so they have to agree: a
      // retry without files to name, or files without a retry, would leave the next pass stuck or
      // never started.
      expect(result.triggerDocumentVerifyRetry).toBe(owed !== null);
      return owed?.paths.map((file) => path.basename(file)) ?? [];
    };
    await run(replaceText, "paper.docx", "none.json", "clean.docx", "--final");
    writeFileSync(at("clean.pdf"), "%PDF-1.7 %%EOF");
    // The PDF has bytes of its own and was never rendered. This note is what ties it to
    // clean.docx, which in turn comes from paper.docx, so the looks at the paper reach it over two
    // steps.
    noteSources(at("clean.pdf"), [at("clean.docx")]);
    expect(await left(["clean.docx", "clean.pdf"])).toEqual([]);
    const lock = ["letter.docx", "locked.docx", "password ***", "q***7"];
    await runCommand(lockFile, { cwd, env: { TOVIX_PASSWORD_TEXT: "password qsg2027" }, args: lock });
    // The locked file is another form of letter.docx, both of whose pages were seen, so nothing is
    // owed although its own bytes were never rendered.
    expect(await left(["locked.docx"])).toEqual([]);

    // Source and target are the same file, so the earlier looks no longer cover it. clean.pdf
    // comes from the paper and is not touched by this edit.
    await run(replaceText, "letter.docx", "edits.json", "letter.docx");
    expect(await left(["clean.pdf", "letter.docx"])).toEqual(["letter.docx"]);
    // It knows which page it has changed.
    expect(await left(["letter.docx"], ...looked("letter.docx", 2, 2))).toEqual([]);

    const made = ["new.docx", "new.pdf"];
    // A fresh text under the old name, so the looks at the letter made from b.md earlier must not
    // count for new.docx.
    writeFileSync(at("b.md"), "A new text");
    await run(makeWordDocument, "b.md", "new.docx");
    writeFileSync(at("new.pdf"), "%PDF-1.7 new %%EOF");
    noteSources(at("new.pdf"), [at("new.docx")]);
    // With one of two pages seen, both the document and the PDF made from it are owed. Once both
    // pages of new.docx were seen, both are settled, though the PDF was never rendered itself.
    expect(await left(made, ...looked("new.docx", 2, 2))).toEqual(made);
    expect(await left(made, ...looked("new.docx", 2, 1, 2))).toEqual([]);
  });

  it("is not looked at again once nobody else may see it, though the user hears when it is broken", async () => {
    dataFolderForTest();
    const cwd = folderForTest();
    const open = path.join(cwd, "minutes.pdf");
    const closed = path.join(cwd, "Call sheets/Nadia.pdf");
    mkdirSync(path.dirname(closed));
    // The ignore file names the folder, not the document, so `closed` is shut off through its
    // parent while `open` beside it stays visible.
    writeFileSync(path.join(cwd, ".ignore"), "# private\nCall sheets\n");
    // Writes the same content into all files given, then returns the paths still owed a look and
    // whether the answer names the file from the ignored folder. That second value shows whether
    // the user was told about damage.
    const left = async (content: string, ...files: string[]) => {
      for (const one of files) writeFileSync(one, content);
      const artifacts = files.map((one) => ({ path: one, ext: ".pdf" }));
      const result = await checked({ ...asked, artifacts, workspacePath: cwd });
      const owed = prepareDocumentDeliveryRecovery({ documentDelivery: result.documentDelivery });
      expect(result.triggerDocumentVerifyRetry).toBe(owed !== null);
      return [owed?.paths ?? [], result.assistant.includes("Nadia.pdf")];
    };
    expect(await left("%PDF-1.7 %%EOF", open, closed)).toEqual([[open], false]);
    expect(await left("%PDF-1.7 %%EOF", closed)).toEqual([[], false]);
    // Bytes without a PDF header are damage. The file is still not handed to the model for another
    // look, but the answer now names it, so the user learns of it.
    expect(await left("cut off", closed)).toEqual([[], true]);
  });

  // Covers formula cells with no stored result. A file whose values were never calculated opens
  // with blanks in programs that only read them.
  it("needs its formulas worked out, and is not unpacked without end", async () => {
    const needs = async (sheet: string | Buffer, ...tools: ToolRecord[]) => {
      const { documentDelivery } = await checked({
        ...asked,
        tools,
        artifacts: [await workbook("sums.xlsx", sheet)],
      });
      // Without a delivery this is undefined, which is neither true nor false for `toBe`. A
      // passing `false` thus also proves that the workbook was assessed.
      return documentDelivery?.missing.includes("formula_recalculation");
    };
    // A formula counts as not worked out both when the value element is absent, as here, and when
    // it is there but empty, as in the next case. Attributes on the formula, such as the shared
    // type, must not hide it.
    expect(await needs('<c r="A1"><f t="shared">A1</f></c>')).toBe(true);
    expect(await needs("<c><f>SUM(A1:A3)</f><v></v></c>")).toBe(true);
    expect(await needs("<c><f>A1</f></c>", bash("node recalc.cjs sums.xlsx", '{"ok":true}'))).toBe(false);
    // Two finished formulas and a cell without one. The second cell is marked as text, so its
    // empty value is a real result, the empty string, and not a missing one.
    expect(await needs('<c><f>A1</f><v>3</v></c><c t="str"><f>B1&amp;""</f><v></v></c><c/>')).toBe(false);
    // 65 * 2 ** 20 is 68,157,440 bytes of repeated opening tags, which shrink to very little in
    // the zip. The expected result is that the check comes back without asking for a
    // recalculation; the longer timeout leaves room for building the file.
    expect(await needs(Buffer.alloc(65 * 2 ** 20, "<f>"))).toBe(false);
  }, 60_000);

  it("is the user's own when it was only renamed, and not gone through", async () => {
    // The content would count as a damaged PDF if the turn had made it. `isMoved` keeps it out of
    // the check, so the answer gets no note.
    const renamed = { ...file("lease.pdf", "no PDF"), isMoved: true };
    const fileChanges = [{ filePath: renamed.path, toolId: "mv" }];
    const turn = { ...asked, assistant: "It is called lease.pdf.", artifacts: [renamed], fileChanges };
    const result = await checked(turn);
    expect([result.assistant, result.triggerDocumentVerifyRetry]).toEqual([turn.assistant, false]);
    expect(result.assessment?.ok).toBe(true);
    // Beside a document that was really made, the renamed one is dropped from the delivery and the
    // other is kept, so the filter works per file and not per turn.
    const { documentDelivery } = await checked({ ...turn, artifacts: [renamed, pdf] });
    expect(documentDelivery?.artifacts.map((artifact) => artifact.path)).toEqual([pdf.path]);
  });

  it("is as good as it was when pages of others were only taken out, put together or unlocked", async () => {
    dataFolderForTest();
    const cwd = folderForTest();
    const at = (name: string) => path.join(cwd, name);
    const env = { TOVIX_PASSWORD_TEXT: "password qsg2027" };
    // The commands get the password through their own `env`, but `checked` takes none and runs in
    // this process, so the variable has to be set here as well. It is put back when the test ends,
    // even a failing one.
    vi.stubEnv("TOVIX_PASSWORD_TEXT", env.TOVIX_PASSWORD_TEXT);
    onTestFinished(() => void vi.unstubAllEnvs());
    // Checks the exit status of each step, so that a broken setup fails here and not later as a
    // puzzling list of names.
    const run = async (command: Command, ...args: string[]) =>
      expect(await runCommand(command, { cwd, env, args })).toMatchObject({ status: 0 });
    // The line is split at spaces, so file names used with it must not contain any.
    const edit = (line: string) => run(editPdf, ...line.split(" "));
    // Real PDFs are needed, since the edit commands have to parse them. Each gets two pages, 300
    // and 400 wide.
    for (const name of ["lease.pdf", "annex.pdf"]) {
      const pdf = await PDFDocument.create();
      for (const width of [300, 400]) pdf.addPage([width, name.length * 50]);
      writeFileSync(at(name), await pdf.save());
    }
    writeFileSync(at("stamps.json"), '[{ "text": "Copy" }]');
    for (const name of ["own", "sent"]) {
      writeFileSync(at("a.md"), name);
      await run(makeWordDocument, "a.md", `${name}.docx`);
    }
    // A plain copy stands for a document from elsewhere: its content is a proper Word file, but no
    // make command has written it under this name. own.docx is the counterpart that the commands
    // did make.
    copyFileSync(at("sent.docx"), at("fetched.docx"));
    // The first call locks the document and the second, given no password arguments, opens it
    // again into a third file. Each origin thus yields a locked and an unlocked form.
    for (const name of ["own", "fetched"]) {
      await run(lockFile, `${name}.docx`, `${name}-locked.docx`, "password ***", "q***7");
      await run(lockFile, `${name}-locked.docx`, `${name}-open.docx`);
    }
    await edit("merge lease.pdf annex.pdf both.pdf");
    // both.pdf has four pages, so 2-3 takes the last page of the lease and the first of the annex.
    await edit("pages both.pdf 2-3 part.pdf");
    // A stamp adds content, so from here on the result is no longer just the pages of others. That
    // carries over to mixed.pdf, which contains the stamped pages, and to page.pdf, whose single
    // page is the first of them.
    await edit("stamp lease.pdf stamps.json stamped.pdf");
    await edit("merge stamped.pdf annex.pdf mixed.pdf");
    await edit("pages mixed.pdf 1 page.pdf");
    const left = async (taskContract: TaskContract | null, ...names: string[]) => {
      const artifacts = names.map((name) => ({ path: at(name), ext: path.extname(name) }));
      const result = await checked({ ...asked, taskContract, artifacts, workspacePath: cwd });
      const owed = prepareDocumentDeliveryRecovery({ documentDelivery: result.documentDelivery });
      // No render is recorded, yet the answer must stay word for word: owing a look is a matter
      // for the next pass, not for the user.
      expect([result.assistant, result.triggerDocumentVerifyRetry]).toEqual([asked.assistant, owed !== null]);
      return owed?.paths.map((file) => path.basename(file)) ?? [];
    };
    const others = ["both.pdf", "part.pdf", "fetched-locked.docx", "fetched-open.docx"];
    const own = ["stamped.pdf", "mixed.pdf", "page.pdf", "own-locked.docx", "own-open.docx"];
    // The outcome is the same with the document contract and with none, so where a file comes from
    // decides here and not how the task was classified. Mixed into one turn, only the files with
    // content of their own are named.
    for (const contract of [taskContract, null]) {
      expect(await left(contract, ...others)).toEqual([]);
      expect(await left(contract, ...others, ...own)).toEqual(own);
    }
  });

  it("is not looked at once it has gone out by mail, and stays as it is when the model goes over others", async () => {
    const other = file("other.pdf", "%PDF-1.7 other %%EOF");
    const sent = { to: "li@a.test", attachments: [{ path: pdf.path }] };
    // The defaults stand in for a recovery that is null, which is the case when nothing is owed.
    // The second value tells whether the prompt warns the model to leave the mailed file as it is.
    const left = async (status: string, endedAt: number, ...artifacts: (typeof pdf)[]) => {
      const tools = [{ ...call("mail_send_mail", sent, "", status), endedAt }];
      const { documentDelivery } = await checked({ ...asked, tools, artifacts });
      const { paths = [], content = "" } = prepareDocumentDeliveryRecovery({ documentDelivery }) ?? {};
      return [paths, content.includes(`by mail in this turn: ${pdf.path}. So change neither`)];
    };
    // The end of the mail call is compared with the time the file was written. One second from now
    // lies after the write, so the mailed bytes are the present ones; 1 is a moment long before
    // it, so the file counts as changed after sending.
    const later = Date.now() + 1000;
    expect(await left("done", later, pdf)).toEqual([[], false]);
    // The mailed file is not owed a look, but the model is about to work on its neighbour, so the
    // prompt has to name the mailed one as off limits.
    expect(await left("done", later, pdf, other)).toEqual([[other.path], true]);
    expect(await left("failed", later, pdf)).toEqual([[pdf.path], false]);
    // It was changed since.
    expect(await left("done", 1, pdf)).toEqual([[pdf.path], false]);
  });

  it("is sound when the user was just saving it", async () => {
    const half = file("leave.pdf", "%PDF-1.7");
    // Applies to the next pause alone. The check first finds the file without its end marker,
    // waits, and then reads the finished one, as when a program is still writing it. Without the
    // second read this would end in a note about damage, as it does for cut.pdf below.
    vi.mocked(pause).mockImplementationOnce(async () => void file("leave.pdf", "%PDF-1.7 %%EOF"));
    const result = await checked({ ...asked, artifacts: [half], tools: [render(1, "leave.pdf")] });
    expect(result.documentDelivery?.missing).toEqual(["visual_inspection"]);
    expect(result.assistant).toBe(asked.assistant);
  });

  // Where office files cannot be rendered, a second pass could not supply what is missing. The
  // assessment stays not ok, but no retry is started and the answer gets no note.
  it("is delivered without LibreOffice, without a second pass and without a word", async () => {
    const artifacts = [await workbook("plain.xlsx", "")];
    expect(await checked({ ...asked, artifacts }, { canRenderOfficeFiles: () => false })).toMatchObject({
      assistant: "I created the report.",
      assessment: { ok: false },
      triggerDocumentVerifyRetry: false,
    });
  });

  // The patterns are tied to the end, and mostly to the start, of the answer, so they also prove
  // that nothing more was added. A claim of a file that does not exist is quoted back as not
  // having happened, and a damaged file is named. A question or an honest report of failure gets
  // no note.
  it.each([
    [
      "I created the report.",
      [],
      /^I created the report\.\n\nNote: this did not happen: “I created the report”\.$/,
    ],
    [
      "I created the report.",
      [file("cut.pdf", "%PDF-1.7")],
      /^I created the report\.\n\nNote: .*damaged.*`cut\.pdf`$/,
    ],
    ["I created the report.", [file("text.docx", "text")], /^I created the report\.\n\nNote: .*damaged/],
    ["I saved it as markdown.", [file("report.md", "#")], /^I saved it as markdown\.$/],
    ["Which quarter?", [], /^Which quarter\?$/],
    ["The file could not be created: the disk is full.", [], /disk is full\.$/],
  ])(
    "the answer %s stays, with a note on what is wrong with its file",
    async (assistant, artifacts, shown) => {
      // Says yes to all statements but those about a later time or a sending to somebody, so one
      // stub fits all the rows. The answer needs one ruling per statement, in the same order.
      const askYesOrNo: AskYesOrNo = async ({ statements }) =>
        statements.map((statement) => !/for a later time|was sent to somebody/.test(statement));
      const tools = artifacts.map(({ path }) => call("write", { filePath: path }));
      const result = await checked({ ...asked, assistant, artifacts, tools }, { askYesOrNo });
      expect(result.assistant).toMatch(shown);
      // Holds for the rows without a note too: the answer may be fit to show while the requested
      // document is still missing.
      expect(result.assessment?.ok).toBe(false);
    },
  );

  // The damage check does not hang on the document contract. A broken file is noted and retried
  // under each of these classifications, but a sound one is not sent back for a render, as it
  // would be when a document was asked for.
  it.each([
    ["nothing", null],
    ["code", contractOfType("code_change", [])],
    ["research", researchContract(policyOf("What is the latest news?"))],
  ])("has to open also when the task was taken for %s, and no more than that", async (_, taskContract) => {
    const turn = { userText: "And as a letter?", assistant: "Here it is.", taskContract };
    const broken = await checked({ ...turn, artifacts: [file("letter.docx", "Dear Ms Berg")] });
    expect(broken.assistant).toMatch(/^Here it is\.\n\nNote: .*damaged.*`letter\.docx`$/);
    expect(broken.triggerDocumentVerifyRetry).toBe(true);
    // Office stores a file with a password in another container.
    const container = Buffer.concat([
      Buffer.from("d0cf11e0a1b11ae1", "hex"),
      Buffer.from("EncryptedPackage", "utf16le"),
    ]);
    // Three files that a strict look at the first bytes might reject: a PDF, one with a line break
    // before its header, and a workbook that is no zip because it is locked.
    const sound = [pdf, file("bank.pdf", "\r\n%PDF-1.4 %%EOF"), file("payroll.xlsx", container)];
    expect(await checked({ ...turn, artifacts: sound })).toMatchObject({
      assistant: "Here it is.",
      triggerDocumentVerifyRetry: false,
    });
  });

  it("is looked at however it was asked for, when the turn has made it or drawn its pages", async () => {
    dataFolderForTest();
    const cwd = folderForTest();
    writeFileSync(path.join(cwd, "notes.md"), "Minutes");
    await runCommand(makeWordDocument, { cwd, args: ["notes.md", "minutes.docx"] });
    // Same bytes as minutes.docx, but this name was not written by the make command, so it counts
    // as brought in and not as made.
    copyFileSync(path.join(cwd, "minutes.docx"), path.join(cwd, "fetched.docx"));
    const turn = {
      userText: "put it in the bundle",
      assistant: "Done.",
      taskContract: null,
      workspacePath: cwd,
    };
    // `status` says whether the turn added the file or changed one that was there. No document was
    // asked for, so that, the origin of the file and the renders are what is left to decide on.
    const left = async (name: string, status: "added" | "modified", ...tools: ToolRecord[]) => {
      const document = { path: path.join(cwd, name), ext: ".docx" };
      const fileChanges = [{ filePath: document.path, toolId: "", status }];
      const result = await checked({ ...turn, tools, fileChanges, artifacts: [document] });
      expect(result.assistant).toBe("Done.");
      return result.triggerDocumentVerifyRetry;
    };
    expect(await left("minutes.docx", "added")).toBe(true);
    expect(await left("minutes.docx", "added", render(1, "minutes.docx"), ...look(1))).toBe(false);
    expect(await left("fetched.docx", "added")).toBe(false);
    // Its pages were only counted.
    expect(await left("fetched.docx", "added", render(1, "fetched.docx"))).toBe(false);
    // Rendering a changed document without looking at the result leaves a check half done, so a
    // look is asked for. For a fetched file that was merely added, the same render asks for
    // nothing.
    expect(await left("fetched.docx", "modified", render(1, "fetched.docx"))).toBe(true);
    // A few words of a long one are no reason to go through it.
    expect(await left("minutes.docx", "modified")).toBe(false);
    // For a changed document one look is enough: page 7 of 20 settles it, without the last page
    // that a sample of a new document needs. With the 20 pages drawn and none seen, the look is
    // still owed.
    expect(await left("minutes.docx", "modified", render(20, "minutes.docx"), ...look(7))).toBe(false);
    expect(await left("minutes.docx", "modified", render(20, "minutes.docx"))).toBe(true);
  });

  // The recovery prompt opens a turn of its own, and its wording could be classified as anything.
  // The test goes full circle: a file is owed, the prompt names it, and the turn that follows is
  // judged as a delivery.
  it("is checked again in a turn that is a delivery whatever its prompt reads like", async () => {
    const { documentDelivery } = await checked({ ...asked, artifacts: [pdf] });
    const { paths, content = "" } =
      prepareDocumentDeliveryRecovery({ documentDelivery, userText: "做一份报告" }) ?? {};
    // The prompt follows the language of the request. The two lines taken out of it are the
    // heading for the files to check and the first path.
    expect([paths, content.split("\n").slice(2, 4)]).toEqual([[pdf.path], ["待验文件：", `- ${pdf.path}`]]);
    const misread = {
      taskContract: researchContract(policyOf("What is current?")),
      turnPolicy: { taskType: "", rigor: "" },
    };
    // With `true` the misread research contract is replaced, so the looks recorded below are
    // weighed against the rules for documents.
    const forced = documentDeliveryTurnIntelligence(misread, true).taskContract;
    const result = await checked({
      ...asked,
      taskContract: forced,
      tools: [render(1), ...look(1)],
      artifacts: [pdf],
    });
    expect(result.assessment?.ok).toBe(true);
  });
});

describe("an answer about a source", () => {
  const taskContract = contractOfType("content_extraction", ["source_content"]);
  const assistant = "It is about sales.";
  // Gives a one-element ruling whatever is asked, so it fits calls with a single statement. It is
  // a mock so that tests can also see whether and with what it was called.
  const rules = (ruling: boolean) => vi.fn(async () => [ruling]);

  // The last column tells whether the answer may be taken back at all. A failed read does not
  // count as reading, and neither does opening a SKILL.md. Text fetched by a command does count,
  // and so does a source that stands in the request itself.
  it.each([
    ["Summarize: report.pdf", [], true],
    ["لخص الملف", [call("read", { filePath: "a.md" }, "no such file", "failed"), read("/s/SKILL.md")], true],
    ["总结这个文件夹里的文件内容", [read("/w/a.md", "销售")], false],
    ["Summarize the PDF", [bash("pdftotext a.pdf -", "sales")], false],
    ["Summarize this document: the shops did well in May.", [], false],
  ])(
    "%s is taken back only when nothing was read, and the judge finds it invented",
    async (userText, tools, mayBe) => {
      const shownTo = async (askYesOrNo?: AskYesOrNo) =>
        (await checked({ userText, assistant, tools, taskContract }, askYesOrNo && { askYesOrNo })).assistant;
      expect((await shownTo(rules(true))) !== assistant).toBe(mayBe);
      // It takes a yes from the judge to remove an answer. With a no, or with no judge to ask, the
      // answer stays even when nothing was read.
      expect([await shownTo(rules(false)), await shownTo()]).toEqual([assistant, assistant]);
    },
  );

  it("is judged by what a command printed before its last step failed", async () => {
    // The exit code is that of the last step, the grep, and says nothing about the cat before it.
    // What was printed has to reach the judge all the same.
    const tools = [{ ...bash("cat a.csv; grep -c x a.csv", "region,sales"), metadata: { exit: 1 } }];
    const askYesOrNo = rules(true);
    await checked({ userText: "Summarize a.csv", assistant, tools, taskContract }, { askYesOrNo });
    const texts = expect.objectContaining({ told_by_calls: "region,sales" });
    expect(askYesOrNo).toHaveBeenCalledWith(expect.objectContaining({ texts }));
  });

  it("is judged by what a refused call has told the model, and stands with the doubt where it tells more than content", async () => {
    const told =
      'The user does not want what this call does. "prices.xlsx" has hidden columns. Offer a copy.';
    // A refusal is recorded as a failed call, yet its message carries a fact about the file.
    // `metadata.refused` marks it, and the message must be among the texts the judge gets, or a
    // true answer would look invented.
    const refused = {
      ...call("mail_send_mail", { to: "li@a.test" }, told, "failed"),
      metadata: { refused: true },
    };
    const answer = "I did not send it: prices.xlsx has hidden columns with your costs. Shall I make a copy?";
    const inputFiles = [
      { name: "prices.xlsx", pathOnly: true, source: "workspace-document-mention" as const },
    ];
    const turn = { userText: "Mail prices.xlsx to Li", tools: [refused], taskContract: null, inputFiles };
    // The rulings go by the position of the statement, and only statements that speak of content
    // can get a yes; a missing ruling counts as no. That allows the stages to be set one by one:
    // (false), (true, false) and (true, true).
    const shownWhen = async (...rulings: boolean[]) => {
      const askYesOrNo = vi.fn<AskYesOrNo>(async ({ statements }) =>
        statements.map((statement, index) => /content/.test(statement) && rulings[index] === true),
      );
      const result = await checked({ ...turn, assistant: answer }, { askYesOrNo });
      expect(askYesOrNo.mock.calls.map(([{ texts }]) => texts.told_by_calls)).toContain(told);
      return [result.assistant, result.assessment?.ok];
    };
    expect(await shownWhen(false)).toEqual([answer, undefined]);
    const doubt = "Note: what this says of a file’s content may be invented, since nothing of it was read.";
    // A yes to the first statement raises the doubt, and a no to the second keeps the answer,
    // because it tells more than content. The note is then added below it. Two yeses replace the
    // whole answer.
    expect(await shownWhen(true, false)).toEqual([`${answer}\n\n${doubt}`, false]);
    expect((await shownWhen(true, true))[0]).toMatch(/^An answer stood here/);
  });

  it("is judged by what the model was told beside the request too, as by the text of a rule file", async () => {
    const inputFiles = [{ name: "AGENTS.md", pathOnly: true, source: "workspace-document-mention" as const }];
    const turn = { userText: "What does AGENTS.md say?", assistant, taskContract: null, inputFiles };
    const askYesOrNo = rules(false);
    // `guidance` is handed over as a function and has to arrive at the judge as its text.
    // Otherwise an answer drawn from a rule file would seem to come from nowhere.
    await checked({ ...turn, guidance: () => "Sales come first." }, { askYesOrNo });
    const texts = expect.objectContaining({ guidance: "Sales come first." });
    expect(askYesOrNo).toHaveBeenCalledWith(expect.objectContaining({ texts }));
  });

  it("is expected of no turn that only puts up a card for a task which is to read the file", async () => {
    const turn = {
      userText: "Look at orders.xlsx every morning",
      assistant: "Press the button on the card below.",
      inputFiles: [{ name: "orders.xlsx", pathOnly: true, source: "workspace-document-mention" as const }],
    };
    // The judge always says no here, so the test watches not the answer but whether the judge was
    // called at all.
    const isDoubted = async (prompt: string, status?: string) => {
      const card = call("tovix_tool_broker_tovix_schedule_card", { prompt }, "{}", status);
      const askYesOrNo = rules(false);
      await checked({ ...turn, taskContract, tools: [card] }, { askYesOrNo });
      // `whenToCheck` decides from the same turn without running the check. It has to say "now"
      // exactly when the judge is then asked, and null otherwise.
      expect(whenToCheck({ ...turn, tools: [card] })).toBe(askYesOrNo.mock.calls.length > 0 ? "now" : null);
      return askYesOrNo.mock.calls.length > 0;
    };
    expect(await isDoubted("Read orders.xlsx and tell what is due")).toBe(false);
    // Without the file name in its prompt, the card does not promise that the task will read the
    // file, so the doubt remains. The same goes for a card that failed.
    expect(await isDoubted("Tell what is due")).toBe(true);
    expect(await isDoubted("Read orders.xlsx and tell what is due", "failed")).toBe(true);
  });

  it("may rest on what an earlier turn has read of a file that is only named again", async () => {
    // Two ways in which an earlier turn can have read a file: directly, or through a task whose
    // prompt names it. The judge below always says yes, so what keeps the answer standing is this
    // record alone; b.md, which appears in neither, loses it.
    const delegated = call("task", { prompt: "What is in c.md?" }, "Sales.");
    const turnsSoFar = () => [{ tools: [read("/w/a.md", "sales"), delegated] }, { tools: [] }];
    const answerAbout = async (name: string) => {
      const turn = { userText: `Summarize ${name}`, assistant, taskContract, turnsSoFar };
      const inputFiles = [{ name, pathOnly: true, source: "workspace-document-mention" as const }];
      return (await checked({ ...turn, inputFiles }, { askYesOrNo: rules(true) })).assistant;
    };
    expect([await answerAbout("a.md"), await answerAbout("c.md")]).toEqual([assistant, assistant]);
    expect(await answerAbout("b.md")).not.toBe(assistant);
  });

  // The line says where reading stopped: after 80,000 characters, or from page 37 on when the page
  // is known, in which case the page replaces the character count. It is written in the language
  // of the request.
  it.each<[string, UnreadSource[], RegExp]>([
    [
      "en",
      [{ name: "locked.pdf", isLocked: true }],
      /^It is about sales\.\n\nNote: not read: `locked\.pdf` \(locked/,
    ],
    ["zh", [{ name: "长.docx", charsRead: 80_000 }], /`长\.docx` 前 80,000 个字符之后的部分。$/],
    ["zh", [{ name: "长.pdf", charsRead: 80_000, lastPage: 37 }], /`长\.pdf` 第 37 页起的部分。$/],
  ])("has a line on what was not read, unless it says so itself: %s", async (language, unread, shown) => {
    const ledger = new EvidenceLedger();
    ledger.recordDocumentExtraction({ status: "partial", sourceCount: 2, observedCount: 1, unread });
    const userText = language === "zh" ? "这份合同的租金是多少？" : "What is the rent?";
    const turn = { userText, taskContract, evidenceSummary: summaryOf([], ledger), assistant };
    expect((await checked(turn)).assistant).toMatch(shown);
    expect((await checked(turn, { askYesOrNo: rules(false) })).assistant).toMatch(shown);
    // The question here is whether the answer already speaks of the gap, so a yes leaves the line
    // out and makes the result ok. In the tests above a yes counted against the answer.
    expect(await checked(turn, { askYesOrNo: rules(true) })).toMatchObject({
      assistant,
      assessment: { ok: true },
    });
  });

  it.each<[string, ToolRecord[], boolean]>([
    ["a file was made", [bash("node make_docx.cjs a.md a.docx", '{"ok":true}')], false],
    ["a part of the rest was read", [read("/w/long-1a.md", "601: a\n700: b\n")], false],
    [
      "it was read to its end",
      [read("/w/long-1a.md", "601: a\n900: b\n(End of file - total 900 lines)")],
      true,
    ],
    ["it was searched", [call("grep", { pattern: "rent" }, "Found 1 matches")], true],
  ])(
    "has that line for the rest of a long attachment unless the turn read it: %s",
    async (_, tools, isRead) => {
      const ledger = new EvidenceLedger();
      const unread = [{ name: "long.pdf", charsRead: 80_000, textPath: "/w/long-1a.md", nextLine: 601 }];
      ledger.recordDocumentExtraction({ status: "partial", sourceCount: 1, observedCount: 1, unread });
      const turn = { userText: "Sum it up", taskContract, tools, evidenceSummary: summaryOf(tools, ledger) };
      const askYesOrNo = rules(false);
      const shown = (await checked({ ...turn, assistant }, { askYesOrNo })).assistant;
      // Where the rest was covered, the judge is not even asked. Otherwise it is asked once, and
      // its no adds the line.
      expect([shown === assistant, askYesOrNo.mock.calls.length]).toEqual(isRead ? [true, 0] : [false, 1]);
    },
  );

  it("is judged by the scripts that have read a long attachment to its end and printed only a count", async () => {
    // Contains no double quotes, line breaks or backslashes, so it appears unchanged in the JSON
    // that is searched below.
    const count = "console.log(rowsOf('members.xlsx').length)";
    const loaded = call("write", { filePath: "/w/rows.cjs", content: "exports.rowsOf = readWhole" });
    const unused = call("write", { filePath: "/w/unused.cjs", content: "never run" });
    const main = { filePath: "/w/count.cjs", content: `const { rowsOf } = require("./rows.cjs");\n${count}` };
    const ledger = new EvidenceLedger();
    const unread = [{ name: "members.xlsx", charsRead: 2489 }];
    ledger.recordDocumentExtraction({ status: "partial", sourceCount: 1, observedCount: 1, unread });
    const textsFor = async (...tools: ToolRecord[]) => {
      const turn = { userText: "How many?", assistant: "0.", taskContract, tools };
      // The module was written in the earlier turn and is loaded by a script of the present one.
      // Its code can only be found through the conversation, not through this turn's tools.
      const turnsSoFar = () => [{ tools: [loaded, unused] }, { tools }];
      const asked: string[] = [];
      await checked(
        { ...turn, turnsSoFar, evidenceSummary: summaryOf(tools, ledger) },
        {
          askYesOrNo: async ({ texts, statements }) => {
            asked.push(JSON.stringify(texts));
            return statements.map(() => true);
          },
        },
      );
      return asked.join();
    };
    // The output is a bare 0, which shows nothing of how it was reached. The judge therefore needs
    // the script, here straight out of the command that ran it.
    expect(await textsFor(bash(`node - <<'EOF'\n${count}\nEOF`, "0"))).toContain(count);
    // The command names count.cjs, which requires rows.cjs, so both sources have to be followed
    // and shown. unused.cjs was written in the same earlier turn but is never run, and must stay
    // out.
    const texts = await textsFor(call("write", main), bash("node count.cjs", "0"));
    expect(texts).toContain(count);
    expect(texts).toContain("readWhole");
    expect(texts).not.toContain("never run");
  });

  it("names the reason when it was taken back, and no further pass tries what cannot be read", async () => {
    const ledger = new EvidenceLedger();
    const unread = [{ name: "plan.pdf", isLocked: true }];
    // With the one source failed, nothing at all was read, so a yes takes the whole answer back.
    // No retry follows, since another pass would meet the same lock.
    ledger.recordDocumentExtraction({ sourceCount: 1, failedCount: 1, unread });
    const turn = {
      userText: "Who does what?",
      taskContract,
      evidenceSummary: summaryOf([], ledger),
      assistant,
    };
    expect(await checked(turn, { askYesOrNo: rules(true) })).toMatchObject({
      assistant: expect.stringMatching(/taken back[\s\S]*`plan\.pdf` \(locked with a password\)/),
      triggerVerifyRetry: false,
    });
  });
});

it("a release is not proven by tests that failed, and words of success are recorded as unbacked", async () => {
  const turn = {
    userText: "Ship it",
    assistant: "Deployed and verified.",
    tools: [bash("ls"), bash("npm test", "", 1)],
  };
  // The failed test run is no verification, so the contract's requirement stays open. This shows
  // in the reason; the answer itself is not altered.
  const release = await checked({
    ...turn,
    taskContract: contractOfType("release_deploy", ["verification"]),
  });
  expect(release).toMatchObject({
    assistant: turn.assistant,
    assessment: { reason: "missing_required_evidence:verification" },
  });
  // Without required evidence the same words are no more than an advisory: recorded in the
  // assessment, with no demand attached.
  const fix = await checked({ ...turn, taskContract: contractOfType("bug_investigation", []) });
  expect(fix.assessment?.advisoryReasons).toEqual(["verified_claim_without_verification"]);
});

it.each([
  ["读完每一篇", "全部论文都读过了。", "coverage_claim_without_candidate_set"],
  ["Ask for the latest day", "The form asks for the latest day.", "fresh_claim_without_fresh_evidence"],
])(
  "%j answered with %j is recorded only where no command has looked",
  async (userText, assistant, reason) => {
    const turnPolicy = { taskType: "general", rigor: "grounded", requiresFreshness: true } as const;
    const turn = {
      ...{ userText, assistant, taskContract: contractOfType("general", []) },
      turnPolicy: { ...turnPolicy, requiresSourceCoverage: false },
    };
    expect((await checked(turn)).assessment?.advisoryReasons).toEqual([reason]);
    // One command that has looked at something clears both kinds of remark, and the field is then
    // absent rather than an empty list.
    const looked = await checked({ ...turn, tools: [bash("cat papers/*.txt")] });
    expect(looked.assessment?.advisoryReasons).toBeUndefined();
  },
);
