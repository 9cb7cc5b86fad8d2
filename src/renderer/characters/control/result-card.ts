/*
 * Draws the card for a drafted character and runs its three actions. A click goes through `run` to
 * `runAction`, which fetches a token and hands it to the matching entry of `STEPS`; the result
 * returns to the card as a plain redraw or an error text. Apart from clicks, each valid card
 * registers a function in `standings` that checks whether its draft is the bound character, and
 * `refreshResultCards` calls these again after a change. The busy mark on the element links both
 * paths, so a check does not disturb a running action.
 */
import { html, nothing, render } from "lit-html";
import type {
  CharacterWorldsReceiptBlock,
  IpcResult,
  ReceiptAction,
} from "../../../shared/channels/index.ts";
import type { ResultBlock } from "../../../shared/records/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { client, createLatest, el, t } from "../../base/index.ts";
import { AUTHORING_KINDS } from "../authoring-marker.ts";
import { characterAvatar } from "../avatar.ts";
import { sendCharacterEvent } from "../events.ts";
import { failureText } from "./words.ts";

const STEPS = {
  async preview(request: ReceiptAction): Promise<IpcResult> {
    const { sessionId } = request;
    const present = await client.characterWorlds.getPreview(sessionId);
    if (!present.ok) return present;
    // The start must name the version it replaces, so the present one is read just before.
    const expectedPreviewVersion = present.preview.previewVersion;
    const answer = await client.characterWorlds.startPreview({ ...request, expectedPreviewVersion });
    // The session control listens for this and reads the trial again, which brings the draft onto
    // the banner.
    if (answer.ok) sendCharacterEvent("character-worlds:preview-changed", { sessionId });
    return answer;
  },
  /** The handle is asked for when the message is sent. */
  async adjust({ sessionId, receiptId }: ReceiptAction, name: string): Promise<IpcResult> {
    sendCharacterEvent("character-worlds:adjust", { sessionId, receiptId, name });
    return { ok: true };
  },
  async view({ sessionId, receiptId, actionToken }: ReceiptAction): Promise<IpcResult> {
    const answer = await client.characterWorlds.getReceiptView(sessionId, receiptId, actionToken);
    if (answer.ok) sendCharacterEvent("character-worlds:view", answer);
    return answer;
  },
};

type Action = keyof typeof STEPS;
const ACTIONS: readonly Action[] = ["preview", "adjust", "view"];

/** Tokens are good for minutes and a card stands for ever, so each click asks for its own. */
async function runAction(
  action: Action,
  sessionId: string,
  { receiptId, displayName }: CharacterWorldsReceiptBlock,
): Promise<IpcResult> {
  // This comes first for "adjust" too, although that step uses no token, so a receipt whose
  // actions are refused cannot be adjusted either.
  const answer = await client.characterWorlds.getReceiptActions(sessionId, receiptId);
  if (!answer.ok) return answer;
  return STEPS[action]({ sessionId, receiptId, actionToken: answer.actions[action] }, displayName);
}

/** Whether the conversation answers as this very version. */
async function isInUse(sessionId: string, receiptId: string): Promise<boolean> {
  const bound = await client.characterWorlds.getSessionCharacterBinding(sessionId);
  // With no character bound no draft can match, which spares the two receipt requests.
  if (!bound.ok || !bound.binding.characterRevisionId) return false;
  const granted = await client.characterWorlds.getReceiptActions(sessionId, receiptId);
  if (!granted.ok) return false;
  const drafted = await client.characterWorlds.getReceiptView(sessionId, receiptId, granted.actions.view);
  // The receipt is matched by revision, so a binding to another revision of the same character
  // does not count. A failed request also reads as not in use.
  return drafted.ok && drafted.revisionId === bound.binding.characterRevisionId;
}

/**
 * Weak keys let cards that have left the page be collected along with their closures.
 */
const standings = new WeakMap<Element, () => Promise<void>>();

/** For the moment at which another character, or none, answers in a conversation. */
export function refreshResultCards(): void {
  // Cards drawn as unavailable carry the class but have no entry, hence the optional call.
  for (const card of document.querySelectorAll(".character-result-card")) void standings.get(card)?.();
}

function isReceipt(block: ResultBlock): block is CharacterWorldsReceiptBlock {
  // The block is checked at run time before its fields are used. A `revisionNumber` of 1 passes,
  // while 0, 1.5 and the string "2" do not.
  const { schemaVersion, kind, receiptId, displayName, revisionNumber, provenance } = block;
  return (
    schemaVersion === 1 &&
    provenance === "agent_draft" &&
    AUTHORING_KINDS.some((known) => known === kind) &&
    typeof receiptId === "string" &&
    textOf(displayName) !== "" &&
    Number.isSafeInteger(revisionNumber) &&
    Number(revisionNumber) > 0
  );
}

/** The card in an answer for a character that the agent drafted. */
export function renderCharacterResultCard(
  block: ResultBlock,
  { sessionId }: { sessionId: string },
): HTMLElement {
  const card = el("section", "assistant-renderer-block character-result-card");
  if (!isReceipt(block)) {
    card.classList.add("is-unavailable");
    card.textContent = t("character.receipt.unavailable");
    return card;
  }
  const { displayName, kind, revisionNumber, receiptId } = block;

  const run = async (action: Action) => {
    // `aria-disabled` does not stop clicks, so this check is what keeps a second action from
    // starting.
    if (card.ariaBusy === "true") return;
    draw({ isBusy: true });
    const answer = await runAction(action, sessionId, block);
    draw(answer.ok ? {} : { error: answer.error });
  };
  let inUse = false;
  // Whatever a call leaves out falls back to idle and without error, so `draw({})` also ends the
  // busy state and removes an old message.
  const draw = ({ isBusy = false, error = "" }) => {
    card.ariaBusy = String(isBusy);
    // A button that is really disabled would lose the focus.
    const button = (action: Action) =>
      html`<button type="button" class="btn character-result-action ${action === "preview" && !inUse ? "btn-edged" : ""}"
        data-action=${action} aria-disabled=${isBusy} @click=${() => run(action)}
        >${t(`character.receipt.${action}`)}</button>`;
    render(
      html`${characterAvatar(displayName)}
        <div class="character-copy">
          <bdi class="character-name" title=${displayName}>${displayName}</bdi>
          <span class="character-note">${t(`character.receipt.${kind}`)} · <bdi>v${revisionNumber}</bdi> · ${t(inUse ? "character.receipt.inUse" : "character.receipt.draft")}</span>
          <span class="character-result-status" role="status">${error ? failureText(error, "common.actionFailed") : nothing}</span>
        </div>
        <div class="character-result-actions">${ACTIONS.map(button)}</div>`,
      card,
    );
  };
  // The card appears at once as a draft, and the check started below redraws it if the draft turns
  // out to be in use.
  draw({});
  const reads = createLatest();
  const readStanding = async () => {
    const isLatest = reads.begin();
    const answer = await isInUse(sessionId, receiptId);
    if (!isLatest() || answer === inUse) return;
    // Stored before the busy check, because the redraw at the end of a running action reads it
    // from here.
    inUse = answer;
    // An action that is under way draws the card when it ends.
    if (card.ariaBusy !== "true") draw({});
  };
  standings.set(card, readStanding);
  void readStanding();
  return card;
}
