const UNITS = "kmgtp";

/** A size as transfer tools print it, in bytes; KB and KiB both mean 1024. Null for anything else. */
export function parseBytes(token: string | undefined): number | null {
  const [, number, unit] = /^(\d+(?:\.\d+)?)(?:([kmgtp])i?b?|b)?$/i.exec(token ?? "") ?? [];
  if (number === undefined) return null;
  const power = unit ? UNITS.indexOf(unit.toLowerCase()) + 1 : 0;
  return Math.round(Number(number) * 1024 ** power);
}

/** "1.5 KB"; empty without a size. */
export function formatBytes(bytes: number | null): string {
  if (bytes === null || !(bytes > 0)) return "";
  const names = ["B", "KB", "MB", "GB", "TB"];
  let value = bytes;
  let unit = 0;
  for (; value >= 1024 && unit < names.length - 1; unit += 1) value /= 1024;
  const text =
    unit === 0 || value >= 10 ? String(Math.round(value)) : (Math.round(value * 10) / 10).toFixed(1);
  return `${text} ${names[unit]}`;
}
