import type { LooseRecord, MessageParams } from "../values/index.ts";

/** How far a long piece of work is. A tool prints it, so its fields are the tool's. */
export type NoticeProgress = LooseRecord;

/** A notice line. `replace` lets a newer one with the same code, or `replacesCode`, take its place. */
export type EngineNotice = {
  code: string;
  params?: MessageParams;
  level?: "info" | "warning" | "error" | "progress";
  detail?: string;
  message?: string;
  panel?: boolean;
  done?: boolean;
  replace?: boolean;
  replacesCode?: string;
  progress?: NoticeProgress;
  /** It stands below the turn's answer, and not among its steps. */
  isBelowAnswer?: boolean;
  /** The skill that the notice is about. */
  skillId?: string;
};

/** `jobId` names the background job that the notice is about. */
export type EngineNoticePayload = { notice: EngineNotice; jobId?: string };

/** A notice as its turn keeps it. */
export type TurnNotice = {
  readonly type: "engine.notice" | "engine.warning" | "engine.stderr" | "permission.timeout";
  readonly payload: EngineNoticePayload;
  readonly turnId?: string | null;
  readonly source?: string;
  readonly ts?: number;
};

/** What an engine event asked of the runner. */
export type ProcessEffect = {
  kind: string;
  id: string;
  name: string;
  text: string;
  input: unknown;
  result: unknown;
  stopReason: string | null;
};

/** One engine event in reduced form, for the process panel. */
export type ProcessEventPayload = {
  rawType: string;
  rawSubtype?: string;
  effects: ProcessEffect[];
  /** A few fields of the engine's event. */
  event?: LooseRecord;
  handled: boolean;
  summary: string;
  jobId?: string;
  actions?: { notice?: EngineNotice }[];
};

/** An engine event that nobody knows how to read. */
export type UnknownEngineEvent = { kind?: string; notice?: EngineNotice | null; event?: unknown };
