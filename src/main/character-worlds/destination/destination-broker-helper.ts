/**
 * The process that writes exported cards. It works in the one folder that the user approved and names files
 * relative to it, so no link or rename on the way to that folder can lead a write elsewhere.
 */
import { statSync } from "node:fs";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import { codeOf, identity } from "../file-access/index.ts";
import { exportError } from "./errors.ts";
import { AUTH_VARIABLE, BROKER_PROTOCOL_VERSION } from "./protocol.ts";
import { ReservedFiles } from "./reserved-files.ts";

const MAX_MESSAGE_KEYS = 6;
const MAX_ID_LENGTH = 96;
const EXIT_NOT_STARTED_BY_BROKER = 70;

const auth = process.env[AUTH_VARIABLE] ?? "";
// Once it is deleted, later reads of the environment and child processes that inherit it no longer
// find the value.
delete process.env[AUTH_VARIABLE];
// A value of 63 characters is refused and one of 64 accepted. Without an IPC channel there is
// nobody to answer.
if (auth.length < 64 || !process.send) process.exit(EXIT_NOT_STARTED_BY_BROKER);

const files = new ReservedFiles();

const isRequestId = (id: unknown): id is string =>
  typeof id === "string" && id !== "" && id.length <= MAX_ID_LENGTH;

/**
 * Nothing here is awaited, so one request is finished before the next begins. Each refusal is
 * thrown, and the message listener turns it into an answer.
 */
function serve(message: Record<string, unknown>): object {
  const { id, type } = message;
  if (Object.keys(message).length > MAX_MESSAGE_KEYS || message.auth !== auth || !isRequestId(id))
    throw exportError("EXPORT_BROKER_PROTOCOL");
  const payload = fieldsOf(message.payload);
  switch (type) {
    case "reserve":
      return files.reserve(payload.fileName, id);
    case "write":
      return files.write(payload.reservationId, payload.bytes);
    case "commit":
      return files.commit(payload.reservationId);
    case "release":
      return files.release(payload.reservationId);
    // The id meant here is that of an earlier `reserve` request, which is why `reserve` hands its
    // `id` on to the files.
    case "cancelRequest":
      if (!isRequestId(payload.requestId)) throw exportError("EXPORT_BROKER_PROTOCOL");
      return files.cancelRequest(payload.requestId);
    case "close":
      // A throw here skips the `isLast` argument of `send`, so the helper keeps running after a
      // failed close.
      if (!files.close()) throw exportError("EXPORT_CLOSE_FAILED");
      return { closed: true };
    default:
      throw exportError("EXPORT_BROKER_PROTOCOL", "Unknown broker request");
  }
}

function cleanUpAndExit(): never {
  files.close();
  process.exit(0);
}

/** A message that cannot be sent means that the parent has gone. */
function send(message: object, isLast = false): void {
  // The exit waits for this callback, since leaving earlier could lose the answer to `close`.
  process.send?.({ auth, ...message }, (failure: Error | null) => {
    if (failure || isLast) cleanUpAndExit();
  });
}

process.on("message", (received) => {
  const message = fieldsOf(received);
  // Read before the checks, so that a refused message can still be answered under its own id.
  const id = textOf(message.id).slice(0, MAX_ID_LENGTH);
  try {
    send({ id, ok: true, result: serve(message) }, message.type === "close");
  } catch (error) {
    const code = codeOf(error) || "EXPORT_BROKER_FAILURE";
    send({ id, ok: false, error: { code, message: "Destination broker operation failed" } });
  }
});
process.on("disconnect", cleanUpAndExit);
process.on("SIGTERM", cleanUpAndExit);
process.on("SIGINT", cleanUpAndExit);

// Sent last, when the listeners are in place to take the parent's first request.
send({
  kind: "hello",
  version: BROKER_PROTOCOL_VERSION,
  identity: identity(statSync(".", { bigint: true })),
});
