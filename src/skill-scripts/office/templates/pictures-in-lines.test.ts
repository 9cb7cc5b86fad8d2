/*
 * Builds small Word files from a one-line shorthand, runs the replacing command on them with a
 * list of changes, and reads the result back into the same shorthand, so that a test compares two
 * short strings. Text goes through `xmlOf` into a zipped package, and `textOf` turns the written
 * XML back, with the header before "#" and the body behind it. Most of the care is for lines that
 * differ only in having a picture, and for which pictures a new wording keeps, moves or drops.
 * Where the command refuses, its error code stands in place of the text.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { replaceText } from "./replace-text.ts";

const NAMES =
  'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:a="a" xmlns:o="o" xmlns:r="r"';
const TYPES = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
/**
 * A piece between two "|" must be equal to a key to be a frame, so "(A) x" is still a paragraph.
 * The text box sits inside a paragraph of its own, which is why "Two|)|By: Bo" reads back as
 * "Two||By: Bo": two paragraphs end there.
 */
const FRAMES: Readonly<Record<string, string>> = {
  "<": "<w:tbl><w:tr><w:tc>",
  "/": "</w:tc><w:tc>",
  ">": "</w:tc></w:tr></w:tbl>",
  "(": "<w:p><w:r><w:pict><w:txbxContent>",
  ")": "</w:txbxContent></w:pict></w:r></w:p>",
};

/** "*a" is a picture, and "~a" a formula of an older program. "<" begins a table, "/" its next cell, and "(" a text box. */
const xmlOf = (text: string): string =>
  text
    .split("|")
    .map((line) => {
      // The group in the pattern keeps the marks among the parts: "A. *a  B. *b" gives "A. ",
      // "*a", "  B. ", "*b" and "". Empty parts stay empty and get no run, and a picture never
      // shares its run with words.
      const runs = line.split(/([*~].)/).map((part) => {
        const name = part.slice(1);
        if (part.startsWith("*")) return `<w:drawing><a:blip r:embed="${name}"/></w:drawing>`;
        if (part.startsWith("~")) return `<w:object><o:OLEObject r:id="${name}"/></w:object>`;
        return part && `<w:t xml:space="preserve">${part}</w:t>`;
      });
      return FRAMES[line] ?? `<w:p>${runs.map((run) => run && `<w:r>${run}</w:r>`).join("")}</w:p>`;
    })
    .join("");

/** Without the frames. A picture without its file would show nothing. */
const textOf = (xml: string, links: string): string =>
  xml
    .replace(/<a:blip[^>]*"(.)"\/>/g, (_, name) => (links.includes(`Id="${name}"`) ? `*${name}` : ""))
    .replace(/<o:OLEObject[^>]*"(.)"\/>/g, (_, name) => (links.includes(`Id="${name}"`) ? `~${name}` : ""))
    .replace(/<w:p\/>/g, "<w:p></w:p>")
    .replace(/<\/w:p>(?=.*<w:p[ >])/g, "|")
    .replace(/<[^>]+>/g, "");

/**
 * Names have one letter because `textOf` looks for just one between the quotes. It shows a picture
 * only while its link is there, so a link lost too early fails a test.
 */
const LINKS = Array.from(
  "abcdef",
  (name) => `<Relationship Id="${name}" Type="${TYPES}/image" Target="media/${name}.png"/>`,
).join("");

/**
 * `a.docx` is written once and stays the source, while `b.docx` is overwritten by later calls. The
 * links of the document also serve to read the header.
 */
async function desk(text: string, header = "") {
  const cwd = scratchFolder();
  const made = new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file(
      "_rels/.rels",
      `<Relationships><Relationship Id="a" Type="${TYPES}/officeDocument" Target="word/document.xml"/></Relationships>`,
    )
    .file("word/_rels/document.xml.rels", `<Relationships>${LINKS}</Relationships>`)
    .file("word/document.xml", `<w:document ${NAMES}><w:body>${xmlOf(text)}</w:body></w:document>`)
    .file("word/header1.xml", `<w:hdr ${NAMES}>${xmlOf(header)}</w:hdr>`);
  for (const name of "abcdef") made.file(`word/media/${name}.png`, name);
  writeFileSync(path.join(cwd, "a.docx"), await made.generateAsync({ type: "uint8array" }));
  const change = async (changes: Record<string, string>, line = "a.docx b.docx") => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
    const [from = "", to = "", ...options] = line.split(" ");
    const { stdout } = await runCommand(replaceText, { cwd, args: [from, "c.json", to, ...options] });
    const answer = JSON.parse(stdout);
    if (!answer.ok) return { answer, text: answer.error };
    const file = await JSZip.loadAsync(readFileSync(path.join(cwd, to)));
    const read = async (name: string) => (await file.file(`word/${name}`)?.async("string")) ?? "";
    const links = await read("_rels/document.xml.rels");
    const all = [await read("header1.xml"), await read("document.xml")];
    return { answer, text: all.map((xml) => textOf(xml, links)).join("#") };
  };
  /** Also as a tracked change that is accepted, and one that is rejected. */
  const expectAfter = async (changes: Record<string, string>, expected: string) => {
    // Accepting must give the same text as the direct change, and rejecting must bring back the
    // old text with its pictures and their links.
    expect((await change(changes)).text).toBe(expected);
    await change(changes, "a.docx t.docx --track Ann");
    expect((await change({}, "t.docx b.docx --accept Ann")).text).toBe(expected);
    const before = [header, text].map((one) => textOf(xmlOf(one), LINKS)).join("#");
    expect((await change({}, "t.docx b.docx --reject Ann")).text).toBe(before);
  };
  return { change, expectAfter };
}

/**
 * Questions 1 and 3 have the same line of choices, so only the question above tells them apart.
 * Question 2 has the letters A to C without pictures, and must stay as it is.
 */
const EXAM = "1. Which?|A. *a  B. *b  C. *c|2. What?|A. m  B. s  C. g|3. Why?|A. *d  B. *e  C. *f|End";
const CHOICES = "A. [Picture]  B. [Picture]  C. [Picture]";
const [FIRST, THIRD] = [`1. Which?\n${CHOICES}`, `3. Why?\n${CHOICES}`];

// In the cell that loses both its lines, one empty paragraph is left, hence the "|" at the start
// of what is expected. The nine characters cut from `THIRD` are its last "[Picture]".
test.each<[string, string, Record<string, string>, string]>([
  ["a choice", "A. *a  B. *b|A. m  B. s", { "B. [Picture]": "B. None" }, "A. *a  B. None|A. m  B. s"],
  [
    "a signature",
    "By: *a|First floor, By: Li",
    { "By: [Picture]": "By: Ann" },
    "By: Ann|First floor, By: Li",
  ],
  ["one that stays", "By: *a|By: Bo", { "By: [Picture]": "Signed: [Picture]" }, "Signed: *a|By: Bo"],
  ["all with these words", EXAM, { "A. [Picture]": "(A) [Picture]" }, EXAM.replace(/A(?=. \*)./g, "(A)")],
  ["in a cell", "<|A. *a|/|A. m|>|End", { "A. [Picture]": "A. None" }, "A. None|A. m|End"],
  [
    "in several lines of a cell",
    "<|1. Which?|A. *a|/|1. Which?|A. m|>|End",
    { "1. Which?\nA. [Picture]": "" },
    "|1. Which?|A. m|End",
  ],
  ["in a text box", "Hi|(|By: *a|Two|)|By: Bo", { "By: [Picture]": "By: Ann" }, "Hi|By: Ann|Two||By: Bo"],
  ["below a question", EXAM, { [THIRD]: THIRD.replace(/.{9}$/, "None") }, EXAM.replace("*f", "None")],
  ["with its question", EXAM, { [THIRD]: "" }, EXAM.replace(/3.*(?=End)/, "")],
  [
    "which moves with its question",
    EXAM,
    { [FIRST]: "", End: `${FIRST}\nEnd` },
    EXAM.replace(/^(.*)(2.*)(?=End)/, "$2$1"),
  ],
])("a phrase with a picture means no line without one: %s", async (_, text, changes, expected) => {
  const { expectAfter } = await desk(text);
  await expectAfter(changes, `#${expected}`);
});

// "Acme" stands in both places, but only the header has a picture beside it.
test("a logo in a header goes from there alone", async () => {
  const { expectAfter } = await desk("Acme|By: *a", "Acme *b");
  await expectAfter({ "Acme [Picture]": "Beta" }, "Beta#Acme|By: *a");
});

/**
 * `xmlOf` names no program in its objects. The phrase still fits, since a mark without a number
 * stands for whichever picture is at that place.
 */
const FORMULA = "[Picture: object of Equation.DSMT4]";

// With fewer marks than pictures, the words on both sides decide. Cutting the 14 characters of "
// C. [Picture]" leaves marks behind "A." and "B.", so a and b stay and c goes.
test.each<[string, string, Record<string, string>, string]>([
  ["the last goes", "A. *a  B. *b  C. *c", { [CHOICES]: CHOICES.slice(0, -14) }, "A. *a  B. *b"],
  [
    "the first has other words",
    "A. *a  B. *b  C. *c",
    { [CHOICES]: CHOICES.replace("[Picture]", "None") },
    "A. None  B. *b  C. *c",
  ],
  [
    "a formula goes out of a sentence",
    "At ~a it enters ~b now.|it enters",
    { [`At ${FORMULA} it enters ${FORMULA} now.`]: `At ${FORMULA} it enters a field.` },
    "At ~a it enters a field.|it enters",
  ],
  [
    "numbers let them change places",
    "A. ~a  B. ~b  C. ~c",
    { [CHOICES]: "A. [Picture 3]  B. [Picture 1]  C. [Picture 2]" },
    "A. ~c  B. ~a  C. ~b",
  ],
  [
    "one comes out of another line",
    "A. *a|B. m",
    { "B. m": "B. [Picture 1]", "A. [Picture]": "A. s" },
    "A. s|B. *a",
  ],
  ["a number alone gets words", "A. *a  B. *b", { "[Picture 2]": "None" }, "A. *a  B. None"],
])("the pictures of a line stay that its new wording has: %s", async (_, text, changes, expected) => {
  const { expectAfter } = await desk(text);
  await expectAfter(changes, `#${expected}`);
});

// Both c and f stand behind "C.", and one would be lost, so neither is chosen. `before` is the
// line below the picture.
test("where several pictures may be meant, the refusal has the numbers by which each is named", async () => {
  const { change } = await desk(EXAM);
  const { answer } = await change({ "C. [Picture]": "C. None" });
  expect(answer).toMatchObject({
    error: "PICTURE_NOT_CERTAIN",
    inQuestion: [
      { name: "[Picture 3]", before: "2. What?" },
      { name: "[Picture 6]", before: "End" },
    ],
  });
  expect((await change({ "C. [Picture 6]": "C. None" })).text).toBe(`#${EXAM.replace("*f", "None")}`);

  // Both pictures have "Signed:" before them and nothing behind, so neither fits the one remaining
  // mark better. The second refusal comes from a number that is too high: there are two pictures,
  // not three.
  const signed = await desk("Signed: *a*b");
  const one = { "Signed: [Picture][Picture]": "Signed: [Picture]" };
  expect((await signed.change(one)).text).toBe("PICTURE_NOT_CERTAIN");
  expect((await signed.change({ "Signed:": "By [Picture 3]:" })).text).toBe("FIGURE_NOT_FOUND");
});
