/*
 * Runs the text replacement command on small Word files and checks what becomes of a clause's
 * table, formulas and other paragraphs when its wording moves, goes or changes. One helper builds
 * the source from a single string, with "|" between blocks, and hands back a function that applies
 * a set of changes and returns the command's answer with the resulting text. The tests then check
 * either that text or `leftInOldPlace`, which lists the blocks that stayed behind and the line
 * they now stand under. Several tests repeat the run with tracked changes, which must give the
 * same result.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Math as Formula, MathRun, Packer, Paragraph, Table, TableCell, TableRow } from "docx";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { childrenOf } from "./paragraphs.ts";
import { replaceText } from "./replace-text.ts";

/** "#" begins a table and "=" a formula. */
function blockFor(line: string) {
  if (line.startsWith("="))
    return new Paragraph({ children: [new Formula({ children: [new MathRun(line)] })] });
  if (!line.startsWith("#")) return new Paragraph(line);
  // The signs stay in the text, so a table is told by "#Rent" in the results. The second cell is
  // why a report of it reads "[Table] #Rent | 9".
  const cells = [line, "9"].map((text) => new TableCell({ children: [new Paragraph(text)] }));
  return new Table({ rows: [new TableRow({ children: cells })] });
}

/**
 * Each call writes c.json anew and starts from a.docx unless told otherwise. No test writes to
 * a.docx, so calls on one desk don't build on each other; a second step has to name b.docx as its
 * source.
 */
async function desk(text: string) {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const children = text.split("|").map(blockFor);
  writeFileSync(at("a.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
  return async (changes: Record<string, string>, ...args: string[]) => {
    writeFileSync(at("c.json"), JSON.stringify(changes));
    const [from = "a.docx", to = "b.docx", ...options] = args;
    const { stdout } = await runCommand(replaceText, { cwd, args: [from, "c.json", to, ...options] });
    const file = await OfficePackage.open(readFileSync(at(from === "a.docx" ? "b.docx" : to)), to);
    const blocks = elementsIn(await file.part("word/document.xml"), "body").flatMap(childrenOf);
    // Of a table only the first piece of text counts, so it comes back as "#Rent" and not as
    // "#Rent9". The result can then be compared with a string in the notation of the source.
    const textOf = (one: Parameters<typeof childrenOf>[0]) =>
      elementsIn(one, "t")
        .slice(0, one.localName === "tbl" ? 1 : undefined)
        .map(({ textContent }) => textContent)
        .join("");
    const lines = blocks.map(textOf);
    // Empty paragraphs drop out, which lets the case with empty lines around the table expect the
    // same text as the others.
    return { answer: JSON.parse(stdout), text: lines.filter(Boolean).join("|") };
  };
}

const RENT = "2. Rent|As here:|#Rent";
const LEASE = `Lease|1. Flat|In Leeds.|${RENT}|3. Pets|None.|4. Law|English.`;
const MOVED = `Lease|1. Flat|In Leeds.|3. Pets|None.|${RENT}|4. Law|English.`;
/**
 * Takes out both paragraphs of the clause but says nothing of its table, so a test shows what
 * happens to the table by itself.
 */
const out = { "2. Rent": "", "As here:": "" };

test.each([
  ["", LEASE, { ...out, "4. Law": "2. Rent\nAs here:\n4. Law" }, MOVED],
  [
    " that both places name",
    LEASE,
    { "2. Rent": "", "As here:\n[Table]": "", "4. Law": "2. Rent\nAs here:\n[Table]\n4. Law" },
    MOVED,
  ],
  [
    " between empty lines",
    LEASE.replace("|#Rent|", "||#Rent||"),
    { ...out, "4. Law": "2. Rent\nAs here:\n4. Law" },
    MOVED,
  ],
  [
    " also when it gets another number",
    LEASE,
    { ...out, "3. Pets": "2. Pets", "4. Law": "3. Rent\nAs here:\n4. Law" },
    MOVED.replace("3. Pets", "2. Pets").replace("2. Rent", "3. Rent"),
  ],
  [
    " that the new place names, in a text without numbers",
    "Offer|Goods|As here:|#Goods|Delivery|By lorry|Payment",
    { Goods: "", "As here:": "", Payment: "Goods\nAs here:\n[Table]\nPayment" },
    "Offer|Delivery|By lorry|Goods|As here:|#Goods|Payment",
  ],
])("a clause moves with the table at its end%s", async (_, text, changes, expected) => {
  const change = await desk(text);
  const moved = await change(changes);
  expect(moved.text).toBe(expected);
  expect(moved.answer).not.toHaveProperty("leftInOldPlace");
  // The tracked run starts from a.docx again and overwrites b.docx. Accepting its changes into
  // c.docx has to give the same order of blocks as the plain run.
  await change(changes, "a.docx", "b.docx", "--track", "Ann");
  expect((await change({}, "b.docx", "c.docx", "--accept", "Ann")).text).toBe(expected);
});

/**
 * The table stands behind point b) but still within clause 1, so it may belong to either.
 */
const POINTS = `Lease|1. Rent|a) for one|b) for two|#Rent|2. Pets|None.`;

test.each([
  ["goes", LEASE, out, "1. Flat"],
  [
    "comes in elsewhere in other words",
    LEASE,
    { ...out, "4. Law": "3. Rent\nSee below:\n4. Law" },
    "1. Flat",
  ],
  [
    "changes places with another by its words alone",
    LEASE,
    { "2. Rent": "2. Pets", "As here:": "None.", "3. Pets": "3. Rent", "None.": "As here:" },
    "2. Pets",
  ],
  ["gets a new one below it", LEASE, { "As here:": "As here:\n3. Access\nOn notice." }, "3. Access"],
  [
    "is a point, and the table may be that of all",
    POINTS,
    { "b) for two": "", "a) for one": "b) for two\na) for one" },
    "a) for one",
  ],
])("a table is named that stays while its clause %s", async (_, text, changes, nowBelow) => {
  const change = await desk(text);
  // `nowBelow` is the start of a clause and not the line right above. With clause 2 gone, the
  // table follows "In Leeds.", yet "1. Flat" is named.
  const leftInOldPlace = [{ left: ["[Table] #Rent | 9"], nowBelow }];
  expect((await change(changes)).answer).toMatchObject({ leftInOldPlace });
  expect((await change(changes, "a.docx", "b.docx", "--track", "Ann")).answer).toMatchObject({
    leftInOldPlace,
  });
});

const LOAN =
  "Loan|1. Sum|Ten euros.|2. Rent|It is paid monthly.|a) in cash|b) by bank|Both are free.|3. Law|English.|Signed";

// Points and the text behind them count as part of the clause. Without "2. Rent", all four of its
// lines fall to "1. Sum", "Both are free." included.
test.each([
  [
    "loses its first line",
    { "2. Rent": "" },
    ["It is paid monthly.", "a) in cash", "b) by bank", "Both are free."],
    "1. Sum",
  ],
  ["gets a new one above them", { "1. Sum": "1. Sum\n2. Use\nAny." }, ["Ten euros."], "2. Use"],
])("the other paragraphs of a clause are named when it %s", async (_, changes, left, nowBelow) => {
  const change = await desk(LOAN);
  for (const options of [[], ["a.docx", "b.docx", "--track", "Ann"]]) {
    const { leftInOldPlace } = (await change(changes, ...options)).answer;
    expect(leftInOldPlace).toEqual([{ left, nowBelow }]);
  }
});

test("no paragraph is named that is below its own clause still, or below the last one", async () => {
  const change = await desk(LOAN);
  // Here a clause keeps its text, moves with all of it, or is the last one. When clause 3 goes
  // entirely, "Signed" ends up under clause 2 and is still not named, since what closes a document
  // needn't belong to its last clause.
  const harmless: Record<string, string>[] = [
    { "2. Rent": "2. Price" },
    { "b) by bank": "b) by bank\nc) by card" },
    { "b) by bank": "" },
    { "English.": "English.\n4. Notices\nBy mail." },
    { "3. Law": "", "English.": "" },
    { "1. Sum": "", "Ten euros.": "", "3. Law": "3. Sum\nTen euros.\n4. Law" },
    { "Ten euros.": "Ten euros.\n2. Use\nAny.", "2. Rent": "3. Rent", "3. Law": "4. Law" },
  ];
  for (const changes of harmless) expect((await change(changes)).answer).not.toHaveProperty("leftInOldPlace");
});

test("a question is none of the paragraphs of the one above, whatever stands right behind its number", async () => {
  // "2．5 kg" could be read as a decimal and "3．2026年" as part of a number. If these didn't count
  // as questions of their own, they would be reported as left behind by the first one.
  const change = await desk("测验|1．力是什么？|2．5 kg的物体多重？|3．2026年的速度？|4．功是什么？");
  expect((await change({ "1．力是什么？": "" })).answer).not.toHaveProperty("leftInOldPlace");
});

test("a text is below its clauses still when these become headings", async () => {
  const change = await desk(
    "报告|一、概况|（一）借阅|借出三万册。|（二）活动|办了十场。|二、工作|（一）采编|买了两千册。|三、计划|开新馆。",
  );
  const lines = ["一、概况", "（一）借阅", "（二）活动", "二、工作", "（一）采编", "三、计划"];
  const { answer } = await change(
    Object.fromEntries(lines.map((line) => [line, `${line.startsWith("（") ? "##" : "#"} ${line}`])),
  );
  // An answer that only tells of an error would have no `leftInOldPlace` either, so success is
  // checked first.
  expect(answer).toMatchObject({ ok: true });
  expect(answer).not.toHaveProperty("leftInOldPlace");
});

test("formulas are named that stay, with their numbers, and none is where its clause is still above it", async () => {
  const change = await desk("Paper|1. Lakes|They rest.|=a|2. Seas|They roll.|=b|3. End|#Signed");
  const gone = { "1. Lakes": "", "They rest.": "", "2. Seas": "", "They roll.": "" };
  // Both formulas end up under the same line, so they share one entry. Below, only the heading
  // goes, and "They roll." is listed along with its formula.
  expect((await change(gone)).answer.leftInOldPlace).toEqual([{ left: ["=a", "=b"], nowBelow: "Paper" }]);
  expect((await change({ "2. Seas": "" })).answer.leftInOldPlace).toEqual([
    { left: ["They roll.", "=b"], nowBelow: "1. Lakes" },
  ]);
  // In the last of these, "4. Thanks" comes between clause 3 and the table. That is no report
  // here, because the table stands at the end of the document; behind a clause in the middle it
  // would be one.
  const harmless: Record<string, string>[] = [
    { "1. Lakes": "1. Ponds", "They rest.": "They are still." },
    { "They rest.": "They rest.\nThey freeze." },
    { "3. End": "3. End\n4. Thanks" },
  ];
  for (const changes of harmless) expect((await change(changes)).answer).not.toHaveProperty("leftInOldPlace");
});

test("nothing is written where a table goes by its number and is to come in elsewhere", async () => {
  const change = await desk(LEASE);
  // The helper reads b.docx after each run, even one that is refused. This first change makes sure
  // the file is there when the next one writes nothing.
  await change({ Lease: "Contract" });
  const { answer } = await change({
    ...out,
    "[Table 1]": "",
    "4. Law": "2. Rent\nAs here:\n[Table]\n4. Law",
  });
  expect(answer).toMatchObject({
    error: "PICTURE_IN_WORDING",
    message: expect.stringContaining("the line right beside it"),
  });
});

test("a question with a formula in it has its answers below it still when another comes before it", async () => {
  const change = await desk("1. Way|A|2. Time|=t|3. Mass|A");
  const { answer } = await change({ "2. Time": "2. Time $t$" }, "a.docx", "b.docx");
  expect(answer.ok).toBe(true);
  // Works on the result of the first step, where the question holds a formula that the key "2.
  // Time" leaves out. The block "=t" must still count as standing below that question once it has
  // become "3. Time".
  const next = await change({ "2. Time": "2. Speed\nA\n3. Time" }, "b.docx", "c.docx");
  expect(next.answer).not.toHaveProperty("leftInOldPlace");
});
