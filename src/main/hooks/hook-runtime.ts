/*
 * Holds the registered hooks and folds what they answer into one `HookDecision`. `run` redacts the
 * payload once and takes the hooks in turn. For each, `consult` writes the audit, `execute`
 * applies the time limit, and `addReply` or `addFailure` changes the shared decision in place. A
 * denial does not end the run, and no later approval takes it back.
 */
import { randomUUID } from "node:crypto";
import { MAX_HOOK_TEXT, redactHookPayload, redactHookValue } from "../../shared/engine-plugins/index.ts";
import { withinTime } from "../../shared/time-limit/index.ts";
import { fieldsOf, type LooseRecord } from "../../shared/values/index.ts";
import { errorCode, errorMessage, getLogger, redactSecrets } from "../base/index.ts";
import { CodedError } from "../store/index.ts";
import { hookEventOf, normalizeHook, type PublicHook } from "./declaration.ts";
import type { HookEventEnvelope, HookExecutors } from "./executors.ts";

export type HookDecision = {
  /** False when a security hook denied, or one with the policy "closed" failed. */
  allow: boolean;
  /** Of the last denial or closed failure. */
  reason: string;
  contextAppend: string;
  results: { hookId: string; allow: boolean; reason: string; durationMs: number }[];
  failures: { hookId: string; code: string; message: string; mode: PublicHook["mode"] }[];
};

type AuditStep = "hook.started" | "hook.completed" | "hook.failed" | "hook.rejected";

/** One step of one execution. */
export type HookAuditRecord = LooseRecord & {
  readonly type: AuditStep;
  readonly sessionId: string;
  readonly turnId: string;
};

export interface PublicHookRuntime {
  /** Gives the hook in its full form. Throws with a code for a declaration that can't stand. */
  register(declaration: Readonly<LooseRecord>): PublicHook;
  unregister(id: string): boolean;
  /** In run order. */
  list(event?: string): PublicHook[];
  /** Runs the event's hooks one after another. Throws only for an unknown event, or a hook that is in `chain`. */
  run(
    event: string,
    payload: LooseRecord,
    options?: { readonly chain?: readonly string[] },
  ): Promise<HookDecision>;
  /** Ends the hooks that are running. Later ones fail. */
  stop(): void;
}

interface RuntimeOptions {
  readonly executors: HookExecutors;
  emitAudit(record: HookAuditRecord): void;
  readonly now?: () => number;
}

const MAX_REASON = 1000;
const log = getLogger("public-hooks");

export function createPublicHookRuntime({
  executors,
  emitAudit,
  now = Date.now,
}: RuntimeOptions): PublicHookRuntime {
  // A Map keeps insertion order, so hooks run in the order of their registration. One that is
  // removed and registered again runs last.
  const hooks = new Map<string, PublicHook>();
  const running = new Set<AbortController>();
  let isStopped = false;

  const list = (event?: string) => [...hooks.values()].filter((hook) => !event || hook.event === event);

  function register(declaration: Readonly<LooseRecord>): PublicHook {
    const hook = normalizeHook(declaration);
    if (hooks.has(hook.id)) throw new CodedError("PUBLIC_HOOK_DUPLICATE", hook.id);
    if (!executors[hook.type]) throw new CodedError("PUBLIC_HOOK_EXECUTOR_UNAVAILABLE", hook.type);
    hooks.set(hook.id, hook);
    return hook;
  }

  // Gives a function bound to one execution id, so that the records of a start and its end can be
  // matched.
  function beginAudit(hook: PublicHook, payload: LooseRecord) {
    const execution = {
      executionId: `hook_exec_${randomUUID()}`,
      hookId: hook.id,
      eventType: hook.event,
      sessionId: String(payload.sessionId ?? ""),
      turnId: String(payload.turnId ?? ""),
    };
    return (type: AuditStep, details: LooseRecord) => {
      // A record that can't be written is logged and dropped, so trouble with the audit does not
      // change the decision.
      try {
        const record = { schemaVersion: 1, ts: now(), type, ...execution, ...details };
        emitAudit(redactHookValue(record) as HookAuditRecord);
      } catch (error) {
        log.warn("%s of %s not recorded: %s", type, hook.id, errorMessage(error));
      }
    };
  }

  async function execute(hook: PublicHook, envelope: HookEventEnvelope): Promise<unknown> {
    const executor = executors[hook.type];
    // Checked for each hook and not just once per run. After `stop`, the hooks still waiting in a
    // run fail here, and those with the policy "closed" deny.
    if (!executor || isStopped) throw new CodedError("PUBLIC_HOOK_EXECUTOR_UNAVAILABLE", hook.type);
    const execution = new AbortController();
    running.add(execution);
    try {
      return await withinTime(executor(hook, envelope, execution.signal), hook.timeoutMs, () => {
        throw new CodedError("PUBLIC_HOOK_TIMEOUT", hook.id);
      });
    } catch (error) {
      // After a timeout the executor is still at work, and this abort is what tells it to end its
      // process or request.
      execution.abort();
      throw error;
    } finally {
      running.delete(execution);
    }
  }

  async function consult(
    hook: PublicHook,
    payload: LooseRecord,
    chain: readonly string[],
    decision: HookDecision,
  ) {
    const { id: hookId, mode } = hook;
    const audit = beginAudit(hook, payload);
    // This stands outside the `try`, so a recursion leaves `run` as an error instead of being
    // counted as a failure of the hook. Hooks earlier in the order have run by then.
    if (chain.includes(hookId)) {
      audit("hook.rejected", { code: "PUBLIC_HOOK_RECURSION" });
      throw new CodedError("PUBLIC_HOOK_RECURSION", hookId);
    }
    const startedAt = now();
    audit("hook.started", { mode });
    try {
      // The hook's own id joins the chain it is given: [] becomes ["guard"]. When a call made on
      // its behalf brings that chain back, the check above stops the loop.
      const reply = await execute(hook, {
        schemaVersion: 1,
        type: hook.event,
        payload: inputOf(hook, payload),
        ts: now(),
        chain: [...chain, hookId],
      });
      // The reply is read inside the `try`, so one that can't be turned into text is handled as a
      // failure. The duration is held at 0 in case the clock was set back.
      audit("hook.completed", { mode, ...addReply(decision, hook, reply, Math.max(0, now() - startedAt)) });
    } catch (error) {
      audit("hook.failed", addFailure(decision, hook, error));
    }
  }

  return Object.freeze<PublicHookRuntime>({
    register,
    unregister: (id) => hooks.delete(id),
    list,
    async run(event, payload, { chain = [] } = {}) {
      // The name is checked first because `list` takes an empty one to mean every hook.
      const selected = list(hookEventOf(event));
      const decision: HookDecision = {
        allow: true,
        reason: "",
        contextAppend: "",
        results: [],
        failures: [],
      };
      if (selected.length === 0) return decision;
      // Done after the early return, so an event without hooks costs no redaction.
      const redacted = redactHookPayload(payload);
      for (const hook of selected) await consult(hook, redacted, chain, decision);
      return decision;
    },
    stop() {
      isStopped = true;
      for (const execution of running) execution.abort();
    },
  });
}

function inputOf({ inputSchema: { fields } }: PublicHook, payload: LooseRecord): LooseRecord {
  if (fields.length === 0) return payload;
  // Own members only, so a field named "toString" does not pick up the inherited one. Absent names
  // are left out of the input.
  const present = fields.filter((name) => Object.hasOwn(payload, name));
  return Object.fromEntries(present.map((name) => [name, payload[name]]));
}

function addReply(decision: HookDecision, hook: PublicHook, reply: unknown, durationMs: number) {
  const said = fieldsOf(reply);
  const reason = String(said.reason ?? "").slice(0, MAX_REASON);
  const context = hook.canMutate ? String(said.contextAppend ?? "") : "";
  // Only a literal false denies, and only with `canMutate`. A reply of {} or { allow: 0 } lets the
  // event pass.
  const result = { hookId: hook.id, allow: !hook.canMutate || said.allow !== false, reason, durationMs };
  decision.results.push(result);
  // The limit holds for the joined text, so the context of earlier hooks takes up the room first
  // and a later one may be cut or lost.
  decision.contextAppend = [decision.contextAppend, context]
    .filter(Boolean)
    .join("\n")
    .slice(0, MAX_HOOK_TEXT);
  // An observer's refusal stays visible in `results` without touching the decision. Authority
  // counts here, not mode, so a hook with the mode "observe" and the authority "security" can
  // deny.
  if (!result.allow && hook.authority === "security") deny(decision, reason || `Denied by ${hook.id}`);
  return result;
}

function addFailure(decision: HookDecision, hook: PublicHook, error: unknown) {
  const code = errorCode(error) || "PUBLIC_HOOK_EXECUTION_FAILED";
  // Redacted before the cut, since a secret cut in half might no longer be recognised.
  const message = redactSecrets(errorMessage(error)).slice(0, MAX_REASON);
  const failure = { hookId: hook.id, code, message, mode: hook.mode };
  decision.failures.push(failure);
  // The policy alone decides here, so an observer that fails closed denies as well.
  if (hook.failurePolicy === "closed") deny(decision, `Security hook ${hook.id} failed: ${code}`);
  return failure;
}

function deny(decision: HookDecision, reason: string): void {
  decision.allow = false;
  decision.reason = reason;
}
