import { EXTRACTABLE_EXTENSIONS } from "./extensions.ts";

const MAX_MENTIONS = 8;

const NAME_RUN = /[^\s"'“”‘’`<>|?*]+/g;
const OPENER = /[\s"'“”‘’`(（[【<《]/;
const BRACKET = /[(（[【《]/;
const EXTENSION = new RegExp(
  [...EXTRACTABLE_EXTENSIONS].map((extension) => `\\${extension}`).join("|"),
  "gi",
);
/** The composer writes a file that was chosen from its list as "@path", and its name may have blanks in it. */
const CHOSEN = /(?<![\w.+\-/\\])@/g;
const LONGEST_PATH = 300;
const MOST_CHOSEN = 100;
const END_OF_CHOSEN = new RegExp(`^[^\\n"<>|?*]+?(?:${EXTENSION.source})(?=\\s|$)`, "i");
const ADDRESS = /^[a-z][a-z\d+.-]*:\/\//i;

/** What may be the names or paths of documents in a message: those that were chosen, then all in the order of the text. */
export function extractDocumentMentionCandidates(text: string): string[] {
  const candidates = new Map<string, string>();
  for (const candidate of allCandidates(text)) {
    const key = candidate.normalize("NFC");
    if (!ADDRESS.test(candidate) && !candidates.has(key)) candidates.set(key, candidate);
    if (candidates.size === MAX_MENTIONS) break;
  }
  return [...candidates.values()];
}

function* allCandidates(text: string): Generator<string> {
  let left = MOST_CHOSEN;
  for (const { index } of text.matchAll(CHOSEN)) {
    // Pasted data may be full of them.
    if (left-- === 0) break;
    const chosen = END_OF_CHOSEN.exec(text.slice(index + 1, index + 1 + LONGEST_PATH));
    if (chosen) yield chosen[0];
  }
  for (const { 0: run, index } of text.matchAll(NAME_RUN))
    for (const candidate of candidatesIn(run, index === 0 || OPENER.test(text.charAt(index - 1))))
      yield candidate.replace(/^@/, "");
}

/**
 * Each reaches from an opener to the next extension. Brackets both open a name and belong to one, so a search that
 * starts anew at each of them would take minutes on pasted data: this one reads the run once.
 */
function* candidatesIn(run: string, followsOpener: boolean): Generator<string> {
  const afterBracket = (from: number) => {
    const found = run.slice(from).search(BRACKET);
    return found < 0 ? run.length : from + found + 1;
  };
  let start = followsOpener ? 0 : afterBracket(0);
  for (const { 0: extension, index } of run.matchAll(EXTENSION)) {
    if (index <= start) continue;
    yield run.slice(start, index + extension.length);
    start = afterBracket(index + extension.length);
  }
}
