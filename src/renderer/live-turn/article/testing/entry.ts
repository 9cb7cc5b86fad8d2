import { el } from "../../../base/index.ts";
import { newLiveTurn } from "../../model/index.ts";
import { renderGeneratedMedia } from "../../payload/index.ts";
import {
  applyStatusDisplay,
  buildLiveStatusText,
  buildStatusText,
  renderTaskRunSummary,
  renderTurnMemoryChip,
} from "../../status/index.ts";
import type { TurnSlots } from "../../view/index.ts";
import { createTurnArticles } from "../index.ts";

export * from "../../../base/index.ts";
export * from "../../model/index.ts";

/** Plain stand-ins for the areas that stand beside the article. */
const slots: TurnSlots = {
  applyStatusDisplay,
  buildLiveStatusText,
  buildStatusText,
  renderTaskRunSummary,
  renderTurnMemoryChip,
  renderGeneratedMedia,
  renderProcess: (host, turn) => host.replaceChildren(...[...turn.tools.keys()].map(line)),
  renderTurnPromptsSlot: (host, _sessionId, _turn, { entries }) =>
    host.replaceChildren(...entries.map(() => line("asked"))),
  renderResultBlocks(host, blocks) {
    const key = blocks.map(({ id }) => id).join();
    // Equal ids leave the host as it is, with any media box in it; other ids replace all its
    // children.
    if (host.dataset.key === key) return;
    host.dataset.key = key;
    host.replaceChildren(
      ...blocks.map(({ id, path }) =>
        el("p", "", { textContent: String(id), "data-block-file": String(path ?? "") }),
      ),
    );
  },
};

const line = (text: string): HTMLElement => el("p", "", { textContent: text });

export const articles = createTurnArticles(slots);

/** A turn that has just begun, and its article in the page. */
export function begin(): void {
  scene.turn = newLiveTurn("t", Date.now());
  scene.article = articles.createLiveTurnArticleShell(scene.turn);
  document.body.replaceChildren(scene.article);
}

/**
 * begin swaps the members and keeps this object, so a scene that a test has taken out stays
 * current.
 */
export const scene = { turn: newLiveTurn("t", 0), article: el("article") };

/**
 * The session id must not be empty, or the prompts would not be drawn.
 */
export const draw = (): void => articles.renderLiveTurnArticle(scene.article, scene.turn, { sessionId: "s" });

export function say(text: string): void {
  scene.turn.phase = "streaming";
  // One entry with a fixed id holds the whole text so far, not just what was added.
  scene.turn.timeline = [{ kind: "text", id: "a", text, status: "streaming", ts: 0 }];
  draw();
}

export function end(assistant: string): void {
  scene.turn.final = { type: "turn.completed", payload: { assistant }, ts: Date.now() };
  draw();
}
