import type { ProcessEventPayload, TimelineTarget, ToolRecord } from "../../../shared/records/index.ts";
import {
  activityFromProcessPayload,
  isMeaningfulActivityLabel as isMeaningful,
  setActivityLabel as setLabel,
} from "../../../shared/turn/index.ts";
import type { LiveTurn } from "./live-turn.ts";
import { toolPreview } from "./tool-model.ts";

const TOKEN_COUNT = /^\d+(?:\.\d+)?k?\s*tokens$/i;

/** A bare number of tokens tells a person nothing about the work. */
export const isTokenCountDetail = (text: string): boolean => TOKEN_COUNT.test(text.trim());

/** An engine event that has nothing to tell may bring its own name, as "message.updated", in place of words. */
const EVENT_NAME = /^[a-z_]+(?:\.[a-z_]+)+$/;

export const isMeaningfulActivityLabel = (text: string): boolean =>
  isMeaningful(text) && !isTokenCountDetail(text) && !EVENT_NAME.test(text.trim());

/** What says nothing to a person leaves the label as it was. */
export function setActivityLabel(target: TimelineTarget, label: string): void {
  if (isMeaningfulActivityLabel(label)) setLabel(target, label);
}

type Tools = LiveTurn["tools"];

const runningTool = (tools: Tools): ToolRecord | undefined =>
  [...tools.values()].find(({ status }) => status === "running");

export const hasRunningTool = (tools: Tools): boolean => runningTool(tools) !== undefined;

export function resolveRunningToolLabel({ tools }: LiveTurn): string | null {
  const tool = runningTool(tools);
  return tool ? toolPreview(tool) : null;
}

/** What the turn is at: the tool that runs says it best. */
export function resolveActivityLabel(turn: LiveTurn): string | null {
  const { activityLabel } = turn;
  const own = activityLabel && isMeaningfulActivityLabel(activityLabel) ? activityLabel : null;
  return resolveRunningToolLabel(turn) ?? own;
}

export function applyProcessEventToTimeline(turn: LiveTurn, payload: ProcessEventPayload): void {
  const label = activityFromProcessPayload(payload);
  if (label && !hasRunningTool(turn.tools)) setActivityLabel(turn, label);
}
