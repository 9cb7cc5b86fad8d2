import "./texts/index.ts";
import { onCharacterEvent } from "./events.ts";
import { openLibrary } from "./open-library.ts";

export { characterAuthoring } from "./authoring-marker.ts";
export { renderCharacterResultCard } from "./control/result-card.ts";
export { type CharacterControl, initCharacterSessionControl } from "./control/session-control.ts";
export { appendSwitchNoticeArticle } from "./control/switch-notices.ts";

/** Lets the library lead to the scheduled tasks of a conversation. Without one, it means the one on screen. */
export function bindTaskLinks(showTasks: (sessionId: string) => void): void {
  onCharacterEvent("character-worlds:tasks", ({ sessionId }) => showTasks(sessionId));
}

/** Lets the card of a draft open the library at its character. */
export function bindCharacterReceiptView(): void {
  onCharacterEvent("character-worlds:view", ({ entityId, revisionId }) =>
    openLibrary({ entityId, revisionId }),
  );
}
