/*
 * Answers the page's requests about conversations: listing, reading, creating, switching,
 * renaming, archiving, deleting, rewinding, permissions and commands. Handlers look a conversation
 * up by its id and answer with a refusal object where it is missing, instead of throwing. Creating
 * and switching go through inWorkspace, so that the active workspace changes together with the
 * conversation, and a switch then schedules a delayed warm-up of the runner. Deleting and
 * archiving change the store first and only then deal with the turn and tell the hooks.
 */
import { z } from "zod";
import { assistantMembers, type ConversationAnswer, type Refusal } from "../../shared/channels/index.ts";
import { fieldsOf, listOf } from "../../shared/values/index.ts";
import { errorMessage, getLogger, isPlainRecord } from "../base/index.ts";
import { type EngineTextReader, getConversationPageFromSource } from "../conversation/index.ts";
import { wasGivenPrivate } from "../files/index.ts";
import type { HookServices } from "../hooks/index.ts";
import { listSessionPermissionsPublic, resolveSessionPermissionMode } from "../preferences/index.ts";
import { expandCommand, isSessionBusy, loadCommands, withdrawHosts } from "../runtime/index.ts";
import type { SessionRecord } from "../sessions/index.ts";
import { turnIdOf } from "../store/index.ts";
import type { ChannelContext } from "./context.ts";
import { fields, flag, optionalInteger, serve, text, unread } from "./serve.ts";

export interface ConversationChannelContext extends ChannelContext {
  readonly hooks: Pick<HookServices, "observe">;
  /** Tells the user's words from what was put around them for the engine. */
  readonly engineTexts: EngineTextReader;
}

/**
 * Whoever clicks through several conversations within this time gets a runner only for the last
 * one, because the check for the active conversation comes when the timer fires.
 */
export const SESSION_SWITCH_WARMUP_DELAY_MS = 150;

const log = getLogger("session");
/**
 * These refusals are shared objects. A channel that has to add a field spreads them into a new
 * one.
 */
const NO_SESSION_ID: Refusal<"SESSION_ID_REQUIRED"> = { ok: false, error: "SESSION_ID_REQUIRED" };
const NOT_FOUND: Refusal<"NOT_FOUND"> = { ok: false, error: "NOT_FOUND" };
const BUSY: Refusal<"BUSY"> = { ok: false, error: "BUSY" };

/**
 * A bare value is taken as the conversation's id: "a" is read as { sessionId: "a" }, with all
 * options left out.
 */
const pageRequest = z.preprocess(
  (value) => (isPlainRecord(value) ? value : { sessionId: value }),
  z.object({
    sessionId: text,
    before: optionalInteger,
    limit: optionalInteger,
    preferLocal: flag,
    storedOnly: flag,
    allowEngineSpawn: z.boolean().nullish(),
  }),
);

/** Which conversations there are, what was said in them, and what the user does with them as a whole. */
export function registerConversationChannels(context: ConversationChannelContext): void {
  const { shell, projects, sessions, engine } = context;
  const { channels } = shell;
  const members = assistantMembers;
  // Created once for the registration, so that all switches share one set of pending ids.
  const warmUp = createWarmUp(context);

  serve(channels, members.listSessions, []).with(() => {
    const project = projects.getActive();
    if (!project) return { sessions: [], activeSessionId: null };
    return { sessions: sessions.listForProject(project.id), activeSessionId: sessions.activeSessionId };
  });
  serve(channels, members.getSessionConversation, [pageRequest]).with(({ sessionId, ...options }) =>
    sessionId ? readPage(context, sessionId, options) : NO_SESSION_ID,
  );

  serve(channels, members.createSession, [text, text]).with((title, projectId) => {
    // An empty id means the active workspace. An id that is given but unknown ends in NO_PROJECT.
    const project = projectId ? projects.find(projectId) : projects.getActive();
    if (!project) return { ok: false, error: "NO_PROJECT" };
    const session = inWorkspace(context, project.id, () => sessions.create(project.id, title));
    context.hooks.observe("session.start", { ...idsOf(session), source: "desktop" });
    return { ok: true, session: { id: session.id, title: session.title, projectId: session.projectId } };
  });
  serve(channels, members.switchSession, [text]).with((sessionId) => {
    const session = sessions.findById(sessionId);
    // An archived one stands in no list, so what is written there would be lost to the user.
    if (!session || session.status === "archived") return NOT_FOUND;
    inWorkspace(context, session.projectId, () => sessions.switchTo(session.id));
    // Comes after the switch, as the warm-up later compares its id with the active conversation.
    // runnerActive below says whether the pool has a runner already, whatever the warm-up does.
    const runnerWarmupPending = warmUp(session.id);
    return { ok: true, ...idsOf(session), runnerActive: engine.pool.has(session.id), runnerWarmupPending };
  });
  serve(channels, members.renameSession, [text, text]).with((sessionId, title) => {
    // A title of blanks alone is refused, and blanks around a title are cut off before it is
    // stored.
    if (!title.trim()) return { ok: false, error: "INVALID" };
    return sessions.rename(sessionId, title.trim()) ? { ok: true } : NOT_FOUND;
  });
  serve(channels, members.deleteSession, [text]).with((sessionId) => deleteSession(context, sessionId));
  serve(channels, members.archiveSession, [text]).with((sessionId) => archiveSession(context, sessionId));

  serve(channels, members.getEarlierAnswers, [text, z.array(z.string())]).with((sessionId, turnIds) => {
    const replaced = sessions.stores().messages.getSuperseded(sessionId);
    // An answer without a turn id counts as "", so it is left out unless the page asks for that
    // very string.
    return { ok: true, answers: replaced.filter((answer) => turnIds.includes(turnIdOf(answer) ?? "")) };
  });

  // One counter for all conversations. When search 2 starts while search 1 still runs, search 1
  // compares its own 1 with the counter's 2 and learns that its result is no longer wanted.
  let searches = 0;
  serve(channels, members.searchSaid, [text, text]).with(async (query, sessionId) => {
    searches += 1;
    const mine = searches;
    const isWanted = () => mine === searches;
    return { hits: await sessions.stores().messages.findSaid(query, { sessionId, isWanted }) };
  });

  serve(channels, members.knowsPrivate, [text]).with((sessionId) => {
    const folder = projects.find(sessions.findById(sessionId)?.projectId)?.path;
    return folder ? { ok: true, knowsPrivate: wasGivenPrivate(folder, sessionId) } : NOT_FOUND;
  });

  const rewind = fields({ sessionId: text, turnId: text, engineMessageId: unread });
  serve(channels, members.rewindSession, [rewind]).with(async ({ sessionId, turnId }) => {
    if (!sessionId) return NO_SESSION_ID;
    if (!turnId || !sessions.findById(sessionId)) return NOT_FOUND;
    const rewound = await context.turns.rewind(sessionId, turnId);
    if (!rewound.ok) return rewound;
    // Read after the rewind, so that the page gets what is left. If the reading is refused, the
    // rewind still stands and is answered with an empty conversation.
    const page = await readPage(context, sessionId);
    return { ...rewound, sessionId, turnId, conversation: page.ok ? page.conversation : [] };
  });

  serve(channels, members.getSessionPermission, [text]).with((sessionId) => {
    if (!sessionId) return NO_SESSION_ID;
    const session = sessions.findById(sessionId);
    return session ? { ok: true, sessionId, ...listSessionPermissionsPublic(session) } : NOT_FOUND;
  });
  const permission = fields({ sessionId: text, modeId: z.string().nullish() });
  serve(channels, members.setSessionPermission, [permission]).with(({ sessionId, modeId }) => {
    if (!sessionId) return NO_SESSION_ID;
    // The same record is used again after the mode is set, for the runner and for the answer, so
    // this relies on the store changing the record in place.
    const session = sessions.findById(sessionId);
    if (!session) return NOT_FOUND;
    // Stands before the store is touched, so a refusal during a turn leaves the old mode in force.
    if (isSessionBusy(engine.pool, sessionId)) return BUSY;
    // A missing mode is passed on as null. A mode that the store does not accept, such as "root",
    // ends in NOT_FOUND like an unknown conversation.
    if (!sessions.setPermissionMode(sessionId, modeId ?? null)) return NOT_FOUND;
    const runner = engine.pool.get(sessionId);
    // An engine that does not run gets the mode when it is made ready for its next turn.
    if (runner?.isAlive()) runner.setPermissionMode(resolveSessionPermissionMode(session));
    return { ok: true, sessionId, ...listSessionPermissionsPublic(session) };
  });
  serve(channels, members.withdrawPermissions, [text]).with((sessionId) => {
    if (!sessionId) return NO_SESSION_ID;
    // Read before the grants are emptied in the next step, which would lose the names of the hosts
    // to withdraw.
    const { git } = fieldsOf(sessions.findById(sessionId)?.permissionGrants);
    if (!sessions.setPermissionGrants(sessionId, {})) return NOT_FOUND;
    withdrawHosts(listOf(git).map(String));
    // A live runner is told separately, since emptying the stored grants is not enough for it. No
    // turn has to end first.
    engine.pool.get(sessionId)?.forgetGrants();
    const session = sessions.findById(sessionId);
    return session ? { ok: true, sessionId, ...listSessionPermissionsPublic(session) } : NOT_FOUND;
  });

  // Looks the workspace up and loads its commands anew for each request, so listing and expanding
  // work from the same source.
  const commandsOf = (sessionId: string) =>
    loadCommands(projects.find(sessions.findById(sessionId)?.projectId)?.path);
  serve(channels, members.listCommands, [text]).with((sessionId) => {
    // The refusal carries an empty list too, so that the page finds the field in either case.
    if (!sessionId) return { ...NO_SESSION_ID, commands: [] };
    const commands = commandsOf(sessionId);
    return {
      ok: true,
      commands: commands.map(({ name, description, argHint }) => ({ name, description, argHint })),
    };
  });
  const typed = fields({ sessionId: text, input: text });
  serve(channels, members.expandCommand, [typed]).with(({ sessionId, input }) => {
    if (!sessionId) return { ...NO_SESSION_ID, expanded: null };
    return { ok: true, expanded: expandCommand(input, commandsOf(sessionId)) };
  });
}

/**
 * Only an explicit false keeps an engine from being started for the page: null and a missing
 * option both allow it, as does the call after a rewind, which passes no options.
 */
async function readPage(
  { sessions, engine, engineTexts }: ConversationChannelContext,
  sessionId: string,
  { allowEngineSpawn, ...options }: Partial<Omit<z.output<typeof pageRequest>, "sessionId">> = {},
): Promise<ConversationAnswer> {
  const { pool: runnerPool, ensureSessionRunner } = engine;
  const source = { sessionManager: sessions, runnerPool, ensureSessionRunner, engineTexts };
  return getConversationPageFromSource(source, sessionId, {
    ...options,
    allowEngineSpawn: allowEngineSpawn !== false,
  });
}

/** The conversation on show and the active workspace belong together: the next message works on its files. */
function inWorkspace<Result>({ projects }: ChannelContext, projectId: string, show: () => Result): Result {
  // The workspace is switched before show runs, so a conversation is created or shown with its own
  // workspace already active. Both steps stand inside undoOnFailure, so that a throw from show is
  // noticed there.
  return projects.undoOnFailure(() => {
    projects.switchTo(projectId);
    return show();
  });
}

/**
 * Gets the runner of a conversation ready that the user stays with, so that its first message starts sooner. Starts
 * no engine. Answers whether a warm-up was scheduled now.
 */
function createWarmUp({ sessions, engine }: ChannelContext): (sessionId: string) => boolean {
  // An id stays in here from the scheduling until its run has ended, not just until the timer
  // fires. Switching back while the runner is being made ready therefore schedules nothing more.
  const pending = new Set<string>();
  const run = async (sessionId: string) => {
    try {
      // Checked when the timer fires, not when it is set, because the user may have moved on in
      // between.
      if (sessions.activeSessionId === sessionId) await engine.ensureSessionRunner(sessionId);
    } catch (error) {
      // A failure is only logged, as nobody waits for the result. The id is removed all the same,
      // so a later switch can try again.
      log.warn("[session] background runner warmup failed: %s", errorMessage(error));
    } finally {
      pending.delete(sessionId);
    }
  };
  return (sessionId) => {
    if (pending.has(sessionId)) return false;
    pending.add(sessionId);
    // The timer does not keep the process alive. The promise can be dropped because run catches
    // its errors itself.
    setTimeout(() => void run(sessionId), SESSION_SWITCH_WARMUP_DELAY_MS).unref();
    return true;
  };
}

/** Also while its turn runs. A refused deletion leaves the turn alone. */
function deleteSession(context: ConversationChannelContext, sessionId: string) {
  const { sessions, engine, turns } = context;
  // Fetched before the deletion, because the hook at the end still needs the ids of the
  // conversation.
  const session = sessions.findById(sessionId);
  if (!session) return NOT_FOUND;
  const result = sessions.deleteById(sessionId);
  if (result !== "OK") return { ok: false, error: result } as const;
  // Only reached once the store has answered "OK". Ending the engine earlier would cost the user
  // the turn even where the deletion is refused.
  engine.pool.terminateSession(sessionId);
  turns.forgetConversation(sessionId);
  context.hooks.observe("session.end", { ...idsOf(session), reason: "deleted" });
  return { ok: true } as const;
}

async function archiveSession(context: ConversationChannelContext, sessionId: string) {
  const { sessions, turns } = context;
  const session = sessions.findById(sessionId);
  if (!session) return NOT_FOUND;
  // The neighbours are read before archiving, while the conversation still has its place in the
  // list.
  const listed = sessions.listForProject(session.projectId).map(({ id }) => id);
  const place = listed.indexOf(sessionId);
  // The one before is preferred, then the one after. In [a, b, c], archiving b names a, and
  // archiving a names b, since nothing stands at place -1. With one conversation alone it is null.
  sessions.archive(sessionId, listed[place - 1] ?? listed[place + 1] ?? null);
  // The hook hears of the end only after the turn has been withdrawn. If that fails, the
  // conversation is already archived.
  await turns.withdraw(sessionId);
  context.hooks.observe("session.end", { ...idsOf(session), reason: "archived" });
  return { ok: true } as const;
}

const idsOf = ({ id, projectId }: SessionRecord) => ({ sessionId: id, projectId });
