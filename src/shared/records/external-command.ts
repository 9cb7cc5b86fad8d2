import type { Attachment } from "./attachment.ts";

export type ExternalCommandMode = "steer" | "queue";

/** "dispatch_unknown" was with the engine when the application died, and is never run again. */
export type ExternalCommandState =
  "admitted" | "dispatching" | "dispatch_unknown" | "engine_accepted" | "terminal";

/** One command of a paired phone, as it asks for admission. Both devices and the key are its identity. */
export type ExternalCommandEnvelope = {
  readonly commandId: string;
  readonly idempotencyKey: string;
  readonly correlationId: string;
  /** Computed here: a hash that the phone sends is not read. */
  readonly payloadHash: string;
  readonly tovixSessionId: string;
  readonly desktopDeviceId: string;
  readonly mobileDeviceId: string;
  readonly remoteSessionId: string;
  readonly text: string;
  /** How many the phone sent; `files` has those that could be written. */
  readonly attachmentCount: number;
  readonly files: readonly Attachment[];
  readonly mode: ExternalCommandMode;
  readonly sourceSequence: number | null;
};

/** What a caller knows against a command. */
export type ExternalCommandChecks = { readonly sessionExists?: boolean; readonly sessionOwned?: boolean };

/** An admitted command. Its turn's row keeps a copy of it as it was at the admission. */
export type ExternalCommandRecord = {
  readonly schemaVersion: 1;
  readonly tovixSessionId: string;
  readonly commandId: string;
  readonly idempotencyKey: string;
  readonly correlationId: string;
  readonly payloadHash: string;
  readonly desktopDeviceId: string | null;
  readonly mobileDeviceId: string;
  readonly remoteSessionId: string | null;
  readonly sourceSequence: number | null;
  readonly requestedMode: ExternalCommandMode;
  readonly effectiveMode: "queue";
  readonly downgradeReason: string | null;
  readonly state: ExternalCommandState;
  readonly dispatchAttemptedAt?: null;
  readonly engineAcceptedAt: number | null;
  readonly queueItemId: string | null;
  readonly turnId: string | null;
  readonly ownership: { readonly source: "mobile"; readonly mobileDeviceId: string };
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly terminalType: string | null;
  readonly terminalError: string | null;
  readonly retainUntil?: string;
  readonly outcomeUnknown?: boolean;
  readonly dispatchAttemptId?: string | null;
  readonly dispatchStartedAt?: number | null;
  readonly terminalAt?: number | null;
};

export type ExternalCommandAdmission = { readonly ok: true } & Required<
  Pick<
    ExternalCommandRecord,
    | "commandId"
    | "idempotencyKey"
    | "correlationId"
    | "state"
    | "requestedMode"
    | "effectiveMode"
    | "downgradeReason"
    | "queueItemId"
    | "turnId"
    | "outcomeUnknown"
    | "dispatchAttemptId"
    | "dispatchStartedAt"
    | "engineAcceptedAt"
    | "terminalAt"
    | "terminalType"
    | "terminalError"
  >
>;

export type ExternalCommandAnswer =
  ExternalCommandAdmission | { readonly ok: false; readonly code: string; readonly subcode?: string };
