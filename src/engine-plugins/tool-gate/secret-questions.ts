import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import type { ToolPart } from "@opencode-ai/sdk";
import {
  type GateVerdict,
  openingLayerTag,
  USER_LAYER,
  withoutTokens,
} from "../../shared/engine-plugins/index.ts";
import {
  type Candidate,
  changeCandidates,
  isIssuedNumber,
  isPasswordLike,
  namesCode,
  namesPassword,
} from "../../shared/secret-values/index.ts";
import {
  distinct,
  escapeRegExp,
  fieldsOf,
  forSearch,
  isPlainRecord,
  type LooseRecord,
  parseJson,
  textOf,
} from "../../shared/values/index.ts";
import { withoutCutNotice } from "../cut-notice.ts";
import { RecentlyUsed } from "../recently-used.ts";
import { addMember, appendNote, resultText } from "../tool-result.ts";
import { type Excerpt, excerptOf } from "./secret-excerpt.ts";
import {
  type Conversation,
  fileNamesIn,
  gitNamesIn,
  readIn,
  shownBy,
  shownIn,
  titlesIn,
  writtenIn,
} from "./spared-values.ts";

/** Of an excerpt. */
const MARK = /(⟦\d+ [^⟧]*⟧)/;

/** Stands where a value was. */
const HIDDEN_VALUE = "[hidden by Tovix]";

const TELL_USER =
  'tell the user to write, in their language, "You may see the passwords": when you then read this again, they are asked once more.';
/** Found again in the conversation's history, this lasts as long as the conversation does. */
const REFUSED = "The user has refused to let them go to the model.";
const UNANSWERED = "The user has not let them go to the model.";
const NOT_ASKED = "The user has not been asked whether they may go to the model.";
const NOT_READ_ALONE = "The user has not been asked, since this call does more than read.";
const HOW_TO_SEE = {
  [NOT_ASKED]: "make the same call again: the user is then asked.",
  [NOT_READ_ALONE]:
    "read this with a call that does nothing else, and make that one twice: the user is then asked.",
  [UNANSWERED]: TELL_USER,
  [REFUSED]: TELL_USER,
};
const IN_TEXT = `"${HIDDEN_VALUE}" stands in place of each, and of what only looks like one`;
export const ON_PICTURE =
  "Grey boxes, which the file doesn't have, cover each on this picture, and what only looks like one";
const noteOf = (place: string, reason: keyof typeof HOW_TO_SEE, message?: string): string =>
  `[Tovix: passwords or keys stand here. ${reason} ${place}; their ` +
  "names and all else are as in the file. Programs that you run still find the values there. Do not " +
  "look for them in another way. To change such a file, edit only its other parts. This holds for the whole conversation. " +
  `Only if the task cannot be done like this, ${HOW_TO_SEE[reason]}]${message ? `\n${message}` : ""}`;

const WOULD_SPOIL =
  `"${HIDDEN_VALUE}" stands for a value that you were not shown, and this would put something else in its place. Change only ` +
  "other parts of the file, or let a command carry the value over without printing it.";

interface Known {
  /** The values that may be shown. */
  readonly allowed: Set<string>;
  /** What opens something, with the line in which it was found. It is known again in every turn, wherever it stands. */
  readonly found: Map<string, string>;
  /** What looks like a secret and no model could judge in this turn, with its line. It counts as one until the turn ends. */
  readonly undecided: Map<string, string>;
  /** Where such values stood. A short one may mean something else in another place. */
  readonly opening: Set<string>;
  /** What opens nothing in its place, and the forms of lines in which nothing did. */
  readonly harmless: Set<string>;
  /** Then what looks like a secret or is called one needs no model that says so: it may say another thing each time. */
  readonly isRefused: boolean | undefined;
}

interface Call {
  readonly sessionID: string;
  readonly args: unknown;
  readonly directory?: string;
  /** Then the text is what stands on one, and mostly the model has read it before. */
  readonly isPicture?: boolean;
}

interface Judged {
  /** The values that the model must not see. */
  readonly hidden: readonly string[];
  hide(text: string): string;
  /** For the model, with what it sees in their place. */
  noteOn(place: string): string;
}

export interface Deciders {
  /**
   * Which marks of an excerpt stand for what opens something. Null when no model can tell. When nothing does, that holds in other
   * conversations too for these digests of `values`, if there are any: there they are "harmless", and no model sees the excerpt.
   */
  findSecrets(excerpt: string, values: readonly string[]): Promise<readonly number[] | "harmless" | null>;
  /** Puts to the user the secrets of these lines, in which "…" stands for each. */
  ask(lines: readonly string[]): Promise<GateVerdict>;
  /** Allows only what needs no question. The user is not asked before the model has read again what was hidden, if it can. */
  askNobody?: Deciders["ask"] | undefined;
  /**
   * For a call that does more than read: whether others can show these values too. What it has just made may be seen this once, so the
   * user is asked at once.
   */
  canReadAgain?: ((values: readonly string[]) => Promise<boolean>) | undefined;
  /** All of the conversation. */
  readHistory?(): Promise<Conversation>;
}

/**
 * Lets the user decide before a tool's result shows the model a password or key. An agreement holds for these values, a
 * refusal for all until the user writes about passwords.
 */
export class SecretQuestions {
  readonly #conversations = new RecentlyUsed(50, () => ({
    allowed: new Set<string>(),
    isRefused: undefined as boolean | undefined,
    found: new Map<string, string>(),
    undecided: new Map<string, string>(),
    opening: new Set<string>(),
    harmless: new Set<string>(),
    /** By source and excerpt: what a model is being asked. */
    asked: new Map<string, ReturnType<Deciders["findSecrets"]>>(),
    /** Calls that read the same file side by side ask one after the other, so the first answer holds for all. */
    last: Promise.resolve(),
    /** Calls of the turn after which the model was told how to see what was hidden, with the messages that it had been sent before. */
    offered: new Map<string, number>(),
    /** The messages that a call has followed. */
    heard: new Set<string>(),
  }));

  turnEnds(sessionID: string): void {
    // A new one, since calls of the stopped turn may yet add to theirs.
    Object.assign(this.#conversations.use(sessionID), { undecided: new Map(), offered: new Map() });
  }

  /** What opens something, also where the model was shown a mark in its place. */
  valuesFound(sessionID: string): string[] {
    const { found, undecided } = this.#conversations.use(sessionID);
    return [...found.keys(), ...undecided.keys()];
  }

  valuesHidden(sessionID: string): string[] {
    const { allowed } = this.#conversations.use(sessionID);
    return this.valuesFound(sessionID).filter((value) => !allowed.has(value));
  }

  /** A file written anew would also lose those that the model has left out, or replaced in its own way. */
  refuseHiddenValues({ sessionID, args }: Call): void {
    const known = this.#conversations.use(sessionID);
    const { filePath, content } = fieldsOf(args);
    const hidden = this.valuesHidden(sessionID);
    const before = hidden.length > 0 && typeof content === "string" ? textOfFile(textOf(filePath)) : "";
    const missing = hidden.filter((value) => before.includes(value) && !textOf(content).includes(value));
    // Elsewhere the same word may mean something else.
    const { found } = lookAt(missing.length > 0 ? before : "", JSON.stringify({ filePath }), known);
    const isLost = missing.some((value) => found.has(value));
    if (isLost || JSON.stringify(args ?? {}).includes(HIDDEN_VALUE)) throw new Error(WOULD_SPOIL);
  }

  async check(call: Call, result: LooseRecord, told: Conversation, deciders: Deciders): Promise<void> {
    const judged = await this.judge(call, withoutCutNotice(resultText(result) ?? ""), told, deciders);
    if (!judged) return;
    const { attachments, ...texted } = result;
    Object.assign(result, hideIn(texted, judged.hide));
    const note = judged.noteOn(IN_TEXT);
    // The record of a tool server says how its call went, and must stay one. Others are what stands in a file.
    if (result.content && isPlainRecord(parseJson(resultText(result) ?? "")))
      addMember(result, "hidden", note);
    else appendNote(result, note);
  }

  /** Null where the model may see all of the text. */
  async judge(
    { sessionID, args, directory, isPicture }: Call,
    text: string,
    told: Conversation,
    deciders: Deciders,
  ): Promise<Judged | null> {
    const source = sourceOf(args);
    const conversation = this.#conversations.use(sessionID);
    conversation.isRefused = isRefusedIn(told, conversation.heard) ?? conversation.isRefused;
    const known: Known = { ...conversation };
    const { allowed } = known;
    const earlier = new Set(this.valuesFound(sessionID));
    const isWritten = writtenIn(JSON.stringify(args ?? {}), told);
    const spares = [
      ({ value }: Candidate) => isWritten(value),
      shownIn(told),
      titlesIn(`${source}\n${text}`),
      ...(isPicture ? [readIn(told)] : []),
      ...(directory ? [fileNamesIn(args, directory), gitNamesIn(text, args, directory)] : []),
    ];
    const isSpared = (candidate: Candidate) => spares.some((spares) => spares(candidate));
    let { found, excerpt } = lookAt(text, source, known, isSpared);
    if (!excerpt && found.size === 0) return null;

    // Not one after the other: with a slow model the waits of many calls would add up.
    if (excerpt)
      await decide(excerpt, source, known, (lines, values) => {
        const question = `${source}\n${lines}`;
        const asked =
          conversation.asked.get(question) ?? deciders.findSecrets(lines, values).catch(() => null);
        conversation.asked.set(question, asked);
        return asked.finally(() => conversation.asked.delete(question));
      });
    let message: string | undefined;
    let reason: keyof typeof HOW_TO_SEE = UNANSWERED;
    const answered = conversation.last.then(async () => {
      ({ found } = lookAt(text, source, known));
      for (const value of found.keys())
        if (isWritten(value) || hasGoneOut(value, allowed)) allowed.add(value);
      const open = [...found].filter(([value]) => !allowed.has(value));
      if (open.length === 0) return;
      if (conversation.isRefused === undefined) {
        const history = await deciders.readHistory?.().catch(() => []);
        conversation.isRefused = isRefusedIn(history ?? [], new Set()) ?? false;
      }
      if (conversation.isRefused) return;
      const values = open.map(([value]) => value);
      const lines = distinct(open.map(([, line]) => withoutWords(line, values, "…")));
      // In which words a command is described says nothing of what it reads.
      const { description: _words, timeout: _time, ...reading } = fieldsOf(withoutTokens(args));
      const mark = JSON.stringify(reading);
      const { offered } = conversation;
      // One of the same step was made before the model could read the offer.
      const isAskedFor = offered.has(mark) && offered.get(mark) !== told.length;
      const { canReadAgain } = deciders;
      const areNew = values.filter((value) => !earlier.has(value));
      const isOnlyChance = areNew.length > 0 && (await canReadAgain?.(areNew).catch(() => false)) === false;
      const askNobody =
        isAskedFor || isOnlyChance || isLastAboutPasswords(told) ? undefined : deciders.askNobody;
      const verdict = await (askNobody ?? deciders.ask)(lines).catch(() => null);
      // Nobody has answered: the turn was stopped, say.
      if (!verdict) return;
      if (askNobody && !verdict.allow) {
        reason = canReadAgain ? NOT_READ_ALONE : NOT_ASKED;
        if (!canReadAgain) offered.set(mark, told.length);
        return;
      }
      message = verdict.message;
      if (verdict.allow) for (const [value] of open) allowed.add(value);
      // Words are no final answer: what they ask for may need the values.
      else if (!message) conversation.isRefused = true;
    });
    conversation.last = answered;
    await answered;
    // The model may have taken a key for something harmless.
    if (conversation.isRefused) ({ found } = lookAt(text, source, { ...known, isRefused: true }, isSpared));
    const hidden = [...found.keys()].filter((value) => !allowed.has(value));
    if (hidden.length === 0) return null;
    return {
      hidden,
      hide: (text) => hide(text, source, known, { refused: hidden }),
      noteOn: (place) => noteOf(place, conversation.isRefused ? REFUSED : reason, message),
    };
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
const USER_REQUEST = new RegExp(`${openingLayerTag(USER_LAYER)}\\n.*\\n\\n([^]*?)\\n</tovix_layer>`, "g");
/** The user's own words in a message. None in the application's own ones, and after a compaction it may have several requests. */
export const requestsIn = (text: string): string[] =>
  Array.from(text.matchAll(USER_REQUEST), ([, request = ""]) => request);
export const requestIn = (text: string): string => requestsIn(text)[0] ?? text;

/** English people pass on much else. */
const PASSING = /\bpass\b/gi;

/** As the sentence that the model tells the user to write. */
const QUOTED = /["„“«「『*`]+([^"„“”«»「」『』*`\n]{4,100})["“”»」』*`]/g;

/**
 * A refusal holds until a later message is about passwords, and may say that they are needed after all. So may any reply to an
 * answer that told the user to write this, such as "Yes", and that sentence itself where the word for them is not known.
 */
function isRefusedIn(told: Conversation, heard: Set<string>): boolean | undefined {
  let answer = "";
  let isRefused: boolean | undefined;
  for (const { info, parts } of told) {
    const text = parts.map((part) => (part.type === "text" ? part.text : "")).join("\n");
    const isNew = !heard.has(info.id);
    heard.add(info.id);
    if (info.role !== "user") {
      answer = text.trim() || answer;
      if (isNew && parts.some((part) => shownBy(part).includes(REFUSED))) isRefused = true;
    } else if (isNew && isAboutPasswords(requestIn(text), answer)) isRefused = false;
  }
  return isRefused;
}

/** Whether the user's latest message is about passwords, or a reply to an answer that was. */
function isLastAboutPasswords(told: Conversation): boolean {
  const [before = -1] = told.flatMap(({ info }, index) => (info.role === "user" ? index : [])).slice(-2, -1);
  return isRefusedIn(told.slice(before + 1), new Set()) === false;
}

function isAboutPasswords(request: string, answer: string): boolean {
  const asked = Array.from(answer.matchAll(QUOTED), ([, sentence = ""]) => sentence);
  return (
    [request.replace(PASSING, ""), ...asked].some(namesCode) ||
    asked.some((sentence) => wordsOf(sentence) === wordsOf(request))
  );
}

const wordsOf = (text: string): string =>
  forSearch(text)
    .replace(/[^\p{L}\p{N}]+/gu, " ")
    .trim();

const WRITTEN_TEXTS = ["patchText", "patch", "content", "oldString", "newString"];
/** Where a result comes from. A text that the call writes may speak of the PIN in some notes, and lists none by that. */
const sourceOf = (args: unknown): string =>
  JSON.stringify(args ?? {}, (name, value) => (WRITTEN_TEXTS.includes(name) ? undefined : value));

function textOfFile(file: string): string {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return "";
  }
}

/** What the user knows a value by: what else its line has, or else what stands above it. */
function lineOf({ name, around: [before, after] }: Candidate): string {
  const [start = ""] = /(?:(?<=\s)|^|(?<=\\n|"))(?:(?!\\n)[^\n"]){0,80}$/.exec(before) ?? [];
  const [end = ""] = /^(?:(?!\\n)[^\n"]){0,60}(?=\s|$|\\n|")/.exec(after) ?? [];
  const line = `${start}…${end}`.replace(/^[\s|,;]+|[\s|,;]+$/g, "");
  return /\p{L}/u.test(line) || !name ? line : `${name}: ${line}`;
}

/** The secrets of a text with their lines, and what has yet to be decided. */
function lookAt(
  text: string,
  source: string,
  known: Known,
  isSpared: (candidate: Candidate) => boolean = () => false,
) {
  const found = new Map<string, string>();
  let isReason = false;
  const isSettled = (candidate: Candidate) => {
    const value = coreOf(candidate.value);
    const isHidden = known.isRefused === true && candidate.isLikely;
    if ((candidate.isSure || isHidden) && !isSpared(candidate)) addTo(known.found, candidate, source, known);
    if (isSecret(candidate, source, known) && !found.has(value)) found.set(value, lineOf(candidate));
    if (found.has(value) || isHarmless(candidate, source, known)) return true;
    const isSettled = isSpared(candidate);
    // A code that the user has written is one too.
    const mayOpen = !isSettled || candidate.isLikely || !/\p{L}/u.test(value);
    isReason ||= mayOpen && (!candidate.isBeside || candidate.isElsewhere === true);
    return isSettled;
  };
  const excerpt = excerptOf(text, source, isSettled, isShortSecret(known));
  for (const [value, line] of knownIn(text, known)) if (!found.has(value)) found.set(value, line);
  // What was raised only since it stands beside something harmless is no reason to ask.
  return { found, excerpt: isReason || found.size > 0 ? excerpt : null };
}

/** Between the signs that programs set around a value. */
const WORD = /[^\s"'`,;:=()[\]{}<>|⟦⟧]+/g;

/** Without a verdict the user is asked about what looks like a secret by itself. A mere guess hides nothing. */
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
    .map((piece, index) =>
      index % 2
        ? piece
        : withoutWords(piece, hidden, "⟦…⟧").replace(WORD, (word) => (isPasswordLike(word) ? "⟦…⟧" : word)),
    )
    .join("");
  const forms = formsOf(lines, marked, source);
  const isKnown = forms.every(({ form }) => known.harmless.has(form));
  const answer = isKnown
    ? "harmless"
    : await findSecrets(lines, rest.length > 0 ? [] : digestsOf(forms, source));
  const opening = answer === "harmless" ? [] : answer;
  // Other values in such lines are harmless only where a model has seen these.
  if (answer !== "harmless" && answer?.length === 0) for (const { form } of forms) known.harmless.add(form);
  const leaveOpen = (candidate: Candidate) => {
    // The same word may stand in any text, the same number hardly.
    const isSameNumber = candidate.isElsewhere && /\p{N}/u.test(candidate.value);
    if (candidate.isLikely || isSameNumber) addTo(known.undecided, candidate, source, known);
  };
  for (const [mark, candidates] of marked)
    for (const candidate of candidates)
      if (!opening) leaveOpen(candidate);
      else if (opening.includes(mark)) addTo(known.found, candidate, source, known);
      else addHarmless(candidate, source, known);
  for (const candidate of rest)
    if (opening?.length === 0) addHarmless(candidate, source, known);
    else leaveOpen(candidate);
}

function addTo(secrets: Map<string, string>, candidate: Candidate, source: string, { opening }: Known): void {
  secrets.set(coreOf(candidate.value), lineOf(candidate));
  opening.add(placeOf(candidate, source));
}

const hasSecret = (value: string, { found, undecided }: Known) => found.has(value) || undecided.has(value);

const isSecret = (candidate: Candidate, source: string, known: Known): boolean =>
  hasSecret(coreOf(candidate.value), known) &&
  (!candidate.isElsewhere || known.opening.has(placeOf(candidate, source)));

/** Longer ones are known wherever they stand. */
const isShortSecret =
  (known: Known) =>
  (value: string): boolean =>
    hasSecret(value, known) && !known.allowed.has(value) && !IS_DISTINCT.test(value);

const addHarmless = (candidate: Candidate, source: string, { harmless }: Known) =>
  harmless.add(placeOf(candidate, source));

const isHarmless = (candidate: Candidate, source: string, { harmless }: Known): boolean =>
  harmless.has(placeOf(candidate, source));

/** Nobody would key in more at a door. The code of a ticket is longer. */
const LONG_CODE = 8;

/** A word, a number or a short code may open something elsewhere, and so may what is called a password or looks like a key. */
const isSameElsewhere = ({ value, name, isInWords, isLikely }: Candidate): boolean =>
  !isInWords &&
  !isLikely &&
  IS_DISTINCT.test(value) &&
  /\p{L}/u.test(value) &&
  !(value.length < LONG_CODE ? namesCode : namesPassword)(name);

const DOCUMENT = /\.(?:txt|md|csv|docx?|odt|rtf|pdf|xlsx?|ods)(?!\w)(?<=([^\s"'\\/]*))/u;

/** Where a value is harmless. What stands before it in a table depends on the columns that are read. */
function placeOf(candidate: Candidate, source: string): string {
  const { name, value } = candidate;
  if (!isSameElsewhere(candidate)) return `${name || source}\n${value}`;
  return isIssuedNumber(value) ? value : `${DOCUMENT.exec(source)?.[1] || name || source}\n${value}`;
}

/** Of one question. */
const MOST_KEPT = 200;

/** By what harmless values are known again in other conversations. What looks like a secret or is called one is asked about in each. */
function digestsOf(forms: ReturnType<typeof formsOf>, source: string): string[] {
  const all = forms.flatMap(({ candidates }) => candidates);
  if (all.length > MOST_KEPT || all.some(({ isLikely, isElsewhere }) => isLikely || isElsewhere)) return [];
  const known = forms.flatMap(({ form, candidates }) =>
    candidates.map((candidate) =>
      // Else it counts only in the same lines of the same file.
      isSameElsewhere(candidate) ? placeOf(candidate, source) : `${form}\n${candidate.value}`,
    ),
  );
  return distinct(known).map((each) => createHash("sha256").update(each).digest("hex").slice(0, 32));
}

/** Data, such as a booking. A note says less, so what it means depends on the lines before it. */
const LONG_LINE = /(?:[^\s|;,]+[\s|;,]+){8}/;

/**
 * The lines with marks as a model is shown them, but for other digits: its verdict on a receipt holds for the next one. The
 * file's name counts too, since "Garage: 4500" may be a price in one file and a code in another.
 */
function formsOf(excerpt: string, marked: Excerpt["marked"], source: string) {
  const file = [...new Set(source.match(/\p{L}+/gu))].sort().join(" ");
  const lines = excerpt.split("\n");
  const forms = lines.map((line) =>
    line
      .split(MARK)
      .map((piece, index) => (index % 2 ? piece.replace(/\d+/, "") : piece.replace(/\p{N}+/gu, "0")))
      .join(""),
  );
  return lines.flatMap((line, index) => {
    const marks = Array.from(line.matchAll(/⟦(\d+) /g), ([, mark]) => marked.get(Number(mark)) ?? []);
    if (marks.length === 0) return [];
    // The heading of a column may stand far above.
    const names = marks.map(([first]) => first?.name.replace(/\p{N}+/gu, "0"));
    const before = LONG_LINE.test(line) ? [] : forms.slice(Math.max(0, index - 2), index);
    return { form: [file, ...names, ...before, forms[index]].join("\n"), candidates: marks.flat() };
  });
}

/** A key with many lines is known by its longest, the same in each form in which a file is printed. */
const coreOf = (value: string): string =>
  value.length < 100 || !/[^\s"']{30}/.test(value)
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
  const { allowed } = known;
  const change = (candidate: Candidate) => {
    const isLikely = candidate.isLikely || candidate.isElsewhere;
    const mayOpen =
      isSecret(candidate, source, known) || (isStopped && isLikely && !isHarmless(candidate, source, known));
    return mayOpen && !allowed.has(coreOf(candidate.value)) ? HIDDEN_VALUE : candidate.value;
  };
  const shown = changeCandidates(text, source, change, isShortSecret(known));
  const others = knownIn(shown, known).flatMap(([value]) => (allowed.has(value) ? [] : value));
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
const hasGoneOut = (value: string, allowed: Known["allowed"]): boolean =>
  IS_DISTINCT.test(value) && [...allowed].some((known) => known.includes(value));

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

function hideIn(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === "string") return change(value);
  if (Array.isArray(value)) return value.map((item) => hideIn(item, change));
  if (!isPlainRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, hideIn(member, change)]));
}
