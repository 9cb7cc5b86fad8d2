import type { CommandReach } from "../../../shared/engine-plugins/index.ts";
import type { CodedMessage } from "../../../shared/values/index.ts";

export type PermissionVerdict = "allow" | "deny" | "ask";

/** What is at stake, for the card. */
export type RiskReason =
  | "wipes_disk_or_home"
  | "may_wipe_home"
  | "wipes_workspace"
  | "deletes"
  | "publishes"
  | "overwrites_remote"
  | "replaces_remote"
  | "deletes_remote"
  | "controls_machine"
  | "runs_download"
  | "changes_outside"
  | "reads_outside"
  | "shows_secrets"
  | "needs_network"
  | "wants_more_reach"
  | "opens_unnamed_address"
  | "opens_local_page"
  | "sends_private_words"
  | "acts_in_users_name"
  | "acts_on_page"
  | "keeps_skill"
  | "git_runs_it"
  | "opens_private"
  | "lists_private"
  | "tells_tasks"
  | "tells_mail"
  | "ends_private"
  | "changes_git"
  | "cannot_be_read";

export interface Judgement {
  readonly verdict: PermissionVerdict;
  readonly reason?: RiskReason;
  /** Of a command that runs unasked, or that needs no more once it is allowed. */
  readonly reach?: CommandReach;
  /** Outside the workspace, where a confined command may change files once it is allowed. */
  readonly openFolders?: readonly string[];
  /** For the model: why a call is refused, and what to do in its place. */
  readonly message?: string;
}

/** Whether a write fits the workspace that the turn is bound to. Never fails. */
export type AssessWorkspaceWrite = (request: {
  readonly projectPath: string;
  readonly toolName: string;
  readonly input: Readonly<Record<string, unknown>>;
  readonly newFolders?: readonly string[];
  readonly groundingPolicy: unknown;
  readonly userRequest?: string | undefined;
}) => { readonly verdict: PermissionVerdict; readonly reason?: string };

export interface PermissionContext {
  /** The conversation's workspace. */
  readonly cwd?: string;
  /** What the user keeps private from the conversation, as far as it is there. It is looked up in files. */
  readonly privatePlaces?: () => readonly string[];
  /** What `~` means to a command; by default the user's home folder. */
  readonly home?: string;
  /** Files and folders that the agent is told to read, such as skills and attachments: no mode asks before it does. */
  readonly readablePaths?: readonly string[];
  /** Files that the user has handed over, and not only named. */
  readonly attachedPaths?: readonly string[];
  /** The user lets the model see whatever passwords and keys the assistant reads. */
  readonly showsSecrets?: boolean;
  /** Where the assistant writes the skills that it makes. */
  readonly skillInbox?: string | undefined;
  /** Of it, `projectPath` and `workspaceGroundingPolicy` are read. */
  readonly taskContract?: Readonly<Record<string, unknown>> | null;
  /** The user's own words. */
  readonly userRequest?: string;
  /** Hosts whose every address the user has agreed to. */
  readonly openHosts?: readonly string[];
  /** Those of the web systems that the assistant has learned for the user. They are looked up in files. */
  readonly learnedHosts?: () => readonly string[];
  /** Hosts on whose pages the assistant may click and type. */
  readonly actionHosts?: readonly string[];
  /** Folders outside the workspace in which the user lets the assistant change what it likes. */
  readonly openFolders?: readonly string[];
  /** Whether a command can be held where it does no harm. Without it, its words alone decide. */
  readonly canConfine?: boolean;
  /** An unattended turn: nobody would answer a question. */
  readonly nonInteractive?: boolean;
  /** Without it, writes are judged by the permission mode alone. */
  readonly assessWorkspaceWrite?: AssessWorkspaceWrite;
}

export type ErrorCategory = "runtime_diagnostic" | "session" | "runtime" | "model";

export interface ErrorClassification {
  readonly code: ErrorCode;
  readonly category: ErrorCategory;
  /** For the user. */
  readonly message: string;
  readonly retryable: boolean;
}

export type ErrorCode =
  | "RUNTIME_SKILL_PARSE_FAILED"
  | "RUNTIME_PLUGIN_LOAD_FAILED"
  | "ENGINE_STORAGE_FAILED"
  | "SESSION_BUSY"
  | "RUNNER_TERMINATED"
  | "SESSION_INVALID"
  | "ENGINE_UNAVAILABLE"
  | "PROXY_REFUSED"
  | "CONTENT_FILTERED"
  | "MODEL_TOOL_CALLS_UNAVAILABLE"
  | "MODEL_REQUEST_REFUSED"
  | "CONTEXT_LIMIT"
  | "MANAGED_MODEL_AUTH_INVALID"
  | "MANAGED_MODEL_AUTH_MISSING"
  | "QUOTA_EXCEEDED"
  | "AUTH_FAILED"
  | "ATTACHMENT_UNSUPPORTED"
  | "MODEL_UNAVAILABLE"
  | "MODEL_CONNECTION_FAILED"
  | "BUDGET_EXCEEDED"
  | "RATE_LIMITED"
  | "PERMISSION_DENIED"
  | "MODEL_OVERLOADED"
  | "RESPONSE_ERROR";

/** The runner's options, as far as they tell on which way the model is reached. */
export interface ModelRouteOptions {
  readonly modelRouteAudit?: Readonly<Record<string, unknown>> | null;
}

/** A sent prompt, as far as its attachments matter for another try. */
export interface AttachmentPayload {
  readonly text?: string;
  readonly files?: readonly unknown[];
  /** True once the attachments were replaced by a list of their paths. */
  readonly attachmentFallback?: boolean;
}

export type WorkspaceAccess = CodedMessage & {
  readonly status: string;
  /** In Chinese, for support. */
  readonly detail: string;
};

/** Tries to read and write in the workspace. Never fails. */
export type WorkspaceAccessCheck = (options: { readonly workspacePath: string }) => WorkspaceAccess;
