/** A long list is cut, and says so at its end: the agent would take the first 50 for all that there are. */
export const shortList = <Entry>(
  all: readonly Entry[],
  most = 50,
  total = String(all.length),
): (Entry | string)[] =>
  all.length > most ? [...all.slice(0, most), `and ${all.length - most} more: ${total} in all`] : [...all];
