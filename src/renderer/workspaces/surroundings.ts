import type { PackExportOptions, PackExportPreview, PackInspection } from "../../shared/channels/index.ts";
import type { ProjectSummary } from "../base/index.ts";

/** How a conversation's turn stands, and what ended unseen. */
export interface SessionStatus {
  running: boolean;
  /** Its turn goes on only when the user has answered a card. */
  asking?: boolean;
  attention?: "done" | "failed" | null;
}

/** What the main process said when a conversation was to become the active one. */
export interface SwitchAnswer {
  ok: boolean;
  error?: string;
}

export type OrderCommand = "top" | "up" | "down";

/** What the tree needs of the page around it; the start of the page fills it in. */
export interface TreePage {
  /** Reads the whole state anew, into the store and onto the screen. */
  refreshState(): Promise<unknown>;
  /** Shows the conversation, or tells why it could not become the active one. */
  applySessionSwitch(answer: SwitchAnswer, sessionId: string, projectId: string | null): unknown;
  updateTopbarTitles(): void;
  /** Forgets a conversation's messages on the page. */
  removeSessionMessages(sessionId: string): void;
  hideAllSessionMessages(): void;
  /** Must not create a runtime record: the tree asks for every conversation there is. */
  peekSessionRuntimeStatus(sessionId: string): SessionStatus;
  /** Applies the search field's query to rows that were drawn after it was typed. */
  searchAgain(): void;

  /** The controls of these appear once their areas are there. */
  showWorkspaceVersionDialog?(project: ProjectSummary): unknown;
  reorderWorkspaceByCommand?(projectId: string, command: OrderCommand): Promise<unknown>;
  packs?: PackDialogs;
}

/** The dialogs in which a person decides what goes into a workspace pack, and what comes out of one. */
export interface PackDialogs {
  reviewWorkspacePackage(
    inspection: RecognizedPack,
    options: { allowAttach: boolean },
  ): Promise<PackReviewDecision>;
  /** Null when nothing is to be shared. The size is in megabytes, with one decimal. */
  confirmWorkspacePackExport(preview: PackExportPreview, sizeText: string): Promise<PackExportOptions | null>;
}

export type PackReviewDecision =
  { action: "import"; selectedAutomationIndexes: readonly number[] } | { action: "attach" | "cancel" };

export type RecognizedPack = Extract<PackInspection, { recognized: true }>;
