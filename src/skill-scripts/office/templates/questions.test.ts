/*
 * Checks that exam questions move, change places, go or get new neighbours as a whole when
 * replaceText changes the wording of a Word file. A paper is written as one string, with "|"
 * between its paragraphs and a sign for each formula, picture, gap and line break. The function
 * changed builds the document from it, runs the command and reads the result back into the same
 * signs, so that each test can compare two strings. It also returns the JSON that the command
 * prints.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import {
  Document,
  Math as Formula,
  ImageRun,
  LevelFormat,
  MathRun,
  Packer,
  Paragraph,
  Tab,
  TextRun,
  UnderlineType,
} from "docx";
import { expect, test } from "vitest";
import { PNG, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { clauseNumbersIn } from "../word/clause-numbers.ts";
import { replaceText } from "./replace-text.ts";

/** "=" begins a formula, "@" is a picture, "_" a gap to write in, and "/" ends a line. */
const PARTS = /=\w+|[@_/]|[^=@_/]+/g;

/**
 * The signs here and those that are read back must match: a gap is made as an underlined tab and
 * found again by its "u" element, a break by "br".
 */
function runFor(part: string) {
  if (part.startsWith("=")) return new Formula({ children: [new MathRun(part.slice(1))] });
  if (part === "@") return new ImageRun({ type: "png", data: PNG, transformation: { width: 9, height: 9 } });
  if (part === "_") return new TextRun({ underline: { type: UnderlineType.SINGLE }, children: [new Tab()] });
  return part === "/" ? new TextRun({ break: 1 }) : new TextRun(part);
}

/** Word counts the questions, which "#" begins. The answer has the lines with their numbers. */
async function changed(paper: string, changes: Record<string, string>) {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  // An empty part still gives an empty paragraph, so the "|" at the end of "#Which gas?|A.
  // Argon|_|" is a blank line that has to move along.
  const children = paper.split("|").map(
    (line) =>
      new Paragraph({
        children: (line.replace("#", "").match(PARTS) ?? []).map(runFor),
        ...(line.startsWith("#") && { numbering: { reference: "questions", level: 0 } }),
      }),
  );
  const levels = [{ level: 0, format: LevelFormat.DECIMAL, text: "%1." }];
  const numbering = { config: [{ reference: "questions", levels }] };
  writeFileSync(at("a.docx"), await Packer.toBuffer(new Document({ numbering, sections: [{ children }] })));
  writeFileSync(at("c.json"), JSON.stringify(changes));
  const { stdout } = await runCommand(replaceText, { cwd, args: ["a.docx", "c.json", "b.docx"] });
  const file = await OfficePackage.open(readFileSync(at("b.docx")), "b.docx");
  const numbers = await clauseNumbersIn(file);
  const signs: Record<string, string> = { drawing: "@", u: "_", br: "/" };
  const lines = elementsIn(await file.part("word/document.xml"), "p").map((one) => {
    const parts = elementsIn(one, "*").map((part) => {
      // Words and formulas both keep their text in an element named "t", and only the namespace
      // tells them apart. So "=F?" is read back as "=F" and "?".
      if (part.localName !== "t") return signs[part.localName ?? ""] ?? "";
      return `${part.namespaceURI?.endsWith("/math") ? "=" : ""}${part.textContent}`;
    });
    return `${numbers.has(one) ? "#" : ""}${parts.join("")}`;
  });
  return { text: lines.join("|"), answer: JSON.parse(stdout) };
}

/**
 * A move is written as two changes: the old lines become empty, and the line that they go above
 * gets them in front of its own words. Pictures, formulas and gaps aren't named here, so the
 * command has to find out whose they are.
 */
const MOVED = { "Which gas?": "", "A. Argon": "", "II. Sums": "Which gas?\nA. Argon\nII. Sums" };

test.each([
  ["has a formula in its words", "#Which force, with =F?|A. Wind"],
  ["begins with one", "#=F is which force?|A. Wind"],
  ["is nothing but a formula", "#=F|A. Wind"],
  ["is nothing but a picture", "#@|A. Wind"],
  ["has answers that are formulas", "#Which force?|A. =F|B. =G"],
  ["holds its answers", "#Which force, with =F?/A. Wind"],
  ["has a gap", "#The force is _.|_"],
])("a question moves without the next one, which %s", async (_, next) => {
  // The next question follows directly on the one that moves, so whatever it begins with could be
  // taken for the end of that one.
  const [first, moved] = ["#Which star?|A. Sun", "#Which gas?|A. Argon"];
  const { text, answer } = await changed(`${first}|${moved}|${next}|II. Sums|#How many?`, MOVED);
  expect(text).toBe(`${first}|${next}|${moved}|II. Sums|#How many?`);
  expect(answer).not.toHaveProperty("leftInOldPlace");
});

test.each([
  ["a picture", "#Which gas?|@|A. Argon"],
  ["a formula", "#Which gas?|=F|A. Argon"],
  ["lines to write on", "#Which gas?|A. Argon|_|"],
])("a question moves with its own %s", async (_, moved) => {
  const { text } = await changed(`${moved}|#Which force?|A. Wind|II. Sums`, MOVED);
  expect(text).toBe(`#Which force?|A. Wind|${moved}|II. Sums`);
});

/** As the extracted text shows it. */
const shown = (question: string) =>
  question
    .replace("#", "")
    .replaceAll("|", "\n")
    .replaceAll("@", "[Picture]")
    .replace(/=(\w+)/g, "$$$1$$");

test.each([
  ["pictures", "#Which star?|@|A. Sun", "#Which gas?|@|A. Argon|B. Neon"],
  ["the same answers", "#Is it a star?|@|A. Yes", "#Is it a gas?|A. Yes"],
  ["formulas", "#Which star, with =F?|A. Sun", "#Which gas?|=G|A. Argon"],
])("two questions with %s change places", async (_, one, other) => {
  // Each key spans several paragraphs, such as "Which star?\n[Picture]\nA. Sun". Where both
  // questions have the answer "A. Yes", only the whole phrase tells which one is meant.
  const changes = { [shown(one)]: shown(other), [shown(other)]: shown(one) };
  const { text } = await changed(`${one}|#Which force?|A. Wind|${other}|End`, changes);
  expect(text).toBe(`${other}|#Which force?|A. Wind|${one}|End`);
});

test("questions with typed numbers change places and keep the order of these", async () => {
  // Typed numbers are part of the words, so each new wording begins with the number of the place
  // it comes to, not with its old one.
  const changes = {
    "(1) Which star?\n[Picture]\nA. Sun": "(1) Which gas?\n[Picture]\nA. Argon",
    "(2) Which gas?\n[Picture]\nA. Argon": "(2) Which star?\n[Picture]\nA. Sun",
  };
  const { text } = await changed("(1) Which star?|@|A. Sun|(2) Which gas?|@|A. Argon", changes);
  expect(text).toBe("(1) Which gas?|@|A. Argon|(2) Which star?|@|A. Sun");
});

test("questions change places without those of another part that begin alike", async () => {
  const [star, gas] = ["Which star?|@|A. Sun with =F", "Which gas?|A. Argon"];
  const rest = "Part B|1. Which star?|A. Vega|2. Which gas?|A. Neon";
  // Part B has the same first lines, but other answers and no picture. Only the lines below the
  // first one show that these keys mean the upper part.
  const changes = {
    [shown(`1. ${star}`)]: shown(`1. ${gas}`),
    [shown(`2. ${gas}`)]: shown(`2. ${star}`),
  };
  const { text } = await changed(`1. ${star}|2. ${gas}|${rest}`, changes);
  expect(text).toBe(`1. ${gas}|2. ${star}|${rest}`);
});

test.each([
  ["with a formula in its words", "#Which gas, with =F?|A. Argon"],
  ["with a formula on a line of its own", "#Which gas?|=F|A. Argon"],
  ["with the answers of another one", "#Which gas?|A. Sun"],
])("a question %s goes or moves where it is named whole", async (_, question) => {
  const [first, next] = ["#Which star?|A. Sun", "#Which force?|A. Wind"];
  const paper = `${first}|${question}|${next}`;
  expect((await changed(paper, { [shown(question)]: "" })).text).toBe(`${first}|${next}`);
  // The same key now removes the question in one place while another change brings it back above
  // the first. Its formula must come along, and "A. Sun" must stay with the first question even if
  // both have it.
  const above = { [shown(question)]: "", "Which star?": `${shown(question)}\nWhich star?` };
  expect((await changed(paper, above)).text).toBe(`${question}|${first}|${next}`);
});

test("answers below a question whose first word stands alone before a formula are still its own", async () => {
  const [first, moved, next] = ["（1）灯泡亮吗|A. 亮", "（2）电流多大|A. 2 A", "（3）由 =F 可知|A. 不变"];
  const changes = { "（2）电流多大": "", "A. 2 A": "", 完: "（2）电流多大\nA. 2 A\n完" };
  const { text, answer } = await changed(`${first}|${moved}|${next}|（4）电压多大|A. 3 V|完`, changes);
  expect(text).toBe(`${first}|${next}|（4）电压多大|A. 3 V|${moved}|完`);
  expect(answer).not.toHaveProperty("leftInOldPlace");
});

test("answers that stay while their question goes are told with the one that they stand below now", async () => {
  const paper = "#Which star?|A. Sun|#Which gas?|A. Argon|#Which force?|A. Wind";
  // Only the question is removed. "A. Argon" then follows "A. Sun", and so it would read as an
  // answer to "Which star?".
  expect((await changed(paper, { "Which gas?": "" })).answer).toMatchObject({
    leftInOldPlace: [{ left: ["A. Argon"], nowBelow: "Which star?" }],
  });
});

const WITH_ANSWERS = ["#Which star?/A. Sun", "#Which gas?/A. Argon", "#Which force?/A. Wind"];
const [, GAS, WIND] = WITH_ANSWERS.map((line) => line.slice(1).replace("/", "\n"));

// A number in the last column stands for that line of WITH_ANSWERS, unchanged: [0, 2, 1] means
// that the last two have changed places. A new question must be one counted paragraph with a break
// in it, like its neighbours.
test.each([
  ["comes", { [`${WIND}`]: `Which sea?\nA. Red\n${WIND}` }, [0, 1, "#Which sea?/A. Red", 2]],
  ["comes below", { [`${GAS}`]: `${GAS}\nWhich sea?\nA. Red` }, [0, 1, "#Which sea?/A. Red", 2]],
  ["moves", { [`${WIND}`]: "", [`${GAS}`]: `${WIND}\n${GAS}` }, [0, 2, 1]],
  ["gets one more", { "A. Sun": "A. Sun\nB. Moon" }, ["#Which star?/A. Sun/B. Moon", 1, 2]],
])("a question that holds its answers %s as one of its own", async (_, changes, after) => {
  const { text } = await changed(WITH_ANSWERS.join("|"), changes);
  expect(text).toBe(after.map((one) => (typeof one === "number" ? WITH_ANSWERS[one] : one)).join("|"));
});

test.each([
  ["others have gaps", "#The star is _.|#The force is _."],
  [
    "a condition stands above the answers of others",
    "#Which star?|With =F:|A. Sun|#Which force?|With =G:|A. Wind",
  ],
])("a new question is counted, and its answers are not, where %s", async (_, paper) => {
  const [phrase = ""] = /(?:The|Which) force[^_|]*/.exec(paper) ?? [];
  const { text } = await changed(paper, { [phrase]: `Which gas?\nA. Argon\n${phrase}` });
  // Here answers have paragraphs of their own, so the new one must too: "#" before the question
  // and before the next one, but none before "A. Argon".
  expect(text).toContain("|#Which gas?|A. Argon|#");
});
