/*
 * Turns a loose declaration into a frozen `PublicHook`, or throws. The defaults build on each
 * other, so their order matters: `mode` decides the default of `authority`, and `authority`
 * decides which failure policies are possible. The config is taken in its redacted form, provided
 * that redaction left the parts that get executed alone.
 */
import { redactHookValue } from "../../shared/engine-plugins/index.ts";
import { fieldsOf, type LooseRecord, listOf } from "../../shared/values/index.ts";
import { CodedError } from "../store/index.ts";

const EVENTS = [
  "session.start",
  "session.end",
  "turn.admitted",
  "turn.before_dispatch",
  "turn.completed",
  "turn.failed",
  "tool.before",
  "tool.after",
  "tool.failed",
  "agent.spawned",
  "agent.started",
  "agent.waiting",
  "agent.completed",
  "checkpoint.before",
  "checkpoint.after",
  "checkpoint.restore",
  "compaction.before",
  "compaction.after",
  "worktree.create",
  "worktree.remove",
] as const;
export type HookEvent = (typeof EVENTS)[number];

const TYPES = ["command", "http", "prompt", "agent", "mcp"] as const;
export type HookType = (typeof TYPES)[number];

export type PublicHook = {
  readonly id: string;
  readonly event: HookEvent;
  readonly type: HookType;
  /** Only for the audit. */
  readonly mode: "security" | "observe";
  /** Only "security" can deny. */
  readonly authority: "security" | "observe";
  /** With "closed" a failure of the hook denies. */
  readonly failurePolicy: "open" | "closed";
  /** The members of the payload that the hook gets; all when there are none. */
  readonly inputSchema: { readonly fields: readonly string[] };
  /** Without it the reply neither denies nor adds context. */
  readonly canMutate: boolean;
  readonly timeoutMs: number;
  readonly config: Readonly<LooseRecord>;
};

const MAX_INPUT_FIELDS = 64;
const DEFAULT_TIMEOUT_MS = 10_000;
const MAX_TIMEOUT_MS = 300_000;

/** Throws a coded error for the first thing that is wrong. A hook in this form comes out as it went in. */
export function normalizeHook(declaration: Readonly<LooseRecord>): PublicHook {
  // An empty or overlong name fails as a field. Only a well-formed name that is not in the list
  // gets the event or type code.
  const eventName = fieldText("event", declaration.event, 80);
  const typeName = fieldText("type", declaration.type, 40);
  const event = hookEventOf(eventName);
  const type = TYPES.find((known) => known === typeName);
  if (!type) throw new CodedError("PUBLIC_HOOK_TYPE_INVALID", typeName);
  const mode = declaration.mode === "security" ? "security" : "observe";
  // Authority can be raised above the mode but not lowered below it: "security" with an authority
  // of "observe" still gives "security".
  const authority = declaration.authority === "security" ? "security" : mode;
  const failurePolicy = failurePolicyOf(declaration.failurePolicy, authority);
  const inputSchema = Object.freeze({ fields: inputFieldsOf(declaration.inputSchema) });
  const timeoutMs = timeoutOf(declaration.timeoutMs);
  return Object.freeze({
    id: fieldText("id", declaration.id, 256),
    event,
    type,
    mode,
    authority,
    failurePolicy,
    inputSchema,
    canMutate: declaration.canMutate === true,
    timeoutMs,
    config: configOf(fieldsOf(declaration.config)),
  });
}

export function hookEventOf(name: string): HookEvent {
  const event = EVENTS.find((known) => known === name);
  if (!event) throw new CodedError("PUBLIC_HOOK_EVENT_INVALID", name);
  return event;
}

function fieldText(field: string, value: unknown, limit: number): string {
  // Falsy values such as 0 or null count as missing. Trimming comes before the checks, so a
  // newline at the end passes and one in the middle throws.
  const text = String(value || "").trim();
  const isControl = (letter: string) => letter < " " || letter === "\u007f";
  if (!text || text.length > limit || [...text].some(isControl))
    throw new CodedError("PUBLIC_HOOK_FIELD_INVALID", field);
  return text;
}

function failurePolicyOf(given: unknown, authority: PublicHook["authority"]): PublicHook["failurePolicy"] {
  // A security hook can't fail open: without a policy it gets "closed", and an explicit "open"
  // throws. An observer gets "open" but may choose "closed".
  const policy = given || (authority === "security" ? "closed" : "open");
  if (policy === "closed" || (policy === "open" && authority !== "security")) return policy;
  throw new CodedError("PUBLIC_HOOK_FAILURE_POLICY_INVALID");
}

function inputFieldsOf(schema: unknown): readonly string[] {
  const names = listOf(fieldsOf(schema).fields).map((name) => fieldText("inputSchema.fields", name, 120));
  // Duplicates go before the cut, so the limit counts distinct names, and those beyond 64 are
  // dropped silently. Every name has been checked by then, so a bad one throws even if it would
  // have been dropped.
  return Object.freeze([...new Set(names)].slice(0, MAX_INPUT_FIELDS));
}

function timeoutOf(given: unknown): number {
  // Only null and undefined get the default, so an explicit 0 throws. Fractions are rounded down:
  // 1500.9 becomes 1500, and 0.5 becomes 0 and throws. NaN fails both comparisons and throws too.
  const timeoutMs = Math.floor(Number(given ?? DEFAULT_TIMEOUT_MS));
  if (timeoutMs >= 1 && timeoutMs <= MAX_TIMEOUT_MS) return timeoutMs;
  throw new CodedError("PUBLIC_HOOK_TIMEOUT_INVALID");
}

function configOf(given: LooseRecord): Readonly<LooseRecord> {
  const config = redactHookValue(given);
  // What is left of a command or an address that was cut is another one.
  const isChanged = (name: string) => JSON.stringify(config[name]) !== JSON.stringify(given[name]);
  if (["command", "url"].some(isChanged)) throw new CodedError("PUBLIC_HOOK_FIELD_INVALID", "config");
  return Object.freeze(config);
}
