/** The results in the order of `items`. While one is awaited, those behind it that `mayRunAhead` are worked on too. */
export async function* sideBySide<Item, Result>(
  items: readonly Item[],
  atOnce: number,
  work: (item: Item) => Promise<Result>,
  mayRunAhead: (item: Item) => boolean = () => true,
): AsyncGenerator<Result, void> {
  const begun: Promise<Result>[] = [];
  for (const index of items.keys()) {
    for (const item of items.slice(begun.length, index + atOnce)) {
      if (begun.length > index && !mayRunAhead(item)) break;
      begun.push(work(item));
    }
    const result = begun[index];
    if (result) yield await result;
  }
}
