/*
 * Serves the page's calls on the versions of a workspace: status, history, saving, preview,
 * comparing a file and restoring. Calls that only read go through `versionCall`, which finds the
 * project and turns a thrown error into a refusal. Saving and restoring go through
 * `versionChange`, which also refuses while something works in the folder. A revision is checked
 * before either of them is entered. After a successful restore the file changes and the file
 * verdicts of the context are told about it.
 */
import path from "node:path";
import { z } from "zod";
import { assistantMembers, type Refusal } from "../../shared/channels/index.ts";
import { requestIn } from "../../shared/conversation/index.ts";
import type { WorkspaceVersion } from "../../shared/records/index.ts";
import { distinct, firstNames, shorten } from "../../shared/values/index.ts";
import { errorCode, errorMessage, foldersOverlap, getLogger, redactSecrets } from "../base/index.ts";
import { messageText } from "../store/index.ts";
import {
  type FileVerdicts,
  type TurnFileChanges,
  VersionFailure,
  type WorkspaceVersionService,
} from "../workspace/index.ts";
import type { ChannelContext } from "./context.ts";
import { optionalInteger, optionalText, serve, text } from "./serve.ts";

export type WorkspaceVersions = Pick<
  WorkspaceVersionService,
  | "isMutating"
  | "holdsTurnsBack"
  | "status"
  | "history"
  | "save"
  | "previewRestore"
  | "compareFile"
  | "restore"
  | "keepBeforeReject"
>;

export interface VersionChannelContext extends ChannelContext {
  /** Null where no versions can be kept. */
  readonly workspaceVersionService: WorkspaceVersions | null;
  readonly fileVerdicts: Pick<FileVerdicts, "add">;
  readonly fileChanges: Pick<TurnFileChanges, "bringFoldersAgain" | "endRestored" | "isAsTakenBack">;
}

const ERROR_CODE_MAX = 80;
const REQUEST_MAX = 120;
/** A conversation and a message, by their ids. */
const MESSAGE = /^([\w-]+)\/([\w-]+)$/;
const log = getLogger("workspace-version");

export function registerVersionChannels(context: VersionChannelContext): void {
  const { channels } = context.shell;
  const members = assistantMembers;
  /** By the beginning of the user's message, as long as that is there. */
  const named = ({ request = "", ...version }: WorkspaceVersion): WorkspaceVersion => {
    // `s1/m7` gives the ids `s1` and `m7`. `Fix the title` does not match, so exec gives null and
    // both ids fall back to the empty string.
    const [, sessionId = "", messageId = ""] = MESSAGE.exec(request) ?? [];
    // Versions of earlier releases hold the words themselves.
    if (!messageId) return { ...version, ...(request && { request }) };
    const message = context.sessions.findMessage(sessionId, messageId);
    const words = message && redactSecrets(shorten(requestIn(messageText(message)), REQUEST_MAX));
    // `request` was taken out of `version` above, so when the message is gone the answer carries
    // neither words nor ids. The message is looked up at each listing, and no stored version has
    // to be rewritten when it is deleted.
    return { ...version, ...(words && { request: words }) };
  };

  serve(channels, members.getProjectVersionStatus, [text]).with((projectId) =>
    versionCall(context, projectId, (versions, folder) => versions.status(folder)),
  );
  serve(channels, members.getProjectVersionHistory, [text, optionalInteger]).with((projectId, limit) =>
    versionCall(context, projectId, async (versions, folder) => {
      const answer = await versions.history(folder, limit ?? undefined);
      return answer.ok ? { ...answer, versions: answer.versions.map(named) } : answer;
    }),
  );
  // Counts as a change: during a running turn it is refused with WORKSPACE_BUSY, while status and
  // history still answer.
  serve(channels, members.saveProjectVersion, [text]).with((projectId) =>
    versionChange(context, projectId, (versions, folder) => versions.save(folder)),
  );
  // Checked and passed on in the same trimmed form, so blanks around an id do no harm.
  serve(channels, members.getProjectVersionPreview, [text, text]).with((projectId, revision) =>
    isVersionId(revision.trim())
      ? versionCall(context, projectId, (versions, folder) =>
          versions.previewRestore(folder, revision.trim()),
        )
      : INVALID_VERSION,
  );
  serve(channels, members.compareProjectVersionFile, [text, text, text]).with((projectId, revision, file) =>
    isVersionId(revision.trim())
      ? versionCall(context, projectId, (versions, folder) =>
          versions.compareFile(folder, revision.trim(), file),
        )
      : INVALID_VERSION,
  );
  // Behind both restoring channels. Only with `isOthers` does the service get `begin`, and with it
  // the chance to bring folders back first.
  const restore = (
    projectId: string,
    revision: string,
    files: readonly string[],
    isOthers?: (file: string) => boolean,
  ) =>
    isVersionId(revision.trim())
      ? versionChange(context, projectId, async (versions, folder) => {
          // Taken before anything is written, so that `endRestored` gets a time no later than the
          // first change of this restore.
          const begun = Date.now();
          // Filled by `begin` and needed after the restore; it stays empty where `begin` does not
          // run.
          let foldersAgain: readonly string[] = [];
          const begin = async () => {
            const places = files.map((file) => path.join(folder, file));
            const again = await context.fileChanges.bringFoldersAgain(folder, places).catch((error) => {
              // Whatever else went wrong is told as FILE_CHANGED_SINCE. Being a VersionFailure, it
              // keeps its code and the file names on the way through `versionCall`.
              const code = errorMessage(error) === "FILE_IN_USE" ? "FILE_IN_USE" : "FILE_CHANGED_SINCE";
              throw new VersionFailure(code, { files: firstNames(files) }, error);
            });
            foldersAgain = again.folders;
            // What had been deleted in such a folder has come back under its former name.
            const moved = places.map((file) =>
              path.relative(folder, again.placeOf(file)).replaceAll("\\", "/"),
            );
            // Holds the asked and the former names, each once. If `b/x.txt` belongs at `a/x.txt`,
            // both are listed; a file whose place is unchanged appears a single time.
            return { files: distinct([...files, ...moved]), undo: again.undo };
          };
          const answer = await (isOthers
            ? versions.restore(folder, revision.trim(), files, isOthers, begin)
            : versions.restore(folder, revision.trim(), files));
          if (answer.ok) {
            context.fileChanges.endRestored(folder, begun, foldersAgain);
            // These `files` come from the service and hide the parameter of that name, so the
            // verdict tells what was restored and not what was asked for.
            const { savedAt, inUse, files } = answer;
            context.fileVerdicts.add({ kind: "restored", folder, files: [...files], savedAt });
            context.fileVerdicts.add({ kind: "in_use", folder, files: inUse });
          }
          return answer;
        })
      : INVALID_VERSION;
  // A missing or empty file name becomes an empty list, not a list with an empty name.
  serve(channels, members.restoreProjectVersion, [text, text, optionalText]).with(
    (projectId, revision, file) => restore(projectId, revision, file ? [file] : []),
  );
  serve(channels, members.undoReject, [text, text, z.array(text).min(1)]).with((projectId, revision, files) =>
    restore(projectId, revision, files, (file) => !context.fileChanges.isAsTakenBack(file)),
  );
}

/**
 * May stand below the handlers that use it, since they read it only when they are called.
 */
const INVALID_VERSION: Refusal = { ok: false, error: "INVALID_VERSION" };

/** Such an id never reads as an option or a path, whichever way the versions are kept. */
export function isVersionId(revision: string): boolean {
  // Seven to a hundred characters, the first a letter or digit: `a1b2c3d4` passes, `--force` fails
  // at its first character and `abc123` is one too short.
  return /^[A-Za-z0-9][\w-]{6,99}$/.test(revision);
}

/** While an agent works in a folder, or is about to, nothing else may rewrite it. In doubt it does. */
export function isProjectBusy(
  { sessions, turns, projects, workspaceVersionService }: VersionChannelContext,
  projectId: string,
): boolean {
  try {
    const folder = projects.find(projectId)?.path;
    if (folder && workspaceVersionService?.isMutating(folder)) return true;
    return turns.busyConversations().some((id) => {
      const working = projects.find(sessions.findById(id)?.projectId);
      // Overlap and not equality: a turn in `/w/sub` also keeps `/w` busy.
      return folder && working && foldersOverlap(folder, working.path);
    });
  } catch (error) {
    log.warn("state of workspace %s unknown: %s", projectId, errorMessage(error));
    return true;
  }
}

type VersionOperation<Answer> = (versions: WorkspaceVersions, folder: string) => Promise<Answer>;

async function versionCall<Answer>(
  { projects, workspaceVersionService }: VersionChannelContext,
  projectId: string,
  operation: VersionOperation<Answer>,
): Promise<Answer | Refusal> {
  // An unknown project is told before a missing service.
  const project = projects.find(projectId);
  if (!project) return { ok: false, error: "PROJECT_NOT_FOUND" };
  if (!workspaceVersionService) return { ok: false, error: "VERSION_CONTROL_UNAVAILABLE" };
  try {
    return await operation(workspaceVersionService, project.path);
  } catch (error) {
    log.warn("[workspace-version] %s: %s", project.path, errorMessage(error));
    if (error instanceof VersionFailure) return { ok: false, error: error.code, params: error.params };
    // The code is cut to 80 characters, and an empty one is replaced so that the page has
    // something to go by.
    return { ok: false, error: errorCode(error).slice(0, ERROR_CODE_MAX) || "VERSION_CONTROL_FAILED" };
  }
}

async function versionChange<Answer>(
  context: VersionChannelContext,
  projectId: string,
  operation: VersionOperation<Answer>,
): Promise<Answer | Refusal> {
  // Checked inside the operation, so an unknown project is refused as such and not as busy. No
  // await lies between the check and the start of the operation, so no turn can begin there.
  return versionCall<Answer | Refusal>(context, projectId, async (versions, folder) =>
    isProjectBusy(context, projectId) ? { ok: false, error: "WORKSPACE_BUSY" } : operation(versions, folder),
  );
}
