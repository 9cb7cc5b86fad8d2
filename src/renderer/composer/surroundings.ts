import type { SendOptions } from "../../shared/channels/index.ts";

/** What the composer needs of the page around it; the start of the page fills it in. */
export interface ComposerPage {
  /** Whether the conversation's running turn waits for the answer to a question. */
  hasPendingUserQuestion(sessionId: string): boolean;
  respondPendingUserQuestionFromComposer(sessionId: string, text: string): Promise<QuestionReply>;
  /** Brings the send button, the queue and the stop button in step with the conversation on screen. */
  syncComposerForActiveSession(): void;
  /** Draws the whole conversation anew. */
  renderConversation(options: { force: boolean; forceScrollBottom: boolean }): unknown;
  /** Reads how the conversation on screen stands, after a setting of it has changed. */
  refreshStateLight(): Promise<unknown>;
  /** Lets the conversation rise to the top of its workspace. */
  touchSessionUsage(sessionId: string): unknown;
  /** Asks for a title, then makes the conversation and shows it. */
  createSession(projectId: string): Promise<unknown>;
  /** Waits for the conversation that was just asked for. Undefined when it is on screen. */
  untilSessionIsShown?(): Promise<void> | undefined;
  /** Waits until the page has read which conversation is on screen. */
  untilStateIsShown?(): Promise<void>;
  /** The step that leads to where a model is set up. Without one, an empty conversation says what is missing. */
  modelSetup?(): (() => void) | undefined;
  /** Takes what is no attachment out of a drop, and hands the rest to `attach`. Without it all is attached. */
  routeDrop?(files: readonly File[], attach: (files: readonly File[]) => Promise<unknown>): Promise<unknown>;
  /** Waits for a choice of role that is shown but not stored yet. False keeps the message in the composer. */
  untilRoleHolds?(): Promise<boolean> | undefined;
  /** Without it, no message carries a marker. */
  characters?: CharacterAuthoring;
}

export type QuestionReply = { ok: true } | { ok: false; error?: string; detail?: string };

/** What another area has written onto the prompt input beside the words. It goes where the draft goes. */
export type CharacterAuthoringMarker = Readonly<Record<string, string>>;

export interface CharacterAuthoring {
  /** The marker that holds for this text; null for none. */
  readCharacterAuthoringMarker(input: HTMLElement, text: string): CharacterAuthoringMarker | null;
  clearCharacterAuthoringMarker(input: HTMLElement): void;
  restoreCharacterAuthoringMarker(input: HTMLElement, marker: CharacterAuthoringMarker): void;
  /** Null when the message cannot go as it is marked; the user has then been told why. */
  characterAuthoringOptions(marker: CharacterAuthoringMarker, sessionId: string): Promise<SendOptions | null>;
}
