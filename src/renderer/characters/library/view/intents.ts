import type { LibraryActions } from "../actions/index.ts";
import type { LibraryItem } from "../model/items.ts";
import type { CharacterLibraryState, LibraryAction, LibraryConfirm } from "../model/state.ts";

/** What the dialog's controls can ask for. */
export interface LibraryIntents extends LibraryActions {
  dispatch(action: LibraryAction): void;
  close(): void;
  startAiAuthoring(): void;
  closeDetail(item: LibraryItem): void;
  /** `area` holds the button that asked; the focus stays in it. */
  ask(confirm: LibraryConfirm, area: Element | null): void;
  dismiss(area: Element | null): void;
}

/** What every part of the dialog is drawn from. */
export interface Scene {
  readonly state: CharacterLibraryState;
  readonly intents: LibraryIntents;
}
