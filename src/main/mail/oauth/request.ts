import { fieldsOf, firstText, type LooseRecord, parseJson } from "../../../shared/values/index.ts";
import { errorCode, errorMessage } from "../../base/index.ts";
import { NO_CONNECTION, UnconfirmedSendError } from "../mail-error.ts";
import { type Fetch, MAIL_TIMEOUT_MS } from "../types.ts";

/** The provider itself has said no. */
class RefusalError extends Error {}

/** A gateway in front of the provider answers so when it has lost sight of the request. */
const GATEWAY_FAILURES = [502, 504];

/** One attempt, bounded in time. A refusal is thrown in the provider's words, else as `failed` with the status. */
async function fetchContent(
  fetch: Fetch,
  url: string,
  request: RequestInit,
  failed: string,
): Promise<Buffer> {
  // A redirection would take the token, or the message, to a host that nobody chose.
  const response = await fetch(url, {
    ...request,
    redirect: "error",
    signal: AbortSignal.timeout(MAIL_TIMEOUT_MS),
  });
  const content = Buffer.from(await response.arrayBuffer());
  if (response.ok) return content;
  const { error, error_description: description } = recordIn(content);
  const message = firstText(fieldsOf(error).message, description, error, `${failed}: ${response.status}`);
  throw GATEWAY_FAILURES.includes(response.status) ? new Error(message) : new RefusalError(message);
}

const recordIn = (content: Buffer): LooseRecord => fieldsOf(parseJson(new TextDecoder().decode(content)));

export const fetchJson = async (...request: Parameters<typeof fetchContent>): Promise<LooseRecord> =>
  recordIn(await fetchContent(...request));

/** Calls the provider's mail interface as the account: a GET, or with a body a POST. Of a POST that got no answer nobody knows whether it has sent. */
export type CallApi = (
  url: string,
  body?: object,
  method?: "POST" | "PATCH" | "DELETE",
) => Promise<LooseRecord>;

export function apiCaller(fetch: Fetch, accessToken: () => Promise<string>): CallApi {
  return async (url, body, method = body && "POST") => {
    const headers = {
      authorization: `Bearer ${await accessToken()}`,
      accept: "application/json",
      ...(body && { "content-type": "application/json" }),
    };
    const request = { headers, ...(method && { method }), ...(body && { body: JSON.stringify(body) }) };
    return fetchJson(fetch, url, request, "Mail API failed").catch((error: unknown) => {
      throw method === "POST" && mayHaveArrived(error)
        ? new UnconfirmedSendError(errorMessage(error))
        : error;
    });
  };
}

/** For what is no JSON, such as a whole message. */
export const apiDownloader =
  (fetch: Fetch, accessToken: () => Promise<string>) =>
  async (url: string): Promise<Buffer> => {
    const headers = { authorization: `Bearer ${await accessToken()}` };
    return fetchContent(fetch, url, { headers }, "Mail API failed");
  };

/** Puts the bytes from `start` on where the provider wants them. That address is a permission by itself, and no token may come with it. */
export async function uploadPart(
  fetch: Fetch,
  url: string,
  {
    part,
    start,
    size,
  }: { readonly part: Buffer<ArrayBuffer>; readonly start: number; readonly size: number },
): Promise<void> {
  const headers = {
    "content-type": "application/octet-stream",
    "content-range": `bytes ${start}-${start + part.length - 1}/${size}`,
  };
  await fetchJson(fetch, url, { method: "PUT", headers, body: part }, "Upload failed");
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
