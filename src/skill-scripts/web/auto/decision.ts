/*
 * Builds the question that a model gets at each step and turns its reply into an action for the
 * guardrails to judge. buildQuestion lists the page's elements by number beside the task, the
 * history and the visible text; parseDecision reads the JSON of the reply, and decisionToAction
 * looks the chosen number up again. The same candidates must therefore serve for the question and
 * for the reply. Nothing is kept between calls.
 */
import { type LooseRecord, parseJsonObject, plainText } from "../../../shared/values/index.ts";
import { actsOnRecord, mayOpenWhileLearning } from "../../../shared/web-systems/index.ts";
import type { Candidate } from "../in-page/controls.ts";
import type { ProposedAction } from "./guardrails.ts";
import type { PageObservation } from "./live-page.ts";
import type { TrajectoryStep } from "./procedure-card.ts";
import { isTaken, type Sending } from "./traffic.ts";

const HISTORY_STEPS = 6;

/**
 * The member names asked for here are a contract with the code: decisionToAction reads index,
 * kind, value and changes under just these names.
 */
const SYSTEM_LINES = [
  "You autonomously operate a web app to accomplish a task, one step at a time.",
  "Pick exactly ONE next action from the numbered ELEMENTS menu, or finish.",
  'Reply with ONLY a JSON object: {"index": <number>, "kind": "click" | "fill" | "select", "value": "<text for a fill or select>", "changes": <true or false>, "reason": "<short>"}.',
  '"changes" is true when a click may change anything in the system, as deleting, sending, approving and saving do, in whatever language the page has it; false when it only shows, searches, sorts or opens something.',
  "Elements of one name differ by their lines: compare what each line says and holds with the task, and never guess between them.",
  'A button that has sent something sends it once more when it is pressed again. Only when the task wants that, add "again": true.',
  'When the task is complete on the current page, reply {"done": true, "reason": "<short>", "proof": "<the words of the page or of the system\'s answer that say that it was saved, else empty>"} instead, or with "done": false when nothing on the page leads on, or the system has refused.',
  "Never choose a password field. Prefer the element whose label most matches the task. Do not invent indices.",
];

/**
 * An input 3 of type text, named Title and holding Q1, becomes: [3] <input:text> Title = "Q1". An
 * empty field shows = "", while null, for an element that holds nothing, shows no value at all.
 */
function decisionMenu(candidates: readonly Candidate[]): string {
  const entryOf = ({ i, tag, type, name, holds, line }: Candidate) =>
    `[${i}] <${tag}${type && `:${type}`}> ${name || "(no label)"}${holds === null ? "" : ` = "${holds}"`}${line && line !== name ? ` (in the line "${line}")` : ""}`;
  return candidates.map(entryOf).join("\n");
}

/**
 * The doubt is spelled out when a sending was neither taken nor refused, so that the model does
 * not read silence as a failure and send it twice.
 */
function sendingText(sending: Sending): string {
  const { request, status, answer, isRefused } = sending;
  const answered = status ? `the system answered ${status} ${answer}` : "no answer has come";
  const doubt = isTaken(sending) || isRefused ? "" : " (it may have been stored all the same)";
  return ` → sent ${request}: ${answered}${doubt}`;
}

/** The last steps, and each that has sent something. */
function historyOf(steps: readonly TrajectoryStep[]): string[] {
  return steps.flatMap(({ action, feedback = {} }, index) => {
    const { error, success, news, sent = [] } = feedback;
    // The last step has the age 1. Of ten steps the first four are older than six and stay only if
    // they sent something. The rest keep their own numbers, so the list may begin with 5.
    const age = steps.length - index;
    if (age > HISTORY_STEPS && sent.length === 0) return [];
    return [
      `${index + 1}. ${action.type} "${action.label}"`,
      error && ` → error: ${error}`,
      success && ` → the page says: ${success}`,
      ...sent.map(sendingText),
      // Older news of a step that only looked around say nothing of the page any more.
      news && (age === 1 || action.risk !== "read") && ` → new on the page: ${news}`,
    ]
      .filter(Boolean)
      .join("");
  });
}

export function buildQuestion(instruction: string, seen: PageObservation, steps: readonly TrajectoryStep[]) {
  const sections = [
    `TASK: ${instruction}`,
    `URL: ${seen.url}`,
    `PAGE TITLE: ${seen.title}`,
    `RECENT STEPS:\n${historyOf(steps).join("\n") || "(none yet)"}`,
    `ELEMENTS:\n${decisionMenu(seen.candidates)}`,
    `VISIBLE TEXT (excerpt):\n${seen.text}`,
  ];
  return { system: SYSTEM_LINES.join("\n"), user: sections.join("\n\n") };
}

export function parseDecision(reply: string): LooseRecord | null {
  return parseJsonObject(reply);
}

/** Whether learning has opened such a page, so that the address only shows something. */
export type IsShown = (url: string) => boolean;

/** Whatever is no fill and no selection is performed as a click, so it is judged by what that click does. */
function typeOf(
  kind: string,
  { tag, type, href, posts }: Candidate,
  isShown: IsShown,
  isSaidToChange: boolean,
): string {
  // The tag and type matter only when the model left the kind out.
  const isField =
    tag === "textarea" || (tag === "input" && !["button", "submit", "reset", "image"].includes(type));
  const chosen = kind.toLowerCase() || (tag === "select" ? "select" : isField ? "fill" : "click");
  if (["fill", "select", "submit"].includes(chosen)) return chosen;
  // A page that learning has opened is spared the check of its address, but not the two other
  // signs in the return below.
  const ordersSomething =
    !isShown(href) &&
    (!mayOpenWhileLearning({ url: href, isLink: true }) || (href !== "" && actsOnRecord(href)));
  // The difference decides the risk: the guardrails never rate a "submit" as a read, while a
  // "click" may pass as one in read-only mode.
  return posts || ordersSomething || isSaidToChange ? "submit" : "click";
}

/** Null when the decision names no element of the menu. */
export function decisionToAction(
  decision: LooseRecord,
  candidates: readonly Candidate[],
  isShown: IsShown = () => false,
) {
  // The index may come as a text, so "2" finds element 2. A missing or null one becomes NaN, which
  // equals no number.
  const candidate = candidates.find(({ i }) => i === Number(decision.index ?? Number.NaN));
  if (!candidate) return null;
  const { name, href, isNavigation } = candidate;
  // The number 0 is a value that can be typed, so it is made a text before plainText sees it.
  const value = decision.value === 0 ? "0" : plainText(decision.value);
  // No list of words knows every language. What writes all the same, the browser keeps back in the modes that only read.
  const { changes } = decision;
  // An address with no fragment, or with a route such as #/orders, opens a page; one that ends in
  // #top does not. This only spares a click with an unclear label from counting as a write: a
  // mutating or destructive word still outweighs it.
  const opensPage = isNavigation || changes === false || /^https?:[^#]*(?:#!?\/.*)?$/.test(href);
  // Only a real true or false counts. A missing "changes" neither marks the click as a submit nor
  // vouches for it.
  const type = typeOf(plainText(decision.kind), candidate, isShown, changes === true);
  const action = { type, label: name, target: name, value, opensPage };
  return { action: action satisfies ProposedAction, candidate };
}
