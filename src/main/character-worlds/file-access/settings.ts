export interface SettingRange {
  readonly usual: number;
  readonly least: number;
  readonly most: number;
}

/** A tunable number, whole and inside its hard range. */
export function settingWithin(value: number | undefined, { usual, least, most }: SettingRange): number {
  if (value === undefined || Number.isNaN(value)) return usual;
  return Math.min(most, Math.max(least, Math.floor(value)));
}
