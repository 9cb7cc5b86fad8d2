import { parseJson } from "../../../shared/values/index.ts";
import {
  followRedirects,
  isUrlAllowed,
  normalizeAllowList,
  type StorageState,
} from "../../../shared/web-systems/index.ts";
import { errorText, type Flags, send } from "../../base/index.ts";

const DEFAULT_TIMEOUT_MS = 20_000;
const DEFAULT_MAX_BYTES = 8 * 1024 * 1024;

/** What `--allow-domain` and `--allowlist` name, and without them the base URL's host. */
export function allowedDomainsOf(flags: Flags, baseUrl: string): string[] {
  const listed = flags.all("allowlist").flatMap((list) => list.split(","));
  const given = normalizeAllowList([...flags.all("allow-domain"), ...listed]);
  return given.length > 0 ? given : normalizeAllowList([baseUrl]);
}

export interface FetchOptions {
  readonly allowedDomains: readonly string[];
  /** Gives each address its cookies, and takes those that the answers set. */
  readonly storageState?: Pick<StorageState, "cookies"> | undefined;
  /** A further test for each address, beside the allowed domains. */
  readonly mayOpen?: (url: string) => boolean;
  readonly headers?: Readonly<Record<string, string>>;
  readonly method?: string;
  readonly body?: string;
  /** For the whole exchange, redirects included. */
  readonly timeoutMs?: number;
  readonly maxBytes?: number;
}

export interface FetchResult {
  readonly ok: boolean;
  /** 0 without a whole answer. */
  readonly status: number;
  readonly contentType: string;
  /** Null when the answer is no JSON. */
  readonly json: unknown;
  readonly text: string;
  readonly error?: string;
}

const failed = (error: string): FetchResult => ({
  ok: false,
  status: 0,
  contentType: "",
  json: null,
  text: "",
  error,
});

/** Never rejects, and never leaves the allowed domains: a redirect that would is the answer. */
export async function fetchResource(url: string, options: FetchOptions): Promise<FetchResult> {
  const { allowedDomains, storageState = { cookies: [] }, headers = {}, method = "GET", body } = options;
  const deadline = Date.now() + (options.timeoutMs || DEFAULT_TIMEOUT_MS);
  const maxBytes = options.maxBytes || DEFAULT_MAX_BYTES;
  const mayVisit = (address: string) =>
    isUrlAllowed(address, allowedDomains) && (options.mayOpen?.(address) ?? true);
  if (!mayVisit(url)) return failed("OUT_OF_ALLOWLIST");
  try {
    const { answer } = await followRedirects(
      { url, method, headers, body },
      {
        send: (request) =>
          send({ ...request, redirect: "manual", maxBytes, timeoutMs: Math.max(1, deadline - Date.now()) }),
        mayVisit,
        jar: storageState,
      },
    );
    const text = new TextDecoder().decode(answer.body);
    const contentType = answer.headers.get("content-type")?.toLowerCase() ?? "";
    const looksLikeJson = contentType.includes("json") || /^\s*[[{]/.test(text);
    const json = looksLikeJson ? (parseJson(text) ?? null) : null;
    return { ok: answer.ok, status: answer.status, contentType, json, text };
  } catch (error) {
    if (error instanceof RangeError) return failed("RESPONSE_TOO_LARGE");
    return failed(error instanceof Error && error.name === "TimeoutError" ? "TIMEOUT" : errorText(error));
  }
}
