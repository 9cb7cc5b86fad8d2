import type { SessionSummary } from "../../shared/channels/index.ts";
import {
  client,
  confirmDialog,
  dropRestOfDoubleClick,
  type ProjectSummary,
  store,
  t,
  tellNames,
} from "../base/index.ts";
import { attempt, goOnWriting, showChange, type TreeContext, tellFailure, workspaceOf } from "./context.ts";
import { promptSessionName } from "./name-prompt.ts";
import { typeAhead } from "./type-ahead.ts";
import { tellVersionsChanged } from "./versions/index.ts";

/** The conversation whose messages are on the screen. */
const shownSessionId = (): string | undefined =>
  document.querySelector<HTMLElement>(".session-messages.is-active")?.dataset.sessionId;

/** Ends once the conversation that was asked for last is on screen, or could not be brought there. */
let coming: Promise<void> | undefined;

function bring(failureKey: string, work: () => Promise<unknown>): Promise<void> {
  const mine = attempt(failureKey, work).finally(() => {
    if (coming === mine) coming = undefined;
  });
  coming = mine;
  return mine;
}

/** Undefined when the conversation on screen is the one that the person has asked for. */
export const untilSessionIsShown = (): Promise<void> | undefined => coming;

/** Answers the function that a click on a conversation calls. */
export function createSessionOpener(context: TreeContext) {
  let waiting = 0;
  return (sessionId: string, projectId: string): Promise<void> =>
    bring("toast.switchSessionFailed", async () => {
      const isShown = store.get("activeSessionId") === sessionId && shownSessionId() === sessionId;
      // While another one is on its way, a click on the conversation in sight means to stay here.
      if (isShown && waiting === 0) return;
      const isCurrent = context.switches.begin();
      waiting += 1;
      const answer = await client.switchSession(sessionId).finally(() => {
        waiting -= 1;
      });
      if (isCurrent()) await context.page.applySessionSwitch(answer, sessionId, projectId);
    });
}

/** Asks for no name: what people type after "New" is their message, and the conversation is named after that. */
export function createSession(context: TreeContext, project: ProjectSummary): Promise<void> {
  return bring("toast.createSessionFailed", async () => {
    dropRestOfDoubleClick();
    const isCurrent = context.switches.begin();
    const endTypingAhead = typeAhead();
    let isOpen = false;
    try {
      const unused = await findUnused(context, project.id);
      const created = unused
        ? ({ ok: true, session: unused } as const)
        : await client.createSession("", project.id);
      if (!created.ok) {
        tellFailure("toast.createSessionFailed", created);
        return;
      }
      const { id } = created.session;
      const switched = isCurrent() ? await client.switchSession(id) : null;
      await context.page.refreshState();
      context.expandProjectGroup(project.id);
      context.render();
      if (!switched || !isCurrent()) return;
      await context.page.applySessionSwitch(switched, id, project.id);
      // It may stand far down the list.
      if (unused) document.querySelector(".session-item.active")?.scrollIntoView({ block: "nearest" });
      goOnWriting();
      isOpen = true;
    } finally {
      endTypingAhead(isOpen);
    }
  });
}

/** A conversation of the workspace in which nobody has written or chosen anything is as good as a new one. */
async function findUnused(context: TreeContext, projectId: string): Promise<SessionSummary | undefined> {
  const project = store.get("projects").find(({ id }) => id === projectId);
  const unused = project?.sessions.findLast(
    ({ id, title, messageCount, createdAt, updatedAt }) =>
      messageCount === 0 &&
      title === t("prompt.newSession") &&
      createdAt === updatedAt &&
      context.page.draftOf(id) === null,
  );
  if (!unused || !(await isEmpty(context, unused.id))) return undefined;
  const speaker = await client.characterWorlds.getSessionCharacterBinding(unused.id);
  return speaker.ok && speaker.binding.mode === "native" ? unused : undefined;
}

/** Asks for a new title. Answers whether it was stored. */
export async function renameSessionById(
  context: TreeContext,
  sessionId: string,
  currentTitle: string,
): Promise<boolean> {
  const title = await promptSessionName(currentTitle);
  if (!title || title === currentTitle) return false;
  const answer = await client.renameSession(sessionId, title);
  if (answer.ok) await showChange(context);
  else tellFailure("toast.renameSessionFailed", answer);
  return answer.ok;
}

export function archiveSession(context: TreeContext, session: SessionSummary): Promise<void> {
  return attempt("toast.archiveSessionFailed", async () => {
    const isAtWork = context.page.peekSessionRuntimeStatus(session.id).running;
    const tasks = await tasksIn([session]);
    const isBare = tasks.length === 0 && (await isEmpty(context, session.id));
    if (!isBare && !(await confirmArchiving(session.title, isAtWork, tasks))) return;
    const answer = await client.archiveSession(session.id);
    if (!answer.ok) tellFailure("toast.archiveSessionFailed", answer);
    await showChange(context);
  });
}

export function deleteSession(context: TreeContext, session: SessionSummary): Promise<void> {
  return attempt("toast.deleteSessionFailed", async () => {
    const isAtWork = await worksIn(context, [session]);
    const tasks = await tasksIn([session]);
    const isBare = tasks.length === 0 && (await isEmpty(context, session.id));
    if (!isBare && !(await confirmDeletion("session", session.title, isAtWork, tasks))) return;
    const workspace = workspaceOf(session.id);
    const answer = await client.deleteSession(session.id);
    if (answer.ok) context.page.removeSessionMessages(session.id);
    else tellFailure("toast.deleteSessionFailed", answer);
    await showChange(context);
    // A deleted turn reports no end.
    if (isAtWork && workspace) tellVersionsChanged(workspace);
  });
}

/** Only what is stored can tell: the tree's count may be older than the latest message. */
async function isEmpty({ page }: TreeContext, sessionId: string): Promise<boolean> {
  if (page.peekSessionRuntimeStatus(sessionId).running) return false;
  const newest = await client.getSessionConversation(sessionId, { limit: 1, preferLocal: true });
  return newest.ok && newest.total === 0 && newest.conversation.length === 0;
}

/** Whether a turn or a command in the background goes on in one of these conversations, which its deletion would end. */
export async function worksIn({ page }: TreeContext, sessions: readonly SessionSummary[]): Promise<boolean> {
  if (sessions.some(({ id }) => page.peekSessionRuntimeStatus(id).running)) return true;
  const running = await client.listRunningJobs();
  return running.ok && running.jobs.some(({ sessionId }) => sessions.some(({ id }) => id === sessionId));
}

/** The titles of the tasks that would not run any more. A wake-up for a flight may be among them. */
export async function tasksIn(sessions: readonly SessionSummary[]): Promise<string[]> {
  const listed = await client.listScheduledTasks({ sessionId: null, projectId: null });
  const tasks = listed.ok ? listed.tasks : [];
  return tasks
    .filter(({ enabled, nextRunAt }) => enabled && nextRunAt)
    .filter(({ sessionId }) => sessions.some(({ id }) => id === sessionId))
    .map(({ title }) => title);
}

const withWhatEnds = (isAtWork: boolean, tasks: readonly string[], message: string): string =>
  [
    isAtWork && t("confirm.endsWork"),
    tasks.length > 0 && t("confirm.endsTasks", { names: tellNames(tasks) }),
    message,
  ]
    .filter(Boolean)
    .join("\n");

/** Nothing in the application brings an archived conversation back. */
function confirmArchiving(name: string, isAtWork: boolean, tasks: readonly string[]): Promise<boolean> {
  return confirmDialog({
    title: t("confirm.archive", { name }),
    message: withWhatEnds(isAtWork, tasks, t("confirm.archiveMessage")),
    confirmText: t("ctx.archive"),
    danger: true,
  });
}

/** What is deleted is gone for good, and the entry stands close to harmless ones. */
export function confirmDeletion(
  what: "session" | "project",
  name: string,
  isAtWork: boolean,
  tasks: readonly string[],
): Promise<boolean> {
  return confirmDialog({
    title: t(`confirm.delete.${what}`, { name }),
    message: withWhatEnds(isAtWork, tasks, t(`confirm.delete.${what}Message`)),
    confirmText: t("ctx.delete"),
    danger: true,
  });
}
