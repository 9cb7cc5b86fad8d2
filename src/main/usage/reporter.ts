import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import { localDay } from "../../shared/calendar/index.ts";
import { type Attachment, TERMINAL_EVENT_TYPES } from "../../shared/records/index.ts";
import type { RuntimeEvent } from "../../shared/runtime-events/index.ts";
import { fieldsOf, textOf } from "../../shared/values/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import type { ServiceFailure, ServiceResult } from "../service/index.ts";
import { type Counts, countOf, sumOf } from "./days.ts";
import { mergeSessionRecords, UNKNOWN, type UsageRecord } from "./local-store.ts";

const MAX_UNSENT = 500;
const FLUSH_PAUSE_MS = 1000;
const ENDS: ReadonlySet<string> = new Set(TERMINAL_EVENT_TYPES);

export interface UsageReporterOptions {
  reportUsage(record: UsageRecord): Promise<ServiceResult>;
  /** The model of the settings, for a turn that was routed to none. */
  activeModelId(): string;
  /** How long a flush waits for others: conversations that settle together are kept with one write. */
  readonly flushPauseMs?: number;
}

interface Conversation {
  /** That of its last send. */
  model: unknown;
  /** By provider, model and day. */
  readonly records: Map<string, UsageRecord>;
}

const log = getLogger("usage");

/** Counts what conversations use. When their work has settled, the counts are kept on this computer and reported. */
export class UsageReporter {
  readonly #options: UsageReporterOptions;
  readonly #pending = new Map<string, Conversation>();
  /** What the local file refused. It is tried again with the next flush. */
  #unstored: UsageRecord[] = [];
  /** Oldest first. Lost at the end of the application: the local file has them. */
  #unsent: UsageRecord[] = [];
  #sending: Promise<void> = Promise.resolve();
  /** Conversations that wait for the next flush. */
  readonly #settled = new Set<string>();
  #nextFlush: Promise<void> | undefined;

  constructor(options: UsageReporterOptions) {
    this.#options = options;
  }

  recordUserSend(sessionId: string, files: readonly Attachment[], model: unknown): void {
    this.#conversation(sessionId).model = model;
    const record = this.#record(sessionId, model);
    record.messageCount += 1;
    record.imageCount += files.filter(({ isImage }) => isImage).length;
  }

  /** Tokens that were read from a cache or written to one are not counted. */
  recordModelUsage(
    sessionId: string,
    usage: { input_tokens: number; output_tokens: number },
    model: unknown,
  ): void {
    const record = this.#record(sessionId, model);
    record.inputTokens += countOf(usage.input_tokens);
    record.outputTokens += countOf(usage.output_tokens);
  }

  /** For the event bus: counts tool calls, and flushes at the end of a turn. */
  observe(sessionId: string, events: readonly RuntimeEvent[]): void {
    for (const event of events) {
      if (ENDS.has(event.type)) void this.flush(sessionId);
      // A call is announced once more before its input is known.
      if (event.type !== "tool.started" || Object.keys(event.payload.input ?? {}).length === 0) continue;
      const record = this.#record(sessionId, this.#conversation(sessionId).model);
      record.toolCallCount += 1;
      if (/skill/i.test(event.payload.name)) record.pluginCallCount += 1;
    }
  }

  /** What today's figures of this computer, or of the service, do not hold yet. */
  getPendingTodayTotals(figures: "local" | "server"): Counts {
    const pending = [...this.#pending.values()].flatMap(({ records }) => [...records.values()]);
    const missing = figures === "local" ? this.#unstored : this.#unsent;
    return sumOf(...[...pending, ...missing].filter(({ date }) => date === localDay()));
  }

  /** Never rejects. Reports go out one after another. */
  flush(sessionId: string): Promise<void> {
    this.#settled.add(sessionId);
    this.#nextFlush ??= pause(this.#options.flushPauseMs ?? FLUSH_PAUSE_MS, undefined, { ref: false }).then(
      () => this.#flushSettled(),
    );
    return this.#nextFlush;
  }

  /** For the end of the application, which waits for no service. */
  close(): void {
    this.#store(...this.#pending.keys());
  }

  #flushSettled(): Promise<void> {
    this.#nextFlush = undefined;
    this.#store(...this.#settled);
    this.#settled.clear();
    this.#sending = this.#sending.then(() => this.#send());
    return this.#sending;
  }

  #store(...sessionIds: string[]): void {
    const taken = sessionIds
      .flatMap((id) => [...(this.#pending.get(id)?.records.values() ?? [])])
      .filter(isUsed);
    for (const id of sessionIds) this.#pending.delete(id);
    this.#unsent = [...this.#unsent, ...taken].slice(-MAX_UNSENT);
    this.#unstored = [...this.#unstored, ...taken].slice(-MAX_UNSENT);
    try {
      if (this.#unstored.length > 0) mergeSessionRecords(this.#unstored);
      this.#unstored = [];
    } catch (error) {
      log.warn("usage not stored yet: %s", errorMessage(error));
    }
  }

  /** Stops at the first failure that may pass: the others would each wait for the same silence. */
  async #send(): Promise<void> {
    for (const record of [...this.#unsent]) {
      const answer = await this.#options
        .reportUsage(record)
        .catch((): ServiceFailure => ({ ok: false, error: "USAGE_REPORT_FAILED" }));
      if (!answer.ok && mayPass(answer)) return;
      this.#unsent = this.#unsent.filter((other) => other !== record);
    }
  }

  #conversation(sessionId: string): Conversation {
    const conversation = this.#pending.get(sessionId) ?? { model: null, records: new Map() };
    this.#pending.set(sessionId, conversation);
    return conversation;
  }

  #record(sessionId: string, reference: unknown): UsageRecord {
    const providerID = textOf(fieldsOf(reference).providerID) || UNKNOWN;
    const model = textOf(fieldsOf(reference).modelID) || this.#options.activeModelId() || UNKNOWN;
    const date = localDay();
    const { records } = this.#conversation(sessionId);
    const key = JSON.stringify([providerID, model, date]);
    const record = records.get(key) ?? {
      ...{ reportId: randomUUID(), date, providerID, model, messageCount: 0, imageCount: 0 },
      ...{ toolCallCount: 0, pluginCallCount: 0, inputTokens: 0, outputTokens: 0 },
    };
    records.set(key, record);
    return record;
  }
}

const isUsed = ({ messageCount, toolCallCount, inputTokens, outputTokens }: UsageRecord) =>
  messageCount + toolCallCount + inputTokens + outputTokens > 0;

/** A 401 refuses the device, not the record, and passes once the service knows the device's key. */
const mayPass = ({ error, status }: ServiceFailure) =>
  error !== "NO_SERVICE_URL" && (!status || [401, 408, 429].includes(status) || status >= 500);
