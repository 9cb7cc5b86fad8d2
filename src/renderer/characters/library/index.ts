import "./styles/dialog.css";
import "./styles/cards.css";
import "./styles/pane.css";
import "./texts/index.ts";
import { initCharacterLibrary, type LibraryDialog, type LibraryTarget } from "./dialog.ts";

let dialog: LibraryDialog | undefined;

/** Resolves when the list is loaded and the character that was asked for is shown. */
export function openCharacterLibrary(target: LibraryTarget = {}): Promise<void> {
  dialog ??= initCharacterLibrary();
  return dialog.open(target);
}
