import { z } from "zod";
import { assistantMembers as members } from "../../shared/channels/index.ts";
import type { ShellChannels } from "../../shell/index.ts";
import { getUpdateSettings, type UpdateManager, type UpdateScheduler } from "../updates/index.ts";
import { flag, serve, text } from "./serve.ts";

export function registerUpdateChannels(
  channels: ShellChannels,
  updates: UpdateManager,
  scheduler: UpdateScheduler,
): void {
  serve(channels, members.getUpdateSettings, []).with(getUpdateSettings);
  serve(channels, members.getUpdateState, []).with(() => updates.getUpdateState());
  serve(channels, members.checkForUpdates, []).with(() => updates.checkForUpdatesState());
  serve(channels, members.kickUpdateCheck, []).with(() => scheduler.kickUpdateCheck());
  serve(channels, members.downloadUpdate, []).with(() => updates.downloadUpdate());
  serve(channels, members.installUpdate, [z.object({ force: flag }).optional()]).with((options) =>
    updates.installUpdate(options),
  );
  serve(channels, members.openUpdateDownload, [z.object({ url: text })]).with(({ url }) =>
    updates.openUpdateDownload(url),
  );
}
