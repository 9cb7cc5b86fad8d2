import type { SettingsPage } from "./page.ts";

type Place = Pick<SettingsPage, "id" | "item" | "opensItem">;

/** A row of the navigation column. */
export interface NavigationItem<Page extends Place> {
  id: string;
  /** Where a click leads. */
  opens: Page;
  /** The id that names it: its own, or that of the page which stands in for the usual one. */
  nameId: string;
  tabs: Page[];
}

const itemOf = (page: Place): string => page.item ?? page.id;

export function navigationOf<Page extends Place>(offered: readonly Page[]): NavigationItem<Page>[] {
  const items = new Map<string, NavigationItem<Page>>();
  for (const page of offered) {
    const id = itemOf(page);
    const item = items.get(id) ?? { id, opens: page, nameId: page.id, tabs: [] };
    items.set(id, item);
    item.tabs.push(page);
    if (page.opensItem || page.id === id) Object.assign(item, { opens: page, nameId: id });
  }
  return [...items.values()];
}

/** The page for the id of a page or an item. One that is not offered leads to another of its item. */
export function normalizeSettingsPage<Page extends Place>(
  id: string,
  pages: readonly Page[],
  offered: readonly Page[],
): Page | undefined {
  const page = pages.find((each) => each.id === id);
  if (page && offered.includes(page)) return page;
  const itemId = page ? itemOf(page) : id;
  return navigationOf(offered).find((item) => item.id === itemId)?.opens;
}
