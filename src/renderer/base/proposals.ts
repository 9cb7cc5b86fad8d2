import { placeAboveConversation } from "./above-conversation.ts";
import { el } from "./dom.ts";

export interface Proposal {
  title: string;
  /** Exactly what would be agreed to. */
  message: string;
  acceptText: string;
  refuseText: string;
}

export interface OpenProposal {
  /** Settles once the person has pressed one of the two buttons. */
  readonly answer: Promise<boolean>;
  /** Takes the card away unanswered. */
  close(): void;
}

/**
 * Asks something that the person did not start. The card waits above the conversation: it takes neither the focus nor any
 * key from whoever is typing, and no dialog that opens meanwhile answers it.
 */
export function showProposal(proposal: Proposal): OpenProposal {
  const card = el("section", "proposal-card", { "aria-label": proposal.title });
  const answer = new Promise<boolean>((resolve) => {
    const button = (className: string, text: string, value: boolean) =>
      el("button", className, {
        type: "button",
        textContent: text,
        onClick: () => {
          card.remove();
          resolve(value);
        },
      });
    const actions = el("div", "proposal-actions");
    actions.append(
      button("dialog-btn", proposal.refuseText, false),
      button("dialog-btn dialog-btn--primary", proposal.acceptText, true),
    );
    card.append(
      el("h2", "proposal-title", { textContent: proposal.title }),
      el("p", "proposal-message", { dir: "auto", textContent: proposal.message }),
      actions,
    );
  });
  placeAboveConversation(card);
  return { answer, close: () => card.remove() };
}
