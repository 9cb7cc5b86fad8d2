import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { replaceText } from "../templates/replace-text.ts";

const run = (content: string) => `<w:r>${content}</w:r>`;
const words = (text: string) => run(`<w:t xml:space="preserve">${text}</w:t>`);
const mark = (type: string) => run(`<w:fldChar w:fldCharType="${type}"/>`);
const begin = (instruction: string) =>
  `${mark("begin")}${run(`<w:instrText>${instruction}</w:instrText>`)}${mark("separate")}`;
const field = (instruction: string, shown: string) => `${begin(instruction)}${words(shown)}${mark("end")}`;
const paragraph = (style: string, content: string) =>
  `<w:p><w:pPr><w:pStyle w:val="${style}"/></w:pPr>${content}</w:p>`;

const TAB = run("<w:tab/>");
const TITLES = ["Scope", "Fees", "Term"];

/** Three articles, a table of contents that begins and ends in its own lines, and "§ 2 (2)", half of which is typed. */
async function contract(): Promise<Uint8Array> {
  const inWord = (name: string, content: string) =>
    `<w:${name} xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">${content}</w:${name}>`;
  const lines = TITLES.map((title, index) => {
    const line = `${words(`§ ${index + 1}`)}${TAB}${words(title)}${TAB}${field(`PAGEREF _Toc${index}`, "1")}`;
    const [start, end] = [index ? "" : begin('TOC \\o "1-3"'), index === 2 ? mark("end") : ""];
    return paragraph("TOC1", start + line + end);
  });
  const heading = (index: number) =>
    `<w:bookmarkStart w:id="${index}" w:name="_Toc${index}"/>${words(TITLES[index] ?? "")}<w:bookmarkEnd w:id="${index}"/>`;
  const clauses = [
    paragraph("Heading1", heading(0)),
    paragraph(
      "Clause",
      words("More work is paid under ") + field("REF _Toc1 \\r", "§ 2") + words(" para. 2."),
    ),
    paragraph("Heading1", heading(1)),
    paragraph("Clause", words("The fee is 300 euros.")),
    paragraph("Clause", words("An hour costs 40 euros.")),
    paragraph("Heading1", heading(2)),
    paragraph("Clause", words("One year.")),
  ];
  const styles = ["Heading1", "Clause"].map(
    (id, level) =>
      `<w:style w:type="paragraph" w:styleId="${id}"><w:pPr><w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="1"/></w:numPr></w:pPr></w:style>`,
  );
  const levels = ["§ %1", "(%2)"].map(
    (text, level) =>
      `<w:lvl w:ilvl="${level}"><w:numFmt w:val="decimal"/><w:lvlText w:val="${text}"/></w:lvl>`,
  );
  const lists = `<w:abstractNum w:abstractNumId="0">${levels.join("")}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`;
  return new JSZip()
    .file("[Content_Types].xml", "<Types/>")
    .file("word/document.xml", inWord("document", `<w:body>${[...lines, ...clauses].join("")}</w:body>`))
    .file("word/styles.xml", inWord("styles", styles.join("")))
    .file("word/numbering.xml", inWord("numbering", lists))
    .generateAsync({ type: "uint8array" });
}

async function desk() {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  writeFileSync(at("a.docx"), await contract());
  const xmlOf = async (name: string) =>
    (await (await JSZip.loadAsync(readFileSync(at(name)))).file("word/document.xml")?.async("string")) ?? "";
  return {
    /** The clause with a reference, whose fields stand in braces. */
    async fields(name: string) {
      const clause = /<w:p>(?:(?!<w:p>).)*More work.*?<\/w:p>/s.exec(await xmlOf(name))?.[0] ?? "";
      return clause
        .replace(/<w:fldChar w:fldCharType="begin"\/>/g, "{")
        .replace(/<w:fldChar w:fldCharType="end"\/>/g, "}")
        .replace(/<w:instrText.*?<\/w:instrText>|<[^>]+>/gs, "");
    },
    async change(line: string, changes: Record<string, string>) {
      writeFileSync(at("c.json"), JSON.stringify(changes));
      const [from = "", to = "", ...options] = line.split(" ");
      const { stdout } = await runCommand(replaceText, { cwd, args: [from, "c.json", to, ...options] });
      return JSON.parse(stdout);
    },
    /** Its lines, with what is struck out in "-[]" and what is new in "+[]", and how often fields begin and end. */
    async lines(name: string) {
      const xml = await xmlOf(name);
      const countOf = (kind: string) => xml.split(`w:fldCharType="${kind}"`).length - 1;
      expect(countOf("begin")).toBe(countOf("end"));
      // Word would write the table of contents over it.
      expect(xml).not.toMatch(/"Heading1"\/>(?:(?!<\/w:p>).)*fldChar/);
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

test("a clause is named whose number is typed behind a counted reference to its article", async () => {
  const { change } = await desk();
  const added = { "The fee is 300 euros.": "The fee is 300 euros.\nIt is due in May." };
  for (const option of ["", " --track Ann"])
    expect(await change(`a.docx b.docx${option}`, added)).toMatchObject({
      referencesToCheck: { "§ 2 para. [2].": "(3)" },
    });
  // The article gets a new number at the same time.
  const both = { ...added, Scope: "Aim\nWe help.\nScope" };
  expect(await change("a.docx b.docx", both)).toMatchObject({
    referencesToCheck: { "§ 3 para. [2].": "(3)" },
  });
  const hour = "An hour costs 40 euros.";
  expect(await change("a.docx b.docx", { [hour]: "" })).toMatchObject({
    referencesToCheck: { "§ 2 para. [2].": "taken out" },
  });
  // The same number means another clause by now.
  const moved = { [hour]: "", "One year.": `One year.\n${hour}` };
  expect(await change("a.docx b.docx", moved)).toMatchObject({
    referencesToCheck: { "§ 2 para. [2].": "§ 3 (2)" },
  });
});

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
])("a counted reference that $of, with tracked changes too", async ({ changes, result }) => {
  const { change, fields } = await desk();
  const original = await fields("a.docx");
  await change("a.docx b.docx", changes);
  expect(await fields("b.docx")).toBe(result);
  await change("a.docx c.docx --track Ann", changes);
  await change("c.docx d.docx --final", {});
  expect(await fields("d.docx")).toBe(result);
  const back = Object.entries(changes).map(([from, to]) => [to, from]);
  await change("c.docx e.docx --track Ann", Object.fromEntries(back));
  expect(await fields("e.docx")).toBe(original);
});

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
  expect((await lines("b.docx")).filter((line) => line.includes("\t"))).toEqual(contents);
  await change("a.docx tracked.docx --track Ann", changes);
  await change("tracked.docx final.docx --final", {});
  expect((await lines("final.docx")).filter((line) => line.includes("\t"))).toEqual(contents);
});

test("what its author takes back in tracked changes leaves no trace, and what others wrote does", async () => {
  const { change, lines } = await desk();
  const original = await lines("a.docx");
  for (const [changes, back] of [
    [{ "300": "500" }, { "500": "300" }],
    [{ "300 euros.": "300 euros. It may grow." }, { " It may grow.": "" }],
    [
      { "fee is 300 euros": "price will be 500 euros or more" },
      { "price will be 500 euros or more": "fee is 300 euros" },
    ],
    [{ Fees: "Delay\nIt costs 9.\nFees" }, { Delay: "", "It costs 9.": "" }],
    // The clause itself comes back, to which references lead.
    [
      { Fees: "", "The fee is 300 euros.": "", "An hour costs 40 euros.": "" },
      { "para. 2.": "para. 2.\nFees\nThe fee is 300 euros.\nAn hour costs 40 euros." },
    ],
  ] as Record<string, string>[][]) {
    await change("a.docx b.docx --track Ann", changes ?? {});
    expect(await lines("b.docx")).not.toEqual(original);
    await change("b.docx c.docx --track Ann", back ?? {});
    expect(await lines("c.docx")).toEqual(original);
  }
  await change("a.docx b.docx --track Ann", { "300": "500" });
  await change("b.docx c.docx --track Bo", { "500": "300" });
  expect(await lines("c.docx")).toContain("The fee is -[300]+[-[500]]+[300] euros.");
  // His own words go, and hers stay struck out.
  await change("c.docx d.docx --track Bo", { "300": "400" });
  expect(await lines("d.docx")).toContain("The fee is -[300]+[-[500]]+[400] euros.");
});
