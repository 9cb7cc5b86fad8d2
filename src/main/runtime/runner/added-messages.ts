import { randomUUID } from "node:crypto";
import { answeredInWords } from "../../../shared/engine-plugins/index.ts";
import { fieldsOf, firstText, textOf } from "../../../shared/values/index.ts";
import { addedMessageOf } from "../events/index.ts";
import { SHOWS_SECRETS } from "../policy/index.ts";
import type { PermissionReply } from "../server/index.ts";
import { readEngineEvent } from "./engine-events.ts";
import type { PermissionSubject } from "./types.ts";

interface AddedMessage {
  readonly id: string;
  readonly words: string;
  /** Where the engine keeps it, once an event has told. */
  kept?: { readonly session: string; readonly messageId: string };
  /** By engine session the model's step whose calls were refused for it. */
  readonly toldIn: Map<string, string | undefined>;
  /** Missing for an answer to a card, which is read with the refusal. */
  readonly onKept?: () => void;
}

/** The words may have been meant for one of several calls, and all of them have gone. */
export const toldInWords = (words: string): string =>
  `${answeredInWords(words)} If their words change nothing here, make the same call again.`;

/** The engine keeps a prompt just after it has taken it, and tells of that at once. */
const LONGEST_WAIT_MS = 2000;

/**
 * What the user has written into a running turn. The model reads it only with its next step, so a call that it made
 * before knows nothing of it.
 */
export class AddedMessages {
  readonly #underWay = new Set<Promise<unknown>>();
  #unread: AddedMessage[] = [];
  /** What the user has written since the turn began. */
  readonly words: string[] = [];
  /** By engine session the model's latest message, of which there is one for each step. */
  readonly #steps = new Map<string, string>();

  get isUnderWay(): boolean {
    return this.#underWay.size > 0;
  }

  get areAllRead(): boolean {
    return !this.isUnderWay && this.#unread.length === 0;
  }

  /** From the moment at which the user has sent a message; its files may have to be read first. */
  async bring(adding: Promise<boolean>): Promise<boolean> {
    this.#underWay.add(adding);
    try {
      return await adding;
    } finally {
      this.#underWay.delete(adding);
    }
  }

  /** Completes when each message is with the engine, or is known not to get there. */
  async arrived(): Promise<void> {
    await Promise.allSettled(this.#underWay);
  }

  /** Sends one, and waits until the model's next step is certain to read it. */
  async send(words: string, post: (id: string) => Promise<void>): Promise<void> {
    let onKept: () => void = () => undefined;
    const kept = new Promise<void>((resolve) => {
      onKept = resolve;
    });
    const message = { id: randomUUID(), words, toldIn: new Map(), onKept };
    this.#unread.push(message);
    try {
      await post(message.id);
    } catch (error) {
      this.#unread = this.#unread.filter((one) => one !== message);
      throw error;
    }
    this.words.push(words);
    const timer = setTimeout(onKept, LONGEST_WAIT_MS);
    await kept;
    clearTimeout(timer);
  }

  /** The user has answered calls of these engine sessions in words. Others of the same step may be asked about only now. */
  noteAnswer(words: string, sessions: readonly string[]): void {
    this.words.push(words);
    const toldIn = new Map(sessions.map((session) => [session, this.#steps.get(session)]));
    this.#unread.push({ id: randomUUID(), words, toldIn });
  }

  /** Each step of the model names the latest message that it has read. */
  takeEngineEvent(event: unknown): void {
    const { properties } = readEngineEvent(event);
    const part = fieldsOf(properties.part);
    const info = fieldsOf(properties.info);
    const session = firstText(properties.sessionID, part.sessionID, info.sessionID);
    const step = part.type === "tool" ? part.messageID : info.role === "assistant" && info.id;
    // The engine's ids ascend.
    if (step && textOf(step) > (this.#steps.get(session) ?? "")) {
      this.#steps.set(session, textOf(step));
      this.#unread = this.#unread.filter(({ onKept, toldIn }) => onKept || !toldIn.has(session));
    }
    if (this.#unread.length === 0) return;
    const added = this.#unread.find(({ id }) => id === addedMessageOf(part));
    if (added) {
      added.kept = { session, messageId: textOf(part.messageID) };
      added.onKept?.();
    }
    if (info.role !== "assistant") return;
    const hasRead = ({ kept }: AddedMessage) =>
      kept?.session === session && kept.messageId <= textOf(info.parentID);
    this.#unread = this.#unread.filter((message) => !hasRead(message));
  }

  /**
   * For a call that was made without knowing of them. Null for any other. An engine session is told in one step alone, so that no
   * lost event keeps it from its work, and a sub-agent, which reads none of the turn's messages, can go on.
   */
  refusalOf({ toolName }: PermissionSubject, session: string): PermissionReply | null {
    // Such a call has run.
    if (toolName === SHOWS_SECRETS) return null;
    const step = this.#steps.get(session);
    const untold = this.#unread.filter(({ toldIn }) => !toldIn.has(session) || toldIn.get(session) === step);
    if (untold.length === 0) return null;
    for (const { toldIn } of untold) toldIn.set(session, step);
    return { reply: "reject", message: toldInWords(untold.map(({ words }) => words).join("\n\n")) };
  }
}
