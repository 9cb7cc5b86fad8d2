/*
 * Runs fillTemplate and replaceText on small Word files and checks form fields, tick boxes, lines
 * left empty and numbers in narrow cells. The helpers at the top nest strings of WordprocessingML,
 * and deskWith zips them into a template in a scratch folder. It hands back a function that runs a
 * command there and turns the output into one short line of text. Most checks compare that line;
 * the JSON answer is compared for lists of places and refusals, and the XML where the format
 * matters.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { expect, test } from "vitest";
import type { Command } from "../../base/index.ts";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { fillTemplate } from "./fill-template.ts";
import { replaceText } from "./replace-text.ts";

const SPACE = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
/**
 * Each of these runs is bold, so that a test can see whether an answer keeps the format of the
 * field it replaces.
 */
const run = (inside: string) => `<w:r><w:rPr><w:b/></w:rPr>${inside}</w:r>`;
const words = (text: string) => run(`<w:t xml:space="preserve">${text}</w:t>`);
const line = (...inside: string[]) => `<w:p>${inside.join("")}</w:p>`;
const row = (...cells: string[]) => `<w:tr>${cells.map((cell) => `<w:tc>${cell}</w:tc>`).join("")}</w:tr>`;
const merge = (name: string) =>
  `<w:fldSimple w:instr=" MERGEFIELD ${name} "><w:r><w:t>«${name}»</w:t></w:r></w:fldSimple>`;

/** As Word writes it. */
function field(kind: string, settings: string, shown = "") {
  const mark = (type: string, data = "") => run(`<w:fldChar w:fldCharType="${type}">${data}</w:fldChar>`);
  // The name is the kind with a 1 behind it, so all fields of one kind share it. The REF field in
  // the header of the first test relies on this to find DROPDOWN1.
  const begin = mark("begin", `<w:ffData><w:name w:val="${kind}1"/>${settings}</w:ffData>`);
  return `${begin}${run(`<w:instrText>FORM${kind}</w:instrText>`)}${mark("separate")}${shown}${mark("end")}`;
}
/**
 * Each character shown gets a run of its own, so an answer has to replace several runs, not one.
 * Five en spaces stand for an empty field.
 */
const typed = (settings = "", shown = "\u2002".repeat(5), more = "") =>
  field("TEXT", `${more}<w:textInput>${settings}</w:textInput>`, [...shown].map(words).join(""));
/**
 * The tick is set as the default alone. A `w:checked` in the output, shown as a digit, therefore
 * comes from the command.
 */
const box = (isTicked = 0) =>
  field("CHECKBOX", `<w:checkBox><w:sizeAuto/><w:default w:val="${isTicked}"/></w:checkBox>`);

async function deskWith(body: string, header = "", styles = "") {
  const cwd = scratchFolder();
  const zip = new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file("word/document.xml", `<w:document ${SPACE}><w:body>${body}</w:body></w:document>`)
    .file("word/header1.xml", `<w:hdr ${SPACE}>${header}</w:hdr>`)
    .file("word/styles.xml", `<w:styles ${SPACE}>${styles}</w:styles>`);
  writeFileSync(path.join(cwd, "t.docx"), await zip.generateAsync({ type: "uint8array" }));
  // Without data only the template is passed, which makes fillTemplate list the places. The output
  // has a name of its own, so each call starts from the same unchanged template.
  return async (command: Command, data?: unknown, ...options: string[]) => {
    writeFileSync(path.join(cwd, "d.json"), JSON.stringify(data ?? {}));
    const args = data ? ["t.docx", "d.json", "o.docx", ...options] : ["t.docx"];
    const answer = JSON.parse((await runCommand(command, { cwd, args })).stdout);
    // A list of places and a refusal have no output file, so only their answer is of use.
    if (!answer.output) return { answer, xml: "", text: "" };
    const made = await JSZip.loadAsync(readFileSync(answer.output));
    const parts = ["word/document.xml", "word/header1.xml"].map((name) => made.file(name)?.async("string"));
    // The body comes first and the header last. In the line made from it, | ends a paragraph, / is
    // a line break, and a tracked deletion stands between two hyphens.
    const xml = (await Promise.all(parts)).join("");
    // A field stands in brackets, behind what is ticked or chosen in it.
    const text = xml
      .replace(/<w:(?:checked|result) w:val="(\d)"\/>/g, "$1")
      .replace(/<w:del .*?<\/w:del>/g, (gone) => `-${gone}-`)
      .replace(/<w:fldChar w:fldCharType="begin">/g, "[")
      .replace(/<w:fldChar w:fldCharType="end"\/>/g, "]")
      .replace(/<\/w:p>/g, "|")
      .replace(/<w:br\/>/g, "/")
      .replace(/<[^>]+>/g, "");
    return { answer, xml, text };
  };
}

test("the fields of an older Word form are filled in themselves, by the names of their labels", async () => {
  const list = ["Choose", "New", "Old"].map((entry) => `<w:listEntry w:val="${entry}"/>`).join("");
  // A calculated field is told as left to Word while it has no answer. Once the data gives Sum a
  // value, it is filled and no longer told.
  const sum = '<w:type w:val="calculated"/><w:default w:val="=A+B"/>';
  const table = [
    row(line(words("Name")), line(typed())),
    row(
      line(words("Town")),
      line(typed('<w:maxLength w:val="5"/>'), typed('<w:default w:val="Bonn"/>', "Bonn")),
    ),
    row(line(words("Kind")) + line(field("DROPDOWN", `<w:ddList>${list}</w:ddList>`)), line(words("Seen"))),
    row(line(words("Sum")), line(typed(sum, "0"))),
  ];
  const married = line(words("Married: "), box(), words(" yes "), box(1), words(" no, since "), typed());
  const call = await deskWith(
    `<w:tbl>${table.join("")}</w:tbl>${married}${line(typed("", "Done"))}`,
    // What is chosen stands on each page again.
    line(words("File: "), typed("", undefined, '<w:enabled w:val="0"/>')) +
      line(`<w:fldSimple w:instr=" REF DROPDOWN1 ">${words("Choose")}</w:fldSimple>`),
  );
  expect((await call(fillTemplate)).answer).toEqual({
    ok: true,
    places: ["Name", "Town", "Town 2", "Kind", "no, since"],
    formats: ["Town: 5 characters at most", "Kind: Choose | New | Old"],
    boxes: ["Married: ☐ yes ☒ no, since {{no, since}}"],
    leftToWord: ["Sum: =A+B", "File: locked"],
  });
  // "53111" just fits the limit of 5 characters. The line break in "Ann\nLi" has to become a break
  // inside the field. "Town 2" and "no, since" are empty, so their fields keep what they show.
  const data = {
    Name: "Ann\nLi",
    Town: "53111",
    "Town 2": "",
    Kind: "Old",
    "no, since": "",
    "☐ yes": "☒ yes",
  };
  const { text, xml, answer } = await call(fillTemplate, { ...data, Sum: "7" });
  // "Old" is the third entry and entries count from 0, hence the 2 in front of FORMDROPDOWN; the
  // REF field in the header shows the new choice as well. Only the box before "yes" was changed,
  // so the other one has no digit.
  expect(text).toBe(
    "Name|[FORMTEXTAnn/Li]|Town|[FORMTEXT53111][FORMTEXTBonn]|Kind|[2FORMDROPDOWN]|Seen|Sum|[FORMTEXT7]|" +
      "Married: [1FORMCHECKBOX] yes [FORMCHECKBOX] no, since [FORMTEXT\u2002\u2002\u2002\u2002\u2002]|[FORMTEXTDone]|" +
      "File: [FORMTEXT\u2002\u2002\u2002\u2002\u2002]|Old|",
  );
  expect(xml).toMatch(/<w:b\/><\/w:rPr><w:t[^>]*>Ann/);
  expect(answer).toMatchObject({ leftToWord: ["File: locked"] });
  expect((await call(fillTemplate, { ...data, Kind: "Used" })).answer).toMatchObject({
    error: "NOT_IN_LIST",
    message: expect.stringContaining('"Kind"'),
    list: ["Choose", "New", "Old"],
  });
});

test("a box of an older Word form is ticked by its words, also as a tracked change", async () => {
  const call = await deskWith(line(box(), words("Ms "), box(1), words("Mr")));
  // Each case has the changes, the expected line and then further options of the command. A box
  // that is not named keeps its field without a digit, and one whose sign is left out of the new
  // words goes with its field. With tracking, the old field stays as a deletion before the new
  // one.
  const cases = [
    [{ "☐Ms ☒Mr": "☒Ms ☐Mr" }, "[1FORMCHECKBOX]Ms [0FORMCHECKBOX]Mr|"],
    // What is written beside a box is no part of it.
    [{ "☐Ms": "☒ Ms" }, "[1FORMCHECKBOX] Ms [FORMCHECKBOX]Mr|"],
    [{ "☐Ms ": "", "☒Mr": "Mr" }, "Mr|"],
    [{ "☐Ms": "☒Ms" }, "-[FORMCHECKBOX]-[1FORMCHECKBOX]Ms [FORMCHECKBOX]Mr|", "--track", "Ann"],
  ] as const;
  for (const [changes, expected, ...options] of cases)
    expect((await call(replaceText, changes, ...options)).text).toBe(expected);
});

test("a letter leaves out the lines whose fields came out empty, but no cell and no other words", async () => {
  const breaks = run("<w:br/>");
  // Three lines in one paragraph, parted by breaks. With Firm and Land empty only "Ann" may
  // remain, without a break before or behind it.
  const address = line(merge("Firm"), breaks, merge("Name"), breaks, merge("Land"));
  const table = [
    row(line(words("Firm")), line(merge("Firm"))),
    row(line(merge("Firm")) + line(merge("Name")), line(words("Phone"))),
    // Each line belongs to its label.
    row(line(words("Firm:")) + line(words("Name:")), line(merge("Firm")) + line(merge("Name"))),
  ];
  // Only a space stands between these two places, so with both empty the whole paragraph goes, and
  // the expected text begins with the address.
  const alone = line(merge("Firm"), words(" "), merge("Land"));
  const call = await deskWith(
    `${alone}${address}${line(words("To "), merge("Firm"))}<w:tbl>${table.join("")}</w:tbl>${line()}`,
  );
  const { text } = await call(fillTemplate, { Firm: "", Name: "Ann", Land: "" });
  // The cell beside "Firm" stays empty, while the empty line above "Ann" in the next row goes. In
  // the last row it stays, or "Ann" would move up beside "Firm:".
  expect(text).toBe("Ann|To |Firm||Ann|Phone|Firm:|Name:||Ann|");
});

// Sizes are in half-points, so 20 is 10 points and the expected 18 is 9. At 16 the number already
// fits, and no size is to be written.
test.each([
  { usual: 20, ofNumber: "18" },
  { usual: 16, ofNumber: undefined },
])(
  "a number that is too long for its narrow cell at size $usual gets smaller letters, and other answers keep theirs",
  async ({ usual, ofNumber }) => {
    const cell = (inside: string) => `<w:tcPr><w:tcW w:w="2159" w:type="dxa"/></w:tcPr>${line(inside)}`;
    const labels = ["Account", "Street"];
    const rows = labels.map((label) => row(cell(words(label)), cell(words(`{{${label}}}`))));
    // The usual size comes from the default style alone. The cells have none, so a `w:sz` found in
    // a row was written by the command.
    const style = `<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:rPr><w:sz w:val="${usual}"/></w:rPr></w:style>`;
    const call = await deskWith(`<w:tbl>${rows.join("")}</w:tbl>`, "", style);
    const { xml } = await call(fillTemplate, {
      Account: "6214001234567890123",
      Street: "12 Mill Road, third floor",
    });
    // Takes the first size in each row, or undefined without one. The street is longer than the
    // number but can wrap at its spaces, so it has to keep its size.
    const sizes = (xml.match(/<w:tr>.*?<\/w:tr>/g) ?? []).map((one) => /<w:sz w:val="(\d+)"/.exec(one)?.[1]);
    expect(sizes).toEqual([ofNumber, undefined]);
  },
);
