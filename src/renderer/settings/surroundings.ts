import type { NotificationSettings } from "../../shared/channels/index.ts";

/** What the settings need of the page around them; the start of the page fills it in. */
export interface SettingsSurroundings {
  anySessionRunning(): boolean;
  /** The models or their connections have changed. */
  onModelsChanged(): void;
  /** A skill was installed, removed or switched. */
  onSkillsChanged(): void;
  /** The permission mode of conversations without one of their own has changed. */
  onPermissionChanged(): void;
  onSheetClosed?(): void;
  /** The list of workspaces has changed. The one that is named is to be shown. */
  showWorkspace?(projectId: string | null): Promise<unknown>;
  /** Without it, the switches for telling of finished tasks are not shown. */
  alerts?: {
    getNotificationPrefs(): NotificationSettings;
    setNotificationPrefs(patch: Partial<NotificationSettings>): unknown;
  };
}
