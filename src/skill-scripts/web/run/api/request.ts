import { fieldsOf } from "../../../../shared/values/index.ts";
import { isReadMethod, tellsOfFailure } from "../../../../shared/web-systems/index.ts";
import { isForm, isWrite, methodOf, type PlanOperation } from "../plan/operation.ts";
import { requestOf } from "../plan/web-request.ts";
import { OperationError, type Run, redactUrl } from "../run.ts";
import {
  assertNotStale,
  type Exchange,
  exchange,
  REQUEST_LIMIT_MS,
  readingOnly,
  type Transport,
} from "./exchange.ts";
import { doubtAboutForm } from "./form-answer.ts";
import { withFormFields } from "./form-page.ts";
import { noteOfFurtherPages } from "./further-pages.ts";
import { limitsOf, noteOfSearchOn, widerOf, without } from "./limits.ts";
import { leavesListOpen, UNFILLED } from "./unfilled-list.ts";

const EXTRACT_CHARS = 6000;
const BROWSER_BODY_CHARS = 12_000;
const REASON_CHARS = 600;
const DOUBT_CHARS = 1200;

const EMPTY_ANSWER =
  "The system answered with an empty page, which does NOT say that there is nothing. Try once more, or look at the page in the browser";

/** With these no connection was made. */
const NEVER_SENT = ["ECONNREFUSED", "ENOTFOUND", "EAI_AGAIN"];

export const labelOf = ({ label, contractId, url = "" }: PlanOperation) => label || contractId || url;

export function stringifyApiBody(body: unknown, maxChars: number): string {
  return (typeof body === "string" ? body : JSON.stringify(body, null, 2)).slice(0, maxChars);
}

/** Keeps the run's count of writes that may have had an effect. */
async function sendCounted(run: Run, transport: Transport, operation: PlanOperation): Promise<Exchange> {
  const writes = isWrite(operation) ? 1 : 0;
  let hops = 0;
  const send: Transport["send"] = (...request) => {
    hops++;
    return transport.send(...request);
  };
  run.writes.begun += writes;
  try {
    const answer = await exchange(
      { ...transport, send },
      requestOf(operation),
      operation.timeoutMs || REQUEST_LIMIT_MS,
    );
    if (answer.wasRefused) run.writes.begun -= writes;
    return answer;
  } catch (error) {
    const { code } = fieldsOf(fieldsOf(error).cause ?? error);
    if (hops === 1 && NEVER_SENT.includes(String(code))) run.writes.begun -= writes;
    throw error;
  }
}

/** Only a write that carries a key by which the server knows it again is repeated. */
async function sendWithRetry(run: Run, transport: Transport, operation: PlanOperation): Promise<Exchange> {
  const mayRepeat = run.via.transport && operation.idempotent && !isReadMethod(methodOf(operation));
  return sendCounted(run, transport, operation).catch((error) => {
    if (!mayRepeat) throw error;
    run.sinks.events.push({
      type: "apiRequest:retry",
      reason: "network",
      url: redactUrl(operation.url ?? ""),
      attempt: 1,
    });
    return sendCounted(run, transport, operation);
  });
}

function recordedBody({ via }: Run, { maxChars }: PlanOperation, { status, body }: Exchange): unknown {
  if (typeof body !== "string") return body;
  // What came in place of the answer is the sign-in page, which nobody should read as data.
  if (status === 401) return "";
  return via.transport ? body : body.slice(0, maxChars || BROWSER_BODY_CHARS);
}

/** With a note before a list whose entries only the page's scripts know. */
async function toldBody(run: Run, transport: Transport, operation: PlanOperation, answer: Exchange) {
  const body = recordedBody(run, operation, answer);
  const { url = "" } = operation;
  if (!answer.ok || !answer.directPage || methodOf(operation) !== "GET") return body;
  const readPage = (address: string) =>
    exchange(readingOnly(transport), { url: address, method: "GET", headers: {} }).then(
      ({ ok, directPage }) => (ok ? directPage : ""),
      () => "",
    );
  return (await leavesListOpen(answer.directPage, url, readPage)) ? `${UNFILLED}\n\n${body}` : body;
}

/** Undefined after a failure. */
const readAgain = (transport: Transport, operation: PlanOperation) =>
  exchange(readingOnly(transport), requestOf(operation)).then(
    (answer) => (answer.ok ? answer : undefined),
    () => undefined,
  );

/** The answer of a list, without what only its page has limited it to. */
async function withoutOwnLimits(
  transport: Transport,
  operation: PlanOperation,
  sent: PlanOperation,
  answer: Exchange,
): Promise<{ answer: Exchange; sent: PlanOperation; limits?: string | undefined }> {
  const found = answer.ok && !isWrite(operation) ? limitsOf(operation, sent, answer) : [];
  if (found.length === 0) return { answer, sent, limits: noteOfSearchOn(operation, answer) };
  const open = without(found, sent);
  const chosen = widerOf(found, answer, await readAgain(transport, open));
  return { ...chosen, sent: chosen.answer === answer ? sent : open };
}

/** Sends one operation, records the answer, and throws when the answer is a failure. */
export async function execApiRequest(
  run: Run,
  transport: Transport,
  operation: PlanOperation,
): Promise<Exchange> {
  const whole = await withFormFields(transport, operation);
  const first = await sendWithRetry(run, isWrite(operation) ? transport : readingOnly(transport), whole);
  const { answer, sent, limits } = await withoutOwnLimits(transport, operation, whole, first);
  const { status, ok } = answer;
  const { contractId = "", maxChars, expectStatus } = operation;
  const [label, method, url] = [labelOf(operation), methodOf(operation), redactUrl(operation.url ?? "")];
  const body = await toldBody(run, transport, operation, answer);
  const readOther = (other: PlanOperation) => readAgain(transport, other).then((further) => further?.body);
  const goesOn = ok && !isWrite(operation) && (await noteOfFurtherPages(sent, answer, readOther));
  const isInWords = typeof body === "string" && (isForm(operation) || /^\s*</.test(answer.text));
  const unconfirmed =
    ok && isWrite(operation) && isInWords
      ? doubtAboutForm({
          html: answer.text,
          said: body,
          // Not as the page's own charset has it.
          body: typeof whole.body === "string" ? whole.body : (requestOf(whole).body ?? ""),
          before: whole.formHtml,
        })
      : undefined;
  run.sinks.apiResponses.push({
    ...{ label, contractId, method, url, status, ok },
    ...(limits && { limits }),
    ...(goesOn && { goesOn }),
    ...(unconfirmed && { unconfirmed: unconfirmed.slice(0, DOUBT_CHARS) }),
    body,
  });
  if (operation.extract !== false)
    run.sinks.extracted.push({ label, text: stringifyApiBody(body, maxChars || EXTRACT_CHARS) });
  run.sinks.events.push({ type: "apiRequest", method, url, status, ...run.via });

  assertNotStale(answer);
  if (expectStatus && status !== expectStatus)
    throw new OperationError(
      "API_STATUS_MISMATCH",
      `API response status ${status} did not match expected ${expectStatus}`,
    );
  if (!isWrite(operation)) {
    if (ok && body === "" && status !== 204 && method !== "HEAD") throw new Error(EMPTY_ANSWER);
    return answer;
  }
  if (status >= 400 && !expectStatus)
    throw new Error(`API responded ${status} to a write\n${stringifyApiBody(body, REASON_CHARS)}`.trim());
  if (ok && tellsOfFailure(body))
    throw new Error(`The system answered that the write has failed\n${stringifyApiBody(body, REASON_CHARS)}`);
  return answer;
}
