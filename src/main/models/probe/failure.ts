import { isUrl } from "../../../shared/addresses/index.ts";
import { redactSecrets } from "../../base/index.ts";
import type { Endpoint } from "./chat.ts";
import { isClientError, type ProbeReply, refusalText, refusalTexts } from "./reply.ts";

/** Which of the things that the user typed is at fault, or what the account or the service lacks now. */
export type ConnectionFault =
  | "MODEL_ADDRESS_WRONG"
  | "MODEL_ADDRESS_UNREACHABLE"
  | "MODEL_CERTIFICATE_REFUSED"
  | "PROXY_REFUSED"
  | "MODEL_KEY_REFUSED"
  | "MODEL_NAME_UNKNOWN"
  | "QUOTA_EXCEEDED"
  | "RATE_LIMITED"
  | "MODEL_OVERLOADED"
  | "MODEL_CONNECTION_FAILED";

export interface ProbeFailure {
  readonly ok: false;
  /** A defect of the model, "HTTP_" and a status, or why no answer came. */
  readonly error: string;
  readonly fault?: ConnectionFault;
  /** The endpoint's own sentence, without the key. */
  readonly detail?: string;
}

/** These prove that a model cannot carry turns. Any other error is a probe that did not get that far. */
export const MODEL_DEFECT_CODES: readonly string[] = [
  "MODEL_TOOL_CALLS_UNAVAILABLE",
  "MODEL_STREAMING_NO_CONTENT",
  "MODEL_REASONING_ONLY",
  "MODEL_NO_CONTENT",
];

const MAX_DETAIL_CHARS = 300;
const UNREACHABLE = /ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|ETIMEDOUT|CONNECT_TIMEOUT/i;
const PASSING =
  /TIMEOUT|ABORT|PROXY_REFUSED|ECONNRESET|EPIPE|UND_ERR_SOCKET|network|fetch failed|socket hang|overload|HTTP_(?:408|425|429|5\d\d)/i;
const BAD_KEY = /api[\s_-]?key|authenticat|unauthori[sz]ed|密钥|令牌/;
/** An empty account is answered with 429 too. */
const EMPTY_ACCOUNT = /insufficient|billing|balance|余额|欠费/;
const MODEL = /model|模型/;
const UNKNOWN =
  /not[\s_](?:\w+\s)?(?:found|exist|available)|unknown|invalid[\s_]model|no such|access|不存在|无权/;

/** Whether the same probe may well pass later. */
export const isTransientProbeError = (error: string) => UNREACHABLE.test(error) || PASSING.test(error);

export function probeFailure(reply: ProbeReply, { apiKey, baseUrl }: Endpoint): ProbeFailure {
  const [sentence = ""] = refusalTexts(reply);
  const detail = redactSecrets(apiKey ? sentence.replaceAll(apiKey, "[redacted]") : sentence);
  const fault = reply.status === null ? transportFault(reply.error) : refusalFault(reply, baseUrl);
  return {
    ok: false,
    error: reply.error,
    ...(fault && { fault }),
    ...(detail && { detail: detail.slice(0, MAX_DETAIL_CHARS) }),
  };
}

function transportFault(error: string): ConnectionFault | null {
  if (UNREACHABLE.test(error)) return "MODEL_ADDRESS_UNREACHABLE";
  if (/CERT|UNABLE_TO_VERIFY/.test(error)) return "MODEL_CERTIFICATE_REFUSED";
  if (error === "PROXY_REFUSED") return error;
  // What answers there does not speak HTTP, or not with TLS.
  if (/^(?:ERR_SSL_|HPE_|bad port)/.test(error)) return "MODEL_ADDRESS_WRONG";
  return PASSING.test(error) ? "MODEL_CONNECTION_FAILED" : null;
}

/** Providers differ: one answers a wrong key with 400, another an unknown model with 403. */
function refusalFault(reply: ProbeReply, baseUrl: string): ConnectionFault | null {
  const status = reply.status ?? 0;
  if (status >= 300 && status < 400) return "MODEL_ADDRESS_WRONG";
  if (status === 402 || (status === 429 && EMPTY_ACCOUNT.test(refusalText(reply)))) return "QUOTA_EXCEEDED";
  if (status === 429) return "RATE_LIMITED";
  if (status === 503 || status === 529) return "MODEL_OVERLOADED";
  if (!isClientError(reply) || isTransientProbeError(reply.error)) return "MODEL_CONNECTION_FAILED";
  if (status === 401) return "MODEL_KEY_REFUSED";
  // An answer to a wrong path may repeat it, and "model" may stand in it.
  const path = isUrl(baseUrl) ? new URL(baseUrl).pathname.toLowerCase() : "/";
  const text = path === "/" ? refusalText(reply) : refusalText(reply).replaceAll(path, "");
  if (MODEL.test(text) && (status === 404 || UNKNOWN.test(text))) return "MODEL_NAME_UNKNOWN";
  if (status === 404 || status === 405) return "MODEL_ADDRESS_WRONG";
  return status === 403 || BAD_KEY.test(text) ? "MODEL_KEY_REFUSED" : null;
}
