/*
 * Keeps one library state in a closure and turns each change of it into a fresh lit-html drawing
 * of a modal card. The view calls intents, which join the library actions with handlers that also
 * close the dialog or move the focus; both end in `dispatch`, where the reducer decides whether
 * anything changed. Opening shows the section, takes a layer, loads the tab and then looks for the
 * wanted character. Closing passes one check for unsaved form text, so callers must heed its
 * answer before they go on to something else.
 */
import { nothing, render } from "lit-html";
import {
  announce,
  chooseDialog,
  client,
  el,
  enhanceCustomSelects,
  type Layer,
  onLocaleChange,
  openLayer,
  pageElement,
  showToast,
  t,
} from "../../base/index.ts";
import { startCharacterAuthoring } from "../authoring-marker.ts";
import { onCharacterEvent, sendCharacterEvent } from "../events.ts";
import { createLibraryActions } from "./actions/index.ts";
import { focusCard, focusFirst, recoverFocus } from "./focus.ts";
import { isFormDirty } from "./model/form.ts";
import { filterLibraryItems, groupMatches } from "./model/groups.ts";
import { findCharacterLibraryItem } from "./model/items.ts";
import { type LibraryNotice, NOTICES } from "./model/notices.ts";
import { initialCharacterLibraryState, type LibraryAction, reduceCharacterLibrary } from "./model/state.ts";
import { type LibraryIntents, libraryNoticeText, renderCharacterLibrary } from "./view/index.ts";
import { nameInSentence } from "./view/parts.ts";
import { conversationsBehind, tellOutdatedTasks } from "./what-stays.ts";

/** The character to show, or the one to edit. Each member takes any id that the character has. */
export interface LibraryTarget {
  readonly entityId?: string;
  readonly revisionId?: string;
  /**
   * Leads to the form only for an item whose source is "local"; another item is shown in its
   * detail view instead.
   */
  readonly editCharacterId?: string;
}

export interface LibraryDialog {
  open(target: LibraryTarget): Promise<void>;
}

/** The first click of a double click has often put another button under the pointer. */
function dropSecondClick(event: MouseEvent): void {
  // `detail` counts clicks in quick succession: 1 for a single click, 2 for the second of a pair,
  // and 0 for a button pressed by key, which therefore passes.
  if (event.detail < 2 || !(event.target instanceof Element) || !event.target.closest("button")) return;
  event.preventDefault();
  event.stopPropagation();
}

/** One card at a time, since each is looked at before it is imported. */
async function takeCard([file]: readonly File[]): Promise<void> {
  const sourcePath = file && (await client.getPathForFile(file));
  if (sourcePath) sendCharacterEvent("character-worlds:dropped", { sourcePath });
}

/** The controller of the dialog: it holds the one state, and draws the dialog after every change of it. */
export function initCharacterLibrary(): LibraryDialog {
  const backdrop = pageElement("characterLibraryModal", HTMLElement);
  const card = el("div", "modal-card library-dialog", {
    role: "dialog",
    "aria-modal": "true",
    "aria-labelledby": "characterLibraryTitle",
    tabindex: -1,
  });
  backdrop.classList.add("modal-panel");
  backdrop.append(card);
  // Capturing lets this run before the handlers of the buttons inside, so a stopped click never
  // reaches them.
  card.addEventListener("click", dropSecondClick, { capture: true });

  let state = initialCharacterLibraryState;
  let layer: Layer | null = null;
  let nextCards = 0;

  function dispatch(action: LibraryAction): void {
    const before = state;
    state = reduceCharacterLibrary(state, action);
    // The reducer reports "no change" by returning the same object, so a real change must come as
    // a new one or it is neither told nor drawn.
    if (state === before) return;
    if (state.notice && state.notice !== before.notice) tell(state.notice);
    // The typed text is in its field already; the state takes it in, and the next drawing starts
    // from it.
    if (action.type !== "form.typed") draw();
  }

  /** The answer to a change may come after the dialog was closed, and a failure must still be seen. */
  function tell(notice: LibraryNotice): void {
    if (state.open || NOTICES[notice.code].tone === "done") announce(libraryNoticeText(notice));
    else showToast(libraryNoticeText(notice));
  }

  function draw(): void {
    render(state.open ? renderCharacterLibrary({ state, intents }) : nothing, card);
    if (state.open) recoverFocus(card, state);
    cancelAnimationFrame(nextCards);
    // A long list grows a step per frame: each extension draws again, which lands here until the
    // limit covers the filtered items. Cancelling first keeps at most one frame pending.
    if (state.cardLimit < filterLibraryItems(state.items ?? [], state).length)
      nextCards = requestAnimationFrame(() => dispatch({ type: "cards.extended" }));
  }

  /** Only the form's own cancel button throws typed text away. */
  function mayLeave(): boolean {
    if (!state.form || !isFormDirty(state.form)) return true;
    dispatch({ type: "notice.set", notice: { code: "unsaved_changes" } });
    return false;
  }

  function closeCharacterLibrary(): boolean {
    if (!mayLeave()) return false;
    // The layer is given up and forgotten before the state changes, so that the next opening takes
    // a new one.
    layer?.close();
    layer = null;
    backdrop.hidden = true;
    dispatch({ type: "closed" });
    return true;
  }

  const actions = createLibraryActions({
    // A getter, because `state` is replaced at each change and an action that has awaited an
    // answer needs the current one.
    getState: () => state,
    dispatch,
    onActivated(sessionId) {
      closeCharacterLibrary();
      sendCharacterEvent("tovix:character-library-activated", { sessionId });
    },
    // The task check is not awaited, so a save can be reported before it ends. Its callback
    // answers false if the library is open and unsaved text keeps it so.
    onRevised(revisionId, baseId) {
      sendCharacterEvent("character-worlds:revised", { revisionId });
      // A save without a change adds no revision.
      if (revisionId !== baseId)
        void tellOutdatedTasks(revisionId, () => !state.open || closeCharacterLibrary());
      return conversationsBehind(revisionId);
    },
    askAboutNamesake: (name) =>
      chooseDialog({
        title: t("character.library.namesakeTitle", { name: nameInSentence(name) }),
        message: t("character.library.namesakeQuestion"),
        options: [
          { value: "update_existing", label: t("character.import.update") },
          { value: "create_copy", label: t("character.import.keepBoth") },
        ],
      }),
  });

  const intents: LibraryIntents = {
    ...actions,
    dispatch,
    close: closeCharacterLibrary,
    startAiAuthoring() {
      if (closeCharacterLibrary()) startCharacterAuthoring();
    },
    closeDetail(item) {
      dispatch({ type: "detail.closed" });
      focusCard(card, item.id);
    },
    ask(confirm, area) {
      // Dispatching draws at once, so the confirming button exists by the time the focus is moved
      // to it.
      dispatch({ type: "confirm.requested", confirm });
      focusFirst(area, "[data-library-confirm=yes]");
    },
    dismiss(area) {
      dispatch({ type: "confirm.dismissed" });
      focusFirst(area, "[data-library-action=archive], [data-library-restore]");
    },
  };

  async function locate({ entityId, revisionId, editCharacterId }: LibraryTarget): Promise<void> {
    const wanted = entityId ?? revisionId ?? editCharacterId;
    const item = findCharacterLibraryItem(state.items ?? [], wanted);
    if (!item) return actions.tellArchived(wanted);
    if (editCharacterId && item.source === "local") return actions.openEdit(item);
    if (!groupMatches(item, state.groupId))
      dispatch({ type: "group.changed", groupId: item.source === "official" ? "industry" : "my" });
    // The focus moves while the detail is still loading; only the returned promise waits for the
    // load.
    const loaded = actions.openDetail(item);
    focusCard(card, item.id);
    await loaded;
  }

  onLocaleChange(draw);
  // A card that is dropped onto the open library is imported by the conversation behind it.
  onCharacterEvent("character-worlds:imported", ({ hasBook, ...params }) => {
    if (!state.open) return;
    dispatch({
      type: "notice.set",
      notice: { code: hasBook ? "import_report_with_book" : "import_report", params },
    });
    void actions.loadCurrentTab();
  });

  return {
    async open(target) {
      if (!mayLeave()) return;
      backdrop.hidden = false;
      layer ??= openLayer({
        element: card,
        modal: true,
        onDismiss: closeCharacterLibrary,
        fileTaker: () => takeCard,
      });
      dispatch({ type: "opened" });
      enhanceCustomSelects(card);
      focusFirst(card, "#characterLibrarySearch");
      // Read after "opened" was dispatched. If the serial differs once the list has loaded, or an
      // item is selected by then, the user has moved on and the target is dropped.
      const { viewSerial } = state;
      await actions.loadCurrentTab();
      if (state.viewSerial === viewSerial && !state.selectedItemId) await locate(target);
    },
  };
}
