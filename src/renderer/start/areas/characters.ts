/*
 * Connects the character features to the live turn and the page, and keeps their session control
 * in page.characters for other areas.
 */
import { $ } from "../../base/index.ts";
import {
  bindCharacterReceiptView,
  bindTaskLinks,
  initCharacterSessionControl,
  renderCharacterResultCard,
} from "../../characters/index.ts";
import { focusSession } from "../../conversation/index.ts";
import { setCharacterCardRenderer } from "../../live-turn/index.ts";
import type { Page } from "../page.ts";

export function wireCharacters(page: Page): void {
  setCharacterCardRenderer(renderCharacterResultCard);
  bindCharacterReceiptView();
  bindTaskLinks(async (sessionId) => {
    // Waits for the conversation, so that the button is clicked after the change.
    await focusSession(sessionId);
    $("scheduledTaskBtn")?.click();
  });
  page.characters = initCharacterSessionControl();
}
