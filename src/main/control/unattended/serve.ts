/*
 * Checks the request of an unattended run and answers it with a stream of JSON lines, the last of
 * which holds the run's end. A malformed request is thrown to the caller while a status can still
 * be chosen. Once the headers are out, failures become an end line instead. Sending a message and
 * replaying a conversation write through the same function.
 */
import type { ServerResponse } from "node:http";
import { z } from "zod";
import {
  EXIT_CODES,
  type UnattendedEnd,
  type UnattendedLine,
  type UnattendedRun,
} from "../../../shared/control/index.ts";
import { errorMessage, redactSecrets } from "../../base/index.ts";
import { type ControlContext, ControlRefusal } from "../types.ts";
import { followRun, replayConversation } from "./follow.ts";
import { prepareRun } from "./prepare.ts";

/** A runner whose own caller has died notices that only when it writes. */
const HEARTBEAT_MS = 2_000;

const names = z.array(z.string()).optional();
/**
 * The 32-bit bound on timeoutMs matches the longest delay setTimeout keeps; Node would fire a
 * longer one after 1 ms.
 */
const runRequest: z.ZodType<UnattendedRun> = z.object({
  workspace: z.string(),
  workspaceIsDefault: z.literal(true).optional(),
  prompt: z.string(),
  sessionId: z.string().optional(),
  fork: z.boolean().optional(),
  model: z.string().optional(),
  command: z.string().optional(),
  permissionMode: z.string().optional(),
  timeoutMs: z.int32().nonnegative().optional(),
  maxTurns: z.int32().nonnegative().optional(),
  allowedTools: names,
  deniedTools: names,
});

/** Answers the headless runner line by line, up to the run's end. */
export async function serveUnattendedRun(
  context: ControlContext,
  body: unknown,
  response: ServerResponse,
  hangUp: AbortSignal,
): Promise<void> {
  const run = runRequest.safeParse(body);
  if (!run.success) throw new ControlRefusal(400, "INVALID_REQUEST");
  // Before anything is done: a runner that gets no headers knows that nothing ran, and may ask again.
  response.writeHead(200, { "Content-Type": "application/x-ndjson", "Cache-Control": "no-store" });
  // writeHead alone holds the headers back until the first write.
  response.flushHeaders();
  const write = (line: UnattendedLine) => void response.write(`${JSON.stringify(line)}\n`);
  // These lines are empty, so a reader has to skip them.
  const heartbeat = setInterval(() => response.write("\n"), HEARTBEAT_MS);
  // The catch turns a rejection into an end, so the heartbeat is cleared and the last line written
  // after a failure too.
  const end = await runToItsEnd(context, run.data, write, hangUp).catch(endOfFailure);
  clearInterval(heartbeat);
  write({ end });
  response.end();
}

async function runToItsEnd(
  context: ControlContext,
  run: UnattendedRun,
  write: (line: UnattendedLine) => void,
  hangUp: AbortSignal,
): Promise<UnattendedEnd> {
  const { sessionId, text, options } = prepareRun(context, run);
  // prepareRun lets an empty text through only for a named conversation; with fork, the copy is
  // replayed.
  if (!text) return replayConversation(context, sessionId, write);
  const send = () => context.turns.sendUserMessage(sessionId, text, [], options);
  const { timeoutMs = 0, maxTurns = 0 } = run;
  return followRun(context, { sessionId, send, write, hangUp, timeoutMs, maxTurns });
}

function endOfFailure(error: unknown): UnattendedEnd {
  const reason = redactSecrets(errorMessage(error));
  if (error instanceof ControlRefusal && error.status === 403)
    return { exitCode: EXIT_CODES.PERMISSION_DENIED, reason };
  // A refusal other than 403 is a usage error, as is an error whose whole message is
  // INVALID_WORKDIR.
  const isCallersFault = error instanceof ControlRefusal || reason === "INVALID_WORKDIR";
  return { exitCode: isCallersFault ? EXIT_CODES.USAGE : EXIT_CODES.TASK_FAILED, reason };
}
