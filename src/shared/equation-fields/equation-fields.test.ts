import { expect, test } from "vitest";
import { equationInField } from "./equation-fields.ts";

test.each([
  [String.raw` EQ \F(1,2) `, String.raw`$\frac{1}{2}$`],
  [String.raw`eq \f(x+(a,b);\r(3,27))`, String.raw`$\frac{x+(a,b)}{\sqrt[3]{27}}$`],
  [String.raw`EQ x\s\up8(2)\do3(n)+\r(2\,5)`, String.raw`$x^{2}_{n}+\sqrt{2,5}$`],
  [
    String.raw`EQ \b\lc\{(\a\al\co2(x,=1,y,=2))`,
    String.raw`$\left\{\begin{matrix}x & =1 \\ y & =2\end{matrix}\right.$`,
  ],
  [
    String.raw`EQ \i\su(i=1,5,i) = \x(15) \x\to(AB)`,
    String.raw`$\sum_{i=1}^{5} i = \boxed{15} \overline{AB}$`.replace("\\sum", "∑"),
  ],
  [String.raw`EQ \o\ac(○,3)`, "③"],
  [String.raw`EQ \o(\s\up5(→),AB)`, String.raw`$\overset{→}{AB}$`],
  [
    String.raw`EQ \o(=====, \s\up7(MnO\s\do3(2)),\s\do5(△))`,
    String.raw`$\overset{MnO_{2}}{\underset{△}{\text{=====}}}$`,
  ],
  [String.raw`EQ \o\al(\s\up1(2－),\s\do1(4))`, "$^{2－}_{4}$"],
  [String.raw`EQ \* jc2 \* "Font:宋体" \* hps12 \o\ad(\s\up 11(zhào),赵)`, "赵(zhào)"],
  [String.raw`EQ \d\fo20\li()`, String.raw`$\underline{\quad}$`],
  [String.raw`EQ \f(1,2`, null],
  [String.raw`EQ \q(1)`, null],
  ["REF EQ", null],
])("%s", (instruction, text) => {
  expect(equationInField(instruction)).toBe(text);
});
