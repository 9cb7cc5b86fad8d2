/*
 * Checks what the replacing command answers about words that were taken out but can still be
 * found. A helper writes a markdown text and a map of changes into a scratch folder, has a Word
 * file made of the text, runs the replacing over it and parses the answer from stdout. The tests
 * compare that answer, mainly its `stillIn`, and do not open the file that was written. In
 * `stillIn`, "text" lists places with the find in brackets, while keys that begin with "perhaps"
 * hold what only a reader can judge. The last test goes the same way by hand, with slides and a
 * chart.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { makePresentation } from "../slides/make-presentation.ts";
import { makeWordDocument } from "../word/make-document.ts";
import { replaceText } from "./replace-text.ts";

/**
 * The options go behind the three file names. An answer with an `error` comes back like any other,
 * since only stdout is read.
 */
async function replace(text: string, changes: Record<string, string>, ...options: string[]) {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.md"), text);
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
  await runCommand(makeWordDocument, { cwd, args: ["a.md", "a.docx"] });
  const args = ["a.docx", "c.json", "b.docx", ...options];
  return JSON.parse((await runCommand(replaceText, { cwd, args })).stdout);
}

/**
 * Must stay the same, letter for letter, as the key that unseen-words.ts writes, which is not
 * exported from there.
 */
const PARTS = "perhaps part of a name";

// The last value is the whole `stillIn`, in its order, and undefined where the answer must not
// have one. "GARCIA" is the name in another writing and goes under "text"; "Anns" is a longer word
// and goes under the parts; "annual" and "planned" hold the same letters and must not be told.
test.each([
  [
    "شهدت سلوى حداد. قيل لسلوى، وسلوى غادرت. التوقيع: سَلوى حدّاد.",
    "سلوى حداد",
    { text: ["التوقيع: [سَلوى حدّاد]."], [PARTS]: ["لسلوى", "وسلوى"] },
  ],
  [
    "جاء أحمد خليفة. وقّع احمد خليفه. ثم أحمـــد.",
    "أحمد خليفة",
    { text: ["وقّع [احمد خليفه]. ثم", "ثم [أحمـــد]."] },
  ],
  ["جاء سامي الحداد. سُلّم للحداد.", "سامي الحداد", { [PARTS]: ["للحداد"] }],
  [
    "Ann García came. Anns bil, GARCIA'nın evi, the annual fee was planned.",
    "Ann García",
    { text: ["bil, [GARCIA]'nın evi,"], [PARTS]: ["Anns"] },
  ],
  ["Das ist schön, und schon vorbei.", "schön", undefined],
  [
    "Jan Katarzyna Wilk. Dla Katarzyny. Katarzynie dano list. Z Janem. Katalog i kasa.",
    "Katarzyna Wilk",
    { [PARTS]: ["Katarzyny", "Katarzynie"] },
  ],
  [
    "Matti Virtanen ja Павел Чернов. Matin pöytä, Virtasen valitus, Павла нет. Maanantai, Парк.",
    "Matti Virtanen ja Павел Чернов",
    { [PARTS]: ["Matin", "Virtasen", "Павла"] },
  ],
  [
    "李子涵在仓储部工作。子涵请假两天。小涵没有来。老李同意。",
    "李子涵",
    { [PARTS]: ["老李同意", "子涵请假两", "小涵没有来"] },
  ],
])(
  "of a name that was taken out, each writing is told, and the longer words behind that: %s",
  async (text, name, left) => {
    // Both ways must tell the same here, so the thorough search may add nothing to these lists.
    for (const options of [[], ["--everywhere"]])
      expect((await replace(text, { [name]: "[X]" }, ...options)).stillIn).toEqual(left);
  },
);

// The third value lists parts, the fourth whole words in their context. A word of two letters such
// as "Li" counts as part of a name only in the thorough search, and only there does a small word
// like "witness" not keep a phrase from being split into its words.
test.each([
  [
    "患者刘志强入院。老刘今天好多了，老刘今天想回家。刘工说痛。阿强要加强营养，要加强营养。刘 大夫来过，志强睡了。",
    "刘志强",
    ["志强睡了", "阿强要加强", "强要加强营养", "老刘今天好", "刘工说痛", "刘大夫来"],
  ],
  [
    "周建国住院。周老滑倒，四周潮湿，家属周小军到场。护士说周老疼，建国笑了。一周后复查。",
    "周建国",
    ["建国笑了", "周老滑倒", "四周潮湿", "家属周小军到", "护士说周老疼", "一周后复查"],
  ],
  ["甲方为华信科技有限公司。华信付款，公司存档，付款有期限。", "华信科技有限公司", ["华信付款", "公司存档"]],
  [
    "Juan Hernández and J. H., J.H. or JH, with J. Hall, PDF, HJ and j h.",
    "Juan Hernández",
    ["J. H", "J.H", "JH"],
  ],
  ["Wei Li signs. Mr Li pays.", "Wei Li", [], ["Mr [Li] pays."]],
  ["The witness Ann Lee came. Ann Lee left.", "witness Ann Lee", [], ["came. [Ann Lee] left."]],
])(
  "all that may tell of a name that is to be gone everywhere is shown once: %s",
  async (text, name, parts, words = []) => {
    const { stillIn } = await replace(text, { [name]: "[X]" }, "--everywhere");
    // An empty list must give no key at all: its length 0 is spread as nothing.
    expect(stillIn).toEqual({
      ...(parts.length && { [PARTS]: parts }),
      ...(words.length && { text: words }),
    });
  },
);

test.each([
  ["高峰", "某甲", "高峰缺席。峰哥请假，小峰没来，老高同意。", ["峰哥请假", "老高同意", "小峰没来"]],
  ["张伟", "某甲", "张伟缺席。老张同意。一张纸，纸张，主张，紧张，夸张，开张。", ["老张同意"]],
  ["合同", "协议", "本合同一式两份，合作期满另签合同。双方共同协商，符合规定。", []],
  ["本合同", "本协议", "本合同一式两份，合作期满另签合同。", []],
  ["星期一", "星期二", "星期一开会，为期一年，一周后复查。", []],
])(
  "what shares signs with %s is told at once where it may be a name, the most telling first",
  async (phrase, fresh, rest, told) => {
    // Puts the signs of the phrases into plain words many times over, so that a search by single
    // signs alone would tell far too much.
    const others = "提高效率，高度重视，合理安排，同时付款。".repeat(9);
    const { stillIn } = await replace(`${rest}${others}`, { [phrase]: fresh });
    // Where nothing is expected, one entry is still taken: a slice of none would equal the empty
    // list whatever was told.
    expect(stillIn?.[PARTS]?.slice(0, told.length || 1) ?? []).toEqual(told);
    // Weaker guesses may follow the expected ones, but no more than five in all.
    expect(stillIn?.[PARTS]?.length ?? 0).toBeLessThan(6);
  },
);

test("a clause that goes leaves the other sections their name, and its title is told elsewhere", async () => {
  const text =
    "Section 1. Term\n\nA year.\n\nSection 2. Price\n\nSection 3. Law\n\nSpain. Price of Section 1.";
  const { numbersChanged, stillIn } = await replace(text, { "Section 2. Price": "" });
  expect(numbersChanged).toHaveProperty(["Section 2"], "taken out");
  // "Section 1" is not told, because the words of a number that was taken out do not count as
  // names; "Price" from the title does.
  expect(stillIn).toEqual({ text: ["Spain. [Price] of"] });
});

test("an old day is told in each of its writings", async () => {
  const places = ["12/04/2027", "12.4.27", "12 April", "April 12, 2027", "2027-04-12", "12-04-2027"];
  const text = ["Since 12 de abril de 2027.", ...places.map((one) => `Due ${one}.`), "Due 12-IV-2027."];
  const { stillIn } = await replace(text.join("\n\n"), { "12 de abril de 2027": "20 de abril de 2027" });
  // Each writing has one place, so sorting by rarity leaves them in the order of the text. The
  // month in Roman numerals is only a "perhaps".
  expect(stillIn).toEqual({
    text: places.map((one) => `Due [${one}].`),
    "perhaps the old date": ["Due [12-IV-2027]."],
  });
});

test("a name that other words hold is replaced with its signs, and in them only when that is wanted", async () => {
  const text = "قال عليّ: التعليم مهم. نظر عليه، ثم عليه أيضًا، وعلي هنا. عليك به.";
  // The second change puts a word in place of itself. That shields it from the shorter phrase it
  // begins with, and it does not count among the replaced phrases.
  const changes = { علي: "كريم", عليك: "عليك" };
  expect((await replace(text, changes)).replaced).toEqual({
    phrases: 1,
    changedIn: {
      علي: ["أيضًا، و[علي] هنا.", "[علي]ه (2 times)", "عليّ: الت[علي]م مهم.", "قال [عليّ]: التعليم"],
    },
  });
  // With `--words` the longer words stay as they are, and move from `changedIn` to `stillIn`.
  expect(await replace(text, changes, "--words")).toMatchObject({
    replaced: { phrases: 1, changedIn: {} },
    stillIn: { [PARTS]: ["عليه", "وعلي", "التعليم"] },
  });
  // Even when nothing could be replaced, the error tells which longer word holds the phrase.
  expect(await replace("التعليم مهم.", { علي: "كريم" }, "--words")).toMatchObject({
    error: "TEXT_NOT_FOUND",
    stillIn: { [PARTS]: ["التعليم"] },
  });
});

// The last value counts the places told. "1.100.000" gives 0, since each of the others is a longer
// number that merely contains its digits.
test.each([
  ["622 334 455", "622 33 44 55, +34622334455 and 0034 622-334-455", 3],
  ["+34 611 223 344", "611 223 344", 1],
  ["0761 / 55 43 21", "+49 (0)761 554321", 1],
  ["٦٢٢٣٣٤٤٥٥", "622 33 44 55", 1],
  ["35999888-J", "35.999.888 J", 1],
  ["1.100.000", "1.100.000,50, 21.100.000 and 3.1.100.000", 0],
])("the number %s is told in another grouping, and in no longer sum: %s", async (number, others, count) => {
  // The whole line is the phrase, so the number must be picked out of it. "4711 0815" is in the
  // old and the new line alike, and would spoil the count if it were told.
  const line = (first: string) => `Ann has ${first}, and her file is 4711 0815.`;
  const { stillIn } = await replace(`${line(number)}\n\nCall ${others}.`, { [line(number)]: line("[X]") });
  expect(stillIn?.text ?? []).toHaveLength(count);
});

test("an old price is told where words may say it, and no other word of a currency is", async () => {
  const said = [
    "se devolverán los cuarenta y ocho mil quinientos euros",
    "the forty-eight thousand five hundred euros",
    "quarenta e oito mil e quinhentos euros",
    "achtundvierzigtausendfünfhundert Euro",
  ];
  // Has the currency in several forms, but never with the old amount.
  const text = [...said, "In Europe, 12 euros a day, or ten euros (10 €)."].join("\n\n");
  // The change names only the figure; that it is a price shows only in the text around it, before
  // or behind.
  for (const price of ["48.500 €", "EUR 48.500", "48.500 euros"]) {
    const { stillIn } = await replace(`Paga ${price}.\n\n${text}`, { "48.500": "52.000" });
    expect(stillIn).toEqual({ "perhaps the old price": said.map((one) => `[${one}]`) });
  }
  // A number of days is no price, so the amounts in words are left alone.
  expect(await replace(`In 30 days.\n\n${text}`, { "30 days": "45 days" })).not.toHaveProperty("stillIn");
  expect(await replace("费用600元。\n\n孙建国收。", { 600: "700" })).not.toHaveProperty("stillIn");
  // 壹仟贰佰 is 1200 in the formal signs, and is told; the 500 beside it was not changed.
  const rent = await replace("每月租金人民币1200元。\n\n押金人民币500元，即租金人民币壹仟贰佰元。", {
    1200: "1300",
  });
  expect(rent.stillIn).toEqual({ "perhaps the old price": [expect.stringContaining("壹仟贰佰元")] });
});

test("who takes a person out everywhere is asked to read what is left, which no search can judge", async () => {
  const text = "Ann Lee saw it.\n\nThe mayor's wife drove home.";
  const { readWhole, textLeft } = await replace(text, { "Ann Lee": "[X]" }, "--everywhere");
  expect(readWhole).toContain("Read all that is left");
  expect(textLeft).toBe("[X] saw it.\nThe mayor's wife drove home.");
  // 900 times ten characters is too long to be answered in full, so `readWhole` names the option
  // that shows the text instead.
  const long = await replace(`${text}${" She left.".repeat(900)}`, { "Ann Lee": "[X]" }, "--everywhere");
  expect(long).not.toHaveProperty("textLeft");
  expect(long.readWhole).toContain("--text shows it, of b.docx");
  expect(await replace(text, { "Ann Lee": "[X]" })).not.toHaveProperty("readWhole");
});

test("a chart that still shows the old figure is named", async () => {
  const cwd = scratchFolder();
  const chart = { type: "column", labels: ["A", "B"], series: [{ name: "Iron", values: [24, 0.51] }] };
  // "51 %" is looked for in charts as 51 and as 0.51, which finds the second value. The 24 in the
  // chart is not told, because the new "8 of 24" still has it.
  const changes = { "51 %": "43 %", "7 of 24": "8 of 24" };
  const slides = [{ title: "Iron: 51 % in 7 of 24", chart }];
  writeFileSync(path.join(cwd, "a.json"), JSON.stringify({ title: "Oil", slides }));
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
  await runCommand(makePresentation, { cwd, args: ["a.json", "a.pptx"] });
  const { stdout } = await runCommand(replaceText, { cwd, args: ["a.pptx", "c.json", "b.pptx"] });
  expect(JSON.parse(stdout).stillIn).toEqual({
    "perhaps the old figure, in a chart": [expect.stringMatching(/^ppt\/charts\/chart\d*\.xml: \[0\.51\]$/)],
  });
});
