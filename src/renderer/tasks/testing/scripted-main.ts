import type { AssistantClient } from "../../../shared/channels/index.ts";

/** The notifications that the page asked for. */
export const notices: unknown[] = [];
let stored = { sound: true, notify: true };
globalThis.assistantClient = {
  getLocale: async () => ({ ok: true, locale: "en" }),
  getNotificationSettings: async () => ({ ok: true, ...stored }),
  async setNotificationSettings(patch: object) {
    stored = { ...stored, ...patch };
    return { ok: true, ...stored };
  },
  listScheduledTasks: async () => ({ ok: false, error: "SESSION_ID_REQUIRED" }),
  notifyTaskDone: async (notice: unknown) => notices.push(notice),
} as unknown as AssistantClient;
