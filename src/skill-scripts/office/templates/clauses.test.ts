/*
 * Runs the replaceText command on small Word files and reads its output file back, to check which
 * paragraphs come, go or part and what look they get. Most tests go through changedWith, which
 * turns marked lines into runs and the result back into the same marks, so input and expectation
 * are written alike. Those marks say nothing of a paragraph's format, so the tests of keepNext
 * build their own files and look into the XML. Each run works in a scratch folder, with a.docx and
 * c.json going in and b.docx coming out.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer, Paragraph, Table, TableCell, TableRow, TextRun } from "docx";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { makeWordDocument } from "../word/make-document.ts";
import { childrenOf } from "./paragraphs.ts";
import { replaceText } from "./replace-text.ts";

/** "*" begins what is set in bold, "_" what has a line below it, and "|" the rest. */
const PARTS = /[*_|][^*_|]*/g;

async function changedWith(lines: readonly string[], changes: Record<string, string>) {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const children = lines.map((line) => {
    // A line has to start with a sign, since words before the first one belong to no part and
    // would be lost. For "|" the look is undefined, and spreading that adds nothing.
    const runs = (line.match(PARTS) ?? []).map((part) => {
      const look = { "*": { bold: true }, _: { underline: {} } }[part.charAt(0)];
      return new TextRun({ text: part.slice(1), ...look });
    });
    return new Paragraph({ children: runs });
  });
  writeFileSync(at("a.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
  writeFileSync(at("c.json"), JSON.stringify(changes));
  const { stdout } = await runCommand(replaceText, { cwd, args: ["a.docx", "c.json", "b.docx"] });
  const file = await OfficePackage.open(readFileSync(at("b.docx")), "b.docx");
  // Bold is asked for first, so a run that is both bold and underlined reads as "*".
  const signOf = (run: Parameters<typeof elementsIn>[0]) =>
    elementsIn(run, "b").length ? "*" : elementsIn(run, "u").length ? "_" : "|";
  // The command may split a run without changing its look, so a sign that repeats the one before
  // it is dropped: "|It is |9" reads as "|It is 9". Tabs and line breaks are elements without text
  // and leave no trace here.
  const texts = elementsIn(await file.part("word/document.xml"), "p").map((paragraph) =>
    elementsIn(paragraph, "r")
      .map((run) => signOf(run) + run.textContent)
      .join("")
      .replace(/(?<=([*_|])[^*_|]*)\1/g, ""),
  );
  return { texts, answer: JSON.parse(stdout) };
}

const changed = async (...given: Parameters<typeof changedWith>) => (await changedWith(...given)).texts;

test("a new article has a heading and texts like its neighbours, also where their headings end in a full stop", async () => {
  const lease = [
    ...["*Rent.", "|It is 900 a month.", "|It is due on the first."],
    ...["*Deposit.", "|It is 1800.", "*Pets.", "|None are kept in the shop."],
  ];
  const added = ["*Insurance.", "|The tenant insures.", "|The landlord may ask for proof."];
  for (const heading of ["Deposit.", "Pets."]) {
    // The old heading comes last in the new text, so the three lines before it become paragraphs
    // above it, and the heading itself stays the old paragraph.
    const text = [...added.map((line) => line.slice(1)), heading].join("\n");
    const place = lease.indexOf(`*${heading}`);
    expect(await changed(lease, { [heading]: text })).toEqual(lease.toSpliced(place, 0, ...added));
  }
});

test("a new paragraph beside one with a short title begins with a plain sentence", async () => {
  const paper = ["*利率。|利率的系数为负，说明购房的成本上升。"];
  const last = "利率的系数为负，说明购房的成本上升。";
  // Neither first sentence may pass as a title. One has a Chinese comma, and the other has 25
  // characters, 24 of them Chinese, which isTitle weighs as 25 + 3 × 24 = 97, above its limit of
  // 80.
  for (const added of [
    "收入上升时，房价也上涨。这与理论一致。",
    `${"房价收入比越高的城市".repeat(2)}涨幅越小。这与理论一致。`,
  ])
    expect(await changed(paper, { [last]: `${last}\n${added}` })).toEqual([...paper, `|${added}`]);
  // "收入。" weighs only 3 + 3 × 2 = 9, so it is a title and gets the bold of "利率。".
  const titled = "收入。收入的系数为正。";
  expect(await changed(paper, { [last]: `${last}\n${titled}` })).toEqual([
    ...paper,
    "*收入。|收入的系数为正。",
  ]);
});

/**
 * The numbers are typed into the text, so a new third section means that the old "三、要求" has to be
 * reworded as well. The underlined lines offer a second look that a new heading must not take.
 */
const NOTICE = [
  ...["|各站：", "*一、时间", "|周六上午。", "*二、地点", "|三楼大厅。"],
  ...["*三、要求", "_（一）早到。各站派一人。", "_（二）签到。各站自带笔。", "|文化馆"],
];

// However the change is worded, it must come to the same eleven paragraphs, but for the words of
// the heading after the new section. A leading "# " says that a line is a heading and does not
// stay in the text.
test.each([
  ["above a heading that counts on", { "三、要求": "三、人员\n各站站长。\n四、要求" }, "*四、要求"],
  ["above one in other words", { "三、要求": "三、人员\n各站站长。\n四、会议要求" }, "*四、会议要求"],
  ["above one in none of its words", { "三、要求": "三、人员\n各站站长。\n四、注意" }, "*四、注意"],
  ["below a text", { "三楼大厅。": "三楼大厅。\n三、人员\n各站站长。", "三、要求": "四、要求" }, "*四、要求"],
  ["told to be one", { "三、要求": "# 三、人员\n各站站长。\n# 四、要求" }, "*四、要求"],
])(
  "a new section of a notice that counts by hand has the looks of the others: %s",
  async (_, changes, next) => {
    const expected = NOTICE.toSpliced(5, 1, "*三、人员", "|各站站长。", next);
    // With numbers to go by, no line is unclear, so the answer must not name one under
    // newLinesLookLike.
    expect(await changedWith(NOTICE, changes)).toEqual({
      texts: expected,
      answer: expect.not.objectContaining({ newLinesLookLike: expect.anything() }),
    });
  },
);

test("a new line of which nothing tells what it is gets named, and is a heading when it is told to be one", async () => {
  const last = "（二）签到。各站自带笔。";
  const { answer } = await changedWith(NOTICE, { [last]: `${last}\n会场纪律\n五、其他\n不吸烟。` });
  // Only the line with neither a number nor a full stop is named, together with the old line whose
  // look it got.
  expect(answer.newLinesLookLike).toEqual({ 会场纪律: last });
  const told = await changed(NOTICE, { [last]: `${last}\n# 会场纪律\n不吸烟。` });
  expect(told.slice(-4)).toEqual([`_${last}`, "*会场纪律", "|不吸烟。", "|文化馆"]);
});

test("the text of a letter has paragraphs below its greeting, and an address stays one", async () => {
  const letter = ["Dear Emily,", "We write today.", "Please answer.", "Yours"];
  const address = "Emily Lee\nMill Lane 5\nLeeds";
  // The greeting ends in a comma and a sentence follows, which makes the letter a whole text with
  // a paragraph for each line. The address has no sentence, so its lines stay in one paragraph and
  // read as joined.
  expect(await changed(["|[To]", "|[Text]"], { "[To]": address, "[Text]": letter.join("\n") })).toEqual([
    `|${address.replaceAll("\n", "")}`,
    ...letter.map((line) => `|${line}`),
  ]);
});

// A title ends at as many signs as its model has. "2. Law." has two full stops, so "2. Secrecy.
// Both keep it secret." is bold up to its second; "2. Both keep it secret." has only one before
// more text, so just "2. " is bold. A comma as the first sign ends no title, and a bold word amid
// a plain sentence is none. In the row with a tab, the new line reads "2.Secrecy." because its tab
// has become an element.
test.each([
  [
    "*TERCERA.- _Fianza. |Son 1800 euros.",
    "TERCERA.- Obras. No se harán.",
    "*TERCERA.- _Obras. |No se harán.",
  ],
  ["*Deposit:| It is 1800.", "Works: None are done.", "*Works:| None are done."],
  ["*Deposit (UK).| It is 1800.", "Works. None are done.", "*Works.| None are done."],
  ["|It is *1800|, and due now.", "No works are done, either.", "|No works are done, either."],
  ["*2. Law. |Spanish law.", "2. Secrecy. Both keep it secret.", "*2. Secrecy. |Both keep it secret."],
  ["*2. Law. |Spanish law.", "2. Both keep it secret.", "*2. |Both keep it secret."],
  ["*CUARTA.- Fianza. |Son 1800 euros.", "CUARTA.- No se harán obras.", "*CUARTA.-| No se harán obras."],
  ["*CUARTA|.- Fin.", "CUARTA.- No se harán obras.", "*CUARTA|.- No se harán obras."],
  ["*Fees, costs. |They are due at once.", "Each party, if late, pays.", "|Each party, if late, pays."],
  ["*2.\tLaw. |Spanish law.", "2.\tSecrecy. Both keep it secret.", "*2.Secrecy. |Both keep it secret."],
  ["*第 2 条　|适用中国法律。", "第 2 条　双方保密。", "*第 2 条　|双方保密。"],
  ["*Article 9| Spanish law.", "Article 9 Both keep it secret.", "*Article 9| Both keep it secret."],
  [
    "*第二条 法律。|适用中国法律。",
    "第二条 保密。双方保密。不得泄露。",
    "*第二条 保密。|双方保密。不得泄露。",
  ],
])("a clause above %s has a title that looks the same", async (next, text, expected) => {
  const words = next.replace(/[*_|]/g, "");
  const lines = await changed(["|Lease", next], { [words]: `${text}\n${words}` });
  expect(lines).toEqual(["|Lease", expected, next]);
});

// In the first row the paragraph stays and its plain run must be split, so that the number gets a
// bold run of its own. In the second, the number opens a paragraph made from the latter half of
// the old one.
test.each([
  [
    "that a line only gets now",
    { "Both keep it.": "Article 2 Both keep it secret." },
    "*Article 2| Both keep it secret.",
  ],
  [
    "with which a paragraph is parted",
    { "It is 9 euros.": "It is 9.\nArticle 2 It is euros." },
    "*Article 2| It is euros.",
  ],
])("a number %s looks like those beside it", async (_, changes, expected) => {
  const lines = ["*Article 1| It is 9 euros.", "|Both keep it.", "*Article 3| Spanish law."];
  expect(await changed(lines, changes)).toContain(expected);
});

test.each([
  ["س2) كم يومًا في الأسبوع؟", "س2) كم", "القسم ب\n2. كم"],
  ["Task 2: Name a lake.", "Task 2: Name a lake.", "Part B\n5. Name a lake."],
  ["Q2) Which sea is large?", "Which sea", "Part B\nWhich sea"],
])(
  "a line above %j is a paragraph of its own, also where the question gets another label",
  async (question, phrase, text) => {
    // The first line of the text is the new paragraph, and the second takes the place of the
    // phrase in the question. In the last row the phrase stands behind "Q2)", yet "Part B" must
    // come above that label and not between it and its question.
    const [part = "", named = ""] = text.split("\n");
    expect(await changed(["|Quiz", `|${question}`], { [phrase]: text })).toEqual([
      "|Quiz",
      `|${part}`,
      `|${question.replace(phrase, named)}`,
    ]);
  },
);

const SURVIVES = "|This clause survives.";
/**
 * The line that survives stands at 2 and 5, below a different clause each time. "Ann Lee" is a
 * whole line at 7 and 9, and also stands within the line at 4.
 */
const DEED = [
  ...["|1. Price", "|It is 900 euros.", SURVIVES, "|2. Secrecy", "|Ann Lee keeps it.", SURVIVES],
  ...["|3. Signed", "|Ann Lee", "|Tenant", "|Ann Lee"],
];

// Each row gives the lines to take out, the indexes in DEED that must vanish, and what the answer
// still reports. The line meant is the one beside another that goes, in whatever order they are
// named: with "It is 900 euros." gone, that is index 2, and 5 stays. Named alone it has no such
// neighbour, so both go.
test.each<[string, string[], number[], string[]]>([
  [
    "of a clause that goes",
    ["2. Secrecy", "Ann Lee keeps it.", "This clause survives."],
    [3, 4, 5],
    ["[This"],
  ],
  [
    "that is named above its clause",
    ["This clause survives.", "1. Price", "It is 900 euros."],
    [0, 1, 2],
    ["[This"],
  ],
  ["that goes alone", ["This clause survives."], [2, 5], []],
])("a line %s leaves another with the same words only there", async (_, gone, places, left) => {
  const { texts, answer } = await changedWith(DEED, Object.fromEntries(gone.map((line) => [line, ""])));
  expect(texts).toEqual(DEED.filter((_line, place) => !places.includes(place)));
  expect(answer.stillIn?.text ?? []).toEqual(left.map((words) => expect.stringContaining(words)));
});

// Right below "Tenant", the last "Ann Lee" would be the one meant, and the one above "Tenant"
// would stay. As the words also stand within "Ann Lee keeps it.", they count as a name and go
// everywhere.
test("a name that is taken out goes everywhere, also beside a line that goes", async () => {
  const texts = await changed(DEED, { Tenant: "", "Ann Lee": "" });
  expect(texts.join()).not.toContain("Ann Lee");
});

test("a heading between two sentences of a paragraph is one of its own, and an address stays in its paragraph", async () => {
  const lease = ["*SEGUNDA.- Renta", "|Son 3 euros. Se revisa cada año.", "*TERCERA.- Pago", "|Al mes."];
  // The phrase reaches over the end of a sentence, so "Son" must stay with the first half and
  // "cada año." go with the second, below the heading.
  const heading = { "3 euros. Se revisa": "3 euros.\nTERCERA.- Revisión\nSe revisa" };
  const parted = ["|Son 3 euros.", "*TERCERA.- Revisión", "|Se revisa cada año."];
  expect(await changed(lease, heading)).toEqual(lease.toSpliced(1, 1, ...parted));
  const letter = ["|Write to us. HERE. Thanks."];
  expect(await changed(letter, { HERE: "Ann Lee\n5 Main Road\nYork" })).toHaveLength(1);
});

test.each([
  ["above it", { "Much fell.": "It rained.\nIt snowed.\nMuch fell." }],
  ["below it", { "See below.": "See below.\nIt rained.\nIt snowed." }],
  ["within it", { "fell. See": "fell.\nIt rained.\nSee" }],
])(
  "of paragraphs that are put %s, only the last stays on the page of the table below",
  async (_, changes) => {
    const cwd = scratchFolder();
    const at = (name: string) => path.join(cwd, name);
    const cell = new TableCell({ children: [new Paragraph("5")] });
    const children = [
      new Paragraph("It was cold."),
      new Paragraph({ text: "Much fell. See below.", keepNext: true }),
      new Table({ rows: [new TableRow({ children: [cell] })] }),
      new Paragraph("It was warm."),
    ];
    writeFileSync(at("a.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
    writeFileSync(at("c.json"), JSON.stringify(changes));
    // An old paragraph keeps its format while somebody may still refuse the new ones.
    for (const [most, ...tracked] of [[1], [2, "--track", "Bo"]] as const) {
      await runCommand(replaceText, { cwd, args: ["a.docx", "c.json", "b.docx", ...tracked] });
      const file = await OfficePackage.open(readFileSync(at("b.docx")), "b.docx");
      // Only direct children of the body count, so the paragraph in the table's cell is left out.
      const body = elementsIn(await file.part("word/document.xml"), "body").flatMap(childrenOf);
      const table = body.findIndex(({ localName }) => localName === "tbl");
      const kept = body.slice(0, table).map((one) => elementsIn(one, "keepNext").length > 0);
      // Two paragraphs stood above the table before, so at least four show that the new lines did
      // become paragraphs.
      expect(kept.length).toBeGreaterThan(3);
      expect(kept.at(-1)).toBe(true);
      // As the last one is linked, a limit of 1 means that no other is. With tracking, the old
      // paragraph may keep its link beside the new one.
      expect(kept.filter(Boolean).length).toBeLessThanOrEqual(most);
    }
  },
);

test("with a section more above the signature, only its last text stays on the page of that", async () => {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const text = "# 一、经过\n\n他摔倒了。\n\n# 二、诊断\n\n左手骨折。";
  writeFileSync(at("a.md"), `---\ntitle: 说明\nstyle: 公文\nauthor: 何敏\ndate: 1月2日\n---\n${text}`);
  writeFileSync(at("c.json"), JSON.stringify({ "左手骨折。": "左手骨折。\n# 三、安排\n他在家休息。" }));
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  await runCommand(replaceText, { cwd, args: ["a.docx", "c.json", "b.docx"] });
  const file = await OfficePackage.open(readFileSync(at("b.docx")), "b.docx");
  // This finds a keepNext in the paragraph itself; one that merely comes from its style would not
  // show.
  const kept = elementsIn(await file.part("word/document.xml"), "p").flatMap((one) =>
    elementsIn(one, "keepNext").length ? one.textContent : [],
  );
  // "左手骨折。" has passed its link on to the new last text, and the name keeps its own.
  expect(kept).toEqual(["他在家休息。", "何敏"]);
});
