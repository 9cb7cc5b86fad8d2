import { isFileWritingTool, writtenPaths } from "../../shared/turn/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import type { BeforeJobs } from "./before-jobs.ts";
import { type ChangingCall, callAt, lastChangeOf } from "./changing-call.ts";
import { type Change, factsOf, isOpen, nameIn } from "./file-change.ts";
import { digestOf, readFileAsItIs } from "./file-content.ts";
import type { VersionFiles } from "./found-files.ts";
import type { Makers } from "./makers.ts";
import { besideWork, type OthersWork } from "./others-work.ts";
import type { NamedFile, RecordedChanges } from "./recorded-changes.ts";
import type { TypedLines } from "./typed-lines.ts";
import { isNoWork } from "./work-places.ts";

const NO_TURN = "_orphan";
const log = getLogger("file-changes");

interface Parts {
  readonly records: RecordedChanges;
  readonly makers: Makers;
  readonly others: OthersWork;
  readonly beforeJobs: BeforeJobs;
  readonly versions: Pick<VersionFiles, "keepReplaced">;
  readonly typed: TypedLines;
}

/** What the writing tools do to the files that they name. */
export class ToolChanges {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** Before a tool runs. What was read first for a call stays: a repeated report may come after the writing. */
  captureBeforeSnapshot(sessionId: string, toolId: string, toolName: string, input: unknown): void {
    if (!isFileWritingTool(toolName)) return;
    const { running } = this.#parts.records.of(sessionId);
    const known = running.get(toolId) ?? [];
    const named = writtenPaths(input).flatMap((filePath) => {
      const location = this.#parts.records.locate(sessionId, filePath);
      if (!location || isNoWork(this.#parts.records.folderOf(sessionId), location)) return [];
      return known.find((file) => file.location === location) ?? readNamed(location);
    });
    if (named.length > 0) running.set(toolId, named);
  }

  /** When a call's card is answered: what the user has saved while it was open is not the call's work. */
  captureAgain(sessionId: string, toolId: string): void {
    const { running } = this.#parts.records.of(sessionId);
    const named = running.get(toolId);
    if (named)
      running.set(
        toolId,
        named.flatMap(({ location }) => readNamed(location)),
      );
  }

  /**
   * After a tool has run: records what it changed and shows it to the page. `calls` tell whether a file that differs from
   * how the turn left it was changed by a command in between, or by the user. A call that has failed may have changed
   * nothing: it is refused when the user has saved the file meanwhile, and what they saved stays when a next one succeeds.
   */
  emitDiffForTool(
    sessionId: string,
    toolId: string,
    turnId: string | null = null,
    {
      calls = [],
      hasFailed = false,
    }: { readonly calls?: readonly ChangingCall[]; readonly hasFailed?: boolean } = {},
  ): void {
    const { running } = Object.assign(this.#parts.records.of(sessionId), { calls });
    const named = running.get(toolId) ?? [];
    running.delete(toolId);
    for (const { location, readAt, changedAt, ...before } of named) {
      this.#parts.records.foldersOf(sessionId, turnId || NO_TURN).noteWork(readAt);
      try {
        const { content: after } = readFileAsItIs(location);
        const digest = digestOf(before.content);
        if (digestOf(after) === digest) continue;
        this.#parts.typed.noteTool(location, before.content ?? null, after);
        if (!hasFailed) this.#handOn(sessionId, location, digest);
        const earlier = this.#parts.records
          .ofTurn(sessionId, turnId || NO_TURN)
          .find((change) => change.location === location);
        const folder = this.#parts.records.folderOf(sessionId);
        if (folder && before.content && digest !== earlier?.entry.digest)
          void this.#parts.versions.keepReplaced(folder, nameIn(folder, { location }), before.content);
        const isOthers =
          earlier?.rewritten ||
          (digest !== earlier?.entry.digest &&
            (!callAt(changedAt, { calls }, location) ||
              this.#parts.makers.isByHand(location, changedAt) ||
              this.#parts.others.haveLeft(sessionId, location, { digest, since: earlier?.changedAt })));
        const isJudged = earlier && !isOpen(earlier) && !isBack(earlier, digest);
        const facts = !earlier
          ? { location, original: before, originalDigest: digest, accepted: undefined }
          : isOthers
            ? besideWork(earlier, before, isJudged === true)
            : { ...factsOf(earlier), ...(isJudged && { accepted: before }) };
        const original = facts.original && "content" in facts.original ? facts.original : before;
        const change = this.#parts.records.record(sessionId, {
          ...(hasFailed && { userWork: "perhaps" }),
          ...facts,
          // The lines are those that a reject takes back, not only the last ones that were written.
          ...{ turnId: turnId || NO_TURN, toolId, before: (facts.accepted ?? original).content, after },
        });
        if (!hasFailed) this.#parts.makers.note(location, turnId || NO_TURN);
        if (hasFailed) change.rewritten = { ...before, content: after };
        if (folder) this.#parts.others.keepFor(folder, turnId);
        if (folder) void this.#parts.beforeJobs.follow(folder, location, changedAt);
      } catch (error) {
        log.warn("the change of %s is not recorded: %s", location, errorMessage(error));
      }
    }
  }

  /** Calls of one step are read together and run one after the other: those that wait begin with what this one has left. */
  #handOn(sessionId: string, location: string, digest: Change["originalDigest"]): void {
    const { running } = this.#parts.records.of(sessionId);
    const isWaiting = (file: NamedFile) => file.location === location && digestOf(file.content) === digest;
    for (const [toolId, named] of running)
      running.set(
        toolId,
        named.flatMap((file) => (isWaiting(file) ? readNamed(location) : file)),
      );
  }
}

/** It had been put aside at the last look, as by a stash, and stands again as it was left. */
const isBack = ({ isAccepted, lastLook, entry }: Change, digest: Change["originalDigest"]): boolean =>
  !isAccepted && lastLook?.standing === "away" && entry.digest === digest;

function readNamed(location: string): NamedFile[] {
  try {
    const changedAt = lastChangeOf(location);
    return [{ location, readAt: Date.now(), changedAt, ...readFileAsItIs(location) }];
  } catch (error) {
    log.warn("%s is not followed, it could not be read: %s", location, errorMessage(error));
    return [];
  }
}
