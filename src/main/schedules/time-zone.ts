/** As the computer has it now. A process keeps the zone in which it began, until this variable is touched. */
export function currentTimeZone(): string {
  if (!process.env.TZ) delete process.env.TZ;
  return Intl.DateTimeFormat().resolvedOptions().timeZone;
}
