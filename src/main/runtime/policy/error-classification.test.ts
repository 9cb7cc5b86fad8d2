/*
 * Pins down how failure texts turn into a code and into words for the user. A table of raw texts
 * runs through the classifier, then each row's own message goes through it again, and the last
 * test covers texts shown in place of a classified message. The cases share no state, but they
 * depend on the row order and wording of ERROR_PATTERNS, so a change there shows up here.
 */
import { expect, it } from "vitest";
import { classifyAssistantError, sanitizeError, serviceWords, systemWords } from "./error-classification.ts";
import { ERROR_PATTERNS } from "./error-patterns.ts";

// Many entries guard a boundary between two rows. "HTTP 429: Quota exceeded for requests in a
// minute" has no word of an empty account, so it stays RATE_LIMITED, while the one with "billing"
// becomes QUOTA_EXCEEDED. "HTTP 400: permission denied" skips the runtime rows because it has a
// status, and ends at the fallback MODEL_REQUEST_REFUSED.
it.each([
  ["resume failed: timeout", "SESSION_INVALID"],
  ["Could not resume session ses_1", "SESSION_INVALID"],
  ["EACCES: permission denied, open '/home/a/resume.docx'", "PERMISSION_DENIED"],
  ["Failed to read resume-session.docx: malformed", "RESPONSE_ERROR"],
  ["Request failed: Failed to execute statement", "ENGINE_STORAGE_FAILED"],
  ["Session ID ses_1 already in use", "SESSION_BUSY"],
  ["request x failed: the engine runner was recycled", "RUNNER_TERMINATED"],
  ["HTTP 403: monthly usage limit reached", "QUOTA_EXCEEDED"],
  ["error 403\nyour credit is used up", "QUOTA_EXCEEDED"],
  ["status: 402", "QUOTA_EXCEEDED"],
  ["账户余额不足", "QUOTA_EXCEEDED"],
  ["403 Forbidden: invalid token", "AUTH_FAILED"],
  ["load balancer returned 503", "MODEL_CONNECTION_FAILED"],
  ["404 model not found", "MODEL_UNAVAILABLE"],
  ["HTTP 413 Payload Too Large", "CONTEXT_LIMIT"],
  ["Request timed out", "MODEL_CONNECTION_FAILED"],
  ["Request failed: Request failed: x", "MODEL_CONNECTION_FAILED"],
  ["Claude is overloaded", "MODEL_OVERLOADED"],
  ["HTTP 503: The model is overloaded", "MODEL_OVERLOADED"],
  ["opencode serve exited before listening", "ENGINE_UNAVAILABLE"],
  ["HTTP 401: No such user", "AUTH_FAILED"],
  ["HTTP 401: MODEL_GATEWAY_TOKEN_EXPIRED", "MANAGED_MODEL_AUTH_INVALID"],
  ["HTTP 413: No", "CONTEXT_LIMIT"],
  ["HTTP 429: Over the max of 1000 tokens, reduce the prompt length", "RATE_LIMITED"],
  ["HTTP 429: Quota exceeded for requests in a minute", "RATE_LIMITED"],
  ["HTTP 429: You exceeded your current quota, check your billing details", "QUOTA_EXCEEDED"],
  ["HTTP 413?: maximum context length is 8192", "CONTEXT_LIMIT"],
  ["HTTP 400: permission denied", "MODEL_REQUEST_REFUSED"],
  ["HTTP 400: Invalid max_tokens value, the valid range of max_tokens is [1, 8192]", "MODEL_REQUEST_REFUSED"],
  ["HTTP 400: input length and `max_tokens` exceed context limit: 199000 + 32000 > 200000", "CONTEXT_LIMIT"],
  ["HTTP 400: API key not valid. Please pass a valid API key.", "AUTH_FAILED"],
  ["Proxy refused to open a tunnel: 407 Proxy Authentication Required", "PROXY_REFUSED"],
  ["Proxy refused to open a tunnel: 502 Bad Gateway", "MODEL_CONNECTION_FAILED"],
  ["HTTP 400: llama does not support tools", "MODEL_TOOL_CALLS_UNAVAILABLE"],
  ["HTTP 400: This model does not support image input.", "ATTACHMENT_UNSUPPORTED"],
  ["HTTP 403: Your project does not have access to model m", "MODEL_UNAVAILABLE"],
  ["HTTP 400: Input data may contain inappropriate content.", "CONTENT_FILTERED"],
  ["The response was blocked by the provider's content filter", "CONTENT_FILTERED"],
  ["connect ECONNREFUSED 127.0.0.1:41413", "MODEL_CONNECTION_FAILED"],
  ["Request failed: ", undefined],
  ["balance 1402 quota", undefined],
])("classifies %j as %s", (text, code) => {
  // An unknown text gives null, which the optional chaining turns into the undefined of the table.
  expect(classifyAssistantError(text)?.code).toBe(code);
});

it("classifies its own messages like the failures that they stand for", () => {
  // Their patterns don't fit their own messages: /plugin .* failed/ needs two spaces between the
  // words, and "request is too large" is not "request too large".
  const unmatched = ["RUNTIME_PLUGIN_LOAD_FAILED", "CONTEXT_LIMIT"];
  for (const { code, message } of ERROR_PATTERNS) {
    expect(classifyAssistantError(message)?.code).toBe(unmatched.includes(code) ? undefined : code);
  }
});

it("words unknown failures for the user, without secrets and makers' names", () => {
  expect(sanitizeError("Anthropic said hello")).toBe("Request failed: service said hello");
  // The name is replaced only as a whole word, and an existing prefix isn't doubled.
  expect(sanitizeError("Request failed: ClaudeCode")).toBe("Request failed: ClaudeCode");
  // The cut at 200 counts the detail alone, without prefix and ellipsis.
  expect(sanitizeError("x".repeat(250))).toBe(`Request failed: ${"x".repeat(200)}…`);
  expect(sanitizeError(" ")).toBe("An error occurred while processing the request. Please try again.");
  expect(serviceWords("HTTP 413?: Too long")).toBe("Too long");
  const reset = "Cannot connect to API: ECONNRESET: The socket was closed. Pass `verbose: true` to fetch()";
  // Found by the code followed by a colon and a space; the wording comes from Node's table of
  // system errors.
  expect(systemWords(reset)).toBe("connection reset by peer (ECONNRESET)");
  expect(
    systemWords("Cannot connect to API: Unable to connect. Is the computer able to access the url?"),
  ).toBe("");
  expect(sanitizeError("odd answer to apikey=abcdef123")).not.toContain("abcdef123");
});
