import { fieldsOf, firstText, type LooseRecord, parseJson } from "../../../shared/values/index.ts";
import { errorCode, errorMessage } from "../../base/index.ts";
import { NO_CONNECTION, UnconfirmedSendError } from "../mail-error.ts";
import { type Fetch, MAIL_TIMEOUT_MS } from "../types.ts";

/** The provider itself has said no. */
class RefusalError extends Error {}

/** A gateway in front of the provider answers so when it has lost sight of the request. */
const GATEWAY_FAILURES = [502, 504];

/** One attempt, bounded in time. A refusal is thrown in the provider's words, else as `failed` with the status. */
export async function fetchJson(
  fetch: Fetch,
  url: string,
  request: RequestInit,
  failed: string,
): Promise<LooseRecord> {
  // A redirection would take the token, or the message, to a host that nobody chose.
  const response = await fetch(url, {
    ...request,
    redirect: "error",
    signal: AbortSignal.timeout(MAIL_TIMEOUT_MS),
  });
  const answer = fieldsOf(parseJson(await response.text()));
  if (response.ok) return answer;
  const { error, error_description: description } = answer;
  const message = firstText(fieldsOf(error).message, description, error, `${failed}: ${response.status}`);
  throw GATEWAY_FAILURES.includes(response.status) ? new Error(message) : new RefusalError(message);
}

/** Calls the provider's mail interface as the account: a GET, or with a body a POST, which sends a message. */
export type CallApi = (url: string, body?: object, method?: "PATCH") => Promise<LooseRecord>;

export function apiCaller(fetch: Fetch, accessToken: () => Promise<string>): CallApi {
  return async (url, body, method) => {
    const headers = {
      authorization: `Bearer ${await accessToken()}`,
      accept: "application/json",
      ...(body && { "content-type": "application/json" }),
    };
    const request = { headers, ...(body && { method: method ?? "POST", body: JSON.stringify(body) }) };
    return fetchJson(fetch, url, request, "Mail API failed").catch((error: unknown) => {
      throw body && mayHaveArrived(error) ? new UnconfirmedSendError(errorMessage(error)) : error;
    });
  };
}

function mayHaveArrived(error: unknown): boolean {
  const cause = error instanceof Error ? errorCode(error.cause) : "";
  return !(error instanceof RefusalError || NO_CONNECTION.test(cause));
}

/** The address of the one message that a query names. */
export function messageUrl(messages: string, { id, uid = "" }: { id: string; uid?: string }): string {
  const named = id || uid;
  // Dots alone would be read as a step in the path.
  if (/^\.*$/.test(named)) throw new Error("message id is required");
  return `${messages}/${encodeURIComponent(named)}`;
}
