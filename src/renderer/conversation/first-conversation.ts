/*
 * Draws one conversation into a list element and tracks whether it is busy and whether its last
 * turn failed. Content comes in two ways: stored messages replace the whole list, while live
 * events are looked up by type in a table of handlers that append to it. Pieces of an answer
 * gather in one open element until a tool starts or the turn ends. Request cards go into the same
 * list and are taken out by their request id.
 */
import type { RuntimeEvent, ShownMessage } from "../../shared/channels/index.ts";
import { noticeVisibleInPanel } from "../../shared/turn/index.ts";
import { drawPermissionRequest, drawUserQuestion, removeRequest } from "./first-requests.ts";

/** The plain view of one conversation: what was said, what was done, how it ended. */
export interface FirstConversation {
  /** Draws what is stored, in place of what was there. */
  show(messages: readonly ShownMessage[], busy: boolean): void;
  /**
   * Events of a type without a handler draw nothing. The session id is passed on to the cards but
   * compared with nothing, so the caller must hand over this conversation's events only.
   */
  receive(event: RuntimeEvent): void;
  /**
   * The kind only sets the look: a "failed" note leaves `hasFailed` as it is.
   */
  note(text: string, kind?: "failed" | "asked"): void;
  readonly isBusy: boolean;
  /** The last turn did not come to its answer. */
  readonly hasFailed: boolean;
  /**
   * Holds a single listener: a second call replaces the first. It is not called on registration.
   */
  onBusyChange(listener: (busy: boolean) => void): void;
}

export function createFirstConversation(list: HTMLElement, scroller: HTMLElement): FirstConversation {
  let busy = false;
  let hasFailed = false;
  // The element that further pieces of the answer go into; null makes the next piece open a new
  // one.
  let answer: HTMLElement | null = null;
  let listener: (busy: boolean) => void = () => undefined;

  const add = (className: string, text: string): HTMLElement => {
    const element = document.createElement("div");
    element.className = className;
    element.textContent = text;
    list.append(element);
    return element;
  };
  const note = (text: string, kind?: string) => add(`note ${kind ?? ""}`, text);
  const setBusy = (next: boolean) => {
    busy = next;
    if (!next) answer = null;
    listener(next);
  };

  // The flag is set before `setBusy`, so a listener that reads `hasFailed` already sees how the
  // turn ended.
  const fail = (reason: unknown) => {
    hasFailed = true;
    note(String(reason), "failed");
    setBusy(false);
  };

  const handlers: Record<string, (payload: Record<string, unknown>, sessionId: string) => void> = {
    "user.committed": ({ text }) => add("message user", String(text)),
    "turn.started": () => {
      hasFailed = false;
      setBusy(true);
    },
    "assistant.delta": ({ text }) => {
      answer ??= add("message assistant", "");
      answer.append(String(text));
    },
    "tool.started": ({ name }) => {
      // Text that follows the tool opens a new element below this note instead of growing the one
      // above it.
      answer = null;
      note(`Running ${String(name)}`);
    },
    "engine.notice": ({ notice }) => {
      if (noticeVisibleInPanel(notice)) note(String((notice as { detail: unknown }).detail), "asked");
    },
    "permission.requested": (request, sessionId) =>
      drawPermissionRequest(
        list,
        sessionId,
        request as unknown as Parameters<typeof drawPermissionRequest>[2],
      ),
    "permission.resolved": ({ requestId }) => removeRequest(list, String(requestId)),
    "user_question.requested": (request, sessionId) =>
      drawUserQuestion(list, sessionId, request as unknown as Parameters<typeof drawUserQuestion>[2]),
    "user_question.resolved": ({ requestId }) => removeRequest(list, String(requestId)),
    "turn.completed": () => setBusy(false),
    "turn.interrupted": () => {
      // A stopped turn counts as failed too, though its note has the plain look.
      hasFailed = true;
      note("Stopped.");
      setBusy(false);
    },
    "turn.failed": ({ assistant }) => fail(assistant),
    "turn.stalled": ({ assistant }) => fail(assistant),
  };

  return {
    show(messages, nowBusy) {
      list.replaceChildren();
      for (const message of messages) {
        const text = typeof message.content === "string" ? message.content : "";
        if (message.failed) {
          for (const said of textBeforeFailure(message, text)) add("message assistant", said);
          note(text, "failed");
        } else if (text) add(message.role === "user" ? "message user" : "message assistant", text);
      }
      // Only the last message decides; an empty list gives false.
      hasFailed = messages.at(-1)?.failed === true;
      scroller.scrollTop = scroller.scrollHeight;
      setBusy(nowBusy);
    },
    receive(event) {
      // Measured before the handler draws, because new content raises `scrollHeight`. With a
      // height of 1000 and 600 visible, a `scrollTop` of 350 leaves 50 and the view follows; 300
      // leaves 100 and it stays put.
      const atEnd = scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight < 80;
      handlers[event.type]?.(event.payload, event.sessionId);
      if (atEnd) scroller.scrollTop = scroller.scrollHeight;
    },
    note,
    get isBusy() {
      return busy;
    },
    get hasFailed() {
      return hasFailed;
    },
    onBusyChange: (next) => {
      listener = next;
    },
  };
}

/** A failed turn's message is the reason; what the agent had said until then stands in the turn's record. */
function textBeforeFailure({ record }: ShownMessage, reason: string): string[] {
  const timeline = Array.isArray(record?.timeline)
    ? (record.timeline as { kind?: string; text?: string }[])
    : [];
  // Blank pieces and those equal to the reason are dropped, since the reason is drawn as its own
  // note. Texts "Looking" and "No access" with the reason "No access" give just "Looking".
  return timeline.flatMap(({ kind, text }) =>
    kind === "text" && text?.trim() && text !== reason ? [text] : [],
  );
}
