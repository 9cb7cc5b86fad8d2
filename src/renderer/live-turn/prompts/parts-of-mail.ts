import { distinct } from "../../../shared/values/index.ts";

const segmenter = new Intl.Segmenter(undefined, { granularity: "word" });

const wordsIn = (text: string): string[] =>
  [...segmenter.segment(text.toLowerCase())]
    .filter(({ isWordLike }) => isWordLike)
    .map(({ segment }) => segment);

/** With the signs around them, such as a currency's. */
function piecesWithout(known: ReadonlySet<string>, text: string): string[] {
  const pieces = text.split(/[\s，。；！？、]+/);
  return distinct(pieces.filter((piece) => wordsIn(piece).some((word) => !known.has(word))));
}

/** The sentences and lines of each of several texts that not all of them have. */
export function differencesAmong(texts: readonly string[]): string[] {
  const all = texts.map((text) => text.split(/\s*\n\s*|(?<=[.!?])\s+|(?<=[。！？])/));
  const [first = [], ...others] = all.map((parts) => new Set(parts));
  const shared = new Set([...first].filter((part) => others.every((parts) => parts.has(part))));
  return all.map((parts) => parts.filter((part) => !shared.has(part)).join(" "));
}

interface ReadPage {
  readonly text: string;
  /** Behind its links and pictures. */
  readonly addresses: readonly string[];
}

/** Letters of one mailing mostly have the same subject, or each another name or sum in it. */
export function areSubjectsAlike(one: string, other: string): boolean {
  const [words, others] = [new Set(wordsIn(one)), new Set(wordsIn(other))];
  const shared = [...words].filter((word) => others.has(word)).length;
  return one === other || shared > Math.min(words.size, others.size) / 2;
}

function readPage(html: string): ReadPage {
  const page = new DOMParser().parseFromString(html, "text/html");
  const { body } = page;
  for (const element of body.querySelectorAll("style, script")) element.remove();
  const addresses = [...page.querySelectorAll("[href], [src]")].map(
    (element) => element.getAttribute("href") ?? element.getAttribute("src") ?? "",
  );
  for (const line of body.querySelectorAll("p, div, h1, h2, h3, h4, h5, h6, li, tr, br")) line.prepend("\n");
  for (const cell of body.querySelectorAll("td, th")) cell.append("  ");
  return { text: body.textContent.replace(/\s*\n\s*/g, "\n").trim(), addresses: distinct(addresses) };
}

/** All words of a formatted mail, with those that its recipients do not see, and the addresses behind its links. */
export function wordsOfPage(html: string): string {
  const { text, addresses } = readPage(html);
  return [text, ...addresses].filter(Boolean).join("\n");
}

/**
 * The words that only one part of a mail has. Nobody finds a wrong sum by reading both, nor what the formatted part hides
 * from its readers. Both are empty where there is no other part.
 */
export function differencesOf(html: string, plain: string): Record<"onlyFormatted" | "onlyPlain", string> {
  if (!plain.trim()) return { onlyFormatted: "", onlyPlain: "" };
  const { text, addresses } = readPage(html);
  const plainWords = addresses
    .filter(Boolean)
    .reduce((rest, address) => rest.replaceAll(address, " "), plain);
  // Its attached pictures are no words.
  const hidden = addresses.filter((address) => !/^cid:/i.test(address) && !plain.includes(address));
  return {
    onlyFormatted: [...piecesWithout(new Set(wordsIn(plain)), text), ...hidden].join(" "),
    onlyPlain: piecesWithout(new Set(wordsIn(text)), plainWords).join(" "),
  };
}
