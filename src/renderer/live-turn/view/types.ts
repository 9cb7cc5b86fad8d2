import type {
  ContentBlock,
  HookRequest,
  PermissionRequest,
  QuestionRequest,
  ResultBlock,
} from "../../../shared/records/index.ts";
import type { LiveTurn } from "../model/index.ts";
import type { EndingLine } from "./ending.ts";

/** The work of the turn stands above its answer. */
export const TURN_VIEW_SLOT_ORDER = [
  "header",
  "process",
  "taskrun",
  "narrative",
  "artifacts",
  "footer",
  "prompts",
] as const;

export type TurnSlotName = (typeof TURN_VIEW_SLOT_ORDER)[number];

/** What a block is shown as. */
export type ArtifactType = "image" | "pdf" | "html" | "markdown" | "chart" | "video" | "audio" | "file";

export interface GeneratedFile {
  path: string;
  bytes: number;
  mimeType: string;
  /** Set where files of several kinds stand in one group. */
  type?: string;
}

export interface GeneratedMediaBlock {
  type: string;
  taskId: string;
  files: GeneratedFile[];
}

export interface InlineImage {
  src: string;
  alt: string;
}

/** One card that waits for the user. */
export type PromptItem = PermissionRequest | QuestionRequest | HookRequest;

export interface PromptViewModel {
  entries: readonly PromptItem[];
  activeQuestionRequestIds: ReadonlySet<string>;
  visible: boolean;
}

export interface NarrativeView {
  text: string;
  /** What the application says below the answer, or in its place. */
  ending: readonly EndingLine[];
  /** The narrative is drawn again when this changes. */
  key: string;
  showText: boolean;
  visible: boolean;
  hasInlineImages: boolean;
  contentBlocks: readonly ContentBlock[];
  inlineImageKey: string;
  inlineImages: readonly InlineImage[];
}

export interface ArtifactsView {
  resultBlocks: readonly ResultBlock[];
  visibleResultBlocks: readonly ResultBlock[];
  hoistedMedia: readonly GeneratedMediaBlock[];
  hoistedMediaGroups: readonly GeneratedMediaBlock[];
}

/** What one drawing of a turn's article needs to know. */
export interface TurnViewModel {
  turnId: string;
  sealed: boolean;
  articleClassFlags: { isSealed: boolean; isLive: boolean; isWorking: boolean };
  rawAssistantText: string;
  narrative: NarrativeView;
  artifacts: ArtifactsView;
  prompts: PromptViewModel;
}

export interface SlotContext {
  sessionId: string;
  sealed: boolean;
}

/** What fills an article. Each renderer draws into its own host and keeps what did not change. */
export interface TurnSlots {
  renderProcess(host: HTMLElement, turn: LiveTurn, context: SlotContext): void;
  renderTaskRunSummary(host: HTMLElement, turn: LiveTurn, sealed: boolean): void;
  renderTurnPromptsSlot(host: HTMLElement, sessionId: string, turn: LiveTurn, view: PromptViewModel): void;
  renderResultBlocks(host: HTMLElement, blocks: readonly ResultBlock[], options: { sessionId: string }): void;
  /** Answers false when there was nothing to draw. */
  renderGeneratedMedia(
    root: HTMLElement,
    groups: readonly GeneratedMediaBlock[],
    options: { sessionId: string },
  ): boolean;
  buildLiveStatusText(turn: LiveTurn): string;
  buildStatusText(turn: LiveTurn, options: { failed: boolean; sealed: boolean }): string;
  applyStatusDisplay(status: HTMLElement, text: string, options: { sealed?: boolean; live?: boolean }): void;
  /** Null when the header shows no chip. */
  renderTurnMemoryChip(header: HTMLElement, turn: LiveTurn): HTMLElement | null;
}
