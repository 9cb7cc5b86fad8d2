/*
 * Checks that numbers, references and tables of contents in a Word file stay right when its
 * paragraphs are changed, added, struck out or moved. Small builders join raw WordprocessingML
 * strings into bare zip packages, and `desk` stores one of them as a.docx in a scratch folder. Its
 * `change` runs the replace command and hands back the JSON answer, while `fields` and `lines`
 * turn the written XML into plain text to compare. Many tests do the same change twice, plainly
 * and with "--track Ann", and then settle the tracked copy by "--final" or a rejection. Files keep
 * fixed names within a folder and are written over, so the order of steps inside a test matters.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer } from "docx";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { replaceText } from "../templates/replace-text.ts";
import { rejectAll } from "../testing/rejected.ts";
import { commentDocument } from "./comments.ts";

/**
 * These builders escape nothing, so text passed to them must already be valid inside XML.
 */
const run = (content: string) => `<w:r>${content}</w:r>`;
/**
 * Without `xml:space="preserve"` the spaces at the ends of a run would be lost, as in "More work
 * is paid under " right before a field.
 */
const words = (text: string) => run(`<w:t xml:space="preserve">${text}</w:t>`);
const mark = (type: string) => run(`<w:fldChar w:fldCharType="${type}"/>`);
/**
 * Leaves the field open after its separator: what follows is the shown result until a
 * `mark("end")`. This lets a field hold other fields or run over several paragraphs, but the
 * caller has to close it.
 */
const begin = (instruction: string) =>
  `${mark("begin")}${run(`<w:instrText>${instruction}</w:instrText>`)}${mark("separate")}`;
/**
 * A whole field in one paragraph. `shown` is the stored result, which need not agree with what the
 * instruction would give now; tests with outdated references rely on that.
 */
const field = (instruction: string, shown: string) => `${begin(instruction)}${words(shown)}${mark("end")}`;
const paragraph = (style: string, content: string) =>
  `<w:p><w:pPr><w:pStyle w:val="${style}"/></w:pPr>${content}</w:p>`;

/**
 * The tests tell lines of the contents from headings by this tab: `lines` turns it into "\t", and
 * headings have none.
 */
const TAB = run("<w:tab/>");
const TITLES = ["Scope", "Fees", "Term"];

/**
 * Declares the `w` prefix on the root element, since the strings of the other builders use it
 * without declaring it.
 */
const inWord = (name: string, content: string) =>
  `<w:${name} xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">${content}</w:${name}>`;

/**
 * Three articles, a table of contents that begins and ends in its own lines, and "§ 2 (2)", half of which is typed. `added`
 * stands before the second.
 */
async function sampleContract(added = ""): Promise<Uint8Array> {
  // Each line has the number as typed text, the title, and the page as a PAGEREF field to the
  // bookmark of the same index, as in "§ 2", tab, "Fees", tab, "1".
  const lines = TITLES.map((title, index) => {
    const line = `${words(`§ ${index + 1}`)}${TAB}${words(title)}${TAB}${field(`PAGEREF _Toc${index}`, "1")}`;
    // The TOC field opens in the first line and closes in the third, so taking out either of these
    // paragraphs would leave half a field unless the mark is carried over to another one.
    const [start, end] = [index ? "" : begin('TOC \\o "1-3"'), index === 2 ? mark("end") : ""];
    return paragraph("TOC1", start + line + end);
  });
  // The bookmark surrounds the title alone. The number is no text of the paragraph but comes from
  // its style, so "REF _Toc1 \r" is needed to show "§ 2".
  const heading = (index: number) =>
    `<w:bookmarkStart w:id="${index}" w:name="_Toc${index}"/>${words(TITLES[index] ?? "")}<w:bookmarkEnd w:id="${index}"/>`;
  // Counted by the styles, this gives § 1 with one clause, § 2 with (1) the fee and (2) the hour,
  // and § 3 with one clause. In "§ 2 para. 2." the "§ 2" is a field and "para. 2." plain text, so
  // only the first half can follow a move by itself.
  const clauses = [
    paragraph("Heading1", heading(0)),
    paragraph(
      "Clause",
      words("More work is paid under ") + field("REF _Toc1 \\r", "§ 2") + words(" para. 2."),
    ),
    added + paragraph("Heading1", heading(1)),
    paragraph("Clause", words("The fee is 300 euros.")),
    paragraph("Clause", words("An hour costs 40 euros.")),
    paragraph("Heading1", heading(2)),
    paragraph("Clause", words("One year.")),
  ];
  // The place in the list is also the numbering level: Heading1 counts at 0, Clause at 1 and Item
  // at 2. Level 0 is falsy, which is how the first style gets the built-in name "heading 1".
  const styles = ["Heading1", "Clause", "Item"].map(
    (id, level) =>
      `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${level ? id : "heading 1"}"/><w:pPr><w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="1"/></w:numPr></w:pPr></w:style>`,
  );
  // Each level shows its own counter only, so the second clause of the second article reads "(2)"
  // and not "§ 2 (2)". Items count in letters, as "a)" and "b)".
  const levels = ["§ %1", "(%2)", "%3)"].map(
    (text, level) =>
      `<w:lvl w:ilvl="${level}"><w:numFmt w:val="${level < 2 ? "decimal" : "lowerLetter"}"/><w:lvlText w:val="${text}"/></w:lvl>`,
  );
  const lists = `<w:abstractNum w:abstractNumId="0">${levels.join("")}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`;
  return new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file("word/document.xml", inWord("document", `<w:body>${[...lines, ...clauses].join("")}</w:body>`))
    .file("word/styles.xml", inWord("styles", styles.join("")))
    .file("word/numbering.xml", inWord("numbering", lists))
    .generateAsync({ type: "uint8array" });
}

/** Four figures, and three sources of which the text cites the second. */
async function thesis(): Promise<Uint8Array> {
  // Only the last digit is a SEQ field; "图 1-" before it is typed. The captions read 图 1-1 A to 图
  // 1-4 D.
  const figures = ["A", "B", "C", "D"].map((name, index) =>
    paragraph("Caption", words("图 1-") + field("SEQ 图", `${index + 1}`) + words(` ${name}`)),
  );
  // Kim is the second paragraph of the list, hence "[2]", and the only one with a bookmark for the
  // citation to lead to.
  const sources = ["Ito", "Kim", "Lee"].map((name) =>
    paragraph(
      "Source",
      name === "Kim"
        ? `<w:bookmarkStart w:id="1" w:name="_Ref1"/>${words(name)}<w:bookmarkEnd w:id="1"/>`
        : words(name),
    ),
  );
  // The figures are cited in plain text in several forms: alone, as a range whose second end lacks
  // the sign (图1-2–1-4), and with letters behind the numbers (图1-3a~1-4b). Only the "[2]" at the
  // end is a field.
  const text =
    words("见图1-2，有两处；参见图1-3。范围为图1-2–1-4、图1-3a~1-4b。已知") +
    field("REF _Ref1 \\r", "[2]") +
    words("。");
  const body = [paragraph("Text", text), ...figures, ...sources].join("");
  // No level is given here, which means level 0, the one that the list below defines as "[%1]".
  const style =
    '<w:style w:type="paragraph" w:styleId="Source"><w:name w:val="Source"/><w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr></w:style>';
  const list =
    '<w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:numFmt w:val="decimal"/><w:lvlText w:val="[%1]"/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>';
  return new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file("word/document.xml", inWord("document", `<w:body>${body}</w:body>`))
    .file("word/styles.xml", inWord("styles", style))
    .file("word/numbering.xml", inWord("numbering", list))
    .generateAsync({ type: "uint8array" });
}

/**
 * Each call makes a folder of its own, so tests don't see each other's files. The document comes
 * from a callback, which lets a test build or alter its package first; it is stored as a.docx.
 */
async function desk(contract = () => sampleContract()) {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  writeFileSync(at("a.docx"), await contract());
  // Gives an empty string when the package has no document part, so a comparison fails on its
  // content and not on a missing value.
  const xmlOf = async (name: string) =>
    (await (await JSZip.loadAsync(readFileSync(at(name)))).file("word/document.xml")?.async("string")) ?? "";
  return {
    at,
    /** The clause with these words, whose fields stand in braces. */
    async fields(name: string, words = "More work") {
      // Finds only paragraphs whose tag has no attributes, which is the form the builders write.
      // The `s` flag lets a paragraph run over line breaks.
      const clauses = (await xmlOf(name)).match(/<w:p>.*?<\/w:p>/gs) ?? [];
      // Searches the raw XML, so the words must stand within one run. An element name works as
      // well: the comment test looks for "commentReference". The first match wins.
      const clause = clauses.find((one) => one.includes(words)) ?? "";
      // Begin and end marks have to become braces before the last step strips the remaining tags.
      // Instructions go together with their text, which leaves "under {§ 2} para. 2." for a live
      // reference and no braces for a typed one. Struck text is kept, so leftovers of a tracked
      // change show up.
      return clause
        .replace(/<w:fldChar w:fldCharType="begin"\/>/g, "{")
        .replace(/<w:fldChar w:fldCharType="end"\/>/g, "}")
        .replace(/<w:instrText.*?<\/w:instrText>|<[^>]+>/gs, "");
    },
    // `line` reads like a command line, "a.docx b.docx --track Ann": the source, the target, then
    // the options. It is split at single spaces, so no name or option value may contain one.
    // Source and target may be the same file.
    async change(line: string, changes: Record<string, string>) {
      // The keys are the phrases to find and the values what replaces them. A line end in a value
      // makes a new paragraph, and an empty value strikes the phrase out.
      writeFileSync(at("c.json"), JSON.stringify(changes));
      const [from = "", to = "", ...options] = line.split(" ");
      // The command takes the JSON file between source and target, so the two names from `line`
      // are put on either side of it.
      const { stdout } = await runCommand(replaceText, { cwd, args: [from, "c.json", to, ...options] });
      return JSON.parse(stdout);
    },
    /** Its lines, with what is struck out in "-[]" and what is new in "+[]", and how often fields begin and end. */
    async lines(name: string) {
      // The counts look at the whole document at once, because the contents field begins in one
      // paragraph and ends in another.
      const xml = await xmlOf(name);
      const countOf = (kind: string) => xml.split(`w:fldCharType="${kind}"`).length - 1;
      expect(countOf("begin")).toBe(countOf("end"));
      // Word would write the table of contents over it.
      expect(xml).not.toMatch(/"Heading1"\/>(?:(?!<\/w:p>).)*fldChar/);
      // Paragraph properties have to go first: they may hold an ins or del mark for the
      // paragraph's own end, which would otherwise show as an unclosed "+[". The space behind
      // `ins|del` keeps that pattern from matching `w:instrText` and `w:delText`.
      return (xml.match(/<w:p>.*?<\/w:p>/gs) ?? []).map((one) =>
        one
          .replace(
            /<w:(?:pPr>.*?<\/w:pPr|instrText.*?<\/w:instrText|delInstrText.*?<\/w:delInstrText)>/gs,
            "",
          )
          .replace(/<w:tab\/>/g, "\t")
          .replace(/<w:(ins|del) .*?>/g, (_, kind) => (kind === "ins" ? "+[" : "-["))
          .replace(/<\/w:(?:ins|del)>/g, "]")
          .replace(/<[^>]+>/g, ""),
      );
    },
  };
}

/** Cites by a program for references, which has made each number of its first citation a link. */
function manuscript(isListLive: boolean): Promise<Uint8Array> {
  // One outer field surrounds the whole "[1,3]", and two link fields for the single numbers are
  // nested in it. Its end stands behind the closing bracket, so the full stop is outside.
  const text = [
    words("Rain matters ") + begin("ADDIN CITE A") + words("[") + field("HYPERLINK \\l A", "1"),
    `${words(",")}${field("HYPERLINK \\l C", "3")}${words("]")}${mark("end")}${words(".")}`,
  ].join("");
  const entries = ["[1] Ito. Rain.", "[2] Kim. Snow.", "[3] Lee. Hail."].map(words);
  // A live list is one field that opens in the first entry and closes in the last; otherwise the
  // same entries are plain typed paragraphs. The shown text is the same both ways.
  const list = isListLive
    ? [begin("ADDIN LIST") + entries[0], entries[1], entries[2] + mark("end")]
    : entries;
  // The second citation is a single field without inner links, so both shapes are tested side by
  // side.
  const lines = [text, words("Wind is mild ") + field("ADDIN CITE B", "[2]"), words("Sources"), ...list];
  return new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file(
      "word/document.xml",
      inWord("document", `<w:body>${lines.map((one) => paragraph("Text", one ?? "")).join("")}</w:body>`),
    )
    .generateAsync({ type: "uint8array" });
}

test.each([false, true])(
  "a source that is typed among live ones leaves no citation unnamed that means another one now (live list: %s)",
  async (isListLive) => {
    const { change } = await desk(() => manuscript(isListLive));
    const liveCitations = expect.stringContaining("reference manager");
    // Fog is typed in as [2], and the writer moves Kim to [3] and Lee to [4]. The stored citations
    // [1,3] and [2] now point at Kim and Fog instead of Lee and Kim, which is why both lines are
    // expected.
    const inserted = {
      "[1] Ito. Rain.": "[1] Ito. Rain.\n[2] Bo. Fog.",
      "[2] Kim": "[3] Kim",
      "[3] Lee": "[4] Lee",
    };
    for (const option of ["", " --track Ann"])
      expect(await change(`a.docx b.docx${option}`, inserted)).toMatchObject({
        linesToCheck: ["Rain matters [1,3].", "Wind is mild [2]"],
        liveCitations,
      });
    // A source added at the end shifts no number, yet the note about live citations still comes. A
    // change of a word in the text, below, brings no such note.
    const last = { "[3] Lee. Hail.": "[3] Lee. Hail.\n[4] Bo. Fog." };
    expect(await change("a.docx b.docx", last)).toMatchObject({ liveCitations });
    expect(await change("a.docx b.docx", { matters: "counts" })).not.toHaveProperty("liveCitations");
  },
);

test("a clause is named whose number is typed behind a counted reference to its article", async () => {
  const { change, lines } = await desk();
  // The new paragraph becomes § 2 (2), so the clause about the hour moves from (2) to (3), while
  // the typed "para. 2." still says 2.
  const added = { "The fee is 300 euros.": "The fee is 300 euros.\nIt is due in May." };
  // What stands behind the line end is a clause of its own, too.
  for (const one of [added, { "fee is 300": "fee is fair.\nIt is 300" }])
    for (const option of ["", " --track Ann"]) {
      // The brackets ⟦ ⟧ surround just the typed part that may be wrong. The "§ 2" before them is
      // a field and right already. Only "(3)" is given as the new number because the article's own
      // number is the same.
      expect(await change(`a.docx b.docx${option}`, one)).toMatchObject({
        numbersChanged: { "§ 2 (2)": "(3)" },
        linesToCheck: ["More work is paid under § 2 ⟦para. 2.⟧"],
      });
      // Settles the file in place, so the tracked and the plain run can be held to the same number
      // of paragraphs.
      await change("b.docx b.docx --final", {});
      // Three lines of contents, the seven paragraphs of the sample and the new one make 11.
      expect(await lines("b.docx")).toHaveLength(11);
    }
  // The article gets a new number at the same time.
  const both = { ...added, Scope: "Aim\nWe help.\nScope" };
  // "Aim" becomes § 1 and pushes Fees to § 3. The field follows by itself, so the line is reported
  // as "§ 3", still with the typed "para. 2." marked.
  expect(await change("a.docx b.docx", both)).toMatchObject({
    linesToCheck: ["More work is paid under § 3 ⟦para. 2.⟧"],
  });
  const hour = "An hour costs 40 euros.";
  expect(await change("a.docx b.docx", { [hour]: "" })).toMatchObject({
    numbersChanged: { "§ 2 (2)": "taken out" },
    linesToCheck: ["More work is paid under § 2 ⟦para. 2.⟧"],
  });
  // The same number means another clause by now.
  const moved = { [hour]: "", "One year.": `One year.\n${hour}` };
  // Behind "One year.", which is § 3 (1), the moved clause is § 3 (2). This time the article is
  // named as well, since that has changed too.
  expect(await change("a.docx b.docx", moved)).toMatchObject({
    numbersChanged: { "§ 2 (2)": "§ 3 (2)" },
    linesToCheck: ["More work is paid under § 2 ⟦para. 2.⟧"],
  });
});

// `result` is what `fields` gives: braces around "§ 2" mean that the reference is still a live
// field, and no braces that it has become text or is gone.
test.each<{ of: string; changes: Record<string, string>; result: string }>([
  {
    of: "names another clause becomes a text",
    changes: { "under § 2 para. 2.": "under § 3." },
    result: "More work is paid under § 3.",
  },
  {
    of: "is struck out leaves nothing behind",
    changes: { " under § 2 para. 2.": "." },
    result: "More work is paid.",
  },
  {
    of: "stands between new words keeps its own",
    changes: { "under § 2 para. 2.": "as § 2 says." },
    result: "More work is paid as {§ 2} says.",
  },
  {
    of: "stands between Chinese words is still one",
    changes: { "More work is paid under § 2 para. 2.": "依照§ 2第2款,More work另行付费。" },
    result: "依照{§ 2}第2款,More work另行付费。",
  },
])("a counted reference that $of, with tracked changes too", async ({ changes, result }) => {
  const { change, fields } = await desk();
  // Holds the braces of the live reference too, so the comparison at the end also demands that the
  // field itself comes back.
  const original = await fields("a.docx");
  await change("a.docx b.docx", changes);
  expect(await fields("b.docx")).toBe(result);
  // Settling the tracked copy must give the same text as the untracked change did, fields
  // included.
  await change("a.docx c.docx --track Ann", changes);
  await change("c.docx d.docx --final", {});
  expect(await fields("d.docx")).toBe(result);
  // Swaps each pair so that the new words are replaced by the old ones. The same author applies it
  // to the tracked copy, and as `fields` also shows struck text, a remnant of either change would
  // make the result differ from the original.
  const back = Object.entries(changes).map(([from, to]) => [to, from]);
  await change("c.docx e.docx --track Ann", Object.fromEntries(back));
  expect(await fields("e.docx")).toBe(original);
});

// Without `note` the answer must have none, as when a title alone changes. When the first and last
// headings go, the lines that held the begin and the end of the contents field go with them;
// `lines` fails if either mark is lost.
test.each<{ after: string; changes: Record<string, string>; contents: string[]; note?: unknown }>([
  {
    after: "new headings at both ends",
    changes: {
      Scope: "Aim\nWe help.\nScope",
      "One year.": "One year.\nIt may grow.",
      Term: "Law\nOurs.\nTerm",
    },
    contents: ["§ 1\tAim\t1", "§ 2\tScope\t1", "§ 3\tFees\t1", "§ 4\tLaw\t1", "§ 5\tTerm\t1"],
    note: expect.stringContaining("table of contents"),
  },
  {
    after: "the first and the last are struck out",
    changes: { Scope: "", "More work is paid under § 2 para. 2.": "", Term: "", "One year.": "Bye." },
    contents: ["§ 1\tFees\t1"],
    note: expect.stringContaining("table of contents"),
  },
  {
    after: "one has another name",
    changes: { Fees: "Prices" },
    contents: ["§ 1\tScope\t1", "§ 2\tPrices\t1", "§ 3\tTerm\t1"],
  },
])("the table of contents shows $after", async ({ changes, contents, note }) => {
  const { change, lines } = await desk();
  expect((await change("a.docx b.docx", changes)).note).toEqual(note);
  // Only lines of the contents contain a tab, so this filter leaves out the headings and clauses.
  expect((await lines("b.docx")).filter((line) => line.includes("\t"))).toEqual(contents);
  // The tracked way has to end in the same contents once it is settled.
  await change("a.docx tracked.docx --track Ann", changes);
  await change("tracked.docx final.docx --final", {});
  expect((await lines("final.docx")).filter((line) => line.includes("\t"))).toEqual(contents);
});

test("a final text has what the other side added in its table of contents, and names what that leaves wrong", async () => {
  // The tag is left open on purpose: closed with "/>" it marks the paragraph's end as new, and
  // with ">" it surrounds the heading's words.
  const isNew = '<w:ins w:id="90" w:author="Bo"';
  const theirs = `<w:p><w:pPr><w:pStyle w:val="Heading1"/><w:rPr>${isNew}/></w:rPr></w:pPr>${isNew}>${words("Safety")}</w:ins></w:p>`;
  // Bo's heading "Safety" stands before Fees but has no line in the contents yet. The typed "§ 3"
  // in the clause above it was written when Term was the third article.
  const { change, lines } = await desk(() =>
    sampleContract(paragraph("Clause", words("It ends under § 3.")) + theirs),
  );
  // With Safety taken in, Fees is § 3 and Term § 4, so the typed "§ 3" now leads to the wrong
  // article.
  expect((await change("a.docx b.docx --final", {})).linesToCheck).toContain("ends under § 3.");
  const contents = ["§ 1\tScope\t1", "§ 2\tSafety\t1", "§ 3\tFees\t1", "§ 4\tTerm\t1"];
  expect((await lines("b.docx")).filter((line) => line.includes("\t"))).toEqual(contents);
  // What was put right before is not named again.
  await change("a.docx c.docx --track Ann", { "under § 3": "under § 4" });
  // Ann has already moved the number to § 4 in a tracked change, which agrees with the final
  // count.
  expect((await change("c.docx d.docx --final", {})).linesToCheck).not.toContain("ends under § 4.");
  // A heading that has got other words meanwhile is counted too.
  await change("a.docx e.docx --track Ann", { Fees: "Prices" });
  await change("e.docx f.docx --final", {});
  // The renamed heading gets both its new words and its new number in the contents, since Safety
  // stands before it.
  expect(await lines("f.docx")).toContain("§ 3\tPrices\t1");
});

test("a final text names no reference to the clause above a new one, which is about the same as before", async () => {
  // A typed range over both clauses of § 2, placed in the first article. The tracked run below
  // widens it to "(1) to (3)" and turns "para. 2" into "para. 3" while it adds a clause between
  // the two.
  const { change } = await desk(() => sampleContract(paragraph("Clause", words("As in § 2 (1) to (2)."))));
  await change("a.docx b.docx --track Ann", {
    "The fee is 300 euros.": "The fee is 300 euros.\nIt is paid in May each year.",
    "(1) to (2)": "(1) to (3)",
    "para. 2": "para. 3",
  });
  // The new paragraph is § 2 (2) and the hour § 2 (3). The writer has already put both references
  // right, so the answer tells the changed number but lists no line.
  const answer = await change("b.docx c.docx --final", {});
  expect(answer.numbersChanged).toEqual({ "§ 2 (2)": "(3)" });
  for (const name of ["clausesAboutOther", "linesToCheck"]) expect(answer).not.toHaveProperty(name);
});

test("a contract that comes with old contents and references has them right in a final text and a PDF", async () => {
  // Safety and its clause are put in without touching the contents or the reference, so these
  // still show the numbers of a contract with three articles.
  const contract = await JSZip.loadAsync(
    await sampleContract(paragraph("Heading1", words("Safety")) + paragraph("Clause", words("Be careful."))),
  );
  // Cuts both bookmark tags with id 2 out of the body, beginning at the last heading. The contents
  // still refer to `_Toc2`, which now exists nowhere, so Term has to be found in another way.
  const { at, change, lines, fields } = await desk(async () => {
    const xml = (await contract.file("word/document.xml")?.async("string")) ?? "";
    // Its place is gone with the heading that the other side has struck out and written anew.
    const last = xml.lastIndexOf('<w:bookmarkStart w:id="2"');
    const text = xml.slice(0, last) + xml.slice(last).replace(/<w:bookmark\w+ w:id="2".*?>/g, "");
    return contract.file("word/document.xml", text).generateAsync({ type: "uint8array" });
  });
  // Leaves off the page number at the end of a line, so that only numbers and titles are compared.
  const contentsOf = async (name: string) =>
    (await lines(name)).filter((line) => line.includes("\t")).map((line) => line.replace(/\t1$/, ""));
  // `old` is what the file comes with, and `right` what its headings give once Safety is counted
  // as § 2.
  const [old, right] = [
    ["§ 1\tScope", "§ 2\tFees", "§ 3\tTerm"],
    ["§ 1\tScope", "§ 2\tSafety", "§ 3\tFees", "§ 4\tTerm"],
  ];
  // Another change leaves them alone.
  expect(await change("a.docx b.docx --track Ann", { "300": "500" })).not.toHaveProperty("note");
  expect(await contentsOf("b.docx")).toEqual(old);
  await change("b.docx c.docx --final", {});
  expect(await contentsOf("c.docx")).toEqual(right);
  // The reference is renewed along with the contents: Fees is now the third article.
  expect(await fields("c.docx")).toBe("More work is paid under {§ 3} para. 2.");
  // Renaming a heading in tracked changes touches the contents too. After everything is rejected
  // they must be as they came, outdated numbers included.
  await change("a.docx b.docx --track Ann", { Fees: "Prices" });
  await rejectAll(at("b.docx"), at("r.docx"));
  expect(await contentsOf("r.docx")).toEqual(old);

  writeFileSync(at("soffice"), '#!/bin/sh\nmkdir -p "$6" && cp "$7" "$6/document.pdf"', { mode: 0o755 });
  // `at("")` is the scratch folder itself, so the variable names the folder that holds the script.
  const env = { ...process.env, TOVIX_LIBREOFFICE_PROGRAM: at("") };
  const toPdf = async (name: string) =>
    JSON.parse((await runCommand(convertDocument, { cwd: at(""), args: [name, "o.pdf"], env })).stdout);
  // The renewed contents go into the copy that is converted, and the note tells so.
  expect((await toPdf("a.docx")).note).toContain("renewed in the PDF only");
  expect(await contentsOf("o.pdf")).toEqual(right);
  // Words that somebody has written there stay, until they are called old.
  await change("a.docx b.docx", { "Fees\t": "Prices\t" });
  // The key "Fees\t" used above matches the line of the contents alone, since the heading has no
  // tab. Both ways of finishing then report the differing words and what the heading would give,
  // but leave "Prices" as written.
  for (const answer of [await toPdf("b.docx"), await change("b.docx c.docx --final", {})])
    expect(answer.contentsToCheck).toEqual({ "Prices\t": "Fees\t" });
  for (const name of ["o.pdf", "c.docx"]) expect(await contentsOf(name)).toContain("§ 3\tPrices");
  // The answer's pair can be used as the next change as it stands; afterwards the contents agree
  // with the headings.
  await change("c.docx d.docx", { "Prices\t": "Fees\t" });
  expect(await contentsOf("d.docx")).toEqual(right);
});

// Runs the real converter, so it is left out where soffice can't be found.
test.skipIf(lacksPrograms("soffice"))(
  "a PDF has the pages of its contents as they are, whichever program saved them (needs LibreOffice)",
  async () => {
    // Puts a hidden-on-web property into every run of the piece it gets, here the tab and the page
    // field.
    const hidden = (xml: string) => xml.replaceAll("<w:r>", "<w:r><w:rPr><w:webHidden/></w:rPr>");
    const link = (content: string) => `<w:hyperlink w:anchor="_Toc0">${content}</w:hyperlink>`;
    const page = run("<w:tab/><w:t>9</w:t>");
    // Three shapes of the same line, each with the outdated page 9: a hidden tab and a page field,
    // a page field that takes in the tab as well, and a bare number without any page field.
    const lineOf = {
      "word.docx": link(words("Scope") + hidden(TAB + field("PAGEREF _Toc0", "9"))),
      "libre.docx": link(words("Scope") + begin("PAGEREF _Toc0") + page + mark("end")),
      "plain.docx": link(words("Scope") + page),
    };
    // Each heading starts a page of its own. With the contents on page 1, Scope has to be on 2 and
    // Fees on 3.
    const heading = (content: string) =>
      paragraph("Heading1", content).replace("</w:pPr>", "<w:pageBreakBefore/></w:pPr>");
    const cwd = scratchFolder();
    // A real program opens these files, so they start from a whole package written by docx and not
    // from the bare zips used elsewhere.
    const empty = await Packer.toBuffer(new Document({ sections: [{ children: [] }] }));
    for (const [name, line] of Object.entries(lineOf)) {
      // The contents are opened and closed around a single line, so Fees has no entry yet.
      const contents = paragraph("TOC1", begin('TOC \\o "1-3"') + line + mark("end"));
      const place = '<w:bookmarkStart w:id="0" w:name="_Toc0"/>';
      const scope = heading(`${place}${words("Scope")}<w:bookmarkEnd w:id="0"/>`);
      const file = await JSZip.loadAsync(empty);
      const text = (await file.file("word/document.xml")?.async("string")) ?? "";
      // Since then a heading has come.
      const body = `<w:body>${contents}${scope}${heading(words("Fees"))}`;
      file.file("word/document.xml", text.replace("<w:body>", body));
      writeFileSync(path.join(cwd, name), await file.generateAsync({ type: "uint8array" }));
    }
    // The command takes pairs of source and target, so one run converts all three files.
    const args = Object.keys(lineOf).flatMap((name) => [name, `${name}.pdf`]);
    await runCommand(convertDocument, { cwd, args, env: process.env });
    for (const name of Object.keys(lineOf)) {
      const { document } = await openPdf(readFileSync(path.join(cwd, `${name}.pdf`)));
      const { items } = await (await document.getPage(1)).getTextContent();
      // Text items without `str` count as empty. Page 1 holds the contents, and the check below
      // folds spaces and leader dots into one space before it looks for "Scope 2" and "Fees 3".
      const text = items.map((item) => ("str" in item ? item.str : "")).join("");
      expect(text.replace(/[\s.]+/g, " "), name).toMatch(/Scope ?2.*Fees ?3/);
    }
  },
);

test("a final text leads to the article that the other side has moved, wherever its bookmark stayed", async () => {
  // Marks a paragraph as inserted or struck out in both places where Word keeps this: on the
  // paragraph's end and around its runs. The second pattern is greedy, so it wraps everything from
  // the first run to the last, with any bookmark tag between them.
  const marked = (kind: string, one: string) =>
    one
      .replace("</w:pPr>", `<w:rPr><w:${kind} w:id="90" w:author="Bo"/></w:rPr></w:pPr>`)
      .replace(/<w:r>.*<\/w:r>/s, (runs) => `<w:${kind} w:id="91" w:author="Bo">${runs}</w:${kind}>`);
  const bookmark = /<w:bookmark\w+ [^>]*>/g;
  // A moved heading exists twice, struck out at its old place and inserted at the new one. Each
  // round takes the bookmark out of one copy, so the reference must find the article whichever
  // copy kept it.
  for (const placeless of ["ins", "del"]) {
    const contract = await JSZip.loadAsync(
      await sampleContract(paragraph("Clause", words("It ends under ") + field("REF _Toc2 \\r", "§ 3"))),
    );
    const xml = (await contract.file("word/document.xml")?.async("string")) ?? "";
    // The lookahead forbids another paragraph start inside the match; otherwise it would begin at
    // the first paragraph of the document and run on to this one.
    const [term = ""] = /<w:p>(?:(?!<w:p>).)*w:name="_Toc2".*?<\/w:p>/s.exec(xml) ?? [];
    const [added = "", struck = ""] = ["ins", "del"].map((kind) =>
      marked(kind, kind === placeless ? term.replace(bookmark, "") : term),
    );
    // Ends at the bookmark and not at the paragraph's end, which is enough to put something before
    // the heading of Fees.
    const fees = /<w:p>(?:(?!<w:p>).)*w:name="_Toc1"/s;
    // The old place gets the struck copy, whose text elements must be `w:delText`; the word
    // boundary in the pattern leaves `w:tab` alone. The inserted copy goes before Fees, so the
    // final order is Scope, Term, Fees.
    const moved = xml
      .replace(term, struck.replace(/<(\/?)w:t\b/g, "<$1w:delText"))
      .replace(fees, (next) => added + next);
    const { change, lines } = await desk(() =>
      contract.file("word/document.xml", moved).generateAsync({ type: "uint8array" }),
    );
    // Somebody's moves stay in the contents as they were, until all is decided.
    await change("a.docx c.docx --track Ann", { "300": "500" });
    // The first three paragraphs are the contents. A change elsewhere must not take Bo's undecided
    // move into account.
    expect((await lines("c.docx")).slice(0, 3)).toEqual((await lines("a.docx")).slice(0, 3));
    // Its new name is ours.
    await change("a.docx d.docx --track Ann", { Term: "Duration" });
    // The move must be followed both with its old title and with one that Ann has changed in a
    // tracked change since.
    for (const [name, title] of [
      ["a.docx", "Term"],
      ["d.docx", "Duration"],
    ]) {
      expect(await change(`${name} b.docx --final`, {})).not.toHaveProperty("referencesToCheck");
      const shown = await lines("b.docx");
      expect(shown.filter((line) => line.includes("\t"))).toEqual([
        "§ 1\tScope\t1",
        `§ 2\t${title}\t1`,
        "§ 3\tFees\t1",
      ]);
      // Term is now the second article and Fees the third, so the two references change from § 3
      // to § 2 and from § 2 to § 3.
      expect(shown).toEqual(
        expect.arrayContaining(["It ends under § 2", "More work is paid under § 3 para. 2."]),
      );
    }
  }
});

test.skipIf(process.platform === "win32")(
  "a reference that leads nowhere, or a date of today, is named in a final text or a PDF, until somebody writes its words anew",
  async () => {
    // The bookmark "gone" exists nowhere in the document. The second field shows a stored date
    // that a converter would replace with the current one.
    const { at, change, fields } = await desk(() =>
      sampleContract(
        paragraph("Clause", words("It ends under ") + field("REF gone \\r", "§ 9") + words(".")) +
          paragraph("Clause", words("Signed on ") + field('DATE \\@ "d MMMM"', "3 March")),
      ),
    );
    // The key is a piece of the line with the dead field in square brackets. The value is matched
    // by the message that would otherwise stand in its place.
    const dead = { "under [§ 9].": expect.stringContaining("Reference source not found") };
    writeFileSync(at("soffice"), '#!/bin/sh\nmkdir -p "$6" && cp "$7" "$6/document.pdf"', { mode: 0o755 });
    const env = { ...process.env, TOVIX_LIBREOFFICE_PROGRAM: at("") };
    const toPdf = async (name: string) =>
      JSON.parse((await runCommand(convertDocument, { cwd: at(""), args: [name, "o.pdf"], env })).stdout);
    expect(await toPdf("a.docx")).toMatchObject({
      referencesToCheck: dead,
      pagesToCheck: expect.stringContaining('"3 March" the PDF has today\'s date'),
    });
    // The final text reports the dead reference just as the PDF does.
    expect((await change("a.docx b.docx --final", {})).referencesToCheck).toEqual(dead);
    for (const option of ["", " --track Ann"]) {
      // Replacing a phrase by itself is not without effect: it turns the field into plain text.
      // That is how a writer settles both reports.
      await change(`b.docx c.docx${option}`, { "§ 9": "§ 9", "3 March": "3 March" });
      const { referencesToCheck, pagesToCheck } = await toPdf("c.docx");
      expect([referencesToCheck, pagesToCheck]).toEqual([undefined, undefined]);
      // No braces means that the field is gone, and a struck copy of the number would show here
      // too, even in the tracked run.
      expect(await fields("c.docx", "It ends")).toBe("It ends under § 9.");
    }
  },
);

test("a reference that shows the words of a heading follows them", async () => {
  // Without "\r" the reference shows the words inside the bookmark and not the number of the
  // heading.
  const { change, lines, fields } = await desk(() =>
    sampleContract(paragraph("Clause", words("See ") + field("REF _Toc2 \\h", "Term") + words("."))),
  );
  // The new words stand once behind and once before the old "Term". In both cases they must end up
  // inside the bookmark, or the reference would go on showing "Term" alone.
  for (const name of ["Term and end", "First Term"])
    for (const option of ["", " --track Ann"]) {
      await change(`a.docx b.docx${option}`, { Term: name });
      await change("b.docx c.docx --final", {});
      expect(await lines("c.docx")).toEqual(expect.arrayContaining([`§ 3\t${name}\t1`, name]));
      // Word would show what stands beside the field a second time.
      expect(await fields("c.docx", "See ")).toBe(`See {${name}}.`);
    }
});

test("lines with typed references are shown once a clause has come, gone or moved, likely ones first", async () => {
  // These follow "More work", which is § 1 (1). So "We clear" is (2) with the items a) snow and b)
  // ice, and "lit. a or b" refers to them.
  const clauses = [
    ...[
      paragraph("Clause", words("We clear")),
      paragraph("Item", words("snow,")),
      paragraph("Item", words("ice.")),
    ],
    ...[
      "As para. 1 says, from 1. May on.",
      "See § 1 para. 2 lit. a or b from day one.",
      "It is § 7 para. 2 Satz 1.",
    ].map((text) => paragraph("Clause", words(text))),
  ];
  const { change } = await desk(() => sampleContract(clauses.join("")));
  const moving = "As para. 1 says, from 1. May on.";
  for (const option of ["", " --track Ann"]) {
    // Adds the option to the names, so each expectation below is checked plainly and with tracked
    // changes.
    const toCheck = async (line: string, changes: Record<string, string>) =>
      (await change(`${line}${option}`, changes)).linesToCheck;
    // With the item a) gone, the line that cites § 1 para. 2 lit. a comes first. "§ 7" is listed
    // last, as no article here has that number.
    expect(await toCheck("a.docx b.docx", { "snow,": "" })).toEqual([
      ...["See § 1 para. 2 lit. a or b from day one.", "More work is paid under § 2 ⟦para. 2.⟧"],
      ...["As para. 1 says, from 1. May on.", "is § 7 para. 2 Satz 1."],
    ]);
    // A new first clause in § 1 moves all later ones, and the order of the lines changes with it.
    expect(await toCheck("a.docx b.docx", { Scope: "Scope\nHello." })).toEqual([
      ...["More work is paid under § 2 ⟦para. 2.⟧", "As para. 1 says, from 1. May on."],
      ...["See § 1 para. 2 lit. a or b from day one.", "is § 7 para. 2 Satz 1."],
    ]);
    // The line that moves is itself one with a typed reference. It has to be shown at its new
    // place, where "para. 1" belongs to another article.
    const there = { [moving]: "", "One year.": `One year.\n${moving}` };
    expect(await toCheck("a.docx b.docx", there)).toContain(moving);
    // New words alone move no clause, so nothing is listed.
    expect(await toCheck("a.docx b.docx", { "from day one": "from day two" })).toBeUndefined();
  }
});

test.each<{ after: string; changes: Record<string, string>; linesToCheck?: string[] }>([
  {
    after: "an article is put in",
    changes: { "§ 2 Pets": "§ 2 Noise\n(1)\tNone.\n§ 3 Pets", "§ 3 Term": "§ 4 Term" },
    linesToCheck: ["Cats may under § 1 para. 2.", "One year, see § 2."],
  },
  {
    after: "one is struck out, and the next keeps its number",
    changes: { "§ 1 Rent": "", "(1)\tIt is 500 euros.": "", "(2)\tIt may grow.": "" },
    linesToCheck: ["Cats may under § 1 para. 2.", "One year, see § 2."],
  },
  {
    after: "a clause is put in",
    changes: {
      "(1)\tIt is 500 euros.": "(1)\tIt is due.\n(2)\tIt is 500 euros.",
      "(2)\tIt may": "(3)\tIt may",
    },
    linesToCheck: ["Cats may under § 1 para. 2.", "One year, see § 2."],
  },
  {
    after: "a clause is put into the article that only refers to another's",
    changes: { "(1)\tDogs": "(1)\tNo birds.\n(2)\tDogs", "(2)\tCats": "(3)\tCats" },
    linesToCheck: ["Cats may under § 1 para. 2.", "One year, see § 2."],
  },
])("references to clauses that are numbered by hand are named when $after", async ({ changes, ...told }) => {
  // The numbers are ordinary text here, with no styles or numbering part behind them. Each "\t"
  // becomes a tab element between two runs.
  const typed = [
    ...["§ 1 Rent", "(1)\tIt is 500 euros.", "(2)\tIt may grow."],
    ...["§ 2 Pets", "(1)\tDogs may stay.", "(2)\tCats may under § 1 para. 2."],
    ...["§ 3 Term", "(1)\tOne year, see § 2."],
  ].map((line) => `<w:p>${line.split("\t").map(words).join(TAB)}</w:p>`);
  const file = new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file("word/document.xml", inWord("document", `<w:body>${typed.join("")}</w:body>`));
  const { change } = await desk(() => file.generateAsync({ type: "uint8array" }));
  // The same two lines are expected in every case, as both refer to another article by a typed
  // number.
  for (const option of ["", " --track Ann"])
    expect((await change(`a.docx b.docx${option}`, changes)).linesToCheck).toEqual(told.linesToCheck);
});

test("references lead to an article that has moved in tracked changes, also when these are rejected", async () => {
  const { at, change, lines, fields } = await desk();
  const clauses = "Fees\nThe fee is 300 euros.\nAn hour costs 40 euros.";
  // An empty value for each clause strikes it out. Together with the same words added elsewhere in
  // one run, this makes a move.
  const gone = Object.fromEntries(clauses.split("\n").map((clause) => [clause, ""]));
  const original = await lines("a.docx");
  // Each entry has the phrase beside which the article is put, the new text there, and the number
  // Fees then gets: 3 behind Term's clause, 1 before Scope.
  const places: [string, string, string][] = [
    ["One year.", `One year.\n${clauses}`, "3"],
    ["Scope", `${clauses}\nScope`, "1"],
  ];
  for (const [beside, words, number] of places) {
    await change("a.docx b.docx --track Ann", { ...gone, [beside]: words });
    await rejectAll(at("b.docx"), at("r.docx"));
    // Empty paragraphs are left out of the comparison; what counts is that every line with text is
    // back in its order.
    expect((await lines("r.docx")).filter(Boolean)).toEqual(original);
    // None of them leads nowhere.
    expect(await change("r.docx r.docx --final", {})).not.toHaveProperty("referencesToCheck");
    await change("b.docx b.docx --final", {});
    // The reference still stands as a field and has followed the article to its new number.
    expect(await fields("b.docx")).toBe(`More work is paid under {§ ${number}} para. 2.`);
    expect(await change("b.docx b.docx --final", {})).not.toHaveProperty("referencesToCheck");
  }
});

test("a comment on a heading takes no notice of its line in the table of contents", async () => {
  const { at, fields } = await desk();
  writeFileSync(at("q.json"), JSON.stringify([{ on: "Fees", text: "Whose?" }]));
  const args = ["a.docx", "q.json", "b.docx", "--author", "Ann"];
  await runCommand(commentDocument, { cwd: at(""), args });
  // The first paragraph with a comment mark must be the heading, which reads just "Fees". The line
  // of the contents would show its number and page as well.
  expect(await fields("b.docx", "commentReference")).toBe("Fees");
});

test("a counted reference goes along with its sentence", async () => {
  const { change, fields } = await desk();
  // The two sentences change places in one run, so the one with the field has to arrive in § 2
  // with its field and not as bare text.
  const [more, hour] = ["More work is paid under § 2 para. 2.", "An hour costs 40 euros."];
  for (const [file, option] of [
    ["b.docx", ""],
    ["c.docx", " --track Ann"],
  ] as const) {
    await change(`a.docx ${file}${option}`, { [more]: hour, [hour]: more });
    // A new first article makes Fees § 3. Only a field that is still alive can show that
    // afterwards.
    await change(`${file} ${file} --final`, { Scope: "Aim\nWe help.\nScope" });
    expect(await fields(file)).toBe("More work is paid under {§ 3} para. 2.");
  }
});

test("what its author takes back in tracked changes leaves no trace, and what others wrote does", async () => {
  const { change, lines } = await desk();
  const original = await lines("a.docx");
  const clauses = "Fees\nThe fee is 300 euros.\nAn hour costs 40 euros.";
  const gone = Object.fromEntries(clauses.split("\n").map((clause) => [clause, ""]));
  // Each pair is a change and the one that undoes it, both made by Ann. The last two strike out a
  // whole article and bring it back, once after it had been moved.
  for (const [changes, back] of [
    [{ "300": "500" }, { "500": "300" }],
    [{ "300 euros.": "300 euros. It may grow." }, { " It may grow.": "" }],
    [
      { "fee is 300 euros": "price will be 500 euros or more" },
      { "price will be 500 euros or more": "fee is 300 euros" },
    ],
    [{ Fees: "Delay\nIt costs 9.\nFees" }, { Delay: "", "It costs 9.": "" }],
    // The clause itself comes back, to which references lead.
    [gone, { "para. 2.": `para. 2.\n${clauses}` }],
    // It has moved, and comes back with them.
    [
      { ...gone, "One year.": `One year.\n${clauses}` },
      { ...gone, Term: `${clauses}\nTerm` },
    ],
  ] as Record<string, string>[][]) {
    await change("a.docx b.docx --track Ann", changes ?? {});
    // Makes sure that the first change did something; otherwise the comparison below would prove
    // nothing.
    expect(await lines("b.docx")).not.toEqual(original);
    await change("b.docx c.docx --track Ann", back ?? {});
    // `lines` shows tracked marks as "-[]" and "+[]", so equality means that no mark is left, and
    // not only that the words agree.
    expect(await lines("c.docx")).toEqual(original);
  }
  await change("a.docx b.docx --track Ann", { "300": "500" });
  await change("b.docx c.docx --track Bo", { "500": "300" });
  // Ann's 300 is struck out, her 500 is inserted and then struck out by Bo, and Bo's own 300 is
  // new. Another person's insertion is not simply removed.
  expect(await lines("c.docx")).toContain("The fee is -[300]+[-[500]]+[300] euros.");
  // His own words go, and hers stay struck out.
  await change("c.docx d.docx --track Bo", { "300": "400" });
  // Bo's 300 disappears without a mark because it was his own insertion, and 400 takes its place.
  expect(await lines("d.docx")).toContain("The fee is -[300]+[-[500]]+[400] euros.");
});

test("references are right when one person's clause is taken over or turned down, and another's change waits", async () => {
  const { change, fields } = await desk();
  await change("a.docx b.docx --track Ann", { Scope: "Aim\nWe help.\nScope" });
  await change("b.docx b.docx --track Bo", { "300": "500" });
  // With Ann's new article accepted Fees is § 3, and with it rejected § 2. Bo's change of the fee
  // is still undecided either way.
  for (const [option, shown] of [
    ["--accept", "§ 3"],
    ["--reject", "§ 2"],
  ]) {
    await change(`b.docx c.docx ${option} Ann`, {});
    expect(await fields("c.docx")).toBe(`More work is paid under {${shown}} para. 2.`);
  }
});

test.each<{
  what: string;
  changes: Record<string, string>;
  /**
   * Lines whose typed numbers stood there before and may now mean something else.
   */
  linesToCheck?: string[];
  /**
   * Lines in which this very change has written a number. They are kept apart because the writer
   * may have meant the old count or the new one.
   */
  newLinesToCheck?: string[];
}>([
  {
    what: "a figure goes and the words beside its references change",
    changes: { "图 1-1 A": "", 参见: "另见", 两处: "130处", 范围为: "共35%，即" },
    linesToCheck: ["⟦见图1-2，有130处；另见图1-3。共35%，即图1-2–1-4、图1-3a~1-4b。已知⟧[2]。"],
  },
  {
    what: "a figure moves into a range",
    changes: { "图 1-2 B": "", "图 1-3 C": "图 1-3 C\n图 1-2 B" },
    linesToCheck: ["⟦见图1-2，有两处；参见图1-3。范围为图1-2–1-4、图1-3a~1-4b。已知⟧[2]。"],
  },
  {
    what: "whoever takes a figure out writes a number anew",
    changes: { "图 1-1 A": "", "见图1-2，有两处；参见图1-3": "两处见图1-3" },
    newLinesToCheck: ["⟦两处见图1-3。范围为图1-2–1-4、图1-3a~1-4b。已知⟧[2]。"],
  },
  {
    what: "a new source is cited by its number",
    changes: { Kim: "New\nKim", 两处: "两处[2]" },
    newLinesToCheck: ["见图1-2，有两处[2]；参见图1-3。范围为图1-2"],
  },
])("typed numbers stay as they are, and are shown, when $what", async (one) => {
  const { change, lines } = await desk(thesis);
  for (const option of ["", " --track Ann"]) {
    // The numbers in the expected lines are the old ones: typed numbers are only reported, while
    // the words around them change as asked.
    const { linesToCheck, newLinesToCheck } = await change(`a.docx b.docx${option}`, one.changes);
    expect([linesToCheck, newLinesToCheck]).toEqual([one.linesToCheck, one.newLinesToCheck]);
    // Each line is a phrase for the next run, which has nothing to tell any more.
    const phrases = [...(linesToCheck ?? []), ...(newLinesToCheck ?? [])].map(
      (line: string) => /⟦(.*)⟧/.exec(line)?.[1] ?? line,
    );
    // Takes the part between ⟦ and ⟧ where there is one, as the field "[2]" behind it is not part
    // of the phrase. Then the first 图1-3 of each phrase is changed, and every phrase must be found
    // for the count below to agree.
    const corrected = Object.fromEntries(phrases.map((line) => [line, line.replace("图1-3", "图1-1")]));
    const answer = await change(`b.docx c.docx${option}`, corrected);
    expect(answer).toMatchObject({ ok: true, replaced: { phrases: phrases.length } });
    expect(answer).not.toHaveProperty("linesToCheck");
  }
  // b.docx comes from the last round, the tracked one, so rejecting Ann's changes must bring back
  // the original.
  expect(await change("b.docx c.docx --reject Ann", {})).not.toHaveProperty("linesToCheck");
  expect(await lines("c.docx")).toEqual(await lines("a.docx"));
});

/** Captions, articles and items that Word counts, and the sentences of a text. */
const counting = (kinds: readonly string[], lines: readonly (readonly [kind: number, text: string])[]) => {
  // Patterns that begin with "[" or "C" count in digits and the others in Chinese numerals, so
  // "第%1条" gives 第一条 and "Cláusula %1.ª" gives Cláusula 1.ª.
  const levels = kinds.map(
    (text, level) =>
      `<w:lvl w:ilvl="${level}"><w:numFmt w:val="${/^[[C]/.test(text) ? "decimal" : "chineseCounting"}"/><w:lvlText w:val="${text}"/></w:lvl>`,
  );
  const number = (level: number) => `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="1"/></w:numPr>`;
  const paragraphs = lines.map(([kind, text]) => {
    // Only a line that starts with the sign, one digit and a space is a caption: "图2 B" gets a
    // counted field for its 2, while "见图1和3。" matches nothing and stays plain text.
    const [, sign = "", count = "", name = ""] = /^(图|Fig\. )(\d)( .*)$/.exec(text) ?? [];
    const content = sign ? words(sign) + field(`SEQ ${sign}`, count) + words(name) : words(text);
    return `<w:p><w:pPr>${kind < 0 ? "" : number(kind)}</w:pPr>${content}</w:p>`;
  });
  const list = `<w:abstractNum w:abstractNumId="0">${levels.join("")}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`;
  return new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file("word/document.xml", inWord("document", `<w:body>${paragraphs.join("")}</w:body>`))
    .file("word/numbering.xml", inWord("numbering", list))
    .generateAsync({ type: "uint8array" });
};

test.each<{
  what: string;
  /**
   * Left out when nothing is counted by a list; each line then has the kind -1.
   */
  kinds?: string[];
  lines: [kind: number, text: string][];
  changes: Record<string, string>;
  /**
   * Old numbers with their new ones, or "taken out". Neighbours that shift alike are joined, as 图3
   * – 图5 to 图2 – 图4.
   */
  numbersChanged?: Record<string, string>;
  /**
   * Numbers typed at the head of a clause that no longer fit their place. They stay as written, so
   * the answer says what they would have to become.
   */
  numbersToRenew?: Record<string, string>;
  /**
   * Must be complete and in order. Lines that merely contain the same digit are left out: of the
   * sentences about sources, the one with "pH 3" and "3.3 g" is not expected.
   */
  toCheck: string[];
}>([
  {
    what: "figure",
    lines: [
      ...["见图3a。", "见图1和3。", "见图1，3。", "见图3、4和5。", "见图３。", "见图三。", "见图1，有3处。"],
      ...["Figs. 3a, b.", "Figures 1 and 3.", "As Fig. 1 (2023)."],
      ...["A", "B", "C", "D", "E"].flatMap((name, index) => [
        `图${index + 1} ${name}`,
        `Fig. ${index + 1} ${name}`,
      ]),
    ].map((text) => [-1, text]),
    changes: { "图2 B": "", "Fig. 2 B": "" },
    numbersChanged: {
      图2: "taken out",
      "图3 – 图5": "图2 – 图4",
      "Fig. 2": "taken out",
      "Fig. 3 – Fig. 5": "Fig. 2 – Fig. 4",
    },
    toCheck: [
      "见图3a。",
      "见图1和3。",
      "见图1，3。",
      "见图3、4和5。",
      "见图３。",
      "见图三。",
      "见图1，有3处。",
      "Figs. 3a, b.",
      "Figures 1 and 3.",
    ],
  },
  {
    what: "item of an article",
    kinds: ["第%1条", "(%2)"],
    lines: [
      ...([
        [0, "工作"],
        [1, "检尺"],
        [1, "计数"],
        [1, "取样"],
      ] as [number, string][]),
      ...([
        [0, "报酬"],
        [1, "每日"],
        [1, "每月"],
        [1, "每年"],
      ] as [number, string][]),
      [-1, "第一条第(二)项和第(三)项每方120元，第2条第(三)项除外，第三年起第二条第三项不变。"],
    ],
    changes: { 检尺: "" },
    numbersChanged: { "第一条 (一)": "taken out", "第一条 (二) – (三)": "(一) – (二)" },
    toCheck: ["第一条第(二)项和第(三)项每方120元，第2条第(三)项除外，第三年起第二条第三项不变。"],
  },
  {
    what: "clause with an ordinal sign",
    kinds: ["Cláusula %1.ª"],
    lines: [
      ...["Objeto", "Renta", "Fianza", "Fuero"].map((name): [number, string] => [0, name]),
      ...["Según la cláusula 3.", "Según la cláusula 4.ª.", "Según la cláusula 1."].map(
        (line): [number, string] => [-1, line],
      ),
    ],
    changes: { Renta: "" },
    numbersChanged: {
      "Cláusula 2.ª": "taken out",
      "Cláusula 3.ª – Cláusula 4.ª": "Cláusula 2.ª – Cláusula 3.ª",
    },
    toCheck: ["Según la cláusula 3.", "Según la cláusula 4.ª.", "Según la cláusula 1."],
  },
  {
    what: "paragraph without a number",
    kinds: ["第%1条"],
    lines: [
      [0, "利息"],
      [-1, "年利率百分之三。"],
      [-1, "每季支付。"],
      [-1, "逾期加倍。"],
      [0, "还款"],
      [-1, "按第二条第一款和第一条第三款支付。"],
    ],
    changes: { "年利率百分之三。": "" },
    toCheck: ["按第二条第一款和第一条第三款支付。"],
  },
  {
    what: "source",
    kinds: ["[%1]"],
    lines: [
      ...["水温见［1，3］。", "如文献1和3。", "每天3次，第3天在pH 3下加3.3 g，共[2023]年。"].map(
        (text) => [-1, text] as [number, string],
      ),
      [-1, "参考文献"],
      [0, "Ito, 2013, 1(3): 3-9"],
      [0, "Kim"],
      [0, "Lee X C, vol. 3"],
    ],
    changes: { Kim: "" },
    numbersChanged: { "[2]": "taken out", "[3]": "[2]" },
    toCheck: ["水温见［1，3］。", "如文献1和3。"],
  },
  {
    what: "source beside a newly cited one",
    kinds: ["[%1]"],
    lines: [
      [-1, "见[3]。"],
      [-1, "参考文献"],
      [0, "Ito"],
      [0, "Kim"],
      [0, "Lee"],
    ],
    changes: { "见[3]": "见[2,3]", Ito: "Ito\nNew" },
    numbersChanged: { "[2] – [3]": "[3] – [4]" },
    toCheck: ["见[2,3]。"],
  },
  {
    what: "item that changes places",
    kinds: ["第%1条", "(%2)"],
    lines: [
      [0, "工作"],
      [1, "下管"],
      [1, "洗井"],
      [-1, "第一条第(一)、(二)项分别为600元、900元。"],
    ],
    changes: { 下管: "", 洗井: "洗井\n下管" },
    numbersChanged: { "第一条 (一)": "(二)", "第一条 (二)": "(一)" },
    toCheck: ["第一条第(一)、(二)项分别为600元、900元"],
  },
  {
    what: "article, numbered by hand,",
    lines: [
      ...[
        "第一条租金",
        "按第三至五条支付，第三方除外。",
        "第二条租期",
        "一年。",
        "第三条维修",
        "出租方负责。",
      ],
      ...["第四条保险", "第二条所述期间有效。", "第五条争议", "依第五、四两条。"],
    ].map((text) => [-1, text]),
    changes: { 第二条租期: "", "一年。": "" },
    numbersChanged: { 第二条: "taken out" },
    numbersToRenew: { "第三条 – 第五条": "第二条 – 第四条" },
    toCheck: ["按第三至五条支付，第三方除外。", "第二条所述期间有效。", "依第五、四两条。"],
  },
  {
    what: "item of an article, both numbered by hand,",
    lines: [
      ...["第一条供货", "第一年免费。", "第二条安装", "第二年减半。", "第三条付款", "(一)定金", "(二)余款"],
      ...["第三年全价。", "按第三条第(二)项支付。"],
    ].map((text) => [-1, text]),
    changes: { 第二条安装: "", "第二年减半。": "", "(一)定金": "" },
    numbersChanged: { 第二条: "taken out", "第三条 (一)": "taken out" },
    numbersToRenew: { 第三条: "第二条", "第三条 (二)": "(一)" },
    toCheck: ["按第三条第(二)项支付。"],
  },
  {
    what: "item whose article has another number too, or a neighbour,",
    lines: [
      ...["第一条 标的", "一批。", "第二条 付款", "(一)押金;", "(二)租金。", "依前条付款。"],
      ...["第三条 违约", "逾期支付第二条第(二)项的，依上条和前两条处理。"],
    ].map((text) => [-1, text]),
    changes: {
      "第二条 付款": "第二条 保险\n由乙方购买。\n第三条 付款",
      "(一)押金;": "(一)押金;\n(二)预付款;",
    },
    numbersChanged: { 第二条: "第三条" },
    numbersToRenew: { 第三条: "第四条", "第三条 (二)": "(三)" },
    toCheck: ["依前条付款。", "逾期支付第二条第(二)项的，依上条和前两条处理。"],
  },
  {
    what: "item that has the words of another, whose own have moved or are gone,",
    lines: [
      ...["第一条 工程", "(一)拆墙;", "(二)地砖;", "(三)吊顶;", "(四)水电;", "(五)粉刷。"],
      ...["第二条 价款", "第一条第(二)项95元，第一条第(三)项140元，第一条第(四)和(五)项另议。"],
    ].map((text) => [-1, text]),
    changes: {
      "(二)地砖;": "(二)吊顶;",
      "(三)吊顶;": "(三)地砖;",
      "(四)水电;": "(四)粉刷。",
      "(五)粉刷。": "",
    },
    numbersChanged: {
      "第一条 (二)": "(三)",
      "第一条 (三)": "(二)",
      "第一条 (四)": "taken out",
      "第一条 (五)": "(四)",
    },
    toCheck: ["第一条第(二)项95元，第一条第(三)项140元，第一条第(四)和(五)项另议。"],
  },
])("each line that may name a $what with another number is shown, however it is written", async (one) => {
  const { change } = await desk(() => counting(one.kinds ?? [], one.lines));
  for (const option of ["", " --track Ann"]) {
    const answer = await change(`a.docx b.docx${option}`, one.changes);
    const { numbersChanged, numbersToRenew, linesToCheck, newLinesToCheck } = answer;
    // A case names one list only, so whichever of the two the answer has is compared. Keys that a
    // case leaves out must be missing in the answer too.
    expect({ numbersChanged, numbersToRenew, toCheck: linesToCheck ?? newLinesToCheck }).toEqual({
      numbersChanged: one.numbersChanged,
      numbersToRenew: one.numbersToRenew,
      toCheck: one.toCheck,
    });
  }
  // What was there before is right again.
  expect(await change("b.docx c.docx --reject Ann", {})).not.toHaveProperty("linesToCheck");
});

test("typed clauses that go on from those that Word counts are shown when these move", async () => {
  // Word counts the first three clauses, and the typed ones go on by hand with 4 and 5.
  const [counted, typed] = [
    ["Objeto", "Renta", "Aval"],
    ["4.- Fuero", "Jaén.", "5.- Gastos", "Según la cláusula 4."],
  ];
  const lines = [...counted.map((text) => [0, text] as const), ...typed.map((text) => [-1, text] as const)];
  const { change } = await desk(() => counting(["Cláusula %1.ª"], lines));
  // Without Renta, Aval becomes the second clause, but the typed numbers still say 4 and 5. The
  // gap shows in `numberedLines`, and the sentence that cites clause 4 is listed.
  expect(await change("a.docx b.docx", { Renta: "" })).toMatchObject({
    numberedLines: expect.stringContaining("Cláusula 2.ª Aval | 4.- Fuero | 5.- Gastos"),
    linesToCheck: ["Según la cláusula 4."],
  });
});

test("a source that is cited for the first time goes on being the one that is cited", async () => {
  const { change, lines } = await desk(thesis);
  for (const option of ["", " --track Ann"])
    for (const [changes, cited] of [
      [{ Kim: "New\nKim", 两处: "两处[2]" }, "两处[3]；.*已知[4]"],
      [{ 两处: "两处[3]" }, "两处[4]；.*已知[3]"],
    ] as const) {
      await change(`a.docx b.docx${option}`, changes);
      await change("b.docx c.docx --final", { Ito: "Old\nIto" });
      // An opening bracket would start a character class in the pattern, so it is escaped; a
      // closing one alone stands for itself.
      expect((await lines("c.docx"))[0]).toMatch(new RegExp(cited.replaceAll("[", "\\[")));
    }
});

test("numbers that are as before are no changes any more when a struck figure stays", async () => {
  const { change, lines } = await desk(thesis);
  const original = await lines("a.docx");
  await change("a.docx b.docx --track Ann", { "图 1-1 A": "", 两处: "三处" });
  // Index 2 is the caption of B, behind the text and the struck caption of A. The first hyphen
  // belongs to "图 1-", and then 2 is struck out and 1 is new.
  expect((await lines("b.docx"))[2]).toBe("图 1--[2]+[1] B");
  await change("b.docx c.docx --reject A", {});
  const [text = "", ...others] = original;
  // With figure A back, B to D have their old numbers and must show no tracked marks. Ann's other
  // change, from 两处 to 三处, still waits in the text.
  expect(await lines("c.docx")).toEqual([text.replace("两处", "-[两处]+[三处]"), ...others]);
});
