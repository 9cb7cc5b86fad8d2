/*
 * Turns one text from the phone into a call on PhoneOperations and the frame that answers it.
 * handleRelayCommandFrame parses the text and sorts it by type: selections, interruptions and
 * requests are answered directly, while a command passes the limits, has its attachments written
 * and then goes to the admission. Other frames that name a strange phone get silence; a command
 * goes on with the mismatch marked, so that its sender receives a code. What selections,
 * interruptions and admissions throw becomes a reply as well.
 */
import type {
  ExternalCommandAnswer,
  ExternalCommandChecks,
  ExternalCommandEnvelope,
} from "../../../shared/records/index.ts";
import {
  fieldsOf,
  type LooseRecord,
  listOf,
  numberOf,
  parseJson,
  plainText,
} from "../../../shared/values/index.ts";
import { errorMessage, getLogger, sha256Hex } from "../../base/index.ts";
import type { WrittenFile } from "./attachments.ts";

const SUPPORTED_PROTOCOL_VERSION = 1;
const MAX_COMMAND_TEXT = 8_000;
const MAX_ATTACHMENTS = 6;
const STAMP_CHARS = 16;

/** One message to the phone. */
export type Frame = { readonly type: string; readonly [member: string]: unknown };

/** All that a phone can do here. Null stands for something that does not exist or cannot be chosen. */
export interface PhoneOperations {
  admit(envelope: ExternalCommandEnvelope, checks: ExternalCommandChecks): Promise<ExternalCommandAnswer>;
  interrupt(): { readonly ok: boolean };
  getSessionContext(): Frame | null;
  getSessionList(): Frame;
  selectSession(sessionId: string): Frame | null;
  getProjectList(): Frame;
  selectProject(projectId: string): Frame | null;
  /**
   * Returns just the files that exist afterwards, so a shorter list than `attachments` means that
   * some were dropped.
   */
  materializeAttachments(attachments: readonly unknown[], stamp: string): WrittenFile[];
}

/** The two ends of a grant. The phone's id is empty when the service named none. */
export interface PairedDevices {
  readonly desktopDeviceId: string;
  readonly mobileDeviceId: string;
}

const log = getLogger("mobile-pairing");

/** The reply to one text of the phone, if it has one. Everything up to the admission happens before any wait. */
export async function handleRelayCommandFrame(
  raw: string,
  operations: PhoneOperations,
  devices: PairedDevices,
): Promise<Frame | null> {
  const parsed = parseJson(raw);
  // JSON has no undefined, so this value marks a text that does not parse without being mistaken
  // for a valid `null`.
  if (parsed === undefined) return { type: "relay.error", code: "COMMAND_FRAME_MALFORMED" };
  const frame = fieldsOf(parsed);
  if (frame.type === "command") return command(frame, operations, devices);
  // Only a command must name its phone.
  if (frame.mobileDeviceId && !isOfPairedPhone(frame, devices)) return null;
  switch (frame.type) {
    case "interrupt":
      return interrupt(frame, operations);
    case "session.request":
      return operations.getSessionContext();
    case "sessions.request":
      return operations.getSessionList();
    case "projects.request":
      return operations.getProjectList();
    case "session.select":
      return select("session", frame, (id) => operations.selectSession(id));
    case "project.select":
      return select("project", frame, (id) => operations.selectProject(id));
    default:
      return null;
  }
}

/**
 * Without a known id for the paired phone every frame passes. With one, a command that names no
 * phone counts as a stranger's.
 */
const isOfPairedPhone = (frame: LooseRecord, { mobileDeviceId }: PairedDevices): boolean =>
  !mobileDeviceId || plainText(frame.mobileDeviceId) === mobileDeviceId;

/**
 * Builds the field, type and code from `kind`: "session" reads sessionId and refuses with
 * SESSION_NOT_FOUND in a session.select.ack. A successful choice answers with its own frame, not
 * with an ack.
 */
function select(
  kind: "session" | "project",
  frame: LooseRecord,
  choose: (id: string) => Frame | null,
): Frame {
  const id = plainText(frame[`${kind}Id`]);
  const refusal = (reason: string) => ({
    type: `${kind}.select.ack`,
    ok: false,
    [`${kind}Id`]: id,
    code: `${kind.toUpperCase()}_${reason}`,
  });
  if (!id) return refusal("INVALID");
  try {
    return choose(id) ?? refusal("NOT_FOUND");
  } catch (error) {
    log.warn("the phone's choice failed: %s", errorMessage(error));
    return refusal("SELECT_ERROR");
  }
}

function interrupt(frame: LooseRecord, operations: PhoneOperations): Frame {
  const type = "interrupt.ack";
  const correlationId = plainText(frame.correlationId) || null;
  try {
    // The turn id is merely echoed. interrupt takes no argument, so the phone cannot pick a turn
    // by it.
    return { type, ok: operations.interrupt().ok, turnId: frame.turnId ?? null, correlationId };
  } catch (error) {
    log.warn("mobile interrupt failed: %s", errorMessage(error));
    return { type, ok: false, correlationId, code: "INTERRUPT_ERROR", detail: errorMessage(error) };
  }
}

/**
 * The limits are checked before anything is hashed or written, so an oversized command leaves no
 * trace but a log line. Without a wait before admit, frames handed over one after another reach
 * the admission in that order.
 */
async function command(
  frame: LooseRecord,
  operations: PhoneOperations,
  devices: PairedDevices,
): Promise<Frame> {
  const commandId = plainText(frame.commandId);
  const correlationId = plainText(frame.correlationId) || commandId;
  const text = plainText(frame.text);
  const attachments = listOf(frame.attachments);
  const rejected = (code: string): Frame => {
    log.warn("mobile command rejected: correlation=%j command=%j code=%s", correlationId, commandId, code);
    return {
      type: "command.rejected",
      commandId: commandId || null,
      correlationId: correlationId || null,
      code,
    };
  };
  // A missing version counts as 1. A text that is no number becomes NaN, which equals nothing and
  // is refused too.
  if (Number(plainText(frame.protocolVersion) || 1) !== SUPPORTED_PROTOCOL_VERSION)
    return rejected("CLIENT_UPGRADE_REQUIRED");
  if (text.length > MAX_COMMAND_TEXT) return rejected("COMMAND_TEXT_TOO_LARGE");
  if (attachments.length > MAX_ATTACHMENTS) return rejected("ATTACHMENT_COUNT_EXCEEDED");
  // Either text or an attachment is enough. A text of blanks gets past this and is left to the
  // admission.
  if (!commandId || (!text && attachments.length === 0)) return rejected("COMMAND_INVALID");

  const mobileDeviceId = plainText(frame.mobileDeviceId);
  const sessionOwned = isOfPairedPhone(frame, devices);
  const idempotencyKey = plainText(frame.idempotencyKey) || commandId;
  const payloadHash = payloadHashFor(text, attachments);
  // The same phone, key and content give the same stamp, so a repetition finds its files already
  // written. Changed content gets new names and cannot overwrite the earlier files.
  const stamp = sha256Hex(`${mobileDeviceId} ${idempotencyKey} ${payloadHash}`).slice(0, STAMP_CHARS);
  try {
    // A stranger's attachments are not written; the envelope still tells how many there were.
    const files =
      sessionOwned && attachments.length > 0 ? operations.materializeAttachments(attachments, stamp) : [];
    const envelope: ExternalCommandEnvelope = {
      commandId,
      idempotencyKey,
      correlationId,
      payloadHash,
      tovixSessionId: plainText(frame.tovixSessionId),
      desktopDeviceId: devices.desktopDeviceId,
      mobileDeviceId,
      remoteSessionId: plainText(frame.remoteSessionId),
      text,
      attachmentCount: attachments.length,
      files,
      mode: frame.mode === "steer" ? "steer" : "queue",
      sourceSequence: numberOf(frame.sourceSequence),
    };
    const answer = await operations.admit(envelope, { sessionOwned });
    if (!answer.ok) return rejected(answer.code);
    log.info("mobile command admitted: correlation=%j command=%j", answer.correlationId, answer.commandId);
    return {
      type: "command.admitted",
      commandId: answer.commandId,
      correlationId: answer.correlationId,
      attachmentStatus: attachmentStatus(attachments.length, files.length),
      attachmentCount: attachments.length,
      materializedFileCount: files.length,
      state: answer.state,
      requestedMode: answer.requestedMode,
      effectiveMode: answer.effectiveMode,
      downgradeReason: answer.downgradeReason,
    };
  } catch (error) {
    // Covers failures in writing the files as well as in the admission. `rejected` also logs the
    // code.
    return { ...rejected("COMMAND_ADMISSION_ERROR"), detail: errorMessage(error) };
  }
}

/** Stored with every command: another spelling would turn each repetition into a conflict. */
const payloadHashFor = (text: string, attachments: readonly unknown[]): string =>
  sha256Hex(JSON.stringify({ text, attachments }));

/**
 * Compares counts only: 4 sent and 2 written is "partial", 2 of 2 is "attached".
 */
function attachmentStatus(sent: number, written: number): string {
  if (sent === 0) return "none";
  if (written === 0) return "dropped";
  return written < sent ? "partial" : "attached";
}
