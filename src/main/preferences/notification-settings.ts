import { fieldsOf } from "../../shared/values/index.ts";
import { recordDocument } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";

/** How a finished task makes itself known. */
export interface NotificationSettings {
  /** The page plays a short chime. */
  sound: boolean;
  /** The system shows a notification when the window is not in front. */
  notify: boolean;
}

const DEFAULTS: NotificationSettings = { sound: true, notify: true };
const stored = recordDocument(() => userDataPath("notification-settings.json"));

let cached: NotificationSettings | undefined;

export function getNotificationSettings(): NotificationSettings {
  cached ??= patched(DEFAULTS, stored.readOr({}));
  return { ...cached };
}

/** What is no boolean in the patch changes nothing. Throws when the choice cannot be stored. */
export function setNotificationSettings(patch: unknown = {}): NotificationSettings {
  const written = stored.update((current) => ({ ...patched(patched(DEFAULTS, current), patch) }));
  cached = patched(DEFAULTS, written);
  return { ...cached };
}

function patched(current: NotificationSettings, patch: unknown): NotificationSettings {
  const { sound, notify } = fieldsOf(patch);
  return {
    sound: typeof sound === "boolean" ? sound : current.sound,
    notify: typeof notify === "boolean" ? notify : current.notify,
  };
}
