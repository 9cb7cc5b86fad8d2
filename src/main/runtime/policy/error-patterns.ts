/*
 * Holds the ordered table that gives a failure text its code, its message for the user and whether
 * a retry makes sense. The classifier walks it from the top, or looks a row up by code when the
 * HTTP status or an unreachable service has already decided. For a text with a status it keeps
 * only the rows of category "model". Order settles overlaps: "Invalid max_tokens value" fits both
 * MODEL_REQUEST_REFUSED and the /max.*tokens/ of CONTEXT_LIMIT, and the first stands higher.
 * Moving a row, or widening a pattern, can therefore change the code of texts that belong to rows
 * below it.
 */
import type { ErrorClassification } from "./types.ts";

/**
 * One row: the classification handed to callers plus the test that selects it. The classifier
 * copies code, category, message and retryable into its result, so the pattern stays inside. The
 * category does more than label: a runtime row such as PERMISSION_DENIED is out of reach for a
 * text with an HTTP status. MODEL_REQUEST_REFUSED must keep the category "model", since it is also
 * the fallback for unmatched texts with a status below 500. A message is matched as well when it
 * comes back as input: "The selected model can't call tools" also fits /selected model/ of
 * MODEL_UNAVAILABLE, and gets its own code only by standing earlier.
 */
interface ErrorPattern extends ErrorClassification {
  /**
   * Built by any(), which joins the sources with "|" and keeps just the flag "i", so flags on the
   * single patterns are lost. Without "g" the expression carries no position from one call to the
   * next, and the shared rows can be tested repeatedly. A "^" binds only its own alternative. A
   * dot doesn't cross a line break but [^.] does: in "error 403", line break, "your credit is used
   * up", that is how QUOTA_EXCEEDED reaches "credit" on the second line. The test also runs apart
   * from the row order, when the classifier asks whether one given code fits.
   */
  readonly test: RegExp;
}

/** One pattern out of several; each is searched anywhere in the text, in any letter case. */
const any = (...patterns: readonly RegExp[]) =>
  new RegExp(patterns.map(({ source }) => source).join("|"), "i");

/**
 * The first row that matches wins, so a narrow row stands before a broad one that matches the same texts.
 * A message is read when the turn is over, so it claims no repair and promises no retry.
 */
export const ERROR_PATTERNS: readonly ErrorPattern[] = [
  {
    code: "RUNTIME_SKILL_PARSE_FAILED",
    category: "runtime_diagnostic",
    test: any(/Failed to parse skill .*SKILL\.md/, /skill failed to load/, /runtime skill parse error/),
    message:
      "A workspace skill failed to load. Tovix ignored unrelated diagnostics, but this turn hit a runtime skill parse error. Please check the workspace skill file or disable that project skill.",
    retryable: false,
  },
  {
    code: "RUNTIME_PLUGIN_LOAD_FAILED",
    category: "runtime_diagnostic",
    test: any(/Failed to (?:load|parse) plugin/, /plugin .* failed/),
    message:
      "A workspace runtime plugin failed to load. Please check the project plugin configuration or disable the plugin.",
    retryable: false,
  },
  {
    code: "ENGINE_STORAGE_FAILED",
    category: "runtime",
    // The first is all that the engine says when its own database meets a full disk.
    test: any(/Failed to execute statement/, /disk is full/, /\bENOSPC\b/, /engine could not save this turn/),
    message:
      "The engine could not save this turn, most likely because the disk is full, so the model may not remember it. Free some space and try again.",
    retryable: false,
  },
  {
    code: "SESSION_BUSY",
    category: "session",
    test: any(/Session ID .* already in use/, /previous request is still completing/),
    message: "The previous request is still completing. Please try again in a moment.",
    retryable: true,
  },
  {
    code: "RUNNER_TERMINATED",
    category: "session",
    test: any(/RUNNER_TERMINATED/, /runner was recycled/, /engine session was recycled/),
    message:
      "The engine session was recycled before the reply could start. It restarts automatically on retry — please send your message again.",
    retryable: true,
  },
  {
    code: "SESSION_INVALID",
    category: "session",
    test: any(
      // The action, not the document: people work on files named "resume".
      /\bresum(?:e|ing)[\s:_-]{0,3}(?:the |of )?(?:engine |previous )?(?:session|fail|id\b|invalid|expired)(?![\w-]*\.\w)/,
      /(?:failed|unable) to resume(?![\w-]*\.\w)/,
      /(?:can't|cannot|could not|session) resume(?![\w-]*\.\w)/,
      /session.*not found/,
      /unknown session/,
      /session context has expired/,
    ),
    message: "Session context has expired (possibly due to restart). Please send your message again.",
    retryable: true,
  },
  {
    code: "ENGINE_UNAVAILABLE",
    category: "runtime",
    test: any(
      /command not found/,
      /ENOENT/,
      /engine .*unreachable/,
      /engine health check failed/,
      /engine wedged/,
      /wedged.*unreachable/,
      /did not report a listening port/,
      /exited before listening/,
      /opencode serve/,
      /session\.create failed/,
      /OPENCODE_HTTP_TIMEOUT/,
      /assistant engine is temporarily unavailable/,
    ),
    message: "The assistant engine is temporarily unavailable. Please try again later.",
    retryable: true,
  },
  {
    code: "PROXY_REFUSED",
    category: "model",
    test: any(/proxy refused to open a tunnel: 4/, /the proxy refused the connection/),
    message:
      "The proxy refused the connection to the model service. Please check the proxy that HTTPS_PROXY names, and its login.",
    retryable: false,
  },
  {
    code: "CONTENT_FILTERED",
    category: "model",
    test: any(
      /content[ _-]?filter/,
      /content (?:management|moderation|safety) policy/,
      /data_?inspection_?failed/,
      /inappropriate content/,
      /(?:敏感|不安全|违规)内容/,
    ),
    message:
      "The model service's content filter blocked this request or its answer. Please word it differently, or start a new conversation.",
    retryable: false,
  },
  {
    code: "MODEL_TOOL_CALLS_UNAVAILABLE",
    category: "model",
    test: any(
      /not support (?:tools?|tool.?(?:use|calls?|calling)|function.?calls?|function.?calling)\b/,
      /no endpoints found that support tool/,
      /enable-auto-tool-choice/,
      /the selected model can't call tools/,
    ),
    message: "The selected model can't call tools, which the assistant needs. Please choose another model.",
    retryable: false,
  },
  {
    code: "MODEL_REQUEST_REFUSED",
    category: "model",
    test: any(
      // It is about the length of the answer, not of the conversation.
      /(?:unsupported|invalid|unknown)[^.]{0,24}\bmax_(?:\w+_)?tokens\b/,
      /^(?:HTTP \d+: )?\bmax_(?:\w+_)?tokens\b.{0,4}(?: is too large|: \d+ >)/,
      /the model service refused the request/,
    ),
    message:
      "The model service refused the request. Please check the model's settings, or choose another model.",
    retryable: false,
  },
  {
    code: "CONTEXT_LIMIT",
    category: "model",
    test: any(
      /context length/,
      /context window/,
      /maximum context/,
      /token limit/,
      /too many tokens/,
      /input too long/,
      /input length exceeds/,
      /maximum.*length/,
      /max.*tokens/,
      /request too large/,
      /payload too large/,
      /entity too large/,
      /body too large/,
      /content length.*exceed/,
      // The status, not the end of a port or of another number.
      /(?<![\w.]|\w:)413\b/,
    ),
    message:
      "The request is too large for the assistant to process. Reduce large attachments, narrow the task, or start a new session, then retry.",
    retryable: false,
  },
  {
    code: "MANAGED_MODEL_AUTH_INVALID",
    category: "model",
    test: any(/MODEL_GATEWAY_TOKEN_(?:INVALID|EXPIRED)/, /Managed model access expired/),
    message: "Managed model access expired. Please retry.",
    retryable: true,
  },
  {
    code: "MANAGED_MODEL_AUTH_MISSING",
    category: "model",
    test: any(/ACCOUNT_LOGIN_REQUIRED/, /Managed model access is missing/),
    message: "Managed model access is missing: this account has no authorization for it yet.",
    retryable: true,
  },
  {
    code: "QUOTA_EXCEEDED",
    category: "model",
    test: any(
      /payment.?required/,
      /(?:http|status|code|error)[^a-z0-9]{0,8}(?:402\b|403\b[^.]{0,120}(?:usage|quota|billing|balance|credit|limit))/,
      /insufficient.{0,24}(?:credit|balance|quota|fund)/,
      /(?:credit|balance|quota|fund)s?.{0,24}insufficient/,
      /usage limit/,
      /quota.{0,24}(?:exceed|exhaust|limit|refresh)/,
      /exceed.{0,24}(?:quota|usage)/,
      /out of (?:credits?|balance|funds?)/,
      /billing cycle/,
      /余额不足|已?欠费|额度不足|配额不足/,
      /account.{0,16}(?:disabled|suspended)/,
      /billing.{0,24}(?:limit|issue|error|problem)/,
    ),
    message: "Insufficient account balance or quota. Please top up your account, then retry.",
    retryable: false,
  },
  {
    code: "AUTH_FAILED",
    category: "model",
    test: any(
      /unauthorized/,
      /authentication failed/,
      /(?:invalid|incorrect) (?:x-)?(?:api[- ]?)?key/,
      /api[- ]?key (?:invalid|expired|revoked|not valid)/,
      /token (?:invalid|expired|revoked)/,
      /not authenticated/,
      /access denied/,
      /forbidden.{0,32}(?:key|token|auth)/,
      /40[13].{0,48}(?:auth|key|token|unauthorized|forbidden)/,
    ),
    message: "Authentication failed. Please check your API key in Settings, then retry.",
    retryable: false,
  },
  {
    code: "ATTACHMENT_UNSUPPORTED",
    category: "model",
    test: any(
      /AI_UnsupportedFunctionalityError/,
      /(?:file part|media type).{0,48}not supported/,
      /unsupported.{0,24}file part/,
      /not support (?:images?|image.?inputs?|vision)\b/,
      /image_url.{0,24}(?:only supported|expected)/,
      /attachment the selected model can't read/,
    ),
    message:
      "This conversation includes an attachment the selected model can't read directly (for example a JSON or data file on an image-only model). The file is still available by its path — ask me to open it with file tools, switch to a model that accepts that file type, or start a new chat without the attachment.",
    retryable: false,
  },
  {
    code: "MODEL_UNAVAILABLE",
    category: "model",
    test: any(
      /provider not configured/,
      /model provider not found/,
      /model gateway disabled/,
      /no model provider/,
      /selected model/,
      /pick a different model/,
      /model .*(?:does not exist|not found|not supported)/,
      /invalid model/,
      /may not have access to it/,
      /not have access to (?:the )?model/,
      /supported (?:API )?model names?/,
      /but you passed/,
      /\b404\b/,
    ),
    message:
      "The selected model is not available at the model service. Please check its name and the service's address in Settings, then retry.",
    retryable: true,
  },
  {
    code: "MODEL_OVERLOADED",
    category: "model",
    test: any(/overloaded/, /too busy/, /service unavailable/, /maintenance/, /temporarily unavailable/),
    message: "The model service is temporarily overloaded. Please wait a moment and retry.",
    retryable: true,
  },
  {
    code: "MODEL_CONNECTION_FAILED",
    category: "model",
    test: any(
      /API Error:|Cannot connect to API/,
      /model service .*interrupted/,
      /socket connection was closed/,
      /fetch failed/,
      /ECONN(?:RESET|REFUSED|ABORTED)/,
      /ETIMEDOUT|ENOTFOUND/,
      /network error/,
      /timed? out|timeout/,
      /50[234]|500\b/,
      /Internal Server Error/,
      /bad gateway/,
      /gateway time?out/,
      /(?:upstream|backend).*error/,
      /aborted/,
      /request.*failed/,
      /connection.*(?:refused|reset)/,
      /SSL|TLS|certificate|DNS/,
    ),
    message:
      "The connection to the model service was interrupted. If this persists, check the network and the service's address.",
    retryable: true,
  },
  {
    code: "BUDGET_EXCEEDED",
    category: "model",
    test: any(/max(?:imum)? budget/, /budget exceeded/, /(?:spend|budget) limit/),
    message:
      "This task has reached the budget limit and has been stopped. Please adjust the task scope or budget, then retry.",
    retryable: false,
  },
  {
    code: "RATE_LIMITED",
    category: "model",
    test: any(/rate.?limit/, /429/, /too many.*request/, /throttled/, /slow down/),
    message: "Too many requests. Please try again in a moment.",
    retryable: true,
  },
  {
    code: "PERMISSION_DENIED",
    category: "runtime",
    test: any(
      /permission denied/,
      /EACCES|EPERM/,
      /operation not permitted/,
      /system-level permission restriction/,
    ),
    message:
      "A system-level permission restriction interrupted the engine. Please check the access rights of the workspace folder, then retry.",
    retryable: true,
  },
  {
    code: "RESPONSE_ERROR",
    category: "model",
    test: any(
      /(?:invalid|empty|unexpected|bad|no).*response/,
      /JSON.*parse|parse.*error/,
      /malformed/,
      /prompt accepted but no session activity/,
      /accepted .*message.*did not start/,
      /did not start the turn/,
    ),
    message: "Received an unexpected response from the model service. Please retry.",
    retryable: true,
  },
];
