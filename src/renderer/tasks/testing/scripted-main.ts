import type { AssistantClient, BrokenJob, RunningJob } from "../../../shared/channels/index.ts";

/** The notifications that the page asked for. */
export const notices: unknown[] = [];

/** The conversations and turns of the reminders that the window has shown. */
export const reminded: unknown[] = [];

/** The scheduled tasks that the page made, and what it made of others. */
export const made: unknown[] = [];

/** Those that the list shows, where a test lets it. */
export const tasks: object[] = [];

/** Each gives a draft that a test has kept waiting. */
export const drafts: ((answer: object) => void)[] = [];

/** The turns that repeat others, by the id of the first. */
export const repeats = new Map<string, string>();

/** The conversations that know something private. */
export const privateOnes = new Set<string>();

let jobs: RunningJob[] = [];
let tellJobs: (jobs: RunningJob[]) => void = () => undefined;
let tellBroken: (job: BrokenJob) => void = () => undefined;
export const breakJob = (job: BrokenJob) => tellBroken(job);
let stops = 0;
export function pushJobs(running: RunningJob[]): void {
  jobs = running;
  tellJobs(jobs);
}

let stored = { sound: true, notify: true };
globalThis.assistantClient = {
  getLocale: async () => ({ ok: true, locale: "en" }),
  getNotificationSettings: async () => ({ ok: true, ...stored }),
  async setNotificationSettings(patch: object) {
    stored = { ...stored, ...patch };
    return { ok: true, ...stored };
  },
  async noteReminderShown(...shown: unknown[]) {
    reminded.push(shown);
    return { ok: true };
  },
  getTurnSuccessor: async (_sessionId: string, turnId: string) => ({
    ok: true,
    successorId: repeats.get(turnId) ?? null,
  }),
  knowsPrivate: async (sessionId: string) => ({ ok: true, knowsPrivate: privateOnes.has(sessionId) }),
  listRunningJobs: async () => ({ ok: true, jobs }),
  onRunningJobs(listener: typeof tellJobs) {
    tellJobs = listener;
  },
  onBrokenJob(listener: typeof tellBroken) {
    tellBroken = listener;
  },
  onConnection: () => () => undefined,
  /** The first attempt is in vain. */
  async stopJob(jobId: string) {
    stops += 1;
    if (stops === 1) return { ok: false, error: "STILL_RUNNING" };
    pushJobs(jobs.filter(({ id }) => id !== jobId));
    return { ok: true };
  },
  listScheduledTasks: async () => ({ ok: false, error: "SESSION_ID_REQUIRED" }),
  /** As the grammar reads it while no model can be asked. */
  parseScheduledTaskDraft: async ({ text: prompt }: { text: string }) => ({
    ok: true,
    source: "local_fallback",
    draft: { title: "Daily", prompt, schedule: { type: "daily", hour: 9, minute: 0 } },
  }),
  createScheduledTask: async (task: unknown) => ({ ok: made.push(task) > 0 }),
  changeScheduledTask: async ({ draft }: { draft: unknown }) => ({ ok: made.push(draft) > 0 }),
  notifyTaskDone: async (notice: unknown) => notices.push(notice),
} as unknown as AssistantClient;
