import { existsSync, statSync } from "node:fs";
import { isInsideFolder, withoutPercentCodes } from "../../base/index.ts";
import { CONTINUATION_STARTS, withoutCode } from "../../engine-text/index.ts";
import { globMatch, placesTakenAway } from "../policy/index.ts";
import { continueTurn } from "./continuation.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { RunnerDonePayload } from "./types.ts";
import { isCleanEnd } from "./user-input-gate.ts";

const MAX_PATHS = 12;
const EXTENSIONS = "docx|xlsx|pptx|pdf|png|jpe?g|gif|webp|svg|mp3|wav|mp4|webm|html|csv|ics|zip";
const ROOT = "(?:/|[a-z]:\\\\)";
/** An absolute path, and whatever follows it in its line. */
const PATH_AND_MORE = new RegExp(`(?<=^|[\\s"'(>])(?=(${ROOT}[^\\n"'\`)<>|]*))`, "gi");
/** Up to the last such extension before a blank. */
const UNBROKEN = new RegExp(`^\\S*\\.(?:${EXTENSIONS})`, "i");
/** Up to the first one in the same part of a sentence. */
const WITH_BLANKS = new RegExp(`^(?:(?![,;:.!?]\\s).)*?\\.(?:${EXTENSIONS})(?![\\w-])`, "i");
/** Chinese goes on behind a name without a blank, up to the next one: "/a/报告.docx和摘要.pdf". */
const END_OF_NAME = new RegExp(`\\.(?:${EXTENSIONS})(?![\\w.-])`, "gi");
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
  const isPlace = (path: string) => existsSync(path) || wasTakenAway(path);
  const named = new Set(
    Array.from(said.matchAll(PATH_AND_MORE), ([, line = ""]) => pathBefore(line, isPlace)).filter(Boolean),
  );
  const isHere = (path: string) =>
    isOnThisComputer(path) ||
    (workspace !== null && isInsideFolder(workspace, withoutPercentCodes(path) ?? path));
  for (const path of [...named].filter(isHere).slice(0, MAX_PATHS)) {
    const decoded = withoutPercentCodes(path);
    if (decoded && existsSync(decoded)) continue;
    const names = [
      path,
      ...Array.from(path.matchAll(END_OF_NAME), (end) => path.slice(0, end.index) + end[0]),
    ];
    const found = names.find((name) => existsSync(name));
    const [, shortest = path] = names;
    if (!found && !wasTakenAway(shortest)) return { path: shortest, reason: "does not exist" };
    if (found && isEmptyFile(found)) return { path: found, reason: "is empty" };
  }
  return null;
}

/**
 * The path with which a line begins. A name may have blanks, so only the disk tells where it ends: in "/notes and sum.pdf" there are two if
 * the first one is there.
 */
function pathBefore(line: string, isPlace: (path: string) => boolean): string {
  const [unbroken] = UNBROKEN.exec(line) ?? [];
  if (unbroken) return unbroken;
  const [path = ""] = WITH_BLANKS.exec(line) ?? [];
  const name = path.search(/[^/\\]*$/);
  const blanks = Array.from(path.matchAll(/\s/g), ({ index }) => index).filter((at) => at >= name);
  return blanks.some((at) => isPlace(path.slice(0, at))) ? "" : path;
}

/** Whether a command of the turn has removed or moved what lay there. */
function isTakenAway({ turn, engine }: RunningTurn, path: string): boolean {
  const places = [...turn.endedCalls.values()].flatMap(({ input }) =>
    placesTakenAway(input, engine.cwd ?? ""),
  );
  return places.some((place) => globMatch(`${path}/`, `${place.replace(/\/$/, "")}/`));
}

function isOnThisComputer(path: string): boolean {
  const folder = path.replace(/[/\\][^/\\]*$/, "");
  return /[/\\]/.test(folder) && existsSync(withoutPercentCodes(folder) ?? folder);
}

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
  const missing = detectIncompleteDeliverable(
    payload.output,
    (path) => isTakenAway(run, path),
    run.engine.cwd,
  );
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
