import { expect, test } from "vitest";
import { formulasIn } from "./index.ts";

test.each([
  ["（1）若 $x=$（　　），则 A.$x=1$　B.$y$——$z$", ["$x=$", "$x=1$", "$y$", "$z$"]],
  ["由$速度=\\frac{路程}{时间}$得", ["$速度=\\frac{路程}{时间}$"]],
  ["$F=$____，$v$-$t$图像", ["$F=$", "$v$", "$t$"]],
  ["现价$5（原价$6），或US$5/月、US$6/月！", []],
  ["between $5–$10, -$5/+$6, or 10$/month", []],
  ["$HOME/.x:$PATH and $a=$_GET", []],
])("the formulas of %j are told from money and variables", (text, formulas) => {
  expect([...formulasIn(text, () => true)].map(([, { raw }]) => raw)).toEqual(formulas);
});
