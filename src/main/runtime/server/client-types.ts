import type { OpencodeClient } from "@opencode-ai/sdk/v2/client";
import type { CommandReach } from "../../../shared/engine-plugins/index.ts";

/** A failure comes as `error`, not as a rejection. */
export interface EngineAnswer<Data> {
  readonly data?: Data;
  readonly error?: unknown;
  readonly response?: Response;
}

type DataOf<Call> = Call extends (...args: never[]) => Promise<{ data?: infer Data }>
  ? Exclude<Data, undefined>
  : never;
type ParametersOf<Call> = Call extends (parameters: infer Given) => unknown ? NonNullable<Given> : never;

/** Some calls of one of the SDK's resources, with the SDK's own parameters and data. */
type Calls<Resource extends keyof OpencodeClient, Names extends keyof OpencodeClient[Resource]> = {
  readonly [Name in Names]: (
    parameters: ParametersOf<OpencodeClient[Resource][Name]>,
  ) => Promise<EngineAnswer<DataOf<OpencodeClient[Resource][Name]>>>;
};

/** How far a command gets that the host lets through. */
export interface LaunchTerms {
  readonly reach?: CommandReach;
  /** Folders outside the workspace that it may change even when it is confined. */
  readonly openFolders?: readonly string[];
  /** A confined one can then only read the workspace, but for the assistant's own scratch files. */
  readonly isWorkspaceClosed?: boolean;
  /** Files of the workspace that a confined one cannot change, since no version holds them. */
  readonly largeFiles?: readonly string[];
  /** The conversation that runs it. */
  readonly sessionId?: string;
  /** What the model is told beside the command's result; empty for nothing. */
  readonly tellAfter?: () => Promise<string>;
}

/** What we use of the engine's HTTP client. A release that lacks a resource is told apart by its absence. */
export interface EngineClient {
  readonly session?: Calls<
    "session",
    "get" | "create" | "promptAsync" | "status" | "messages" | "abort" | "revert" | "unrevert"
  > &
    Partial<Calls<"session", "summarize" | "fork" | "prompt" | "list" | "delete" | "deleteMessage">>;
  readonly permission?: Partial<Calls<"permission", "respond" | "list">> & {
    reply?(
      parameters: ParametersOf<OpencodeClient["permission"]["reply"]> & LaunchTerms,
    ): Promise<EngineAnswer<DataOf<OpencodeClient["permission"]["reply"]>>>;
  };
  readonly question?: Calls<"question", "reply"> & Partial<Calls<"question", "list">>;
  /** Its list of sessions is the only one that reaches across projects. */
  readonly experimental?: {
    readonly session?: {
      list(parameters: {
        directory: string;
        search: string;
      }): Promise<EngineAnswer<DataOf<OpencodeClient["experimental"]["session"]["list"]>>>;
    };
  };
  readonly global?: Calls<"global", "health">;
  /** These are only asked to make the engine read what its first prompt in a folder would wait for. */
  readonly app?: Calls<"app", "agents">;
  readonly command?: Calls<"command", "list">;
  readonly config?: Calls<"config", "providers">;
  readonly mcp?: Calls<"mcp", "status">;
  readonly tool?: Calls<"tool", "list">;
}

type Sessions = OpencodeClient["session"];

export type SessionParameters<Name extends keyof Sessions> = ParametersOf<Sessions[Name]>;
export type SessionData<Name extends keyof Sessions> = DataOf<Sessions[Name]>;
