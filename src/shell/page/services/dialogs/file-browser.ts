import type { PageLink } from "../../../internal.ts";
import type {
  Answered,
  BrowseRequest,
  DialogAnswer,
  FolderEntry,
  FolderListing,
} from "../../../services/dialog-protocol.ts";
import { switchEnding, withEnding } from "../../../services/file-filter.ts";
import { drawFileBrowser } from "./file-browser-view.ts";
import type { DialogLayers, Layer } from "./layers.ts";
import { chunkInSight, scrollToRow } from "./list-window.ts";
import { askMessage } from "./message.ts";
import { askFolderName } from "./name-prompt.ts";
import {
  NOTHING_SELECTED,
  type RowSelection,
  type SelectionStep,
  selectRow,
  visibleEntries,
} from "./selection.ts";
import { type DialogTexts, textsFor } from "./texts.ts";

/** Holds for the dialogs that follow, too. */
let isNewestFirst = false;

/** The dialog in which files and folders are chosen, and places to save to. */
export class FileBrowser {
  readonly request: BrowseRequest;
  readonly language = document.documentElement.lang;
  readonly texts: DialogTexts = textsFor(this.language);
  /** Settles when the dialog has gone from the page. */
  readonly closed: Promise<void>;

  listing: FolderListing;
  rows: FolderEntry[] = [];
  selection: RowSelection = NOTHING_SELECTED;
  /** Which part of the list is in sight. */
  chunk = 0;
  filter: number;
  problem = "";

  readonly #layers: DialogLayers;
  readonly #link: PageLink;
  readonly #layer: Layer;
  #resolveClosed: () => void = () => undefined;
  #visits = 0;
  #isAnswering = false;

  constructor(layers: DialogLayers, link: PageLink, request: BrowseRequest) {
    this.#layers = layers;
    this.#link = link;
    this.request = request;
    this.filter = request.filter;
    this.listing = { folder: request.folder, parent: null, entries: [], cut: false, selected: null };
    this.closed = new Promise((resolve) => {
      this.#resolveClosed = resolve;
    });
    this.#layer = layers.open({ className: "browser", role: "dialog", onEscape: () => this.cancel() });
    this.#draw();
    this.#showFolder();
    this.#focusFirstControl();
    void this.#enterFirstFolder();
  }

  get onlyFolders(): boolean {
    return !this.request.files;
  }

  /** What the main button would answer now. */
  get chosenPaths(): string[] {
    const { files, folders } = this.request;
    const selected = this.#selectedEntries();
    const fitting = selected.filter((entry) => (entry.isFolder ? folders : files));
    // Where files can be chosen too, nobody has chosen the folder in which the dialog opened.
    const isMeant = folders && (!files || this.listing.folder !== this.request.folder);
    if (selected.length === 0 && isMeant) return [this.listing.folder];
    return fitting.map((entry) => entry.path);
  }

  /** Goes to a folder, or to the folder of a file and selects it. Of several visits only the last one counts. */
  async visit(typed: string, cameFrom?: string): Promise<void> {
    const visit = ++this.#visits;
    const onShow = this.#pathField()?.value;
    const answer = await this.#ask<FolderListing>("dialog:list", this.listing.folder, typed);
    if (visit !== this.#visits) return;
    if (!answer.ok) return this.#complain(this.texts.problem[answer.problem]);
    this.listing = answer.value;
    // A path that is being typed meanwhile is where the user wants to go next.
    if (this.#pathField()?.value === onShow) this.#showFolder();
    this.#listRows();
    const left = this.#rowOf(cameFrom ?? null);
    // Where the user came from is only marked: chosen is the folder that they went up to.
    if (left >= 0) this.selection = { rows: new Set(), active: left, anchor: left };
    this.#complain("");
    this.#showActiveRow();
    this.select(this.#rowOf(answer.value.selected), "only");
  }

  /** What stands in the path field, unless it is the folder on show. */
  get typedPath(): string | null {
    const typed = this.#pathField()?.value.trim();
    return typed && typed !== this.listing.folder ? typed : null;
  }

  typingPath(): void {
    this.#complain("");
  }

  /** Enter in the path field: goes there first, and chooses what stands there when pressed again. */
  async enterPath(): Promise<void> {
    if (this.typedPath !== null) await this.visit(this.typedPath);
    else if (this.request.dialog === "open") await this.submit();
  }

  async goUp(): Promise<void> {
    if (this.listing.parent) await this.visit(this.listing.parent, this.listing.folder);
  }

  select(row: number, step: SelectionStep): void {
    const entry = this.rows[row];
    if (!entry) return;
    this.selection = selectRow(this.selection, row, this.request.multiple ? step : "only");
    this.#showFolder();
    if (this.request.dialog === "save" && !entry.isFolder) this.#setName(entry.name);
    this.#complain("");
    this.#showActiveRow();
  }

  /** Whoever turns to the name wants to save here, not in the folder that is selected. */
  deselect(): void {
    if (this.selection.rows.size === 0) return;
    this.selection = NOTHING_SELECTED;
    this.#draw();
  }

  /** The main button then opens this folder in place of choosing or saving. */
  get folderToOpen(): string | null {
    const [selected] = this.#selectedEntries();
    const isWay = selected?.isFolder && !this.request.folders && this.selection.rows.size === 1;
    return isWay ? selected.path : null;
  }

  /** Opens a folder, chooses a file. */
  async activate(row: number): Promise<void> {
    const entry = this.rows[row];
    if (!entry) return;
    if (entry.isFolder) await this.visit(entry.path);
    else await this.submit();
  }

  scrolled(): void {
    const list = this.#list();
    const chunk = list ? chunkInSight(list) : 0;
    if (chunk === this.chunk) return;
    this.chunk = chunk;
    this.#draw();
  }

  chooseFilter(index: number): void {
    const { dialog, filters } = this.request;
    const name = this.#nameField()?.value ?? "";
    if (dialog === "save") this.#setName(switchEnding(name, filters[this.filter], filters[index]));
    this.filter = index;
    this.#listRows();
    this.#draw();
    this.#showActiveRow();
  }

  get isNewestFirst(): boolean {
    return isNewestFirst;
  }

  toggleOrder(): void {
    isNewestFirst = !isNewestFirst;
    this.#listRows();
    this.#draw();
  }

  createFolder(): void {
    askFolderName(this.#layers, this.texts, async (name) => {
      const answer = await this.#ask<string>("dialog:create-folder", this.listing.folder, name);
      if (!answer.ok) return this.texts.problem[answer.problem];
      await this.visit(answer.value);
      return null;
    });
  }

  async submit(): Promise<void> {
    if (!(await this.#followTypedPath())) return;
    if (this.folderToOpen) return this.visit(this.folderToOpen);
    if (this.request.dialog === "save") return this.#save(false);
    const paths = this.chosenPaths;
    if (paths.length > 0) await this.#answer({ paths });
  }

  cancel(): void {
    this.#link.call("dialog:answer", this.request.id, { closed: true }).catch(() => undefined);
    this.#close();
  }

  async #save(replace: boolean): Promise<void> {
    const name = withEnding(this.#nameField()?.value ?? "", this.request.filters[this.filter]);
    const { folder } = this.listing;
    const problem = await this.#answer({ folder, name, filter: this.filter, replace });
    if (problem !== "exists") return;
    const choice = await askMessage(this.#layers, {
      kind: "warning",
      title: this.texts.replaceTitle(name),
      detail: this.texts.replaceDetail,
      buttons: [this.texts.replace, this.texts.cancel],
      defaultButton: 1,
      cancelButton: 1,
    });
    if (choice === 0) await this.#save(true);
  }

  /** Closes the dialog when the answer was taken; else says what is wrong with it. */
  async #answer(answer: DialogAnswer): Promise<string | null> {
    if (this.#isAnswering) return null;
    this.#isAnswering = true;
    const taken = await this.#ask<null>("dialog:answer", answer);
    this.#isAnswering = false;
    if (taken.ok) {
      this.#close();
      return null;
    }
    this.#complain(taken.problem === "exists" ? "" : this.texts.problem[taken.problem]);
    return taken.problem;
  }

  async #ask<Value>(name: string, ...args: unknown[]): Promise<Answered<Value>> {
    try {
      return (await this.#link.call(name, this.request.id, ...args)) as Answered<Value>;
    } catch (error) {
      console.warn(`${name} failed:`, error);
      return { ok: false, problem: "failed" };
    }
  }

  async #enterFirstFolder(): Promise<void> {
    const { dialog, folder, name } = this.request;
    await this.visit(folder);
    if (dialog === "open" && this.typedPath === null)
      this.select(
        this.rows.findIndex((entry) => entry.name === name),
        "only",
      );
  }

  /** A path that was typed but not entered yet is meant as well. False when it leads nowhere. */
  async #followTypedPath(): Promise<boolean> {
    const typed = this.typedPath;
    if (typed === null) return true;
    await this.visit(typed);
    return this.problem === "";
  }

  #close(): void {
    this.#visits++;
    this.#layer.close();
    this.#resolveClosed();
  }

  #listRows(): void {
    const filter = this.request.filters[this.filter];
    this.rows = visibleEntries(this.listing.entries, !this.onlyFolders, filter, this.language, isNewestFirst);
    this.selection = NOTHING_SELECTED;
  }

  #selectedEntries(): FolderEntry[] {
    return this.rows.filter((_, row) => this.selection.rows.has(row));
  }

  #rowOf(path: string | null): number {
    return path === null ? -1 : this.rows.findIndex((entry) => entry.path === path);
  }

  #complain(problem: string): void {
    this.problem = problem;
    this.#draw();
  }

  #draw(): void {
    this.#layer.render(drawFileBrowser(this));
  }

  #showActiveRow(): void {
    const list = this.#list();
    if (!list) return;
    scrollToRow(list, this.selection.active);
    this.scrolled();
  }

  #list(): HTMLElement | null {
    return this.#layer.find(".list");
  }

  #pathField(): HTMLInputElement | null {
    return this.#layer.find<HTMLInputElement>("#path");
  }

  /** Only when the place has changed: what the user is typing stays otherwise, mistakes included. */
  #showFolder(): void {
    const field = this.#pathField();
    if (field) field.value = this.listing.folder;
  }

  #nameField(): HTMLInputElement | null {
    return this.#layer.find<HTMLInputElement>("#name");
  }

  #setName(name: string): void {
    const field = this.#nameField();
    if (field) field.value = name;
  }

  #focusFirstControl(): void {
    const field = this.#nameField();
    if (!field) {
      this.#list()?.focus();
      return;
    }
    field.value = this.request.name;
    field.focus();
    // The ending usually stays as it is.
    const ending = field.value.lastIndexOf(".");
    field.setSelectionRange(0, ending > 0 ? ending : field.value.length);
  }
}
