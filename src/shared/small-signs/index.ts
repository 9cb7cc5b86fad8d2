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

/** Chinese stands before a letter without a blank. */
const NAME = /[^\P{L}\p{sc=Han}]{3}$/u;

/**
 * For a text whose marks are read as those of a web page. `before` is what stands before it in its line. A star, a citation as
 * in "[13]", the letters of "21st" and those behind a name say the same in line with it.
 */
export function writtenSmall(place: SmallPlace, text: string, before: string): string {
  const words = text.trim();
  const isPlain =
    // A charge may be a sign alone.
    !/[\p{L}\p{N}\p{Sm}\p{Pd}]/u.test(words) ||
    words.startsWith("[") ||
    (/^\p{L}{2,}$/u.test(words) && (/\d$/.test(before) || (place === "sup" && NAME.test(before))));
  return isPlain
    ? text
    : text.replace(words, () => inSmallSigns(place, words) ?? `<${place}>${words}</${place}>`);
}

/** For a formula. */
export const smallInTex = (text: string): string =>
  text.replace(/<(su[bp])>(.*?)<\/\1>/g, (_, place, words) => `${place === "sup" ? "^" : "_"}{${words}}`);

/** As a file holds it that knows the place of its letters. */
export const withoutSmallSigns = (text: string): string =>
  text.replace(/<\/?su[bp]>/g, "").replace(/\S/g, (sign) => {
    const at = Math.max(SMALL.sup.indexOf(sign), SMALL.sub.indexOf(sign));
    return at < 0 ? sign : NORMAL.charAt(at);
  });

const SMALL_WORDS = new RegExp(
  [SMALL.sub, SMALL.sup].map((signs) => `([${signs.replaceAll(" ", "")}]+)`).join("|"),
  "g",
);

/**
 * As the text of a file that knows the place of its letters is given to one that makes it. "⁻" stands for a hyphen or a minus:
 * `minusAt` tells which one it is at a place in the text.
 */
export const withSmallTags = (text: string, minusAt: (place: number) => string = () => "-"): string =>
  text.replace(SMALL_WORDS, (small: string, low: string | undefined, _high, start: number) => {
    const words = withoutSmallSigns(small).replace(/-/g, (_, at: number) => minusAt(start + at));
    return low ? `<sub>${words}</sub>` : `<sup>${words}</sup>`;
  });
