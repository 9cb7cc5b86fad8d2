import { isUrl } from "../../../shared/addresses/index.ts";
import {
  holdsDestructiveWord,
  holdsMutatingWord,
  isHostAllowed,
  labelSaysItReads,
} from "../../../shared/web-systems/index.ts";

const FIELD_TYPES = ["fill", "type", "select", "check", "uncheck", "upload"];
const READ_TYPES = ["click", "navigate", "goto", "wait", "extract", "read", "scroll", "done"];
const CRITERION_CHARS = { least: 4, most: 16 };
const DEFAULT_MAX_STEPS = 40;
const MAX_NO_PROGRESS = 4;
/** A menu that is opened and closed in turn leads nowhere either. */
const MAX_SEEN_BEFORE = 8;

export interface ProposedAction {
  readonly type: string;
  readonly id?: string;
  readonly label?: string;
  readonly target?: string;
  readonly value?: string;
  readonly url?: string;
  /** A click on it leads to another page or another part of this one, or changes nothing by the model's word. */
  readonly opensPage?: boolean;
}

export interface Guardrails {
  /** "dry-run" and "authorized" allow writes. Any other text is "read-only". */
  readonly mode: string;
  readonly allowedDomains: readonly string[];
  /** Ids or labels of the destructive actions that the user has confirmed. */
  readonly confirmed: ReadonlySet<string>;
}

export interface ActionVerdict {
  readonly ok: boolean;
  readonly risk: "read" | "write" | "destructive";
  readonly reason:
    | "read"
    | "authorized"
    | "off-allowlist-navigation"
    | "write-blocked-in-read-only"
    | "submit-blocked-in-dry-run"
    | "destructive-needs-confirmation";
  readonly needsConfirmation: boolean;
}

/** A button that does not say that it reads may do anything. */
function classifyRisk(action: ProposedAction): ActionVerdict["risk"] {
  const { type, label = "", target = "", value, opensPage = false } = action;
  const text = [label, target, value].join(" ");
  if (holdsDestructiveWord(text)) return "destructive";
  if (
    type.toLowerCase() === "click" &&
    (holdsMutatingWord(text) || !(opensPage || labelSaysItReads(label || target)))
  )
    return "write";
  return READ_TYPES.includes(type.toLowerCase()) ? "read" : "write";
}

/** Unlike the allow-list of a playbook, this one tells ports apart. */
export function domainAllowed(url: string, allowedDomains: readonly string[]): boolean {
  const domains = allowedDomains.map((domain) => domain.toLowerCase().replace(/^\*\.?/, ""));
  return isUrl(url) && isHostAllowed(new URL(url).host, domains);
}

export function validateAction(
  action: ProposedAction,
  { mode, allowedDomains, confirmed }: Guardrails,
): ActionVerdict {
  const type = action.type.toLowerCase();
  const risk = classifyRisk(action);
  const verdict = (ok: boolean, reason: ActionVerdict["reason"]) => ({
    ok,
    risk,
    reason,
    needsConfirmation: reason === "destructive-needs-confirmation",
  });
  const url = ["navigate", "goto"].includes(type) && (action.url || action.target);
  if (url && !domainAllowed(url, allowedDomains)) return verdict(false, "off-allowlist-navigation");
  if (risk === "read") return verdict(true, "read");
  if (mode !== "dry-run" && mode !== "authorized") return verdict(false, "write-blocked-in-read-only");
  if (mode === "dry-run" && !FIELD_TYPES.includes(type)) return verdict(false, "submit-blocked-in-dry-run");
  if (risk === "destructive" && !confirmed.has(action.id || action.label || ""))
    return verdict(false, "destructive-needs-confirmation");
  return verdict(true, "authorized");
}

/** Whatever the page shows counts, the query does not, nor does a fragment unless it is a route. */
export function progressSignature({
  url,
  title,
  held,
}: {
  url: string;
  title: string;
  held: string;
}): string {
  const shown = `|${title.trim()}|${held}`;
  if (!isUrl(url)) return shown;
  const { host, pathname, hash } = new URL(url);
  return `${host}${pathname}${/^#!?\/[^?]*/.exec(hash)?.[0] ?? ""}${shown}`;
}

/** Why the run must end, else the empty text. */
export function shouldStop(steps: number, maxSteps: number, sigHistory: readonly string[]) {
  if (steps >= (maxSteps || DEFAULT_MAX_STEPS)) return "step-cap";
  const last = sigHistory.slice(-MAX_NO_PROGRESS);
  const lastNew = sigHistory.findLastIndex((signature, at) => sigHistory.indexOf(signature) === at);
  const isStuck = last.length === MAX_NO_PROGRESS && new Set(last).size === 1;
  return isStuck || sigHistory.length - 1 - lastNew >= MAX_SEEN_BEFORE ? "no-progress" : "";
}

/** Only guarantees an end: whether the task is done is the model's to judge. */
export function isComplete(
  { title, text }: { title: string; text: string },
  criteria: readonly string[],
): boolean {
  const shown = `${title} ${text}`.toLowerCase();
  return criteria
    .map((criterion) => criterion.toLowerCase().slice(0, CRITERION_CHARS.most))
    .some((criterion) => criterion.length >= CRITERION_CHARS.least && shown.includes(criterion));
}
