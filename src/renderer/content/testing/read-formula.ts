const SMALL = "⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁽⁾ˣⁿ";
const NORMAL = "0123456789+−()xn";

/**
 * The value of a formula in a line of text, with x = 3 and n = 2. `closeFirst`: as those read who take what stands beside
 * each other together first, so that 1/2x is 1/(2x) to them. A formula should have one value for both.
 */
export function formulaValue(text: string, closeFirst: boolean): number {
  const line = text
    .replace(/<sup>(.*?)<\/sup>/g, "^($1)")
    .replace(
      /[⁰¹²³⁴-⁹⁺⁻⁽⁾ˣⁿ]+/g,
      (small) => `^(${[...small].map((sign) => NORMAL[SMALL.indexOf(sign)]).join("")})`,
    )
    // A mixed number is a sum that its neighbours could part.
    .replace(
      /(−? ?)(\d+) (\d+)\/(\d+)/g,
      (_, minus, whole, top, below) => `${minus}${whole}${minus.trim() || "+"}${top}/${below}`,
    );
  const signs = line.match(/[\d.]+|sin|\S/g) ?? [];
  const next = (...wanted: string[]) => (wanted.includes(signs[0] ?? "") ? signs.shift() : undefined);

  function sum(): number {
    let value = product();
    for (let sign = next("+", "−"); sign; sign = next("+", "−"))
      value += sign === "+" ? product() : -product();
    return value;
  }
  function product(): number {
    let value = factors();
    for (;;) {
      const sign = next("×", "⋅", "÷", "/", ":");
      if (sign) value = /[×⋅]/.test(sign) ? value * factors() : value / factors();
      else if (isFactor()) value *= power();
      else return value;
    }
  }
  function factors(): number {
    if (next("−")) return -factors();
    let value = power();
    while (closeFirst && isFactor()) value *= power();
    return value;
  }
  const isFactor = () => /^(?:[\d.]+|sin|[xn(√])$/.test(signs[0] ?? "");
  function power(): number {
    const value = one();
    if (!next("^")) return value;
    const result = value ** one();
    if (signs[0] === "√") throw new Error(`"${text}" has a power that may belong to a root`);
    return result;
  }
  function one(): number {
    const sign = signs.shift() ?? "";
    if (sign === "^") {
      const index = one();
      if (!next("√")) throw new Error(`"${text}" has a power of nothing`);
      const value = one();
      return Math.sign(value) * Math.abs(value) ** (1 / index);
    }
    // Beside a root, many read on to the end of the factors.
    if (sign === "√") return Math.sqrt(closeFirst ? factors() : one());
    if (sign === "sin") return Math.sin(closeFirst ? factors() : one());
    if (sign === "(") {
      const value = sum();
      if (!next(")")) throw new Error(`"${text}" has an open bracket`);
      return value;
    }
    return sign === "x" ? 3 : sign === "n" ? 2 : Number(sign);
  }
  const value = sum();
  return signs.length ? Number.NaN : value;
}
