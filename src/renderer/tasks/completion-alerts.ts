import type { NotificationSettings } from "../../shared/channels/index.ts";
import { type ScheduledRequest, saysMore } from "../../shared/conversation/index.ts";
import { cutWithMark } from "../../shared/values/index.ts";
import {
  client,
  createLatest,
  hasOpenLayer,
  onSessionGone,
  placeAboveConversation,
  removeToast,
  showActionToast,
  showToast,
  store,
  type ToastType,
  t,
} from "../base/index.ts";
import { plainWordsOf } from "../content/index.ts";
import { lateInWords } from "../conversation/index.ts";
import { playChime } from "./chime.ts";
import { findConversation } from "./find-conversation.ts";
import {
  closeReminder,
  forgetUnseenEnds,
  keepUnseenEnd,
  noteClosedDue,
  type Reminder,
  type UnseenEnds,
  unseenEnds,
  wasClosedDue,
} from "./unseen-ends.ts";

export interface EndedTask {
  /** The turn that began it, also where another has repeated that. */
  readonly id: string;
  readonly sessionId: string;
  /** Only a completed turn is. */
  readonly ok: boolean;
  readonly durationMs: number;
  /** The answer, or why there is none. */
  readonly snippet: string;
  /** Its conversation knows something private, so that is not told elsewhere. */
  readonly isPrivate?: boolean;
  /** The scheduled task that ran. The user waits for its time, not for this answer. */
  readonly scheduled?: ScheduledRequest;
}

/** A scheduled run whose time has come, and that waits. */
export interface DueRun {
  readonly id: string;
  readonly sessionId: string;
  readonly scheduled: ScheduledRequest;
  /** Its conversation waits for an answer of the user. */
  readonly isAsking: boolean;
}

interface Notice {
  readonly sessionId: string;
  readonly isEnd: boolean;
}

interface StandingNotice extends Notice {
  readonly notice: HTMLElement;
  /** It does not come back after a restart. */
  readonly onSeen: () => void;
}

export interface CompletionAlerts {
  /** Tells of a turn's end, unless the user sees it anyway. Never fails. */
  alertTaskDone(task: EndedTask): void;
  alertTaskDue(run: DueRun): void;
  /** The run waits no longer. */
  takeBackDue(id: string): void;
  /** After a restart: what ended before it, and was not seen. */
  recallUnseen(mark: (ends: UnseenEnds) => void): void;
  getNotificationPrefs(): NotificationSettings;
  /** The choice holds for this page even when it could not be stored. */
  setNotificationPrefs(patch: Partial<NotificationSettings>): Promise<void>;
}

/** Nobody has turned to other things while a quicker answer came. */
const MIN_ALERT_MS = 8000;
const DEBOUNCE_MS = 1500;
const BODY_CHARS = 220;
const TASK_CHARS = 100;
const UNTIL_CLICKED = 0;
/** Whoever has worked in the window for so long has read what stands above. */
const READ_AFTER_MS = 60_000;
/** It goes with the next change of conversation. */
const READ = "is-read";

const warn = (error: unknown) => console.warn("[tasks] completion alerts:", error);

export function createCompletionAlerts(openSession: (sessionId: string) => void): CompletionAlerts {
  const answers = createLatest();
  let prefs: NotificationSettings = { sound: true, notify: true };
  let last = { at: 0, ok: true };

  async function takePrefs(asked: ReturnType<typeof client.getNotificationSettings>): Promise<void> {
    const isCurrent = answers.begin();
    const answer = await asked;
    if (answer.ok && isCurrent()) prefs = { sound: answer.sound, notify: answer.notify };
  }
  takePrefs(client.getNotificationSettings()).catch(warn);

  /**
   * Whoever is to be reminded may be away from the desk for a moment, while several come. Ends can be read in their
   * conversation; runs that still wait can't.
   */
  const reminders = new Map<string, StandingNotice>();
  /** Runs of reminders: whoever was told at the time waits for no answer. */
  const toldWhenDue = new Set<string>();
  const takeBack = (id: string) => {
    const reminder = reminders.get(id);
    if (reminder) removeToast(reminder.notice);
    reminders.delete(id);
  };
  store.on("activeSessionId", (sessionId) => {
    if (!sessionId) return;
    for (const [id, { isEnd, notice, onSeen, ...about }] of reminders) {
      const isRead = isEnd && notice.classList.contains(READ);
      if (isRead) onSeen();
      if (isRead || (isEnd && about.sessionId === sessionId)) takeBack(id);
    }
    forgetUnseenEnds(sessionId);
  });
  onSessionGone((sessionId) => {
    for (const [id, reminder] of reminders) if (reminder.sessionId === sessionId) takeBack(id);
    forgetUnseenEnds(sessionId);
  });
  /** It leads to its conversation, and can be closed by whoever has other work just then. */
  function remind(id: string, about: Notice, words: string, type: ToastType, onSeen: () => void): void {
    takeBack(id);
    const notice = showActionToast(words, t("common.close"), onSeen, type, UNTIL_CLICKED);
    placeAboveConversation(notice);
    // An open dialog lies over it.
    if (hasOpenLayer({ modal: true })) showToast(words, type);
    notice.title = t("scheduled.openSession");
    notice.addEventListener("click", () => {
      takeBack(id);
      onSeen();
      openSession(about.sessionId);
    });
    reminders.set(id, { ...about, notice, onSeen });
    foldOnceRead(notice, words);
  }
  const remindOfEnd = (sessionId: string, { id, ok, words }: Reminder): void => {
    const type = ok ? "info" : "error";
    // It can be read there.
    if (sessionId === store.get("activeSessionId")) showToast(words, type);
    // The notice that it was due has an id of its own, and may be taken back only after this.
    else remind(`end:${id}`, { sessionId, isEnd: true }, words, type, () => closeReminder(sessionId, id));
  };

  return {
    getNotificationPrefs: () => ({ ...prefs }),

    setNotificationPrefs(patch) {
      prefs = { ...prefs, ...patch };
      return takePrefs(client.setNotificationSettings(patch)).catch(warn);
    },

    takeBackDue: takeBack,

    alertTaskDue({ id, sessionId, scheduled, isAsking }) {
      if (wasClosedDue(id)) return;
      const { title, reminds } = scheduled;
      const body = dueWords(scheduled, isAsking ? "notify.taskDueAsks" : "notify.taskDue");
      if (reminds) toldWhenDue.add(id);
      if (prefs.sound) void playChime("success");
      if (!prefs.notify) return;
      remind(id, { sessionId, isEnd: false }, `${title}: ${body}`, "info", () => noteClosedDue(id));
      if (reminds) client.noteReminderShown(sessionId, id).catch(warn);
      client.notifyTaskDone({ sessionId, ok: true, title, body }).catch(warn);
    },

    alertTaskDone({ id, sessionId, ok, durationMs, scheduled, snippet, isPrivate }) {
      const isOpen = sessionId === store.get("activeSessionId");
      const isSeen = document.hasFocus() && isOpen;
      // Of a reminder that failed, its own words are what the user needs.
      const said = scheduled && !ok ? `${cutWithMark(scheduled.prompt, TASK_CHARS)} · ${snippet}` : snippet;
      const outcome = t(ok ? "notify.taskDone" : "notify.taskFailed");
      const state = scheduled?.reminds ? t("notify.reminderDue") : outcome;
      const words = isPrivate ? state : plainWordsOf(said, BODY_CHARS);
      const isOver = scheduled?.reminds && wasClosedDue(id);
      const reminder =
        scheduled && prefs.notify && !isOver
          ? { id, ok, words: cutWithMark(`${scheduled.title}: ${words}`, BODY_CHARS) }
          : null;
      if (!isOpen && findConversation(store.get("projects"), sessionId))
        keepUnseenEnd(sessionId, ok, reminder);
      // The system shows nothing while the window has the focus, and what it shows is gone when the user is back.
      if (reminder && !isOpen) remindOfEnd(sessionId, reminder);
      if (isOver || toldWhenDue.has(id)) return;
      if (!scheduled && (isSeen || (ok && durationMs < MIN_ALERT_MS))) return;
      // Several that end together are told as one, but a failure does not hide behind a success.
      if (!scheduled && Date.now() - last.at < DEBOUNCE_MS && (ok || !last.ok)) return;
      last = { at: Date.now(), ok };
      if (prefs.sound) void playChime(ok ? "success" : "failure");
      if (!prefs.notify) return;
      const tellsState = isPrivate || !(ok || scheduled?.reminds);
      const title = scheduled ? scheduled.title + (tellsState ? `: ${state}` : "") : outcome;
      const body = noticeBody(sessionId, isPrivate ? "" : words);
      client.notifyTaskDone({ sessionId, ok, title, body }).catch(warn);
    },

    recallUnseen(mark) {
      for (const ends of unseenEnds()) {
        // They may be of another account.
        if (!findConversation(store.get("projects"), ends.sessionId)) continue;
        mark(ends);
        for (const reminder of ends.reminders) remindOfEnd(ends.sessionId, reminder);
      }
    },
  };
}

/** What is due, and for a run that does more than remind, what it waits for. */
export function dueWords(scheduled: ScheduledRequest, waitsFor = ""): string {
  const { title, prompt, reminds } = scheduled;
  // Its own words may be all that the user needs, as a number to call.
  const words = saysMore({ title, prompt }) ? `${cutWithMark(prompt, TASK_CHARS)}\n` : "";
  // Whoever reads it has been reminded, and the assistant has nothing to do.
  const late = reminds && lateInWords(scheduled, Date.now());
  return words + t(reminds ? "notify.reminderDue" : waitsFor) + (late ? ` (${late})` : "");
}

/**
 * One line is enough to find it again, and leaves the room to other work. The window may have the focus while nobody is at the
 * desk, so only clicks and keys count as work.
 */
function foldOnceRead(notice: HTMLElement, words: string): void {
  const listening = new AbortController();
  let begunAt = 0;
  const onWork = () => {
    begunAt ||= Date.now();
    if (notice.isConnected && Date.now() - begunAt < READ_AFTER_MS) return;
    listening.abort();
    notice.classList.add(READ);
    notice.title = words;
  };
  for (const kind of ["click", "keydown"])
    window.addEventListener(kind, onWork, { capture: true, signal: listening.signal });
}

function noticeBody(sessionId: string, words: string): string {
  const joined = (parts: readonly string[], separator: string) =>
    parts
      .map((part) => part.trim())
      .filter(Boolean)
      .join(separator);
  const found = findConversation(store.get("projects"), sessionId);
  const label = found ? joined([found.project.name, found.session.title], " · ") : "";
  return joined([label, words], "\n").slice(0, BODY_CHARS);
}
