import { errorMessage, getLogger, isPlainRecord, readJsonFile, writeJsonFileAtomic } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";

/** How a finished task makes itself known. */
export interface NotificationSettings {
  /** The page plays a short chime. */
  sound: boolean;
  /** The system shows a notification when the window is not in front. */
  notify: boolean;
}

const DEFAULTS: NotificationSettings = { sound: true, notify: true };
const settingsPath = () => userDataPath("notification-settings.json");

let cached: NotificationSettings | undefined;

export function getNotificationSettings(): NotificationSettings {
  if (!cached) {
    const file = readJsonFile(settingsPath());
    cached = patched(DEFAULTS, file.state === "ok" ? file.value : undefined);
  }
  return { ...cached };
}

/** What is no boolean in the patch changes nothing. The choice rules even when it cannot be stored. */
export function setNotificationSettings(patch: unknown = {}): NotificationSettings {
  cached = patched(getNotificationSettings(), patch);
  try {
    writeJsonFileAtomic(settingsPath(), cached);
  } catch (error) {
    getLogger("preferences").warn("notification settings were not stored: %s", errorMessage(error));
  }
  return { ...cached };
}

function patched(current: NotificationSettings, patch: unknown): NotificationSettings {
  const { sound, notify } = isPlainRecord(patch) ? patch : {};
  return {
    sound: typeof sound === "boolean" ? sound : current.sound,
    notify: typeof notify === "boolean" ? notify : current.notify,
  };
}
