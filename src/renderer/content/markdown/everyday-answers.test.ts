/*
 * Runs a table of answers through both renderers in one page that the tests share, and compares an
 * outline of the resulting elements with the wanted one. Each answer is read three times: rendered
 * whole, grown in a second host, and completed in that same host. The table holds all three to one
 * outline, so an answer may not end up with another form because it was streamed. The last test
 * stands apart, since it compares only the whole and the completed reading.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type PageBench, startPageBench } from "../../base/testing/bench.ts";

let bench: PageBench;

beforeAll(async () => {
  // This entry is the module that readings finds in the page as the global base, and whose types
  // it takes from ../index.ts. The two paths name the same file and have to change together.
  bench = await startPageBench({ entry: "content/index.ts" });
  await bench.load();
}, 60_000);
// Where the start failed, bench was never set, and the question mark keeps this hook from adding
// an error of its own.
afterAll(() => bench?.stop());

/**
 * An answer and how it reads: `name(…)` is an element, `‹…›` a formula, `«…»` a displayed one, `⏎` the end of a line,
 * and a table is its rows in brackets. Without a second entry it is one paragraph, as it was written.
 */
const ANSWERS: [written: string, shown?: string][] = [
  // Prices
  ["| Item | Cost ($) | Price ($) |\n|---|---|---|\n| Tea | 2 | 3 |", "[Item¦Cost ($)¦Price ($)][Tea¦2¦3]"],
  [
    "| Place | Price |\n|-|-|\n| Ola | $$ |\n| Mar | $$$ |\n| Sol | $$ |",
    "[Place¦Price][Ola¦$$][Mar¦$$$][Sol¦$$]",
  ],
  ["| From | To |\n|-|-|\n|$5|6$|", "[From¦To][$5¦6$]"],
  ["It is 5 $ a month or 50 $ a year."],
  ["From $5 to $6, US$7 or $5-$10, and $8 or 9$."],
  ["Ola is $$ and Sol is $$, but Mar is $$$."],
  ["$ = cheap, $$ = fair, $$$ = dear"],
  ["- Ola: $$\n- Sol: $$", "ul(li(Ola: $$)li(Sol: $$))"],
  ["月费 $5，年费 50$，甲店$$，乙店$$。"],
  ["السعر 5 $ شهريًا أو 50 $ سنويًا، والخصم $3 أو 4$."],
  [
    "| الصنف | السعر ($) | الضريبة ($) |\n|--|--|--|\n| شاي | ٥ | ١ |",
    "[الصنف¦السعر ($)¦الضريبة ($)][شاي¦٥¦١]",
  ],
  ["从$5涨到$8，A套餐10$，B套餐20$，或5$到8$不等，$5+税或6$。"],
  ["Use =SUM($A$1:$A$9) and =A1*B1+C1*$D$1, or 3*4 and 5*6."],
  // Formulas
  ["设$x$为单价，总价为$y=3x$元。", "p(设‹x›为单价，总价为‹y=3x›元。)"],
  ["2$\\frac{1}{3}$ of $^{37}_{17}$Cl", "p(2‹13› of ‹1737›Cl)"],
  ["The $x$-axis, $k$'s value و$y=2$", "p(The ‹x›-axis, ‹k›'s value و‹y=2›)"],
  [
    "So $x$, ($y$) and \\(d\\) cost $5; `$z$` is code.",
    "p(So ‹x›, (‹y›) and ‹d› cost $5; code($z$) is code.)",
  ],
  ["*Both $a*b$ and $c_1 + d_1$*", "p(em(Both ‹a∗b› and ‹c1+d1›))"],
  ["Then:\n$$\na\n+ b\n\n=\nc\n$$\nand \\[c^2\\].", "p(Then:)«a+b=c»p(and «c2».)"],
  ["1. Add:\n   \\[\n   a\n   - b\n   \\]\n2. Done", "ol(li(Add:«a−b»)li(Done))"],
  ["$$\n|x| + |y|\n|z| + |w|\n$$", "«∣x∣+∣y∣∣z∣+∣w∣»"],
  ["| a | b |\n|-|-|\n| $|x|$ | `x|y` |", "[a¦b][‹∣x∣›¦code(x|y)]"],
  ["面积：$r^2$，即 $$E=mc^2$$", "p(面积：‹r2›，即 «E=mc2»)"],
  // Tags
  ["Add a <script> tag to the page. Then reload it if a <b."],
  [
    "<style> goes into the head.\n\nThen **reload**.",
    "p(<style> goes into the head.)p(Then strong(reload).)",
  ],
  ["Run cd <path> with <your-key>, as List<String>, in a <table> or <details> or <textarea>."],
  ['Give the <img> tag an address: <img src="logo.png" width="40">.'],
  ["<div>Add a <script> tag, <b>now</b>.</div>", "Add a <script> tag, b(now)."],
  ["Press <kbd>Ctrl</kbd> for H<sub>2</sub>O", "p(Press kbd(Ctrl) for Hsub(2)O)"],
  ["在页面中加入<script>标签，然后刷新。"],
  ["<Address>\n\nDear **sir**", "p(<Address>)p(Dear strong(sir))"],
  ["<!-- begins a comment.", "<!-- begins a comment."],
  [
    'Here: <video src="/w/film%201.mp4" controls>None</video>, <audio controls><source src="/w/b.mp3"></audio>, a <video> tag',
    "p(Here: a(film 1.mp4), a(b.mp3), a <video> tag)",
  ],
  ["![The film](/w/film.mp4) and ![](/w/plan.pdf)", "p(a(The film) and a(plan.pdf))"],
  // Tables, and what is none
  ["Staff:\n| a | b |\n| 1 | 2 |\nThat is all.", "p(Staff:)[a¦b][1¦2]p(That is all.)"],
  ["| a | b | c |\n|:-:|--|\n| 1 | 2 | 3 |", "[a¦b¦c][1¦2¦3]"],
  ["see a | b\n| a | b |\n| --- | --- |\n| 1 | 2 |", "p(see a | b)[a¦b][1¦2]"],
  ["| a | b |\n|-|-|\n| 1 | 2 | 3 |", "[a¦b][1¦2 | 3]"],
  ["either a | b\nor c"],
  ["use `a | b`\nor `c | d`", "p(use code(a | b)⏎or code(c | d))"],
  ["Jane Doe | Sales\nAcme Ltd | +44 20 1234"],
  [
    "Salem flies on 5 January at 09:00, and the rest of 1,250.00 is due on the 2nd.\nMariam flies on the 6th.",
  ],
  ["Name | Price | Stock\nTea | 2 | 5", "[Name¦Price¦Stock][Tea¦2¦5]"],
  ["- Alice | Engineer\n- Bob | Sales", "ul(li(Alice | Engineer)li(Bob | Sales))"],
  ["> | a | b |\n> |-|-|\n> | 1 | 2 |", "blockquote([a¦b][1¦2])"],
  ["1. Costs\n\n   | a | b |\n   |-|-|\n   | 1 | 2 |\n2. End", "ol(li(p(Costs)[a¦b][1¦2])li(p(End)))"],
  ["Run:\n\n    ls | wc\n    cat a | wc", "p(Run:)pre(code(ls | wc cat a | wc))"],
  [
    "1. Run:\n\n    ```\n    ls | wc\n    cat a | wc\n    ```",
    "ol(li(p(Run:)pre(code(ls | wc cat a | wc))))",
  ],
  ["- 张三 | 工程师\n- 李四 | 销售", "ul(li(张三 | 工程师)li(李四 | 销售))"],
  // Lines
  ["Hotel Sonne\nHauptstraße 5\n80331 München"],
  ["**时间：**3月5日\n**地点：**三楼会议室", "p(strong(时间：)3月5日⏎strong(地点：)三楼会议室)"],
  [
    "**各位家长：**\n明天下午三点召开期末家长会，请各位家长准时参加，并提醒孩子带好水杯、雨衣和红领巾。",
    "p(strong(各位家长：)⏎明天下午三点召开期末家长会，请各位家长准时参加，并提醒孩子带好水杯、雨衣和红领巾。)",
  ],
  [
    "/home/dana/Clients/Okafor/Bill for the month of December 2026.pdf\n/home/dana/Clients/Denholm Ltd/Bill for the month of December.pdf",
    "p(a(/home/dana/Clients/Okafor/Bill for the month of December 2026.pdf)⏎a(/home/dana/Clients/Denholm Ltd/Bill for the month of December.pdf))",
  ],
  [
    "PDF：/home/li/Tovix Workbench/报价/李静家的报价单.pdf\n表格：/home/li/Tovix Workbench/报价/李静家的报价单.xlsx",
    "p(PDF：a(/home/li/Tovix Workbench/报价/李静家的报价单.pdf)⏎表格：a(/home/li/Tovix Workbench/报价/李静家的报价单.xlsx))",
  ],
  ["- Anna<br>\n  Head of Sales\n- Bob", "ul(li(Anna⏎Head of Sales)li(Bob))"],
  ["اسم الحساب: شركة مدارس النخيل الأهلية للتعليم المحدودة\nالآيبان: SA03 8000 0000 6080 1016 7519"],
  [
    "Call the front desk of the school at <b>011 456 7890</b><br>\nfrom Sunday to Thursday<br><br>\nor write",
    "p(Call the front desk of the school at b(011 456 7890)⏎from Sunday to Thursday⏎⏎or write)",
  ],
  // Sources
  ["As shown \\[1\\] and \\[2, 3\\] \\(see the note\\).", "p(As shown [1] and [2, 3] (see the note).)"],
  ["True.[^1]\n\n[^1]: Smith", "p(True.[^1])p([^1]: Smith)"],
  ["见[1]。\n\n[1]: 张三，《年度报告》", "p(见[1]。)p([1]: 张三，《年度报告》)"],
  [
    "[The plan](/tmp/my files/plan (2).pdf) is there, [here](/tmp/plan(2) b.pdf).",
    "p(a(The plan) is there, a(here).)",
  ],
  [
    "[Q4 plan.xlsx](Q4 plan.xlsx), [计划](年度 计划/表 1.docx) and [this](see page 3.2)",
    "p(Q4 plan.xlsx, 计划 and [this](see page 3.2))",
  ],
  ["[张三]: 同意\n[Note]: Important"],
  ["[1]: https://a.org", "p([1]: a(https://a.org))"],
  ["\\[[more](https://a.org/b_c)\\]", "p([a(more)])"],
  ["见（https://a.org/b），或 www.a.org، ثم", "p(见（a(https://a.org/b)），或 a(www.a.org)، ثم)"],
  ["打开 https://a.org/b.html这里", "p(打开 a(https://a.org/b.html)这里)"],
  [
    "Yes / no in a.pdf, /help on b.txt, or /tmp/my plan.pdf.",
    "p(Yes / no in a.pdf, /help on b.txt, or a(/tmp/my plan.pdf).)",
  ],
  ["It is on \\\\server\\share\\plan."],
  // Ranges and emphasis
  ["It takes 3~5 days and costs 10~20, ~~not 30~~.", "p(It takes 3~5 days and costs 10~20, del(not 30).)"],
  ["需要3~5天，费用10~20元。"],
  ["**注意：**今天完成，**重点**是**备注：**A", "p(strong(注意：)今天完成，strong(重点)是strong(备注：)A)"],
  [
    "**Fig. 1 Flux (*R*ₛ) of the *n*th plot.** Means",
    "p(strong(Fig. 1 Flux (em(R)ₛ) of the em(n)th plot.) Means)",
  ],
  [
    "更新**“预测”**表，删除~~《旧表》~~和**`a.xlsx`**文件",
    "p(更新strong(“预测”)表，删除del(《旧表》)和strong(code(a.xlsx))文件)",
  ],
  [
    "增长**15%**左右，*甲，**乙**，丙*，2 * 3 * 4",
    "p(增长strong(15%)左右，em(甲，strong(乙)，丙)，2 * 3 * 4)",
  ],
  [
    "**ملاحظة:**راجع الجدول و**«التقرير»** خلال 3~5 أو 6~7 أيام",
    "p(strong(ملاحظة:)راجع الجدول وstrong(«التقرير») خلال 3~5 أو 6~7 أيام)",
  ],
  [
    "**注：**系数为0.85**和0.92*，***p<0.01，**p<0.05，*p<0.1。",
    "p(strong(注：)系数为0.85**和0.92*，***p<0.01，**p<0.05，*p<0.1。)",
  ],
  // Blanks to fill in
  ["姓名：______ 班级：______ 日期：__/__/____ 时间：__:__"],
  ["（____）的____是（__）和“__”，____是____。"],
  ['She (____) it, and ____\'s “___” is "__" or 3+__=5，__-2=1.'],
  ["عاصمة مصر (____) و____، وعاصمة الأردن “____”."],
  ["__年__月__日　得分：__"],
  ["__是最大的两位数，最小的三位数是__。（_）班的_，：_月_。"],
  ["The __init__ of __at, __og and pi__."],
  [
    "答案是**____**，*重点*（____）, snake_case__name is _so_",
    "p(答案是strong(____)，em(重点)（____）, snake_case__name is em(so))",
  ],
  ["1. 为什么？\n________\n2. _ _ _ _\n\n___", "ol(li(为什么？))p(________)ol(li(p(_ _ _ _)))hr()"],
  ["| （____）班 | ____ |\n|-|-|\n| “__”和“__” | ________ |", "[（____）班¦____][“__”和“__”¦________]"],
  ["One.\r\n\r\n- two\r\n- three", "p(One.)ul(li(two)li(three))"],
];

/** Runs in the page: the answer whole, after it has grown letter by letter, and after that was completed. */
async function readings(text: string): Promise<string[]> {
  // The renderers come from a global of the page. The import here is one of types only and is gone
  // at run time, so the cast is not checked by anything.
  const { renderMarkdownFinal, renderStreamingMarkdown } =
    globalThis.base as unknown as typeof import("../index.ts");
  // This and outline call each other down the tree. It may name outline before its line because a
  // function declaration holds for the whole body.
  const inner = (node: Node): string => [...node.childNodes].map(outline).join("");
  function outline(node: Node): string {
    if (!(node instanceof Element)) {
      const words = node.textContent ?? "";
      // Line feeds between blocks, as between two list items, are no words and are dropped. Inside
      // pre they are part of the code and stay. A blank without a line feed stays everywhere,
      // since it may part two inline elements.
      return /^\s*\n\s*$/.test(words) && !node.parentElement?.closest("pre") ? "" : words;
    }
    // KaTeX writes a formula twice, as MathML and as HTML, so only the first is read. Its text has
    // no layout: \frac{1}{3} reads as 13. Where no formula was drawn this is undefined, and the
    // outline then says so and fails the comparison.
    const formula = node.querySelector("math")?.textContent;
    // Both kinds of formula return before the general rule at the end, which would go down into
    // them and read the formula twice.
    if (node.matches(".markdown-math-inline")) return `‹${formula}›`;
    if (node.matches(".markdown-math-block")) return `«${formula}»`;
    // Cells are parted by ¦ and not by |, so that a bar within a cell can be told from the edge of
    // one: [1¦2 | 3] is two cells, the second with a bar in it. Heading cells and others read
    // alike.
    if (node.matches("tr")) return `[${[...node.children].map(inner).join("¦")}]`;
    if (node.matches("button")) return "";
    if (node.matches("br")) return "⏎";
    // Elements that only hold others are looked through, so a frame around a table does not change
    // the outline. Any other element shows by its name, even an unexpected one such as bdi.
    // Attributes are left out: a link shows its words but not its address.
    return node.matches("div, span, table, thead, tbody") ? inner(node) : `${node.localName}(${inner(node)})`;
  }
  // Two hosts, because the renderer remembers by host what it has shown. In a shared one, the
  // growing text would begin on top of the finished one.
  const [whole, live] = [document.createElement("div"), document.createElement("div")];
  // This is awaited before the text grows: it loads the library for formulas where one is needed,
  // and the growing text is read below without any wait.
  await renderMarkdownFinal(whole, text);
  // Each call gets the whole text so far, one code unit longer than the last. So half-written
  // states come up too, such as a table without its second row, or a text that ends between \r and
  // \n.
  for (let end = 1; end <= text.length; end += 1) renderStreamingMarkdown(live, text.slice(0, end));
  // Read into a string now, since the next call changes the same host.
  const grown = inner(live);
  // Completing works on the elements that streaming left behind and does not clear the host first,
  // so remains of an earlier state would show in the third reading.
  await renderMarkdownFinal(live, text);
  // A br and the line feed after it count as one end of a line, which must be settled first:
  // otherwise that line feed would become a blank behind ⏎. The line feeds left over, as in code,
  // become blanks: two lines of a pre read as "ls | wc cat a | wc".
  return [inner(whole), grown, inner(live)].map((reading) =>
    reading.replaceAll("⏎\n", "⏎").replaceAll("\n", " "),
  );
}

// An answer without an outline has to stay one paragraph with its line ends kept: "either a |
// b\nor c" is expected as "p(either a | b⏎or c)". In the title, %j writes the answer as JSON,
// which keeps its line feeds escaped.
test.each(ANSWERS.map(([written, shown = `p(${written.replaceAll("\n", "⏎")})`]) => [written, shown]))(
  "%j reads as it was meant",
  async (written, shown) => {
    // The place of a difference tells the stage that went wrong: whole, grown or completed.
    expect(await bench.page.evaluate(readings, written)).toEqual([shown, shown, shown]);
  },
);

// In Markdown, a definition cannot begin in the middle of a paragraph. Once the unused [2] is read
// as words, [3] on the line below could be drawn into its paragraph and the link F would be lost.
test("a source that nothing refers to leaves the links after it", async () => {
  const sources = ["a", "b", "c"].map((name, index) => `[${index + 1}]: https://${name}.org`);
  // The gap skips the reading of the growing text, which is not compared here.
  const [whole, , completed] = await bench.page.evaluate(
    readings,
    `See [R][1], [F][3].\n\n${sources.join("\n")}`,
  );
  // Sources 1 and 3 are used up by the links R and F and vanish from the text, while 2 stays to be
  // read, with its address as a link.
  const shown = "p(See a(R), a(F).)p([2]: a(https://b.org))";
  expect([whole, completed]).toEqual([shown, shown]);
});
