import { type ChannelContext, registerFileChannels } from "../../channels/index.ts";
import { fileStagingDir } from "../../config/index.ts";
import { jpegOfPhonePhoto } from "../../documents/index.ts";
import { FileStagingManager } from "../../files/index.ts";
import type { MediaArea } from "./media.ts";
import type { TurnsArea } from "./turns.ts";
import type { WorkspaceVersionsArea } from "./workspace-versions.ts";

export function wireFiles(app: ChannelContext & TurnsArea & MediaArea & WorkspaceVersionsArea): void {
  const staging = new FileStagingManager(fileStagingDir(), jpegOfPhonePhoto);
  registerFileChannels({ ...app, staging, inspectLocalMediaPath: app.localMedia.inspect });
}
