/*
 * Whether somebody has typed what changed in a file while a command ran that does not speak of it. No system tells who has written a
 * file. What a program writes there, as into its own lists, the conversation's model knows.
 */
import { changeCandidates } from "../../shared/secret-values/index.ts";
import { withinTime } from "../../shared/time-limit/index.ts";
import { cutWithMark, distinct, shorten } from "../../shared/values/index.ts";
import { decodeText, errorMessage, getLogger } from "../base/index.ts";
import { type ChangingCall, wordsIn } from "./changing-call.ts";
import { asOnlyMoved, type Change, type ChangeFacts, factsOf, nameIn, textLeft } from "./file-change.ts";
import { digestOf, type EarlierFile, type FileContent } from "./file-content.ts";
import { contentIfReadable } from "./found-files.ts";
import { compareContents, type DiffLine } from "./line-diff.ts";
import type { Makers } from "./makers.ts";
import { merge, mergeTexts, replacementsIn } from "./merge.ts";
import { besideWork } from "./others-work.ts";
import type { RecordedChanges } from "./recorded-changes.ts";
import type { TypedLines } from "./typed-lines.ts";
import { lettersOf } from "./versions/index.ts";

/** Puts statements on some texts to the conversation's model. Null for no clear answer. */
export type AskWhether = (
  sessionId: string,
  question: { readonly texts: Readonly<Record<string, string>>; readonly statements: readonly string[] },
) => Promise<readonly boolean[] | null>;

export interface Doubt {
  readonly location: string;
  readonly turnId: string;
  readonly call: ChangingCall;
  readonly changedAt: number;
  readonly before: FileContent | undefined;
  /** The version that holds what stood there before. */
  readonly revision?: string | undefined;
  readonly after: FileContent | undefined;
  /** What the turn had done to the file by then. */
  readonly former?: Change;
  /** Where a background job of another turn may have written that as well. */
  readonly mayBeOfJob?: boolean;
  /** What it has held in between, in the order in which that was saved. */
  readonly saved?: readonly { readonly content: Buffer; readonly changedAt: number }[] | undefined;
  /** Another one tells of the file, or the turn's end will: only whose the new lines are is still to be known. */
  readonly isOfLines?: boolean;
  /** Where this is only about one of several saves, or one place in it: which. */
  readonly part?: string;
}

/** Whose the changed lines are. */
type Writer = "user" | "command" | "both";

interface Parts {
  readonly records: RecordedChanges;
  readonly makers: Makers;
  readonly typed: TypedLines;
  readonly askWhether: AskWhether | undefined;
}

/** Whoever needs the answer waits so long: the model mostly takes longer for its next step. */
const ANSWER_WAIT_MS = 2000;
/** Of more files, several stand in one statement: a formatter has changed them all, and the answer is the same. */
const MOST_STATEMENTS = 10;
const MOST_LINES = 40;
const LINE_LETTERS = 200;
const CALL_LETTERS = 6000;
/** Of all files together. */
const CHANGE_LETTERS = 20_000;

export class ByHand {
  readonly #parts: Parts;
  readonly #asking = new Set<Promise<void>>();

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  async whenKnown(): Promise<void> {
    if (this.#asking.size > 0) await withinTime(Promise.all(this.#asking), ANSWER_WAIT_MS, () => []);
  }

  /** Until the answer comes, and without one, nobody knows whose these changes are. `jobs` ran in the background meanwhile. */
  ask(sessionId: string, doubts: readonly Doubt[], jobs: readonly string[]): void {
    const { askWhether, typed } = this.#parts;
    if (!askWhether) return;
    const open = doubts.filter(({ after }) => !typed.isOfAssistant(after));
    for (const doubt of doubts)
      if (!open.includes(doubt) && !doubt.isOfLines) this.#settle(sessionId, doubt, false);
    const asking = this.#settleAll(askWhether, sessionId, open, jobs)
      .catch((error) =>
        getLogger("file-changes").warn("whose a change is stays unclear: %s", errorMessage(error)),
      )
      .finally(() => this.#asking.delete(asking));
    this.#asking.add(asking);
  }

  /** Each save is mostly one's own, so each is asked about, and where both have written in one, each place in it. */
  async #settleAll(
    askWhether: AskWhether,
    sessionId: string,
    doubts: readonly Doubt[],
    jobs: readonly string[],
  ): Promise<void> {
    const { typed } = this.#parts;
    for (const doubt of doubts)
      if (!doubt.isOfLines && linesOf(doubt, CHANGE_LETTERS)) this.#leave(sessionId, doubt);
    const saves = new Map(doubts.map((doubt) => [doubt, savesIn(doubt)]));
    for (const save of [...saves.values()].flat()) typed.note(save.location, save.before, save.after);
    const writers = new Map<Doubt, Writer>();
    const settle = (save: Doubt, writer: Writer) => {
      writers.set(save, writer);
      if (writer === "command") typed.note(save.location, save.before, save.after, false);
    };
    await this.#ask(askWhether, sessionId, [...saves.values()].flat(), jobs, settle);
    const ofBoth = [...writers].flatMap(([save, writer]) => (writer === "both" ? save : []));
    const places = new Map(ofBoth.map((save) => [save, placesIn(save)]));
    await this.#ask(askWhether, sessionId, [...places.values()].flat(), jobs, settle);
    // Where these answers don't show both of them, nobody knows which answer holds.
    const toldApart = (save: Doubt) => {
      const parts = places.get(save) ?? [];
      const found = new Set(parts.map((part) => writers.get(part)));
      return found.size === 2 && found.has("user") && found.has("command") ? parts : [save];
    };
    for (const [doubt, saved] of saves) {
      if (doubt.isOfLines) continue;
      const own = saved.flatMap(toldApart);
      const all = own.flatMap((save) => writers.get(save) ?? []);
      if (all.length < own.length) continue;
      const isOf = (writer: Writer) => all.every((one) => one === writer);
      const left = isOf("user") ? doubt : withoutCommands(own, writers);
      if (isOf("command")) this.#settle(sessionId, doubt, false);
      else if (left) this.#settle(sessionId, { ...doubt, ...left }, true);
      else this.#leave(sessionId, doubt);
    }
  }

  async #ask(
    askWhether: AskWhether,
    sessionId: string,
    doubts: readonly Doubt[],
    jobs: readonly string[],
    settle: (doubt: Doubt, writer: Writer) => void,
  ): Promise<void> {
    const lines = new Map(doubts.map((doubt) => [doubt, linesOf(doubt, CHANGE_LETTERS / doubts.length)]));
    const asked = doubts.filter((doubt) => lines.get(doubt));
    if (asked.length === 0) return;
    const size = Math.ceil(asked.length / MOST_STATEMENTS);
    const parts = asked.flatMap((_, at) => (at % size === 0 ? [asked.slice(at, at + size)] : []));
    const perhapsOfJobs = parts.filter((part) => part.some(({ mayBeOfJob }) => mayBeOfJob));
    const calls = distinct(asked.map(({ call }) => call)).map((call) => shorten(wordsIn(call), CALL_LETTERS));
    const folder = this.#parts.records.folderOf(sessionId) ?? "";
    const nameOf = (doubt: Doubt) =>
      `${JSON.stringify(nameIn(folder, doubt))}${doubt.part ? ` (${doubt.part})` : ""}`;
    const namesOf = (part: readonly Doubt[]) => part.map(nameOf).join(" or ");
    const single = parts.filter((part) => part.length === 1);
    const programs = jobs.length > 0 ? "the commands, the background jobs" : "the commands";
    const answers = await askWhether(sessionId, {
      texts: {
        commands: calls.join("\n\n"),
        ...(jobs.length > 0 && { background_jobs: shorten(jobs.join("\n"), CALL_LETTERS) }),
        changed_meanwhile: asked.map((doubt) => `${nameOf(doubt)}:\n${lines.get(doubt)}`).join("\n\n"),
      },
      statements: [
        ...parts.map(
          (part) =>
            `Somebody has typed some of the changed lines of ${namesOf(part)} by hand meanwhile: neither ${programs} nor any program ` +
            "that they start would write these there.",
        ),
        ...perhapsOfJobs.map(
          (part) => `A background job has written changed lines of ${namesOf(part)}, and not the commands.`,
        ),
        ...single.map(
          (part) =>
            `The commands, or programs that they start, have written some of the changed lines of ${namesOf(part)}.`,
        ),
      ],
    });
    if (!answers) return;
    const ofJobs = new Set(perhapsOfJobs.filter((_, index) => answers[parts.length + index]));
    const ofCommands = new Set(
      single.filter((_, index) => answers[parts.length + perhapsOfJobs.length + index]),
    );
    const open: Doubt[] = [];
    for (const [index, part] of parts.entries()) {
      const isByHand = answers[index] === true;
      if (part.length > 1 && (isByHand || ofJobs.has(part))) open.push(...part);
      else if (isByHand || !ofJobs.has(part))
        for (const doubt of part)
          settle(doubt, !isByHand ? "command" : ofCommands.has(part) ? "both" : "user");
    }
    // Which of them it is, a question about fewer files tells.
    if (open.length > 0 && open.length <= Math.max(MOST_STATEMENTS, asked.length / 2))
      await this.#ask(askWhether, sessionId, open, jobs, settle);
  }

  /** Nobody can tell the user's lines there from the command's, so none of them goes unless the user means that very file. */
  #leave(sessionId: string, { location, turnId }: Doubt): void {
    const { records } = this.#parts;
    const change = records.ofTurn(sessionId, turnId).find((one) => one.location === location);
    if (!change || change.entry.userWork === "between") return;
    records.noteChange(sessionId);
    records.tell(sessionId, Object.assign(change, { entry: { ...change.entry, userWork: "unclear" } }));
  }

  #settle(sessionId: string, doubt: Doubt, isByHand: boolean): void {
    const { records, makers } = this.#parts;
    const { location, turnId, changedAt, former } = doubt;
    const change = records.ofTurn(sessionId, turnId).find((one) => one.location === location);
    const wasRenamed = former ? former.entry.movedFrom !== undefined : doubt.before !== null;
    // Then the turn's end has told that since, and a reject keeps the user's lines by themselves.
    const isRenamedSince = change?.entry.movedFrom !== undefined && !wasRenamed;
    if (isByHand) makers.noteByHand(location, changedAt);
    if (!change) return;
    // What the turn has done to the file since then, and before, is still its own.
    if (isByHand && !isRenamedSince) records.record(sessionId, ownPartOf(change, doubt), former ?? change);
    else if (change.entry.userWork !== "between") {
      const { userWork: _, ...entry } = change.entry;
      const userWork = isRenamedSince ? undefined : former?.entry.userWork;
      records.noteChange(sessionId);
      records.tell(sessionId, Object.assign(change, { entry: { ...entry, ...(userWork && { userWork }) } }));
    }
  }
}

function ownPartOf(change: Change, doubt: Doubt): ChangeFacts {
  const { location, changedAt: writtenAt, before: found, after = null, former } = doubt;
  const saved: EarlierFile & { readonly content: FileContent } = { content: after, writtenAt };
  const { userWork: _, ...facts } = factsOf(change);
  const own = former
    ? besideWork(former, saved, false)
    : { ...facts, original: saved, originalDigest: digestOf(after) };
  const original = own.original && "content" in own.original ? own.original : saved;
  const standing = contentIfReadable(location);
  // What the user has typed since then is no work of the turn's.
  const isAsLeft = digestOf(standing) === change.entry.digest;
  const present = isAsLeft ? standing : (textLeft(change.entry) ?? standing);
  const whole = { ...own, before: (own.accepted ?? original).content, after: present };
  // The user has written there since it was renamed.
  const isOnlyMoved = own.movedFrom !== undefined && digestOf(present) === own.originalDigest;
  return isOnlyMoved ? asOnlyMoved({ ...whole, after: found ?? present }) : whole;
}

/** Each time that the file was saved, as a doubt of its own. A program may also save what stands there already. */
function savesIn(doubt: Doubt): readonly Doubt[] {
  const { saved = [], before, after, changedAt } = doubt;
  const between = saved
    .filter(({ content }) => !after?.equals(content))
    .filter(({ content }, index, all) => !(index > 0 ? all[index - 1]?.content : before)?.equals(content));
  if (between.length === 0) return [doubt];
  const states = [...between.map((one) => ({ ...one, after: one.content })), { after, changedAt }];
  return states.map((state, index) => ({
    ...doubt,
    ...{ before: index > 0 ? states[index - 1]?.after : doubt.before, part: `save ${index + 1}` },
    ...{ after: state.after, changedAt: state.changedAt },
  }));
}

/** Each place that a save has changed, as a doubt of its own. None where it has changed only one, or very many. */
function placesIn(save: Doubt): readonly Doubt[] {
  const { before, after, part } = save;
  if (!before || !after) return [];
  // One character for each byte: whatever the encoding is, it stays.
  const [earlier = [], later = []] = [before, after].map((text) => text.toString("latin1").split("\n"));
  const places = replacementsIn(earlier, later) ?? [];
  if (places.length < 2 || places.length > MOST_STATEMENTS) return [];
  const withFirst = (count: number) =>
    Buffer.from((merge(earlier, places.slice(0, count), []) ?? []).join("\n"), "latin1");
  return places.map((_, index) => ({
    ...save,
    ...{ before: withFirst(index), after: withFirst(index + 1) },
    part: [...(part ? [part] : []), `place ${index + 1}`].join(", "),
  }));
}

/** What the file would hold without the commands, and when the user has last saved it. Null where the lines don't tell. */
function withoutCommands(
  saves: readonly Doubt[],
  writers: ReadonlyMap<Doubt, Writer>,
): Pick<Doubt, "after" | "changedAt"> | null {
  let own = saves[0]?.before;
  let changedAt = 0;
  for (const save of saves) {
    const { before, after } = save;
    const writer = writers.get(save);
    if (writer === "command") continue;
    if (writer !== "user" || !own || !before || !after) return null;
    own = mergeTexts(before, own, after);
    changedAt = save.changedAt;
  }
  return own && changedAt ? { after: own, changedAt } : null;
}

/** None for what is no text. What was only laid out anew, as by a formatter, comes last: it tells the least of who has written there. */
function linesOf({ location, before, after }: Doubt, mostLetters: number): string {
  if (before === undefined || !after) return "";
  const [earlier = "", later = ""] = [before, after].map((text) => lettersOf(text ? decodeText(text) : ""));
  const changed = compareContents(before, after).filter(({ type }) => type !== "ctx");
  const isLaidOut = ({ type, content }: DiffLine) =>
    (type === "add" ? earlier : later).includes(lettersOf(content));
  const lines = [...changed.filter((line) => !isLaidOut(line)), ...changed.filter(isLaidOut)]
    .slice(0, MOST_LINES)
    .map(({ type, content }) => `${type === "add" ? "+" : "-"} ${shorten(content, LINE_LETTERS)}`);
  // What opens something is the user's to tell.
  const shown = changeCandidates(lines.join("\n"), location, ({ value, isLikely }) =>
    isLikely ? "…" : value,
  );
  return cutWithMark(shown, mostLetters);
}
