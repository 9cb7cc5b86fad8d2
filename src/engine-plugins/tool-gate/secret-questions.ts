import { readFileSync } from "node:fs";
import type { Message, Part, ToolPart } from "@opencode-ai/sdk";
import type { GateVerdict } from "../../shared/engine-plugins/index.ts";
import { fieldsOf, isPlainRecord, type LooseRecord, parseJson, textOf } from "../../shared/values/index.ts";
import { RecentlyUsed } from "../recently-used.ts";
import { addMember, appendNote, resultText } from "../tool-result.ts";
import { type Change, changeSecrets } from "./shown-secrets.ts";

/** Stands where a value was. */
const HIDDEN_VALUE = "[hidden by Tovix]";

const NOTE =
  `[Tovix: passwords or keys stand here, and the user has not let them go to the model. "${HIDDEN_VALUE}" stands in place ` +
  "of each; their names and all else are as in the file. Programs that you run still find the values there. Do not " +
  "look for them in another way. To change such a file, edit only its other parts.]";

const WOULD_SPOIL =
  `"${HIDDEN_VALUE}" stands for a value that you were not shown, and this would put something else in its place. Change only ` +
  "other parts of the file, or let a command carry the value over without printing it.";

type Conversation = readonly { readonly info: Message; readonly parts: readonly Part[] }[];

interface Known {
  /** By value: whether it may be shown. */
  readonly answers: ReadonlyMap<string, boolean>;
  /** Also where the next call reads only a part, in which nothing else tells them. */
  readonly found: ReadonlySet<string>;
}

interface Call {
  readonly sessionID: string;
  readonly args: unknown;
}

/** Lets the user decide, once for each value and conversation, before a tool's result shows the model a password or key. */
export class SecretQuestions {
  readonly #conversations = new RecentlyUsed(50, () => ({
    answers: new Map<string, boolean>(),
    found: new Set<string>(),
    /** Calls that read the same file side by side ask one after the other, so the first answer holds for all. */
    last: Promise.resolve(),
  }));

  /** A refusal holds for the turn: the next message may say that the values are needed. */
  turnEnds(sessionID: string): void {
    const { answers } = this.#conversations.use(sessionID);
    for (const [value, mayShow] of answers) if (!mayShow) answers.delete(value);
  }

  /** A file written anew would also lose those that the model has left out, or replaced in its own way. */
  refuseHiddenValues({ sessionID, args }: Call): void {
    const known = this.#conversations.use(sessionID);
    const { filePath, content } = fieldsOf(args);
    const isWhole = known.found.size > 0 && typeof content === "string";
    const before = isWhole ? textOfFile(textOf(filePath)) : "";
    let isLost = false;
    // Elsewhere the same word may mean something else.
    changeFound(before, JSON.stringify({ filePath }), known, (value) => {
      const core = coreOf(value);
      isLost ||= known.found.has(core) && !known.answers.get(core) && !textOf(content).includes(core);
      return value;
    });
    if (isLost || JSON.stringify(args ?? {}).includes(HIDDEN_VALUE)) throw new Error(WOULD_SPOIL);
  }

  /** `ask` gets the names of the secrets. */
  async check(
    { sessionID, args }: Call,
    result: LooseRecord,
    told: Conversation,
    ask: (names: readonly string[]) => Promise<GateVerdict>,
  ): Promise<void> {
    const source = JSON.stringify(args ?? {});
    const conversation = this.#conversations.use(sessionID);
    const { answers } = conversation;
    const found = new Map<string, string>();
    const text = resultText(result) ?? "";
    changeFound(text, source, conversation, (value, name) => {
      if (!found.has(coreOf(value))) found.set(coreOf(value), name);
      return value;
    });
    for (const value of refusedIn(text, answers)) if (!found.has(value)) found.set(value, "");
    if (found.size === 0) return;
    for (const value of found.keys()) conversation.found.add(value);
    const texts = [source, ...told.flatMap(({ parts }) => parts.flatMap(textsOf))];
    // A word may stand there and mean something else.
    for (const value of found.keys())
      if (!answers.get(value) && /\P{L}/u.test(value) && texts.some((text) => text.includes(value)))
        answers.set(value, true);

    let message: string | undefined;
    const answered = conversation.last.then(async () => {
      const open = [...found].filter(([value]) => !answers.has(value));
      if (open.length === 0) return;
      const verdict = await ask([...new Set(open.map(([, name]) => name))]).catch(() => null);
      // Nobody has answered: the turn was stopped, say.
      if (!verdict) return;
      message = verdict.message;
      // Words are no final answer: what they ask for may need the values.
      if (verdict.allow || !message) for (const [value] of open) answers.set(value, verdict.allow === true);
    });
    conversation.last = answered;
    await answered;
    if ([...found.keys()].every((value) => answers.get(value))) return;
    const { attachments, ...texted } = result;
    Object.assign(
      result,
      hideIn(texted, (text) => hide(text, source, conversation)),
    );
    const note = message ? `${NOTE}\n${message}` : NOTE;
    // The record of a tool server says how its call went, and must stay one. Others are what stands in a file.
    if (result.content && isPlainRecord(parseJson(resultText(result) ?? "")))
      addMember(result, "hidden", note);
    else appendNote(result, note);
  }

  /** Of a command that was stopped, the engine sends what it had printed until then. */
  hideInStopped({ sessionID, state }: ToolPart): void {
    if (state.status !== "error" || typeof state.metadata?.output !== "string") return;
    const conversation = this.#conversations.use(sessionID);
    state.metadata.output = hide(state.metadata.output, JSON.stringify(state.input), conversation);
  }
}

function textOfFile(file: string): string {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return "";
  }
}

/** The same in each form in which a file is printed, also of a key with many lines. */
const coreOf = (value: string): string =>
  value
    .split(/[\s"']+|\\[nr]/)
    .reduce((longest, piece) => (piece.length > longest.length ? piece : longest), "");

const changeFound = (text: string, source: string, { found }: Known, change: Change): string =>
  changeSecrets(text, source, change, (value) => found.has(coreOf(value)));

function hide(text: string, source: string, known: Known): string {
  const shown = changeFound(text, source, known, (value) =>
    known.answers.get(coreOf(value)) ? value : HIDDEN_VALUE,
  );
  return refusedIn(shown, known.answers).reduce((left, value) => left.replaceAll(value, HIDDEN_VALUE), shown);
}

/** A shorter one, or a word, may mean something else there. */
const LEAST_REFUSED = 6;

/** What the user has refused stays hidden also where nothing says that it is a password. */
const refusedIn = (text: string, answers: Known["answers"]): string[] =>
  [...answers].flatMap(([value, mayShow]) =>
    !mayShow && value.length >= LEAST_REFUSED && /\P{L}/u.test(value) && text.includes(value) ? value : [],
  );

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
