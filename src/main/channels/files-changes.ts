import path from "node:path";
import { assistantMembers, type RevertedFile } from "../../shared/channels/index.ts";
import { errorMessage, getLogger, holdsSystem, isInsideFolder, realPathOf } from "../base/index.ts";
import type { FileVerdicts, TurnFileChanges, WorkspaceVersionService } from "../workspace/index.ts";
import type { ChannelContext } from "./context.ts";
import { fields, serve, text, unread } from "./serve.ts";

export interface FileChangeChannelContext extends ChannelContext {
  readonly fileChanges: TurnFileChanges;
  readonly fileVerdicts: FileVerdicts;
  /** Null where no versions can be kept. */
  readonly workspaceVersionService: Pick<WorkspaceVersionService, "keepBeforeReject"> | null;
}

/**
 * The user's word on what the agent wrote. What is written back comes from the main process's own record, never
 * from the page, and only below the conversation's workspace folder.
 */
export function registerFileChangeChannels(context: FileChangeChannelContext): void {
  const { shell, fileChanges, fileVerdicts } = context;
  const { channels } = shell;
  const members = assistantMembers;
  const oneFile = [fields({ sessionId: text, filePath: text })] as const;
  const oneTurn = [fields({ sessionId: text, turnId: text })] as const;

  serve(channels, members.openChanges, [fields({ sessionId: text })]).with(({ sessionId }) => ({
    ok: true,
    changes: context.sessions.findById(sessionId) ? fileChanges.openChanges(sessionId) : [],
  }));
  serve(channels, members.acceptChange, oneFile).with(({ sessionId, filePath }) => {
    fileChanges.removeAcceptedDiff(sessionId, filePath);
    return { ok: true };
  });
  const rejected = fields({ sessionId: text, filePath: text, content: unread, status: unread });
  serve(channels, members.rejectChange, [rejected]).with(async ({ sessionId, filePath }) => {
    try {
      const changedAt = fileChanges.changedAt(sessionId, filePath);
      const folder = await keepPresentFiles(context, sessionId, changedAt);
      await fileChanges.rejectChange(sessionId, filePath, withinWorkspace(context, sessionId));
      fileVerdicts.add({ kind: "taken_back", sessionId, folder, files: [filePath] });
      return { ok: true };
    } catch (error) {
      return { ok: false, error: errorMessage(error) };
    }
  });
  serve(channels, members.revertTurn, oneTurn).with(async ({ sessionId, turnId }) => {
    const folder = await keepPresentFiles(context, sessionId);
    const results = await fileChanges.revertTurnChanges(sessionId, turnId, {
      ...withinWorkspace(context, sessionId),
      recorded() {
        const { persistenceCompact, fileChanges, startedAt } =
          recordWithChanges(context, sessionId, turnId) ?? {};
        return { changes: persistenceCompact ? [] : (fileChanges ?? []), startedAt };
      },
    });
    fileVerdicts.add({ kind: "taken_back", sessionId, folder, files: doneOf(results) });
    const failed = results.filter(({ ok }) => !ok);
    if (results.length === 0) return { ok: false, error: "NOTHING_TO_REVERT", results, failed };
    return { ok: failed.length === 0, results, failed };
  });
  serve(channels, members.unrevertTurn, oneTurn).with(async ({ sessionId, turnId }) => {
    const answer = await fileChanges.undoRevertTurn(sessionId, turnId, withinWorkspace(context, sessionId));
    const folder = workspaceOf(context, sessionId) ?? "";
    fileVerdicts.add({ kind: "brought_again", sessionId, folder, files: doneOf(answer.results) });
    return answer;
  });
}

const doneOf = (results: readonly RevertedFile[]): string[] =>
  results.filter(({ ok }) => ok).map(({ filePath }) => filePath);

const workspaceOf = ({ sessions, projects }: ChannelContext, sessionId: string): string | undefined =>
  projects.find(sessions.findById(sessionId)?.projectId)?.path;

/** By folder. */
const keptAt = new Map<string, number>();

/**
 * What the user takes back stays in a version. Without one the user's word counts all the same. One version does for all
 * files that were changed before it, or a hundred rejected files would leave a hundred versions.
 */
async function keepPresentFiles(
  context: FileChangeChannelContext,
  sessionId: string,
  changedAt = Number.POSITIVE_INFINITY,
): Promise<string> {
  const folder = workspaceOf(context, sessionId) ?? "";
  if (!folder || changedAt < (keptAt.get(folder) ?? 0)) return folder;
  const now = Date.now();
  try {
    await context.workspaceVersionService?.keepBeforeReject(folder);
    keptAt.set(folder, now);
  } catch (error) {
    getLogger("file-changes").warn("no version of %s: %s", folder, errorMessage(error));
  }
  return folder;
}

const recordWithChanges = ({ sessions }: ChannelContext, sessionId: string, turnId: string) =>
  sessions
    .getConversation(sessionId)
    .findLast((message) => message.turnId === turnId && message.record?.fileChanges)?.record;

function withinWorkspace(context: ChannelContext, sessionId: string) {
  const root = workspaceOf(context, sessionId);
  return { resolvePath: (filePath: string) => containedTarget(root, filePath) };
}

/** Where a write to the path ends, or null when that is outside: a link in the workspace may lead anywhere. */
export function containedTarget(root: string | undefined, filePath: string): string | null {
  if (!root || !filePath) return null;
  const folder = realPathOf(root);
  // The file's own folder may have been removed with it.
  const target = realPathOf(path.resolve(folder, filePath));
  return isInsideFolder(folder, target) && !holdsSystem(folder) ? target : null;
}
