/*
 * Creates the service that keeps versions of a workspace, with git taken from a runtime pack, and
 * the record of file verdicts beside it. Preparation begins when the window opens.
 */
import { getEffectiveRuntimePackDir } from "../../runtime-packs/index.ts";
import { FileVerdicts, WorkspaceVersionService } from "../../workspace/index.ts";
import type { Application } from "../application.ts";
import type { RuntimePacksArea } from "./runtime-packs.ts";

export interface WorkspaceVersionsArea {
  readonly workspaceVersionService: WorkspaceVersionService;
  readonly fileVerdicts: FileVerdicts;
}

export function wireWorkspaceVersions(app: Application & RuntimePacksArea): WorkspaceVersionsArea {
  const workspaceVersionService = new WorkspaceVersionService({
    // A function, so that the folder is looked up when needed: a pack installed later is found
    // without a new service.
    packFolder: () => getEffectiveRuntimePackDir("git"),
    installPack: () => app.packInstaller.installRuntimePack("git"),
  });
  // Else the first message would wait for it, and it costs a process that has grown more.
  app.lifeCycle.when("windowOpen", "git", () => void workspaceVersionService.prepare());
  app.lifeCycle.onStop("workspace versions", () => workspaceVersionService.whenUnchanging());
  return { workspaceVersionService, fileVerdicts: new FileVerdicts() };
}
