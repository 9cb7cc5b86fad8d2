/*
 * Answers the page's requests about task graphs, checkpoints and public hooks by handing them to
 * stores and services. A handler first lets a schema read the payload, in most cases looks up the
 * workspace of the session, and then runs the work inside `refuseOnFailure`, which turns a thrown
 * error into a refusal with a code. Restoring and forking a checkpoint also pass through
 * `turns.changeHistory`. Hooks live in two places, the running registry and the config store, and
 * the order of the steps here keeps the two in agreement.
 */
import { assistantMembers, type PublicHook, type Refusal } from "../../shared/channels/index.ts";
import type { RuntimeCheckpointService } from "../checkpoints/index.ts";
import type { PublicHookConfigStore, PublicHookRuntime } from "../hooks/index.ts";
import type {
  AgentTaskGraphStore,
  PublicHookAuditStore,
  RuntimeCheckpointStore,
  StoredCheckpoint,
} from "../store/index.ts";
import type { ChannelContext } from "./context.ts";
import { fields, optionalInteger, record, refuseOnFailure, serve, text } from "./serve.ts";

export interface CheckpointRequest {
  readonly turnId?: string;
  readonly engineMessageId?: string;
  readonly eventSeq?: number;
}

export interface AgentRuntimeChannelContext extends ChannelContext {
  readonly agentTaskGraphStore: AgentTaskGraphStore;
  readonly runtimeCheckpointStore: RuntimeCheckpointStore;
  readonly runtimeCheckpointService: RuntimeCheckpointService;
  /** Throws with the code that the channel answers. */
  createRuntimeCheckpointForSession(sessionId: string, request: CheckpointRequest): Promise<StoredCheckpoint>;
  readonly publicHookAuditStore: Pick<PublicHookAuditStore, "list">;
  readonly publicHooks: {
    readonly runtime: PublicHookRuntime;
    readonly config: PublicHookConfigStore;
  };
}

const NOT_FOUND: Refusal<"NOT_FOUND"> = { ok: false, error: "NOT_FOUND" };

/** A conversation's agents at work, its checkpoints, and the user's hooks. */
export function registerAgentRuntimeChannels(context: AgentRuntimeChannelContext): void {
  registerGraphChannels(context);
  registerCheckpointChannels(context);
  registerHookChannels(context);
}

/** The folder of a conversation whose workspace is known. */
function workspaceOf({ sessions, projects }: ChannelContext, sessionId: string): string {
  // Empty when the lookup ends without a path. Callers test for that empty string and answer
  // NOT_FOUND, so an unknown session gets a refusal and not an exception.
  return projects.find(sessions.findById(sessionId)?.projectId)?.path ?? "";
}

function registerGraphChannels(context: AgentRuntimeChannelContext): void {
  const { shell, agentTaskGraphStore: graphs } = context;
  const members = assistantMembers.agentRuntime;

  const graphChoice = fields({ sessionId: text, graphId: text });
  serve(shell.channels, members.getGraph, [graphChoice]).with(({ sessionId, graphId }) => {
    if (!workspaceOf(context, sessionId)) return NOT_FOUND;
    return refuseOnFailure("AGENT_GRAPH_FAILED", () => {
      const graph = graphs.get(graphId, sessionId);
      // The graph, its task table and each task are copied one level deep, so the answer has its
      // own objects there, while deeper values are still shared with the store's result.
      const tasks = Object.entries(graph.tasks).map(([id, task]) => [id, { ...task }]);
      return { ok: true, graph: { ...graph, tasks: Object.fromEntries(tasks) } };
    });
  });
  const taskChoice = fields({ sessionId: text, graphId: text, taskId: text, reason: text });
  serve(shell.channels, members.cancelTask, [taskChoice]).with(({ reason, ...task }) => {
    if (!workspaceOf(context, task.sessionId)) return NOT_FOUND;
    // `||` and not `??`: an empty reason also becomes "cancelled_by_user".
    return refuseOnFailure("AGENT_TASK_CANCEL_FAILED", () => ({
      ok: true,
      changed: graphs.cancel({ ...task, reason: reason || "cancelled_by_user" }),
    }));
  });
}

function registerCheckpointChannels(context: AgentRuntimeChannelContext): void {
  const { shell, turns, runtimeCheckpointStore: store, runtimeCheckpointService: service } = context;
  const members = assistantMembers.agentRuntime;

  const listing = fields({ sessionId: text, limit: optionalInteger });
  serve(shell.channels, members.listCheckpoints, [listing]).with(({ sessionId, limit }) => {
    if (!workspaceOf(context, sessionId)) return NOT_FOUND;
    return refuseOnFailure("RUNTIME_CHECKPOINT_LIST_FAILED", () => ({
      ok: true,
      checkpoints: store.list(sessionId, { limit }).map((checkpoint) => ({ ...checkpoint })),
    }));
  });
  const place = { turnId: text, engineMessageId: text, eventSeq: optionalInteger };
  const creation = fields({ sessionId: text, ...place });
  // The session is not looked up here. The context's function receives its id and throws a code,
  // which becomes the refusal.
  serve(shell.channels, members.createCheckpoint, [creation]).with(({ sessionId, ...request }) =>
    refuseOnFailure("RUNTIME_CHECKPOINT_CREATE_FAILED", async () => ({
      ok: true,
      checkpoint: { ...(await context.createRuntimeCheckpointForSession(sessionId, request)) },
    })),
  );
  const choice = { sessionId: text, checkpointId: text };
  serve(shell.channels, members.restoreCheckpoint, [fields(choice)]).with((request) => {
    // The path itself is needed here, since the service restores into that folder. The other
    // handlers only test that there is one.
    const workspacePath = workspaceOf(context, request.sessionId);
    if (!workspacePath) return NOT_FOUND;
    // Handed over uncalled, so that `changeHistory` decides when it runs. The refusal is made
    // inside, so a failed restore comes back to `changeHistory` as an ordinary answer and not as a
    // rejection.
    const restore = () =>
      refuseOnFailure("RUNTIME_CHECKPOINT_RESTORE_FAILED", async () => {
        const restored = await service.restore({ ...request, workspacePath });
        const unresolvedEffects = restored.unresolvedEffects.map((effect) => ({ ...effect }));
        return { ok: true as const, result: { ...restored, unresolvedEffects, files: [...restored.files] } };
      });
    return turns.changeHistory(request.sessionId, restore);
  });
  serve(shell.channels, members.forkCheckpoint, [fields({ ...choice, title: text })]).with((request) => {
    if (!workspaceOf(context, request.sessionId)) return NOT_FOUND;
    const fork = () =>
      refuseOnFailure("RUNTIME_CHECKPOINT_FORK_FAILED", async () => {
        const { session, checkpoint } = await service.fork(request);
        // Of the session, just these three fields go to the page.
        const { id, title, projectId } = session;
        const shown = { id, title: String(title), projectId: String(projectId) };
        return { ok: true as const, result: { session: shown, checkpoint: { ...checkpoint } } };
      });
    return turns.changeHistory(request.sessionId, fork);
  });
}

function registerHookChannels(context: AgentRuntimeChannelContext): void {
  const { shell, publicHooks, publicHookAuditStore } = context;
  const members = assistantMembers.agentRuntime;

  const listing = fields({ sessionId: text, limit: optionalInteger });
  serve(shell.channels, members.listHooks, [listing]).with(({ sessionId, limit }) => {
    // A request without a session is valid: it gets the hooks and an empty list of audits. A
    // session that is named must have a workspace.
    if (sessionId && !workspaceOf(context, sessionId)) return NOT_FOUND;
    const audits = sessionId ? publicHookAuditStore.list(sessionId, limit) : [];
    return {
      ok: true,
      hooks: publicHooks.runtime.list(),
      audits: audits.map((audit) => ({ ...audit })),
    };
  });
  // A missing or null hook becomes an empty object, which leaves it to the runtime's `register` to
  // judge the declaration.
  const declaration = fields({ hook: record.nullish().transform((hook) => hook ?? {}) });
  serve(shell.channels, members.upsertHook, [declaration]).with(({ hook }) => {
    return refuseOnFailure("PUBLIC_HOOK_INVALID", () => ({ ok: true, hook: replaceHook(publicHooks, hook) }));
  });
  serve(shell.channels, members.removeHook, [fields({ id: text })]).with(({ id }) => {
    // The file first: a hook that can't be taken out of it stays in force.
    const removals = [publicHooks.config.remove(id), publicHooks.runtime.unregister(id)];
    return { ok: true, removed: removals.includes(true) };
  });
}

/** The former hook stands again when the new one can't be registered or kept. */
function replaceHook(
  { runtime, config }: AgentRuntimeChannelContext["publicHooks"],
  declaration: Readonly<Record<string, unknown>>,
): PublicHook {
  // Compared after trimming, so a declaration with the id " a " replaces the hook "a". A missing
  // id is looked up as an empty string.
  const former = runtime.list().find(({ id }) => id === String(declaration.id ?? "").trim());
  if (former) runtime.unregister(former.id);
  // Stays null until `register` has returned, which tells the catch block whether there is a new
  // hook to take out.
  let registered: ReturnType<PublicHookRuntime["register"]> | null = null;
  try {
    registered = runtime.register(declaration);
    // Kept in the form that the runtime returned, not as the page sent it. This is the last step
    // that can fail, so no later error can leave the config ahead of the runtime.
    config.upsert(registered);
    return registered;
  } catch (error) {
    // The new hook goes before the former returns, since both can have the same id and the removal
    // would otherwise hit the restored one.
    if (registered) runtime.unregister(registered.id);
    if (former) runtime.register(former);
    // Thrown on, so that the channel answers with the error's own code, or with
    // PUBLIC_HOOK_INVALID when it has none.
    throw error;
  }
}
