import type { LooseRecord, TerminalEventType } from "../../../../shared/runtime-events/index.ts";
import type { FileRecord } from "../records.ts";
import type { TurnStartRefusal } from "../turn-options.ts";

export type FileChange = {
  readonly turnId: string;
  readonly toolId?: string | null;
  readonly filePath: string;
  readonly fileName: string;
  readonly status: "added" | "modified";
  readonly diff: readonly { readonly type: "add" | "del" | "ctx"; readonly content: string }[];
  readonly originalContent: string | null;
  readonly stats?: { readonly adds: number; readonly dels: number } | null;
};

/** The files of a turn: what changed, what was named, what a version keeps. */
export interface WorkspaceServices {
  captureBeforeSnapshot(sessionId: string, toolId: string, toolName: string, input: LooseRecord): void;
  emitDiffForTool(sessionId: string, toolId: string, turnId: string | null): void;
  getDiffsForTurn(sessionId: string, turnId: string): readonly FileChange[];
  rejectIfWorkspaceVersionBusy(workspacePath: string): TurnStartRefusal | null;
  captureWorkspaceVersionBaseline(workspacePath: string): Promise<LooseRecord | null> | LooseRecord | null;
  autoSaveTurn(input: {
    readonly workspacePath: string;
    readonly baseline: LooseRecord | null;
    readonly changedPaths: readonly string[];
    readonly terminal: TerminalEventType;
  }): Promise<LooseRecord | null>;
  resolveMentionedDocumentFiles(
    text: string,
    projectPath: string,
    existingFiles: readonly FileRecord[],
  ): Promise<MentionedFiles> | MentionedFiles;
  mergeMentionedDocumentFiles(
    files: readonly FileRecord[],
    mentionedFiles: readonly FileRecord[],
  ): FileRecord[];
  searchWorkspaceIndex(
    rootPath: string,
    terms: readonly string[],
    options: { readonly limit: number },
  ): Promise<readonly unknown[]> | readonly unknown[];
  registerArtifactPath(
    filePath: string,
    facts: LooseRecord,
  ): {
    readonly ok: boolean;
    readonly artifactId: string;
    readonly path: string;
    readonly currentPath?: string;
  };
}

export type MentionedFiles = { readonly files: readonly FileRecord[]; readonly diagnostics?: unknown };
