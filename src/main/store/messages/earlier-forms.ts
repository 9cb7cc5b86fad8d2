import {
  type ConversationMessage,
  DISPATCH_OUTCOME_EVENT_TYPES,
  type StoredTurnRecord,
  TERMINAL_EVENT_TYPES,
  type TurnRecord,
} from "../../../shared/records/index.ts";
import {
  fieldsOf,
  isPlainRecord,
  type LooseRecord,
  numberOf,
  recordOf,
  recordsOf,
  textOf,
} from "../../../shared/values/index.ts";

/*
 * The one place that knows how earlier versions stored a message. What is read from the store has today's form, so
 * nobody after it checks a field again. Fields that nothing here names stay as they were stored.
 */

const LISTS = [
  "contentBlocks",
  "protocolUnknown",
  "tools",
  "artifacts",
  "resultBlocks",
  "timeline",
  "processEvents",
  "notices",
] as const satisfies (keyof TurnRecord)[];
const TEXTS = [
  "turnId",
  "assistantText",
  "thinkingText",
  "activityLabel",
  "engineMessageId",
] as const satisfies (keyof TurnRecord)[];
const NUMBERS = ["durationMs", "totalCostUsd"] as const satisfies (keyof TurnRecord)[];
const END_TYPES: readonly unknown[] = [...TERMINAL_EVENT_TYPES, ...DISPATCH_OUTCOME_EVENT_TYPES];

/** Makes today's form of a stored value; undefined for one that has none, which is then left out. */
type Upgrade = (stored: unknown) => unknown;
type Upgrades<Fields> = { readonly [Name in keyof Fields]?: Upgrade };

const text: Upgrade = (value) => (typeof value === "string" ? value : undefined);
const endType: Upgrade = (value) => (END_TYPES.includes(value) ? value : undefined);
const record =
  (upgrade: (fields: LooseRecord) => unknown = (fields) => fields): Upgrade =>
  (value) =>
    isPlainRecord(value) ? upgrade(value) : undefined;
const list =
  (upgrade: (item: LooseRecord) => unknown = (item) => item): Upgrade =>
  (value) =>
    Array.isArray(value) ? recordsOf(value).map(upgrade) : undefined;

/** Once written as a date-time text. */
const time: Upgrade = (value) => numberOf(typeof value === "string" ? Date.parse(value) : value) ?? undefined;

/** A notice once stood by itself, or beside its time; today it stands in the event that told it. */
function turnNotice(stored: LooseRecord): LooseRecord {
  const payload = fieldsOf(stored.payload);
  const notice = recordOf(payload.notice) ?? recordOf(stored.notice) ?? recordOf(stored.payload) ?? stored;
  return {
    ...(notice === stored ? { ts: stored.ts } : stored),
    type: textOf(stored.type) || "engine.notice",
    payload: { ...payload, notice: { ...notice, code: textOf(notice.code) } },
  };
}

function fileChange(stored: LooseRecord): LooseRecord {
  const diff = recordsOf(stored.diff).map(({ type, content }) => ({
    type: type === "add" || type === "del" ? type : "ctx",
    content: textOf(content),
  }));
  const { toolId, filePath, fileName } = stored;
  return { ...stored, toolId: textOf(toolId), filePath: textOf(filePath), fileName: textOf(fileName), diff };
}

const meta = record((stored) =>
  upgraded(stored, { terminal: endType, scheduledDraft: record(), taskRun: record() }),
);

const each = (names: readonly string[], upgrade: Upgrade) =>
  Object.fromEntries(names.map((name) => [name, upgrade]));

const RECORD_FIELDS: Upgrades<StoredTurnRecord> = {
  ...each(LISTS, list()),
  ...each(TEXTS, text),
  ...each(NUMBERS, (value) => numberOf(value) ?? undefined),
  startedAt: time,
  endedAt: time,
  terminal: endType,
  usage: record(),
  meta,
  fileChanges: list(fileChange),
  notices: list(turnNotice),
  // Once kept with the event around it.
  processEvents: list((event) => recordOf(event.payload) ?? event),
};

const MESSAGE_FIELDS: Upgrades<ConversationMessage> = {
  text,
  files: list(),
  meta,
  record: record(currentTurnRecord),
};

export function currentTurnRecord(stored: LooseRecord): StoredTurnRecord {
  return upgraded(stored, RECORD_FIELDS);
}

export function currentMessage(stored: LooseRecord): ConversationMessage {
  const createdAt = stored.timestamp ? undefined : time(stored.createdAt);
  const timestamp = typeof createdAt === "number" && new Date(createdAt).toJSON();
  return { ...upgraded(stored, MESSAGE_FIELDS), ...(timestamp && { timestamp }) };
}

function upgraded(stored: LooseRecord, upgrades: Readonly<Record<string, Upgrade>>): object {
  const current = { ...stored };
  for (const name in upgrades) {
    const value = stored[name];
    if (value === undefined || value === null) continue;
    current[name] = upgrades[name]?.(value);
    if (current[name] === undefined) delete current[name];
  }
  return current;
}
