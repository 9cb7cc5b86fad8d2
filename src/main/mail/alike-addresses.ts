/** One letter more, or two for one, as when "rn" is read as "m". In a short address two letters may be the whole name. */
const changesAllowed = (address: string): number => (address.length < 16 ? 1 : 2);

const nameIn = (address: string): string => address.replace(/@[^@]*$/, "");

/** "luo" and "xu" are other people, however long the name of their company is. */
function areNamesAlike(one: string, other: string): boolean {
  const [name, known] = [nameIn(one), nameIn(other)];
  return 2 * changesBetween(name, known) < Math.max(name.length, known.length);
}

/** The known address that was most likely meant by one that was misread, or "" for none. */
export function knownAddressLike(address: string, known: readonly string[]): string {
  const most = changesAllowed(address);
  const near = known
    .filter((other) => other !== address && Math.abs(other.length - address.length) <= most)
    .map((other) => ({ other, changes: changesBetween(address, other) }))
    .filter(({ other, changes }) => changes <= most && areNamesAlike(address, other))
    .sort((one, other) => one.changes - other.changes);
  return near[0]?.other ?? "";
}

/** How many letters have to be added, left out or replaced to make one text the other. */
function changesBetween(one: string, other: string): number {
  let above = Array.from({ length: other.length + 1 }, (_, count) => count);
  for (const [row, letter] of [...one].entries()) {
    const next = [row + 1];
    for (const [column, there] of [...other].entries())
      next.push(
        Math.min(
          (above[column] ?? 0) + (letter === there ? 0 : 1),
          (above[column + 1] ?? 0) + 1,
          (next[column] ?? 0) + 1,
        ),
      );
    above = next;
  }
  return above.at(-1) ?? 0;
}
