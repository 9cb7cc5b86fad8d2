/*
 * Sets up permission requests, questions and queued messages in memory and draws the prompts for
 * them into a host element. The ask functions write into one turn shared by the whole module, so
 * what they add stays there for later calls. Rendering reads that turn when called, so a request
 * has to be added before the render that should show it.
 */
import type { PermissionRequest } from "../../../../shared/records/index.ts";
import type { LooseRecord } from "../../../../shared/values/index.ts";
import { type LiveTurn, newLiveTurn } from "../../model/index.ts";
import { runtimeStore } from "../../runtime.ts";
import { buildPromptViewModel } from "../../view/index.ts";
import { renderTurnPromptsSlot } from "../index.ts";

export * from "../../../base/index.ts";
export { onUnsentAnswer } from "../index.ts";

export const turn: LiveTurn = newLiveTurn("turn_1", 0);

export function addHost(): HTMLElement {
  const host = document.createElement("div");
  document.body.append(host);
  return host;
}

/**
 * The view model is built anew from `shown` on each call. "session" is also the key under which
 * `queueMessages` stores its messages.
 */
export const render = (host: HTMLElement, shown = turn): void =>
  renderTurnPromptsSlot(host, "session", shown, buildPromptViewModel(shown));

/** The user sends messages while the turn runs. */
export function queueMessages(...texts: readonly string[]): void {
  // Replaces the whole queue, so a call without texts empties it. Equal texts get equal ids.
  runtimeStore.getRuntimeSession("session").queue = texts.map((text) => ({
    ...{
      id: text,
      turnId: text,
      text,
      files: [],
      origin: "user",
      visibility: "composer",
      composerVisible: true,
    },
  }));
}

/** A turn of the same conversation that ended long ago. */
export const renderStoredTurn = (host: HTMLElement): void => render(host, newLiveTurn("turn_0", 0));

export function askPermission(
  requestId: string,
  toolName: string,
  input: LooseRecord,
  facts: Partial<PermissionRequest> = {},
): void {
  // `facts` comes last, so it can override the empty title and the other fields.
  turn.permissions.set(requestId, { requestId, toolName, input, title: "", ...facts });
}

type Question = { question: string; options?: string[]; descriptions?: string[]; multiSelect?: boolean };

export function askQuestions(requestId: string, ...questions: readonly Question[]): void {
  // Descriptions pair with options by position: options A and B with the one description "x" give
  // A "x" and B an empty one.
  turn.questions.set(requestId, {
    requestId,
    questions: questions.map(({ question, options = [], descriptions = [], multiSelect = false }) => ({
      question,
      header: "",
      options: options.map((label, index) => ({ label, description: descriptions[index] ?? "" })),
      multiSelect,
      allowCustom: true,
    })),
  });
}
