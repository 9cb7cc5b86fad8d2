/*
 * Wraps the engine's HTTP client in a session object bound to one folder. A call gets the folder
 * added to its parameters, waits in `bounded` under the time limit of its operation, and is then
 * unwrapped to its data or thrown as an `EngineCallError`. When a call that others depend on times
 * out, the caller's `endIfHung` probe decides between giving up, waiting on and reporting a hung
 * engine. The timeout text made by `withCallTimeout` is also what `bounded` recognises a late call
 * by.
 */
import { failWhenLate } from "../../../shared/time-limit/index.ts";
import { listOf } from "../../../shared/values/index.ts";
import { errorMessage, isPlainRecord } from "../../base/index.ts";
import { dropTokensOfMessages } from "./call-tokens.ts";
import type { EngineAnswer, EngineClient, SessionParameters } from "./client-types.ts";
import type { OpencodeSdkSession, PageResult, SdkOperation, SummaryBody } from "./types.ts";

export type SdkTimeouts = Readonly<Partial<Record<SdkOperation, number>>>;

/**
 * Holds for operations with no entry below, such as `fork` and `removeMessage`, and for an entry
 * of 0.
 */
const DEFAULT_TIMEOUT_MS = 15_000;

export const SDK_CALL_TIMEOUTS_MS: SdkTimeouts = {
  health: 5000,
  status: 5000,
  get: 10_000,
  create: 30_000,
  promptAsync: 30_000,
  summarize: 30_000,
  messages: 15_000,
  abort: 10_000,
  revert: 15_000,
  unrevert: 15_000,
  respondPermission: 10_000,
  respondQuestion: 10_000,
};

/** The engine answered a call with a failure. */
export class EngineCallError extends Error {
  /** The HTTP status; undefined when no answer came. */
  readonly status: number | undefined;

  constructor(message: string, status: number | undefined, cause: unknown) {
    super(message, { cause });
    this.name = "EngineCallError";
    this.status = status;
  }
}

/** A call got no answer, nor did the probes after it: the engine's process has been ended. */
export class EngineHungError extends Error {
  constructor(cause: unknown) {
    super("engine health check failed (wedged or unreachable)", { cause });
    this.name = "EngineHungError";
  }
}

/** Calls that others depend on. Status, health, abort and replies have callers that judge a silence themselves. */
const PROBED_OPERATIONS: ReadonlySet<SdkOperation> = new Set([
  "get",
  "create",
  "promptAsync",
  "messages",
  "revert",
  "unrevert",
  "fork",
]);

/**
 * The calls before a prompt. An engine that is still opening the folder answers none of them, for long on a slow
 * computer, while its health shows that it lives.
 */
const PATIENT_OPERATIONS: ReadonlySet<SdkOperation> = new Set(["get", "create", "messages"]);
/**
 * Counted in whole rounds, without the time that the probes take. `get` gives up after 20 rounds
 * of 10000 ms; `create`, at 30000 ms a round, after 7, which is 210000 ms.
 */
const PATIENCE_MS = 200_000;

/** True only when the engine itself said that it doesn't hold the session or message that a call named. */
export function isEngineNotFound(error: unknown): boolean {
  // A timeout is no `EngineCallError`, and a failure without a response has no status, so neither
  // counts as "not found", whatever its text says.
  return error instanceof EngineCallError && error.status === 404;
}

/**
 * Bounds the wait for a call, not the engine's work: the call goes on, and what it brings later is dropped.
 */
export function withCallTimeout<Result>(
  call: Promise<Result>,
  timeoutMs: number,
  operation: string,
): Promise<Result> {
  // `bounded` searches the message for OPENCODE_HTTP_TIMEOUT; if the word changes here alone, late
  // calls are no longer probed or waited for.
  return failWhenLate(call, timeoutMs, `${operation} failed: OPENCODE_HTTP_TIMEOUT after ${timeoutMs}ms`);
}

/**
 * Gives the data of a framed answer, or the answer itself when it has no `data` key; null becomes
 * undefined. A record with a truthy `error` throws before its data is looked at.
 */
export function unwrapSdkResult<Data>(
  result: EngineAnswer<Data> | undefined,
  label: string,
): Data | undefined {
  if (isPlainRecord(result)) failOnError(result, label);
  // A client may be set to answer the data without its frame.
  return ((isPlainRecord(result) && "data" in result ? result.data : result) ?? undefined) as
    | Data
    | undefined;
}

/**
 * Unlike `unwrapSdkResult`, this keeps the response, because the cursor of the next page is in its
 * headers. An answer without a list gives an empty page.
 */
export function unwrapSdkPageResult(result: unknown, label: string): PageResult {
  if (Array.isArray(result)) return { data: result, response: undefined };
  if (!isPlainRecord(result)) return { data: [], response: undefined };
  failOnError(result, label);
  return {
    data: listOf(result.data),
    response: result.response instanceof Response ? result.response : undefined,
  };
}

export function summarizeParams(
  directory: string,
  sessionID: string,
  body: SummaryBody = {},
): SessionParameters<"summarize"> {
  // Empty ids are left out. `auto` goes by the presence of its key, so `{ auto: undefined }` is
  // sent as false, while a body without the key sends nothing.
  return {
    ...inFolder(directory),
    sessionID,
    ...(body.providerID ? { providerID: body.providerID } : {}),
    ...(body.modelID ? { modelID: body.modelID } : {}),
    ...("auto" in body ? { auto: Boolean(body.auto) } : {}),
  };
}

/** The one place that knows the parameters and results of the engine's HTTP client. */
export function createOpencodeSdkSession(
  client: EngineClient,
  directory: string,
  options: {
    readonly timeouts?: SdkTimeouts;
    /** Asked after a call has timed out. True when the engine was found hung and has been ended. */
    readonly endIfHung?: () => Promise<boolean>;
  } = {},
): OpencodeSdkSession {
  // Checked at once, so a client without sessions fails here; the other resources are checked when
  // a call needs them.
  const session = required(client.session, "session");
  const folder = inFolder(directory);
  const timeouts = { ...SDK_CALL_TIMEOUTS_MS, ...options.timeouts };
  // Takes a call that is already under way. Each round waits for the same promise again and sends
  // nothing anew, so patience can't create a second session.
  async function bounded<Answer>(operation: SdkOperation, call: Promise<Answer>): Promise<Answer> {
    const timeoutMs = timeouts[operation] || DEFAULT_TIMEOUT_MS;
    for (let waitedMs = timeoutMs; ; waitedMs += timeoutMs) {
      try {
        // The `await` is needed: without it a rejection would leave the function and miss the
        // catch below.
        return await withCallTimeout(call, timeoutMs, operation);
      } catch (error) {
        const isLate = errorMessage(error).includes("OPENCODE_HTTP_TIMEOUT");
        if (!isLate || !PROBED_OPERATIONS.has(operation) || !options.endIfHung) throw error;
        // Probed after each late round and before patience is weighed, so a hung engine ends the
        // wait at once. If the probe itself fails, its error goes to the caller in place of the
        // timeout.
        if (await options.endIfHung()) throw new EngineHungError(error);
        // An engine that lives gets another round for the patient operations alone; a late
        // `promptAsync` fails after its first.
        if (!PATIENT_OPERATIONS.has(operation) || waitedMs >= PATIENCE_MS) throw error;
      }
    }
  }
  // The operation picks the time limit and names a timeout; the label names a failure that the
  // engine reported. A permission reply can thus fail as "respondPermission failed" or as
  // "permission.reply failed".
  const run = async <Data>(
    operation: SdkOperation,
    call: Promise<EngineAnswer<Data>>,
    label = `session.${operation}`,
  ) => unwrapSdkResult(await bounded(operation, call), label);

  return {
    get: (sessionID) => run("get", session.get({ ...folder, sessionID })),
    // The parameters are spread last, so a `directory` among them would win over the session's
    // folder.
    create: (parameters = {}) => run("create", session.create({ ...folder, ...parameters })),
    async promptAsync(sessionID, body) {
      await run("promptAsync", session.promptAsync({ ...folder, sessionID, ...body }));
    },
    async summarize(sessionID, body) {
      if (!session.summarize) throw missing("session.summarize");
      return await run("summarize", session.summarize(summarizeParams(directory, sessionID, body)));
    },
    status: () => run("status", session.status({ ...folder })),
    async messages(sessionID, { limit, before } = {}) {
      const page = {
        ...(Number.isInteger(limit) ? { limit } : {}),
        ...(before ? { before } : {}),
      };
      // Goes through `bounded` and not `run`, which would return the data alone and lose the
      // response that the page carries.
      const call = session.messages({ ...folder, sessionID, ...page });
      const answer = await bounded("messages", call);
      dropTokensOfMessages(answer?.data);
      return unwrapSdkPageResult(answer, "session.messages");
    },
    abort: (sessionID) => run("abort", session.abort({ ...folder, sessionID })),
    revert: (sessionID, messageID) => run("revert", session.revert({ ...folder, sessionID, messageID })),
    unrevert: (sessionID) => run("unrevert", session.unrevert({ ...folder, sessionID })),
    async fork(sessionID, messageID) {
      if (!session.fork) throw missing("session.fork");
      return await run("fork", session.fork({ ...folder, sessionID, messageID }));
    },
    async removeMessage(sessionID, messageID) {
      if (!session.deleteMessage) throw missing("session.deleteMessage");
      return await run("removeMessage", session.deleteMessage({ ...folder, sessionID, messageID }));
    },
    async respondPermission(sessionID, permissionID, decision) {
      const permission = required(client.permission, "permission");
      if (permission.reply) {
        const { message, ...terms } = decision;
        // Spreading an undefined or empty message adds no key.
        const answer = { ...folder, requestID: permissionID, ...terms, ...(message && { message }) };
        return await run("respondPermission", permission.reply(answer), "permission.reply");
      }
      if (!permission.respond) throw missing("permission");
      // The older call names the session too, calls the reply `response`, and has no place for the
      // decision's message.
      const answer = { ...folder, sessionID, permissionID, response: decision.reply };
      return await run("respondPermission", permission.respond(answer), "permission.respond");
    },
    async respondQuestion(requestID, answers) {
      const question = required(client.question, "question");
      return await run(
        "respondQuestion",
        question.reply({ ...folder, requestID, answers: answers.map((answer) => [...answer]) }),
        "question.reply",
      );
    },
    async waitingPermissions() {
      // A client that can't list gives an empty list instead of an error, so an empty result
      // doesn't prove that nothing waits.
      const list = client.permission?.list?.({ ...folder });
      return list ? await run("waitingPermissions", list, "permission.list") : [];
    },
    async waitingQuestions() {
      const list = client.question?.list?.({ ...folder });
      return list ? await run("waitingQuestions", list, "question.list") : [];
    },
    async health() {
      // Sent without the folder, unlike the other calls.
      return await run("health", required(client.global, "global").health({}), "global.health");
    },
  };
}

function inFolder(directory: string): { directory?: string } {
  // An empty directory leaves the key out altogether, so spreading the result adds nothing.
  return directory ? { directory } : {};
}

function required<Resource>(resource: Resource | undefined, name: string): Resource {
  if (!resource) throw missing(name);
  return resource;
}

function missing(resource: string): Error {
  // Returns the error for the caller to throw, so that TypeScript sees the `throw` and narrows the
  // optional method after it.
  return new Error(`Tovix runtime client has no ${resource} resource`);
}

function failOnError(result: Readonly<Record<string, unknown>>, label: string): void {
  const { error, response } = result;
  // A falsy `error`, such as null or an empty string, counts as success.
  if (!error) return;
  const status = response instanceof Response ? response.status : undefined;
  throw new EngineCallError(`${label} failed: ${errorDetail(error)}`, status, error);
}

function errorDetail(error: unknown): string {
  if (typeof error === "string") return error;
  // The error is truthy here, so reading a field of it can't throw, even on a number. Without a
  // usable message the whole value is shown: `{ name: "NotFoundError" }` becomes its JSON.
  const message = (error as { message?: unknown }).message;
  return typeof message === "string" && message ? message : JSON.stringify(error);
}
