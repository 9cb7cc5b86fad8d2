import type { Attachment, FileChange, TurnRecord } from "../../../../shared/records/index.ts";
import type { LooseRecord } from "../../../../shared/values/index.ts";
import type { MentionedFiles } from "../../../documents/index.ts";
import type { ArtifactAnswer, ArtifactDetails, MovedFile } from "../../../media/index.ts";
import type { TurnFileChanges, UnfinishedWork, WorkspaceVersionService } from "../../../workspace/index.ts";

/** The files of a turn: what changed, what was named, what a version keeps. */
export interface WorkspaceServices {
  captureBeforeSnapshot(sessionId: string, toolId: string, toolName: string, input: LooseRecord): void;
  captureAgain(sessionId: string, toolId: string): void;
  readonly emitDiffForTool: TurnFileChanges["emitDiffForTool"];
  /** What scripts, commands and helpers have changed. Asked once, at the turn's end. */
  readonly takeFolderChanges: TurnFileChanges["takeFolderChanges"];
  /** Before a turn ends whose changes are only then looked for. */
  readonly noteUncompared: TurnFileChanges["noteUncompared"];
  readonly uncomparedTurns: TurnFileChanges["uncomparedTurns"];
  readonly takeJobChanges: TurnFileChanges["takeJobChanges"];
  getDiffsForTurn(sessionId: string, turnId: string): readonly FileChange[];
  /** Whether a command of the conversation that names the file has written it last. It may run still. */
  hasCommandWritten(sessionId: string, file: string): boolean;
  readonly isLeftByTurn: TurnFileChanges["isLeftByTurn"];
  /** What a file held before the turn that has changed it. Null where nobody knows. */
  readBefore(sessionId: string, turnId: string, file: string): Promise<Uint8Array | null>;
  /** For the model: what the user did to files since then, null before the first message, and what is open in git; "" for nothing. */
  fileVerdictsSince(since: number | null, sessionId: string, folder: string): Promise<string>;
  /** Whether the user has had this removed by a button. By its name in a workspace. */
  hasUserRemoved(name: string): boolean;
  /** For the model: the files that still hold what these turns did, also by commands; "" for none. */
  nameFilesLeftBy(sessionId: string, turns: readonly Pick<TurnRecord, "turnId" | "fileChanges">[]): string;
  /** The model learns with the next message that the files keep what these turns did, which are taken back. */
  noteTakenBack(sessionId: string, turns: readonly Pick<TurnRecord, "turnId" | "fileChanges">[]): void;
  /**
   * The files that a command which began then and was stopped may have written in part, with their sizes. The model learns of them
   * with the next message.
   */
  tellCutShort(
    since: number,
    sessionId: string,
    folder: string,
  ): Promise<readonly { readonly file: string; readonly size: number; readonly before: number }[]>;
  /**
   * The files that lack work which a stash of the turn holds, or have it back with conflicts, and what git is in the middle of
   * since the turn began. The model learns of that with the next message. Also what its commands have published of the user's work,
   * of which no card has told.
   */
  tellLeftInGit(
    turn: Pick<TurnRecord, "turnId" | "startedAt">,
    sessionId: string,
    folder: string,
  ): Promise<{
    readonly stashed: readonly string[];
    /** The command that brings that back. */
    readonly bringBack: string;
    readonly inConflict: readonly string[];
    readonly unfinished: readonly UnfinishedWork[];
    readonly published: readonly string[];
  }>;
  readonly versions: Pick<
    WorkspaceVersionService,
    "holdsTurnsBack" | "captureBaseline" | "baselineAt" | "autoSaveTurn"
  >;
  resolveMentionedDocumentFiles(
    text: string,
    projectPath: string,
    existingFiles: readonly Attachment[],
  ): Promise<MentionedFiles>;
  mergeMentionedDocumentFiles(
    files: readonly Attachment[],
    mentionedFiles: readonly Attachment[],
  ): Attachment[];
  registerArtifactPath(filePath: string, details: ArtifactDetails): ArtifactAnswer;
  noteMovedArtifacts(workspacePath: string, moved: readonly MovedFile[]): void;
}
