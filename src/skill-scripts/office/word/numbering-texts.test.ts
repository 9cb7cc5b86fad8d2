/*
 * Builds a contract whose clauses are numbered by Word's lists alone, translates it with the
 * command that replaces text, and checks the outcome. The first test reads the command's JSON; the
 * second prints to PDF, since the counted numbers show only once a program lays the document out.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { AlignmentType, Document, LevelFormat, Packer, Paragraph } from "docx";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertWithLibreOffice } from "../libre-office.ts";
import { openPdf } from "../pdf/shown-pages.ts";
import { replaceText } from "../templates/replace-text.ts";

async function contract() {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  // The levels below count in decimals while articles count in Chinese. `isLegalNumberingStyle`
  // has "%1.%2" show the article as a figure, so it gives "1.1" and not "一.1".
  const levels = [
    { level: 0, format: LevelFormat.CHINESE_COUNTING_THOUSAND, text: "第%1条" },
    { level: 1, format: LevelFormat.DECIMAL, text: "%1.%2", isLegalNumberingStyle: true },
    { level: 2, format: LevelFormat.DECIMAL, text: "(%3)" },
  ].map((level) => ({ ...level, alignment: AlignmentType.LEFT }));
  const clauses: [string, number][] = [
    ["标的", 0],
    ["设备", 1],
    ["型号", 2],
    ["价款", 1],
    ["税费", 2],
    ["交付", 0],
    ["地点", 1],
  ];
  const children = clauses.map(
    ([text, level]) => new Paragraph({ text, numbering: { reference: "articles", level } }),
  );
  const numbering = { config: [{ reference: "articles", levels }] };
  writeFileSync(at("a.docx"), await Packer.toBuffer(new Document({ numbering, sections: [{ children }] })));
  const translate = async (from: string, changes: Record<string, string>, to: string) => {
    // Each call overwrites c.json, so one translation has to be awaited before the next.
    writeFileSync(at("c.json"), JSON.stringify(changes));
    const args = [from, "c.json", to, "--language", "en"];
    return JSON.parse((await runCommand(replaceText, { cwd, args })).stdout);
  };
  const printed = async (name: string) => {
    const formats = { from: ".docx", to: ".pdf" };
    const pdf = await openPdf(await convertWithLibreOffice(readFileSync(at(name)), formats, process.env));
    const { items } = await (await pdf.document.getPage(1)).getTextContent();
    await pdf.document.destroy();
    // A PDF may split a line into pieces anywhere, so they are joined and lose all white space:
    // "Article 1" reads as "Article1".
    return items
      .map((item) => ("str" in item ? item.str : ""))
      .join("")
      .replace(/\s/g, "");
  };
  return { translate, printed };
}

/**
 * 地点 has no entry, so the first test finds it among what is left.
 */
const ENGLISH = {
  标的: "Goods",
  设备: "Machines",
  型号: "Model",
  价款: "Price",
  税费: "Tax",
  交付: "Delivery",
};

test("the counted number of an article is named as left by a translation, and translated as a phrase", async () => {
  const { translate } = await contract();
  expect(await translate("a.docx", ENGLISH, "b.docx")).toMatchObject({ notTranslated: ["第%1条", "地点"] });
  // This starts from the half translated b.docx. One of the two phrases changes the numbering, the
  // other a paragraph.
  const whole = await translate("b.docx", { "第%1条": "Article %1", 地点: "Place" }, "c.docx");
  expect(whole).toMatchObject({ ok: true, replaced: { phrases: 2 } });
  expect(whole).not.toHaveProperty("notTranslated");
});

test.skipIf(lacksPrograms("soffice"))(
  "clause 1.1 is printed so below an article that is counted in Chinese, and in a translation (needs LibreOffice)",
  async () => {
    const { translate, printed } = await contract();
    expect(await printed("a.docx")).toBe("第一条标的1.1设备(1)型号1.2价款(1)税费第二条交付2.1地点");
    await translate("a.docx", { ...ENGLISH, 地点: "Place", "第%1条": "Article %1" }, "b.docx");
    // "Article1" also shows that the article's count went from Chinese to decimal.
    expect(await printed("b.docx")).toBe(
      "Article1Goods1.1Machines(1)Model1.2Price(1)TaxArticle2Delivery2.1Place",
    );
  },
);
