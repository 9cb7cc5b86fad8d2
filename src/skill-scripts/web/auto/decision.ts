import { type LooseRecord, parseJson, parseJsonObject, plainText } from "../../../shared/values/index.ts";
import { mayOpenWhileLearning } from "../../../shared/web-systems/index.ts";
import {
  baseSetting,
  type Environment,
  errorText,
  jsonPost,
  send,
  setting,
  textAt,
} from "../../base/index.ts";
import type { Candidate } from "../in-page/controls.ts";
import type { ProposedAction } from "./guardrails.ts";
import type { PageObservation } from "./live-page.ts";
import type { TrajectoryStep } from "./procedure-card.ts";

const MODEL_LIMIT_MS = 60_000;
const HISTORY_STEPS = 6;
const EXCERPT_CHARS = 800;

const SYSTEM_LINES = [
  "You autonomously operate a web app to accomplish a task, one step at a time.",
  "Pick exactly ONE next action from the numbered ELEMENTS menu, or finish.",
  'Reply with ONLY a JSON object: {"index": <number>, "kind": "click" | "fill" | "select", "value": "<text for a fill or select>", "reason": "<short>"}.',
  'When the task is complete on the current page, reply {"done": true, "reason": "<short>"} instead.',
  "Never choose a password field. Prefer the element whose label most matches the task. Do not invent indices.",
];

export interface ModelAccess {
  readonly url: string;
  readonly key: string;
  readonly model: string;
}

export function modelAccessOf(env: Environment): ModelAccess | null {
  const base = baseSetting(env, "ANTHROPIC_BASE_URL", "TOVIX_MODEL_BASE_URL");
  const key = setting(env, "ANTHROPIC_AUTH_TOKEN", "ANTHROPIC_API_KEY");
  const model = setting(env, "TOVIX_MODEL", "ANTHROPIC_MODEL");
  return base && key && model ? { url: `${base}/chat/completions`, key, model } : null;
}

function decisionMenu(candidates: readonly Candidate[]): string {
  const line = ({ i, tag, type, name }: Candidate) =>
    `[${i}] <${tag}${type && `:${type}`}> ${name || "(no label)"}`;
  return candidates.map(line).join("\n");
}

export function buildMessages(instruction: string, seen: PageObservation, steps: readonly TrajectoryStep[]) {
  const history = steps.slice(-HISTORY_STEPS).map(({ action, feedback }, index) => {
    const error = feedback?.error ? ` → error: ${feedback.error}` : "";
    return `${index + 1}. ${action.type} "${action.label}"${error}`;
  });
  const sections = [
    `TASK: ${instruction}`,
    `URL: ${seen.url}`,
    `PAGE TITLE: ${seen.title}`,
    `RECENT STEPS:\n${history.join("\n") || "(none yet)"}`,
    `ELEMENTS:\n${decisionMenu(seen.candidates)}`,
    `VISIBLE TEXT (excerpt):\n${seen.text.slice(0, EXCERPT_CHARS)}`,
  ];
  return [
    { role: "system", content: SYSTEM_LINES.join("\n") },
    { role: "user", content: sections.join("\n\n") },
  ];
}

/** A failure names the address, since a gateway may not speak this form of request at all. */
export async function askModel(
  { url, key, model }: ModelAccess,
  messages: readonly object[],
): Promise<string> {
  const request = jsonPost(url, key, { model, messages, temperature: 0, max_tokens: 400 }, MODEL_LIMIT_MS);
  const answer = await send(request).catch((error) => {
    throw new Error(`${error.name === "TimeoutError" ? "model timeout" : errorText(error)} (at ${url})`);
  });
  const text = answer.body.toString();
  if (answer.status >= 400) throw new Error(`model ${answer.status}: ${text.slice(0, 300)} (at ${url})`);
  const reply = parseJson(text);
  return reply === undefined ? text : textAt(reply, "choices.*.message.content");
}

export function parseDecision(reply: string): LooseRecord | null {
  return parseJsonObject(reply);
}

/** Whatever is no fill and no selection is performed as a click, so it is judged by what that click does. */
function typeOf(kind: string, { tag, type, href, posts }: Candidate): string {
  const isField =
    tag === "textarea" || (tag === "input" && !["button", "submit", "reset", "image"].includes(type));
  const chosen = kind.toLowerCase() || (tag === "select" ? "select" : isField ? "fill" : "click");
  if (["fill", "select", "submit"].includes(chosen)) return chosen;
  return posts || !mayOpenWhileLearning({ url: href, isLink: true }) ? "submit" : "click";
}

/** Null when the decision names no element of the menu. */
export function decisionToAction(decision: LooseRecord, candidates: readonly Candidate[]) {
  const candidate = candidates.find(({ i }) => i === Number(decision.index ?? Number.NaN));
  if (!candidate) return null;
  const { name } = candidate;
  const value = decision.value === 0 ? "0" : plainText(decision.value);
  const action = { type: typeOf(plainText(decision.kind), candidate), label: name, target: name, value };
  return { action: action satisfies ProposedAction, candidate };
}
