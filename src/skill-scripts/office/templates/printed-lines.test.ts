/*
 * Runs the fillTemplate command on small Word files made from lines of text, and checks which
 * places it lists and what the filled document says. deskWith writes the form into a scratch
 * folder and returns two functions for it: list runs the command on the form alone, fill adds
 * answers and an output file. Both parse the JSON that the command prints, and fill then turns the
 * new document back into lines, so that forms and results compare as plain text.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer, Paragraph, Table, TableCell, TableRow, TextRun } from "docx";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { fillTemplate } from "./fill-template.ts";

/** A line with "|" is a row of a table, any other one a paragraph below that. */
async function deskWith(...form: string[]) {
  const cwd = scratchFolder();
  const rows = form
    .filter((line) => line.includes("|"))
    .map((line) =>
      line
        .split("|")
        .map((text) => new TableCell({ children: text.split("\n").map((one) => new Paragraph(one)) })),
    )
    .map((children) => new TableRow({ children }));
  const below = form.filter((line) => !line.includes("|")).map((line) => new Paragraph(line));
  // The rows come first, wherever they stood among the lines. So "Frei|........ bis ........", the
  // fourth line of its form, is the first one of the expected result.
  const children = [...(rows.length ? [new Table({ rows })] : []), ...below];
  writeFileSync(path.join(cwd, "t.docx"), await Packer.toBuffer(new Document({ sections: [{ children }] })));
  const run = async (...args: string[]) => JSON.parse((await runCommand(fillTemplate, { cwd, args })).stdout);
  return {
    list: () => run("t.docx"),
    fill: async (data: unknown) => {
      writeFileSync(path.join(cwd, "d.json"), JSON.stringify(data));
      const answer = await run("t.docx", "d.json", "o.docx");
      // A refusal comes back as the object itself, a filled form as an array of lines.
      if (!answer.ok) return answer;
      const zip = await JSZip.loadAsync(readFileSync(path.join(cwd, "o.docx")));
      const xml = (await zip.file("word/document.xml")?.async("string")) ?? "";
      // The order of these steps matters. Ends of rows become line breaks first, and so do those
      // of paragraphs, unless the cell ends right there. The end of a cell then becomes "|" except
      // before such a break, so that a row gives "Name|Ann" without a bar behind it. Tags can go
      // only after that, since the ends are found by them.
      return xml
        .replace(/<\/w:tr>|<\/w:p>(?!<\/w:tc>)/g, "\n")
        .replace(/<\/w:tc>(?!\n)/g, "|")
        .replace(/<[^>]*>/g, "")
        .trimEnd()
        .split("\n");
    },
  };
}

test.each([
  {
    form: [
      "姓名||性　　别|",
      "请假类别|□事假  □病假|请假天数|　　天",
      "起止时间|　　年　月　日　午　至　　年　月　日　午",
      "出生日期|＿＿年＿月＿日|工龄|____年__个月",
      "填表日期|年   月   日|人数|第　　批，共　　人",
      "审核日期：　　年　月　日",
    ],
    answers: {
      ...{ 姓名: "宋丽华", "性 别": "女", 请假天数: "2", 出生日期: "1980年5月6日", 工龄: "12年3个月" },
      ...{ 起止时间: "2027年1月5日下午至2027年1月7日上午", 填表日期: "", 人数: "第2批，共3人" },
      审核日期: "2027年1月4日",
    },
    filled: [
      "姓名|宋丽华|性　　别|女",
      "请假类别|□事假  □病假|请假天数|2天",
      "起止时间|2027年1月5日下午至2027年1月7日上午",
      "出生日期|1980年5月6日|工龄|12年3个月",
      "填表日期|年   月   日|人数|第2批，共3人",
      "审核日期：2027年1月4日",
    ],
  },
  {
    form: [
      "Name|",
      "Urlaub|vom ______ bis ______",
      "Krank|vom ______ bis ______",
      "Reise|von         bis         ",
      "Umfang|      Stunden",
      "Geboren|__/__/20__",
      "Preis|______ €",
      "Ort: ________|Datum: ________",
      "From:   /  /      To:   /  /  ",
    ],
    answers: {
      ...{ Name: "Ann", "Urlaub vom": "1.5.", "Urlaub bis": "3.5.", "Krank vom": "", "Krank bis": "" },
      ...{ Reise: "von Bonn bis Ulm", Umfang: "7", Geboren: "01/02/2003", Preis: "12 €" },
      ...{ Ort: "Ulm", Datum: "4.5.", From: "1/5/27", To: "3/5/27" },
    },
    filled: [
      "Name|Ann",
      "Urlaub|vom 1.5. bis 3.5.",
      "Krank|vom ______ bis ______",
      "Reise|von Bonn bis Ulm",
      "Umfang|7 Stunden",
      "Geboren|01/02/2003",
      "Preis|12 €",
      "Ort: Ulm|Datum: 4.5.",
      "From: 1/5/27      To: 3/5/27",
    ],
  },
  {
    form: ["الاسم|", "المدة|من        إلى        ", "التاريخ: / / ٢٠"],
    answers: { الاسم: "ليلى", المدة: "من الأحد إلى الخميس", التاريخ: "٥/١/٢٠٢٧" },
    filled: ["الاسم|ليلى", "المدة|من الأحد إلى الخميس", "التاريخ: \u200e٥/١/٢٠٢٧"],
  },
  {
    form: [
      "报销部门：　　日期：____",
      "姓名：　　　　经手人：　　　　审核人：",
      "Ort:          Datum:           ",
      "Frei|........ bis ........",
      "时间：　2027年1月  地点：三楼",
    ],
    answers: {
      ...{ 报销部门: "营业所", 日期: "1月4日", 姓名: "王一", 经手人: "", 审核人: "李二" },
      ...{ Ort: "Ulm", Datum: "4.5.", Frei: "1.5. bis 3.5." },
    },
    filled: [
      "Frei|1.5. bis 3.5.",
      "报销部门：营业所　日期：1月4日",
      // The next label stays in its place.
      "姓名：王一　　经手人：　　　　审核人：李二",
      "Ort: Ulm       Datum: 4.5.       ",
      "时间：　2027年1月  地点：三楼",
    ],
  },
  {
    form: ["序号|姓　　名|日　期|天数", "1||　年　月　日|　　天", "2||　年　月　日|　　天"],
    answers: {
      ...{ "1 姓 名": "王一", "1 日 期": "2027年5月1日", "1 天数": "1" },
      ...{ "2 姓 名": "李二", "2 日 期": "", "2 天数": "2天" },
      ...{ "3 姓 名": "张三", "3 日 期": "2027年5月3日", "3 天数": 3 },
    },
    filled: [
      "序号|姓　　名|日　期|天数",
      "1|王一|2027年5月1日|1天",
      "2|李二|　年　月　日|2天",
      "3|张三|2027年5月3日|3天",
    ],
  },
])(
  "room among printed words is a place with the label that a reader sees: $form.0",
  async ({ form, answers, filled }) => {
    const { list, fill } = await deskWith(...form);
    const listed = (await list()).places;
    // Each listed place must have an answer, but not the other way round: the keys of row 3 belong
    // to a row that the form doesn't have yet.
    expect(Object.keys(answers)).toEqual(expect.arrayContaining(listed));
    expect(await fill(answers)).toEqual(filled);
  },
);

test("each of several blanks in a sentence is a place, and the whole line shows which", async () => {
  const { list, fill } = await deskWith(
    "＿＿年级（＿）班 ＿＿＿＿ 同学：",
    "兹证明____年级__班学生________。",
    "________ (Name)  ________ (Date)",
    "____  Ort: ____  Datum: ____",
    "Zeit: ____  Raum: ____",
  );
  // The words beside a blank name it, and a name that is taken gets a number: 年级 is used in the
  // first line, so the blank before 班 in the second one is "年级 2". The line with Zeit and Raum
  // must not be listed, while Ort is, a name that falls on two blanks.
  expect((await list()).lines).toEqual([
    "{{年级}}年级（{{班}}）班 {{同学}} 同学：",
    "兹证明{{兹证明}}年级{{年级 2}}班学生{{班学生}}。",
    "{{(Name)}} (Name)  {{(Date)}} (Date)",
    "{{Ort}}  Ort: {{Ort 2}}  Datum: {{Datum}}",
  ]);
  const answers = { 年级: "六", 班: "3", 同学: "彭嘉豪", 兹证明: "六", "年级 2": "3", 班学生: "彭嘉豪" };
  const signed = { "(Name)": "Ann", "(Date)": "", Ort: "", "Ort 2": "Ulm", Datum: "4.5." };
  expect(await fill({ ...answers, ...signed, Zeit: "9", Raum: "" })).toEqual([
    "六年级（3）班 彭嘉豪 同学：",
    "兹证明六年级3班学生彭嘉豪。",
    "Ann (Name)  ________ (Date)",
    "____  Ort: Ulm  Datum: 4.5.",
    "Zeit: 9  Raum: ____",
  ]);
});

test("an answer that leaves out printed words of a line is refused, with the line", async () => {
  const line = "　　年　月　日至　　年　月　日";
  const { list, fill } = await deskWith("姓名|", `起止时间|${line}`, "周次|第　　周");
  expect(await list()).toMatchObject({ formats: [`起止时间: ${line}`, "周次: 第　　周"] });
  // "1月5日" lacks 年 and the whole second date, and "3周" repeats 周 without 第. Both are told in one
  // refusal, each with its line as printed.
  expect(await fill({ 姓名: "王一", 起止时间: "1月5日", 周次: "3周" })).toMatchObject({
    message: expect.stringContaining("Nothing was written"),
    lines: { 起止时间: line, 周次: "第　　周" },
  });
  // Other words may take their place, when they are named themselves.
  expect(await fill({ 姓名: "王一", [line]: "长期" })).toEqual([
    "姓名|王一",
    "起止时间|长期",
    "周次|第　　周",
  ]);
});

test("a line with room that no label names is shown, and filled only when it is named", async () => {
  const letter = [
    ...[
      "云水介字第      号",
      "____________：",
      "　　兹介绍____等同志前往。",
      "　　此致",
      "　　　　年　　月　　日",
    ],
    ...["……………（盖骑缝章）………………", "介　绍　信", "云水介字第      号", "（有效期　　天）"],
  ];
  const { list, fill } = await deskWith(...letter);
  // Just 兹介绍 is certain. Other lines are offered apart, with "___" for each room in their names,
  // and the second of two equal ones gets a 2. 此致 is only indented, so neither list has it.
  expect(await list()).toEqual({
    ok: true,
    places: ["兹介绍"],
    mayBePlaces: [
      ...[
        "云水介字第___号",
        "___：",
        "年___月___日",
        "___（盖骑缝章）___",
        "介___绍___信",
        "云水介字第___号 2",
      ],
      "（有效期___天）",
    ],
  });
  // An answer may be what belongs in the room or the whole line: both of these end as 云水介字第12号.
  const numbered = { 云水介字第___号: "12", "云水介字第___号 2": "云水介字第12号" };
  const answers = { ...numbered, "___：": "住建局", 兹介绍: "王一", 年___月___日: "2027年1月4日" };
  expect(await fill(answers)).toEqual([
    ...["云水介字第12号", "住建局：", "　　兹介绍王一等同志前往。", "　　此致", "　　　　2027年1月4日"],
    ...["……………（盖骑缝章）………………", "介　绍　信", "云水介字第12号", "（有效期　　天）"],
  ]);
});

test("the lines below a question take its answer as one place, and the question stays", async () => {
  const [line, short] = ["_".repeat(60), "_".repeat(20)];
  const question = "What is it about, in three sentences at most, and why does it matter to you?";
  const { list, fill } = await deskWith(
    `Name|${line}\n${line}|Costs:\n${line}\n${line}`,
    ...["Reasons:", line, line, line, question, "", line, line, short, "Place, signature"],
    ...["I agree.", short, "Grund:", "…………", "…………"],
  );
  // The list cuts the question after 60 characters, here within "it", so the name ends in "why
  // does i". The answers below give it in full, which has to work too.
  const named = question.slice(0, 60).trim();
  expect(await list()).toEqual({
    ok: true,
    places: ["Name", "Name Costs"],
    mayBePlaces: ["Reasons", named, "I agree.", "Grund"],
  });
  // Whoever has not looked at the list names them as they stand there.
  const answers = { Name: "Ann", "Name Costs": "", "Reasons:": "Rain.", [question]: "A roof.", Grund: "" };
  // One answer replaces all lines of its place: three below "Reasons:" become "Rain.", two below
  // the question "A roof." The shorter line above the signature is no part of that and stays.
  expect(await fill(answers)).toEqual([
    ...["Name|Ann|Costs:", line, line],
    ...["Reasons:", "Rain.", question, "", "A roof.", short, "Place, signature"],
    ...["I agree.", short, "Grund:", "…………", "…………"],
  ]);
});

test("in a cell that line breaks make higher, the answer stands on top", async () => {
  const cwd = scratchFolder();
  // One paragraph with two breaks, which deskWith can't make, as it turns each line of a cell into
  // a paragraph.
  const high = new Paragraph({ children: [new TextRun({ break: 2 })] });
  const cells = [new Paragraph("Reason"), high].map((one) => new TableCell({ children: [one] }));
  const table = new Table({ rows: [new TableRow({ children: cells })] });
  const form = await Packer.toBuffer(new Document({ sections: [{ children: [table] }] }));
  writeFileSync(path.join(cwd, "t.docx"), form);
  writeFileSync(path.join(cwd, "d.json"), JSON.stringify({ Reason: "Flat tyre" }));
  await runCommand(fillTemplate, { cwd, args: ["t.docx", "d.json", "o.docx"] });
  const zip = await JSZip.loadAsync(readFileSync(path.join(cwd, "o.docx")));
  expect(await zip.file("word/document.xml")?.async("string")).toMatch(/Flat tyre.*<w:br\/>.*<w:br\/>/s);
});

test("texts with wide blanks are no places", async () => {
  const { list } = await deskWith(
    "序号|姓　　名|性　　别|备　　注",
    "1|||",
    "说明|　　请如实填写以上各项内容，并附有关证明。",
    "联　系　人||电　　话|",
    "Note:  The rent is due.  Pay soon.",
    "Dear Sir:  ",
    "Name:   Ann",
    "Total:   12 €",
    "Name  Date",
  );
  // Only empty cells are places here, and wide blanks within a label shrink to one in its name.
  // The comparison is exact, so a mayBePlaces with any of the other lines would fail it.
  expect(await list()).toEqual({
    ok: true,
    places: ["1 姓 名", "1 性 别", "1 备 注", "联 系 人", "电 话"],
  });
});
