import type { ExternalCommandRecord } from "../../../shared/records/index.ts";
import { fieldsOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger, readJsonFile, writeFileAtomic } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import { isCommandRecord } from "./records.ts";

const DEFAULT_MAX_RECORDS = 5_000;
const DEFAULT_DEBOUNCE_MS = 400;

const log = getLogger("mobile-ledger");
const filePath = () => userDataPath("mobile-command-ledger.json");

/**
 * The records of the last day's commands, read from their file on first use. The turns' rows decide what was
 * admitted, so a file that cannot be read or written costs nothing but a warning.
 */
export class CommandLedger {
  readonly #maxRecords: number;
  #loaded: Map<string, ExternalCommandRecord> | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(maxRecords = DEFAULT_MAX_RECORDS) {
    this.#maxRecords = maxRecords;
  }

  find(sessionId: string, commandId: string | null): ExternalCommandRecord | null {
    return this.#records().get(keyOf(sessionId, commandId)) ?? null;
  }

  set(record: ExternalCommandRecord): void {
    const records = this.#records();
    records.set(keyOf(record.tovixSessionId, record.commandId), record);
    if (records.size <= this.#maxRecords) return;
    const oldest = [...records].sort(([, a], [, b]) => createdAt(b) - createdAt(a)).slice(this.#maxRecords);
    for (const [key] of oldest) records.delete(key);
    log.warn("external command ledger evicted %d oldest records (cap=%d)", oldest.length, this.#maxRecords);
  }

  scheduleFlush(): void {
    this.#timer ??= setTimeout(() => this.flushSync(), DEFAULT_DEBOUNCE_MS).unref();
  }

  flushSync(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const ledgers = serializeLedgers([...this.#records().values()].filter(isRetained));
    try {
      const body = JSON.stringify({ schema: 1, savedAt: new Date().toISOString(), ledgers });
      writeFileAtomic(filePath(), body, { isExpendable: true });
    } catch (error) {
      log.warn("flush failed open: %s", errorMessage(error));
    }
  }

  dispose(): void {
    if (this.#timer) this.flushSync();
  }

  #records(): Map<string, ExternalCommandRecord> {
    this.#loaded ??= new Map(
      loadSync().map((record) => [keyOf(record.tovixSessionId, record.commandId), record]),
    );
    return this.#loaded;
  }
}

const keyOf = (sessionId: string, commandId: string | null) => `${sessionId}\0${commandId}`;
const createdAt = (record: ExternalCommandRecord) => Date.parse(record.createdAt) || 0;

/** One without a readable time stays. */
const isRetained = ({ retainUntil = "" }: ExternalCommandRecord) => !(Date.parse(retainUntil) <= Date.now());

function loadSync(): ExternalCommandRecord[] {
  const file = readJsonFile(filePath());
  if (file.state === "missing") return [];
  if (file.state === "damaged") {
    log.warn("load failed open: %s", file.reason);
    return [];
  }
  // The first form of the file was the ledgers alone.
  return deserializeLedgers(fieldsOf(file.value).ledgers || file.value).filter(isRetained);
}

/** By conversation, then by command. */
function serializeLedgers(records: readonly ExternalCommandRecord[]) {
  const bySession = new Map<string, [string, ExternalCommandRecord][]>();
  for (const record of records) {
    const commands = bySession.get(record.tovixSessionId) ?? [];
    commands.push([record.commandId, record]);
    bySession.set(record.tovixSessionId, commands);
  }
  return Object.fromEntries([...bySession].map(([id, commands]) => [id, Object.fromEntries(commands)]));
}

function deserializeLedgers(ledgers: unknown): ExternalCommandRecord[] {
  return Object.values(fieldsOf(ledgers))
    .flatMap((commands) => Object.values(fieldsOf(commands)))
    .filter(isCommandRecord);
}
