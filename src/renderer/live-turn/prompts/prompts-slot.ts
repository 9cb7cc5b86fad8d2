import type { PermissionRequest, QuestionRequest } from "../../../shared/records/index.ts";
import { $, announce, getLocale } from "../../base/index.ts";
import type { LiveTurn } from "../model/index.ts";
import { runtimeStore } from "../runtime.ts";
import type { PromptItem, PromptViewModel } from "../view/index.ts";
import { openCardLater, reopenCard } from "./prompt-card.ts";
import { questionCard } from "./question-card.ts";
import { pruneQuestionDrafts } from "./question-drafts.ts";
import {
  groupsOfMails,
  hookCard,
  isMail,
  mailsCard,
  permissionCard,
  planApprovalCard,
  tellSharedFiles,
} from "./request-cards.ts";
import { showUnreadMessages } from "./unread-messages.ts";
import { lookedUpInVain } from "./vain-look-ups.ts";

interface ShownCard {
  item: PromptItem;
  card: HTMLElement;
}

/** The cards of each article, by request. */
const shownCards = new WeakMap<HTMLElement, ReadonlyMap<string, ShownCard>>();

/**
 * Shows a card for each request that waits for the user. A card stays the same element for as long as its request
 * waits, so that caret and half-typed words outlive the coming and going of others. Only one of a mail is drawn anew: when
 * somebody has changed what that was written from or brings, or when others beside it bring the same file.
 */
export function renderTurnPromptsSlot(
  host: HTMLElement,
  sessionId: string,
  { turnId, tools }: Pick<LiveTurn, "turnId" | "tools">,
  view: PromptViewModel,
): void {
  if (!sessionId) return;
  pruneQuestionDrafts(sessionId, turnId, view.activeQuestionRequestIds);
  const before = shownCards.get(host) ?? new Map<string, ShownCard>();
  const mails = view.entries.filter(isPermission).filter(isMail);
  const sharedFiles = new Map(mails.map((mail) => [mail.requestId, tellSharedFiles(mails, mail)]));
  const keyOf = (item: PromptItem) => [keyOfItem(item), ...(sharedFiles.get(item.requestId) ?? [])].join(" ");
  const cards = new Map<string, ShownCard>();
  for (const item of view.entries) {
    const key = keyOf(item);
    const known = before.get(key);
    // An answer that did not arrive brings its request back under the same id.
    if (known && known.item !== item) reopenCard(known.card);
    cards.set(key, { item, card: known?.card ?? buildCard(sessionId, { turnId, tools }, item, sharedFiles) });
  }
  for (const group of groupsOfMails(mails)) {
    const [item] = group;
    if (!item) continue;
    const others = mails.filter((mail) => !group.includes(mail));
    const key = [...group.map(keyOf), "beside", ...others.map(keyOf)].join(" ");
    const cardOf = (mail: PermissionRequest) => cards.get(keyOf(mail))?.card ?? [];
    const facts = {
      ...{ mails: group, others, cards: group.flatMap(cardOf) },
      foundNothing: lookedUpInVain([...tools.values()]),
    };
    cards.set(key, { item, card: before.get(key)?.card ?? mailsCard(sessionId, facts) });
  }
  shownCards.set(host, cards);
  const { queue = [] } = runtimeStore.peekRuntimeSession(sessionId) ?? {};
  for (const { item, card } of cards.values())
    if (!isQuestion(item) && isPermission(item) && item.toolName !== "show_secrets")
      showUnreadMessages(card, queue);
  const gone = [...before].filter(([key]) => !cards.has(key)).map(([, { card }]) => card);
  const added = [...cards].filter(([key]) => !before.has(key)).map(([, { card }]) => card);
  const answered = gone.find((card) => card.contains(document.activeElement));
  for (const card of gone) card.remove();
  const inOrder = [...cards.values()].map(({ card }) => card);
  placeInOrder(host, inOrder);
  const firstAdded = inOrder.findIndex((card) => added.includes(card));
  const isPutBetween = inOrder.slice(firstAdded).some((card) => !added.includes(card));
  const areInPlaceOfOthers = gone.length > 0 && added.length > 0;
  if (firstAdded >= 0 && (isPutBetween || areInPlaceOfOthers))
    for (const card of inOrder.slice(firstAdded)) openCardLater(card);
  host.hidden = !view.visible;
  for (const card of added) announce(card.ariaLabel ?? "");
  // Who answers a card goes on with the next one, or with the one in its place, or writes; who types elsewhere is left alone.
  if (!answered) return;
  const former = [...before.values()].map(({ card }) => card);
  const next = former.slice(former.indexOf(answered)).find((card) => inOrder.includes(card));
  (next ?? added.at(-1) ?? inOrder[0] ?? $("promptInput"))?.focus();
}

/** A card that is moved loses its caret, so only those that stand in the wrong place are. */
function placeInOrder(host: HTMLElement, cards: readonly HTMLElement[]): void {
  let place = host.firstElementChild;
  for (const card of cards) {
    if (card === place) place = place.nextElementSibling;
    else host.insertBefore(card, place);
  }
}

const keyOfItem = (item: PromptItem): string =>
  [getLocale(), item.requestId, "renewedAt" in item && item.renewedAt].join(" ");

const isQuestion = (item: PromptItem): item is QuestionRequest => "questions" in item && !!item.questions;
const isHook = (item: PromptItem) => "hookName" in item;

/** What is neither a question nor a hook counts as a permission, whatever else it holds. */
const isPermission = (item: PromptItem): item is PermissionRequest => !isHook(item);

function buildCard(
  sessionId: string,
  { turnId, tools }: Pick<LiveTurn, "turnId" | "tools">,
  item: PromptItem,
  sharedFiles: ReadonlyMap<string, readonly string[]>,
): HTMLElement {
  if (isQuestion(item)) return questionCard(sessionId, turnId, item);
  if (!isPermission(item)) return hookCard(sessionId, item);
  return item.toolName === "ExitPlanMode"
    ? planApprovalCard(sessionId, item)
    : permissionCard(sessionId, item, {
        foundNothing: lookedUpInVain([...tools.values()]),
        sharedFiles: sharedFiles.get(item.requestId) ?? [],
      });
}
