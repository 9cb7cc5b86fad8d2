/* What the control server, the SDK and the headless runner agree on. */

/** Of the event records and of the routes. A discovery file of another version is ignored. */
export const PROTOCOL_VERSION = 1;

/** The longest wait of one event poll. Clients allow a request a little longer. */
export const MAX_WAIT_MS = 30_000;

export const EVENT_PAGE_SIZE = 500;

export const CONTROL_FILE_VARIABLE = "TOVIX_RUNTIME_CONTROL_FILE";
export const CONTROL_FILE_NAME = "runtime-control.json";
export const CONTROL_FOLDER_NAME = ".tovix";

/** Starts the application for the headless runner alone. It ends by itself once no run needs it. */
export const WITHOUT_WINDOW_FLAG = "--without-window";

export const EXIT_CODES = Object.freeze({
  SUCCESS: 0,
  USAGE: 2,
  USER_INPUT_REQUIRED: 10,
  PERMISSION_DENIED: 11,
  CANCELLED: 12,
  RUNTIME_UNAVAILABLE: 20,
  TASK_FAILED: 30,
});

export type ExitCode = (typeof EXIT_CODES)[keyof typeof EXIT_CODES];

/** The discovery file: where a running application listens, and the token that it asks for. */
export interface RuntimeControlDiscovery {
  readonly protocolVersion: typeof PROTOCOL_VERSION;
  readonly url: string;
  readonly token: string;
  readonly pid: number;
  readonly updatedAt: number;
}

/** The route of the headless runner. It answers with one `UnattendedLine` a line, and blank lines in silence. */
export const UNATTENDED_RUN_ROUTE = "/v1/unattended-run";

/** A run that nobody watches, with limits that give it an engine of its own. It ends when its caller hangs up. */
export interface UnattendedRun {
  readonly workspace: string;
  /** The caller named none, and this is where it runs. */
  readonly workspaceIsDefault?: true | undefined;
  readonly prompt: string;
  readonly sessionId?: string | undefined;
  readonly fork?: boolean | undefined;
  readonly model?: string | undefined;
  readonly command?: string | undefined;
  readonly permissionMode?: string | undefined;
  readonly timeoutMs?: number | undefined;
  readonly maxTurns?: number | undefined;
  readonly allowedTools?: readonly string[] | undefined;
  readonly deniedTools?: readonly string[] | undefined;
}

export interface UnattendedEnd {
  readonly exitCode: ExitCode;
  /** Empty after a success. */
  readonly reason: string;
}

export type UnattendedLine =
  /** The turn that runs for the caller from here on. */
  | { readonly following: { readonly sessionId: string; readonly turnId: string } }
  | { readonly event: object }
  | { readonly end: UnattendedEnd };
