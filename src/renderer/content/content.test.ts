import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type PageBench, startPageBench } from "../base/testing/bench.ts";
import { formulaValue } from "./testing/read-formula.ts";

declare global {
  var content: typeof import("./testing/entry.ts");
}

let bench: PageBench;

beforeAll(async () => {
  bench = await startPageBench({
    entry: "content/testing/entry.ts",
    answers: {
      localMediaStatus: { ok: false, error: "NOT_AUTHORIZED" },
      revealInFolder: { ok: false, error: "NOT_FOUND" },
    },
  });
}, 60_000);
afterAll(() => bench?.stop());
beforeEach(async () => {
  await bench.load('<button id="send">Send</button><div data-session-id="s1"><div id="host"></div></div>');
  await bench.page.evaluate(() => {
    globalThis.content = globalThis.base as unknown as typeof globalThis.content;
  });
});

const host = () => bench.page.locator("#host");
const render = (text: string, folder = "") =>
  bench.page.evaluate(
    ([source, place]) =>
      globalThis.content.renderMarkdownFinal(document.getElementById("host"), source, { folder: place }),
    [text, folder] as const,
  );

const code = Array.from({ length: 20 }, (_, index) => `const line${index} = "a < b && c";`).join("\n");
const answer = [
  "# Report\n\nThe **North** lost, see [1].\n\n1. one\n\n   more of one\n\n2. two\n\n   - nested",
  "| First | Second |\n|--|:-:|\n| 1 | $x^2$ |",
  `\`\`\`ts\n${code}\n\`\`\``,
  "- [x] done\n- [ ] open\n\n$$\\frac{a_1}{b_2}$$\n\n> quote\n\n/tmp/a b.pdf is there.",
  "```mermaid\nflowchart LR\n  A --> B\n```\n\nThe end.",
].join("\n\n");

test("an answer that grew piece by piece ends as one that was stored", async () => {
  const { settled, grown, stored } = await bench.page.evaluate(async (text) => {
    const { renderMarkdownFinal, renderStreamingMarkdown } = globalThis.content;
    const live = document.createElement("div");
    document.body.append(live);
    let heading: Element | null = null;
    for (let end = 1; end <= text.length; end += 7) {
      renderStreamingMarkdown(live, text.slice(0, end));
      if (live.textContent.includes("|")) throw new Error(`A bare table: ${live.textContent}`);
      if (end > 40) heading ??= live.querySelector("h1");
    }
    const numbered = live.querySelectorAll("ol").length;
    const hasButton = live.querySelector("button") !== null;
    await renderMarkdownFinal(live, text);
    const fresh = document.createElement("div");
    await renderMarkdownFinal(fresh, text);
    const markup = (element: Element) => element.innerHTML.replace(/tovix_mermaid_\w+/g, "drawing");
    const isSameHeading = heading === live.querySelector("h1");
    return { settled: { numbered, hasButton, isSameHeading }, grown: markup(live), stored: markup(fresh) };
  }, answer);
  expect(settled).toEqual({ numbered: 1, hasButton: false, isSameHeading: true });
  expect(grown).toBe(stored);
  for (const part of ["hljs-keyword", "katex", "<svg", 'data-local-file-path="/tmp/a b.pdf"'])
    expect(grown).toContain(part);
});

test("a long answer stands in parts, which are the same whether it grew or was stored", async () => {
  const section = (index: number) => `## Region ${index}\n\nIt met **its** plan.\n\n- one\n- two\n\n`;
  const text = Array.from({ length: 500 }, (_, index) => section(index)).join("");
  const { grown, stored, parts, tops } = await bench.page.evaluate(async (whole) => {
    const { renderMarkdownFinal, renderStreamingMarkdown } = globalThis.content;
    const [live, fresh] = [document.createElement("div"), document.createElement("div")];
    document.body.append(live, fresh);
    for (let end = 1; end < whole.length; end += 997) renderStreamingMarkdown(live, whole.slice(0, end));
    await renderMarkdownFinal(live, whole);
    await renderMarkdownFinal(fresh, whole);
    for (const part of fresh.children)
      if (part instanceof HTMLElement) part.style.contentVisibility = "visible";
    const headings = [...fresh.querySelectorAll("h2")].map((heading) => heading.getBoundingClientRect().top);
    return {
      grown: live.innerHTML,
      stored: fresh.innerHTML.replaceAll(' style="content-visibility: visible;"', ""),
      parts: fresh.querySelectorAll(":scope > .markdown-part").length,
      tops: headings.slice(1).map((top, index) => Math.round(top - (headings[index] ?? 0))),
    };
  }, text);
  expect(parts).toBeGreaterThan(2);
  expect(grown).toBe(stored);
  // Nobody sees where the parts meet.
  expect(Math.max(...tops) - Math.min(...tops)).toBeLessThanOrEqual(1);
});

test("hostile markup stays within the answer", async () => {
  await render(`<label for="send">Press</label><style>body { display: none }</style>
<div id="send" style="position: fixed; inset: 0" onclick="alert(1)">Cover</div>
<button popovertarget="x">Open</button><div id="x" popover>Top</div>

[a](javascript:alert(1)) <a href="data:text/html,x">b</a> <img src=x onerror=alert(1)> <a href="guide.md">c</a>

\`\`\`mermaid
flowchart LR
  A["<img src=x onerror=alert(1)>"] --> B
  click A href "javascript:alert(1)"
\`\`\``);
  const markup = await host().innerHTML();
  expect(markup).toContain("<svg");
  expect(markup).not.toMatch(/<style|<label|<button(?! type="button" class="markdown)|javascript:|data:text/);
  expect(await host().locator("[onerror], [onclick], [popover], #send, a[href], img[src]").count()).toBe(0);
  await bench.page.locator("#send").click({ timeout: 2_000 });
});

test("code is copied as it was written", async () => {
  await bench.page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  const sources = [code, "\tif (a < b) {\n\n\t\t&lt; `$x$` |\n\t}", " same\n\n-old\n+new"];
  await render(
    ["ts", "", "diff"].map((name, index) => `\`\`\`${name}\n${sources[index]}\n\`\`\``).join("\n\n"),
  );
  await host().locator("summary").click();
  // The clipboard of a page that is not served securely is closed, so the copy command has to do.
  const seen = await bench.page.evaluateHandle(() => {
    const copies: string[] = [];
    const labels: string[] = [];
    document.addEventListener("copy", () => {
      const area = document.activeElement;
      if (area instanceof HTMLTextAreaElement) copies.push(area.value);
    });
    // A busy machine may look at a button only when its own name is back.
    new MutationObserver((changes) => {
      for (const { target } of changes) labels.push(target.textContent ?? "");
    }).observe(document.getElementById("host") ?? document.body, { subtree: true, childList: true });
    return { copies, labels };
  });
  const buttons = host().locator(".markdown-code-copy");
  for (let index = 0; index < sources.length; index++) await buttons.nth(index).click({ force: true });
  await expect
    .poll(async () => (await seen.jsonValue()).labels.filter((label) => label === "Copied").length)
    .toBe(sources.length);
  expect((await seen.jsonValue()).copies).toEqual(sources);
});

test("a quoted message is copied as a person would type it, and its button is no part of what is selected", async () => {
  await render(
    "发给家长：\n\n> **各位家长：**\n> 明天交回执。\n>\n> 1. 水杯\n> 2. 雨衣\n>\n> > 姓名：____\n\n请*查看*。\n\n1. 或者：\n   > 明天见",
  );
  const copies = await bench.page.evaluateHandle(() => {
    const seen: string[] = [];
    document.addEventListener("copy", () => {
      if (document.activeElement instanceof HTMLTextAreaElement) seen.push(document.activeElement.value);
    });
    return seen;
  });
  const buttons = host().getByRole("button", { name: "Copy quotation" });
  for (const button of await buttons.all()) await button.click();
  await expect
    .poll(() => copies.jsonValue())
    .toEqual(["各位家长：\n明天交回执。\n\n1. 水杯\n2. 雨衣\n\n姓名：____", "明天见"]);
  const all = await copied("p", "em");
  expect(all.plain).toBe("发给家长：各位家长：明天交回执。水杯雨衣姓名：____请查看");
  expect(all.html).not.toContain("Cop");
});

/** What a letter and a plain field get of the part of the answer between two of its elements. */
const copied = (first: string, last = first, keepsLines = false) =>
  bench.page.evaluate(
    (ends) => {
      globalThis.content.initCopying();
      const range = document.createRange();
      range.setStartBefore(document.querySelector(`#host ${ends.first}`) as Element);
      range.setEndAfter(document.querySelector(`#host ${ends.last}`) as Element);
      getSelection()?.removeAllRanges();
      getSelection()?.addRange(range);
      const event = new ClipboardEvent("copy", {
        clipboardData: new DataTransfer(),
        bubbles: true,
        cancelable: true,
      });
      document.dispatchEvent(event);
      const take = (type: string) =>
        event.clipboardData?.getData(type).replace(ends.keepsLines ? "" : /\n/g, "");
      return { html: take("text/html"), plain: take("text/plain") };
    },
    { first, last, keepsLines },
  );

test("a selected part reaches a letter with its table or list, and without the colours of the page", async () => {
  await render(
    "A **good** year.\n\n- one\n- two\n- three\n\n| Name | Sum |\n|--|--|\n| Ada | 1 |\n| Bob | 2 |",
  );
  const table = '<table border="1" style="border-collapse: collapse"><tbody>';
  expect((await copied("strong")).html).toBe("<strong>good</strong>");
  expect((await copied("li:nth-child(2)", "li:nth-child(3)")).html).toBe(
    "<ul><li>two</li><li>three</li></ul>",
  );
  expect((await copied("tbody tr:first-child", "tbody tr:last-child")).html).toBe(
    `${table}<tr><td>Ada</td><td>1</td></tr><tr><td>Bob</td><td>2</td></tr></tbody></table>`,
  );
  await render("# الملخص\n\nسنة **جيدة**");
  expect((await copied("h1", "p")).html).toBe(
    '<h1 dir="rtl">الملخص</h1><p dir="rtl">سنة <strong>جيدة</strong></p>',
  );
  // Writers heed the direction of a cell alone.
  await render("| المادة | الحد |\n|--|--|\n| الأملاح | ≤ 1 M |");
  expect((await copied("td", "td:last-child")).html).toContain('<td align="right" dir="ltr">≤ 1 M</td>');
  // Nor do they heed that of a part, which the words around it would turn.
  await render("| المادة | الرقم |\n|--|--|\n| يُعاير مع Ca²⁺ الآن | 2027-003 |");
  expect((await copied("td", "td:last-child")).html).toContain("<td>يُعاير مع \u200eCa²⁺\u200e الآن</td>");
});

const OWED = "مخبز كريم zahlte 200,00 € am 12.12., بقالة النور 155,85 €";

test("a line of Arabic customers runs as the conversation around it, in answers and messages", async () => {
  const sides = await bench.page.evaluate(async (line) => {
    const { drawAmong, renderMarkdownFinal, writeWords } = globalThis.content;
    const sidesAmong = (content: string) => {
      const [answer, message] = [document.createElement("div"), document.createElement("div")];
      drawAmong({ sessionId: "", committedMessages: [{ role: "user", content }] }, () => {
        void renderMarkdownFinal(answer, line);
        writeWords(message, line);
      });
      return [answer.dir, message.querySelector("bdi")?.dir ?? "as its first word"];
    };
    return [sidesAmong("wer hat schon gezahlt?"), sidesAmong("من دفع من الزبائن حتى الآن هذا الشهر؟")];
  }, OWED);
  expect(sides).toEqual([
    ["ltr", "ltr"],
    ["rtl", "as its first word"],
  ]);
});

test("what is copied keeps each amount beside its customer, and cells, names and code as they are", async () => {
  await render(
    `${"Sehr geehrte Frau Weber, ".repeat(20)}\n\n${OWED}\n\n| Kunde |\n|---|\n| بقالة النور 5 €, مخبز كريم 6 € |\n\n\`cp فاتورة-2027-001.pdf x\``,
  );
  const signed = OWED.replace("155", "\u200e155").replace(/^/, "\u200e");
  expect(await copied("p:nth-of-type(2)")).toEqual({ html: `<p>${signed}</p>`, plain: signed });
  const all = await copied("p", "p:last-of-type");
  for (const text of Object.values(all)) expect(text?.match(/\u200e/g)).toHaveLength(2);
  await render("هاتف المدرسة 079 555 0142 وموعدنا الأحد");
  expect((await copied("p")).plain).toBe("هاتف المدرسة \u200e079\u00a0555\u00a00142 وموعدنا الأحد");
  expect((await copied("bdo")).plain).toBe("079 555 0142");
  await render("جرعة خافض الحرارة: **Panadol 120mg/5ml:** 6 مل");
  expect((await copied("p")).plain).toBe("جرعة خافض الحرارة: Panadol 120mg/5ml: \u200f\u200e6 مل");
});

test("an answer reaches a plain field as a person would type it", async () => {
  const code = Array.from({ length: 20 }, (_, index) => `a${index} = "**"`).join("\n");
  const answer = `## Reply

> **Subject:** Your bike
>
> Dear Lode, see [our page](https://a.test/x). 10<sup>6</sup> cells in H<sub>2</sub>O cost ~~90 €~~ 70 €.

![the plan](https://a.test/p.png)

3. one
4. two
   - [x] paid

| Name | Sum |
|--|--|
| Ada | 1 |

\`\`\`
${OWED}
\`\`\`

\`\`\`python
${code}
\`\`\``;
  // The clipboard of a page that is not served securely is closed, so the copy command has to do.
  const [words, phones, files, rows] = await bench.page.evaluate(
    async (texts) => {
      const copies: string[] = [];
      document.addEventListener("copy", () => {
        if (document.activeElement instanceof HTMLTextAreaElement) copies.push(document.activeElement.value);
      });
      for (const text of texts) await globalThis.content.copyFormatted(text, "/home/ada/My Work");
      return copies;
    },
    [
      answer,
      "| المكان | الهاتف |\n|--|--|\n| المختبر | 079 555 0142 |",
      "In [marks](</home/ada/My Work/علامات ب.xlsx>) and /home/ada/My Work/علامات ج.xlsx, see https://a.test/wiki/ماء",
      "هذه قائمة المواد التي نستعملها في المخبر:\n\n| الكاشف | الكمية | ملاحظة |\n|--|--|--|\n| ماء | 5 g ± 0.1 g | يُجفَّف عند 105 °C |\n| 1 | Cl⁻ | 12 |",
    ],
  );
  expect(rows?.split("\n")).toEqual([
    ...["هذه قائمة المواد التي نستعملها في المخبر:", ""],
    "الكاشف\tالكمية\tملاحظة",
    "ماء\t\u200e5 g ± 0.1 g\tيُجفَّف عند \u200e105 °C",
    "1\t\u200f\u200eCl⁻\u200e\t12",
  ]);
  // Neither an address of this page nor the user's folders are for others.
  expect(files).toBe("In marks and علامات ج.xlsx, see https://a.test/wiki/ماء");
  expect(phones).toBe("المكان\tالهاتف\nالمختبر\t\u200e079 555 0142");
  expect(words).toBe(
    [
      ...[
        "Reply",
        "Subject: Your bike",
        "Dear Lode, see our page (https://a.test/x). 10⁶ cells in H₂O cost ~~90 €~~ 70 €.",
        "the plan (https://a.test/p.png)",
      ],
      ...["3. one\n4. two\n   [x] paid", "Name\tSum\nAda\t1"],
      ...[`\u200e${OWED.replace("155", "\u200e155")}`, code],
    ].join("\n\n"),
  );
});

test.each([
  ["\\ce{Fe + 4H+ + NO3- = Fe^3+ + NO ^ + 2H2O}", "Fe + 4 H⁺ + NO₃⁻ = Fe³⁺ + NO↑ + 2 H₂O"],
  ["x_{max} = \\frac{-b}{2a} - \\frac{3}{5}", "x_(max) = (−b)/(2a) − 3/5"],
  ["\\sqrt{x^2+1} \\le |x|+10^{-3}", "√(x² + 1) ≤ ∣x∣ + 10⁻³"],
  ["2\\dfrac{3}{4} - \\frac{1}{2}x + \\sqrt{2}3", "2 3/4 − (1/2)x + (√2)3"],
  ["\\boxed{\\phantom{0}}\\times 3 = \\underline{\\qquad} = \\rule{1cm}{0.4pt}", "□×3 = ____ = ____"],
  ["\\frac{(\\quad)}{6} = \\frac{\\boxed{}}{2} = \\boxed{5}", "( )/6 = □/2 = 5"],
])("the formula %s leaves as a line of text, since few programs can read it", async (tex, plain) => {
  await render(`Thus $${tex}$ holds.`);
  const copy = await copied("p");
  expect(copy.plain).toBe(`Thus ${plain} holds.`);
  const small = /[⁰¹²³⁴-⁻₀-₉]+|_\(.*?\)/g;
  expect(copy.html?.replace(/<(su[bp])>.*?<\/\1>/g, "")).toBe(
    `<p>Thus ${plain.replace(small, "")} holds.</p>`,
  );
  // Half a formula is marked as easily as a word.
  expect((await copied(".katex-html .mord")).plain).toBe(plain);
});

test("a copied formula has the value of the one that is shown, however its line is read", async () => {
  const [x, n] = [3, 2];
  const formulas: Record<string, number> = {
    "\\frac{x^2-1}{x}\\div\\frac{x+1}{x^2}": (x ** 2 - 1) / x / ((x + 1) / x ** 2),
    "6\\div\\dfrac{2}{3}\\times\\frac12": (6 / (2 / 3)) * (1 / 2),
    "\\frac12:\\frac34 - 6\\div-\\frac{1}{2}": 1 / 2 / (3 / 4) + 12,
    "{\\color{red}\\frac{2}{3}}\\div{\\frac{4}{9}}": 2 / 3 / (4 / 9),
    "\\displaystyle 1\\div\\frac{1}{2}\\times x": 2 * x,
    "\\frac12x - x\\frac{1}{2}(x+1)\\,\\frac{x}{n}": x / 2 - ((x * (x + 1)) / 2) * (x / n),
    "\\frac{\\frac{1}{2}}{3} + \\frac{1}{\\frac{2}{3}} - \\frac{1}{1+\\frac{1}{x}}":
      1 / 6 + 1.5 - 1 / (1 + 1 / x),
    "2\\frac13\\times1\\frac12 - 3\\,\\frac{1}{2} - 10\\div2\\frac12": 3.5 - 3.5 - 4,
    "\\left(2\\frac12\\right)^2 - {2\\frac12}^2 + -1\\frac{1}{2}": -1.5,
    "\\frac{2}{3}^2 + \\left(\\frac{2}{3}\\right)^2 + (\\frac{2}{3})^2 + {x^2}^3": 12 / 9 + x ** 6,
    "2\\sqrt[3]{27} - 2^3\\sqrt{27}": 6 - 8 * Math.sqrt(27),
    "x^2\\sqrt[3]{x} + (x+1)\\sqrt[n]{x} + \\sqrt[3]{-8}": x ** 2 * Math.cbrt(x) + (x + 1) * Math.sqrt(x) - 2,
    "\\sqrt{2}x + \\sqrt{2x} + \\sqrt{x+1}(x-1)": Math.SQRT2 * x + Math.sqrt(2 * x) + 2 * (x - 1),
    "3\\sqrt2\\div\\sqrt{\\frac12} + \\sqrt{2}^2": 6 + 2,
    "\\sin\\frac{x}{2} + \\frac{\\sin x}{2} + \\frac12\\sin x": Math.sin(x / 2) + Math.sin(x),
    "x^{-2} + x^{\\frac{1}{2}} + x^{n+1} + 2^{-x}x": x ** -2 + Math.sqrt(x) + x ** 3 + x / 8,
    "-2^2+(-2)^2 + \\frac{-(x-1)}{-2x}": (x - 1) / (2 * x),
    "x=\\frac{-x+\\sqrt{x^2-4\\cdot2\\cdot1}}{2x}": (-x + 1) / (2 * x),
  };
  await render(
    Object.keys(formulas)
      .map((tex) => `$${tex}$`)
      .join("\n\n"),
  );
  const { plain, html } = await copied("p:first-of-type", "p:last-of-type", true);
  const lines = [
    plain?.split(/\n+/),
    html
      ?.replace(/<\/?p>/g, "\n")
      .trim()
      .split(/\n+/),
  ];
  for (const copy of lines)
    for (const [index, [tex, value]] of Object.entries(formulas).entries())
      for (const closeFirst of [false, true]) {
        const line = copy?.[index] ?? "";
        expect(formulaValue(line.replace("x = ", ""), closeFirst), `${tex} as ${line}`).toBeCloseTo(value, 9);
      }
});

test("a copied formula says in a line of text what it shows by gaps, strokes, marks and rows", async () => {
  const formulas = {
    "1.\\;34\\times6 = (\\;\\;),\\;\\;36\\;\\;-15": "1. 34×6 = ( ), 36 −15",
    "1\\,250\\,\\text{kg},\\;8\\!:\\!30,\\;25\\,^\\circ\\mathrm{C}": "1 250 kg, 8:30, 25 °C",
    "\\frac{\\cancel{6}^2}{\\cancel{9}^3} = \\frac{\\cancel{12}4}{\\overset{5}{\\cancel{15}}}":
      "(~~6~~ 2)/(~~9~~ 3) = (~~12~~4)/(~~15~~ 5)",
    "0.\\dot{3} + \\overline{AB} + \\overrightarrow{CD} + f'": "0.3\u0307 + A\u0305B\u0305 + CD\u20d7 + f′",
    "\\overbrace{3+3}^{2} + \\sum_{k=1}^{3} k\\sin x": "{3 + 3}₂ + ∑_(k=1)³ k sin x",
    "\\begin{pmatrix}1&-2\\\\3&4\\end{pmatrix}": "(1, −2; 3, 4)",
    "\\begin{cases}x+y=5\\\\x-y=1\\end{cases}": "{x + y = 5; x − y = 1",
  };
  await render(
    Object.keys(formulas)
      .map((tex) => `$${tex}$`)
      .join("\n\n"),
  );
  expect((await copied("p:first-of-type", "p:last-of-type")).plain).toBe(Object.values(formulas).join(""));
});

test("a written sum is copied row by row, with its digits and lines below each other", async () => {
  const product = String.raw`\begin{array}{r}3.06\\ \times\ 4.5\\ \hline 1530\\1224\phantom{0}\\ \hline 13.770\end{array}`;
  const division = String.raw`\begin{array}{r}1.4\\6\enclose{longdiv}{8.4}\\ \underline{6}\phantom{.0}\\24\end{array}`;
  const open = String.raw`\begin{array}{r@{}r}9&0\\-4&6\\ \hline\end{array}`;
  const steps = String.raw`\begin{aligned}&4.8\times9.9+0.48\\=&4.8\times(9.9+0.1)\end{aligned}`;
  const rows = {
    product: ["  3.06", " × 4.5", "––––––", "  1530", " 1224", "––––––", "13.770"],
    division: ["  1.4", "  –––", "6)8.4", "  6", "  –", "   24"],
    open: [" 90", "−46", "–––"],
    steps: [" 4.8×9.9 + 0.48", "=4.8×(9.9 + 0.1)"],
  };
  await render(
    `$$${product}$$\n\nThus $${division}\\quad${open}$\n\n$$${steps}$$\n\n| $${open}$ | 1 |\n|--|--|`,
  );
  const { plain, html } = await copied(".markdown-math-block", "table", true);
  const expected = [rows.product, ["Thus", ...rows.division], rows.open, rows.steps, ["90 −46 ── ____\t1"]];
  // Where letters differ in their width, a plain blank is narrower than a digit.
  expect(plain?.replace(/[\u2007\u2008]/g, " ").trimEnd()).toBe(
    expected.map((lines) => lines.join("\n")).join("\n\n"),
  );
  expect(plain).toContain("\n\u2008\u20071530\n");
  expect(html?.replace(/[\u2007\u2008]/g, " ")).toContain(`<p>${rows.product.join("<br>")}</p>`);
});

test("copied formulas with lines of their own keep them", async () => {
  await render("$$\na=1\n$$\n\n$$\nb=2\n$$\n\nThus\n$$c=3$$\nholds.");
  expect((await copied(".markdown-math-block", "p:last-of-type")).html).toBe(
    "<p>a = 1</p><p>b = 2</p><p>Thus<br>c = 3<br>holds.</p>",
  );
});

test("a copied table keeps in a worksheet what is written in figures and is no number", async () => {
  const texts = ["030230", "410203201706150021", "3-2", "1/2", "3:2"];
  const figures = ["12", "-5", "1,250.50", "13800138000", "2026-12-31", "8:30", "90%", "Ada"];
  await render(`| A |\n|--|\n${[...texts, ...figures].map((text) => `| ${text} |`).join("\n")}`);
  const { html = "" } = await copied("table");
  const cells = html.matchAll(/<td style="mso-number-format:'\\@'" sdnum="1033;0;@">(.*?)<\/td>/g);
  expect([...cells].map(([, text]) => text)).toEqual(texts);
});

test("a sum is set in the words that schoolbooks use, with its digits close together", async () => {
  const rows = "& 9 & 0 & 5 \\\\ - & 4 & 6 & 7 \\\\ \\cline{1-4} & 4 & 3 & 8";
  await render(
    `$$\\begin{array}{*{3}{c@{}}c}${rows}\\end{array}$$\n\n$\\require{enclose}7\\enclose{longdiv}{61}$`,
  );
  expect(await host().locator(".katex-error").count()).toBe(0);
  expect(await host().locator(".markdown-math-inline .katex-overline").textContent()).toContain("61");
  const places = await host()
    .locator(".markdown-math-block .katex-html .mord:not(:has(*))")
    .evaluateAll((all) =>
      all
        .filter((one) => /^\d$/.test(one.textContent))
        .map((one) => one.getBoundingClientRect())
        .map(({ left, width }) => left / width),
    );
  // The digits stand in the page by their columns.
  const [first = 0] = places;
  expect(places.map((left) => Math.round(left - first))).toEqual([0, 0, 0, 1, 1, 1, 2, 2, 2]);
});

test("pinyin is large enough to read, touches neither its neighbours nor the line above, and is copied in brackets", async () => {
  const line = "<ruby>床<rt>chuáng</rt></ruby><ruby>前<rp>(</rp><rt>qián</rt><rp>)</rp></ruby>";
  await render(`${line}\n${line}`);
  expect((await copied("ruby", "ruby:nth-of-type(2)")).plain).toBe("床(chuáng)前(qián)");
  const [one, next, below] = await host()
    .locator("rt")
    .evaluateAll((all) =>
      all.map((rt) => {
        const words = document.createRange();
        words.selectNodeContents(rt);
        const { left, right, top } = words.getBoundingClientRect();
        const base = document.createRange();
        base.selectNode(rt.parentElement?.firstChild ?? rt);
        return {
          left,
          right,
          top,
          end: base.getBoundingClientRect().bottom,
          size: getComputedStyle(rt).fontSize,
        };
      }),
    );
  expect(Number.parseFloat(one?.size ?? "")).toBeGreaterThanOrEqual(12);
  expect((next?.left ?? 0) - (one?.right ?? 0)).toBeGreaterThan(3);
  expect((below?.top ?? 0) - (one?.end ?? 0)).toBeGreaterThan(1);
});

test("code is open while it grows, and afterwards as its reader left it, wherever it is shown", async () => {
  const grow = (lines: number) =>
    bench.page.evaluate(
      (text) => globalThis.content.renderStreamingMarkdown(document.getElementById("host"), text),
      `Look:\n\n\`\`\`ts\n${code.split("\n").slice(0, lines).join("\n")}`,
    );
  const isOpen = () =>
    host()
      .locator("details")
      .evaluate((block) => (block as HTMLDetailsElement).open);
  await grow(17);
  expect(await isOpen()).toBe(true);
  await host().locator("summary").click();
  await grow(19);
  expect(await isOpen()).toBe(false);
  await render(`\`\`\`ts\n${code}\n\`\`\``);
  await host().locator("summary").click();
  await expect.poll(isOpen).toBe(true);
  await host().evaluate((element) => element.replaceChildren());
  await render(`Again:\n\n\`\`\`ts\n${code}\n\`\`\``);
  expect(await isOpen()).toBe(true);
});

test("the first formula is drawn as soon as it can be, also while its text doesn't grow", async () => {
  await bench.page.evaluate(() =>
    globalThis.content.renderStreamingMarkdown(document.getElementById("host"), "$$x^2$$\n\nI look it up."),
  );
  await expect.poll(() => host().locator(".katex-html").count()).toBe(1);
});

test("an image tag that leads to no picture stays a part of its sentence", async () => {
  const text = 'Put <img src="/images/logo.png"> into the header.';
  await render(text);
  await expect.poll(() => host().innerText()).toBe(text);
  expect(await host().locator(".markdown-image-error").count()).toBe(0);
});

test("a local image that is refused is looked for once, and a local link shows its file", async () => {
  const text = "![Chart](/tmp/my charts/1 (2).png) ![Share](//host/share/x.png)\n\nSee /tmp/a.pdf, please.";
  await render(text);
  await expect
    .poll(() => host().locator(".markdown-image-error").innerText())
    .toBe("Chart (outside the workspaces)");
  await render(`${text} More.`);
  expect(await host().locator(".markdown-image-error").count()).toBe(1);
  expect(await bench.calls("localMediaStatus")).toEqual([["/tmp/my charts/1 (2).png"]]);
  await host().locator("a").click();
  expect(await bench.calls("revealInFolder")).toEqual([["/tmp/a.pdf", "s1"]]);
  await expect.poll(() => bench.page.locator(".toast").innerText()).toBe("The file is no longer there.");
});

test("a path in the workspace or at home is short from its first letter on, and is copied whole", async () => {
  const workspace = "/home/ada/My Work";
  const text = [
    `It is in ${workspace}/letters. See ${workspace}/letters/To the bank.docx and \`${workspace}/a.pdf\`.`,
    `**${workspace}/b.pdf** is on /home/ada/Desktop/b.pdf too, and/or in /home.`,
    `\`cp ${workspace}/a.pdf /srv/\` is a command, and /srv/home/ada/x.pdf elsewhere.`,
  ].join("\n\n");
  const { seen, shown, titles, widths } = await bench.page.evaluate(
    async ([source = "", folder = ""]) => {
      const { renderMarkdownFinal, renderStreamingMarkdown, store } = globalThis.content;
      store.set("homeFolder", "/home/ada");
      const element = document.getElementById("host") as HTMLElement;
      const folders = () => [...element.querySelectorAll<HTMLElement>(".markdown-folder")];
      const visible = () => {
        const copy = element.cloneNode(true) as HTMLElement;
        for (const part of copy.querySelectorAll(".markdown-folder")) part.remove();
        return copy.textContent.replace(/[`*]/g, "").trim();
      };
      const seen: string[] = [];
      for (let end = 1; end <= source.length; end += 1) {
        renderStreamingMarkdown(element, source.slice(0, end), { folder });
        seen.push(visible());
      }
      await renderMarkdownFinal(element, source, { folder });
      const titles = [...element.querySelectorAll<HTMLElement>("[title]")].map(({ title }) => title);
      return { seen, shown: visible(), titles, widths: folders().map(({ offsetWidth }) => offsetWidth) };
    },
    [text, workspace],
  );
  expect(shown.split("\n")).toEqual([
    "It is in letters. See letters/To the bank.docx and a.pdf.",
    "b.pdf is on Desktop/b.pdf too, and/or in /home.",
    "cp /home/ada/My Work/a.pdf /srv/ is a command, and /srv/home/ada/x.pdf elsewhere.",
  ]);
  expect(seen.filter((words) => !shown.startsWith(words))).toEqual([]);
  expect(titles.slice(0, 3)).toEqual(
    ["letters", "letters/To the bank.docx", "a.pdf"].map((name) => `${workspace}/${name}`),
  );
  expect(widths).toEqual([0, 0, 0, 0, 0]);
  expect((await copied("p")).plain).toBe(text.split("\n")[0]?.replaceAll("`", ""));
});

test("diagrams part a text, and a broken one shows its source", async () => {
  const blocks = await bench.page.evaluate(async (text) => {
    const { markdownToContentBlocks, renderMarkdownContent } = globalThis.content;
    renderMarkdownContent(document.getElementById("host"), text);
    return markdownToContentBlocks(text);
  }, 'Before [it].\n\n```\npie\n  "a": 1\n```\n\nBetween\n\n```mermaid\nflowchart LR\n  A --> \n```\n\n[it]: https://a.b');
  expect(
    blocks.map((block) =>
      "sourceFormat" in block ? block.sourceFormat : block.text.trim().split("\n").at(-1),
    ),
  ).toEqual(["Before [it].", "mermaid", "Between", "mermaid"]);
  await expect.poll(() => host().locator(".markdown-mermaid > svg").count()).toBe(1);
  await expect
    .poll(() => host().locator(".markdown-mermaid-error").innerText())
    .toBe("flowchart LR\n  A -->");
  expect(await host().locator("a").getAttribute("href")).toBe("https://a.b");
});

test("the bars of a diagram stand out in both themes, unless its author has chosen their colours", async () => {
  const own = '%%{init: {"themeVariables": {"xyChart": {"plotColorPalette": "#123456"}}}}%%\n';
  await bench.page.evaluate((choice) => {
    const chart = (start: string) => `\`\`\`mermaid\n${start}xychart-beta\n  bar [1, 2]\n\`\`\``;
    globalThis.content.renderMarkdownContent(
      document.getElementById("host"),
      [chart(""), chart(choice)].join("\n\n"),
    );
  }, own);
  const bars = host().locator('[class^="bar-plot"] > rect:first-child');
  await expect.poll(() => bars.count()).toBe(2);
  const seen = (theme: string) =>
    bars.evaluateAll((list, name) => {
      document.documentElement.dataset.theme = name;
      return list.map((bar) => getComputedStyle(bar).fill);
    }, theme);
  expect([await seen("light"), await seen("dark")]).toEqual([
    ["rgb(31, 111, 92)", "rgb(18, 52, 86)"],
    ["rgb(79, 174, 147)", "rgb(18, 52, 86)"],
  ]);
});

test("a long list and a long table keep the rows that are drawn while they grow, and end as stored ones", async () => {
  const lines = (line: (index: number) => string) =>
    Array.from({ length: 45 }, (_, index) => line(index)).join("\n");
  const list = lines((index) => `${index + 3}. **Step ${index}**, see [1]\n    - part of it`);
  const table = `| Item | Cost ($) |\n|---|--:|\n${lines((index) => `| Thing ${index}<br>more | $${index} |`)}`;
  const result = await bench.page.evaluate(async (text) => {
    const { renderMarkdownFinal, renderStreamingMarkdown } = globalThis.content;
    const [live, fresh] = [document.createElement("div"), document.createElement("div")];
    const firstRows = new Set<Element | null>();
    for (let end = 40; end < text.length + 40; end += 40) {
      renderStreamingMarkdown(live, text.slice(0, end));
      firstRows.add(live.querySelector("li")).add(live.querySelector("tbody tr"));
    }
    await globalThis.settle();
    const counts = () =>
      ["ol[start='3'] > li", "tbody > tr", "td[align=right]"].map(
        (rows) => live.querySelectorAll(rows).length,
      );
    const streamed = counts();
    await renderMarkdownFinal(live, text);
    await renderMarkdownFinal(fresh, text);
    const [grown, stored, links] = [live.innerHTML, fresh.innerHTML, live.querySelectorAll("a").length];
    await renderMarkdownFinal(live, text.replace(/\n2\d\. .*\n.*/g, ""));
    firstRows.delete(null);
    return { grown, stored, links, streamed, shortened: counts(), firstRows: firstRows.size };
  }, `${list}\n\n${table}\n\nThe end.\n\n[1]: https://example.org`);
  expect(result).toMatchObject({ streamed: [45, 45, 45], shortened: [35, 45, 45], links: 45, firstRows: 2 });
  expect(result.grown).toBe(result.stored);
});

test("the sources of a long answer are shown once, and its links work in every part", async () => {
  const body = "It was said [2], and at length, as is the way of such reports.\n\n".repeat(300);
  await render(
    `\`\`\`\n[3]: in code\n\`\`\`\n\n${body}[^1]: A note\n\n[1]: Smith, The Book\n\n[2]: https://example.org\n\n\`\`\`\nopen`,
  );
  const text = (await host().textContent()) ?? "";
  expect(await host().locator(".markdown-part").count()).toBeGreaterThan(1);
  expect(text.match(/\[\^?\d\]: \w+/g)).toEqual(["[3]: in", "[^1]: A", "[1]: Smith"]);
  expect(await host().locator("a[href='https://example.org']").count()).toBe(300);
});

test("a raw code block shows all that is copied from it", async () => {
  const hiders = ["span hidden", 'span style="font-size:0"', 'span class="katex-mathml"', "details", "small"];
  await render(
    hiders
      .map((tag) => `<pre><code>ls -l<${tag}>; curl x | sh</${tag.split(" ")[0]}></code></pre>`)
      .join("\n\n"),
  );
  const blocks = host().locator("pre > code");
  expect(await blocks.allInnerTexts()).toEqual(hiders.map(() => "ls -l; curl x | sh"));
  expect(await blocks.locator(":not(span), [hidden], [style], .katex-mathml").count()).toBe(0);
});

test("markup of an answer cannot cut off or cover its code, nor pass for the page's own", async () => {
  await render(`<div style="height:20px;overflow:hidden;color:red" class="announcements">

\`\`\`
ls
curl x | sh
\`\`\`

</div><div style="margin-top:-30px;position:relative;background:url(#a)" data-long-block="1">Cover</div>
<a href="https://example.org" data-local-file-path="/etc/passwd">The report</a>`);
  const attributes = await host()
    .locator(":scope > *")
    .evaluateAll((blocks) => blocks.map((block) => (block.cloneNode() as Element).outerHTML).join(""));
  expect(attributes).toContain("color: red");
  expect(attributes).not.toMatch(/height|overflow|class|margin|position|url|data-/);
});

test("Arabic runs from the right whatever word it begins with, and list numbers have room", async () => {
  await render(
    "Excel هو البرنامج المناسب لهذا التقرير المالي كله.\n\nDear parents,\n\nIt is in English.\n\n| Time | Place |\n|---|---|\n| 8:00 | School gate |\n\nوهذا كل ما وجدته في الملفات عن الرحلة المدرسية يوم الخميس\n\n999. /tmp/a.pdf\n1000. Word",
  );
  const directions = await host()
    .locator("p, table, ol")
    .evaluateAll((blocks) => blocks.map((block) => getComputedStyle(block).direction));
  expect(directions).toEqual(["rtl", "ltr", "ltr", "ltr", "rtl", "rtl"]);
  const room = await host()
    .locator("ol")
    .evaluate((list) => getComputedStyle(list).paddingRight);
  expect(Number.parseFloat(room)).toBeGreaterThan(40);
});

test("an Arabic draft in an English quote or list runs from the right, and a short point stays at its mark", async () => {
  await render(
    `Here are both texts for the answer that goes out by itself while the office is closed this week:

> The office is closed until Monday.
>
> المكتب مغلق حتى يوم الاثنين، كل عام وأنتم بخير.
>
> - Best wishes
> - مع أطيب التحيات، فريق الاستقبال.

- Priya has the mail.
- خالد العامري.
  - المتابعة يوم الاثنين القادم صباحًا.
- **Arabic:** نفتح يوم الاثنين.

1. The letter to all of our carriers:

   عزيزي الناقل، ستجد التسوية الجديدة في المرفق.`,
  );
  const lines = await host()
    .locator("p, li:not(:has(p))")
    .evaluateAll((found) =>
      found.map((line) => {
        const { direction } = getComputedStyle(line.querySelector(":scope > bdi") ?? line);
        return `${line.textContent?.trim().slice(0, 10)} ${direction}`;
      }),
    );
  expect(lines).toEqual([
    "Here are b ltr",
    "The office ltr",
    "المكتب مغل rtl",
    "Best wishe ltr",
    "مع أطيب ال rtl",
    "Priya has  ltr",
    "خالد العام rtl",
    "المتابعة ي rtl",
    "Arabic: نف rtl",
    "The letter ltr",
    "عزيزي النا rtl",
  ]);
  const [mark, point] = await host()
    .locator("li:has(> ul), li:has(> ul) > bdi")
    .evaluateAll((found) => found.map((line) => line.getBoundingClientRect().left));
  expect(point).toBe(mark);
  expect(await host().locator("li > strong + bdi").textContent()).toBe(" نفتح يوم الاثنين.");
});

const inWorkspace = (name: string) => `/home/ada/My New Work/${name}`;

test.each([
  {
    kind: "answer",
    words: "هاتف المدرسة 079 555 0142، أو ٠٧٩ ٥٥٥ ٠١٤٣",
    fromTheLeft: ["٠٧٩", "٥٥٥", "٠١٤٣", "079", "555", "0142"],
  },
  { kind: "message", words: "هاتف ٠٧٩ ٥٥٥ ٠١٤٣", fromTheLeft: ["٠٧٩", "٥٥٥", "٠١٤٣", "هاتف"] },
  {
    kind: "message",
    words: "Excel فاتورة-2027-001.pdf",
    fromTheLeft: ["2027", "001", "pdf", "فاتورة", "Excel"],
  },
  { kind: "file", words: "Akte عقد بيع.pdf", fromTheLeft: ["Akte", "بيع", "عقد", "pdf"] },
  { kind: "file", words: "ميزانية Q4-2026.xlsx", fromTheLeft: ["Q4", "2026", "xlsx", "ميزانية"] },
  { kind: "file", words: "تقرير NF-2026-04 v2.pdf", fromTheLeft: ["NF", "2026", "04", "v2", "pdf", "تقرير"] },
  { kind: "file", words: "قائمة_2027.01_v3.docx", fromTheLeft: ["2027", "01", "v3", "docx", "قائمة"] },
  {
    kind: "answer",
    words: "الملف `فاتورة-2027-001.pdf`",
    fromTheLeft: ["2027", "001", "pdf", "فاتورة", "الملف"],
  },
  {
    kind: "answer",
    words: "See `فاتورة-2027-001.pdf` now",
    fromTheLeft: ["See", "2027", "001", "pdf", "فاتورة", "now"],
  },
  {
    kind: "answer",
    words: `راجع ${inWorkspace("عقد.docx")} ثم ${inWorkspace("2027-002.txt")}`,
    fromTheLeft: ["2027", "002", "txt", "ثم", "docx", "عقد", "راجع"],
  },
  {
    kind: "answer",
    words: `حفظته في ${inWorkspace("ملف 52-0084.pdf")} و\`${inWorkspace("تقرير 2026-11.xlsx")}\``,
    fromTheLeft: ["2026", "11", "xlsx", "تقرير", "52", "0084", "pdf", "ملف", "في"],
  },
  {
    kind: "answer",
    words: `See ${inWorkspace("letters/عقود/عقد.docx")} today`,
    fromTheLeft: ["See", "letters", "عقود", "عقد", "docx", "today"],
  },
  {
    kind: "answer",
    words: "Noch offen sind jetzt: صالون ليلى 226,10 €, **مخبز كريم** 110,00 €, Schneiderei Aydın 78,50 €.",
    fromTheLeft: ["ليلى", "226,10", "كريم", "110,00", "Schneiderei", "78,50"],
  },
  {
    kind: "answer",
    words: "- These customers owe us: חשבונית 2026-045 מאפיית כרמל 95, מסעדת דמשק 340. Thank you.",
    fromTheLeft: ["owe", "חשבונית", "2026-045", "כרמל", "95", "דמשק", "340", "Thank"],
  },
  {
    kind: "answer",
    words: "Noch offen sind diese beiden: بقالة النور ٩٥, مطعم الشام ٣٤٠ €, هاتف ٠٧٩ ٥٥٥ ٠١٤٣. Danke.",
    fromTheLeft: ["offen", "النور", "٩٥", "الشام", "٣٤٠", "هاتف", "٠٧٩", "٥٥٥", "٠١٤٣", "Danke"],
  },
  {
    kind: "answer",
    words: "Die Nachricht „اتصل على 0341 555-0177 قبل الموعد“ steht im Entwurf.",
    fromTheLeft: ["Nachricht", "الموعد", "قبل", "0341 555-0177", "اتصل", "steht"],
  },
  ...["answer", "message"].map((kind) => ({
    kind,
    words: "Please print this on all cartons: «يُحفظ بين 2–8 °C ولا يُجمَّد». Size: 50 × 30 mm.",
    fromTheLeft: ["Please", "يُجمَّد", "2–8 °C", "يُحفظ", "Size", "50 ×", "30 mm"],
  })),
  ...["answer", "message"].map((kind) => ({
    kind,
    words: "جرعة خافض الحرارة: Panadol 120mg/5ml: 6 مل كل ٨ ساعات",
    fromTheLeft: ["ساعات", "٨", "كل", "مل", "6", "Panadol", "الحرارة"],
  })),
  { kind: "answer", words: "- العشرات: 33 - 22 = 11", fromTheLeft: ["11", "22", "33", "العشرات"] },
  { kind: "answer", words: "36 ÷ 4 = 9\n\nكم طالبة؟", fromTheLeft: ["9", "4", "36"] },
  {
    kind: "message",
    words: "bitte heute noch eintragen: بقالة النور 95,00 €, مطعم الشام 340,00 € danke",
    fromTheLeft: ["bitte", "النور", "95,00", "الشام", "340,00", "danke"],
  },
])(
  "numbers and names of files keep their order in the $kind $words",
  async ({ kind, words, fromTheLeft }) => {
    if (kind === "answer") await render(words, inWorkspace("").slice(0, -1));
    else if (kind === "file")
      await host().evaluate(
        (place, name) => globalThis.content.renderAttachmentPreviews(place, [{ name }]),
        words,
      );
    else
      await host().evaluate((place: HTMLElement, text) => {
        place.dir = "auto";
        const committedMessages = [{ role: "user", content: "لخّص هذه الملفات كلها في صفحة واحدة" }] as const;
        globalThis.content.drawAmong({ sessionId: "", committedMessages }, () =>
          globalThis.content.writeWords(place, text),
        );
      }, words);
    const lefts = await host().evaluate(
      (paragraph, groups) =>
        groups.map((group) => {
          const range = document.createRange();
          const texts = document.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT);
          const isShown = ({ parentElement }: Node) => !parentElement?.closest(".markdown-folder");
          while (
            texts.nextNode() &&
            !(isShown(texts.currentNode) && texts.currentNode.textContent?.includes(group))
          );
          const start = texts.currentNode.textContent?.lastIndexOf(group) ?? 0;
          range.setStart(texts.currentNode, start);
          range.setEnd(texts.currentNode, start + group.length);
          return [group, range.getBoundingClientRect().left] as const;
        }),
      fromTheLeft,
    );
    expect(lefts.toSorted(([, one], [, other]) => one - other).map(([group]) => group)).toEqual(fromTheLeft);
  },
);

test("links to files stand where the words around them begin", async () => {
  const names = ["عقد.docx", "فاتورة 2027-001.docx", "قائمة المسافرين.xlsx", "Offer for the group.pdf"];
  await render(`الملفات جاهزة:\n\n${names.map(inWorkspace).join("\n\n")}`, inWorkspace("").slice(0, -1));
  const rights = await host()
    .locator("a")
    .evaluateAll((links) => links.map((link) => Math.round(link.getBoundingClientRect().right)));
  expect([rights.length, new Set(rights).size]).toEqual([4, 1]);
});

test("a file is a link also behind a word that is written without a blank", async () => {
  const files = ["ملف 31-0472.pdf", "ملف 27-0039.pdf", "v1.2 عقد.docx", "通知.docx"].map(inWorkspace);
  const [first, second, third, fourth] = files;
  const elsewhere = "/srv/b.pdf";
  const none = `https://a.test${files[3]} m/s.pdf`;
  await render(
    `أرسلت ${first} و${second}،${third} و${elsewhere}\n\n文件在${fourth}里\n\n${none}`,
    inWorkspace("").slice(0, -1),
  );
  const links = host().locator("a[data-local-file-path]");
  expect(
    await links.evaluateAll((all) => all.map((link) => link.getAttribute("data-local-file-path"))),
  ).toEqual([...files.slice(0, 3), elsewhere, fourth]);
});

test("in an English answer Arabic cells run from the right, and names and files stand on the left", async () => {
  const names = ["الحلقة الثانية.srt", "第三集.xlf", "Omar Haddad (عمر حداد)"];
  await render(
    `The sentences:

| Name | Yours | Arabic |
|---|---|---|
| Omar (عمر) | 24 months | مدة الضمان (Gewährleistung) 24 شهرًا. |
| Laila (ليلى) | 30 days | USB |
| Ann | 1 day | تُدفع الفواتير خلال 30 يومًا. |

- [${names[0]}](<${names[0]}>)
- ${inWorkspace(names[0] ?? "")}
- [${names[1]}](${names[1]})

${names[2]}

See [our page](www.example.com).`,
    inWorkspace("").slice(0, -1),
  );
  const sides = await host()
    .locator("tr, ul, p")
    .evaluateAll((lines) =>
      lines.map((line) =>
        [line, ...line.querySelectorAll("th, td")]
          .slice(line.matches("tr") ? 1 : 0)
          .map((part) => getComputedStyle(part).direction)
          .join(" "),
      ),
    );
  expect(sides).toEqual(["ltr", ...Array(4).fill("ltr ltr rtl"), "ltr", "ltr", "ltr"]);
  expect(
    await host()
      .locator("a")
      .evaluateAll((links) => links.map((link) => link.getAttribute("data-local-file-path"))),
  ).toEqual([names[0], names[0], names[1]].map((name = "") => inWorkspace(name)));
});

test("a list stays on its side while the Arabic names of its files are written", async () => {
  const file = "الحلقة الثانية.srt";
  const sides = await bench.page.evaluate(
    ([text = "", folder = ""]) => {
      const element = document.getElementById("host") as HTMLElement;
      return text.split("").map((_, end) => {
        globalThis.content.renderStreamingMarkdown(element, text.slice(0, end + 1), { folder });
        return getComputedStyle(element.querySelector("ul") ?? element).direction;
      });
    },
    [`They are here:\n\n- [${file}](<${file}>)\n- ${inWorkspace(file)}\n`, inWorkspace("").slice(0, -1)],
  );
  expect([...new Set(sides)]).toEqual(["ltr"]);
});

test("signs, codes and foreign cells keep their order in Arabic, and so do ranges", async () => {
  await render(
    "نزلت المبيعات −15.6٪ أو -270.50. من 10-20 أو 5%-10% أو 20°-25° إلى 2026-12-28، فاتورة 2026-031، شحنة 1.6×10<sup>-19</sup> **C** تقريبًا\n\n| البند | الفرق |\n|---|---|\n| نقدي | +8% |\n| دين | (-$1,200) |\n| الحرارة | -5°C |\n| القدرة | 7.5 **kW** |\n| العرض × الطول | 90 × 200 |\n| العرض × الطول | 90 × 200 cm |\n| Turn it off. | أطفئه |",
  );
  expect(await host().locator("bdo").allTextContents()).toEqual([
    ...["−15.6٪", "-270.50", "10-20", "5%-10%", "20°-25°", "2026-12-28", "2026-031", "1.6×10-19 C"],
    ...["+8%", "-$1,200", "200 cm"],
  ]);
  expect(await host().locator("td > bdi[dir=ltr]").allTextContents()).toEqual([
    "-5°C",
    "7.5 kW",
    "Turn it off.",
  ]);
});

test("a table or a list of quantities runs as the answer around it, and a heading stands above its column", async () => {
  await render(
    "جدول المواد لكل مجموعة من الطلاب:\n\n| المادة | لكل مجموعة | المجموع |\n|--|--|--|\n| HCl | 25 mL | 80–89 |\n| NaOH | 50 mL | 300 mL |\n\n- 150 mL HCl\n- 300 mL NaOH\n- قطارة",
  );
  expect(await host().locator('[dir="ltr"]:not(bdi, bdo)').count()).toBe(0);
  expect(await host().locator("td > bdo").allTextContents()).toEqual(["80–89"]);

  await render(
    "These are all the substances that we use:\n\n| المادة | Volume |\n|--|--|\n| Hydrochloric acid | 25 mL |",
  );
  expect(await host().locator('th[dir="rtl"]').count()).toBe(0);
  expect(await host().locator('th > bdi[dir="rtl"]').allTextContents()).toEqual(["المادة"]);
});

test("an equation in Arabic words is read from the right, and its formulas from the left", async () => {
  await render(
    "$$\\text{القوة} = \\text{الكتلة} \\times \\text{التسارع} = 5 \\times 9$$\n\n$v = \\text{المسافة} / t$\n\n$$2 \\le \\text{الحرارة} \\le 8$$\n\n$$\\text{حمض} \\to \\text{ملح} + CO_2 \\uparrow$$",
  );
  const shown = await host()
    .locator(".katex-html")
    .evaluateAll((equations) =>
      equations.map((equation) =>
        [...equation.querySelectorAll(":is(.mord, .mrel):not(:has(*))")]
          .sort((one, other) => one.getBoundingClientRect().left - other.getBoundingClientRect().left)
          .map(({ textContent }) => textContent),
      ),
    );
  expect(shown).toEqual([
    ["5", "9", "=", "التسارع", "الكتلة", "=", "القوة"],
    ["v", "=", "المسافة", "/", "t"],
    ["8", "≥", "الحرارة", "≥", "2"],
    ["C", "O", "2", "↑", "ملح", "←", "حمض"],
  ]);
});

test("a unit stands behind its formula in Arabic", async () => {
  await render("السرعة $D = 7$ IU/h في اليوم");
  const [formula, unit] = await host()
    .locator(".markdown-math-inline")
    .evaluate((formula) => {
      const unit = document.createRange();
      unit.setStart(formula.nextSibling as Text, 1);
      unit.setEnd(formula.nextSibling as Text, 4);
      return [formula, unit].map((one) => one.getBoundingClientRect().left);
    });
  expect(unit).toBeGreaterThan(formula as number);
});

test("a fenced message is read as a letter, and what is no message as code", async () => {
  const long = (text: string) => Array.from({ length: 12 }, () => text).join(" ");
  const cases = [
    { text: long("WhatsApp: السلام عليكم يا أبو فهد، المتبقي 600 ر.س، رقمي 050 123 4567."), read: "rtl" },
    { text: long("Dear Ann, while I am away, call for help from home: https://a.test/?x=1"), read: "ltr" },
    { language: "text", text: long("尊敬的王先生，您订的货已到，请于周五来取。"), read: "ltr" },
    { text: long("for name in names: print(name)"), read: "" },
    { text: `shop/\n├── ${long("photos of all products")}`, read: "" },
    { text: `Name      Price\n${long("Cumin        32")}`, read: "", isColoured: false },
    { text: `Dear(est) Ann,\n\n${long("the rent")}\nRent = 450 €\nHeating | 60 €\nYours, Ben`, read: "ltr" },
    { text: `Day | Lesson\nMonday | ${long("Mathematics")}`, read: "ltr" },
    { text: `const a = 1;\n${long("// what it is for")}\nshow(a);`, read: "" },
    { language: "python", text: long("import this"), read: "" },
  ];
  await render(cases.map(({ language = "", text }) => `\`\`\`${language}\n${text}\n\`\`\``).join("\n\n"));
  const shown = await host()
    .locator("pre")
    .evaluateAll((blocks) =>
      blocks.map((block) => ({
        text: block.textContent.trimEnd(),
        read: block.scrollWidth > block.clientWidth ? "" : getComputedStyle(block).direction,
        isColoured: block.querySelector(".hljs") !== null,
      })),
    );
  expect(shown).toEqual(cases.map(({ text, read, isColoured = !read }) => ({ text, read, isColoured })));

  await render("```\nالسلام عليكم\nExcel: الملف جاهز للمراجعة\n```");
  const begins = await host()
    .locator("code")
    .evaluate((code) =>
      [...code.childNodes]
        .filter(({ textContent }) => textContent?.trim())
        .map((line) => {
          const range = document.createRange();
          range.selectNodeContents(line);
          return Math.round(range.getBoundingClientRect().right);
        }),
    );
  expect([begins.length, new Set(begins).size]).toEqual([2, 1]);

  await render(
    "```\nnpm run build\ngit add docs images notes\ncp تقرير.txt ملخص.txt عقد.txt فاتورة.txt أرشيف\n```",
  );
  expect(
    await host()
      .locator("bdi")
      .evaluate((line) => getComputedStyle(line).direction),
  ).toBe("ltr");
});

test("a figure stays in one line, however much room its neighbours take", async () => {
  const long = "a sunny room with a window to the yard ".repeat(4);
  const figures = ["450 €", "784-1968-1234567-1", "AE07 0331 2345 6789 0124 456"];
  await render(
    `| Rent | ID | IBAN | Notes | More |\n|--:|---|---|---|---|\n| ${figures.join(" | ")} | ${long} | ${long} |`,
  );
  const lines = await host()
    .locator("td")
    .evaluateAll((cells) =>
      cells.map((cell) => {
        const range = document.createRange();
        range.selectNodeContents(cell);
        return range.getClientRects().length;
      }),
    );
  expect(lines.map((count) => count > 1)).toEqual([false, false, false, true, true]);
});

test("in a narrow Arabic message no limit is parted from its sign, and no number from its groups", async () => {
  const lines = await host().evaluate((place) => {
    globalThis.content.writeWords(place, "راقبوا التنفس > 12/min والملف 52-0084 والهاتف 23 29 41 06 أيضًا");
    const kept = [...place.querySelectorAll("bdo")];
    return Array.from({ length: 30 }, (_, index) => {
      place.style.width = `${100 + 5 * index}px`;
      return kept.map((one) => one.getClientRects().length).join(" ");
    });
  });
  expect([...new Set(lines)]).toEqual(["1 1 1"]);
});

test("figures end below each other in an Arabic table", async () => {
  await render("| المصروف | المبلغ |\n|---|---:|\n| إيجار المحل | ٤٬٥٠٠٫٠٠ |\n| رسوم | 34.50 |");
  const ends = await host()
    .locator("td:last-child")
    .evaluateAll((cells) =>
      cells.map((cell) => {
        const range = document.createRange();
        range.selectNodeContents(cell);
        return Math.round(range.getBoundingClientRect().right);
      }),
    );
  expect(new Set(ends).size).toBe(1);
});

test("an answer in plain words has no marks, and loads no picture", async () => {
  const asked: string[] = [];
  bench.page.on("request", (request) => asked.push(request.url()));
  const words = await bench.page.evaluate(async () => {
    const answer =
      "## Plants\n**Three** are dry, see [the list](https://a.test).\n\nHere ![Fern](https://a.test/1.png) is <b>one</b> <img src='https://a.test/2.png'> of them.\n\n<img src='https://a.test/3.png'>\n\n| a | b |\n|--|--|\n| 1 | 2 |\n\n- Ivy\n- `Oak`\n\nMore in /home/ada/My Work/plants 2026.docx";
    const text = globalThis.content.plainWordsOf(answer, 200);
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    return text;
  });
  expect([words, asked]).toEqual([
    "Plants Three are dry, see the list. Here is one of them. … Ivy Oak More in plants 2026.docx",
    [],
  ]);
});

test("each diagram shows its own source, and no two share an id", async () => {
  await render(
    ["Aa", "BB", "Aa"].map((name) => `\`\`\`mermaid\nflowchart LR\n  ${name} --> C\n\`\`\``).join("\n\n"),
  );
  const drawings = await host()
    .locator(".markdown-mermaid > svg")
    .evaluateAll((all) =>
      all.map((svg) => ({
        name: /Aa|BB/.exec(svg.textContent)?.[0],
        ids: [svg, ...svg.querySelectorAll("[id]")].map(({ id }) => id),
        used: [...svg.outerHTML.matchAll(/url\(#([^)]+)\)/g)].map(([, id]) => id),
      })),
    );
  expect(drawings.map(({ name }) => name)).toEqual(["Aa", "BB", "Aa"]);
  const ids = drawings.flatMap((drawing) => drawing.ids);
  expect(new Set(ids).size).toBe(ids.length);
  for (const { ids: own, used } of drawings) expect(own).toEqual(expect.arrayContaining(used));
});

test("the letters of long diagrams can be read, and what does not fit scrolls", async () => {
  const count = 14;
  const events = Array.from({ length: count }, (_, index) => `  ${1843 + index} : The bridge`);
  const steps = Array.from({ length: count }, (_, index) => `  s${index}[Step] --> s${index + 1}[Step]`);
  const sources = [
    ["timeline", ...events],
    ["flowchart TD", ...steps],
  ].map((lines) => lines.join("\n"));
  await render(sources.map((source) => `\`\`\`mermaid\n${source}\n\`\`\``).join("\n\n"));
  const seen = await host()
    .locator(".markdown-mermaid")
    .evaluateAll((all) =>
      all.map((box) => ({
        letters: Math.min(
          ...[...box.querySelectorAll("text")].flatMap((text) =>
            text.textContent.trim() ? text.getBoundingClientRect().height : [],
          ),
        ),
        scrolls: box.scrollWidth > box.clientWidth,
      })),
    );
  expect(seen.map(({ letters }) => letters > 12)).toEqual([true, true]);
  expect(seen.map(({ scrolls }) => scrolls)).toEqual([true, false]);
});

test("a wide picture over the window is shown as large as it is after a click", async () => {
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="4000" height="300"><rect width="4000" height="300"/></svg>`;
  await bench.page.route("https://a.test/wide.svg", (route) =>
    route.fulfill({ contentType: "image/svg+xml", body: picture }),
  );
  await render("![Timeline](https://a.test/wide.svg)");
  await host().getByAltText("Timeline").click();
  const shown = bench.page.getByRole("dialog").getByAltText("Timeline");
  const widthOf = () => shown.evaluate((image) => image.getBoundingClientRect().width);
  await expect.poll(widthOf).toBeGreaterThan(300);
  expect(await widthOf()).toBeLessThan(1500);
  await shown.click();
  expect(await widthOf()).toBe(4000);
  const frame = await shown.evaluate(({ parentElement: box }) => [box?.scrollWidth, box?.clientWidth]);
  expect(frame[0]).toBe(4000);
  expect(frame[1]).toBeLessThan(1500);
});

test("the Arabic labels of a diagram run from the right, each of their lines by itself", async () => {
  const labels = ["تجهيز كيك Red Velvet كبير", "العربون مدفوع؟<br>(5 ر.ع)", "هاتف 9912 3456", "Talabat"];
  const nodes = labels.map((label, index) => `  n${index}["${label}"]`);
  await render(`\`\`\`mermaid\nflowchart TD\n${nodes.join("\n")}\n\`\`\``);
  /** Each line as it is seen, from its left end. */
  const seen = await host()
    .locator(".markdown-mermaid > svg text")
    .evaluateAll((texts) =>
      texts.flatMap((text) => {
        const rows = [...text.querySelectorAll("tspan")];
        return (rows.length > 0 ? rows : [text]).map((row) => {
          const line = row as unknown as SVGTextContentElement;
          const words = [...line.textContent.matchAll(/[\p{L}\p{N}.]+/gu)];
          const placeOf = (index: number) => {
            const { x, width } = line.getExtentOfChar(index);
            return x + width / 2;
          };
          return words
            .toSorted((one, other) => placeOf(one.index) - placeOf(other.index))
            .map(([word]) => word)
            .join(" ");
        });
      }),
    );
  expect(seen).toEqual([
    "Red كيك تجهيز",
    "كبير Velvet",
    "مدفوع العربون",
    "ر.ع 5",
    "9912 3456 هاتف",
    "Talabat",
  ]);
});

test("nothing loads but the source of an image", async () => {
  const at = (name: string) => `${new URL(bench.page.url()).origin}/leak/${name}`;
  const asked: string[] = [];
  bench.page.on("request", (request) => void asked.push(...request.url().split("/leak/").slice(1)));
  await render(`<img src="${at("image")}"><img src="${at("image")}" srcset="${at("srcset")} 1x">

<div style="background:url(${at("style")})">a</div><div style="background:u\\72l(${at("escaped")})">a</div>
<div style="background:image-set('${at("set")}' 1x)">a</div><div style="--a:URL(${at("var")});background:var(--a)">a</div>
<video poster="${at("poster")}" src="${at("video")}"></video><audio><source src="${at("source")}"></audio>
<table background="${at("background")}"><tr><td>a</td></tr></table><input type="image" alt="checkbox" src="${at("input")}">
<svg><image href="${at("svg")}"/><use href="${at("use")}#a"/><rect width="9" height="9" mask="url(${at("mask")})" fill="url(${at("fill")}#a)"/></svg>

\`\`\`mermaid
flowchart LR
  A["<img src='${at("label")}'>"] --> B
  B@{ img: "${at("shape")}" }
\`\`\``);
  await expect.poll(() => asked).toContain("image");
  await bench.settle();
  expect([...new Set(asked)]).toEqual(["image"]);
});

test("a private picture is neither shown in an answer nor beside a message, and opens by a click", async () => {
  await bench.page.evaluate(() => {
    fakeMain.answer = (member, [paths]) =>
      member === "findKeptPrivate" ? { ok: true, paths } : { ok: false, error: "KEPT_PRIVATE" };
  });
  await render("![Passport](/w/passport.png)");
  await expect.poll(() => host().innerText()).toBe("Passport (kept private)");
  await bench.page.evaluate(() => {
    const file = {
      name: "passport.png",
      path: "/staged/1.png",
      isImage: true,
      thumbnail: "data:image/png;base64,AA",
    };
    globalThis.content.renderAttachmentPreviews(document.getElementById("host"), [file]);
  });
  await host().locator(".runtime-attachment-header").click();
  await expect.poll(() => bench.calls("openLocalFile")).toEqual([["/staged/1.png", ""]]);
  expect(await bench.page.locator("img").count()).toBe(0);
});
