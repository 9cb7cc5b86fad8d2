const IDEOGRAPH = /[\u4e00-\u9fff]/;
const LOST_AN_E = /(?:cod|siz|mov|chang|writ|mak)$/;

function singular(token: string): string {
  if (!/^[a-z]{4,}$/.test(token)) return token;
  if (token.length > 4 && token.endsWith("ies")) return `${token.slice(0, -3)}y`;
  if (token.length > 5 && token.endsWith("ing")) {
    const stem = token.slice(0, -3);
    return LOST_AN_E.test(stem) ? `${stem}e` : stem;
  }
  return /[^sui]s$/.test(token) ? token.slice(0, -1) : token;
}

/** The form in which hints and requests are compared: "Resizing files" and "resize file" are the same. */
function normalize(text: string): string {
  return text
    .toLowerCase()
    .replace(/\bbg\b/g, " background ")
    .replace(/\bremove\b/g, " removal ")
    .split(/[\s_./:-]+/)
    .filter(Boolean)
    .map(singular)
    .join(" ");
}

/** Hints come from the built-in registry only, so there are a few hundred. */
const normalizedHints = new Map<string, string>();

const isWordCharacter = (character = "") => /[a-z0-9]/.test(character);

function hasWord(text: string, word: string): boolean {
  for (let at = text.indexOf(word); at >= 0; at = text.indexOf(word, at + 1))
    if (!isWordCharacter(text[at - 1]) && !isWordCharacter(text[at + word.length])) return true;
  return false;
}

/** Tells of each hint whether the text matches it: a Chinese one as it stands, another by its words in any order. */
export function hintMatcher(text: string): (hint: string) => boolean {
  const request = normalize(text);
  const plainWords = new Set(request.match(/[a-z0-9]+/g));
  return (hint) => {
    const wanted = normalizedHints.get(hint) ?? normalize(hint);
    normalizedHints.set(hint, wanted);
    if (IDEOGRAPH.test(wanted)) return request.includes(wanted);
    const words = wanted.split(" ").filter((word) => word.length >= 3);
    const occurs = (word: string) =>
      /^[a-z0-9]+$/.test(word) ? plainWords.has(word) : hasWord(request, word);
    return words.length > 0 && words.every(occurs);
  };
}
