import { fieldsOf, type LooseRecord, parseJson, textOf } from "../../shared/values/index.ts";
import { errorMessage } from "../base/index.ts";
import type { Fetch, ServiceFailure } from "./types.ts";

const FETCH_TIMEOUT_MS = 15_000;

export interface Exchange {
  readonly isSuccess: boolean;
  readonly status: number;
  /** Empty for a body that is no JSON record. */
  readonly json: LooseRecord;
}

/** One request and its whole answer, within the time limit. Rejects when there is no answer. */
export async function exchange(
  fetch: Fetch,
  url: string,
  options: RequestInit,
  timeoutMs = FETCH_TIMEOUT_MS,
): Promise<Exchange> {
  const end = new AbortController();
  const giveUp = () => end.abort(options.signal?.reason);
  const timer = setTimeout(() => end.abort(new Error(`No answer in ${timeoutMs / 1000} s.`)), timeoutMs);
  options.signal?.addEventListener("abort", giveUp);
  try {
    options.signal?.throwIfAborted();
    // A redirection would carry the body, with its codes and tokens, to an address that nobody checked.
    const response = await fetch(url, { ...options, redirect: "manual", signal: end.signal });
    // Apart from the parsing: a body that breaks off is no answer, not an empty one.
    const text = await response.text();
    return { isSuccess: response.ok, status: response.status, json: fieldsOf(parseJson(text)) };
  } finally {
    clearTimeout(timer);
    options.signal?.removeEventListener("abort", giveUp);
  }
}

/** Moves on to the next base only when one gave no answer at all: a refusal is never asked again elsewhere. */
export async function askInTurn(
  bases: readonly string[],
  failureCode: string,
  ask: (base: string) => Promise<Exchange>,
): Promise<{ ok: true; json: LooseRecord; base: string } | ServiceFailure> {
  // A service is always named, so it has no base only when that was unfit for secrets.
  let failure: ServiceFailure = { ok: false, error: "INSECURE_SERVICE_URL" };
  for (const base of bases) {
    try {
      const { isSuccess, status, json } = await ask(base);
      if (isSuccess && json.ok !== false) return { ok: true, json, base };
      return { ok: false, error: textOf(json.code) || failureCode, status };
    } catch (error) {
      failure = { ok: false, error: failureCode, detail: transportFault(error) };
    }
  }
  return failure;
}

/** The built-in client says "fetch failed" for everything, and keeps the reason in the cause. */
export function transportFault(error: unknown): string {
  const cause = error instanceof Error && error.cause ? errorMessage(error.cause) : "";
  return cause || errorMessage(error);
}
