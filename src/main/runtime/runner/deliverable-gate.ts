import { existsSync, statSync } from "node:fs";
import { isInsideFolder, withoutPercentCodes } from "../../base/index.ts";
import { CONTINUATION_STARTS, withoutCode } from "../../engine-text/index.ts";
import { globMatch, placesTakenAway } from "../policy/index.ts";
import { continueTurn } from "./continuation.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { RunnerDonePayload } from "./types.ts";
import { isCleanEnd } from "./user-input-gate.ts";

const MAX_PATHS = 12;
/** No file system takes a longer one. */
const LONGEST_NAME = 255;
const EXTENSIONS = "docx|xlsx|pptx|pdf|png|jpe?g|gif|webp|svg|mp3|wav|mp4|webm|html|csv|ics|zip";
const ROOT = "(?:/|[a-z]:\\\\)";
/** An absolute path and what follows it in its line, up to the next one. No path is longer. */
const PATH_AND_MORE = new RegExp(`(?<=^|[\\s"'(>])${ROOT}(?:(?![\\s"'(>]${ROOT})[^\\n]){0,1000}`, "gi");
/** Up to the first such extension in the same part of a sentence. */
const DELIVERABLE = new RegExp(
  `^(?:(?![,;:.!?]\\s)[^"'\`)<>|，。；：！？])*?\\.(?:${EXTENSIONS})(?![\\w-])(?:\\.\\w+)*`,
  "i",
);
/** Where a name may end. Chinese goes on behind one without a blank, and a folder's may have a slash at its end. */
const ENDS = /(?<=[^/\\])(?![.-]*\w)|(?=[^\p{L}\p{N}._-])/gu;
/** Between these marks a path alone is a name, and anything more is code. */
const MARKED_PATH = new RegExp(`(?<!\`)\`(${ROOT}[^\`\\n]*\\.(?:${EXTENSIONS}))\`(?!\`)`, "gi");

export interface MissingDeliverable {
  /** As the answer writes it. */
  readonly path: string;
  readonly reason: "does not exist" | "is empty";
}

/**
 * The first file that an answer names as delivered and that isn't there. A path out of the workspace whose folder this computer
 * does not have is one of a web site, or of another computer, and one that was taken away is named for that.
 */
export function detectIncompleteDeliverable(
  answer: string | undefined,
  wasTakenAway: (path: string) => boolean = () => false,
  workspace: string | null = null,
): MissingDeliverable | null {
  const said = withoutCode((answer ?? "").replace(MARKED_PATH, " $1 "));
  const isHere = (path: string) =>
    isThere(folderOf(path)) ||
    (workspace !== null && isInsideFolder(workspace, withoutPercentCodes(path) ?? path));
  const lines = new Map(
    Array.from(said.matchAll(PATH_AND_MORE), ([line]) => [DELIVERABLE.exec(line)?.[0] ?? "", line]),
  );
  const named = [...lines].filter(([path]) => folderOf(path) && isHere(path));
  for (const [path, line] of named.slice(0, MAX_PATHS)) {
    if (isEmptyFile(path)) return { path, reason: "is empty" };
    const places = placesIn(line);
    if (!places.some(isThere) && !places.some(wasTakenAway)) return { path, reason: "does not exist" };
  }
  return null;
}

/** All that the path at the start of a line may be. A name may have blanks and any extension, so only the disk tells where it ends. */
function placesIn(line: string): string[] {
  const slashes = Array.from(line.matchAll(/[/\\]/g), ({ index }) => index);
  const folder = slashes.findLast((at) => isThere(line.slice(0, at))) ?? 0;
  return Array.from(line.matchAll(ENDS), ({ index }) => index)
    .filter((end) => end > folder && end <= folder + 1 + LONGEST_NAME)
    .map((end) => line.slice(0, end));
}

/** Tells whether a command of the turn has removed or moved what lay at a path. */
function whatWasTakenAway({ turn, engine }: RunningTurn): (path: string) => boolean {
  let places: string[] | undefined;
  return (path) => {
    places ??= [...turn.endedCalls.values()].flatMap(({ input }) => placesTakenAway(input, engine.cwd ?? ""));
    return places.some((place) => globMatch(`${path}/`, `${place.replace(/\/$/, "")}/`));
  };
}

const folderOf = (path: string): string => /^.*(?=[/\\])/.exec(path)?.[0] ?? "";

const isThere = (path: string): boolean => existsSync(path) || existsSync(withoutPercentCodes(path) ?? "");

function isEmptyFile(path: string): boolean {
  try {
    return statSync(path).size === 0;
  } catch {
    return false;
  }
}

/** Asks once in a turn for a file that the answer names but that is missing. */
export function deliverableGate(run: RunningTurn, payload: RunnerDonePayload): boolean {
  const { turn } = run;
  if (!isCleanEnd(payload) || turn.gatedThisTurn || !run.engine.view) return false;
  if (process.env.TOVIX_DISABLE_COMPLETION_GATE === "1") return false;
  const missing = detectIncompleteDeliverable(payload.output, whatWasTakenAway(run), run.engine.cwd);
  if (!missing) return false;
  turn.gatedThisTurn = true;
  continueTurn(
    run,
    `${CONTINUATION_STARTS.deliverable} "${missing.path}" but it ${missing.reason}. Actually produce a valid file at that path (or correct your statement if no file was meant), then confirm. Do not claim done until it is real.`,
    "completion gate follow-up failed: %s",
    () => run.settle(payload),
  );
  return true;
}
