/*
 * Wires one conversation's runner to the services that all its parts draw on. No server is started
 * or looked up here: the runner gets a function that makes its server manager, and the manager
 * gets one that finds the shared server for a profile. That profile is completed with the answers
 * that plug-ins ask for.
 */
import { fieldsOf, listOf } from "../../../shared/values/index.ts";
import { OpencodeAgentSession } from "../runner/index.ts";
import { getSharedServer, type ServeProfile } from "../server/index.ts";
import { OpencodeServerManager } from "../view/index.ts";
import type { RunnerServices } from "./types.ts";
import type { WorkspaceGate } from "./workspace-gate.ts";

/** What the plug-ins of an engine ask of others, for its profile. */
export const answersOf = ({
  keeper,
  findSecrets,
  grantStore,
  userTextsOf,
}: RunnerServices): Pick<
  ServeProfile,
  "describeLossSince" | "copyEarlier" | "findSecrets" | "openedFolders" | "userTextsOf"
> => ({
  describeLossSince: keeper && ((...loss) => keeper.describeLossSince(...loss)),
  copyEarlier: keeper && ((...file) => keeper.copyEarlier(...file)),
  findSecrets,
  // The session comes from the caller, since one server may serve several, and the grants are read
  // at each call, so later ones count too.
  openedFolders: (sessionId) => listOf(fieldsOf(grantStore?.read(sessionId)).private).map(String),
  userTextsOf,
});

/** A runner on the shared engine server of its settings. */
export function createRunner(
  sessionId: string,
  services: RunnerServices,
  workspaces: WorkspaceGate,
): OpencodeAgentSession {
  return new OpencodeAgentSession(sessionId, {
    createServer: (options) =>
      new OpencodeServerManager(options, {
        // The answers are spread last and replace fields of the same name in the profile, even
        // where they are undefined, as `copyEarlier` is without a keeper.
        getSharedServer: (profile) => getSharedServer({ ...profile, ...answersOf(services) }),
        usage: services.usage,
        prompt: services.prompt,
        activePresetFilePartMimes: () => services.activePresetFilePartMimes(),
        // `sessionId` stands last, so the text is staged for this runner's session whatever the
        // input says.
        stageLargeInputText: (input) => services.stageLargeInputText({ ...input, sessionId }),
      }),
    // A call without a turn counts as attended and goes to `refuse`.
    refuseWorkspace: (cwd, turn) =>
      turn?.isUnattended ? workspaces.refuseUnasked(cwd) : workspaces.refuse(cwd),
    compactionMemory: services.compactionMemory,
    runtimeIdentity: services,
    assessWorkspaceWrite: services.assessWorkspaceWrite,
    approveSending: services.approveSending,
    mailFactsOf: services.mailFactsOf,
    readAnswered: services.readAnswered,
    answeredBy: services.answeredBy,
    askYesOrNo: services.askYesOrNo,
    rulesOf: services.rulesOf,
    userTextsOf: services.userTextsOf,
    changedCardOf: services.changedCardOf,
    lookAtForm: services.lookAtForm,
    workspaceAccessCheck: services.workspaceAccessCheck,
    keeper: services.keeper,
    grantStore: services.grantStore,
    hooks: services.hooks,
  });
}
