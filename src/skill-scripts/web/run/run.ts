import { appendFile } from "node:fs/promises";
import { isUrl } from "../../../shared/addresses/index.ts";
import type { AuthRecipe, StorageState } from "../../../shared/web-systems/index.ts";
import { errorText, type Terminal } from "../../base/index.ts";
import { firstUnbound } from "./plan/bindings.ts";
import { isWrite, type PlanOperation, pauseOf } from "./plan/operation.ts";
import type { ValidatedPlan } from "./plan/validate.ts";

type Phase = "primary" | "fallback" | "rollback";

type FailureCode =
  | `API_${401 | 403 | 404 | "STATUS_MISMATCH" | "DOMAIN_BLOCKED"}`
  | "CERTIFICATE_NOT_TRUSTED"
  | "LOCATOR_NOT_FOUND"
  | "ASSERT_TEXT_FAILED";

export class OperationError extends Error {
  readonly code: FailureCode;

  constructor(code: FailureCode, message: string) {
    super(message);
    this.code = code;
  }
}

export interface Failure {
  readonly code: FailureCode | "";
  readonly message: string;
  readonly operation: PlanOperation;
  readonly index: number;
}

export interface RunOptions {
  readonly terminal: Terminal;
  /** The run's own copy: it takes the cookies that answers set, and is never written back. */
  readonly session: StorageState;
  readonly recipe: AuthRecipe;
  readonly headful: boolean;
  /** Empty for none. */
  readonly auditLog: string;
}

export interface ApiResponse {
  readonly label: string;
  readonly contractId: string;
  readonly method: string;
  readonly url: string;
  readonly status: number;
  readonly ok: boolean;
  readonly body: unknown;
  /** What the page has limited the list to, though nobody asked for it. */
  readonly limits?: string;
  /** That the list has more pages than this one. */
  readonly goesOn?: string;
  /** That the answer to a form leaves open whether it was taken, with what it says. */
  readonly unconfirmed?: string;
}

/** One run of a plan, over HTTP or in a browser. */
export interface Run extends RunOptions {
  readonly plan: ValidatedPlan;
  /** Goes into events and audit entries. Only HTTP runs name theirs. */
  readonly via: { readonly transport?: "http" };
  readonly sinks: {
    readonly events: object[];
    readonly extracted: object[];
    readonly apiResponses: ApiResponse[];
    readonly network: object[];
  };
  /** `begun` counts a write from just before it is sent, and gives it back only when it surely had no effect. */
  readonly writes: { begun: number; completed: number };
}

export function startRun(plan: ValidatedPlan, options: RunOptions, via: Run["via"]): Run {
  const sinks = { events: [], extracted: [], apiResponses: [], network: [] };
  return { ...options, plan, via, sinks, writes: { begun: 0, completed: 0 } };
}

/** One append of a whole line, since runs share the file. A log that cannot be written never changes a run. */
export async function appendAudit({ auditLog, terminal }: RunOptions, entry: object): Promise<void> {
  if (!auditLog) return;
  const line = JSON.stringify({ ts: new Date(terminal.now()).toISOString(), ...entry });
  await appendFile(auditLog, `${line}\n`).catch(() => undefined);
}

export function redactUrl(text: string): string {
  if (!isUrl(text)) return text;
  const url = new URL(text);
  for (const name of new Set(url.searchParams.keys())) url.searchParams.set(name, "<redacted>");
  return url.href;
}

export function targetDescriptor(operation: PlanOperation): string {
  const { selector, role, name, url, path, urlContains, urlPattern } = operation;
  if (selector) return `selector:${selector}`;
  if (role) return name ? `role:${role}/${name}` : `role:${role}`;
  const field = (["label", "placeholder", "testId", "text"] as const).find((one) => operation[one]);
  return field ? `${field}:${operation[field]}` : url || path || urlContains || urlPattern || operation.type;
}

/** A read may go out with a placeholder in it. Anything else would store the placeholder in the user's system. */
export function assertBound(operation: PlanOperation, bindings: Record<string, unknown>): void {
  const { url, body, headers, value, risk, literal } = operation;
  const name = risk !== "read" && !literal && firstUnbound([url, body, headers, value], bindings);
  if (name)
    throw new Error(`The placeholder {{${name}}} has no value, so the ${operation.type} was not carried out`);
}

export async function waitAsPlanned({ terminal, sinks }: Run, operation: PlanOperation): Promise<void> {
  await terminal.pause(pauseOf(operation));
  sinks.events.push({ type: "wait", ms: operation.ms || 1000 });
}

interface OperationList {
  readonly phase: Phase;
  readonly operations: readonly PlanOperation[];
  /** The operation as the run reports it, with the values that earlier ones have bound. */
  describe?(operation: PlanOperation): PlanOperation;
  execute(operation: PlanOperation, index: number): Promise<void>;
}

/** Stops at the first failure and answers it. Null when all operations completed. */
export async function runOperationList(run: Run, list: OperationList): Promise<Failure | null> {
  const { phase } = list;
  for (const [index, planned] of list.operations.entries()) {
    const operation = list.describe?.(planned) ?? planned;
    const { type, risk } = operation;
    const target = targetDescriptor(operation);
    const entry = { action: run.plan.action, phase, ...run.via, index, op: type };
    run.sinks.events.push({ type: "operation:start", phase, index, operation: type, target });
    const auditedTarget = target === operation.url ? redactUrl(target) : target;
    await appendAudit(run, { ...entry, risk, ...(!run.via.transport && { target: auditedTarget }) });
    try {
      await list.execute(planned, index);
      const { unconfirmed } = run.sinks.apiResponses.at(-1) ?? {};
      // The next step may build on what was not saved.
      if (unconfirmed && index < list.operations.length - 1) throw new Error(unconfirmed);
    } catch (error) {
      const code = error instanceof OperationError ? error.code : "";
      const message = errorText(error);
      // Further lines hold what the system answered or what was typed, which the log must not keep.
      await appendAudit(run, { ...entry, error: code || "ERROR", message: message.split("\n")[0] });
      return { code, message, operation, index };
    }
    if (isWrite(operation)) run.writes.completed++;
    run.sinks.events.push({ type: "operation:complete", phase, index, operation: type });
  }
  return null;
}
