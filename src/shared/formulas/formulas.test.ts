/*
 * Checks which stretches between dollars `formulasIn` takes for formulas; the rows with an empty
 * list hold prices, shell variables and cell references.
 */
import { expect, test } from "vitest";
import { formulasIn } from "./index.ts";

test.each([
  ["（1）若 $x=$（　　），则 A.$x=1$　B.$y$——$z$", ["$x=$", "$x=1$", "$y$", "$z$"]],
  ["由$速度=\\frac{路程}{时间}$得", ["$速度=\\frac{路程}{时间}$"]],
  ["$F=$____，$v$-$t$图像", ["$F=$", "$v$", "$t$"]],
  [
    "2$\\frac{1}{3}$×$\\frac{3}{7}$, $^{37}_{17}$Cl, SO$_4^{2-}$, $x^{2}$y, f($\\frac{1}{2}$)(b), 3$\\pi$r, a$_n$b, 5$^\\circ$C",
    [
      ...["$\\frac{1}{3}$", "$\\frac{3}{7}$", "$^{37}_{17}$", "$_4^{2-}$", "$x^{2}$", "$\\frac{1}{2}$"],
      ...["$\\pi$", "$_n$", "$^\\circ$"],
    ],
  ],
  ["现价$5（原价$6），或US$5/月、US$6/月！", []],
  ["between $5–$10, -$5/+$6, or 10$/month", []],
  ["$HOME/.x:$PATH and $a=$_GET or $_id,$_no, $_[0]$a, $env:A\\b;$env:B, 5$\\$6, =$A$1+B$2", []],
])("the formulas of %j are told from money and variables", (text, formulas) => {
  // Each place may begin a formula here, so the notation alone decides. `raw` keeps the dollars,
  // and the order is that of the text.
  expect([...formulasIn(text, () => true)].map(([, { raw }]) => raw)).toEqual(formulas);
});
