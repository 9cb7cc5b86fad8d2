/*
 * Runs a validated plan over HTTP, or previews what its first request would change in a form. For
 * each request the values are bound, the final address is checked, the request is sent with at
 * most one session refresh per run, further pages are fetched, and parts of the answer become
 * bindings for later operations. The operations therefore depend on their order. Failures come
 * back as results with `ok: false`, and a completed run is recorded in the audit.
 */
import { randomUUID } from "node:crypto";
import { fieldsOf, type LooseRecord, textOf } from "../../../../shared/values/index.ts";
import { isReadMethod, isUrlAllowed } from "../../../../shared/web-systems/index.ts";
import { errorText } from "../../../base/index.ts";
import { describeFailure } from "../failure.ts";
import { applyBindings, bindText, valueAtPath } from "../plan/bindings.ts";
import { methodOf, type PlanOperation } from "../plan/operation.ts";
import type { ValidatedPlan } from "../plan/validate.ts";
import {
  appendAudit,
  assertBound,
  OperationError,
  type Run,
  type RunOptions,
  redactUrl,
  runOperationList,
  startRun,
  waitAsPlanned,
} from "../run.ts";
import { sendOnce } from "./direct-send.ts";
import { type Exchange, type Transport, transportRulesOf } from "./exchange.ts";
import { formChangesBy } from "./form-page.ts";
import { FormRefusal } from "./html.ts";
import { paginateApi } from "./pagination.ts";
import { execApiRequest } from "./request.ts";
import { signedIn, tryRefreshSession } from "./sign-in.ts";

/** A bound value of ".." would lead the request to another endpoint than the one that was validated. */
const DOT_SEGMENT = /^[^?#]*\/\.\.?(?:[/?#]|$)/;

/**
 * Returns a bound copy and leaves the plan's operation as it was. Waits and literal requests come
 * back unchanged.
 */
function bindOperation(operation: PlanOperation, bindings: LooseRecord): PlanOperation {
  if (operation.type !== "apiRequest" || operation.literal) return operation;
  const headers = Object.entries(operation.headers ?? {}).map(([name, value]) => [
    name,
    bindText(value, bindings),
  ]);
  return {
    ...operation,
    url: bindText(operation.url ?? "", bindings, true),
    headers: Object.fromEntries(headers),
    body: applyBindings(operation.body, bindings),
  };
}

/** Made once for an operation, so that every attempt at it carries the same key. */
function withIdempotencyKey(operation: PlanOperation): PlanOperation {
  if (!operation.idempotent || isReadMethod(methodOf(operation))) return operation;
  // The plan's own headers are spread last, so a key given there under the same name wins over the
  // random one.
  const headers = { [operation.idempotencyHeader || "Idempotency-Key"]: randomUUID(), ...operation.headers };
  return { ...operation, headers };
}

const transportOf = (run: Run): Transport => ({
  ...transportRulesOf(run),
  jar: run.session,
  signIn: (request) => signedIn(request, run),
  send: (request, timeoutMs) => sendOnce(run.terminal.env, request, timeoutMs),
});

/** What the plan's request would change on the page of its form, or why the form does not take it. It sends only reads. */
export async function showFormChanges(plan: ValidatedPlan, options: RunOptions) {
  // Only the first operation is looked at; an empty plan gives an empty list of changes.
  const [operation] = plan.operations;
  const run = startRun(plan, options, { transport: "http" });
  try {
    return { ok: true, changes: operation ? await formChangesBy(transportOf(run), operation) : [] } as const;
  } catch (error) {
    return { ok: false, message: errorText(error), isRefusal: error instanceof FormRefusal } as const;
  }
}

/** Runs a plan of requests and waits without a browser. */
export async function runApiOnly(plan: ValidatedPlan, options: RunOptions) {
  const run = startRun(plan, options, { transport: "http" });
  // A copy, because values from answers are added to it and must not end up in `plan.params`.
  const bindings = { ...plan.params };
  const transport = transportOf(run);
  // Belongs to the whole run, so a second expired session later in the plan fails instead of
  // signing in again.
  let hasTriedRefresh = false;

  async function execApiRequestWithRefresh(operation: PlanOperation): Promise<Exchange> {
    // If the count of begun writes has risen by the time of the failure, the request is not
    // repeated, since that could carry out the write twice.
    const writesBefore = run.writes.begun;
    try {
      return await execApiRequest(run, transport, operation);
    } catch (error) {
      const isSignedOut = error instanceof OperationError && ["API_401", "API_403"].includes(error.code);
      if (!isSignedOut || hasTriedRefresh || run.writes.begun > writesBefore) throw error;
      hasTriedRefresh = true;
      if (!(await tryRefreshSession(run, transport))) throw error;
      return execApiRequest(run, transport, operation);
    }
  }

  async function execute(planned: PlanOperation): Promise<void> {
    if (planned.type === "wait") return waitAsPlanned(run, planned);
    // Must come before binding, and binding before the address check, because a bound value can
    // change where the request goes.
    assertBound(planned, bindings);
    const operation = withIdempotencyKey(bindOperation(planned, bindings));
    const { url = "" } = operation;
    // The pattern looks at the part before "?" or "#": a path ending in "/orders/.." is blocked,
    // while "/orders/..a" and "?next=/../" do not match it.
    if (!isUrlAllowed(url, plan.allowedDomains) || DOT_SEGMENT.test(url))
      throw new OperationError(
        "API_DOMAIN_BLOCKED",
        `apiRequest target is outside allowedDomains after binding: ${redactUrl(url)}`,
      );
    const answer = await execApiRequestWithRefresh(operation);
    await paginateApi(run, transport, operation, answer);
    // A failed answer binds nothing, so earlier values of the same names stay.
    for (const [name, path] of Object.entries(answer.ok ? fieldsOf(operation.bind) : {})) {
      const value = valueAtPath(answer.body, textOf(path));
      // A path that finds nothing leaves the name as it was, but a null that was found is stored.
      if (value !== undefined) bindings[name] = value;
    }
  }

  // Binds at the time of the call, so the description includes values that earlier answers
  // supplied.
  const describe = (operation: PlanOperation) => bindOperation(operation, bindings);
  const failure = await runOperationList(run, {
    phase: "primary",
    operations: plan.operations,
    describe,
    execute,
  });
  const head = { action: plan.action, ...run.via };
  if (failure) return { ok: false, ...head, ...describeFailure(failure, run), ...run.sinks } as const;
  await appendAudit(run, { action: plan.action, phase: "primary", ...run.via, result: "ok" });
  return { ok: true, ...head, ...run.sinks } as const;
}
