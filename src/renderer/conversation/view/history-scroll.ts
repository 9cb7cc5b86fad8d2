import { createLatest, cssEscape } from "../../base/index.ts";
import { atNextFrame } from "../../live-turn/index.ts";
import { scrollPanelToElement } from "../scroll-to-element.ts";
import { openQuietRun } from "./draw-committed.ts";
import { loadOlderMessages } from "./older-messages.ts";
import { isShown, peekSessionView, type SessionView } from "./session-panels.ts";

const MAX_OLDER_LOADS = 40;

const jumps = createLatest();
const nextFrame = () => new Promise<void>((resolve) => atNextFrame(resolve));

/** Goes to the prompt of a turn, and loads older messages until it is there. Of two jumps the later one counts. */
export async function jumpToTurnForSession(
  sessionId: string,
  panel: HTMLElement | null,
  turnId: string,
): Promise<void> {
  const view = peekSessionView(sessionId);
  if (!view || !turnId || view.panel !== panel) return;
  const isLatest = jumps.begin();
  const isWanted = () => isLatest() && isShown(view) && peekSessionView(sessionId) === view;
  const find = async () => {
    do await drawingEnds(view, isWanted);
    while (isWanted() && openQuietRun(view, turnId));
    return view.list.querySelector<HTMLElement>(`:scope > [data-turn-id="${cssEscape(turnId)}"]`);
  };

  let target = await find();
  for (let loads = 0; !target && isWanted() && loads < MAX_OLDER_LOADS; loads += 1) {
    const hasLoaded = await loadOlderMessages(view);
    await nextFrame();
    target = await find();
    if (!hasLoaded) break;
  }
  if (target && isWanted()) scrollPanelToElement(panel, target);
}

/**
 * Of runs that had nothing to tell a single line is left, and a page that can't be scrolled would never ask for what
 * was said before them.
 */
export async function fillScreen(sessionId: string): Promise<void> {
  const view = peekSessionView(sessionId);
  if (!view) return;
  const isWanted = () => isShown(view) && peekSessionView(sessionId) === view;
  for (let loads = 0; loads < MAX_OLDER_LOADS; loads += 1) {
    await drawingEnds(view, isWanted);
    if (!isWanted() || view.panel.scrollHeight > view.panel.clientHeight) return;
    if (!(await loadOlderMessages(view))) return;
  }
}

/** Draws all that was said in the conversation on screen, from its beginning. */
export async function drawWholeConversation(sessionId: string): Promise<void> {
  const view = peekSessionView(sessionId);
  if (!view) return;
  const isWanted = () => isShown(view) && peekSessionView(sessionId) === view;
  do await drawingEnds(view, isWanted);
  while (isWanted() && (await loadOlderMessages(view)));
}

/** Messages are drawn over several frames; what is not there yet may still come. */
async function drawingEnds(view: SessionView, isWanted: () => boolean): Promise<void> {
  while (view.drawing !== null && isWanted()) await nextFrame();
}
