import type { EngineLimits } from "../../../shared/records/index.ts";
import type { ProductEnvironment } from "../../config/index.ts";
import type {
  ModelConfigDiagnostics,
  ModelConfigOptions,
  ModelConfigServices,
  ModelEnvironment,
  ModelReference,
  ModelRouteSummary,
} from "../../models/index.ts";
import type { PermissionModeId } from "../../preferences/index.ts";

/** A tool server as the engine starts it. */
export interface McpServerEntry {
  /** How long the engine waits for a call, in ms. A minute without it. */
  readonly timeout?: number;
  /** Of a learned web system: the tools that run unasked, by the engine's names for them. */
  readonly readingTools?: readonly string[];
  readonly command: string;
  readonly args: readonly string[];
  readonly env: Readonly<Record<string, string>>;
}

export type McpServerMap = Readonly<Record<string, McpServerEntry>>;

/** The tool servers of a conversation, as stored in the tool-server file. */
export interface McpServerList {
  readonly mcpServers: McpServerMap;
}

export interface EngineConfigOptions extends ModelConfigOptions {
  readonly tovixEnv?: ProductEnvironment;
  readonly mcpServers?: McpServerMap;
  /** Absolute paths of engine plug-ins, in load order. */
  readonly pluginPaths?: readonly string[];
  /** Folders for the engine's own skill registry. */
  readonly skillPaths?: readonly string[];
  readonly disallowedTools?: readonly string[];
  readonly engineLimits?: EngineLimits | undefined;
  /** Persona of the engine's sub-agents. */
  readonly subagentPrompt?: string;
}

export interface SharedConfigOptions extends EngineConfigOptions {
  /** Persona of the agents that the user talks to. */
  readonly basePrompt?: string;
  /** The plug-in through which the host decides on every command. With it named, none runs unless it loads. */
  readonly toolGatePath?: string;
  /** Starts the commands that the gate has let through; the engine's own choice unless given. */
  readonly commandLauncher?: string;
}

export interface ConversationConfigOptions extends EngineConfigOptions {
  readonly permissionMode?: PermissionModeId;
  /** Persona of the agents that the user talks to. Without one, `instructionsPaths` count. */
  readonly agentPrompt?: string;
  readonly instructionsPaths?: readonly string[];
}

export type EngineConfigResult =
  | {
      readonly ok: true;
      readonly model: ModelReference;
      /** The document as compact JSON. The same options always give the same text. */
      readonly configContent: string;
      readonly diagnostics: ModelConfigDiagnostics;
    }
  | {
      readonly ok: false;
      readonly reason: string;
      readonly model: null;
      readonly configContent: null;
      readonly diagnostics: { readonly modelRoute: ModelRouteSummary };
    };

export interface ConfigFingerprints {
  /** Empty when the document cannot be parsed: an empty fingerprint never causes a restart. */
  readonly modelConfigFingerprint: string;
  readonly toolConfigFingerprint: string;
}

/** For a log line: names of options only, never their values. */
export interface ModelConfigAudit {
  readonly model: string;
  readonly provider: string;
  readonly providerOptions: string;
  readonly modelOptions: string;
}

export interface ToolServerServices {
  /** The address and token of the connector bridge while it runs in this process, else nothing. */
  getConnectorBridgeEnvSync(): Readonly<Record<string, string>>;
  /** Without one the model is offered no tools for mail. */
  hasMailAccount(): boolean;
  /** The secret that limits background jobs to their conversation; made when there is none yet. */
  ensureLongTaskSecret(): string;
}

export interface RuntimeIdentityAccess {
  readonly secret: string;
  readonly registryPath: string;
}

export interface ProcessJobsOptions {
  readonly longTaskDbPath?: string;
  readonly scopeSecret?: string;
}

export interface ToolServerRequest {
  /** The platform bundle's runtime folder; empty when there is none. */
  readonly bundleRuntimeDir?: string;
  /** Where the list is written; it holds secrets. */
  readonly outputPath: string;
  /** Chooses the learned web systems. Without a list all of them take part. */
  readonly activeSkillIds?: readonly string[] | null;
  /** What the tool broker may know of its conversation. */
  readonly brokerContext?: unknown;
  /** The folder of the installed runtime pack for web automation. */
  readonly webAutomationPackDir?: string;
  readonly runtimeIdentity?: RuntimeIdentityAccess | null;
  readonly processJobs?: ProcessJobsOptions;
  /** Where the built scripts of our own tool servers lie; the application's build unless given. */
  readonly scriptsDir?: string;
}

export interface SpawnEnvServices
  extends ModelEnvironment,
    Pick<ToolServerServices, "getConnectorBridgeEnvSync"> {
  /** Makes sure that scripts find a `node` that is the application's own. */
  ensureRuntimeNodeShim(): unknown;
  runtimeBinDir(): string;
  /** Makes sure that what git starts finds the user's own programs first. Answers the folder for that; empty for none. */
  ensureGitLauncher(): string;
  /** Makes sure that commands find a `zip` that knows names in any script. */
  ensureZipLauncher(): void;
  getRuntimePathEntries(): readonly string[];
  getRuntimePythonPaths(): readonly string[];
  getRuntimeEnvExtras(): Readonly<Record<string, string>>;
  bundledPacksRootCandidates(): readonly string[];
}

/** Everything that this area asks of its neighbours; each operation names the part that it needs. */
export interface EngineConfigServices extends ModelConfigServices, ToolServerServices, SpawnEnvServices {}
