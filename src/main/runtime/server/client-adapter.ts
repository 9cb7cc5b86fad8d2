import { isPlainRecord } from "../../base/index.ts";
import type { EngineClient, OpencodeSdkSession, PageResult, SdkOperation, SummaryBody } from "./types.ts";

export type SdkTimeouts = Readonly<Partial<Record<SdkOperation, number>>>;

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

/** True only when the engine itself said that it doesn't hold the session or message that a call named. */
export function isEngineNotFound(error: unknown): boolean {
  return error instanceof EngineCallError && error.status === 404;
}

/**
 * Bounds the wait for a call, not the engine's work: the call goes on, and what it brings later is dropped.
 */
export async function withCallTimeout<Result>(
  call: Promise<Result>,
  timeoutMs: number,
  operation: string,
): Promise<Result> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(
      () => reject(new Error(`${operation} failed: OPENCODE_HTTP_TIMEOUT after ${timeoutMs}ms`)),
      timeoutMs,
    );
  });
  try {
    return await Promise.race([call, timeout]);
  } finally {
    clearTimeout(timer);
  }
}

export function unwrapSdkResult(result: unknown, label: string): unknown {
  if (!isPlainRecord(result)) return result ?? undefined;
  failOnError(result, label);
  return "data" in result ? result.data : result;
}

export function unwrapSdkPageResult(result: unknown, label: string): PageResult {
  if (Array.isArray(result)) return { data: result, response: undefined };
  if (!isPlainRecord(result)) return { data: [], response: undefined };
  failOnError(result, label);
  return {
    data: Array.isArray(result.data) ? result.data : [],
    response: result.response instanceof Response ? result.response : undefined,
  };
}

export function summarizeParams(
  directory: string,
  sessionID: string,
  body: SummaryBody = {},
): Record<string, unknown> {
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
  options: { readonly timeouts?: SdkTimeouts } = {},
): OpencodeSdkSession {
  const session = required(client.session, "session");
  const folder = inFolder(directory);
  const timeouts = { ...SDK_CALL_TIMEOUTS_MS, ...options.timeouts };
  const bounded = (operation: SdkOperation, call: Promise<unknown>) =>
    withCallTimeout(call, timeouts[operation] || DEFAULT_TIMEOUT_MS, operation);
  const run = async (operation: SdkOperation, call: Promise<unknown>, label = `session.${operation}`) =>
    unwrapSdkResult(await bounded(operation, call), label);

  return {
    get: (sessionID) => run("get", session.get({ ...folder, sessionID })),
    create: (parameters = {}) => run("create", session.create({ ...folder, ...parameters })),
    promptAsync: (sessionID, body) =>
      run("promptAsync", session.promptAsync({ ...folder, sessionID, ...body })),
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
      const call = session.messages({ ...folder, sessionID, ...page });
      return unwrapSdkPageResult(await bounded("messages", call), "session.messages");
    },
    abort: (sessionID) => run("abort", session.abort({ ...folder, sessionID })),
    revert: (sessionID, messageID) => run("revert", session.revert({ ...folder, sessionID, messageID })),
    unrevert: (sessionID) => run("unrevert", session.unrevert({ ...folder, sessionID })),
    async fork(sessionID, messageID) {
      if (!session.fork) throw missing("session.fork");
      return await run("fork", session.fork({ ...folder, sessionID, messageID }));
    },
    async respondPermission(sessionID, permissionID, decision) {
      const permission = required(client.permission, "permission");
      if (permission.reply) {
        const message = decision.message ? { message: decision.message } : {};
        const answer = { ...folder, requestID: permissionID, reply: decision.reply, ...message };
        return await run("respondPermission", permission.reply(answer), "permission.reply");
      }
      if (!permission.respond) throw missing("permission");
      const answer = { ...folder, sessionID, permissionID, response: decision.reply };
      return await run("respondPermission", permission.respond(answer), "permission.respond");
    },
    async respondQuestion(requestID, answers) {
      const question = required(client.question, "question");
      return await run(
        "respondQuestion",
        question.reply({ ...folder, requestID, answers }),
        "question.reply",
      );
    },
    async health() {
      return await run("health", required(client.global, "global").health(), "global.health");
    },
  };
}

function inFolder(directory: string): { directory?: string } {
  return directory ? { directory } : {};
}

function required<Resource>(resource: Resource | undefined, name: string): Resource {
  if (!resource) throw missing(name);
  return resource;
}

function missing(resource: string): Error {
  return new Error(`Tovix runtime client has no ${resource} resource`);
}

function failOnError(result: Readonly<Record<string, unknown>>, label: string): void {
  const { error, response } = result;
  if (!error) return;
  const status = response instanceof Response ? response.status : undefined;
  throw new EngineCallError(`${label} failed: ${errorDetail(error)}`, status, error);
}

function errorDetail(error: unknown): string {
  if (typeof error === "string") return error;
  const message = (error as { message?: unknown }).message;
  return typeof message === "string" && message ? message : JSON.stringify(error);
}
