/*
 * Whether somebody has typed what changed in a file while a command ran that does not speak of it. No system tells who has written a
 * file. What a program writes there, as into its own lists, the conversation's model knows.
 */
import { changeCandidates } from "../../shared/secret-values/index.ts";
import { withinTime } from "../../shared/time-limit/index.ts";
import { distinct, shorten } from "../../shared/values/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import { type ChangingCall, wordsIn } from "./changing-call.ts";
import { type Change, factsOf, nameIn } from "./file-change.ts";
import { digestOf, type EarlierFile, type FileContent } from "./file-content.ts";
import { contentIfReadable } from "./found-files.ts";
import { compareContents } from "./line-diff.ts";
import type { Makers } from "./makers.ts";
import { besideWork } from "./others-work.ts";
import type { RecordedChanges } from "./recorded-changes.ts";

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
  readonly after: FileContent | undefined;
  /** What the turn had done to the file by then. */
  readonly former?: Change;
  /** Where a background job of another turn may have written that as well. */
  readonly mayBeOfJob?: boolean;
}

interface Parts {
  readonly records: RecordedChanges;
  readonly makers: Makers;
  readonly askWhether: AskWhether | undefined;
}

/** Whoever needs the answer waits so long: the model mostly takes longer for its next step. */
const ANSWER_WAIT_MS = 2000;
const MOST_FILES = 10;
const MOST_LINES = 40;
const LINE_LETTERS = 200;
const CALL_LETTERS = 6000;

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
    const { records, askWhether } = this.#parts;
    const asked = doubts
      .map((doubt) => ({ ...doubt, lines: linesOf(doubt) }))
      .filter(({ lines }) => lines !== "")
      .slice(0, MOST_FILES);
    if (!askWhether || asked.length === 0) return;
    const calls = distinct(asked.map(({ call }) => call)).map((call) => shorten(wordsIn(call), CALL_LETTERS));
    const folder = records.folderOf(sessionId) ?? "";
    const nameOf = (doubt: Doubt) => JSON.stringify(nameIn(folder, doubt));
    const names = asked.map(nameOf);
    const perhapsOfJobs = asked.filter(({ mayBeOfJob }) => mayBeOfJob);
    const programs = jobs.length > 0 ? "the commands, the background jobs" : "the commands";
    const asking = askWhether(sessionId, {
      texts: {
        commands: calls.join("\n\n"),
        ...(jobs.length > 0 && { background_jobs: shorten(jobs.join("\n"), CALL_LETTERS) }),
        changed_meanwhile: asked.map(({ lines }, index) => `${names[index]}:\n${lines}`).join("\n\n"),
      },
      statements: [
        ...names.map(
          (name) =>
            `Somebody has typed some of the changed lines of ${name} by hand meanwhile: neither ${programs} nor any program that ` +
            "they start would write these there.",
        ),
        ...perhapsOfJobs.map(
          (doubt) => `A background job has written changed lines of ${nameOf(doubt)}, and not the commands.`,
        ),
      ],
    })
      .then((answers) => {
        if (!answers) return;
        const ofJobs = new Set<Doubt>(perhapsOfJobs.filter((_, index) => answers[asked.length + index]));
        for (const [index, doubt] of asked.entries())
          if (answers[index] || !ofJobs.has(doubt)) this.#settle(sessionId, doubt, answers[index] === true);
      })
      .catch((error) =>
        getLogger("file-changes").warn("whose a change is stays unclear: %s", errorMessage(error)),
      )
      .finally(() => this.#asking.delete(asking));
    this.#asking.add(asking);
  }

  #settle(sessionId: string, doubt: Doubt, isByHand: boolean): void {
    const { records, makers } = this.#parts;
    const { location, turnId, changedAt, former } = doubt;
    const change = records.ofTurn(sessionId, turnId).find((one) => one.location === location);
    if (isByHand) {
      makers.noteByHand(location, changedAt);
      // What the turn has done to the file since then, and before, is still its own.
      if (change) records.record(sessionId, ownPartOf(change, doubt), former ?? change);
    } else if (change && change.entry.userWork !== "between") {
      const { userWork: _, ...entry } = change.entry;
      const { userWork } = former?.entry ?? {};
      records.noteChange(sessionId);
      records.tell(sessionId, Object.assign(change, { entry: { ...entry, ...(userWork && { userWork }) } }));
    }
  }
}

function ownPartOf(change: Change, { location, changedAt: writtenAt, after = null, former }: Doubt) {
  const saved: EarlierFile & { readonly content: FileContent } = { content: after, writtenAt };
  const { userWork: _, ...facts } = factsOf(change);
  const own = former
    ? besideWork(former, saved, false)
    : { ...facts, original: saved, originalDigest: digestOf(after) };
  const original = own.original && "content" in own.original ? own.original : saved;
  return { ...own, before: (own.accepted ?? original).content, after: contentIfReadable(location) };
}

/** None for what is no text. */
function linesOf({ location, before, after }: Doubt): string {
  if (before === undefined || !after) return "";
  const changed = compareContents(before, after).flatMap(({ type, content }) =>
    type === "ctx" ? [] : `${type === "add" ? "+" : "-"} ${shorten(content, LINE_LETTERS)}`,
  );
  // What opens something is the user's to tell.
  return changeCandidates(changed.slice(0, MOST_LINES).join("\n"), location, ({ value, isLikely }) =>
    isLikely ? "…" : value,
  );
}
