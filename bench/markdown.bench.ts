import { marked } from "marked";
import { cpuMsOf } from "../src/shared/testing/cpu-time.ts";
import { type Figure, median, rounded } from "./figures.ts";
import { tasksDuring } from "./page-tasks.ts";
import { turnOnScreen, withWorkbench } from "./workbench.ts";

const END = "That is all of it.";

const lines = (count: number, line: (number: number) => string): string =>
  Array.from({ length: count }, (_, index) => line(index + 1)).join("\n");

const LIST = lines(300, (n) => `${n}. **Step ${n}** gives $\\frac{a_{${n}}}{b^2} + \\sqrt{x}$ in the end`);
const TABLE = `| No. | Item | Cost ($) | Note |\n|--:|---|--:|---|\n${lines(500, (n) => `| ${n} | **Item ${n}** | $${n * 3} | In stock, see \`A-${n}\` |`)}`;
/** Each number is looked at, and kept in order by an element of its own. */
const ARABIC = lines(
  200,
  (n) =>
    `البند ${n}: يُسخَّن 2.5 mL من NaOH إلى ≥ 85 °C لمدة 10 دقائق، والمبلغ 1,250.00 دينار، هاتف 04-123-4567.\n`,
);
/** The bracket at the end keeps the parser from seeing at once that no link is in it. */
const BRACKETS = `${"[a](".repeat(10_000)})`;

/** Answers that are one long block, from their first word to their complete form. */
export function run(): Promise<Figure[]> {
  return withWorkbench(async (app, gateway) => {
    const longestTask = async (text: string, pieces: number, { rows, count } = { rows: "p", count: 2 }) => {
      gateway.reply([{ text: `${text}\n\n${END}`, pieces, everyMs: 10 }]);
      const { longest } = await tasksDuring(app.page, async () => {
        await turnOnScreen(app);
        // The complete form is drawn in slices after the turn has ended.
        await app.page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 3000)));
      });
      const shown = await app.page.locator(".markdown-body", { hasText: END }).last().locator(rows).count();
      if (shown !== count) throw new Error(`The answer shows ${shown} of ${count} "${rows}".`);
      return longest;
    };
    // The first answer of a run loads and compiles what all later ones use.
    await longestTask("So $x^2$.", 5);
    const list = await longestTask(LIST, 600, { rows: "li .katex", count: 300 });
    const table = await longestTask(TABLE, 600, { rows: "tbody > tr", count: 500 });
    const arabic = await longestTask(ARABIC, 400, { rows: "p", count: 201 });
    const brackets = await longestTask(BRACKETS, 1);
    const parser = median([1, 2, 3].map(() => cpuMsOf(() => marked.parse(BRACKETS))));
    return rounded([
      { name: "a list of 300 items with formulas: longest task, ms (goal: under 100)", value: list },
      { name: "a table of 500 rows: longest task, ms (goal: under 100)", value: table },
      { name: "20,000 Arabic letters with numbers: longest task, ms (goal: under 50)", value: arabic },
      { name: "40 KB of `[a](`: longest task, ms", value: brackets },
      { name: "  the parser alone, ms", value: parser },
      { name: "  times that (goal: at most 2)", value: brackets / parser },
    ]);
  });
}
