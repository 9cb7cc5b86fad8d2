/*
 * Carries out a hook as a child process or an HTTP POST. Both send the envelope as JSON and read
 * the answer through `parseReply`, while the other types rely on injected executors and reject
 * without one. Every failure is thrown, and the caller decides what it means. The caller also
 * keeps the time, and ends a run through the signal.
 */
import { spawn } from "node:child_process";
import path from "node:path";
import type { Readable } from "node:stream";
import { type LooseRecord, listOf } from "../../shared/values/index.ts";
import { errorCode, killProcessTree } from "../base/index.ts";
import { proxyAwareFetch } from "../service/index.ts";
import type { HookEvent, HookType, PublicHook } from "./declaration.ts";

export interface HookEventEnvelope {
  readonly schemaVersion: 1;
  readonly type: HookEvent;
  readonly payload: LooseRecord;
  readonly ts: number;
  /** The hooks on whose behalf this run happens, ending with this one. */
  readonly chain: readonly string[];
}

/** Answers the hook's parsed reply. `signal` tells it to end what it started: the time is over, or the application. */
export type HookExecutor = (
  hook: PublicHook,
  envelope: HookEventEnvelope,
  signal: AbortSignal,
) => Promise<unknown>;

export type HookExecutors = Partial<Record<HookType, HookExecutor>>;

/**
 * A command gets those of these variables that are set, and nothing else of the application's
 * environment.
 */
const SAFE_ENV_KEYS = ["PATH", "HOME", "TMPDIR", "TEMP", "TMP", "LANG", "LC_ALL", "SystemRoot", "WINDIR"];
const MAX_OUTPUT_CHARS = 16_000;
const MAX_ERROR_CHARS = 8000;
const MAX_HTTP_REPLY_BYTES = 1024 * 1024;

export function createPublicHookExecutors(
  injected: Pick<HookExecutors, "prompt" | "agent" | "mcp"> = {},
): HookExecutors {
  // Read once, when the executors are made, so a later change of the variable does not reach them.
  // Entries are compared with `url.origin` as whole strings, so one with a path or a trailing
  // slash matches nothing.
  const origins = (process.env.TOVIX_PUBLIC_HOOK_HTTP_ORIGINS ?? "").split(",").map((entry) => entry.trim());
  const unavailable = (name: string) => () =>
    Promise.reject(new Error(`PUBLIC_HOOK_${name}_EXECUTOR_UNAVAILABLE`));
  return {
    command: runCommand,
    http: (...call) => post(origins, ...call),
    prompt: injected.prompt ?? unavailable("PROMPT"),
    agent: injected.agent ?? unavailable("AGENT"),
    mcp: injected.mcp ?? unavailable("MCP"),
  };
}

const runCommand: HookExecutor = async ({ config }, envelope, signal) => {
  // The command is a list of arguments and no shell is involved, so spaces and quotes in an
  // argument reach the program as they are.
  const [program = "", ...args] = listOf(config.command).map(String);
  if (!path.isAbsolute(program)) throw new Error("PUBLIC_HOOK_COMMAND_ABSOLUTE_PATH_REQUIRED");
  const env = Object.fromEntries(
    SAFE_ENV_KEYS.filter((name) => process.env[name]).map((name) => [name, process.env[name]]),
  );
  // In a process group of its own, so that what it started ends with it.
  const child = spawn(program, args, { env, windowsHide: true, detached: process.platform !== "win32" });
  // Waits for `close` and not `exit`, because output can still arrive after the process has
  // exited.
  const ended = new Promise<number | null>((resolve, reject) => {
    child.on("error", reject).on("close", resolve);
    // A hook need not read its input.
    child.stdin.on("error", (error) => ["EPIPE", "EOF"].includes(errorCode(error) ?? "") || reject(error));
  });
  // There is no pid when the program could not be spawned, and then the `error` event settles the
  // wait.
  signal.addEventListener("abort", () => child.pid && void killProcessTree(child.pid, { graceMs: 0 }));
  const output = keepEnd(child.stdout, MAX_OUTPUT_CHARS);
  const errors = keepEnd(child.stderr, MAX_ERROR_CHARS);
  child.stdin.end(JSON.stringify(envelope));
  const exitCode = await ended;
  // A process ended by a signal has the exit code null, so it counts as failed too.
  if (exitCode !== 0) throw new Error(errors() || `PUBLIC_HOOK_COMMAND_EXIT_${exitCode}`);
  return parseReply(output());
};

function keepEnd(stream: Readable, limit: number): () => string {
  let kept = "";
  stream.setEncoding("utf8").on("data", (piece: string) => {
    // Only the end is kept: of 20,000 characters with a limit of 16,000, the first 4,000 are lost.
    // Memory stays bounded however much the program writes.
    kept = (kept + piece).slice(-limit);
  });
  return () => kept;
}

async function post(
  allowedOrigins: readonly string[],
  ...[{ config }, envelope, signal]: Parameters<HookExecutor>
): Promise<unknown> {
  const url = new URL(String(config.url));
  if (!allowedOrigins.includes(url.origin)) throw new Error("PUBLIC_HOOK_HTTP_ORIGIN_DENIED");
  // Refusing redirects keeps a listed origin from passing the envelope on to one that is not
  // listed.
  const response = await proxyAwareFetch(url.href, {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(envelope),
    redirect: "error",
    signal,
  });
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`PUBLIC_HOOK_HTTP_${response.status}`);
  }
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of response.body ?? []) {
    // Counted piece by piece, so an oversized reply is given up at the limit instead of being held
    // in memory whole.
    size += piece.length;
    if (size > MAX_HTTP_REPLY_BYTES) throw new Error("PUBLIC_HOOK_OUTPUT_INVALID");
    pieces.push(piece);
  }
  return parseReply(Buffer.concat(pieces).toString());
}

function parseReply(text: string): unknown {
  try {
    // A hook that prints nothing has answered with an empty object, which denies nothing.
    return JSON.parse(text.trim() || "{}");
  } catch {
    // The parser's message quotes the text, and would be stored.
    throw new Error("PUBLIC_HOOK_OUTPUT_INVALID");
  }
}
