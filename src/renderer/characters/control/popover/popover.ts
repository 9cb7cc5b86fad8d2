import "./popover.css";
import { render } from "lit-html";
import type { CharacterImportPreview } from "../../../../shared/channels/index.ts";
import {
  $,
  client,
  onLocaleChange,
  openPopover,
  type Popover,
  pageElement,
  showToast,
  syncCustomSelects,
} from "../../../base/index.ts";
import { startCharacterAuthoring } from "../../authoring-marker.ts";
import { sendCharacterEvent } from "../../events.ts";
import { importFailureOf } from "../../import-failure.ts";
import { openLibrary } from "../../open-library.ts";
import { type CharacterControlState, type ControlCharacter, pinnedCharacter } from "../state.ts";
import { noticeText } from "../words.ts";
import { applyBindingUpdates, type BindingContext, selectMode } from "./binding-changes.ts";
import { commitImport, normalizePreview } from "./card-import.ts";
import { type CardLook, loadCharacters, loadLooks } from "./character-list.ts";
import { cycleWithKeys } from "./keys.ts";
import { type PopoverCommands, renderPopover } from "./popover-view.ts";
import { createSceneSectionController } from "./scene-section.ts";

export interface CharacterPopover {
  toggle(): void;
  /** Moves the conversation on to the newer version of its character. */
  applyUpdate(): Promise<void>;
  /** Opens with the preview of a card. False while that of another one is shown or being committed. */
  showImport(preview: CharacterImportPreview): boolean;
  /** Shows the preview of this card, or of one that the user picks, and tells why there is none. */
  importCard(sourcePath?: string): Promise<void>;
}

/** Where the user chooses who answers, imports a card and sets up the scene. */
export function createCharacterPopover(context: BindingContext & { trigger: HTMLElement }): CharacterPopover {
  const { control, trigger } = context;
  const panel = pageElement("characterPopover", HTMLElement);
  const scene = createSceneSectionController(control, redraw);
  const commands = createCommands(context, { close, importCard });
  let popover: Popover | null = null;
  let isLoaded = false;
  /** By revision, which never changes. */
  const looks = new Map<string, CardLook>();

  function draw(): void {
    render(renderPopover({ state: control.state, isLoaded, looks, scene: scene.draw() }, commands), panel);
    syncCustomSelects(panel);
  }

  function redraw(): void {
    if (!popover) return;
    const hadFocus = panel.contains(document.activeElement);
    draw();
    popover.place();
    if (hadFocus && !panel.contains(document.activeElement)) focusFirst();
  }

  async function open(): Promise<void> {
    control.dispatch({ type: "notice.dismissed" });
    draw();
    // Closing gives the focus back to where it is now.
    trigger.focus();
    popover = openPopover({ anchor: trigger, element: panel, side: "above", onClose });
    focusFirst();
    const scrolledTo = showChosen();
    await Promise.all([context.reload(), scene.load(), loadCharacters(control)]);
    isLoaded = true;
    redraw();
    // Unless the user has begun to look around meanwhile.
    if ($("characterList")?.scrollTop === scrolledTo) showChosen();
    // The names are on screen already.
    await loadLooks(control.state.characters, looks);
    redraw();
  }

  function close(): void {
    popover?.close();
  }

  function onClose(): void {
    popover = null;
    if (!control.state.importCommitting) control.dispatch({ type: "import.dismissed" });
  }

  function showImport(preview: CharacterImportPreview): boolean {
    if (control.state.importPreview || trigger.hidden) return false;
    control.dispatch({ type: "import.previewLoaded", preview: normalizePreview(preview) });
    if (popover) focusFirst();
    else void open();
    return true;
  }

  async function importCard(sourcePath?: string): Promise<void> {
    const answer = await client.characterWorlds.previewCharacterImport(
      sourcePath ? { sourcePath } : undefined,
    );
    if (answer.ok) showImport(answer);
    else if (!answer.canceled) tellImportFailure(answer.error);
  }

  /** Reading a large card takes seconds, in which the popover may be closed. */
  function tellImportFailure(error: string): void {
    if (popover) control.dispatch({ type: "import.previewFailed", error });
    else showToast(noticeText(importFailureOf(error)));
  }

  function followOpen(state: CharacterControlState, before: CharacterControlState): void {
    if (!state.sessionId) close();
    redraw();
    if (state.loadSeq !== before.loadSeq || state.characterRevisionId !== before.characterRevisionId)
      void scene.load();
  }

  /** What was begun in the popover may fail after it has closed. */
  function followClosed(state: CharacterControlState, before: CharacterControlState): void {
    const hasEnded = before.selecting || before.importCommitting;
    if (!hasEnded || !state.notice || state.notice === before.notice) return;
    showToast(noticeText(state.notice));
    control.dispatch({ type: "import.dismissed" });
  }

  panel.role = "dialog";
  panel.tabIndex = -1;
  panel.setAttribute("aria-labelledby", "characterPopoverTitle");
  cycleWithKeys(panel);
  control.subscribe((state, before) => (popover ? followOpen : followClosed)(state, before));
  onLocaleChange(redraw);
  const toggle = () => (popover ? close() : void open());
  return { toggle, applyUpdate: () => applyBindingUpdates(context), showImport, importCard };
}

function focusFirst(): void {
  ($("characterImportCommitBtn") ?? $("characterPopoverClose"))?.focus({ preventScroll: true });
}

/** Answers how far the list is scrolled then. */
function showChosen(): number | undefined {
  const list = $("characterList");
  list?.querySelector("[aria-checked=true]")?.scrollIntoView({ block: "center" });
  return list?.scrollTop;
}

function createCommands(
  context: BindingContext,
  { close, importCard }: Pick<CharacterPopover, "importCard"> & { close(): void },
): PopoverCommands {
  const { control } = context;
  const leaveFor = (next: () => unknown) => () => {
    close();
    next();
  };
  const select = async (character: ControlCharacter | null) => {
    if (!(await selectMode(context, character)) || control.state.importPreview) return;
    close();
    // What follows the choice of a role is a message to it.
    if (document.activeElement === $("sessionRoleBanner")) $("promptInput")?.focus();
  };
  return {
    close,
    select,
    applyUpdate: () => applyBindingUpdates(context),
    startImportPreview: () => void importCard(),
    async commitImport(choice) {
      const card = control.state.importPreview;
      const character = await commitImport(control, choice);
      if (!character || !card) return;
      await select(character);
      const { supportedCount: supported, inertCount: inert, bookEntryCount } = card;
      const hasBook = bookEntryCount !== null;
      sendCharacterEvent("character-worlds:imported", { name: card.name, supported, inert, hasBook });
    },
    cancelImport: () => control.dispatch({ type: "import.dismissed" }),
    create: leaveFor(startCharacterAuthoring),
    manage: leaveFor(() => openLibrary()),
    editCurrent: leaveFor(() => {
      const { state } = control;
      const pinned = pinnedCharacter(state);
      const revisionId = state.newerRevisionId ?? state.characterRevisionId ?? undefined;
      return openLibrary({ editCharacterId: pinned?.officialId || pinned?.id || revisionId });
    }),
  };
}
