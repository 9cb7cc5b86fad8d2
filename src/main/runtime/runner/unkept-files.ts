/* What a command may do where no version holds the user's files, and what one has cost. */

import path from "node:path";
import { NOBODY_AGREES_NOW } from "../../../shared/engine-plugins/index.ts";
import type { GrantScope } from "../../../shared/records/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { isFileWritingTool, writtenFiles, writtenPaths } from "../../../shared/turn/index.ts";
import { distinct, firstNames, listOf, textOf } from "../../../shared/values/index.ts";
import { isFolderOrInside } from "../../base/index.ts";
import {
  COMMAND_TOOLS,
  changesWorkspace,
  filesEndangeredBy,
  filesMovedBy,
  filesToProtect,
  type Judgement,
  placesAtRiskOutside,
  placesTakenAway,
  SHELL_TOOLS,
} from "../policy/index.ts";
import { giveSignsOfLife, type PermissionReply } from "../server/index.ts";
import { failureText, inBackground, log } from "./background.ts";
import type { FolderKeeper } from "./collaborators.ts";
import { tellOfPacked } from "./packed-files.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { PermissionSubject } from "./types.ts";

/** Counted from the turn's start. A workspace of many gigabytes may take longer. */
const KEEP_WAIT_MS = 20_000;
/** Another conversation may be saving the folder just now, and large files take seconds to be copied. */
const SHORTEST_WAIT_MS = 8000;
/** Each costs a command some time. Where more would have to be protected, it is as if nothing were kept. */
const MOST_PROTECTED = 100;
/** A command's result waits so long for what it has cost. A busy machine takes seconds, and what is late is told to nobody. */
const LOOK_WAIT_MS = 10_000;

export const NOBODY_AGREES =
  "No saved version holds all of the files here, so nothing would bring back what a command changes, and " +
  `${NOBODY_AGREES_NOW}. The tools that edit files still work, since what they replace is kept. Go on with them, and say ` +
  "what was left out and why.";
export const NOBODY_AGREES_TO_LARGE =
  "No saved version holds a file of this size, so nothing would bring back what this changes, and " +
  `${NOBODY_AGREES_NOW}. Leave the file as it is and write the result to a new one, and say what was left out and why.`;
export const USER_KEEPS_LARGE =
  "No saved version holds a file of this size, so nothing would bring back what this changes, and the user does not " +
  "want that. Leave the file as it is; the result can go to a new one.";
export const USER_DISAGREES =
  "No saved version holds all of the files here, so nothing would bring back what this changes, and the user does not " +
  "want that. The tools that edit files still work, since what they replace is kept.";
const NOTHING_KEPT =
  "[Tovix: no saved version holds all of the files here. The user knows and lets commands change them, but nothing " +
  "brings back what a command overwrites or deletes. Copy what you are not sure about first.]";

const isCommand = ({ toolName }: PermissionSubject) => SHELL_TOOLS.includes(toolName.toLowerCase());

/**
 * Waits until the workspace, as it was before the turn, is in a version, or cannot be. Earlier commands may have given large
 * files other names.
 */
export async function awaitVersion({ engine, turn }: RunningTurn, keeper: FolderKeeper): Promise<void> {
  if ((turn.mayLoseFiles && !turn.isKept) || !engine.cwd) return;
  const waitMs = Math.max(turn.turnStartedAt + KEEP_WAIT_MS - Date.now(), SHORTEST_WAIT_MS);
  const unkept = await withinTime(keeper.findUnkept(engine.cwd), waitMs, () => null);
  // Another conversation may be saving the folder just now.
  if (!unkept && turn.isKept) return;
  const places = placesToProtect(unkept?.files ?? []);
  turn.isKept = unkept !== null && places.length <= MOST_PROTECTED;
  const inWorkspace = (file: string) => path.resolve(engine.cwd ?? "", file);
  turn.largeFiles = unkept?.files.map(inWorkspace) ?? [];
  turn.heldLargeFiles = new Set([...(unkept?.held ?? [])].map(inWorkspace));
  turn.protectedPlaces = turn.isKept ? places.map(inWorkspace) : [];
}

/**
 * Copies what the call may write into, where seconds are enough for that. Then nobody needs to be asked about it, and whoever
 * has agreed to lose it can take it back all the same.
 */
export async function copyEndangered(
  run: RunningTurn,
  keeper: FolderKeeper,
  subject: PermissionSubject,
): Promise<void> {
  const { engine, turn } = run;
  const { cwd } = engine;
  const held = largeFilesChangedBy(run, subject).filter((file) => turn.heldLargeFiles.has(file));
  if (!cwd || held.length === 0) return;
  await keeper.copyHeld(
    cwd,
    held.map((file) => path.relative(cwd, file)),
  );
  await awaitVersion(run, keeper);
}

/** Many large files are mostly photos or films in few folders, which can be protected as a whole. */
function placesToProtect(files: readonly string[]): readonly string[] {
  const folders = distinct(files.map((file) => path.dirname(file)));
  return files.length > MOST_PROTECTED && !folders.includes(".") ? folders : files;
}

/** Those whose content a call says that it changes, or removes for good. */
export function largeFilesChangedBy({ engine, turn }: RunningTurn, subject: PermissionSubject): string[] {
  const cwd = engine.cwd ?? "";
  const { input, toolName } = subject;
  const changed = isCommand(subject)
    ? filesEndangeredBy(input, cwd, turn.largeFiles, turn.heldLargeFiles)
    : [];
  // A background job says what it makes, and would learn only at its end that it may not.
  const written = isFileWritingTool(toolName) ? writtenPaths(input) : listOf(input.outputFiles).map(textOf);
  const places = [...changed, ...written.map((file) => path.resolve(cwd, file))];
  return turn.largeFiles.filter((file) => places.includes(file));
}

/** No command changes what is there before the user has agreed. */
export function protectedPlaces(run: RunningTurn, subject: PermissionSubject): readonly string[] {
  const { turn, engine } = run;
  if (hasAgreed(run)) return [];
  const files = isCommand(subject)
    ? filesToProtect(subject.input, engine.cwd ?? "", turn.largeFiles, turn.heldLargeFiles)
    : turn.largeFiles;
  return turn.protectedPlaces.filter((place) => files.some((file) => isFolderOrInside(place, file)));
}

export const unversionedScope = ({ engine }: RunningTurn): GrantScope => ({
  kind: "unversioned",
  names: [engine.cwd ?? ""],
});

const hasAgreed = (run: RunningTurn) => run.turn.mayLoseFiles || run.grants.covers(unversionedScope(run));

/**
 * What is due before a call that would run unasked: the user is asked once in a turn. A command that does not say that
 * it changes files runs where it can only read them, so that nobody is asked for nothing. The writing tools need
 * neither: what they replace is kept with the turn. A file that a patch deletes may be no text, and is gone like one that
 * a command removes.
 */
export function careFor(
  run: RunningTurn,
  subject: PermissionSubject,
  { reach }: Pick<Judgement, "reach">,
): "none" | "only reads" | "asks" {
  if (hasAgreed(run)) return "none";
  if (largeFilesChangedBy(run, subject).length > 0) return "asks";
  if (run.turn.isKept !== false) return "none";
  if (!isCommand(subject))
    return writtenFiles(subject.input).some(({ kind }) => kind === "deleted") ? "asks" : "none";
  if (changesWorkspace(subject.input, run.engine.cwd ?? "")) return "asks";
  // Only programs of ours run free unasked.
  if (reach === "free") return "none";
  // A background job has no result beside which the model would learn what was missing.
  return reach === "confined" && subject.toolName.toLowerCase() === "bash" ? "only reads" : "asks";
}

/** Has the model told, beside a command's result, what the command has cost, and once that nothing brings it back. */
export async function toldAfter(
  run: RunningTurn,
  subject: PermissionSubject,
  { openFolders = [], reach }: Pick<PermissionReply, "openFolders" | "reach">,
): Promise<Pick<PermissionReply, "tellAfter">> {
  const { collaborators, engine, turn } = run;
  const { keeper } = collaborators;
  const { cwd } = engine;
  if (!keeper || !cwd) return {};
  if (!isCommand(subject)) {
    for (const { path: file, kind, movedTo } of writtenFiles(subject.input)) {
      const isRemoved = kind === "deleted" || movedTo !== undefined;
      turn.removedByPatches[isRemoved ? "add" : "delete"](path.resolve(cwd, file));
    }
    return {};
  }
  const { input } = subject;
  const { sessionId } = run;
  const packedSince = (since: number) =>
    tellOfPacked({ input, cwd, openFolders, since, sessionId }, ({ places, names }) => {
      const params = {
        places: firstNames(places.map((place) => path.basename(place))),
        names: firstNames(names),
      };
      const notice = { code: "PACKED_WITHOUT_PRIVATE", params, isBelowAnswer: true };
      run.ingest([{ type: "engine.notice", source: "opencode", payload: { notice } }]);
    });
  if (turn.isKept === false) {
    const since = Date.now();
    const isNews = !turn.knowsOfRisk && hasAgreed(run);
    if (isNews) turn.knowsOfRisk = true;
    return {
      tellAfter: async () => [isNews && NOTHING_KEPT, await packedSince(since)].filter(Boolean).join("\n"),
    };
  }
  // Only programs of ours run as "free".
  const isHeld = reach === "confined" || reach === "free";
  const atRisk = isHeld ? [] : placesAtRiskOutside(input, cwd);
  const places = [...filesMovedBy(input, cwd), ...placesTakenAway(input, cwd), ...openFolders, ...atRisk];
  const { callId: id = "", toolName } = subject;
  const { turnStartedAt, payload } = turn;
  const started = { id, input, startsJob: COMMAND_TOOLS.includes(toolName.toLowerCase()) };
  const command = {
    sessionId,
    turnId: payload.turnId ?? "",
    turnStartedAt,
    toldOfPush: [...turn.agreedToSend],
    ...started,
  };
  const holding = keeper.holdUnkept(cwd, distinct(places), command);
  // The command runs all the same.
  const end = await holding.catch((error) => {
    log.warn("what a command removes is not kept: %s", failureText(error));
    return async () => "";
  });
  const endSigns = giveSignsOfLife();
  const letGo = (isStopped: boolean) => {
    endSigns();
    return end({ isStopped });
  };
  const letGoStopped = () => letGo(true);
  turn.heldFiles.add(letGoStopped);
  // The user has stopped it while the command waited.
  if (!turn.open) inBackground(letGoStopped(), "held files were not let go");
  const since = Date.now();
  const look = () =>
    withinTime(
      keeper.describeLossSince(cwd, since, turn.removedByPatches, command.turnId),
      LOOK_WAIT_MS,
      () => "",
    );
  return {
    async tellAfter() {
      turn.heldFiles.delete(letGoStopped);
      return (await Promise.all([look(), letGo(false), packedSince(since)])).filter(Boolean).join("\n");
    },
  };
}
