export interface SdkRuntimeEvent {
  readonly protocolVersion: 1;
  /** Rises from event to event. Pass it as `afterCursor` to go on after this one. */
  readonly cursor: number;
  /** Such as "turn.started", "assistant.delta" or "turn.completed". */
  readonly type: string;
  readonly sessionId: string;
  readonly turnId: string;
  readonly taskRunId: string;
  /** Milliseconds since the epoch. */
  readonly ts: number;
  readonly payload: Readonly<Record<string, unknown>>;
}

export interface SdkRunInput {
  readonly prompt?: string;
  /** A command of the composer, without its slash. The prompt is then its arguments. */
  readonly command?: string;
  readonly sessionId?: string;
  readonly resume?: string;
  /** The folder of a new conversation; by default the caller's current folder. */
  readonly workspace?: string;
  /** Of a new conversation on the desktop. */
  readonly title?: string;
  readonly permissionMode?: "plan" | "ask" | "full";
  readonly deniedTools?: readonly string[];
  readonly allowedTools?: readonly string[];
  /** How often the model may be called before it has to answer. */
  readonly maxTurns?: number;
  readonly model?: string;
  /** Runs in a copy of the named conversation. */
  readonly fork?: boolean;
  readonly timeoutMs?: number;
  readonly afterCursor?: number;
  /** The caller's own key, by which `cancel` finds the run. */
  readonly taskRunId?: string;
  /** For a child run only. It is never sent to the desktop. */
  readonly env?: Readonly<Record<string, string>>;
}

/** The server's answer, or for a child run whether there was anything to do. */
export type SdkAnswer = Readonly<Record<string, unknown>> | boolean;

/** Where turns run. Nothing starts before the first event is asked for. */
export interface SdkTransport {
  run(input: SdkRunInput): AsyncIterable<object>;
  cancel?(id: string): SdkAnswer | Promise<SdkAnswer>;
  steer?(id: string, text: string): SdkAnswer | Promise<SdkAnswer>;
  checkpoint?(id: string): Promise<SdkAnswer>;
}

export interface BuiltInTransport extends Required<SdkTransport> {
  run(input: SdkRunInput): AsyncGenerator<SdkRuntimeEvent, void>;
}

export interface SdkOptions {
  readonly transport?: SdkTransport;
  /** The discovery file of the desktop application. */
  readonly controlFile?: string;
  /** The program that runs the headless runner; by default the one that runs the SDK. */
  readonly command?: string;
  /** The headless runner's script. */
  readonly cliPath?: string;
  /** For every child run. */
  readonly env?: Readonly<Record<string, string>>;
}
