import { firstUnits } from "../../shared/values/index.ts";

export const UNTITLED = "Scheduled Task";

/** A run has the mode of its conversation. */
export const DEFAULT_PERMISSION_MODE = "inherit";

export const safeText = (value: unknown, max: number): string => firstUnits(String(value ?? "").trim(), max);

export const promptOf = (value: unknown): string => safeText(value, 4000);

export const titleOf = (value: unknown, prompt = ""): string =>
  safeText(value, 80) || safeText(prompt, 48) || UNTITLED;

export const scheduleTextOf = (value: unknown): string => safeText(value, 120);

export const isoOf = (time: number): string => new Date(time).toISOString();
