export const isOff = (variable: string): boolean => process.env[variable] === "0";

/** A setting that is missing, no number or 0 has its default. */
export const limitSetting = (variable: string, fallback: number, floor: number): number =>
  Math.max(floor, Math.floor(Number(process.env[variable])) || fallback);
