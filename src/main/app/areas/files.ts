import { assistantMembers } from "../../../shared/channels/index.ts";
import { type ChannelContext, publish, registerFileChannels } from "../../channels/index.ts";
import { fileStagingDir, longTaskDbPath } from "../../config/index.ts";
import { extractTexts, jpegOfPhonePhoto } from "../../documents/index.ts";
import {
  askForEarlierWork,
  askForJobs,
  askForWork,
  FileStagingManager,
  guardPrivatePlaces,
  noticePrivatePlaces,
  readPagesWith,
  settleUnjudged,
  tellWritersWith,
} from "../../files/index.ts";
import { findJobsAtWork, guardJobLogs } from "../../process-jobs/index.ts";
import { filesOfJob } from "../../workspace/index.ts";
import type { Application } from "../application.ts";
import type { MediaArea } from "./media.ts";
import type { TurnsArea } from "./turns.ts";
import type { WorkspaceVersionsArea } from "./workspace-versions.ts";

/** Pictures of pages take much longer. */
const MOST_WAITING_MS = 5000;

export function wireFiles(
  app: Application & ChannelContext & TurnsArea & MediaArea & WorkspaceVersionsArea,
): void {
  const staging = new FileStagingManager(fileStagingDir(), jpegOfPhonePhoto);
  registerFileChannels({ ...app, staging, inspectLocalMediaPath: app.localMedia.inspect });
  readPagesWith(extractTexts, MOST_WAITING_MS);
  askForWork(() => app.turns.workAtHand());
  askForEarlierWork((sessionId, files) => app.turns.earlierWorkOn(sessionId, files));
  tellWritersWith((sessionId, files) => app.turns.tellOfClosedFiles(sessionId, files));
  askForJobs(() =>
    findJobsAtWork(longTaskDbPath()).map((job) => ({ sessionId: job.sessionId, names: filesOfJob(job) })),
  );
  const workspace = app.projects.getActive()?.path;
  app.lifeCycle.onStop("private places", guardPrivatePlaces(guardJobLogs));
  const hide = async (places: readonly string[]) => {
    if (places.length > 0) publish(app.shell.channels, assistantMembers.onKeptPrivate, {});
  };
  app.lifeCycle.onStop(
    "private files in sight",
    guardPrivatePlaces(async () => hide),
  );
  app.lifeCycle.when("windowOpen", "private places", () => {
    // All workspaces are looked at from any of them.
    if (!workspace) return;
    void noticePrivatePlaces(workspace);
    void settleUnjudged(workspace);
  });
}
