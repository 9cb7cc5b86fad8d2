import { EXTRACTABLE_EXTENSIONS } from "./extensions.ts";

const MAX_MENTIONS = 8;

const BETWEEN_NAMES = /[\s"'“”‘’`<>|?*]/g;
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
const QUOTED = new RegExp(
  `["“‘\`'](?<name>[^\\s"“”‘’\`'<>|?*][^\\n"“”‘’\`'<>|?*]{0,${LONGEST_PATH}}(?:${EXTENSION.source}))["”’\`']`,
  "gi",
);
const ADDRESS = /^[a-z][a-z\d+.-]*:\/\//i;
/** Before a name, these make it the end of another name, path or address. */
const JOINED = /[\p{Script=Latin}\d_.+@/\\-]/u;

export interface Mention {
  /** A name or a path, as it stands in the text. */
  readonly name: string;
  /** The longer name that it is a piece of, when that was chosen or stands in quotes. The longer one is meant if it exists. */
  readonly within?: string;
  /** Taken from the composer's list. */
  readonly isChosen?: true;
}

export const mayNameDocument = (text: string): boolean => text.search(EXTENSION) >= 0;

/**
 * What may be documents in a message: those that were chosen or stand in quotes, those of the `present` paths that it
 * names, then all in the order of the text.
 */
export function extractDocumentMentionCandidates(text: string, present: readonly string[] = []): Mention[] {
  const mentions = new Map<string, Mention>();
  for (const mention of allMentions(text, present)) {
    const key = mention.name.normalize("NFC");
    const known = mentions.get(key);
    if (known?.within && !mention.within) mentions.set(key, mention);
    if (!ADDRESS.test(mention.name) && !known) mentions.set(key, mention);
    if (mentions.size === MAX_MENTIONS) break;
  }
  return [...mentions.values()];
}

function* allMentions(text: string, present: readonly string[]): Generator<Mention> {
  const wholes = [...wholeNames(text), ...namesOfPresent(text, present)];
  for (const { name, isChosen } of wholes) yield { name, ...(isChosen && { isChosen }) };
  for (const { run, index } of runsIn(text)) {
    const within = wholes.find(({ start, name }) => index >= start && index < start + name.length)?.name;
    for (const candidate of candidatesIn(run, index === 0 || OPENER.test(text.charAt(index - 1)))) {
      const name = candidate.replace(/^@/, "");
      yield { name, ...(within && within !== name && { within }) };
    }
  }
}

/** A pattern that takes in megabytes of pasted data at once would exhaust the memory that it goes back by. */
function* runsIn(text: string): Generator<{ run: string; index: number }> {
  let index = 0;
  for (const { index: end } of text.matchAll(BETWEEN_NAMES)) {
    if (end > index) yield { run: text.slice(index, end), index };
    index = end + 1;
  }
  if (index < text.length) yield { run: text.slice(index), index };
}

type PlacedMention = Mention & { readonly start: number };

/** Only the files tell where a name with blanks begins, or one behind Chinese words. The longest is meant. */
function namesOfPresent(text: string, present: readonly string[]): PlacedMention[] {
  if (present.length === 0) return [];
  const names = present.flatMap((file) => [file, file.slice(file.lastIndexOf("/") + 1)]);
  const found: PlacedMention[] = [];
  let left = MOST_CHOSEN;
  for (const { 0: extension, index } of text.matchAll(EXTENSION)) {
    if (left-- === 0) break;
    const end = index + extension.length;
    const before = text.slice(Math.max(0, end - LONGEST_PATH), end);
    let name = "";
    for (const one of names) if (one.length > name.length && before.endsWith(one)) name = one;
    if (name && !JOINED.test(before.at(-name.length - 1) ?? ""))
      found.push({ name, start: end - name.length });
  }
  return found;
}

function wholeNames(text: string): PlacedMention[] {
  const names: PlacedMention[] = [];
  let left = MOST_CHOSEN;
  for (const { index } of text.matchAll(CHOSEN)) {
    // Pasted data may be full of them.
    if (left-- === 0) break;
    const chosen = END_OF_CHOSEN.exec(text.slice(index + 1, index + 1 + LONGEST_PATH));
    if (chosen) names.push({ name: chosen[0], start: index + 1, isChosen: true });
  }
  for (const { index, groups } of text.matchAll(QUOTED)) {
    if (left-- <= 0) break;
    if (groups?.name) names.push({ name: groups.name, start: index + 1 });
  }
  return names;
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
