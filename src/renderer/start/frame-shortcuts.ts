/*
 * Gives three buttons of the frame a shortcut with the command key, then calls `applyDomI18n` once
 * the last of them has been added.
 */
import { addButtonShortcut, applyDomI18n, pageElement } from "../base/index.ts";

const SHORTCUTS = [
  { id: "newChatBtn", key: "n", name: "composer.newChatHint" },
  { id: "leftToggleBtn", key: "b", name: "frame.togglePanel" },
  { id: "settingsBtn", key: ",", name: "sidebar.settings" },
];

/** For the buttons that are always in sight. */
export function addFrameShortcuts(): void {
  for (const { id, ...shortcut } of SHORTCUTS)
    addButtonShortcut(pageElement(id, HTMLElement), { ...shortcut, command: true });
  applyDomI18n();
}
