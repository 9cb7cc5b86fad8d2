/* The order in which a program shows the signs of a line, by the Unicode Bidirectional Algorithm. */

/**
 * One letter for each sign: strong ones from the left (L) and the right (R, of Arabic A), numbers (E, and D in Arabic digits), what joins
 * them (+ , $), marks (M), and a blank for all else. An embedding counts as the sign of its direction.
 */
const KINDS: readonly (readonly [string, RegExp])[] = [
  ["E", /[\d۰-۹¹²³⁰⁴-⁹₀-₉]/],
  ["D", /[٠-٩٫٬]/],
  ["M", /\p{M}/u],
  ["A", /(?=\p{L})[\p{sc=Arabic}\p{sc=Syriac}\p{sc=Thaana}]|\u0640/u],
  ["R", /(?=\p{L})\p{sc=Hebrew}|[\u200f\u202b\u202e\u2067]/u],
  ["L", /[\p{L}\u200e\u202a\u202d\u2066\u2068]/u],
  ["+", /[+−-]/],
  [",", /[,./:،\u00a0\u202f]/],
  ["$", /[#%°٪‰′″\p{Sc}]/u],
];
const kindOf = (sign: string): string => KINDS.find(([, form]) => form.test(sign))?.[0] ?? " ";

/** Around a part of a number, as in (011) 456 7890. They run as it does. */
const BRACKETS = /\((?=\+?\p{Nd}+\+?\))|(?<=\(\+?\p{Nd}+\+?)\)/gu;

const repeated = (kind: string) => (all: string) => kind.repeat(all.length);

/** By the places of the signs: odd levels run from the right. `isKept` tells the digits that run from the left whatever stands around them. */
function levelsOf(line: string, base: "L" | "R", isKept: (place: number) => boolean): number[] {
  const brackets = new Set(Array.from(line.matchAll(BRACKETS), ({ index }) => index));
  const kinds = line.split("").map((sign, place) => {
    const kind = brackets.has(place) ? "B" : kindOf(sign);
    return /[ED]/.test(kind) && isKept(place) ? "L" : kind;
  });
  const settled = (base + kinds.join(""))
    .replace(/(.)M+/gs, (all, before: string) => before.repeat(all.length))
    .replace(/A[^LRA]*/g, (all) => all.replaceAll("E", "D"))
    .replaceAll("A", "R")
    .replace(/(?<=E)[+,](?=E)/g, "E")
    .replace(/(?<=D),(?=D)/g, "D")
    .replace(/\$+(?=E)|(?<=E)\$+/g, repeated("E"))
    .replace(/[+,$]/g, " ")
    .replace(/L[^LR]*/g, (all) => all.replaceAll("E", "L"))
    .replace(/B([^B]*)B/g, (_, digits: string) => (/L/.test(digits) ? ` ${digits} ` : `R${digits}R`))
    .replace(/ +/g, (all, place: number, line: string) => {
      const sideAt = (at: number) => ((line.charAt(at) || base) === "L" ? "L" : "R");
      const before = sideAt(place - 1);
      return (before === sideAt(place + all.length) ? before : base).repeat(all.length);
    });
  const levels: Readonly<Record<string, number>> = base === "R" ? { L: 2, R: 1 } : { L: 0, R: 1 };
  return Array.from(settled.slice(1), (kind) => levels[kind] ?? 2);
}

/** The places of a line's signs, from the left to the right of what a reader sees. */
export function placesAsShown(
  line: string,
  direction: "ltr" | "rtl",
  isKept: (place: number) => boolean = () => false,
): number[] {
  const levels = levelsOf(line, direction === "rtl" ? "R" : "L", isKept);
  let places = [...levels.keys()];
  for (const least of [2, 1]) {
    const turned: number[][] = [[]];
    let isRun = false;
    for (const place of places) {
      const isOfRun = (levels[place] ?? 0) >= least;
      if (isOfRun !== isRun) turned.push([]);
      isRun = isOfRun;
      turned.at(-1)?.push(place);
    }
    // They take turns, and the first is none.
    places = turned.flatMap((stretch, index) => (index % 2 ? stretch.reverse() : stretch));
  }
  return places;
}
