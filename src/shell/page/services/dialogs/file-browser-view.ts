/*
 * Draws the file dialog from the state of a `FileBrowser` as a lit-html template: places, path
 * bar, list, fields and footer. Clicks and keys go back as calls on that same object. Nothing is
 * remembered here between drawings, so a change shows only once the view is drawn again.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import type { FolderEntry, Place } from "../../../services/dialog-protocol.ts";
import type { FileBrowser } from "./file-browser.ts";
import { icon } from "./icons.ts";
import { listKeys } from "./list-keys.ts";
import { listWindow } from "./list-window.ts";

export function drawFileBrowser(browser: FileBrowser): TemplateResult {
  const { texts, request } = browser;
  const isSaving = request.dialog === "save";
  const { chosenPaths, folderToOpen, typedPath } = browser;
  // A save dialog keeps its button enabled whatever is chosen. An open dialog needs chosen paths,
  // a folder to enter or a typed path.
  const canSubmit = isSaving || chosenPaths.length > 0 || folderToOpen !== null || typedPath !== null;
  return html`
    <div class="frame" @keydown=${(event: KeyboardEvent) => submitFromAnywhere(event, browser)}>
      <h2 id="title">${request.title ?? defaultTitle(browser)}</h2>
      <nav aria-label=${texts.places}>${request.places.map((place) => drawPlace(browser, place))}</nav>
      <section>
        ${drawPathBar(browser)} ${drawList(browser)}
        ${isSaving || request.filters.length > 1 ? drawFields(browser, isSaving) : null}
      </section>
      <footer>
        ${drawNote(browser)}
        <button type="button" class="plain" @click=${() => browser.cancel()}>${texts.cancel}</button>
        <button
          type="button"
          class="main"
          title="${mainLabel(browser)} (${isMac() ? "⌘↩" : "Ctrl+Enter"})"
          ?disabled=${!canSubmit}
          @click=${() => browser.submit()}
        >${mainLabel(browser)}</button>
      </footer>
    </div>
  `;
}

function drawPlace(browser: FileBrowser, place: Place): TemplateResult {
  const isHere = place.path === browser.listing.folder;
  return html`
    <button
      type="button"
      class="place"
      title=${place.path}
      aria-current=${isHere ? "location" : "false"}
      @click=${() => browser.visit(place.path)}
    >${icon(place.kind)}<span>${place.kind === "drive" ? place.path : browser.texts.place[place.kind]}</span></button>
  `;
}

function drawPathBar(browser: FileBrowser): TemplateResult {
  const { texts, listing } = browser;
  // Enter with Ctrl or Cmd is left to the frame's handler, which submits the dialog. An Enter
  // during composition only confirms the input method's text.
  const goToTypedPath = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.ctrlKey || event.metaKey || event.isComposing) return;
    void browser.enterPath();
  };
  // The path field has no bound value, so drawing again leaves alone what the user is typing.
  return html`
    <div class="path-bar">
      <button
        type="button"
        class="icon"
        title="${texts.up} (${isMac() ? "⌘↑" : "Alt+↑"})"
        aria-label=${texts.up}
        ?disabled=${listing.parent === null}
        @click=${() => browser.goUp()}
      >${icon("arrowUp")}</button>
      <input
        id="path"
        dir="ltr"
        aria-label=${texts.path}
        spellcheck="false"
        autocomplete="off"
        @input=${() => browser.typingPath()}
        @keydown=${goToTypedPath}
      />
      <button
        type="button"
        class="icon"
        title=${texts.newestFirst}
        aria-label=${texts.newestFirst}
        aria-pressed=${browser.isNewestFirst}
        @click=${() => browser.toggleOrder()}
      >${icon("newestFirst")}</button>
      <button
        type="button"
        class="icon"
        title=${texts.newFolder}
        aria-label=${texts.newFolder}
        @click=${() => browser.createFolder()}
      >${icon("folderPlus")}</button>
    </div>
  `;
}

function drawList(browser: FileBrowser): TemplateResult {
  const { texts, rows, selection, listing } = browser;
  // `Intl` throws on an empty language tag, whereas undefined selects the default locale. One
  // formatter serves all rows of a drawing, as building one is costly.
  const dates = new Intl.DateTimeFormat(browser.language || undefined, { dateStyle: "medium" });
  // Only the rows from `first` up to, but not including, `end` become elements; the two spacers
  // stand in for the height of the others, which keeps the scroll bar true to the whole list.
  const { first, end, spaceBefore, spaceAfter } = listWindow(browser.chunk, rows.length);
  // Tells a folder that is really empty from one whose entries are all left out of the rows. The
  // text is shown only when there are no rows.
  const unfitText = browser.onlyFolders ? texts.onlyFiles : texts.nothingFits;
  const emptyText = listing.entries.length === 0 ? texts.emptyFolder : unfitText;
  // A list box must hold options, and nothing else that can be read.
  const hasRows = rows.length > 0;
  // Focus stays on the list itself, and `aria-activedescendant` names the active row by its id.
  // With no active row, `nothing` removes the attribute. The index within the slice is added to
  // `first`: if `first` is 200, the slice's third entry is row 202.
  return html`
    <div
      class="list"
      role=${hasRows ? "listbox" : "group"}
      tabindex="0"
      aria-label=${texts.contents}
      aria-multiselectable=${hasRows ? browser.request.multiple : nothing}
      aria-activedescendant=${selection.active >= 0 ? `row-${selection.active}` : nothing}
      aria-describedby=${listing.cut ? "cut" : nothing}
      @keydown=${listKeys(browser)}
      @scroll=${() => browser.scrolled()}
    >
      <div .style=${`block-size: ${spaceBefore}px`}></div>
      ${rows.slice(first, end).map((entry, index) => drawRow(browser, entry, first + index, dates))}
      <div .style=${`block-size: ${spaceAfter}px`}></div>
      ${hasRows ? null : html`<p class="empty">${emptyText}</p>`}
      ${listing.cut ? html`<p id="cut" class="empty" aria-hidden="true">${texts.cutList}</p>` : null}
    </div>
  `;
}

/**
 * `row` counts in the whole list, not in the drawn part, since the selection and `activate` use
 * the same numbers.
 */
function drawRow(
  browser: FileBrowser,
  entry: FolderEntry,
  row: number,
  dates: Intl.DateTimeFormat,
): TemplateResult {
  const { selection } = browser;
  const select = (event: MouseEvent) => {
    // Shift wins when it is held together with Ctrl or Cmd.
    const step = event.shiftKey ? "range" : event.ctrlKey || event.metaKey ? "toggle" : "only";
    browser.select(row, step);
  };
  // Position and size are spelled out because assistive technology cannot count rows that have no
  // element. Positions start at 1, so row 0 is announced as 1. A double click sends its single
  // clicks first, so the row has been selected before it is activated.
  return html`
    <div
      role="option"
      id="row-${row}"
      class="row ${entry.isFolder ? "folder" : "file"} ${row === selection.active ? "active" : ""}"
      aria-selected=${selection.rows.has(row)}
      aria-posinset=${row + 1}
      aria-setsize=${browser.rows.length}
      @click=${select}
      @dblclick=${() => browser.activate(row)}
    >
      ${icon(entry.isFolder ? "folder" : "file")}
      <span class="name" dir="auto" title=${entry.name}>${entry.name}</span>
      <time>${entry.modified === null ? "" : dates.format(entry.modified)}</time>
    </div>
  `;
}

function drawFields(browser: FileBrowser, isSaving: boolean): TemplateResult {
  const { texts, request } = browser;
  // Ctrl+Enter and Cmd+Enter also bubble up to the frame, which submits; without this exclusion
  // they would submit twice.
  const saveOnEnter = (event: KeyboardEvent) => {
    if (event.key === "Enter" && !event.ctrlKey && !event.metaKey && !event.isComposing)
      void browser.submit();
  };
  // Entering the name field drops the selection in the list. The filter choice appears only when
  // there are at least two, and its options keep the order of `request.filters`, so the selected
  // index is also the index of the filter.
  return html`
    <div class="fields">
      ${
        isSaving
          ? html`
            <label for="name">${texts.name}</label>
            <input
              id="name"
              dir="auto"
              spellcheck="false"
              autocomplete="off"
              @focus=${() => browser.deselect()}
              @keydown=${saveOnEnter}
            />`
          : null
      }
      ${
        request.filters.length > 1
          ? html`
            <label for="filter">${texts.fileType}</label>
            <span class="choice">
              <select
                id="filter"
                @change=${(event: Event) => browser.chooseFilter((event.target as HTMLSelectElement).selectedIndex)}
              >${request.filters.map((filter, place) => html`<option ?selected=${place === request.filter}>${filter.kind ? texts.filter[filter.kind] : filter.name}</option>`)}</select>
              ${icon("chevronDown")}
            </span>`
          : null
      }
    </div>
  `;
}

/** What went wrong, or else what the main button would choose. */
function drawNote(browser: FileBrowser): TemplateResult {
  // A problem takes precedence over the choice. Several chosen paths give a count, a single one
  // its path, and a save dialog an empty note.
  const { problem, texts, chosenPaths, request } = browser;
  if (problem) return html`<p class="note problem" role="alert">${problem}</p>`;
  if (request.dialog === "open" && chosenPaths.length > 1) {
    return html`<p class="note">${texts.selected(chosenPaths.length)}</p>`;
  }
  const [path = ""] = request.dialog === "open" ? chosenPaths : [];
  // Two Arabic names side by side would change places.
  const parts = path.split(/([/\\])/).map((part) => html`<bdi>${part}</bdi>`);
  // The capturing group makes `split` keep the separators: `/a/b` becomes an empty part, `/`, `a`,
  // `/` and `b`. Each part is isolated, and the outer element lays them out from left to right.
  return html`<p class="note path" title=${path}><bdi dir="ltr">${parts}</bdi></p>`;
}

/**
 * Sits on the frame, so the keys work wherever the focus is within it. Preventing the default
 * keeps Ctrl+Enter on a focused button, such as the cancelling one, from pressing that button as
 * well.
 */
function submitFromAnywhere(event: KeyboardEvent, browser: FileBrowser): void {
  if (event.key === "Enter" && (event.ctrlKey || event.metaKey)) {
    event.preventDefault();
    void browser.submit();
  } else if (event.key === "ArrowUp" && (event.altKey || event.metaKey)) {
    event.preventDefault();
    void browser.goUp();
  }
}

/**
 * An open dialog for folders alone asks for a folder; one that takes files too asks for either.
 */
function defaultTitle({ texts, request }: FileBrowser): string {
  if (request.dialog === "save") return texts.saveAs;
  if (!request.folders) return texts.chooseFile;
  return request.files ? texts.chooseAny : texts.chooseFolder;
}

/**
 * A folder waiting to be opened comes before the caller's own label, because the button then leads
 * into that folder. An empty label counts as none.
 */
function mainLabel({ texts, request, folderToOpen }: FileBrowser): string {
  if (folderToOpen !== null) return texts.open;
  if (request.buttonLabel) return request.buttonLabel;
  if (request.dialog === "save") return texts.save;
  return request.folders ? texts.choose : texts.open;
}

/**
 * Decides only which shortcut the tooltips show; the key handlers accept both Ctrl and Cmd on
 * every system.
 */
function isMac(): boolean {
  return navigator.userAgent.includes("Macintosh");
}
