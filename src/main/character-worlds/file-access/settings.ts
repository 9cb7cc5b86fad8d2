import { clamp } from "../../../shared/values/index.ts";

export interface SettingRange {
  readonly usual: number;
  readonly least: number;
  readonly most: number;
}

/** A tunable number, whole and inside its hard range. */
export function settingWithin(value: number | undefined, { usual, least, most }: SettingRange): number {
  if (value === undefined || Number.isNaN(value)) return usual;
  return clamp(Math.floor(value), least, most);
}
