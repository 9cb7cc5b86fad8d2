import type { FormLook } from "../../../shared/web-systems/index.ts";
import type {
  markSessionCompacted,
  markSessionCompactionFailed,
  writeCompactionMemoryFile,
} from "../../context/index.ts";
import type { Ruling, YesOrNoQuestion } from "../../evidence/index.ts";
import type { HookServices } from "../../hooks/index.ts";
import type { MailSender } from "../../mail/index.ts";
import type { GrantedSession, RuntimeIdentityOwner, TurnClaims } from "../../runtime-identity/index.ts";
import type { TurnFileChanges, WorkspaceVersionService } from "../../workspace/index.ts";
import type { AssessWorkspaceWrite, WorkspaceAccessCheck, WorkspaceRefusal } from "../policy/index.ts";
import type { EngineSessionView, EngineSessionViewOptions } from "../view/index.ts";
import type { GrantStore } from "./permission-grants.ts";
import type { RunnerTiming } from "./timing.ts";
import type { CardFacts, PreparedTurn, RefreshManagedModelConfig } from "./types.ts";

/** The conversation's session summary, as far as compactions concern it. Each member may throw. */
export interface CompactionMemory {
  readonly markSessionCompacted: typeof markSessionCompacted;
  readonly markSessionCompactionFailed: typeof markSessionCompactionFailed;
  readonly writeCompactionMemoryFile: typeof writeCompactionMemoryFile;
}

/** What is known of the versions of a folder. */
export type FolderKeeper = Pick<
  WorkspaceVersionService,
  "findUnkept" | "copyHeld" | "copyEarlier" | "describeLossSince"
> &
  Pick<TurnFileChanges, "findUnsent" | "holdUnkept" | "hasTurnWritten">;

/** The tokens with which tool servers recognise the turn that calls them. */
export interface RuntimeIdentity {
  grantOpencodeRuntimeIdentity(
    owner: RuntimeIdentityOwner,
    session: GrantedSession,
    claims: TurnClaims,
  ): unknown;
  /** Never fails. */
  revokeOpencodeRuntimeIdentity(
    owner: RuntimeIdentityOwner,
    engineSessionId: string,
    reason: string,
  ): unknown;
}

/** What a runner needs of other areas. */
export interface RunnerCollaborators {
  createServer(options: EngineSessionViewOptions): EngineSessionView;
  /** Asked before the engine enters a folder, since it runs what it finds there. Null lets it in. */
  refuseWorkspace?(
    cwd: string,
    turn?: PreparedTurn,
  ): WorkspaceRefusal | null | Promise<WorkspaceRefusal | null>;
  /** For options that bring no refresher of their own. */
  readonly refreshManagedModelConfig?: RefreshManagedModelConfig;
  readonly compactionMemory: CompactionMemory;
  readonly runtimeIdentity: RuntimeIdentity;
  readonly hooks: Pick<HookServices, "observe">;
  /** Without it, writes are judged by the permission mode alone. */
  readonly assessWorkspaceWrite?: AssessWorkspaceWrite;
  /** Hears that the user has allowed a turn to call a sending tool with these arguments, before the engine does. */
  readonly approveSending?: (
    input: Readonly<Record<string, unknown>>,
    shownAt: number,
    sender: MailSender,
  ) => void;
  /** Reads the mail that this one answers, which was only listed: its card names it. Null where there is nothing to read. */
  readonly readAnswered?: (message: Readonly<Record<string, unknown>>) => Promise<unknown> | null;
  /** The mail that this one answers. Null for none, or where that was not read. */
  readonly answeredBy?: (message: Readonly<Record<string, unknown>>) => CardFacts["mailAnswered"] | null;
  /**
   * What the card of a mail tells beside its words. Undefined for one that cannot be sent: its tool can't read it, its account, a file or a
   * recipient does not exist, or it answers a mail that nobody has read. `neverSeen` are its recipients of whom no mail tells.
   */
  readonly mailFactsOf?: (
    message: Readonly<Record<string, unknown>>,
    sessionId: string,
  ) =>
    | (Pick<
        CardFacts,
        "mailFrom" | "mailsBefore" | "mailAnswered" | "noAddress" | "onlyNamed" | "namesakes" | "movedFrom"
      > & {
        /** For the model. */
        readonly strayEntries?: readonly string[];
        /** Several recipients see each other's addresses, and no mail tells that they know each other. */
        readonly introducesStrangers?: boolean;
        /**
         * `known` is an address that looks nearly like it, or empty. `isLikelier` when that is probably the right one, `isColleague` when
         * both may be right.
         */
        readonly neverSeen?: readonly {
          readonly address: string;
          readonly known: string;
          readonly isLikelier?: boolean;
          readonly isColleague?: boolean;
        }[];
      })
    | undefined;
  /** Which statements on some texts the conversation's model takes for true. Null without a clear answer. Never rejects. */
  readonly askYesOrNo?: (sessionId: string, question: YesOrNoQuestion) => Promise<readonly Ruling[] | null>;
  /** What the user has asked to remember in the conversation's workspace. Empty for nothing. */
  readonly rulesOf?: (sessionId: string) => string;
  /** All that the user has written in the conversation, also what the model is sent no more. */
  readonly userTextsOf?: (sessionId: string) => readonly string[];
  /** The name of the character that has answered as this revision, if the user has changed its card since. */
  readonly changedCardOf?: (revisionId: string) => string | undefined;
  /** Undefined for a call that sends no form of a learned system. */
  readonly lookAtForm?: (
    toolName: string,
    input: Readonly<Record<string, unknown>>,
  ) => Promise<FormLook> | undefined;
  /** Without it, "always" answers end with the runner. */
  readonly grantStore?: GrantStore;
  /** For failures that the system's own access rules may explain. */
  readonly workspaceAccessCheck?: WorkspaceAccessCheck;
  /** Without it, commands run as if a version held the files. */
  readonly keeper?: FolderKeeper;
  readonly timing?: RunnerTiming;
}
