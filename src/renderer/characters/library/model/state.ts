/*
 * Holds the whole state of the library dialog and the reducer that is its only way to change. The
 * reducer does no requests itself: callers send them and report back with actions such as
 * "items.loaded" or "mutation.settled". Answers may arrive late, so details are matched by the
 * selected item and changes by `viewSerial`. Each opening starts from the initial state, apart
 * from the flags of requests still running and the serial.
 */
import type { RevisionSummary } from "../../../../shared/channels/index.ts";
import type { BROUGHT_FIELDS, FormField, LibraryForm } from "./form.ts";
import type { LibraryFilter } from "./groups.ts";
import { type LibraryItem, type LibraryRow, renewItems } from "./items.ts";
import type { LibraryNotice } from "./notices.ts";

/** More than a screen holds. Hundreds of cards drawn in one frame would hold up the next key. */
export const CARDS_PER_FRAME = 40;

/**
 * These names are also the optional keys of `LibraryDetail`, so a new list here widens that type
 * too.
 */
export const GUIDANCE_LISTS = [
  "suitableFor",
  "requiredInputs",
  "workflow",
  "deliverables",
  "qualityChecks",
  "boundaries",
] as const;

/** What the side pane shows beyond the card. */
export type LibraryDetail = Readonly<
  { summary: string; isLong?: boolean } & Partial<
    Record<(typeof GUIDANCE_LISTS)[number], readonly string[]> &
      Record<"personality" | "scenario" | (typeof BROUGHT_FIELDS)[number], string>
  >
>;

export interface LibraryHistory {
  readonly entityId: string;
  readonly name: string;
  /** Newest first. */
  readonly revisions: readonly RevisionSummary[];
}

/**
 * What the user is asked to confirm, with the ids needed to carry it out once they agree.
 */
export type LibraryConfirm =
  | { readonly action: "archive"; readonly entityId: string; readonly name: string }
  | { readonly action: "restore"; readonly entityId: string; readonly revisionId: string };

export interface CharacterLibraryState extends LibraryFilter {
  readonly open: boolean;
  /** Null until the first answer. */
  readonly items: readonly LibraryItem[] | null;
  /** How many of the matching cards are drawn so far. */
  readonly cardLimit: number;
  /**
   * Also the check for late answers: a detail for another item is dropped.
   */
  readonly selectedItemId: string | null;
  readonly detail: LibraryDetail | null;
  readonly detailLoading: boolean;
  /** The form or the history stands in the place of the list; never both. */
  readonly form: LibraryForm | null;
  readonly history: LibraryHistory | null;
  /** Rises whenever another view or another opening begins. An answer compares it to the one it was asked in. */
  readonly viewSerial: number;
  readonly confirm: LibraryConfirm | null;
  /** A change is on its way. Like `activating` it outlasts the dialog, as the request does. */
  readonly busy: boolean;
  readonly activating: boolean;
  readonly notice: LibraryNotice | null;
}

export type LibraryAction =
  | { type: "opened" | "closed" | "detail.closed" | "view.closed" | "confirm.dismissed" }
  | { type: "activation.started" | "activation.ended" | "form.saving" }
  | { type: "query.changed"; query: string }
  | { type: "tag.changed"; tag: string }
  | { type: "source.changed"; source: LibraryFilter["source"] }
  | { type: "group.changed"; groupId: string }
  | { type: "items.loaded"; rows: readonly LibraryRow[] }
  | { type: "items.failed" | "cards.extended" }
  | { type: "detail.selected" | "detail.failed"; itemId: string }
  | { type: "detail.loaded"; itemId: string; detail: LibraryDetail }
  | { type: "form.opened"; form: LibraryForm }
  | { type: "form.typed"; field: FormField; value: string }
  | { type: "history.opened"; history: LibraryHistory }
  | { type: "confirm.requested"; confirm: LibraryConfirm }
  | { type: "busy.set"; busy: boolean }
  | { type: "notice.set" | "mutation.failed"; notice: LibraryNotice }
  | { type: "mutation.settled"; notice: LibraryNotice; viewSerial: number };

/**
 * The dialog opens on the featured group, not on all cards.
 */
const NO_FILTER: LibraryFilter = { query: "", tag: "", source: "", groupId: "featured" };
/**
 * Spread in with each change of the filter, so that a new result starts again at 40 cards, however
 * far the last one was extended.
 */
const FIRST_CARDS = { cardLimit: CARDS_PER_FRAME };
const NO_SELECTION = { selectedItemId: null, detail: null, detailLoading: false };

export const initialCharacterLibraryState: CharacterLibraryState = {
  ...NO_FILTER,
  ...FIRST_CARDS,
  ...NO_SELECTION,
  open: false,
  items: null,
  form: null,
  history: null,
  viewSerial: 0,
  confirm: null,
  busy: false,
  activating: false,
  notice: null,
};

/**
 * The form is asked first, but the two are not set together, as both open through `backInList`.
 */
export function viewOf({ form, history }: CharacterLibraryState): "list" | "form" | "history" {
  if (form) return "form";
  return history ? "history" : "list";
}

/**
 * Each change of view goes through here, which keeps form and history apart and raises the serial.
 * It leaves `busy` alone, since a running request does not end with the view.
 */
const backInList = (state: CharacterLibraryState): CharacterLibraryState => ({
  ...state,
  form: null,
  history: null,
  confirm: null,
  notice: null,
  viewSerial: state.viewSerial + 1,
});

export function reduceCharacterLibrary(
  state: CharacterLibraryState,
  action: LibraryAction,
): CharacterLibraryState {
  const { form, busy, activating, viewSerial } = state;
  switch (action.type) {
    case "opened":
    case "closed": {
      const open = action.type === "opened";
      // Filter, selection, form and items are all dropped, so the items must be loaded anew after
      // each opening. The serial must go on rising: set back to 0, it could match that of a change
      // begun in an earlier opening.
      return { ...initialCharacterLibraryState, open, busy, activating, viewSerial: viewSerial + 1 };
    }
    case "query.changed":
      // Typing keeps the selected card, while a change of source or group lets it go.
      return { ...state, ...FIRST_CARDS, query: action.query };
    case "tag.changed":
      return { ...state, ...FIRST_CARDS, tag: action.tag };
    case "source.changed":
      return { ...state, ...NO_SELECTION, ...FIRST_CARDS, source: action.source };
    case "group.changed":
      return { ...state, ...NO_SELECTION, ...FIRST_CARDS, groupId: action.groupId };
    case "items.loaded":
      // Unchanged items keep their identity. The first load has none to compare with and takes all
      // rows as new.
      return { ...state, items: renewItems(state.items ?? [], action.rows) };
    case "cards.extended":
      return { ...state, cardLimit: state.cardLimit + CARDS_PER_FRAME };
    case "items.failed":
      // Items from an earlier load stay. Without any, the list becomes empty instead of null,
      // which would still mean waiting for the first answer.
      return { ...state, items: state.items ?? [], notice: { code: "load_failed" } };
    case "detail.selected":
      // The old detail goes at once, so that it never stands beside the newly selected card.
      return { ...state, selectedItemId: action.itemId, detail: null, detailLoading: true };
    case "detail.loaded":
      // The user has chosen another card, or none, since this was asked.
      if (action.itemId !== state.selectedItemId) return state;
      return { ...state, detail: action.detail, detailLoading: false };
    case "detail.failed":
      if (action.itemId !== state.selectedItemId) return state;
      return { ...state, detail: null, detailLoading: false, notice: { code: "action_failed" } };
    case "detail.closed":
      return { ...state, ...NO_SELECTION };
    case "activation.started":
    case "activation.ended":
      return { ...state, activating: action.type === "activation.started" };
    case "form.opened":
      return { ...backInList(state), form: action.form };
    // Only `values` changes; `initialValues` stays, as the comparison of the two tells whether the
    // form is dirty. With no form open it stays null.
    case "form.typed":
      return {
        ...state,
        form: form && { ...form, values: { ...form.values, [action.field]: action.value } },
      };
    case "form.saving":
      return { ...state, form: form && { ...form, isSaving: true } };
    case "history.opened":
      return { ...backInList(state), history: action.history };
    case "view.closed":
      return backInList(state);
    case "confirm.requested":
      return { ...state, confirm: action.confirm };
    case "confirm.dismissed":
      return { ...state, confirm: null };
    case "busy.set":
      return { ...state, busy: action.busy };
    case "notice.set":
      return { ...state, notice: action.notice };
    // Say a save began at serial 3. If the serial is still 3, the form closes and the list returns
    // with serial 4. If the user has opened a history meanwhile, it is 4 already, and only `busy`
    // and the notice change.
    case "mutation.settled": {
      // A view that was opened while the change ran stays, with what was typed in it.
      const shown = action.viewSerial === viewSerial ? { ...backInList(state), ...NO_SELECTION } : state;
      return { ...shown, busy: false, notice: action.notice };
    }
    // The form stays open with what was typed, so that the user can try again, and the serial does
    // not rise.
    case "mutation.failed":
      return {
        ...state,
        form: form && { ...form, isSaving: false },
        busy: false,
        confirm: null,
        notice: action.notice,
      };
  }
}
