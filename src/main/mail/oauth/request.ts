import { fieldsOf, firstText, type LooseRecord, parseJson } from "../../../shared/values/index.ts";
import { type Fetch, MAIL_TIMEOUT_MS } from "../types.ts";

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
  throw new Error(firstText(fieldsOf(error).message, description, error, `${failed}: ${response.status}`));
}

/** Calls the provider's mail interface as the account: a GET, or with a body a POST. */
export type CallApi = (url: string, body?: object) => Promise<LooseRecord>;

export function apiCaller(fetch: Fetch, accessToken: () => Promise<string>): CallApi {
  return async (url, body) => {
    const headers = {
      authorization: `Bearer ${await accessToken()}`,
      accept: "application/json",
      ...(body && { "content-type": "application/json" }),
    };
    const request = { headers, ...(body && { method: "POST", body: JSON.stringify(body) }) };
    return fetchJson(fetch, url, request, "Mail API failed");
  };
}

/** The address of the one message that a query names. */
export function messageUrl(messages: string, { id, uid = "" }: { id: string; uid?: string }): string {
  const named = id || uid;
  // Dots alone would be read as a step in the path.
  if (/^\.*$/.test(named)) throw new Error("message id is required");
  return `${messages}/${encodeURIComponent(named)}`;
}
