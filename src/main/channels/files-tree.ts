import { opendir, readdir, stat } from "node:fs/promises";
import path from "node:path";
import { z } from "zod";
import {
  assistantMembers,
  type DirectoryEntry,
  type FoundFile,
  type Refusal,
} from "../../shared/channels/index.ts";
import { errorMessage } from "../base/index.ts";
import { extensionOf } from "../files/index.ts";
import type { ChannelContext } from "./context.ts";
import { registerFileChangeChannels, type FileChangeChannelContext } from "./files-changes.ts";
import { registerOpenChannels } from "./files-open.ts";
import type { FileChannelContext } from "./files.ts";
import { fields, serve, text } from "./serve.ts";

export interface FileTreeChannelContext extends FileChannelContext, FileChangeChannelContext {}
