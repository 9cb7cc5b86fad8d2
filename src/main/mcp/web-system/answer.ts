/* What the model is told of a run of the executor. */
import { type LooseRecord, recordsOf } from "../../../shared/values/index.ts";
import { tellsOfFailure } from "../../../shared/web-systems/index.ts";

/** A large answer goes into a file, of which the model gets both ends. A failure reaches it whole. */
const MAX_BODY_CHARS = { ofAnswer: 2_000_000, ofFailure: 4000 };

const CUT_NOTICE =
  "Only the beginning of the body is here. Ask for less: with a filter, or one page at a time.";

const SETTINGS = "under Settings, Connectors, Web sites";
const WHY_NOT_RENEWED: Readonly<Record<string, string>> = {
  NO_CREDENTIAL: `No login is stored for this site. The user can sign in again in a browser window, or store one ${SETTINGS}.`,
  NO_SECRET: `The stored login has no password, or the system's key store is locked. The user can unlock that, or save the password again ${SETTINGS}.`,
  RELOGIN_WANTS_MORE:
    "The sign-in page asks for more than a name and a password, such as a code. The user has to sign in again in a browser window.",
  RELOGIN_FAILED: `Signing in with the stored login did not work. The user can check it ${SETTINGS}, or sign in again in a browser window.`,
};

/** The other stale answers, such as a record that does not exist, say nothing about the login. */
export function withFailedRelogin(result: LooseRecord, code: string): LooseRecord {
  if (result.code !== "API_401") return result;
  return { ...result, relogin: { code, message: WHY_NOT_RENEWED[code] } };
}

/**
 * To the executor a read that the system answered with 500 has completed. Whether a form was taken that was answered in
 * words, only who reads them can tell: such a result says neither "ok" nor "failed", and begins with that.
 */
export function withTrueOutcome(result: LooseRecord): LooseRecord {
  const failed = recordsOf(result.apiResponses).find(({ ok, body }) => ok === false || tellsOfFailure(body));
  const open = recordsOf(result.apiResponses).find(({ unconfirmed }) => unconfirmed);
  if (open && !failed && result.ok === true) {
    const { ok: _completed, ...rest } = result;
    const apiResponses = recordsOf(result.apiResponses).map(
      ({ ok: _arrived, unconfirmed: _told, ...response }) => response,
    );
    return { unconfirmed: open.unconfirmed, ...rest, apiResponses };
  }
  if (!failed || result.ok === false) return result;
  const message = `The system answered with a failure (status ${failed.status})`;
  return { ...result, ok: false, code: "WEB_ACTION_FAILED", message };
}

function boundedResponse(response: LooseRecord, maxChars: number): LooseRecord {
  const { body = "" } = response;
  const text = typeof body === "string" ? body : JSON.stringify(body);
  if (text.length <= maxChars) return response;
  return { ...response, body: text.slice(0, maxChars), bodyChars: text.length, truncated: CUT_NOTICE };
}

/** Without `extracted`, which for one request only repeats the beginning of its body. */
export function bounded({ extracted: _repeated, ...result }: LooseRecord): LooseRecord {
  if (!result.apiResponses) return result;
  const maxChars = result.ok !== false ? MAX_BODY_CHARS.ofAnswer : MAX_BODY_CHARS.ofFailure;
  return {
    ...result,
    apiResponses: recordsOf(result.apiResponses).map((one) => boundedResponse(one, maxChars)),
  };
}
