/*
 * Labels the given button and opens a dialog in which a workspace or conversation is picked by
 * pointer or arrow keys. One Opening holds the state of a dialog from fill to close, and #draw
 * renders the whole card from it again after a change. Typing builds a new offer from the store at
 * once, and conversations in which the words were said are added later. Picking a target asks the
 * client to switch, applies the answer to the page and the tree, and closes the dialog if it is
 * still the same one.
 */
import "./switcher.css";
import { html, nothing, render } from "lit-html";
import grid from "lucide-static/icons/layout-grid.svg?raw";
import cross from "lucide-static/icons/x.svg?raw";
import {
  $,
  addShortcut,
  client,
  createLatest,
  el,
  icon,
  isComposing,
  onLocaleChange,
  openDialog,
  shortcutLabel,
  showToast,
  store,
  t,
} from "../../base/index.ts";
import { attempt, goOnWriting, showChange, type TreeContext, tellFailure } from "../context.ts";
import { searchSaid } from "../search-said.ts";
import { type Offer, offerFor, saidTargets, type Target } from "./targets.ts";
import { ADD_KEY, switcherContent, targetId } from "./view.ts";

const SHORTCUT = { key: "k", command: true };
const STEPS: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };

/** From one opening of the switcher to its closing. */
interface Opening {
  readonly card: HTMLElement;
  readonly closeIcon: Element;
  close(): void;
  query: string;
  /** As of the last key: a conversation that starts meanwhile moves nothing under the pointer. */
  offer: Offer;
  activeKey: string | null;
}

/** The overlay from which the person jumps to any workspace or conversation. */
export function initWorkspaceSwitcher(context: TreeContext, button: HTMLElement): void {
  const switcher = new WorkspaceSwitcher(context, button);
  const open = () => void switcher.open();
  const name = el("span", "workspace-switcher-label");
  // Runs once now and again on each change of locale, as these texts are set by hand and no redraw
  // reaches them.
  const label = () => {
    name.textContent = t("sidebar.workspaces");
    button.title = `${t("workspaceCenter.open")} (${shortcutLabel(SHORTCUT)})`;
  };
  label();
  onLocaleChange(label);
  button.append(
    icon(grid),
    name,
    el("kbd", "", { textContent: shortcutLabel(SHORTCUT), "aria-hidden": "true" }),
  );
  button.setAttribute("aria-haspopup", "dialog");
  button.setAttribute("aria-expanded", "false");
  button.addEventListener("click", open);
  addShortcut({ ...SHORTCUT, name: "workspaceCenter.open", run: open });
  addShortcut({ ...SHORTCUT, shift: true, run: open });
}

/**
 * The offer gets the trimmed query, while Opening.query keeps the text as typed. A query of blanks
 * alone thus counts as none and shows the recent conversations.
 */
const currentOffer = (query: string): Offer =>
  offerFor(store.get("projects"), store.get("activeProjectId"), query.trim());

/**
 * The order has to match the one in which the view draws its groups, because the arrow keys step
 * through this list.
 */
const targetsOf = ({ workspaces, sessions, said }: Offer): Target[] => [...workspaces, ...sessions, ...said];

class WorkspaceSwitcher {
  readonly #context: TreeContext;
  readonly #button: HTMLElement;
  #opening: Opening | null = null;
  /** A switch is under way. It outlives the opening in which it began. */
  #isPending = false;
  readonly #searches = createLatest();

  constructor(context: TreeContext, button: HTMLElement) {
    this.#context = context;
    this.#button = button;
  }

  async open(): Promise<void> {
    const closed = openDialog<null>({
      className: "workspace-switcher-overlay",
      cardClass: "workspace-switcher-dialog",
      dismissed: null,
      // With nothing highlighted the key is null, no target matches it, and Enter switches
      // nothing.
      onEnter: () => this.#activate(this.#opening?.activeKey),
      fill: (card, answer) => {
        const close = () => answer(null);
        this.#opening = {
          card,
          close,
          closeIcon: icon(cross),
          query: "",
          offer: currentOffer(""),
          activeKey: null,
        };
        this.#draw();
        return card.querySelector("input");
      },
    });
    // Read right after openDialog returns, so fill must have run by then. The reference lets the
    // code after the await tell its own opening from a later one.
    const opening = this.#opening;
    opening?.card.querySelector("[aria-current]")?.scrollIntoView({ block: "nearest" });
    this.#button.setAttribute("aria-expanded", "true");
    const draw = () => this.#draw();
    const subscriptions = [this.#context.page.subscribeRuntime(draw), onLocaleChange(draw)];
    await closed;
    for (const unsubscribe of subscriptions) unsubscribe();
    // If another opening has taken the place of this one, the field and aria-expanded belong to
    // that one and stay as they are.
    if (this.#opening !== opening) return;
    this.#opening = null;
    this.#button.setAttribute("aria-expanded", "false");
  }

  #draw(): void {
    if (!this.#opening) return;
    // closeIcon is made once per opening, because lit-html inserts a DOM node as it is: a new one
    // at each draw would replace the icon each time.
    const { card, close, closeIcon, offer, activeKey } = this.#opening;
    const content = switcherContent({
      offer,
      activeKey,
      isPending: this.#isPending,
      statusOf: this.#context.page.peekSessionRuntimeStatus,
      activate: (key) => this.#activate(key),
    });
    card.setAttribute("aria-busy", String(this.#isPending));
    render(
      html`
        <header class="workspace-switcher-header">
          <h2 class="name-prompt-title" data-dialog-title>${t("workspaceCenter.title")}</h2>
          <input id="workspaceSwitcherSearch" class="field" type="search" autocomplete="off" spellcheck="false"
            placeholder=${t("workspaceCenter.search")} aria-label=${t("workspaceCenter.search")}
            aria-controls="workspaceSwitcherContent" aria-activedescendant=${activeKey ? targetId(activeKey) : nothing}
            @input=${({ target }: { target: HTMLInputElement }) => this.#search(target.value)}
            @keydown=${(event: KeyboardEvent) => this.#moveActiveTarget(event)} />
          <button id="workspaceSwitcherClose" type="button" class="icon-btn" title=${t("common.close")}
            aria-label=${t("common.close")} @click=${close}>${closeIcon}</button>
        </header>
        <div id="workspaceSwitcherContent" class="workspace-switcher-content">${content}</div>`,
      card,
    );
  }

  #search(query: string): void {
    if (!this.#opening) return;
    // The highlight is dropped, as its key may be missing from the new offer. The new offer also
    // starts with no said targets, so hits for the former query do not linger.
    Object.assign(this.#opening, { query, offer: currentOffer(query), activeKey: null });
    this.#draw();
    this.#opening.card.querySelector(".workspace-switcher-results")?.scrollTo(0, 0);
    void this.#searchSaid(this.#opening, query.trim());
  }

  /** What was said is read from the disk, and comes below the names when it is found. */
  async #searchSaid(opening: Opening, query: string): Promise<void> {
    // Begun before the await, and for an empty query too, so that an earlier search still reading
    // finds itself outdated and drops its hits.
    const isLatest = this.#searches.begin();
    const hits = await searchSaid(query, isLatest);
    if (!isLatest() || this.#opening !== opening || hits.length === 0) return;
    // These targets come last in the key order, so a highlighted key keeps its position when they
    // arrive.
    opening.offer = { ...opening.offer, said: saidTargets(store.get("projects"), hits) };
    this.#draw();
  }

  /** Stops at the first and the last target. */
  #moveActiveTarget(event: KeyboardEvent): void {
    const [opening, step] = [this.#opening, STEPS[event.key]];
    if (!opening || !step || isComposing(event) || this.#isPending) return;
    // Comes before the check for the ends, so the caret in the field does not jump at the first or
    // last target either.
    event.preventDefault();
    const { offer, activeKey } = opening;
    // With neither a workspace nor a query the view draws just the add button, which is then the
    // single stop.
    const keys = offer.selected || offer.query ? targetsOf(offer).map(({ key }) => key) : [ADD_KEY];
    // With no highlight, down gives at(0), the first key, and up gives at(-1), the last. With
    // three keys and the third active, down reads keys[3], which is undefined, and the highlight
    // stays.
    const next = activeKey ? keys[keys.indexOf(activeKey) + step] : keys.at(Math.min(step, 0));
    if (!next) return;
    opening.activeKey = next;
    this.#draw();
    $(targetId(next))?.scrollIntoView({ block: "nearest" });
  }

  #activate(key: string | null | undefined): void {
    const opening = this.#opening;
    if (!opening || this.#isPending) return;
    // After this branch the method runs on, but the lookup below finds nothing: keys of targets
    // begin with "workspace:", "session:" or "said:".
    if (key === ADD_KEY) {
      opening.close();
      $("addProjectBtn")?.click();
    }
    const target = targetsOf(opening.offer).find((one) => one.key === key);
    if (!target) return;
    const failure = target.session ? "toast.switchSessionFailed" : "toast.switchProjectFailed";
    opening.activeKey = null;
    // Set before the request goes out. Until it falls, #activate and the arrow keys do nothing, so
    // the switcher runs one switch at a time.
    this.#setPending(true);
    void attempt(failure, () => this.#switchTo(target, opening, failure)).then(() => this.#setPending(false));
  }

  /**
   * Acts on the opening of this moment, which may be a later one than that in which the switch
   * began, or none at all.
   */
  #setPending(isPending: boolean): void {
    this.#isPending = isPending;
    // A button that is disabled loses the focus.
    this.#opening?.card.querySelector("input")?.focus({ preventScroll: true });
    this.#draw();
  }

  async #switchTo({ project, session, said }: Target, opening: Opening, failure: string): Promise<void> {
    const context = this.#context;
    const isCurrent = context.switches.begin();
    const answer = await (session ? client.switchSession(session.id) : client.switchProject(project.id));
    // A later switch begun through the same context makes this answer stale, and nothing of it is
    // applied.
    if (!isCurrent()) return;
    if (!answer.ok)
      return answer.error.includes("NOT_FOUND") ? this.#refreshUnavailable() : tellFailure(failure, answer);
    if (session) await context.page.applySessionSwitch(answer, session.id, project.id);
    else await showChange(context);
    // Unfolds the group before the scroll below, since an element inside a hidden list cannot be
    // scrolled into view.
    context.expandProjectGroup(project.id);
    const shown = session ? ".session-item.active" : ".project-group.active";
    $("projectTree")?.querySelector(shown)?.scrollIntoView({ block: "nearest" });
    // When the dialog was closed meanwhile, the switch still stands, but nothing more is closed,
    // focused or looked up in the conversation.
    if (this.#opening !== opening) return;
    opening.close();
    if (said) context.page.showSaid(said, opening.query.trim());
    else goOnWriting();
  }

  async #refreshUnavailable(): Promise<void> {
    await showChange(this.#context);
    // Follows showChange, so that the offer is built from what the store holds by then. Without an
    // opening it does nothing.
    this.#search(this.#opening?.query ?? "");
    showToast(t("workspaceCenter.unavailable"));
  }
}
