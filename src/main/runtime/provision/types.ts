import type { EngineLimits } from "../../../shared/records/index.ts";
import type { EngineModelServices, ModelExecution } from "../../models/index.ts";
import type { ProjectManager, ProjectRecord } from "../../projects/index.ts";
import type { Service } from "../../service/index.ts";
import type { SessionManager } from "../../sessions/index.ts";
import type { SkillServices } from "../../skills/index.ts";
import type { ProcessJobScope } from "../../store/index.ts";
import type { PoolServices, SessionRunnerPool } from "../pool/index.ts";
import type { OpencodeAgentSession } from "../runner/index.ts";

/** The publisher's service, as far as it hands out settings. */
export type RemoteConfigServices = Pick<
  Service,
  "hasRemoteModelCatalogSync" | "refreshClientBootstrap" | "registerDevice" | "refreshRemoteConfig"
>;

export interface PreparationServices
  extends Omit<SkillServices, "buildSkillUsageAudit">,
    RemoteConfigServices,
    EngineModelServices {
  issueTurnScopeToken(grant: { readonly secret: string; readonly scope: ProcessJobScope }): string;
}

/** What the engine needs of the rest of the application, in one record. The composition root fills it in. */
export interface EngineNeighbours
  extends Omit<
      PoolServices,
      | keyof EngineModelServices
      | "buildAgentBasePersona"
      | "buildAgentSubagentPersona"
      | "refreshRemoteConfigForSend"
    >,
    PreparationServices {}

export interface PreparationContext {
  readonly sessions: Pick<
    SessionManager,
    "findById" | "findAgentResumeOwner" | "clearAgentResumeId" | "getFirstUserMessage"
  > & { readonly turns: Pick<SessionManager["turns"], "resolveTurnOwnerScope"> };
  readonly projects: Pick<ProjectManager, "find">;
  readonly pool: SessionRunnerPool;
  /** Connects a runner to whoever follows its turns. Called again for a runner that is connected already. */
  bindRunner(runner: OpencodeAgentSession): void;
  /** The turn starts, runs or waits. */
  isOpenTurn?(sessionId: string, turnId: string): boolean;
  readonly services: PreparationServices & Pick<PoolServices, "ensureLongTaskSecret">;
}

export interface EnsureRunnerOptions {
  /** Starts the engine now. Otherwise the runner only gets ready. */
  readonly spawn?: boolean;
  readonly permissionMode?: string;
  readonly disallowedTools?: readonly string[];
  readonly engineLimits?: EngineLimits | undefined;
  /** Left out where no turn is at hand: the runner then gets ready for the likely one. */
  readonly modelExecution?: ModelExecution | null;
  /** The turn that is about to begin. */
  readonly turnId?: string;
  readonly isUnattended?: boolean;
}

export type EnsuredRunner =
  | {
      readonly runner: OpencodeAgentSession;
      /** The engine had not run for this conversation. */
      readonly coldStart: boolean;
      /** It goes on with an earlier engine session. */
      readonly usedResume: boolean;
      readonly project: ProjectRecord;
    }
  | RunnerRefusal;

export interface RunnerRefusal {
  readonly runner: null;
  readonly error: string;
  /** For the user. Without it the code says everything. */
  readonly detail?: string;
}
