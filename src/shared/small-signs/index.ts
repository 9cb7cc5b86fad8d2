/* Signs of their own for what stands higher or lower in its line: x² and x₂ would both read as x2. */

export type SmallPlace = "sub" | "sup";

const NORMAL = "0123456789+-()abcdefghijklmnoprstuvwxyz";
/** Some letters have no low sign. */
const SMALL = {
  sub: "₀₁₂₃₄₅₆₇₈₉₊₋₍₎ₐ   ₑ  ₕᵢⱼₖₗₘₙₒₚᵣₛₜᵤᵥ ₓ  ",
  sup: "⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁽⁾ᵃᵇᶜᵈᵉᶠᵍʰⁱʲᵏˡᵐⁿᵒᵖʳˢᵗᵘᵛʷˣʸᶻ",
};

/** Null when one of its letters has no small sign. */
export function inSmallSigns(place: SmallPlace, text: string): string | null {
  const signs = [...text.replaceAll("−", "-")].map((letter) => SMALL[place][NORMAL.indexOf(letter)] ?? " ");
  return signs.includes(" ") ? null : signs.join("");
}

/**
 * For a text whose marks are read as those of a web page. `before` is what stands before it in its line. A star, a citation as
 * in "[13]" and the letters of "21st" say the same in line with it.
 */
export function writtenSmall(place: SmallPlace, text: string, before: string): string {
  const words = text.trim();
  const isPlain =
    !/[\p{L}\p{N}]/u.test(words) ||
    words.startsWith("[") ||
    (/\d$/.test(before) && /^\p{L}{2,}$/u.test(words));
  return isPlain
    ? text
    : text.replace(words, () => inSmallSigns(place, words) ?? `<${place}>${words}</${place}>`);
}

/** As a file holds it that knows the place of its letters. */
export const withoutSmallSigns = (text: string): string =>
  text.replace(/<\/?su[bp]>/g, "").replace(/\S/g, (sign) => {
    const at = Math.max(SMALL.sup.indexOf(sign), SMALL.sub.indexOf(sign));
    return at < 0 ? sign : NORMAL.charAt(at);
  });
