import { realpathSync } from "node:fs";
import { assistantMembers } from "../../shared/channels/index.ts";
import { errorCode, errorMessage, resolveContainedPath } from "../base/index.ts";
import type { TurnFileChanges } from "../workspace/index.ts";
import type { ChannelContext } from "./context.ts";
import { fields, serve, text, unread } from "./serve.ts";

export interface FileChangeChannelContext extends ChannelContext {
  readonly fileChanges: TurnFileChanges;
}

/**
 * The user's word on what the agent wrote. What is written back comes from the main process's own record, never
 * from the page, and only below the conversation's workspace folder.
 */
export function registerFileChangeChannels(context: FileChangeChannelContext): void {
  const { shell, fileChanges } = context;
  const { channels } = shell;
  const members = assistantMembers;
  const oneFile = [fields({ sessionId: text, filePath: text })] as const;
  const oneTurn = [fields({ sessionId: text, turnId: text })] as const;

  serve(channels, members.acceptChange, oneFile).with(({ sessionId, filePath }) => {
    fileChanges.removeAcceptedDiff(sessionId, filePath);
    return { ok: true };
  });
  const rejected = fields({ sessionId: text, filePath: text, content: unread, status: unread });
  serve(channels, members.rejectChange, [rejected]).with(({ sessionId, filePath }) => {
    try {
      fileChanges.rejectChange(sessionId, filePath, withinWorkspace(context, sessionId));
      return { ok: true };
    } catch (error) {
      return { ok: false, error: errorMessage(error) };
    }
  });
  serve(channels, members.revertTurn, oneTurn).with(({ sessionId, turnId }) => {
    const results = fileChanges.revertTurnChanges(sessionId, turnId, {
      ...withinWorkspace(context, sessionId),
      recorded: () => recordedChanges(context, sessionId, turnId),
    });
    const failed = results.filter(({ ok }) => !ok);
    return { ok: failed.length === 0, results, failed };
  });
  serve(channels, members.unrevertTurn, oneTurn).with(({ sessionId, turnId }) =>
    fileChanges.undoRevertTurn(sessionId, turnId, withinWorkspace(context, sessionId)),
  );
}

function recordedChanges({ sessions }: ChannelContext, sessionId: string, turnId: string) {
  const answer = sessions
    .getConversation(sessionId)
    .findLast((message) => message.turnId === turnId && message.record?.fileChanges);
  return answer?.record?.persistenceCompact ? [] : (answer?.record?.fileChanges ?? []);
}

function withinWorkspace({ sessions, projects }: ChannelContext, sessionId: string) {
  const root = projects.find(sessions.findById(sessionId)?.projectId)?.path;
  return { resolvePath: (filePath: string) => containedTarget(root, filePath) };
}

/** Where a write to the path ends, or null when that is outside: a link in the workspace may lead anywhere. */
export function containedTarget(root: string | undefined, filePath: string): string | null {
  const target = resolveContainedPath(root, filePath);
  if (!target) return null;
  try {
    return resolveContainedPath(root, realpathSync.native(target));
  } catch (error) {
    return errorCode(error) === "ENOENT" ? target : null;
  }
}
