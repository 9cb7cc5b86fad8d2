import { readFileSync } from "node:fs";
import type { Message, Part, ToolPart } from "@opencode-ai/sdk";
import { type GateVerdict, openingLayerTag, USER_LAYER } from "../../shared/engine-plugins/index.ts";
import {
  escapeRegExp,
  fieldsOf,
  forSearch,
  isPlainRecord,
  type LooseRecord,
  parseJson,
  textOf,
} from "../../shared/values/index.ts";
import { RecentlyUsed } from "../recently-used.ts";
import { addMember, appendNote, resultText } from "../tool-result.ts";
import { type Excerpt, excerptOf } from "./secret-excerpt.ts";
import { namesCode, namesPassword } from "./secret-names.ts";
import { type Candidate, changeCandidates, isLikely } from "./shown-secrets.ts";
import { isIssuedNumber } from "./value-forms.ts";

/** Of an excerpt. */
const MARK = /(⟦\d+ [^⟧]*⟧)/;

/** Stands where a value was. */
const HIDDEN_VALUE = "[hidden by Tovix]";

const NOTE =
  `[Tovix: passwords or keys stand here, and the user has not let them go to the model. "${HIDDEN_VALUE}" stands in place ` +
  "of each; their names and all else are as in the file. Programs that you run still find the values there. Do not " +
  "look for them in another way. To change such a file, edit only its other parts. This holds for the whole conversation. " +
  'Only if the task cannot be done like this, tell the user to write, in their language, "You may see the passwords": ' +
  "when you then read this again, they are asked once more.]";

const WOULD_SPOIL =
  `"${HIDDEN_VALUE}" stands for a value that you were not shown, and this would put something else in its place. Change only ` +
  "other parts of the file, or let a command carry the value over without printing it.";

type Conversation = readonly { readonly info: Message; readonly parts: readonly Part[] }[];

interface Known {
  /** By value: whether it may be shown. */
  readonly answers: Map<string, boolean>;
  /** What opens something, with its name. It is known again in every turn, wherever it stands. */
  readonly found: Map<string, string>;
  /** What no model could decide in this turn, with its name. It counts as a secret until the turn ends. */
  readonly undecided: Map<string, string>;
  /** What opens nothing in its place. */
  readonly harmless: Set<string>;
}

interface Call {
  readonly sessionID: string;
  readonly args: unknown;
}

export interface Deciders {
  /** Which marks of an excerpt stand for what opens something. Null when no model can tell. */
  findSecrets(excerpt: string): Promise<readonly number[] | null>;
  /** Puts the secrets of these names to the user. */
  ask(names: readonly string[]): Promise<GateVerdict>;
}

/** Lets the user decide, once for each value and conversation, before a tool's result shows the model a password or key. */
export class SecretQuestions {
  readonly #conversations = new RecentlyUsed(50, () => ({
    answers: new Map<string, boolean>(),
    found: new Map<string, string>(),
    undecided: new Map<string, string>(),
    harmless: new Set<string>(),
    /** By source and excerpt: what a model is being asked. */
    asked: new Map<string, ReturnType<Deciders["findSecrets"]>>(),
    /** Calls that read the same file side by side ask one after the other, so the first answer holds for all. */
    last: Promise.resolve(),
    /** The user's messages that a call has followed. */
    heard: new Set<string>(),
  }));

  turnEnds(sessionID: string): void {
    // A new one, since calls of the stopped turn may yet add to theirs.
    this.#conversations.use(sessionID).undecided = new Map();
  }

  /** A file written anew would also lose those that the model has left out, or replaced in its own way. */
  refuseHiddenValues({ sessionID, args }: Call): void {
    const known = this.#conversations.use(sessionID);
    const { filePath, content } = fieldsOf(args);
    const hidden = [...known.found.keys(), ...known.undecided.keys()].filter(
      (value) => !known.answers.get(value),
    );
    const before = hidden.length > 0 && typeof content === "string" ? textOfFile(textOf(filePath)) : "";
    const missing = hidden.filter((value) => before.includes(value) && !textOf(content).includes(value));
    // Elsewhere the same word may mean something else.
    const { found } = lookAt(missing.length > 0 ? before : "", JSON.stringify({ filePath }), known);
    const isLost = missing.some((value) => found.has(value));
    if (isLost || JSON.stringify(args ?? {}).includes(HIDDEN_VALUE)) throw new Error(WOULD_SPOIL);
  }

  async check(
    { sessionID, args }: Call,
    result: LooseRecord,
    told: Conversation,
    deciders: Deciders,
  ): Promise<void> {
    const source = JSON.stringify(args ?? {});
    const conversation = this.#conversations.use(sessionID);
    const known: Known = { ...conversation };
    const { answers } = known;
    if (speaksOfPasswords(told, conversation.heard))
      for (const [value, mayShow] of answers) if (!mayShow) answers.delete(value);
    const text = resultText(result) ?? "";
    let { found, excerpt } = lookAt(text, source, known);
    if (!excerpt && found.size === 0) return;

    // Not one after the other: with a slow model the waits of many calls would add up.
    if (excerpt)
      await decide(excerpt, source, known, (lines) => {
        const question = `${source}\n${lines}`;
        const asked = conversation.asked.get(question) ?? deciders.findSecrets(lines).catch(() => null);
        conversation.asked.set(question, asked);
        return asked.finally(() => conversation.asked.delete(question));
      });
    let message: string | undefined;
    const answered = conversation.last.then(async () => {
      ({ found } = lookAt(text, source, known));
      const texts = [source, ...told.flatMap(({ parts }) => parts.flatMap(textsOf))];
      for (const value of found.keys())
        if (texts.some((text) => names(text, value)) || hasGoneOut(value, answers)) answers.set(value, true);
      const open = [...found].filter(([value]) => !answers.has(value));
      if (open.length === 0) return;
      const verdict = await deciders.ask([...new Set(open.map(([, name]) => name))]).catch(() => null);
      // Nobody has answered: the turn was stopped, say.
      if (!verdict) return;
      message = verdict.message;
      // Words are no final answer: what they ask for may need the values.
      if (verdict.allow || !message) for (const [value] of open) answers.set(value, verdict.allow === true);
    });
    conversation.last = answered;
    await answered;
    const refused = [...found.keys()].filter((value) => !answers.get(value));
    if (refused.length === 0) return;
    const { attachments, ...texted } = result;
    Object.assign(
      result,
      hideIn(texted, (text) => hide(text, source, known, { refused })),
    );
    const note = message ? `${NOTE}\n${message}` : NOTE;
    // The record of a tool server says how its call went, and must stay one. Others are what stands in a file.
    if (result.content && isPlainRecord(parseJson(resultText(result) ?? "")))
      addMember(result, "hidden", note);
    else appendNote(result, note);
  }

  /** Of a command that was stopped, the engine sends what it had printed until then. Nobody is asked about that. */
  hideInStopped({ sessionID, state }: ToolPart): void {
    if (state.status !== "error" || typeof state.metadata?.output !== "string") return;
    const conversation = this.#conversations.use(sessionID);
    state.metadata.output = hide(state.metadata.output, JSON.stringify(state.input), conversation, {
      isStopped: true,
    });
  }
}

/** Below a line about its weight. */
const USER_REQUEST = new RegExp(`${openingLayerTag(USER_LAYER)}\\n.*\\n\\n([^]*?)\\n</tovix_layer>`);
/** English people pass on much else. */
const PASSING = /\bpass\b/gi;

/** As the sentence that the model tells the user to write. */
const QUOTED = /["„“«「『*`]+([^"„“”«»「」『』*`\n]{4,100})["“”»」』*`]/g;

/**
 * A refusal holds until a later message is about passwords, and may say that they are needed after all. So may any reply to an
 * answer that told the user to write this, such as "Yes", and that sentence itself where the word for them is not known.
 */
function speaksOfPasswords(told: Conversation, heard: Set<string>): boolean {
  let [answer, isAbout] = ["", false];
  for (const { info, parts } of told) {
    const text = parts.map((part) => (part.type === "text" ? part.text : "")).join("\n");
    if (info.role !== "user") answer = text.trim() || answer;
    else if (!heard.has(info.id)) {
      heard.add(info.id);
      const request = USER_REQUEST.exec(text)?.[1] ?? text;
      const asked = Array.from(answer.matchAll(QUOTED), ([, sentence = ""]) => sentence);
      isAbout ||=
        [request.replace(PASSING, ""), ...asked].some(namesPassword) ||
        asked.some((sentence) => wordsOf(sentence) === wordsOf(request));
    }
  }
  return isAbout;
}

const wordsOf = (text: string): string =>
  forSearch(text)
    .replace(/[^\p{L}\p{N}]+/gu, " ")
    .trim();

function textOfFile(file: string): string {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return "";
  }
}

/** The secrets of a text with their names, and what has yet to be decided. */
function lookAt(text: string, source: string, known: Known) {
  const found = new Map<string, string>();
  const excerpt = excerptOf(text, source, (candidate) => {
    const value = coreOf(candidate.value);
    if (candidate.isSure) known.found.set(value, candidate.name);
    if (isSecret(value, known) && !found.has(value)) found.set(value, candidate.name);
    return found.has(value) || isHarmless(candidate, source, known);
  });
  for (const [value, name] of knownIn(text, known)) if (!found.has(value)) found.set(value, name);
  return { found, excerpt };
}

/** Without a verdict everything counts as a secret, so the user is asked, until the turn ends. */
async function decide(
  { text, marked, rest }: Excerpt,
  source: string,
  known: Known,
  findSecrets: Deciders["findSecrets"],
): Promise<void> {
  // The same values may stand in the lines once more, where nothing marks them.
  const values = [...marked.values(), rest].flat().map(({ value }) => coreOf(value));
  const hidden = [...values, ...knownIn(text, known).map(([value]) => value)];
  const lines = text
    .split(MARK)
    .map((piece, index) => (index % 2 ? piece : withoutWords(piece, hidden, "⟦…⟧")));
  const likeness = likenessOf(lines, source);
  const opening = known.harmless.has(likeness) ? [] : await findSecrets(lines.join(""));
  if (opening?.length === 0) known.harmless.add(likeness);
  for (const [mark, candidates] of marked)
    for (const candidate of candidates)
      if (!opening) known.undecided.set(coreOf(candidate.value), candidate.name);
      else if (opening.includes(mark)) known.found.set(coreOf(candidate.value), candidate.name);
      else addHarmless(candidate, source, known);
  for (const candidate of rest)
    if (opening?.length === 0) addHarmless(candidate, source, known);
    else known.undecided.set(coreOf(candidate.value), candidate.name);
}

const isSecret = (value: string, { found, undecided }: Known) => found.has(value) || undecided.has(value);

function addHarmless(candidate: Candidate, source: string, { harmless }: Known): void {
  harmless.add(placeOf(candidate, source));
  // What stands before the number of a customer, say, depends on the columns that are read.
  if (isIssuedNumber(candidate.value) && !namesCode(candidate.name)) harmless.add(candidate.value);
}

const isHarmless = (candidate: Candidate, source: string, { harmless }: Known): boolean =>
  harmless.has(placeOf(candidate, source)) || (harmless.has(candidate.value) && !namesCode(candidate.name));

const placeOf = ({ name, value }: Candidate, source: string): string => `${name || source}\n${value}`;

/**
 * All that a model is shown, but for the digits beside the marks: its verdict on a receipt holds for the next one. The file's
 * name counts too, since "Garage: 4500" may be a price in one file and a code in another.
 */
const likenessOf = (lines: readonly string[], source: string): string =>
  [
    [...new Set(source.match(/\p{L}+/gu))].sort().join(" "),
    ...lines.map((piece, index) => (index % 2 ? piece : piece.replace(/\p{N}+/gu, "0"))),
  ].join("\n");

/** A key with many lines is known by its longest, the same in each form in which a file is printed. */
const coreOf = (value: string): string =>
  value.length < 100
    ? value
    : value
        .split(/[\s"']+|\\[nr]/)
        .reduce((longest, piece) => (piece.length > longest.length ? piece : longest), "");

/** `refused` are the secrets of the same result: a word too would tell there what was hidden above. */
function hide(
  text: string,
  source: string,
  known: Known,
  { refused = [], isStopped }: { readonly refused?: readonly string[]; readonly isStopped?: boolean },
) {
  const { answers } = known;
  const shown = changeCandidates(text, source, (candidate) => {
    const value = coreOf(candidate.value);
    const mayOpen =
      isSecret(value, known) || (isStopped && isLikely(candidate) && !isHarmless(candidate, source, known));
    return mayOpen && !answers.get(value) ? HIDDEN_VALUE : candidate.value;
  });
  const others = knownIn(shown, known).flatMap(([value]) => (answers.get(value) ? [] : value));
  const hidden = withoutWords(shown, [...others, ...refused], HIDDEN_VALUE);
  // Where a number stood in JSON, a text needs quotation marks.
  return hidden !== text && isPlainRecord(parseJson(text))
    ? hidden.replace(STRING_OR_HIDDEN, (all) => (all === HIDDEN_VALUE ? JSON.stringify(all) : all))
    : hidden;
}

const STRING_OR_HIDDEN = new RegExp(`"[^"\\\\]*(?:\\\\.[^"\\\\]*)*"|${escapeRegExp(HIDDEN_VALUE)}`, "g");

/** What is shorter, a word or a number may mean something else there. */
const IS_DISTINCT = /^(?!\p{L}+$|\p{N}{1,8}$).{6}/su;

/** Another program may print only a part of what the user has allowed. */
const hasGoneOut = (value: string, answers: Known["answers"]): boolean =>
  IS_DISTINCT.test(value) && [...answers].some(([known, mayShow]) => mayShow && known.includes(value));

/** Shorter ones only where they stand alone, and not as the name of a member or of what opens something. */
const withoutWords = (text: string, values: readonly string[], sign: string): string =>
  values.reduce((left, value) => {
    if (IS_DISTINCT.test(value)) return left.replaceAll(value, sign);
    if (!left.includes(value) || namesPassword(value)) return left;
    const word = new RegExp(`(?<![\\p{L}\\p{N}])${escapeRegExp(value)}(?![\\p{L}\\p{N}]|\\\\?"\\s*:)`, "gu");
    return left.replace(word, () => sign);
  }, text);

/** The secrets that stand in a text, also where nothing says that they are some. */
const knownIn = (text: string, { undecided, found }: Known) =>
  [...undecided, ...found].filter(([value]) => IS_DISTINCT.test(value) && text.includes(value));

/** A word may stand there and mean something else, and a number be a part of another. */
const names = (text: string, value: string): boolean =>
  /\P{L}/u.test(value) &&
  text.includes(value) &&
  new RegExp(`(?<![\\p{L}\\p{N}])${escapeRegExp(value)}(?![\\p{L}\\p{N}])`, "u").test(text);

function textsOf(part: Part): string[] {
  if (part.type === "text") return [part.text];
  if (part.type !== "tool") return [];
  // Not what came out: a value that slipped through there once is not allowed by that.
  return [JSON.stringify(part.state.input)];
}

function hideIn(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === "string") return change(value);
  if (Array.isArray(value)) return value.map((item) => hideIn(item, change));
  if (!isPlainRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, hideIn(member, change)]));
}
